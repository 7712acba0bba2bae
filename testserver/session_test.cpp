#include <gmock/gmock.h>

#include <future>

#include "testserver/itab_codec.hpp"
#include "testserver/test_client.hpp"

namespace testserver {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr char kWriting[] = "041c01";
constexpr char kCommitted[] = "011c01";
constexpr char kRolledBack[] = "001c01";

class TestSessions : public testing::Test {
protected:
    TestSessions() {
        server.execute("CREATE TABLE T (ID INTEGER PRIMARY KEY, PRICE DECIMAL(15,2), NAME NVARCHAR(12))");
    }

    std::vector<Fate> fates() {
        std::vector<Fate> all;
        for (const Request& request : server.journal().requests(MessageType::Execute)) {
            std::ranges::transform(request.rows, std::back_inserter(all), &ParameterRow::fate);
        }
        return all;
    }

    CheckedServer server{sessionSettings()};
    RawClient peer{server};
};

TEST_F(TestSessions, GiveTheKnownAnswerToAPrepare) {
    EXPECT_EQ(toHex(peer.prepare("SELECT PRICE, NAME AS N FROM T WHERE ID = ?").packet.substr(8)),
              "01000000a0000000a0000000010000000000000000000000a0000000000000000300010002000500"
              "00000000000000000a00010000000000080000000800000001000000000000002f000100000000001000000010000000"
              "02030100ffffffff0a0000000000000030000200000000003f0000003f000000025102000f00000000000000ffffffff"
              "0200000002000000020b00000c00000000000000ffffffff080000000d0000000154055052494345044e414d45014e00");
}

TEST(Types, ComeBackAsTheyWentIn) {
    const struct {
        int format;
        const char* declaration;
        const char* field;
        const char* value;
        const char* null;
        const char* stored;
    } cases[] = {
        {10, "TINYINT", "01ff", "01ff", "00", "255"},
        {10, "SMALLINT", "02feff", "01feff", "00", "-2"},
        {10, "INTEGER", "03a0860100", "01a0860100", "00", "100000"},
        {10, "BIGINT", "040000000000000080", "010000000000000080", "00", "-9223372036854775808"},
        {10, "REAL", "060000c03f", "0000c03f", "ffffffff", "1.5"},
        {10, "REAL", "06ffff7f7f", "ffff7f7f", "ffffffff", "3.40282346638529e+38"},
        {10, "DOUBLE", "0700000000000004c0", "00000000000004c0", "ffffffffffffffff", "-2.5"},
        {10, "DECIMAL(15,2)", "5131f8ffffffffffff", "0131f8ffffffffffff", "00", "-19.99"},
        {10, "DECIMAL(28,10)", "52010010632d5ec76b05000000", "01010010632d5ec76b05000000", "00",
         "10000000000.0000000001"},
        {10, "DECIMAL(38,0)", "4c01000000c0dd75f6853b79a557b3c4b4", "0101000000c0dd75f6853b79a557b3c4b4", "00",
         "-99999999999999999999999999999999999999"},
        {10, "DECIMAL", "057d000000000000000000000000003a30", "7d000000000000000000000000003a30",
         "00000000000000000000000000000070", "0.125"},
        {10, "DECIMAL", "05ffffffff638e8d37c087adbe09edff5f", "ffffffff638e8d37c087adbe09edff5f",
         "00000000000000000000000000000070", nullptr},
        {10, "DECIMAL", "0501000000000000000000000000000000", "01000000000000000000000000000000",
         "00000000000000000000000000000070", nullptr},
        {10, "BOOLEAN", "1c02", "02", "01", "1"},
        {10, "NVARCHAR(9)", "1d08c3a9eda0bdedb880", "08c3a9eda0bdedb880", "ff", "\xC3\xA9\xF0\x9F\x98\x80"},
        {10, "VARCHAR", "0900", "00", "ff", ""},
        {10, "VARBINARY", "0d0200ff", "0200ff", "ff", nullptr},
        {10, "REAL_VECTOR", "6008010000000000c03f", "08010000000000c03f", "ff", nullptr},
        {10, "DATE", "3f83460b00", "83460b00", "deb93700", "2024-02-29"},
        {10, "DATE", "3f01000000", "01000000", "deb93700", "0001-01-01"},
        {10, "DATE", "3fc9d00800", "c9d00800", "deb93700", "1582-10-04"},
        {10, "DATE", "3fcad00800", "cad00800", "deb93700", "1582-10-15"},
        {10, "DATE", "3f00000000", "00000000", "deb93700", ""},
        {10, "TIME", "407bc10000", "7bc10000", "82510100", "13:45:30"},
        {10, "TIME", "4081510100", "81510100", "82510100", "24:00:00"},
        {10, "SECONDDATE", "3e7b2475dd0e000000", "7b2475dd0e000000", "81db887749000000", "2024-02-29 13:45:30"},
        {10, "TIMESTAMP", "3d888f7406bf3adc08", "888f7406bf3adc08", "01c00a49082aca2b", "2024-02-29 13:45:30.1234567"},
        {10, "TIMESTAMP", "3d00c00a49082aca2b", "00c00a49082aca2b", "01c00a49082aca2b", "9999-12-31 23:59:59.9999999"},
        {10, "NCLOB", "1a06 08000000 0a000000 c3a9eda0bdedb880",
         "03060000 0300000000000000 0800000000000000 0100000000000000 08000000 c3a9eda0bdedb880", "0301", nullptr},
        {10, "BLOB", "1b06 02000000 0a000000 00ff",
         "01060000 0200000000000000 0200000000000000 0100000000000000 02000000 00ff", "0101", nullptr},
        {1, "DECIMAL(15,2)", "1d072d31392e393835", "cf070000000000000000000000003cb0",
         "00000000000000000000000000000070", "-19.99"},
        {1, "BOOLEAN", "0101", "0101", "00", "1"},
        {1, "DATE", "0ee887011d", "e887011d", "00000000", "2024-02-29"},
        {1, "TIME", "0f8d2d3075", "8d2d3075", "00000000", "13:45:30"},
        {1, "TIMESTAMP", "10e887011d8d2dab75", "e887011d8d2dab75", "0000000000000000", "2024-02-29 13:45:30.123"},
    };
    for (const auto& [format, declaration, field, value, null, stored] : cases) {
        SCOPED_TRACE(field);
        CheckedServer server(sessionSettings(format));
        RawClient peer(server);
        peer.commits = true;
        peer.direct(std::string("CREATE TABLE V (A ") + declaration + ")");
        peer.prepare("INSERT INTO V VALUES (?)");
        EXPECT_EQ(peer.execute(field).error(), 0);
        peer.execute("81");
        EXPECT_EQ(peer.direct("SELECT A FROM V").rows(), toHex(hex(value)) + null);
        if (stored != nullptr) {
            EXPECT_EQ(server.query("SELECT A FROM V"), stored + std::string("\nNULL"));
        }
    }
}

TEST(Types, KeepTheirSmallestAndLargestValuesUnderEveryDataFormat) {
    const struct {
        int firstFormat;
        int lastFormat;
        const char* declaration;
        const char* typeCode;
        const char* mark;  ///< What is in a row in place of the type code.
        std::vector<const char*> values;
    } cases[] = {
        {1, 10, "TINYINT", "01", "01", {"00", "ff"}},
        {1, 10, "SMALLINT", "02", "01", {"0080", "ff7f"}},
        {1, 10, "INT", "03", "01", {"00000080", "ffffff7f"}},
        {1, 10, "BIGINT", "04", "01", {"0000000000000080", "ffffffffffffff7f"}},
        {1, 10, "REAL", "06", "", {"ffff7fff", "01000000", "ffff7f7f"}},
        {1, 10, "FLOAT", "07", "", {"ffffffffffffefff", "0100000000000000", "ffffffffffffef7f"}},
        {1, 10, "NUMERIC", "05", "", {"ffffffff638e8d37c087adbe09edffdf", "01000000000000000000000000000000"}},
        {1, 7, "DECIMAL(18,2)", "05", "", {"ffff63a7b3b6e00d0000000000003cb0", "01000000000000000000000000003c30"}},
        {1, 7, "DECIMAL(34,0)", "05", "", {"ffffffff638e8d37c087adbe09ed4130"}},
        {8, 10, "DECIMAL(18,2)", "51", "01", {"01009c584c491ff2", "0100000000000000", "ffff63a7b3b6e00d"}},
        {8, 10, "DECIMAL(28,28)", "52", "01", {"010000f09efddac1a131b0df", "ffffff0f6102253e5ece4f20"}},
        {8, 10, "DECIMAL(38,0)", "4c", "01", {"01000000c0dd75f6853b79a557b3c4b4", "ffffffff3f228a097ac4865aa84c3b4b"}},
        {1, 6, "BOOLEAN", "01", "01", {"00", "01"}},
        {7, 10, "BOOLEAN", "1c", "", {"00", "02"}},
        {1, 10, "CHAR(2)", "1d", "", {"00", "03303037", "0200ff"}},
        {1, 10, "NCHAR(2)", "1d", "", {"06edafbfedbfbf", "03eda0bd"}},
        {1, 10, "SHORTTEXT(3)", "1d", "", {"03312e30"}},
        {1, 10, "BINARY(2)", "0d", "", {"00", "02ffff"}},
        {1, 10, "ST_POINT", "0d", "", {"0131"}},
        {1, 10, "ST_GEOMETRY", "0d", "", {"0131"}},
        {1, 10, "HALF_VECTOR", "0d", "", {"06010000000038"}},
        {1, 1, "DATE", "0e", "", {"01800001", "0fa70b1f"}},
        {1, 1, "TIME", "0f", "", {"80000000", "973b78e6"}},
        {1, 1, "SECONDDATE", "10", "", {"0180000180000000", "0fa70b1f973b78e6"}},
        {1, 1, "TIMESTAMP", "10", "", {"0180000180000000", "0fa70b1f973b5fea"}},
        {3, 10, "DATE", "3f", "", {"00000000", "01000000", "ddb93700"}},
        {3, 10, "TIME", "40", "", {"00000000", "01000000", "81510100"}},
        {3, 10, "SECONDDATE", "3e", "", {"0000000000000000", "0100000000000000", "80db887749000000"}},
        {3, 10, "TIMESTAMP", "3d", "", {"0000000000000000", "0100000000000000", "00c00a49082aca2b"}},
    };
    for (const int format : {1, 3, 4, 5, 6, 7, 8, 9, 10}) {
        CheckedServer server(sessionSettings(format));
        RawClient peer(server);
        for (const auto& [first, last, declaration, typeCode, mark, values] : cases) {
            if (format < first || format > last) {
                continue;
            }
            peer.direct(std::string("CREATE TABLE V (A ") + declaration + ")");
            peer.prepare("INSERT INTO V VALUES (?)");
            std::string rows;
            for (const std::string value : values) {
                peer.execute(typeCode + value);
                rows += mark + value;
            }
            EXPECT_EQ(peer.direct("SELECT A FROM V").rows(), rows) << declaration << " under " << format;
            peer.direct("DROP TABLE V");
        }
    }
}

TEST(Types, ADecimalWithMoreDigitsThanTheFormatHasIsAText) {
    CheckedServer server(sessionSettings(1));
    server.execute("CREATE TABLE V (A DECIMAL(38,0))");
    RawClient peer(server);
    const std::string text = toHex('\47' + ('-' + std::string(38, '9')));
    peer.prepare("INSERT INTO V VALUES (?)");
    peer.execute("1d" + text);
    Received reply = peer.direct("SELECT A FROM V");
    EXPECT_THAT(reply.types(PartKind::ResultSetMetadata), ElementsAre(11));
    EXPECT_EQ(reply.rows(), text);
}

TEST_F(TestSessions, RefuseWhatCannotBeStored) {
    server.execute("CREATE TABLE V (N DECIMAL, D DOUBLE, T DATE, P DECIMAL(3,1))");
    const std::pair<std::string, const char*> cases[] = {
        {"N", "1d0178"}, {"D", "07000000000000f87f"}, {"T", "3fdfb93700"}, {"P", "51e803000000000000"}};
    for (const auto& [column, field] : cases) {
        peer.prepare("INSERT INTO V (" + column + ") VALUES (?)");
        EXPECT_EQ(peer.execute(field).error(), 314) << column;
    }
}

TEST_F(TestSessions, DescribeParametersByWhereTheyStand) {
    const std::pair<std::string, std::vector<int>> cases[] = {
        {"? < T.ID AND NAME NOT IN (?, 'a', ?) AND PRICE BETWEEN ? AND ? AND ID IS NOT ?", {3, 11, 11, 81, 81, 3}},
        {"PRICE * ID > ? AND PRICE * ? > 1 AND ID = ? + 1 AND ? = ID + 1 AND ? LIMIT ?", {5, 5, 5, 5, 5, 5}},
        {"ID LIKE ? AND ID = ? || 'a' AND CAST(? AS TEXT) = CAST(? AS BLOB)", {11, 11, 11, 13}},
    };
    for (const auto& [condition, types] : cases) {
        EXPECT_EQ(peer.prepare("SELECT 1 FROM T WHERE " + condition).types(PartKind::ParameterMetadata), types)
            << condition;
    }
    peer.prepare("SELECT typeof(?), typeof(?), typeof(?) FROM DUMMY");
    EXPECT_EQ(peer.execute("05 0a000000000000000000000000003e30 05 0b000000000000000000000000003e30 1d0131").rows(),
              toHex("\7integer\4real\4text"));
}

TEST_F(TestSessions, DescribeAColumnByAllItsValues) {
    server.execute("INSERT INTO T VALUES (1, 1, 'a'), (5000000000, 'cheap', 'b')");
    EXPECT_THAT(peer.direct("SELECT ID, PRICE, NAME, iif(ID > 1, 0.5, 1), x'00', NULL FROM T")
                    .types(PartKind::ResultSetMetadata),
                ElementsAre(4, 11, 11, 7, 13, 11));
    const auto typeBeside = [&](const std::string& other) {
        return peer.direct("SELECT PRICE FROM T WHERE ID = 1 UNION ALL SELECT " + other)
            .types(PartKind::ResultSetMetadata);
    };
    EXPECT_THAT(typeBeside("2.25"), ElementsAre(81));
    EXPECT_THAT(typeBeside("1.239"), ElementsAre(7));
    EXPECT_THAT(typeBeside("'007'"), ElementsAre(11));
    peer.prepare("SELECT ID FROM T WHERE ID >= ? LIMIT 1");
    EXPECT_EQ(peer.execute("0301000000").hexOf(PartKind::ResultSetMetadata), "none");
    EXPECT_THAT(peer.execute("0302000000").types(PartKind::ResultSetMetadata), ElementsAre(4));
}

TEST_F(TestSessions, GoOnAfterBadSqlThatHasChangedNothing) {
    for (const char* const sql :
         {"", "SELEC", "BEGIN", ";SAVEPOINT A", "INSERT INTO T (ID) VALUES (1); SELECT 1", "SELECT \"none\"",
          "ATTACH 'other' AS O", "INSERT OR FAIL INTO T (ID) VALUES (1), (1)", "INSERT INTO T (ID) VALUES (?)"}) {
        EXPECT_GT(peer.direct(sql).error(), 2000) << sql;
    }
    EXPECT_EQ(peer.direct("commit").flags(), kCommitted);
    EXPECT_EQ(server.query("SELECT * FROM T"), "");
    EXPECT_EQ(peer.direct("INSERT INTO T (ID) VALUES (7) RETURNING ID").functionCode, FunctionCode::SelectForUpdate);
    EXPECT_EQ(peer.direct("WITH W AS (SELECT 7) DELETE FROM T WHERE ID IN W").functionCode, FunctionCode::Delete);
    EXPECT_EQ(peer.direct("SELECT CURRENT_USER FROM DUMMY").rows(), toHex("\4DEMO"));
}

TEST_F(TestSessions, TellWhatTrulyBecameOfEachRow) {
    using enum Fate;
    peer.prepare("INSERT INTO T (ID) VALUES (?)");
    Received reply = peer.execute("0301000000 0301000000 0302000000", 3);
    EXPECT_EQ(reply.counts(), "01000000fdffffff01000000");
    EXPECT_EQ(reply.error(), 2019);
    EXPECT_EQ(reply.flags(), kWriting);
    EXPECT_EQ(server.query("SELECT ID FROM T"), "");
    EXPECT_EQ(peer.ask(MessageType::Commit).flags(), kCommitted);

    server.once(MessageType::Execute, failsWith({1, "no"}));
    peer.execute("0303000000");
    peer.commits = true;
    server.once(MessageType::Execute, rollsBack());
    EXPECT_EQ(peer.execute("0304000000").flags(), kRolledBack);

    peer.prepare("INSERT OR ROLLBACK INTO T (ID) VALUES (?)");
    reply = peer.execute("0305000000 0301000000 0306000000", 3);
    EXPECT_EQ(reply.counts(), "fdfffffffdfffffffdffffff");
    EXPECT_EQ(reply.flags(), kRolledBack);
    EXPECT_THAT(fates(), ElementsAre(Committed, NotExecuted, Committed, NotExecuted, RolledBack, RolledBack,
                                     NotExecuted, NotExecuted));
    EXPECT_EQ(server.query("SELECT ID FROM T"), "1\n2");
}

TEST_F(TestSessions, FailTheRowsOfACommitThatFailsAndRollBackForALostSocket) {
    peer.direct("CREATE TABLE C (ID INT REFERENCES T DEFERRABLE INITIALLY DEFERRED)");
    peer.commits = true;
    Received reply = peer.direct("INSERT INTO C VALUES (9)");
    EXPECT_EQ(reply.counts() + reply.flags(), std::string("fdffffff") + kRolledBack);
    peer.commits = false;
    peer.direct("INSERT INTO T (ID) VALUES (1)");
    peer.client.reset();
    server.journal().awaitOpenSessions(0);
    EXPECT_EQ(server.query("SELECT * FROM T; SELECT * FROM C"), "");
}

TEST_F(TestSessions, RunNothingWhoseParametersHaveChanged) {
    peer.prepare("SELECT * FROM T WHERE ID = ?");
    server.execute("ALTER TABLE T ADD COLUMN MORE DATE");
    EXPECT_THAT(peer.execute("0301000000").types(PartKind::ResultSetMetadata), ElementsAre(3, 81, 11, 63));
    server.execute("DROP TABLE T; CREATE TABLE T (ID DATE)");
    EXPECT_EQ(peer.execute("0301000000").error(), 716);

    peer.prepare("INSERT INTO T (ID) VALUES (?)");
    server.execute("DROP TABLE T; CREATE TABLE T (ID INTEGER)");
    Received refusal = peer.execute("3f01000000 3f02000000", 2);
    EXPECT_EQ(refusal.error(), 716);
    EXPECT_EQ(refusal.part(PartKind::Error).arguments, 1);
    EXPECT_EQ(refusal.counts(), "none");
}

TEST_F(TestSessions, RunNothingWhoseParametersChangeWhileItWaitsToWrite) {
    RawClient writer(server);
    writer.direct("SET TRANSACTION AUTOCOMMIT DDL OFF");
    writer.direct("DROP TABLE T");
    writer.direct("CREATE TABLE T (ID DATE)");
    peer.prepare("INSERT INTO T (ID) VALUES (?)");
    auto error = std::async(std::launch::async, [&] { return peer.execute("0301000000").error(); });
    server.journal().awaitRequests(MessageType::Execute, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));  // mostly until it waits; nothing depends on it
    writer.ask(MessageType::Commit);
    EXPECT_EQ(error.get(), 716);
    EXPECT_EQ(server.query("SELECT * FROM T"), "");
}

