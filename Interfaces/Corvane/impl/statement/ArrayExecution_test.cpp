// Arrays of rows: what the statuses and errors say must be what the table holds.
#include <gmock/gmock.h>

#include <numeric>

#include "Interfaces/Corvane/impl/statement/StatementFixture.hpp"
#include "testserver/key_work.hpp"

namespace {

using namespace testing;
using namespace testserver;
using Corvane::ErrorCode;

constexpr int FAILED = CORVANE_EXECUTE_FAILED;

class ArrayTest : public StatementFixture {
protected:
    /// With such names, a packet holds two rows.
    static constexpr long long HALF_A_PACKET = 30'000;

    void SetUp() override {
        StatementFixture::SetUp();
        server.execute("DROP TABLE T; CREATE TABLE T (ID DECIMAL(10, 0) PRIMARY KEY, NAME NVARCHAR(100))");
    }

    /// Binds the ids 1 to `rows`, with names of `nameLength` characters.
    void bindRows(std::size_t rows, long long nameLength = 1) {
        keys.resize(rows);
        for (std::size_t row = 0; row < rows; ++row) {
            setKey(row, std::to_string(row + 1));
        }
        names.assign(rows, text.data());
        lengths.assign(rows, nameLength);
        prepared->setPacketSize(65536);
        ASSERT_EQ(prepared->prepare("INSERT INTO T VALUES (?, ?)"), CORVANE_OK) << errorOf(prepared);
        prepared->bindParameter(1, CORVANE_HOSTTYPE_ASCII, keys.data(), nullptr, sizeof keys[0]);
        prepared->bindParameterAddr(2, CORVANE_HOSTTYPE_ASCII, names.data(), lengths.data(),
                                    static_cast<long long>(text.size()));
        prepared->setBatchSize(static_cast<unsigned>(rows));
    }

    void setKey(std::size_t row, const std::string& key) { std::strcpy(keys[row].data(), key.c_str()); }
    void makeOverflow(std::size_t row) { setKey(row, "1e30"); }

    /// Executes, and expects these statuses and errors.
    void expectFailure(const std::vector<int>& expectedStatuses, const std::vector<int>& expectedErrors) {
        EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
        EXPECT_EQ(errorCodes(prepared), expectedErrors);
        EXPECT_EQ(statuses(prepared, keys.size()), expectedStatuses);
    }

    std::vector<std::size_t> rowsPerPacket() {
        std::vector<std::size_t> counts;
        for (const Request& request : requests(MessageType::Execute)) {
            counts.push_back(static_cast<std::size_t>(request.find(PartKind::Parameters)->arguments));
        }
        return counts;
    }

