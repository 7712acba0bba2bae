// What the benchmarks of the native client share: its own connection to the test server, a throw-away PostgreSQL
// cluster with a libpq and an ODBC connection, and the row that all of them move. Any failure throws.
// A benchmark that includes this links "talvo-client talvo_testserver pq odbc".
#pragma once

#include <array>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include <endian.h>
#include <postgresql/libpq-fe.h>
#include <sql.h>
#include <sqlext.h>
#include <unistd.h>

#include "benchmarks/comparison.hpp"
#include "include/Corvane.h"
#include "testserver/server.hpp"

namespace bench {

// ---- The row

inline constexpr const char* kPostgresColumns =
    "id integer, big bigint, small smallint, wide double precision, narrow real, price decimal(15, 2), "
    "code varchar(12), name varchar(32), day date, stamp timestamp";

inline std::vector<testserver::Column> ourColumns() {
    using testserver::TypeCode;
    return {{"ID", {TypeCode::Int}},
            {"BIG", {TypeCode::BigInt}},
            {"SMALL", {TypeCode::SmallInt}},
            {"WIDE", {TypeCode::Double}},
            {"NARROW", {TypeCode::Real}},
            {"PRICE", {TypeCode::Fixed8, 15, 2}},
            {"CODE", {TypeCode::NVarChar, 12}},
            {"NAME", {TypeCode::NVarChar, 32}},
            {"DAY", {TypeCode::DayDate}},
            {"STAMP", {TypeCode::LongDate}}};
}

/// The application's side of some rows: an array for each column. The structures have ODBC's layout.
struct Arrays {
    /// One of them, as both interfaces bind it.
    struct Binding {
        Corvane_HostType hostType;
        SQLSMALLINT odbcType;
        void* values;
        long long size;
        long long* indicators;
    };

    static constexpr std::size_t kColumns = 10;

    explicit Arrays(std::size_t count)
        : rows(count),
          id(count),
          big(count),
          small(count),
          wide(count),
          narrow(count),
          price(count),
          code(count),
          name(count),
          day(count),
          stamp(count),
          indicators(kColumns * count) {}

    std::vector<Binding> bindings() {
        std::vector<Binding> all;
        const auto add = [&](Corvane_HostType hostType, SQLSMALLINT odbcType, auto& values) {
            all.push_back({hostType, odbcType, values.data(), sizeof values[0], &indicators[all.size() * rows]});
        };
        add(CORVANE_HOSTTYPE_INT4, SQL_C_SLONG, id);
        add(CORVANE_HOSTTYPE_INT8, SQL_C_SBIGINT, big);
        add(CORVANE_HOSTTYPE_INT2, SQL_C_SSHORT, small);
        add(CORVANE_HOSTTYPE_DOUBLE, SQL_C_DOUBLE, wide);
        add(CORVANE_HOSTTYPE_FLOAT, SQL_C_FLOAT, narrow);
        add(CORVANE_HOSTTYPE_ASCII, SQL_C_CHAR, price);
        add(CORVANE_HOSTTYPE_UTF8, SQL_C_CHAR, code);
        add(CORVANE_HOSTTYPE_UTF8, SQL_C_CHAR, name);
        add(CORVANE_HOSTTYPE_DATE, SQL_C_TYPE_DATE, day);
        add(CORVANE_HOSTTYPE_TIMESTAMP, SQL_C_TYPE_TIMESTAMP, stamp);
        return all;
    }

    std::size_t rows;
    std::vector<std::int32_t> id;
    std::vector<std::int64_t> big;
    std::vector<std::int16_t> small;
    std::vector<double> wide;
    std::vector<float> narrow;
    std::vector<std::array<char, 20>> price;
    std::vector<std::array<char, 13>> code;
    std::vector<std::array<char, 33>> name;
    std::vector<SQL_DATE_STRUCT> day;
    std::vector<SQL_TIMESTAMP_STRUCT> stamp;
    std::vector<long long> indicators;  ///< Column by column.
};

// ---- Our side

/// A test server that keeps no journal, and a connection to it through the exported classes.
class OurClient {
public:
    OurClient() {
        Corvane::Corvane_ConnectProperties properties;
        properties.setProperty("compress", "false");
        check(m_connection->connect(server.address().c_str(), "", "DEMO", "Secret1", Corvane_StringEncodingType::UTF8,
                                    properties),
              *m_connection);
    }

    Corvane::Corvane_Connection& connection() { return *m_connection; }

    static void check(Corvane_Retcode result, Corvane::Corvane_ConnectionItem& item) {
        if (result != CORVANE_OK) {
            throw std::runtime_error(item.error().getErrorText());
        }
    }

    testserver::Server server{settings()};

private:
    static testserver::Settings settings() {
        testserver::Settings settings;
        settings.users.push_back({"DEMO", "Secret1", {testserver::kScramSha256}});
        settings.checksRequests = false;
        settings.recordsRequests = false;
        return settings;
    }