TEST_F(TestSessions, FetchInChunksAndEndCursorsWithTheirTransaction) {
    const std::string query = "WITH N(I) AS (SELECT 1 UNION ALL SELECT I + 1 FROM N WHERE I < 40) SELECT I FROM N";
    EXPECT_EQ(peer.direct(query).part(PartKind::ResultSet).arguments, 32);
    peer.commandOptions = commandOption::holdOverCommit;
    peer.direct(query);
    peer.ask(MessageType::Commit);
    EXPECT_NE(peer.fetch(1, 5).error(), 0);
    EXPECT_EQ(peer.fetch(2, 1).rows(), "012100000000000000");
    const ReplyPart last = peer.fetch(2, 100).part(PartKind::ResultSet);
    EXPECT_EQ(std::pair(last.arguments, int{last.attributes}), std::pair(7, 17));
    EXPECT_EQ(peer.direct("SELECT * FROM T").part(PartKind::ResultSet).attributes, 25);
    EXPECT_EQ(peer.ask(MessageType::CloseResultSet, {ReplyPart::ids(PartKind::ResultSetId, {2})}).error(), 0);
    EXPECT_EQ(server.journal().sessions().at(0).openCursors, 0U);
}

TEST_F(TestSessions, ComplainOfMalformedRequestsAndGoOn) {
    peer.prepare("INSERT INTO T (ID, NAME) VALUES (?, ?)");
    for (const char* const fields :
         {"0301000000", "0301000000 81 81", "040100000000000000 81", "81 1d05", "81 1dfa", "81 63"}) {
        EXPECT_NE(peer.execute(fields).error(), 0) << fields;
        EXPECT_NE(takeComplaints(server), "") << fields;
    }
    peer.fetch(5, 1);
    EXPECT_THAT(takeComplaints(server), HasSubstr("the cursor id is 5"));
    peer.ask(MessageType::Commit, {ReplyPart::ids(PartKind::DropStatementId, {1})});
    peer.execute("81 81");
    EXPECT_THAT(takeComplaints(server), HasSubstr("the statement id is 1"));

    // A last part that claims too much keeps the sound ones before it from running.
    Bytes packet = peer.packet(MessageType::ExecuteDirect, {{PartKind::Command, 1, "INSERT INTO T (ID) VALUES (1)"},
                                                            {PartKind::ClientInfo, 0, {}}});
    store<std::uint32_t>(packet, packet.size() - inPart::data + inPart::bufferLength, 99);
    EXPECT_NE(Received(peer.client->exchange(packet)).error(), 0);
    EXPECT_NE(takeComplaints(server), "");
    EXPECT_EQ(peer.direct("SELECT ID FROM T").rows(), "");
}

