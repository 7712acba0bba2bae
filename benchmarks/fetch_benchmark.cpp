// The processor time of fetching 1,000,000 rows of ten columns into bound arrays, against the best ways of two clients
// of another database. A millisecond here is a nanosecond for each row.
// Links: talvo-client talvo_testserver pq odbc

#include <charconv>
#include <chrono>
#include <cstring>
#include <thread>

#include <netinet/in.h>
#include <sys/socket.h>

#include "BasisClient/System/FileDescriptor.hpp"
#include "benchmarks/comparison.hpp"
#include "benchmarks/peers.hpp"

namespace {

using bench::Arrays;
using bench::bigEndian;
using bench::require;

constexpr std::size_t kRows = 1'000'000;
constexpr std::size_t kRowsAFetch = 1'000;
constexpr std::size_t kRowBytes = 96;
constexpr const char* kQuery = "SELECT * FROM orders";

/// Both servers hold the rows 0 to 999, again and again.
void fillTables(testserver::Server& ours, const bench::PqClient& theirs) {
    std::vector<testserver::Row> rows;
    for (int i = 0; i < 1000; ++i) {
        const std::string number = std::to_string(1000 + i);
        const std::string day = std::to_string(1500 + i) + "-02-28";
        rows.push_back({i, i * 1'000'000'007LL, i, i + 0.25, i + 0.5, "1234" + number + ".56", "code-of-" + number,
                        "the name of the article no. " + number, day, day + " 13:45:30.123456"});
    }
    ours.define(kQuery, {.functionCode = testserver::FunctionCode::Select,
                         .results = {{.columns = bench::ourColumns(), .rows = rows, .repeatedTo = kRows}}});

    theirs.run(std::string("CREATE UNLOGGED TABLE orders (") + bench::kPostgresColumns + ')');
    theirs.run(
        "INSERT INTO orders SELECT i, i * 1000000007::bigint, i, i + 0.25, i + 0.5, 12341000.56 + i, "
        "'code-of-' || 1000 + i, 'the name of the article no. ' || 1000 + i, make_date(1500 + i, 2, 28), "
        "make_timestamp(1500 + i, 2, 28, 13, 45, 30.123456) FROM (SELECT n % 1000 AS i FROM generate_series(0, " +
        std::to_string(kRows - 1) + ") AS n) AS numbers");
}

/// Every side must have got all rows, and the same last one.
void checkRows(std::size_t count, Arrays& arrays) {
    const std::size_t last = kRowsAFetch - 1;
    require(count == kRows && arrays.id[last] == 999 && arrays.narrow[last] == 999.5F &&
                std::strcmp(arrays.price[last].data(), "12341999.56") == 0 &&
                std::strcmp(arrays.code[last].data(), "code-of-1999") == 0 && arrays.day[last].year == 2499 &&
                arrays.stamp[last].day == 28 && arrays.stamp[last].fraction == 123'456'000,
            "wrong rows");
    arrays.id[last] = 0;
}

/// A single read after each fetch takes the walker back, which must not cost more than the row set.
void fetchOurs(Corvane::Corvane_Statement& statement, Arrays& arrays, bool readsSingleValues = false) {
    bench::OurClient::check(statement.execute(kQuery), statement);
    Corvane::Corvane_ResultSet& result = *statement.getResultSet();
    int column = 0;
    for (const Arrays::Binding& binding : arrays.bindings()) {
        result.bindColumn(++column, binding.hostType, binding.values, binding.indicators, binding.size);
    }
    result.setRowSetSize(kRowsAFetch);
    Corvane::Corvane_RowSet& rowSet = *result.getRowSet();
    std::size_t count = 0;
    while (result.next() == CORVANE_OK) {
        bench::OurClient::check(rowSet.fetch(), rowSet);
        count += rowSet.getRowsAffected();
        if (readsSingleValues) {
            std::int32_t id = 0;
            bench::OurClient::check(rowSet.getObject(1, CORVANE_HOSTTYPE_INT4, &id, nullptr, sizeof id), rowSet);
        }
    }
    checkRows(count, arrays);
}

// ---- libpq gives the values as they are on its wire, so the application decodes them.

/// A decimal is its number of digits, weight, sign and scale, and then digits of the base 10000.
long long decodeDecimal(const char* value, char* text) {
    const int digits = bigEndian<std::int16_t>(value);
    const int weight = bigEndian<std::int16_t>(value + 2);
    const auto digit = [&](int index) {
        return index >= 0 && index < digits ? bigEndian<std::int16_t>(value + 8 + 2 * std::ptrdiff_t{index}) : 0;
    };
    std::int64_t whole = 0;
    for (int index = 0; index <= weight; ++index) {
        whole = whole * 10000 + digit(index);
    }
    char* end = std::to_chars(text, text + 16, bigEndian<std::int16_t>(value + 4) != 0 ? -whole : whole).ptr;
    *end++ = '.';
    *end++ = static_cast<char>('0' + digit(weight + 1) / 1000);
    *end++ = static_cast<char>('0' + digit(weight + 1) / 100 % 10);
    *end = '\0';
    return end - text;
}

template <class Date>
void decodeDay(std::int64_t daysSince2000, Date& date) {
    using namespace std::chrono;
    const year_month_day day(sys_days(2000y / January / 1) + days(daysSince2000));
    date.year = static_cast<SQLSMALLINT>(static_cast<int>(day.year()));
    date.month = static_cast<unsigned>(day.month());
    date.day = static_cast<unsigned>(day.day());
}

void decodeTimestamp(std::int64_t microseconds, SQL_TIMESTAMP_STRUCT& stamp) {
    constexpr std::int64_t kDay = 86'400'000'000;
    const std::int64_t ofDay = (microseconds % kDay + kDay) % kDay;
    decodeDay((microseconds - ofDay) / kDay, stamp);
    stamp.hour = ofDay / 3'600'000'000;
    stamp.minute = ofDay / 60'000'000 % 60;
    stamp.second = ofDay / 1'000'000 % 60;
    stamp.fraction = ofDay % 1'000'000 * 1000;
}

void decodeRow(const PGresult* result, int row, Arrays& arrays, std::size_t at) {
    const char* values[Arrays::kColumns];
    const auto indicator = [&](std::size_t column) -> long long& {
        return arrays.indicators[column * arrays.rows + at];
    };
    for (int column = 0; column < static_cast<int>(Arrays::kColumns); ++column) {
        values[column] = PQgetvalue(result, row, column);
        indicator(column) = PQgetisnull(result, row, column) != 0 ? -1 : PQgetlength(result, row, column);
    }
    arrays.id[at] = bigEndian<std::int32_t>(values[0]);
    arrays.big[at] = bigEndian<std::int64_t>(values[1]);
    arrays.small[at] = bigEndian<std::int16_t>(values[2]);
    arrays.wide[at] = bigEndian<double>(values[3]);
    arrays.narrow[at] = bigEndian<float>(values[4]);
    indicator(5) = decodeDecimal(values[5], arrays.price[at].data());
    std::memcpy(arrays.code[at].data(), values[6], indicator(6) + 1);
    std::memcpy(arrays.name[at].data(), values[7], indicator(7) + 1);
    decodeDay(bigEndian<std::int32_t>(values[8]), arrays.day[at]);
    decodeTimestamp(bigEndian<std::int64_t>(values[9]), arrays.stamp[at]);
}

void fetchWithLibpq(const bench::PqClient& client, Arrays& arrays) {
    client.run(std::string("BEGIN; DECLARE c BINARY NO SCROLL CURSOR FOR ") + kQuery);
    std::size_t count = 0;
    for (int rows = 1; rows > 0;) {
        const bench::PqClient::Result result = client.run("FETCH 10000 FROM c");
        rows = PQntuples(result.get());
        for (int row = 0; row < rows; ++row) {
            decodeRow(result.get(), row, arrays, count++ % kRowsAFetch);
        }
    }
    client.run("COMMIT");
    checkRows(count, arrays);
}

void fetchWithOdbc(const bench::OdbcClient& client, Arrays& arrays) {
    const SQLHSTMT statement = client.statement();
    SQLULEN fetched = 0;
    client.check(SQLSetStmtAttr(statement, SQL_ATTR_ROW_ARRAY_SIZE, bench::OdbcClient::number(kRowsAFetch), 0));
    client.check(SQLSetStmtAttr(statement, SQL_ATTR_ROWS_FETCHED_PTR, &fetched, 0));
    SQLUSMALLINT column = 0;
    for (const Arrays::Binding& binding : arrays.bindings()) {
        client.check(SQLBindCol(statement, ++column, binding.odbcType, binding.values, binding.size,
                                reinterpret_cast<SQLLEN*>(binding.indicators)));
    }
    std::string query = kQuery;
    client.check(SQLExecDirect(statement, reinterpret_cast<SQLCHAR*>(query.data()), SQL_NTS));
    std::size_t count = 0;
    while (SQL_SUCCEEDED(SQLFetch(statement))) {
        count += fetched;
    }
    client.check(SQLCloseCursor(statement));
    checkRows(count, arrays);
}

/// Receives as many bytes as the rows have from another thread, a megabyte at a time.
void receiveBareBytes() {
    const SystemClient::FileDescriptor listener(::socket(AF_INET, SOCK_STREAM, 0));
    const SystemClient::FileDescriptor receiver(::socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    auto* const name = reinterpret_cast<sockaddr*>(&address);
    socklen_t length = sizeof address;
    require(::bind(listener.get(), name, length) == 0 && ::listen(listener.get(), 1) == 0 &&
                ::getsockname(listener.get(), name, &length) == 0 && ::connect(receiver.get(), name, length) == 0,
            "no socket");

    constexpr std::size_t kPieces = 100;
    constexpr std::size_t kPieceSize = kRows * kRowBytes / kPieces;
    const std::jthread sender([&] {
        const SystemClient::FileDescriptor socket(::accept(listener.get(), nullptr, nullptr));
        const std::vector<char> piece(kPieceSize);
        for (std::size_t sent = 0; sent < kPieces; ++sent) {
            ::send(socket.get(), piece.data(), piece.size(), MSG_NOSIGNAL);
        }
    });
    std::vector<char> buffer(kPieceSize);
    while (::recv(receiver.get(), buffer.data(), buffer.size(), MSG_WAITALL) > 0) {
    }
}

}  // namespace

void bench::run() {
    const PostgresCluster cluster;
    const PqClient pq(cluster);
    const OdbcClient odbc(cluster, "UseDeclareFetch=1;Fetch=10000");
    OurClient client;
    fillTables(client.server, pq);

    Arrays arrays(kRowsAFetch);
    Corvane::Corvane_Statement& statement = *client.connection().createStatement();
    const std::string work = "fetch 1,000,000 rows into arrays";
    const Step nothing = [] {};
    const Step ours = [&] { fetchOurs(statement, arrays); };

    useThreadCpuTime();
    comparePrepared({work, "libpq, a binary cursor", 2}, nothing, ours, [&] { fetchWithLibpq(pq, arrays); });
    comparePrepared({work, "psqlODBC, bound arrays", 10}, nothing, ours, [&] { fetchWithOdbc(odbc, arrays); });
    comparePrepared({work, "a bare socket, the same bytes"}, nothing, ours, receiveBareBytes);
    comparePrepared(
        {"the same with a getObject behind each fetch", "without it"}, nothing,
        [&] { fetchOurs(statement, arrays, /*readsSingleValues=*/true); }, ours);
}
