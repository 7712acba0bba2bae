// The processor time of inserting rows of ten columns from arrays, and of a small prepared query, against two clients
// of another database. For 1,000,000 rows a millisecond is a nanosecond for each.
// Links: talvo-client talvo_testserver pq odbc

#include <chrono>
#include <cstring>
#include <thread>

#include <endian.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#include "BasisClient/System/FileDescriptor.hpp"
#include "benchmarks/comparison.hpp"
#include "benchmarks/peers.hpp"

namespace {

using bench::Arrays;
using bench::bigEndian;
using bench::OdbcClient;
using bench::OurClient;
using bench::require;

constexpr std::size_t kRows = 1'000'000;
constexpr std::size_t kOdbcRows = 200'000;
constexpr std::size_t kRowBytes = 102;
constexpr const char* kInsert = "INSERT INTO orders VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";
constexpr const char* kSelect = "SELECT id, price, name FROM articles WHERE id = ?";

/// A socket to a thread that answers every request of one size with a reply of another.
class BareSocket {
public:
    BareSocket(std::size_t requestSize, std::size_t replySize) : m_request(requestSize), m_reply(replySize) {
        const SystemClient::FileDescriptor listener(::socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        auto* const name = reinterpret_cast<sockaddr*>(&address);
        socklen_t length = sizeof address;
        const int on = 1;
        require(::bind(listener.get(), name, length) == 0 && ::listen(listener.get(), 1) == 0 &&
                    ::getsockname(listener.get(), name, &length) == 0 && ::connect(m_socket.get(), name, length) == 0 &&
                    ::setsockopt(m_socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) == 0,
                "no socket");
        m_peer = std::jthread([=, accepted = ::accept(listener.get(), nullptr, nullptr)] {
            const SystemClient::FileDescriptor socket(accepted);
            std::vector<char> buffer(std::max(requestSize, replySize));
            while (::recv(accepted, buffer.data(), requestSize, MSG_WAITALL) > 0) {
                ::send(accepted, buffer.data(), replySize, MSG_NOSIGNAL);
            }
        });
    }
    BareSocket(const BareSocket&) = delete;
    BareSocket& operator=(const BareSocket&) = delete;
    ~BareSocket() { ::shutdown(m_socket.get(), SHUT_RDWR); }

    void exchange() {
        pollfd readable{m_socket.get(), POLLIN, 0};
        require(::send(m_socket.get(), m_request.data(), m_request.size(), MSG_NOSIGNAL) > 0 &&
                    ::poll(&readable, 1, -1) == 1 &&
                    ::recv(m_socket.get(), m_reply.data(), m_reply.size(), MSG_WAITALL) > 0,
                "no reply");
    }

private:
    std::vector<char> m_request;
    std::vector<char> m_reply;
    SystemClient::FileDescriptor m_socket{::socket(AF_INET, SOCK_STREAM, 0)};
    std::jthread m_peer;
};

// ---- libpq takes the values as they are on its wire, so the application encodes them.

template <class Number>
char* putBigEndian(char* at, Number number) {
    std::uint64_t bits = 0;
    std::memcpy(&bits, &number, sizeof number);
    bits = htobe64(bits << (64 - 8 * sizeof number));
    std::memcpy(at, &bits, sizeof number);
    return at + sizeof number;
}

template <class Date>
std::int32_t daysSince2000(const Date& date) {
    using namespace std::chrono;
    return static_cast<std::int32_t>(
        (sys_days(year(date.year) / date.month / date.day) - sys_days(2000y / 1 / 1)).count());
}

std::int64_t microsecondsSince2000(const SQL_TIMESTAMP_STRUCT& stamp) {
    const std::int64_t seconds = ((daysSince2000(stamp) * std::int64_t{24} + stamp.hour) * 60 + stamp.minute) * 60;
    return (seconds + stamp.second) * 1'000'000 + stamp.fraction / 1000;
}

bool hasStatus(PGresult* result, ExecStatusType status) {
    return PQresultStatus(bench::PqClient::Result(result, PQclear).get()) == status;
}

// ---- Inserting

Arrays makeRows() {
    Arrays arrays(kRows);
    for (std::size_t row = 0; row < kRows; ++row) {
        const int i = static_cast<int>(row % 1000);
        arrays.id[row] = static_cast<std::int32_t>(row);
        arrays.big[row] = i * 1'000'000'007LL;
        arrays.small[row] = static_cast<std::int16_t>(i);
        arrays.wide[row] = i + 0.25;
        arrays.narrow[row] = static_cast<float>(i) + 0.5F;
        const auto print = [&](std::size_t column, auto& text, const char* format) {
            arrays.indicators[column * kRows + row] = std::snprintf(text.data(), text.size(), format, 1000 + i);
        };
        print(5, arrays.price[row], "1234%d.56");
        print(6, arrays.code[row], "code-of-%d");
        print(7, arrays.name[row], "the name of the article no. %d");
        arrays.day[row] = {static_cast<SQLSMALLINT>(1600 + i), 2, 28};
        arrays.stamp[row] = {static_cast<SQLSMALLINT>(1600 + i), 2, 28, 13, 45, 30, 123'456'000};
    }
    return arrays;
}

void insertWithLibpq(PGconn* connection, const Arrays& arrays) {
    constexpr std::size_t kRowsASync = 1000;
    static constexpr int kFormats[] = {1, 1, 1, 1, 1, 0, 1, 1, 1, 1};
    char numbers[7][8];
    std::size_t count = 0;
    require(PQenterPipelineMode(connection) == 1, "no pipeline");
    for (std::size_t row = 0; row < kRows; ++row) {
        putBigEndian(numbers[0], arrays.id[row]);
        putBigEndian(numbers[1], arrays.big[row]);
        putBigEndian(numbers[2], arrays.small[row]);
        putBigEndian(numbers[3], arrays.wide[row]);
        putBigEndian(numbers[4], arrays.narrow[row]);
        putBigEndian(numbers[5], daysSince2000(arrays.day[row]));
        putBigEndian(numbers[6], microsecondsSince2000(arrays.stamp[row]));
        const char* const values[] = {numbers[0],
                                      numbers[1],
                                      numbers[2],
                                      numbers[3],
                                      numbers[4],
                                      arrays.price[row].data(),
                                      arrays.code[row].data(),
                                      arrays.name[row].data(),
                                      numbers[5],
                                      numbers[6]};
        const auto lengthOf = [&](std::size_t column) {
            return static_cast<int>(arrays.indicators[column * kRows + row]);
        };
        const int lengths[] = {4, 8, 2, 8, 4, 0, lengthOf(6), lengthOf(7), 4, 8};
        PQsendQueryPrepared(connection, "insert", Arrays::kColumns, values, lengths, kFormats, 1);
        if ((row + 1) % kRowsASync == 0) {
            PQpipelineSync(connection);
            for (std::size_t sent = 0; sent < kRowsASync; ++sent) {
                count += hasStatus(PQgetResult(connection), PGRES_COMMAND_OK) ? 1 : 0;
                PQgetResult(connection);  // the null after each result
            }
            PQclear(PQgetResult(connection));
        }
    }
    require(PQexitPipelineMode(connection) == 1 && count == kRows, "rows are missing");
}

/// Encodes "dddddddd.dd" as three digits of the base 10000.
char* putDecimal(char* at, const char* text) {
    const auto four = [](const char* digits) {
        return static_cast<std::int16_t>(digits[0] * 1000 + digits[1] * 100 + digits[2] * 10 + digits[3] - '0' * 1111);
    };
    const auto cents = static_cast<std::int16_t>((text[9] * 10 + text[10] - '0' * 11) * 100);
    at = putBigEndian<std::int32_t>(at, 14);
    for (const std::int16_t word : std::array<std::int16_t, 7>{3, 1, 0, 2, four(text), four(text + 4), cents}) {
        at = putBigEndian(at, word);
    }
    return at;
}

void copyWithLibpq(PGconn* connection, const Arrays& arrays) {
    require(hasStatus(PQexec(connection, "COPY orders FROM STDIN BINARY"), PGRES_COPY_IN), "no copy");
    PQputCopyData(connection, "PGCOPY\n\xFF\r\n\0\0\0\0\0\0\0\0\0", 19);
    std::vector<char> buffer(1 << 16);
    char* at = buffer.data();
    const auto number = [&](auto value) { at = putBigEndian(putBigEndian<std::int32_t>(at, sizeof value), value); };
    const auto text = [&](const char* bytes, long long length) {
        at = std::copy_n(bytes, length, putBigEndian(at, static_cast<std::int32_t>(length)));
    };
    for (std::size_t row = 0; row < kRows; ++row) {
        at = putBigEndian<std::int16_t>(at, Arrays::kColumns);
        number(arrays.id[row]);
        number(arrays.big[row]);
        number(arrays.small[row]);
        number(arrays.wide[row]);
        number(arrays.narrow[row]);
        at = putDecimal(at, arrays.price[row].data());
        text(arrays.code[row].data(), arrays.indicators[6 * kRows + row]);
        text(arrays.name[row].data(), arrays.indicators[7 * kRows + row]);
        number(daysSince2000(arrays.day[row]));
        number(microsecondsSince2000(arrays.stamp[row]));
        if (row + 1 == kRows || buffer.data() + buffer.size() - at < 256) {
            PQputCopyData(connection, buffer.data(), static_cast<int>(at - buffer.data()));
            at = buffer.data();
        }
    }
    PQputCopyEnd(connection, nullptr);
    const bench::PqClient::Result result(PQgetResult(connection), PQclear);
    require(PQcmdTuples(result.get()) == std::to_string(kRows) && PQgetResult(connection) == nullptr,
            "rows are missing");
}

void prepareOdbcInsert(const OdbcClient& client, Arrays& arrays, SQLULEN& processed) {
    static constexpr SQLSMALLINT kTypes[] = {SQL_INTEGER, SQL_BIGINT,  SQL_SMALLINT, SQL_DOUBLE,    SQL_REAL,
                                             SQL_DECIMAL, SQL_VARCHAR, SQL_VARCHAR,  SQL_TYPE_DATE, SQL_TYPE_TIMESTAMP};
    std::string text = kInsert;
    client.check(SQLPrepare(client.statement(), reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS));
    client.check(SQLSetStmtAttr(client.statement(), SQL_ATTR_PARAMSET_SIZE, OdbcClient::number(kOdbcRows), 0));
    client.check(SQLSetStmtAttr(client.statement(), SQL_ATTR_PARAMS_PROCESSED_PTR, &processed, 0));
    SQLUSMALLINT index = 0;
    for (const Arrays::Binding& binding : arrays.bindings()) {
        const SQLSMALLINT type = kTypes[index++];
        client.check(SQLBindParameter(client.statement(), index, SQL_PARAM_INPUT, binding.odbcType, type, 32,
                                      type == SQL_DECIMAL ? 2 : 6, binding.values, binding.size,
                                      reinterpret_cast<SQLLEN*>(binding.indicators)));
    }
}

void compareInserts(const bench::PostgresCluster& cluster) {
    Arrays arrays = makeRows();
    OurClient client;
    testserver::Definition definition{.intake = testserver::Intake::RowsCounted};
    for (const testserver::Column& column : bench::ourColumns()) {
        definition.parameters.push_back({column.type});
    }
    client.server.define(kInsert, definition);
    Corvane::Corvane_PreparedStatement& statement = *client.connection().createPreparedStatement();
    OurClient::check(statement.prepare(kInsert), statement);
    unsigned index = 0;
    for (const Arrays::Binding& binding : arrays.bindings()) {
        statement.bindParameter(++index, binding.hostType, binding.values, binding.indicators, binding.size);
    }
    const auto ours = [&](std::size_t rows) -> bench::Step {
        return [&, rows] {
            statement.setBatchSize(static_cast<unsigned>(rows));
            OurClient::check(statement.execute(), statement);
            require(statement.getRowsAffected() == static_cast<long long>(rows), "rows are missing");
        };
    };

    const bench::PqClient pq(cluster);
    pq.run(std::string("CREATE UNLOGGED TABLE orders (") + bench::kPostgresColumns + ')');
    pq.run("PREPARE insert AS INSERT INTO orders VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)");
    const OdbcClient odbc(cluster, "");
    SQLULEN processed = 0;
    prepareOdbcInsert(odbc, arrays, processed);
    constexpr std::size_t kPackets = 100;
    BareSocket bare(kRows * kRowBytes / kPackets, kRows * sizeof(std::int32_t) / kPackets);

    const std::string work = "insert 1,000,000 rows from arrays";
    const bench::Step empty = [&] { pq.run("TRUNCATE orders"); };
    bench::comparePrepared({work, "libpq, a pipeline", 3}, empty, ours(kRows),
                           [&] { insertWithLibpq(pq.get(), arrays); });
    bench::comparePrepared({"insert 200,000 rows from arrays", "psqlODBC, parameter arrays", 20}, empty,
                           ours(kOdbcRows), [&] {
                               odbc.check(SQLExecute(odbc.statement()));
                               odbc.check(SQLFreeStmt(odbc.statement(), SQL_CLOSE));
                               require(processed == kOdbcRows, "rows are missing");
                           });
    bench::comparePrepared({work, "libpq, binary COPY", 0.3}, empty, ours(kRows),
                           [&] { copyWithLibpq(pq.get(), arrays); });
    bench::comparePrepared({work, "a bare socket, the same bytes"}, empty, ours(kRows), [&] {
        for (std::size_t packet = 0; packet < kPackets; ++packet) {
            bare.exchange();
        }
    });
}

// ---- The small query

struct Article {
    void check() {
        require(id == 7 && price == 12.5 && name[0] == 'w', "wrong row");
        *this = {};
    }