TEST_F(TestSessions, AnswerARequestWhicheverByteOfItsDataIsDamaged) {
    server.execute("CREATE TABLE V (A DECIMAL, B DECIMAL(9,2), C TIMESTAMP, D REAL, E NVARCHAR, F NCLOB)");
    const auto damage = [&](MessageType type, std::vector<ReplyPart> parts) {
        for (char& byte : parts.back().data) {
            for (const char wrong : {'\x00', '\x7F', '\x80', '\xFF'}) {
                const char right = std::exchange(byte, wrong);
                peer.ask(type, parts);
                byte = right;
            }
        }
    };
    peer.prepare("INSERT INTO V VALUES (?, ?, ?, ?, ?, ?) RETURNING *");
    const std::string row =
        "057d000000000000000000000000003a30 5131f8ffffffffffff 3d888f7406bf3adc08 060000c03f 1d06eda0bdedb880"
        "1a06 05000000 3a000000 c3a9eda0bd";
    ASSERT_EQ(peer.execute(row).error(), 0);
    damage(MessageType::ReadLob,
           {{PartKind::ReadLobRequest, 1, hex("0100000000000000 0200000000000000 09000000 00000000")}});
    damage(MessageType::FindLob,
           {{PartKind::FindLobRequest, 1, hex("0100000000000000 0100000000000000 01000000 61") + Bytes(259, '\0')}});
    damage(MessageType::FetchNext,
           {ReplyPart::ids(PartKind::ResultSetId, {1}), ReplyPart::numbers(PartKind::FetchSize, {1})});
    damage(MessageType::Execute, {peer.statement, {PartKind::Parameters, 1, hex(row)}});
    damage(MessageType::ExecuteDirect, {{PartKind::Command, 1, "SELECT TOP 1 'a', \"A\" FROM V /* */;"}});

    EXPECT_NE(takeComplaints(server), "");
    EXPECT_EQ(peer.ask(MessageType::Rollback).flags(), kRolledBack);
}