    Corvane::Corvane_Environment m_environment{GetClientRuntime(nullptr, 0)};
    Corvane::Corvane_Connection* m_connection = m_environment.createConnection();
};

// ---- Their side

/// A server in a temporary folder, which listens on 127.0.0.1 while the object lives.
class PostgresCluster {
public:
    PostgresCluster() {
        require(::mkdtemp(m_folder.data()) != nullptr, "no temporary folder");
        require(::geteuid() != 0 || shell("chown postgres " + m_folder), "no user postgres");
        const std::string options = "-c listen_addresses=127.0.0.1 -c fsync=off -p " + m_port + " -k " + m_folder;
        require(runTool("initdb --no-sync -A trust -U bench -E UTF8 --locale=C") &&
                    runTool("pg_ctl -w -l " + m_folder + "/log -o '" + options + "' start"),
                "the PostgreSQL server did not start");
    }
    PostgresCluster(const PostgresCluster&) = delete;
    PostgresCluster& operator=(const PostgresCluster&) = delete;
    ~PostgresCluster() {
        runTool("pg_ctl -m immediate stop");
        std::error_code ignored;
        std::filesystem::remove_all(m_folder, ignored);
    }

    const std::string& port() const { return m_port; }

private:
    // NOLINTNEXTLINE(cert-env33-c, concurrency-mt-unsafe): the commands are made of our own texts
    static bool shell(const std::string& command) { return std::system((command + " >/dev/null").c_str()) == 0; }

    /// The server refuses to run as root.
    bool runTool(const std::string& command) const {
        return shell("cd " + m_folder + " && " + (::geteuid() == 0 ? "runuser -u postgres -- " : "") +
                     "/usr/lib/postgresql/15/bin/" + command + " -D " + m_folder + "/data");
    }

    std::string m_folder = std::filesystem::temp_directory_path() / "talvo-bench-XXXXXX";
    std::string m_port = std::to_string(testserver::Server().port());  // one that was free just now
};

/// Reads a number of a binary result.
template <class Number>
Number bigEndian(const char* bytes) {
    std::uint64_t bits = 0;
    std::memcpy(&bits, bytes, sizeof(Number));
    bits = be64toh(bits) >> (64 - 8 * sizeof(Number));
    Number number;
    std::memcpy(&number, &bits, sizeof number);
    return number;
}

class PqClient {
public:
    using Result = std::unique_ptr<PGresult, decltype(&PQclear)>;

    explicit PqClient(const PostgresCluster& cluster)
        : m_connection(
              PQconnectdb(("host=127.0.0.1 user=bench dbname=postgres sslmode=disable port=" + cluster.port()).c_str()),
              PQfinish) {
        require(PQstatus(get()) == CONNECTION_OK, PQerrorMessage(get()));
    }

    PGconn* get() const { return m_connection.get(); }

    Result run(const std::string& sql) const {
        Result result(PQexec(get(), sql.c_str()), PQclear);
        const ExecStatusType status = PQresultStatus(result.get());
        require(status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK, PQerrorMessage(get()));
        return result;
    }

private:
    std::unique_ptr<PGconn, decltype(&PQfinish)> m_connection;
};

/// A connection with one statement.
class OdbcClient {
public:
    /// `options` are further "key=value;" pairs of the connection string.
    OdbcClient(const PostgresCluster& cluster, const std::string& options) {
        SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &m_environment);
        SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, number(SQL_OV_ODBC3), 0);
        SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection);
        std::string text =
            "Driver={PostgreSQL ANSI};Server=127.0.0.1;Database=postgres;Uid=bench;SSLmode=disable;"
            "Debug=0;CommLog=0;Port=" +
            cluster.port() + ';' + options;
        require(SQL_SUCCEEDED(SQLDriverConnect(m_connection, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS,
                                               nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT)),
                "no ODBC connection");
        SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &m_statement);
    }
    OdbcClient(const OdbcClient&) = delete;
    OdbcClient& operator=(const OdbcClient&) = delete;
    ~OdbcClient() {
        SQLFreeHandle(SQL_HANDLE_STMT, m_statement);
        SQLDisconnect(m_connection);
        SQLFreeHandle(SQL_HANDLE_DBC, m_connection);
        SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
    }

    SQLHSTMT statement() const { return m_statement; }

    /// For a call on the statement.
    void check(SQLRETURN result) const {
        if (!SQL_SUCCEEDED(result)) {
            SQLCHAR text[512] = {};
            SQLGetDiagRec(SQL_HANDLE_STMT, m_statement, 1, nullptr, nullptr, text, sizeof text, nullptr);
            throw std::runtime_error(reinterpret_cast<const char*>(text));
        }
    }

    /// Returns a number as the value of an attribute.
    static SQLPOINTER number(std::uintptr_t value) {
        return reinterpret_cast<SQLPOINTER>(value);  // NOLINT(performance-no-int-to-ptr): so ODBC takes numbers
    }

private:
    SQLHENV m_environment = nullptr;
    SQLHDBC m_connection = nullptr;
    SQLHSTMT m_statement = nullptr;
};

}  // namespace bench
