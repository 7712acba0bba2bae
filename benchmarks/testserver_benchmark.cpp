// What the test server adds to SQLite's own work: a million rows of ten columns, in and out.
// Links: talvo_testserver GTest::gtest

#include <sqlite3.h>

#include "benchmarks/comparison.hpp"
#include "testserver/test_client.hpp"

using namespace testserver;

namespace {

constexpr int ROWS = 1'000'000;
constexpr int ROWS_OF_A_PACKET = 10'000;
constexpr int COLUMNS = 10;

constexpr char CREATE[] =
    "DROP TABLE IF EXISTS T; CREATE TABLE T (A INTEGER, B BIGINT, C SMALLINT, D DOUBLE, E DECIMAL(15,2), F DATE,"
    " G TIMESTAMP, H NVARCHAR(12), I NVARCHAR(40), J REAL)";
constexpr char INSERT[] = "INSERT INTO T VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";
constexpr char SELECT[] = "SELECT * FROM T";
constexpr const char* TEXTS[] = {"-19.99", "2024-02-29", "2024-02-29 13:45:30.1234567", "twelve chars",
                                 "a text of thirty-two characters."};

ReplyPart parameterRows() {
    Bytes row =
        hex("03a0860100 040000000001000000 02feff 0700000000000004c0 5131f8ffffffffffff 3f83460b00 3d888f7406bf3adc08");
    appendWithLength(row += '\x1D', TEXTS[3]);
    appendWithLength(row += '\x1D', TEXTS[4]);
    row += hex("060000c03f");
    ReplyPart part{PartKind::Parameters, ROWS_OF_A_PACKET, {}};
    for (int count = 0; count < ROWS_OF_A_PACKET; ++count) {
        part.data += row;
    }
    return part;
}

void expect(bool holds) {
    if (!holds) {
        throw std::runtime_error("the server has not done the work");
    }
}

void insertByServer(RawClient& peer, const ReplyPart& rows) {
    peer.prepare(INSERT);
    for (int count = 0; count < ROWS; count += ROWS_OF_A_PACKET) {
        expect(peer.ask(MessageType::Execute, {peer.statement, rows}).error() == 0);
    }
    peer.ask(MessageType::Commit);
}

void readByServer(RawClient& peer) {
    Received reply = peer.direct(SELECT);
    const auto cursor = load<std::uint64_t>(reply.part(PartKind::ResultSetId).data, 0);
    int rows = reply.part(PartKind::ResultSet).arguments;
    while (reply.part(PartKind::ResultSet).attributes == 0) {
        reply = peer.fetch(cursor, ROWS_OF_A_PACKET);
        rows += reply.part(PartKind::ResultSet).arguments;
    }
    expect(rows == ROWS);
}

void insertDirectly(Database& database) {
    const Compiled insert = database.compile(INSERT);
    database.run("BEGIN IMMEDIATE");
    for (int count = 0; count < ROWS; ++count) {
        int number = 0;
        for (const std::int64_t integer : {100000LL, 1LL << 32, -2LL}) {
            sqlite3_bind_int64(insert.get(), ++number, integer);
        }
        sqlite3_bind_double(insert.get(), ++number, -2.5);
        for (const char* const text : TEXTS) {
            sqlite3_bind_text(insert.get(), ++number, text, -1, SQLITE_STATIC);
        }
        sqlite3_bind_double(insert.get(), ++number, 1.5);
        database.run("SAVEPOINT one_row");
        database.step(insert.get());
        sqlite3_reset(insert.get());
        database.run("RELEASE one_row");
    }
    database.run("COMMIT");
}

void readDirectly(Database& database) {
    const Compiled query = database.compile(SELECT);
    while (database.step(query.get())) {
        for (int column = 0; column < COLUMNS; ++column) {
            sqlite3_value* const value = sqlite3_column_value(query.get(), column);
            if (sqlite3_value_type(value) == SQLITE_TEXT) {
                bench::keep(sqlite3_value_text(value));
            } else {
                bench::keep(sqlite3_value_double(value));
            }
        }
    }
}

}  // namespace

void bench::run() {
    Settings settings = sessionSettings();
    settings.checksRequests = false;
    settings.recordsRequests = false;
    Server server(settings);
    RawClient peer(server);
    const ReplyPart rows = parameterRows();
    DatabaseFile file("");
    Database database(file, settings.timeLimit, [] { return false; });
    const auto clear = [&] {
        server.execute(CREATE);
        database.runForText(CREATE);
    };

    comparePrepared(
        {"insert a million rows (aim: under 5 s)", "SQLite alone"}, clear, [&] { insertByServer(peer, rows); },
        [&] { insertDirectly(database); });
    clear();
    insertByServer(peer, rows);
    insertDirectly(database);
    compare(
        {"read a million rows (aim: under 3 s)", "SQLite alone"}, [&] { readByServer(peer); },
        [&] { readDirectly(database); });
}