TEST_F(TestSessions, TakeLobsInPiecesAndServeThemByTheirUnit) {
    const auto write = [&](const char* entry) {
        return peer.ask(MessageType::WriteLob, {{PartKind::WriteLobRequest, 1, hex(entry)}});
    };
    const auto read = [&](const char* entry) {
        return peer.ask(MessageType::ReadLob, {{PartKind::ReadLobRequest, 1, hex(entry)}});
    };
    server.execute("CREATE TABLE L (A NCLOB)");
    peer.prepare("INSERT INTO L VALUES (?)");
    peer.commits = true;
    Received reply = peer.execute("1a02 05000000 0a000000 c3a9eda0bd");
    EXPECT_EQ(reply.hexOf(PartKind::WriteLobReply) + reply.flags(), std::string("0100000000000000") + kWriting);
    EXPECT_EQ(peer.direct("INSERT INTO T (ID) VALUES (7)").flags(), kWriting);  // it has to wait for the LOB's end
    EXPECT_EQ(server.query("SELECT ID FROM T"), "");
    EXPECT_EQ(write("0100000000000000 06 ffffffffffffffff 04000000 edb88061").flags(), kCommitted);
    EXPECT_EQ(server.query("SELECT ID FROM T"), "7");
    EXPECT_EQ(server.query("SELECT A FROM L"), "\xC3\xA9\xF0\x9F\x98\x80\x61");
    EXPECT_THAT(fates(), ElementsAre(Fate::Committed));

    peer.commits = false;
    peer.direct("SELECT A FROM L");
    EXPECT_EQ(read("0200000000000000 0300000000000000 09000000 00000000").part(PartKind::ReadLobReply).data,
              hex("0200000000000000 06 04000000 000000 edb88061"));
    const Bytes search = hex("0200000000000000 0100000000000000 01000000 61") + Bytes(259, '\0');
    EXPECT_EQ(peer.ask(MessageType::FindLob, {{PartKind::FindLobRequest, 1, search}}).hexOf(PartKind::FindLobReply),
              "0300000000000000");

    peer.execute("1a00 00000000 00000000");
    reply = peer.ask(MessageType::Commit);
    EXPECT_NE(reply.error(), 0);
    EXPECT_EQ(reply.flags(), kRolledBack);
    EXPECT_NE(read("0200000000000000 0100000000000000 09000000 00000000").error(), 0);
}