    std::int32_t id = 0;
    double price = 0;
    char name[33] = {};
    long long indicators[3] = {};
};

void selectOurs(Corvane::Corvane_PreparedStatement& statement, Article& article) {
    OurClient::check(statement.execute(), statement);
    Corvane::Corvane_ResultSet& result = *statement.getResultSet();
    result.bindColumn(1, CORVANE_HOSTTYPE_INT4, &article.id, &article.indicators[0], sizeof article.id);
    result.bindColumn(2, CORVANE_HOSTTYPE_DOUBLE, &article.price, &article.indicators[1], sizeof article.price);
    result.bindColumn(3, CORVANE_HOSTTYPE_UTF8, article.name, &article.indicators[2], sizeof article.name);
    result.next();
    result.getRowSet()->fetch();
    article.check();
}

void selectWithLibpq(PGconn* connection, std::int32_t key, Article& article) {
    char bytes[4];
    putBigEndian(bytes, key);
    const char* const values[] = {bytes};
    const int length = sizeof bytes;
    const int binary = 1;
    const bench::PqClient::Result result(PQexecPrepared(connection, "small", 1, values, &length, &binary, binary),
                                         PQclear);
    require(PQntuples(result.get()) == 1, "no row");
    article.id = bigEndian<std::int32_t>(PQgetvalue(result.get(), 0, 0));
    article.price = bigEndian<double>(PQgetvalue(result.get(), 0, 1));
    std::memcpy(article.name, PQgetvalue(result.get(), 0, 2), PQgetlength(result.get(), 0, 2) + 1);
    article.check();
}

void prepareOdbcSelect(const OdbcClient& client, std::int32_t& key, Article& article) {
    const SQLHSTMT statement = client.statement();
    auto* const indicators = reinterpret_cast<SQLLEN*>(article.indicators);
    std::string text = kSelect;
    client.check(SQLPrepare(statement, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS));
    client.check(SQLBindParameter(statement, 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 0, 0, &key, 0, nullptr));
    client.check(SQLBindCol(statement, 1, SQL_C_SLONG, &article.id, 0, &indicators[0]));
    client.check(SQLBindCol(statement, 2, SQL_C_DOUBLE, &article.price, 0, &indicators[1]));
    client.check(SQLBindCol(statement, 3, SQL_C_CHAR, article.name, sizeof article.name, &indicators[2]));
}

void compareSmallQueries(const bench::PostgresCluster& cluster) {
    using testserver::TypeCode;
    std::int32_t key = 7;
    Article article;

    OurClient client;
    client.server.define(
        kSelect,
        {.functionCode = testserver::FunctionCode::Select,
         .parameters = {{{TypeCode::Int}}},
         .results = {
             {.columns = {{"ID", {TypeCode::Int}}, {"PRICE", {TypeCode::Double}}, {"NAME", {TypeCode::NVarChar, 32}}},
              .rows = {{7, 12.5, "washer, 8 mm"}}}}});
    Corvane::Corvane_PreparedStatement& statement = *client.connection().createPreparedStatement();
    OurClient::check(statement.prepare(kSelect), statement);
    statement.bindParameter(1, CORVANE_HOSTTYPE_INT4, &key, nullptr, sizeof key);

    const bench::PqClient pq(cluster);
    pq.run("CREATE TABLE articles AS SELECT 7 AS id, 12.5::float8 AS price, 'washer, 8 mm'::varchar(32) AS name");
    pq.run("PREPARE small AS SELECT id, price, name FROM articles WHERE id = $1");
    const OdbcClient odbc(cluster, "");
    prepareOdbcSelect(odbc, key, article);
    BareSocket bare(104, 152);

    const std::string work = "a small prepared query";
    const auto ours = [&] { selectOurs(statement, article); };
    bench::compare({work, "libpq, binary", 0.9}, ours, [&] { selectWithLibpq(pq.get(), key, article); });
    bench::compare({work, "psqlODBC", 1.1}, ours, [&] {
        odbc.check(SQLExecute(odbc.statement()));
        odbc.check(SQLFetch(odbc.statement()));
        odbc.check(SQLFreeStmt(odbc.statement(), SQL_CLOSE));
        article.check();
    });
    bench::compare({work, "a bare socket: send, poll, receive", 0.5}, ours, [&] { bare.exchange(); });
}

}  // namespace

void bench::run() {
    useThreadCpuTime();
    compareInserts(PostgresCluster());
    stayOnThisProcessor();
    compareSmallQueries(PostgresCluster());
}