    const int notProcessed = sqlCode(ErrorCode::RowNotProcessed);
    std::string text = std::string(2'000'000, 'x');
    std::vector<std::array<char, 8>> keys;
    std::vector<char*> names;
    std::vector<long long> lengths;
};

TEST_F(ArrayTest, FillsPacketsAndGrowsOnlyForARowThatDoesNotFitAlone) {
    bindRows(6, HALF_A_PACKET);
    lengths[3] = 100'000;
    prepared->setCommandInfo("here", CORVANE_NTS, 1);
    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_THAT(statuses(prepared, 6), Each(1));
    EXPECT_EQ(prepared->getRowsAffected(), 6);
    EXPECT_EQ(server.query("SELECT count(*), sum(length(NAME)) FROM T"), "6|250000");

    EXPECT_THAT(rowsPerPacket(), ElementsAre(2, 1, 2, 1));
    const std::vector<Request> packets = requests(MessageType::Execute);
    for (const Request& packet : packets) {
        EXPECT_TRUE(packet.commits);
        EXPECT_EQ(packet.find(PartKind::CommandInfo) != nullptr, &packet == &packets.front());
        EXPECT_EQ(packet.find(PartKind::Parameters)->attributes,
                  &packet == &packets.back() ? attribute::lastPacket : 0);
    }
}

TEST_F(ArrayTest, TakesRowsFromAnArrayOfUnalignedStructures) {
#pragma pack(push, 1)
    struct Line {
        char name[3];
        long long length;
        std::int32_t id;
    };
#pragma pack(pop)
    Line lines[] = {{"ab", CORVANE_NTS, 1}, {"", CORVANE_NULL_DATA, 2}, {"cd", 1, 3}};
    auto* const bytes = reinterpret_cast<char*>(lines);
    ASSERT_EQ(prepared->prepare("INSERT INTO T VALUES (?, ?)"), CORVANE_OK);
    prepared->bindParameter(1, CORVANE_HOSTTYPE_INT4, bytes + offsetof(Line, id), nullptr, 4);
    prepared->bindParameter(2, CORVANE_HOSTTYPE_ASCII, bytes, reinterpret_cast<long long*>(bytes + 3), 3);
    prepared->setBindingType(sizeof(Line));
    prepared->setBatchSize(3);
    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(server.query("SELECT * FROM T"), "1|ab\n2|NULL\n3|c");
}

TEST_F(ArrayTest, GivesEachBadRowItsOwnErrorAndGoesOn) {
    bindRows(7, HALF_A_PACKET);
    makeOverflow(1);
    makeOverflow(6);
    server.once(When(MessageType::Execute).nth(2), failsRow(0, {.code = 301, .text = "first"}),
                failsRow(1, {.code = 302, .text = "second"}));
    expectFailure({1, FAILED, 1, FAILED, FAILED, 1, FAILED}, {-10811, 301, 302, -10811});
    EXPECT_EQ(prepared->getRowsAffected(), 3);
    EXPECT_EQ(ids(), "1,3,6");
}

TEST_F(ArrayTest, NoRowCountsWhoseTransactionIsGone) {
    connection->setAutoCommit(false);
    for (const testserver::Action& loss : {rollsBack(), closesBefore()}) {
        bindRows(6, HALF_A_PACKET);
        server.once(When(MessageType::Execute).nth(3), failsWith({133, "deadlock"}), loss);
        EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
        EXPECT_THAT(statuses(prepared, 6), Each(FAILED));
        EXPECT_EQ(prepared->getRowsAffected(), 0);
        const std::vector<int> errors = errorCodes(prepared);
        ASSERT_EQ(errors.size(), 6U);
        EXPECT_THAT(errors[0], AnyOf(133, -10807));
        EXPECT_EQ(errors[1], notProcessed);
        EXPECT_EQ(connection->rollback(), CORVANE_OK);
        EXPECT_EQ(ids(), "NULL");
    }
}

TEST_F(ArrayTest, NoRowCountsThatAnUnfinishedLargeObjectHasKeptFromBeingCommitted) {
    server.execute("CREATE TABLE B (DATA BLOB)");
    bindRows(6, HALF_A_PACKET);
    const std::pair<MessageType, std::function<Corvane::Corvane_Statement*()>> batches[] = {
        {MessageType::Execute, [&] { return prepared; }},
        {MessageType::ExecuteDirect,
         [&] {
             for (int row = 1; row <= 6; ++row) {
                 statement->addBatch(("INSERT INTO T VALUES (" + std::to_string(row) + ", '')").c_str());
             }
             return statement;
         }},
    };
    for (const auto& [request, batch] : batches) {
        Corvane::Corvane_PreparedStatement* const writer = connection->createPreparedStatement();
        writer->setPacketSize(65536);
        ASSERT_EQ(writer->prepare("INSERT INTO B VALUES (?)"), CORVANE_OK);
        long long length = CORVANE_DATA_AT_EXEC;
        writer->bindParameter(1, CORVANE_HOSTTYPE_BINARY, nullptr, &length, 0);
        short index = 0;
        void* address = nullptr;
        ASSERT_EQ(writer->execute(), CORVANE_NEED_DATA);
        ASSERT_EQ(writer->nextParameter(index, address), CORVANE_NEED_DATA);
        length = 100'000;
        ASSERT_EQ(writer->putData(text.data(), &length), CORVANE_OK);

        server.once(When(request).nth(3), closesBefore());
        Corvane::Corvane_Statement* const rows = batch();
        EXPECT_EQ(rows->executeBatch(), CORVANE_NOT_OK);
        EXPECT_THAT(statuses(rows, 6), Each(FAILED));
        EXPECT_EQ(ids(), "NULL");
        EXPECT_EQ(connection->rollback(), CORVANE_NOT_OK);  // whatever the call has said, the loss is reported
    }
}

TEST_F(ArrayTest, SendsNothingMoreOnceItIsCancelled) {
    bindRows(4, HALF_A_PACKET);
    server.once(MessageType::Execute, failsRow(0, {.code = 139, .text = "cancelled"}));
    expectFailure({FAILED, 1, FAILED, FAILED}, {139, -10512, -10512});
}

TEST_F(ArrayTest, SendsNoPacketWithoutRows) {
    bindRows(2);
    makeOverflow(0);
    makeOverflow(1);
    expectFailure({FAILED, FAILED}, {-10811, -10811});
    EXPECT_THAT(rowsPerPacket(), IsEmpty());
}

TEST_F(ArrayTest, EndsAtARowThatCannotBeSentAndKeepsItsPacketBack) {
    start({{"packetSize", "1048576"}, {"packetSizeLimit", "1048576"}});
    const struct {
        long long length;
        ErrorCode error;
        int thirdStatus;
    } cases[] = {{-50, ErrorCode::InvalidLengthIndicator, FAILED},
                 {CORVANE_DATA_AT_EXEC, ErrorCode::NotImplemented, FAILED},
                 {2'000'000, ErrorCode::RequestTooLargeWithSizes, 1}};
    for (const auto& [length, error, thirdStatus] : cases) {
        server.execute("DELETE FROM T");
        bindRows(5, HALF_A_PACKET);
        lengths[3] = length;
        std::vector<int> errors = {sqlCode(error), notProcessed};
        if (thirdStatus == FAILED) {
            errors.insert(errors.begin(), notProcessed);
        }
        expectFailure({1, 1, thirdStatus, FAILED, FAILED}, errors);
        EXPECT_EQ(ids(), thirdStatus == FAILED ? "1,2" : "1,2,3");
    }
}

TEST_F(ArrayTest, TakesNoValueThatReachesIntoTheNextRow) {
    bindRows(3);
    std::string column = "aaaabbbbcccc";
    lengths = {4, 5, 4};
    prepared->bindParameter(2, CORVANE_HOSTTYPE_ASCII, column.data(), lengths.data(), 4);
    const int invalid = sqlCode(ErrorCode::InvalidLengthIndicator);
    expectFailure({FAILED, FAILED, FAILED}, {notProcessed, invalid, notProcessed});
    lengths[1] = 4;
    EXPECT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(server.query("SELECT group_concat(NAME) FROM T"), "aaaa,bbbb,cccc");
}

TEST_F(ArrayTest, ReadsEveryKindOfReplyToAPacket) {
    const auto replies = [](const std::vector<std::int32_t>& counts, const std::vector<ErrorEntry>& errors,
                            const std::vector<std::uint8_t>& flags = {}) {
        Reply reply = Reply::of(FunctionCode::Insert, {ReplyPart::rowsAffected(counts)});
        if (!errors.empty()) {
            reply.kind = SegmentKind::Error;
            reply.parts.push_back(ReplyPart::errors(errors));
        }
        if (!flags.empty()) {
            reply.parts.push_back(ReplyPart::transactionFlags(flags));
        }
        return answers(reply);
    };
    const ErrorEntry first{.code = 301, .text = "first"};
    const ErrorEntry second{.code = 302, .text = "second"};
    const ErrorEntry warning{.code = 1347, .text = "mind", .level = ErrorLevel::Warning};
    const int skipped = notProcessed;
    const int unexplained = sqlCode(ErrorCode::NoErrorForRow);
    const struct {
        const char* name;
        testserver::Action reply;  // to the first packet, of three rows; a fourth is left
        std::vector<int> statuses;
        std::vector<int> errors;
    } cases[] = {
        {"no counts", failsWith(first), {FAILED, FAILED, FAILED, FAILED}, {301, skipped, skipped, skipped}},
        {"stopped early", replies({1, -3}, {first}), {1, FAILED, FAILED, FAILED}, {301, skipped, skipped}},
        {"no count for the bad row", replies({1}, {first}), {1, FAILED, FAILED, FAILED}, {301, skipped, skipped}},
        {"too few errors", replies({-3, -2, -3}, {first}), {FAILED, -3, FAILED, 1}, {301, unexplained}},
        {"no error", replies({1, -3, -1}, {}), {1, FAILED, FAILED, 1}, {unexplained}},
        {"a warning is no row's", replies({1, -3, -3}, {warning, first, second}), {1, FAILED, FAILED, 1}, {301, 302}},
        {"an error of no row", replies({1, 1, 1}, {first}), {1, 1, 1, FAILED}, {skipped, 301}},
        {"too few counts", replies({1, 1}, {}), {FAILED, FAILED, FAILED, FAILED}, {-10915, skipped, skipped, skipped}},
        {"too many", replies({1, 1, 1, 1}, {}), {FAILED, FAILED, FAILED, FAILED}, {-10915, skipped, skipped, skipped}},
        {"rolled back",
         replies({1, -3, 1}, {first}, {transactionFlag::rolledBack}),
         {FAILED, FAILED, FAILED, FAILED},
         {skipped, 301, skipped, skipped}},
    };
    for (const auto& [name, reply, expectedStatuses, errors] : cases) {
        SCOPED_TRACE(name);
        server.execute("DELETE FROM T");
        bindRows(4, 20'000);
        server.once(MessageType::Execute, reply);
        EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
        std::vector<int> failures = errorCodes(prepared);
        std::erase(failures, warning.code);
        EXPECT_EQ(failures, errors);
        EXPECT_EQ(statuses(prepared, 4), expectedStatuses);
    }
}

TEST_F(ArrayTest, RepeatsOnlyThePacketThatWasRefusedAsOutdated) {
    bindRows(6, HALF_A_PACKET);
    makeOverflow(3);
    server.once(When(MessageType::Execute).nth(2), failsWith({.code = 716, .text = "outdated"}));
    expectFailure({1, 1, 1, FAILED, 1, 1}, {-10811});
    EXPECT_EQ(ids(), "1,2,3,5,6");
}

TEST_F(ArrayTest, RepeatsAPacketWhoseRowsWereAllRefusedAsOutdated) {
    bindRows(2);
    server.once(MessageType::Execute, failsRow(0, {.code = 716, .text = "outdated"}),
                failsRow(1, {.code = 716, .text = "outdated"}));
    EXPECT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(ids(), "1,2");
}

TEST_F(ArrayTest, DoesNotRepeatAPacketOfWhichRowsHaveRun) {
    for (const std::int32_t code : {716, 1040}) {
        server.execute("DELETE FROM T");
        bindRows(3);
        server.once(MessageType::Execute, failsRow(1, {.code = code, .text = "not now"}), stopsAtFirstFailure());
        expectFailure({1, FAILED, FAILED}, {code, notProcessed});
        EXPECT_EQ(ids(), "1");
    }
}

TEST_F(ArrayTest, FailsWithTheWorkOnKeysThatItsReplyAsksFor) {
    const auto asksForRotation = addsPart(sqlReplyOptions(15));  // which the client refuses
    const int refused = sqlCode(ErrorCode::NotImplemented);
    bindRows(3, HALF_A_PACKET);
    server.once(MessageType::Execute, asksForRotation);
    expectFailure({FAILED, FAILED, FAILED}, {refused, notProcessed, notProcessed});
    EXPECT_EQ(prepared->getRowsAffected(), 0);

    statement->addBatch("DELETE FROM T");
    statement->addBatch("DELETE FROM T");
    server.once(MessageType::ExecuteDirect, asksForRotation);
    EXPECT_EQ(statement->executeBatch(), CORVANE_NOT_OK);
    EXPECT_THAT(errorCodes(statement), ElementsAre(refused, notProcessed));
    EXPECT_THAT(statuses(statement, 2), Each(FAILED));
}

TEST_F(ArrayTest, DoesNotGoOnAfterItsSessionIsLost) {
    bindRows(5, HALF_A_PACKET);
    server.once(When(MessageType::Execute).nth(2), closesBefore());
    EXPECT_EQ(prepared->execute(), CORVANE_NOT_OK);
    EXPECT_THAT(errorCodes(prepared), ElementsAre(Ne(notProcessed), notProcessed, notProcessed));
    EXPECT_THAT(statuses(prepared, 5), ElementsAre(1, 1, FAILED, FAILED, FAILED));
    EXPECT_EQ(ids(), "1,2");
}

TEST_F(ArrayTest, RefusesStatementsThatGiveSomethingBack) {
    server.define("CALL P", {.functionCode = FunctionCode::Call, .parameters = {{{TypeCode::Int}, Mode::InOut}}});
    bindRows(2);
    ASSERT_EQ(prepared->prepare("SELECT * FROM T WHERE ID = ?"), CORVANE_OK);
    expectFailure({FAILED, FAILED}, {sqlCode(ErrorCode::CommandGeneratesResultSet), notProcessed});
    ASSERT_EQ(prepared->prepare("CALL P"), CORVANE_OK);
    expectFailure({FAILED, FAILED}, {sqlCode(ErrorCode::CommandHasOutputParameters), notProcessed});
    EXPECT_THAT(rowsPerPacket(), IsEmpty());
}

TEST_F(ArrayTest, TellsTheTruthAboutItsRowsWhenMemoryRunsOut) {
    bindRows(6, HALF_A_PACKET);
    setKey(2, "1");
    prepared->execute();
    for (unsigned n = 1;; ++n) {
        server.execute("DELETE FROM T");
        runtime.allocator.failAt(n);
        const Corvane_Retcode result = prepared->execute();
        const bool hasFailed = runtime.allocator.hasMalfunctioned();
        runtime.allocator.stopFailing();
        EXPECT_EQ(result, CORVANE_NOT_OK);
        EXPECT_TRUE(prepared->error());
        const std::vector<int> all = statuses(prepared, 6);
        const int unreported =
            std::stoi(server.query("SELECT count(*) FROM T")) - static_cast<int>(std::count(all.begin(), all.end(), 1));
        // Only a reply for which there is no memory leaves it open what became of its rows.
        EXPECT_TRUE(unreported == 0 || (unreported > 0 && !connection->isConnected())) << "allocation " << n;
        if (!hasFailed) {
            break;
        }
        ASSERT_LT(n, 500U);
    }
}

TEST_F(ArrayTest, AllocatesNothingForARowOrAPacket) {
    server.define("INSERT ANY",
                  {.parameters = {{{TypeCode::Int}}, {{TypeCode::NVarChar, 100}}}, .intake = Intake::RowsCounted});
    bindRows(100'000, 100);
    prepared = connection->createPreparedStatement();  // with the usual packet size
    ASSERT_EQ(prepared->prepare("INSERT ANY"), CORVANE_OK);
    prepared->bindParameter(1, CORVANE_HOSTTYPE_ASCII, keys.data(), nullptr, sizeof keys[0]);
    prepared->bindParameterAddr(2, CORVANE_HOSTTYPE_ASCII, names.data(), lengths.data(), 100);
    const auto allocationsFor = [&](unsigned rows) {
        prepared->setBatchSize(rows);
        const std::size_t before = runtime.allocator.allocations();
        EXPECT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
        return runtime.allocator.allocations() - before;
    };
    allocationsFor(100'000);
    EXPECT_EQ(allocationsFor(100'000), allocationsFor(20'000));
}

class SmallBulkTest : public ApiFixture {
protected:
    SmallBulkTest() : ApiFixture(settings()) {}

private:
    static Settings settings() {
        Settings settings = quickServer();
        settings.omittedConnectOptions = {4};
        return settings;
    }
};

TEST_F(SmallBulkTest, PutsNoMoreRowsIntoAPacketThanTheServerTakes) {
    server.define("INSERT NOTHING", {.intake = Intake::RowsCounted});
    ASSERT_EQ(connect(), CORVANE_OK);
    ASSERT_EQ(prepared->prepare("INSERT NOTHING"), CORVANE_OK);
    prepared->setBatchSize(32768);
    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(prepared->getRowsAffected(), 32768);
    EXPECT_EQ(server.journal().requests(MessageType::Execute).size(), 2U);
}

class MillionTest : public ApiFixture {
protected:
    MillionTest() : ApiFixture(settings()) {}

private:
    static Settings settings() {
        Settings settings = quickServer();
        settings.recordsRequests = false;
        return settings;
    }
};

TEST_F(MillionTest, InsertsAMillionRowsInOneCallAndReadsThemBack) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(__aarch64__) || defined(_WIN32)
    constexpr std::size_t ROWS = 40'000;  // these builds run many times slower
#else
    constexpr std::size_t ROWS = 1'000'000;
#endif
    std::vector<std::int64_t> values(ROWS);
    std::iota(values.begin(), values.end(), -5);
    ASSERT_EQ(connect(), CORVANE_OK);
    ASSERT_EQ(run("CREATE TABLE N (V BIGINT)"), CORVANE_OK);
    ASSERT_EQ(prepared->prepare("INSERT INTO N VALUES (?)"), CORVANE_OK);
    prepared->bindParameter(1, CORVANE_HOSTTYPE_INT8, values.data(), nullptr, sizeof values[0]);
    prepared->setBatchSize(ROWS);
    ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    EXPECT_EQ(prepared->getRowsAffected(), ROWS);

    std::vector<std::int64_t> read(ROWS);
    ASSERT_EQ(run("SELECT V FROM N"), CORVANE_OK);
    Corvane::Corvane_ResultSet* const rows = statement->getResultSet();
    rows->bindColumn(1, CORVANE_HOSTTYPE_INT8, read.data(), nullptr, sizeof read[0]);
    rows->setRowSetSize(ROWS);
    ASSERT_EQ(rows->next(), CORVANE_OK);
    ASSERT_EQ(rows->getRowSet()->fetch(), CORVANE_OK) << errorOf(rows);
    EXPECT_TRUE(read == values);
    EXPECT_EQ(rows->next(), CORVANE_NO_DATA_FOUND);
}

}  // namespace