TEST_F(TestSessions, AnswerDefinedStatements) {
    server.define("CALL P(?)", {.functionCode = FunctionCode::CallWithResult,
                                .parameters = {{TypeCode::Alphanum, 10, 0, Mode::InOut, "N"}},
                                .results = {{.columns = {{"ID", TypeCode::TinyInt}, {"DAY", TypeCode::DayDate}},
                                             .rows = {{1, "2024-02-29"}, {nullptr, Cell::raw(fromHex("ab"))}},
                                             .repeatedTo = 3}},
                                .output = {"007"},
                                .printLines = {"done"}});
    peer.prepare("CALL P(?)");
    Received reply = peer.execute("1d0137");
    EXPECT_EQ(reply.hexOf(PartKind::OutputParameters), "0400303037");
    EXPECT_EQ(reply.rows(), "010183460b0000ab010183460b00");
    EXPECT_EQ(reply.hexOf(PartKind::PrintOptions), "0100011d0400646f6e65");

    server.define("SINK", {.parameters = {{TypeCode::Blob}}, .intake = Intake::LobsChecksummed});
    peer.prepare("SINK");
    peer.execute("1b02 01000000 0a000000 61");
    peer.ask(MessageType::WriteLob,
             {{PartKind::WriteLobRequest, 1, hex("0100000000000000 06 ffffffffffffffff 01000000 62")}});
    const Field field = server.journal().requests(MessageType::Execute).back().rows.at(0).fields.at(0);
    EXPECT_EQ(field.lobSize, 2U);
    EXPECT_EQ(field.lobChecksum, Checksum().add("ab").value());
}

