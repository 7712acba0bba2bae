// Tables as parameters of a procedure.
#include <gmock/gmock.h>

#include "Interfaces/Corvane/impl/statement/StatementFixture.hpp"

namespace {

using namespace testing;
using namespace testserver;
using Corvane::ErrorCode;

/// CALL SUM (factor, TABLE (number, text), TABLE (number), OUT sum) adds the numbers of both tables.
class TableTest : public StatementFixture {
protected:
    TableTest() : StatementFixture({}, serverWithTables()) {}

    struct Line {
        std::int32_t number;
        char text[28];
        long long length;
    };

    void SetUp() override {
        StatementFixture::SetUp();
        const auto sum = [this](const Call& call, Outcome& outcome) {
            std::int64_t total = 0;
            for (const auto& [table, rows] : call.tables) {
                for (const auto& row : rows) {
                    total += load<std::int32_t>(row.at(0).bytes, 0);
                }
            }
            outcome.output = {total * load<std::int32_t>(call.fields.at(0).bytes, 0)};
            ++runs;
        };
        server.define("CALL SUM", {.functionCode = FunctionCode::CallWithResult,
                                   .parameters = {{{TypeCode::Int}},
                                                  {.type = {TypeCode::Table}, .word = 2},
                                                  {{TypeCode::Int}},
                                                  {{TypeCode::NVarChar, 30}},
                                                  {.type = {TypeCode::Table}, .word = 1},
                                                  {{TypeCode::Int}},
                                                  {{TypeCode::BigInt}, Mode::Out}},
                                   .results = {{.columns = {{"A", {TypeCode::Int}}}, .rows = {{1}}},
                                               {.columns = {{"B", {TypeCode::NVarChar, 5}}}, .rows = {{"two"}}}},
                                   .printLines = {"summed"},
                                   .run = sum});
        prepareSum();
    }

    void prepareSum() {
        prepared->setPacketSize(65536);
        ASSERT_EQ(prepared->prepare("CALL SUM"), CORVANE_OK) << errorOf(prepared);
        prepared->bindParameter(1, CORVANE_HOSTTYPE_INT4, &factor, nullptr, sizeof factor);
        prepared->bindParameter(2, CORVANE_HOSTTYPE_INT4, &lines[0].number, nullptr, sizeof(std::int32_t));
        prepared->bindParameter(3, CORVANE_HOSTTYPE_ASCII, lines[0].text, &lines[0].length, sizeof lines[0].text);
        prepared->bindParameter(4, CORVANE_HOSTTYPE_INT4, extras.data(), nullptr, sizeof(std::int32_t));
        prepared->bindParameter(5, CORVANE_HOSTTYPE_INT8, &total, nullptr, sizeof total);
    }

    Corvane_Retcode setLines(long long count, bool isLast) {
        return prepared->setTableParameter(3, count, isLast, sizeof(Line));
    }

