// Replies that have the forms of other servers.
#include "Interfaces/Corvane/impl/statement/StatementFixture.hpp"

namespace {

using namespace testing;
using namespace testserver;

class ReplyFormsTest : public StatementFixture {
protected:
    explicit ReplyFormsTest(ReplyForms forms = {.sequenceSizes = {40, 8, 300}}) : StatementFixture({}, with(forms)) {}

private:
    static Settings with(ReplyForms forms) {
        Settings settings = quickServer();
        settings.forms = std::move(forms);
        return settings;
    }
};

constexpr const char* MANY = "WITH N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 900) SELECT I FROM N";

TEST_F(ReplyFormsTest, SequenceOfAnyLengthGoesBackWithRequestsThatWereBuiltBeforeItCame) {
    ASSERT_EQ(prepared->prepare("INSERT INTO T (ID) VALUES (?)"), CORVANE_OK);
    std::int32_t id = 0;
    prepared->bindParameter(1, CORVANE_HOSTTYPE_INT4, &id, nullptr, sizeof id);
    ASSERT_EQ(run(MANY), CORVANE_OK);
    Corvane::Corvane_ResultSet* const rows = statement->getResultSet();
    rows->setFetchSize(100);
    int count = 0;
    for (; Corvane::succeeded(rows->next()); ++count) {  // the next rows are on their way while other requests go out
        if (count % 30 == 0) {
            ++id;
            ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
        }
    }
    EXPECT_EQ(count, 900) << errorOf(rows);
    EXPECT_EQ(server.query("SELECT COUNT(*) FROM T"), "30");
}

TEST_F(ReplyFormsTest, SequenceFindsRoomInAPacketThatIsAsLargeAsItMayBe) {
    start({{"packetSize", "65536"}, {"packetSizeLimit", "65536"}});
    ASSERT_EQ(prepared->prepare("INSERT INTO T (NAME) VALUES (?)"), CORVANE_OK);
    std::string names(100'000, 'n');
    prepared->bindParameter(1, CORVANE_HOSTTYPE_ASCII, names.data(), nullptr, 100, false);
    prepared->setBatchSize(1000);
    ASSERT_EQ(run(MANY), CORVANE_OK);
    Corvane::Corvane_ResultSet* const rows = statement->getResultSet();
    rows->setFetchSize(100);
    ASSERT_EQ(rows->relative(90), CORVANE_OK);
    ASSERT_EQ(rows->next(), CORVANE_OK);  // the next rows are on their way
    EXPECT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(server.query("SELECT COUNT(*) FROM T"), "1000");
}

struct JoinedIdsTest : ReplyFormsTest {
    JoinedIdsTest() : ReplyFormsTest({.joinsResultIds = true}) {}

    /// Executes a procedure with three results, and returns their rows.
    std::string call(std::vector<bool> sendsFirstRows) {
        Definition procedure{.functionCode = FunctionCode::CallWithResult};
        for (std::size_t index = 0; index < sendsFirstRows.size(); ++index) {
            const int number = static_cast<int>(index) + 1;
            procedure.results.push_back({.columns = {{"N", TypeCode::Int}},
                                         .rows = {{number * 10}, {number * 10 + 1}},
                                         .sendsFirstRows = sendsFirstRows[index]});
        }
        server.define("CALL P", procedure);
        if (!Corvane::succeeded(run("CALL P"))) {
            return errorOf(statement);
        }
        std::string all = rowsOf(statement->getResultSet());
        while (statement->getMoreResults() == CORVANE_OK) {
            all += " / " + rowsOf(statement->getResultSet());
        }
        return all;
    }
};

TEST_F(JoinedIdsTest, EachResultHasItsOwnRowsOrFetchesThem) {
    EXPECT_EQ(call({true, true, true}), "10\n11 / 20\n21 / 30\n31");
    EXPECT_EQ(call({false, false, false}), "10\n11 / 20\n21 / 30\n31");
    EXPECT_THAT(call({true, false, true}), StartsWith("-10905 ")) << "nobody can tell whose rows they are";
}

struct RowsFirstTest : ReplyFormsTest {
    RowsFirstTest() : ReplyFormsTest({.putsRowsFirst = true}) {}
};

TEST_F(RowsFirstTest, RowsMayComeBeforeTheirResultsId) {
    EXPECT_EQ(query("SELECT 1 UNION SELECT 2"), "1\n2");
    ASSERT_EQ(prepared->prepare("SELECT 3"), CORVANE_OK);
    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(rowsOf(prepared->getResultSet()), "3");
}

}  // namespace