TEST_F(TestSessions, RepeatRowsInChunksThatFitTheRequest) {
    const Bytes large(400'000, 'x');
    server.define("ROUND", {.functionCode = FunctionCode::Select,
                            .results = {{.columns = {{"A", TypeCode::VarBinary}},
                                         .rows = {Row{Cell::raw("a")}, Row{Cell::raw("bb")}, Row{Cell::raw(large)}},
                                         .sendsFirstRows = false,
                                         .repeatedTo = 13}}});
    peer.direct("ROUND");
    const std::pair<int, Bytes> fetches[] = {
        {1, "a"}, {3, "bb" + large + "a"}, {99, "bb" + large + "abb" + large + "abb"}, {99, large + "a"}};
    for (const auto& [count, rows] : fetches) {
        EXPECT_TRUE(peer.fetch(1, count).part(PartKind::ResultSet).data == rows) << rows.size();
    }
    EXPECT_EQ(server.journal().sessions().at(0).openCursors, 0U);
}

TEST(DbConnectInfo, KnowsTheServersOwnDatabaseAlone) {
    CheckedServer server({.databaseName = "HOME"});
    const auto ask = [&](const char* name) {
        const ReplyPart question = ReplyPart::options(PartKind::DbConnectInfo, {Option::string(1, name)});
        return Received(Client(server.port()).exchange(requestOf(MessageType::DbConnectInfo, {question})));
    };
    EXPECT_EQ(ask("HOME").hexOf(PartKind::DbConnectInfo), "041c01");
    EXPECT_NE(ask("AWAY").error(), 0);
}

TEST_F(TestSessions, RunAStatementWhenItsTablesAreWhole) {
    std::atomic<std::size_t> rows = 0;
    server.define("CALL Q(?)", {.functionCode = FunctionCode::Call,
                                .parameters = {{.type = {TypeCode::Table}, .word = 1}, {TypeCode::TinyInt}},
                                .run = [&](const Call& call, Outcome&) { rows = call.tables.at(1).size(); }});
    peer.prepare("CALL Q(?)");
    EXPECT_EQ(peer.ask(MessageType::Execute, {peer.statement, {PartKind::TableParameter, 2, hex("01000000 0101 81")}})
                  .hexOf(PartKind::IncompleteParameter),
              "01000000");
    EXPECT_EQ(rows, 0U);
    peer.ask(MessageType::InsertNextParameter,
             {peer.statement, {PartKind::TableParameter, 1, hex("01000000 0103"), attribute::lastPacket}});
    EXPECT_EQ(rows, 3U);
}

TEST(ItabCodec, GivesBytesThatWereWorkedOutByHandAndReadsThemAgain) {
    const std::pair<Bytes, Bytes> fills[] = {
        {"", hex("00")},
        {hex("20002000 20002000 01020304 00000000 09"), hex("01 00 0203 0101020304 0100 09")},
        {Bytes(1024, '\0'), hex("00 00ff00 000100")},
        {Bytes(1020, 'a'), hex("00ff") + Bytes(1016, 'a') + "\1aaaa"}};
    for (const auto& [plain, stream] : fills) {
        EXPECT_EQ(toHex(compressFill(plain)), toHex(stream));
        EXPECT_EQ(expandFill(stream), plain);
    }
    const std::pair<Bytes, Bytes> texts[] = {
        {hex("6100"), hex("6100")},
        {hex("6100 6200"), hex("00 026162")},
        {hex("6100 6200 6300 6400"), hex("00 03616263 6400")},
        {hex("6100 e900 6100 6200 e900 e900"), hex("026100e900 026162 01e900 e900")}};
    for (const auto& [plain, stream] : texts) {
        EXPECT_EQ(toHex(compressUcs2(plain)), toHex(stream));
        EXPECT_EQ(expandUcs2(stream), plain);
    }
    for (const char* const broken : {"", "04", "03", "00 02 01020304", "00 00 01", "00 00 0104"}) {
        EXPECT_EQ(expandFill(hex(broken)), std::nullopt) << broken;
    }
}

TEST_F(TestSessions, KeepTheChunksOfAnInternalTableAndServeThemAgain) {
    const auto table = std::make_shared<Itab>();
    server.define("INSERT ITAB", {.itab = table});
    server.define("SELECT ITAB", {.functionCode = FunctionCode::Select, .itab = table});
    const ReplyPart description{PartKind::JxrRequestMetadata, 0,
                                hex("01000000 00000000 5800000000000000") + Bytes(88, '\0')};
    const ItabChunk chunk{3, "aaaabbbbcccc", "box", hex("6100 6200"), false, false};
    peer.prepare("INSERT ITAB");
    EXPECT_EQ(peer.ask(MessageType::ExecuteItab, {peer.statement, description, chunk.part()}).counts(), "none");
    EXPECT_EQ(peer.ask(MessageType::InsertNextItab, {peer.statement, ItabChunk().part()}).counts(),
              "010000000100000001000000");
    EXPECT_EQ(*table->chunks().at(0), chunk);

    peer.prepare("SELECT ITAB");
    const ReplyPart fetchSize = ReplyPart::numbers(PartKind::FetchSize, {2});
    Received reply = peer.ask(MessageType::ExecuteItab, {peer.statement, description, fetchSize});
    EXPECT_EQ(
        reply.part(PartKind::ItabChunk).data,
        hex("6a00000000000000 0200000000000000 4000000000000000 0800000000000000 4b00000000000000 0400000000000000"
            "0000000000000000 4800000000000000 0300000000000000 0a00000000000000 00026161616162626262 0400000000000000 "
            "03626f78 0400000000000000 00026162"));
    reply = peer.ask(MessageType::FetchNextItab, {reply.part(PartKind::ResultSetId), fetchSize});
    EXPECT_EQ(reply.hexOf(PartKind::JxrReplyMetadata), "00000000010000000000000001");
}

TEST_F(TestSessions, RunAProcedureWhenItsStreamsAreAnswered) {
    server.define("CALL S", {.functionCode = FunctionCode::Call,
                             .streams = {{{.tableId = 7, .rows = 10, .mask = "m"}},
                                         {{.tableId = 7, .rows = 1, .delivered = "row"}}}});
    const ReplyPart rows{PartKind::StreamData, 1, "row", attribute::lastPacket};
    EXPECT_EQ(peer.direct("CALL S").hexOf(PartKind::InputStream), "070000006d");
    EXPECT_NE(peer.ask(MessageType::Stream, {ReplyPart::errors({{1, "no"}})}).error(), 0);
    peer.direct("CALL S");
    EXPECT_EQ(peer.ask(MessageType::Stream, {rows}).hexOf(PartKind::StreamData), toHex("row"));
    EXPECT_EQ(peer.ask(MessageType::Stream, {ReplyPart::numbers(PartKind::StreamResult, {0})}).functionCode,
              FunctionCode::Call);
}

TEST(Partitions, AreLaidOutInPaddedRecords) {
    EXPECT_EQ(hashPartitions({{2}}, {{{1}}, {}, {{1}, {2}, {3}}}).data,
              hex("02000000 00000000 01000000 03000000 02000000 00490200 01000000 01000000 02000000 00000000"
                  "03000000 03000080 01000000 02000000 03000000 00000000"));
    EXPECT_EQ(rangePartitions({}, {{{{1}}, "1", "5"}, {{{2}}, "7"}, {{{3}}}}).data,
              hex("03000000 03000000 00000000 00000000 01000000 01013101 35000000 00000000 02000000 000137ff 03000000 "
                  "01ffff00"));
}

TEST_F(TestSessions, AreCancelledFromAConcurrentOne) {
    server.define("WAIT", blockedQuery());
    RawClient other(server);
    const std::string id = std::to_string(server.journal().sessions().at(0).connectionId);
    std::size_t requests = 0;
    for (const char* const sql : {"WAIT", "WITH N(I) AS (SELECT 1 UNION ALL SELECT I FROM N) SELECT count(*) FROM N"}) {
        auto reply = std::async(std::launch::async, [&] { return peer.direct(sql).error(); });
        server.journal().awaitRequests(MessageType::ExecuteDirect, ++requests);
        other.direct("ALTER SYSTEM CANCEL SESSION '" + id + "'");
        ++requests;
        EXPECT_EQ(reply.get(), 139);
    }

    std::size_t rows = 0;
    server.define("INSERT MANY",
                  {.parameters = {{TypeCode::Int}}, .run = [&](const Call& /*call*/, Outcome& /*outcome*/) {
                       if (++rows == 1) {
                           other.direct("ALTER SYSTEM CANCEL SESSION '" + id + "'");
                       }
                   }});
    peer.prepare("INSERT MANY");
    const ReplyPart nulls{PartKind::Parameters, 3000, Bytes(3000, '\x83')};
    EXPECT_EQ(peer.ask(MessageType::Execute, {peer.statement, nulls}).error(), 139);
    EXPECT_LT(rows, 3000U);

    other.direct("ALTER SYSTEM DISCONNECT SESSION '" + id + "'");
    server.journal().awaitEnd(1);
}

TEST(Types, AreDescribedAsTheDataFormatAllows) {
    const std::pair<int, std::vector<int>> cases[] = {
        {1, {14, 1, 5, 13}}, {3, {63, 1, 5, 13}}, {6, {63, 1, 5, 13}}, {7, {63, 28, 5, 13}}, {8, {63, 28, 82, 97}}};
    for (const auto& [format, types] : cases) {
        CheckedServer server(sessionSettings(format));
        server.execute("CREATE TABLE V (A DATE, B BOOLEAN, C NUMERIC(19), D HALF_VECTOR(3))");
        EXPECT_EQ(RawClient(server).prepare("SELECT * FROM V").types(PartKind::ResultSetMetadata), types) << format;
    }
}

TEST(TimeLimit, EndsTheWaitOfASecondWriterButNotAnIdleSession) {
    Settings settings = sessionSettings();
    settings.timeLimit = std::chrono::seconds(2);
    CheckedServer server(settings);
    server.execute("CREATE TABLE T (ID INT)");
    RawClient first(server);
    first.direct("INSERT INTO T VALUES (1)");
    EXPECT_EQ(RawClient(server).direct("INSERT INTO T VALUES (2)").error(), 2005);
    EXPECT_EQ(first.ask(MessageType::Commit).flags(), kCommitted);
}

TEST_F(TestSessions, ServeGeneratedLobsAndSwitchUsersByTheirPasswords) {
    server.define("HUGE", {.functionCode = FunctionCode::Select,
                           .results = {{{{"A", TypeCode::Blob}}, {Row{Cell::generated(1LL << 32)}}}}});
    peer.direct("HUGE");
    const ReplyPart lastBytes{PartKind::ReadLobRequest, 1, hex("0100000000000000 ffffffff00000000 09000000 00000000")};
    EXPECT_EQ(peer.ask(MessageType::ReadLob, {lastBytes}).part(PartKind::ReadLobReply).data,
              hex("0100000000000000 06 02000000 000000") + generatedBytes((1LL << 32) - 2, 2));
    EXPECT_EQ(peer.direct("CONNECT demo PASSWORD \"secret1\"").error(), 10);
    EXPECT_EQ(peer.direct("CONNECT demo PASSWORD \"Secret1\"").error(), 0);
}

TEST(Systems, EndAJoinedTransactionOnAllServers) {
    CheckedSystem system(2, sessionSettings());
    system.execute("CREATE TABLE T (ID INT); CREATE TABLE L (A NCLOB)");
    RawClient first(system[0]);
    RawClient second(system[1]);
    EXPECT_EQ(second.logon->part(PartKind::Topology).arguments, 2);
    const auto writeOnBoth = [&] {
        Received started = first.ask(MessageType::XaStart);
        EXPECT_EQ(started.flags(), kWriting);
        EXPECT_EQ(
            second.ask(MessageType::XaJoin, {{PartKind::TransactionId, 0, started.part(PartKind::TransactionId).data}})
                .error(),
            0);
        first.direct("INSERT INTO T VALUES (1)");
        second.direct("INSERT INTO T VALUES (2)");
    };
    writeOnBoth();
    first.ask(MessageType::Rollback);
    writeOnBoth();
    second.ask(MessageType::XaCommit);
    writeOnBoth();
    second.prepare("INSERT INTO L VALUES (?)");
    second.execute("1a00 00000000 00000000");
    Received refusal = first.ask(MessageType::Commit);
    EXPECT_NE(refusal.error(), 0) << "the other session awaits a LOB";
    EXPECT_EQ(refusal.flags(), kRolledBack);
    writeOnBoth();
    system[1].stop();
    system[1].start();
    EXPECT_NE(first.ask(MessageType::Commit).error(), 0);
    EXPECT_EQ(system[0].query("SELECT * FROM T") + system[1].query("SELECT * FROM T"), "12");
    EXPECT_EQ(RawClient(system[1]).logon->error(), 0);
}

TEST_F(TestSessions, KeepPreparedBranchesForAnySession) {
    const Bytes id = xid(1, "global", "branch");
    const auto info = [&](const Option& last) {
        return ReplyPart::options(PartKind::XaTransactionInfo,
                                  {{4, OptionType::BigInt, 1, {}}, Option::binary(5, id), last});
    };
    peer.ask(MessageType::XopenStart, {info(Option::integer(1, 0))});
    peer.direct("INSERT INTO T (ID) VALUES (1)");
    peer.ask(MessageType::XopenEnd, {info(Option::integer(1, 0x04000000))});
    EXPECT_NE(peer.ask(MessageType::XopenCommit, {info(Option::boolean(3, false))}).error(), 0);
    peer.ask(MessageType::XopenPrepare, {info(Option::integer(1, 0))});
    peer.client.reset();
    server.journal().awaitOpenSessions(0);
    RawClient other(server);
    EXPECT_THAT(other.ask(MessageType::XopenRecover).hexOf(PartKind::XaTransactionInfo), HasSubstr(toHex(id)));
    EXPECT_EQ(other.ask(MessageType::XopenCommit, {info(Option::boolean(3, false))}).error(), 0);
    EXPECT_EQ(server.query("SELECT ID FROM T"), "1");
}

TEST(Reattach, MovesASessionForItsCookieAndTokenAndGivesTheTrueAnswerWhereTheReportComes) {
    Settings settings = sessionSettings();
    settings.givesCookies = true;
    settings.features = feature::reattach;
    CheckedServer server(settings);
    RawClient peer(server);
    const SessionRecord session = server.journal().sessions().at(0);
    const struct {
        Bytes cookie;
        Bytes token;
        const char* status;
    } cases[] = {{Bytes(32, 'x'), session.reattachToken, "none"},
                 {session.cookie, "other", "040301000000"},
                 {session.cookie, session.reattachToken, "040300000000"}};
    for (const auto& [cookie, token, status] : cases) {
        server.once(MessageType::ExecuteDirect, asksForReattach(Reattach::DuringRequest));
        EXPECT_EQ(peer.direct("SELECT 'a'").packet.at(at::packetOptions), kReattach);
        auto client = std::make_unique<Client>(server.port());
        const Options context{Option::string(1, "1"), Option::string(2, "C"), Option::string(3, "demo")};
        const Options wish{{reattachOption::sessionId, OptionType::BigInt, session.sessionId, {}},
                           Option::binary(reattachOption::token, token)};
        Received reply(client->exchange(requestOf(
            MessageType::Authenticate, {ReplyPart::options(PartKind::ClientContext, context),
                                        ReplyPart::authentication({"DEMO", "SessionCookie", cookie + "42@host"}),
                                        ReplyPart::options(PartKind::SessionReattach, wish)})));
        EXPECT_EQ(reply.hexOf(PartKind::SessionReattach), status);
        const bool hasMoved = std::string_view(status).ends_with("0300000000");
        if (hasMoved) {
            peer.client = std::move(client);
            server.journal().awaitEnd(1);
        }
        EXPECT_EQ(peer.ask(MessageType::ClientReattach,
                           {ReplyPart::options(PartKind::SessionReattach,
                                               {Option::boolean(reattachOption::clientStatus, hasMoved)})})
                      .rows(),
                  "0161");
    }
    EXPECT_EQ(server.journal().openSessions(), 1U);
}

}  // namespace
}  // namespace testserver