    std::int32_t factor = 2;
    std::vector<Line> lines = std::vector<Line>(25'000, {1, "some text", CORVANE_NTS});
    std::vector<std::int32_t> extras = {100, 200, 300};
    std::int64_t total = 0;
    std::atomic<int> runs = 0;
};

TEST_F(TableTest, NumbersItsParametersInTwoWays) {
    const Corvane::Corvane_ParameterMetaData& parameters = *prepared->getParameterMetaData();
    EXPECT_TRUE(parameters.hasTableParameter());
    EXPECT_EQ(parameters.getParameterCount(), 5);
    unsigned table = 0;
    unsigned column = 0;
    EXPECT_TRUE(parameters.getTableColumnIndex(3, table, column));
    EXPECT_FALSE(parameters.getTableColumnIndex(5, table, column));
    EXPECT_THAT((std::vector{table, column, parameters.getTableColumnCount(2), parameters.getTableColumnCount(0),
                             parameters.getTableColumnMetadataIndex(3, 1), parameters.getTableColumnMetadataIndex(3, 2),
                             parameters.getNonTableMetadataIndex(4), parameters.getNonTableMetadataIndex(2),
                             parameters.getNonTableParameterIndex(5), parameters.getNonTableParameterIndex(4)}),
                ElementsAre(2, 2, 2, 0, 4, 0, 5, 0, 4, 0));
}

TEST_F(TableTest, TakesAHundredThousandRowsInPortionsAndDeliversAllThatTheProcedureGives) {
    prepared->setTableParameter(4, 3, true, 0);
    setLines(25'000, false);
    ASSERT_EQ(prepared->execute(), CORVANE_NEED_DATA) << errorOf(prepared);
    EXPECT_TRUE(failed(prepared->execute(), prepared, ErrorCode::DataAtExecuteExpected));
    EXPECT_TRUE(failed(prepared->prepare("SELECT 1"), prepared, ErrorCode::DataAtExecuteExpected));
    EXPECT_EQ(prepared->putTableParameters(), CORVANE_NEED_DATA);  // nothing was set anew
    for (std::int32_t portion = 2; portion <= 4; ++portion) {
        std::for_each(lines.begin(), lines.end(), [&](Line& line) { line.number = portion; });
        setLines(25'000, portion == 4);
        ASSERT_EQ(prepared->putTableParameters(), portion == 4 ? CORVANE_OK : CORVANE_NEED_DATA) << errorOf(prepared);
    }
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(total, 2 * (250'000 + 600));
    EXPECT_EQ(rowsOf(prepared->getResultSet()), "1");
    ASSERT_EQ(prepared->getMoreResults(), CORVANE_OK);
    EXPECT_EQ(rowsOf(prepared->getResultSet()), "two");
    char line[20] = "";
    EXPECT_EQ(prepared->getPrintLine(CORVANE_HOSTTYPE_ASCII, line, nullptr, sizeof line), CORVANE_OK);
    EXPECT_STREQ(line, "summed");
    EXPECT_TRUE(failed(prepared->putTableParameters(), prepared, ErrorCode::DataAtExecuteNotExpected));
}

TEST_F(TableTest, RefusesWhatTablesCannotDoBeforeItSends) {
    const std::size_t before = requestCount();
    EXPECT_TRUE(failed(prepared->setTableParameter(1, 1, true, 0), prepared, ErrorCode::NotTableParameter));
    EXPECT_TRUE(failed(setLines(-1, true), prepared, ErrorCode::NegativeBufferLength));
    setLines(2, true);
    EXPECT_TRUE(failed(prepared->execute(), prepared, ErrorCode::TableParameterNotSet));
    prepared->setTableParameter(4, 0, true, 0);

    prepared->setBatchSize(2);
    EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
    EXPECT_EQ(prepared->error().getErrorCode(), sqlCode(ErrorCode::TableParameterRestriction));
    prepared->setBatchSize(1);
    lines[1].length = CORVANE_DATA_AT_EXEC;
    EXPECT_TRUE(failed(prepared->execute(), prepared, ErrorCode::TableParameterRestrictionInRow));
    prepared->bindParameter(1, CORVANE_HOSTTYPE_INT4, &factor, &lines[1].length, sizeof factor);
    EXPECT_TRUE(failed(prepared->execute(), prepared, ErrorCode::TableParameterMixed));
    EXPECT_EQ(requestCount(), before);

    lines[1].length = 0;
    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(total, 4);
}

TEST_F(TableTest, KeepsTheWarningsOfEarlierRequests) {
    prepared->setTableParameter(4, 0, true, 0);
    setLines(25'000, true);
    server.once(MessageType::Execute, warnsWith({.code = 1347, .text = "mind"}));
    EXPECT_EQ(prepared->execute(), CORVANE_SUCCESS_WITH_INFO) << errorOf(prepared);
    EXPECT_EQ(total, 50'000);
}

TEST_F(TableTest, KeepsThePortionsOfTwoStatementsApartThoughThereIsACache) {
    start({{"statementCacheSize", "5"}});
    Corvane::Corvane_PreparedStatement* const both[] = {prepared, connection->createPreparedStatement()};
    for (long long rows = 10; Corvane::Corvane_PreparedStatement* const each : both) {
        prepared = each;
        prepareSum();
        prepared->setTableParameter(4, 0, true, 0);
        setLines(std::exchange(rows, 20), false);
        ASSERT_EQ(prepared->execute(), CORVANE_NEED_DATA) << errorOf(prepared);
    }
    for (long long expected = 22; Corvane::Corvane_PreparedStatement* const each : both) {
        prepared = each;
        setLines(1, true);
        ASSERT_EQ(prepared->putTableParameters(), CORVANE_OK) << errorOf(prepared);
        EXPECT_EQ(total, std::exchange(expected, 42));
    }
}

TEST_F(TableTest, EndsWhenAColumnHasLostItsBinding) {
    prepared->setTableParameter(4, 0, true, 0);
    setLines(1, false);
    ASSERT_EQ(prepared->execute(), CORVANE_NEED_DATA);
    prepared->bindParameter(3, static_cast<Corvane_HostType>(0), nullptr, nullptr, 0);
    setLines(1, true);
    EXPECT_TRUE(failed(prepared->putTableParameters(), prepared, ErrorCode::NotBound));
    EXPECT_EQ(runs, 0);
}

TEST_F(TableTest, NeverRunsWithAPartOfATable) {
    prepared->setTableParameter(4, 0, true, 0);
    setLines(25'000, true);
    lines.back().length = -50;
    EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
    lines.back().length = 0;

    server.once(MessageType::InsertNextParameter, failsWith({.code = 716, .text = "outdated"}));
    EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
    server.once(MessageType::Execute, omitsPart(PartKind::IncompleteParameter));
    EXPECT_TRUE(failed(prepared->execute(), prepared, ErrorCode::InvalidReplyPacket));

    setLines(1, false);
    ASSERT_EQ(prepared->execute(), CORVANE_NEED_DATA);
    server.once(MessageType::ExecuteDirect, closesBefore());
    run("SELECT 1");
    setLines(1, true);
    EXPECT_TRUE(failed(prepared->putTableParameters(), prepared, ErrorCode::SessionReconnected));
    EXPECT_EQ(runs, 0);

    EXPECT_TRUE(Corvane::succeeded(prepared->execute())) << errorOf(prepared);
    EXPECT_EQ(total, 2);
}

}  // namespace
