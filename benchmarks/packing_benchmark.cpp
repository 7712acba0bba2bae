// Packing a query's result, from the execution to the finished buffer, against only reading it from SQLite.
//
// Links: talvo_addon dqapi_r SQLite::SQLite3

#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>

#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/packed_result.hpp"
#include "benchmarks/comparison.hpp"
#include "testing/temporary_directory.hpp"

using namespace orvik_talvo_client_2_28_20;

namespace {

constexpr char kFill[] = R"(
    CREATE TABLE orders (id INTEGER, customer INTEGER, quantity SMALLINT, serial BIGINT, price DOUBLE, weight DOUBLE,
                         paid BOOLEAN, code VARCHAR(12), address VARCHAR(80), remark VARCHAR(40));
    WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100000)
    INSERT INTO orders SELECT i, i * 7 % 5000, i % 100, i * 1000003, i * 0.37, i / 3.0, i % 2, 'C-' || i,
                              i || ' Long Example Street, Some Town', iif(i % 3, NULL, 'by air') FROM n)";
constexpr char kQuery[] = "SELECT * FROM orders";

void require(bool ok, const char* what) {
    if (!ok) {
        std::fprintf(stderr, "Failed to %s\n", what);
        std::exit(EXIT_FAILURE);
    }
}

void readEveryColumn(sqlite3_stmt* query) {
    const int columns = sqlite3_column_count(query);
    while (sqlite3_step(query) == SQLITE_ROW) {
        for (int column = 0; column < columns; ++column) {
            switch (sqlite3_column_type(query, column)) {
            case SQLITE_INTEGER: bench::keep(sqlite3_column_int64(query, column)); break;
            case SQLITE_FLOAT: bench::keep(sqlite3_column_double(query, column)); break;
            case SQLITE_TEXT:
                bench::keep(sqlite3_column_text(query, column));
                bench::keep(sqlite3_column_bytes(query, column));
                break;
            default: break;
            }
        }
    }
    sqlite3_reset(query);
}

void pack(dqapi_connection* connection, dqapi_stmt* query, std::uint32_t rowSetSize) {
    PackedResult result;
    ErrorInfo error;
    std::size_t size = 0;
    UVMutex mutex;
    Cancellation cancellation(mutex);
    cancellation.begin(1);
    const RunningExecution execution(cancellation);
    require(g_api.vexel_execute(query) != 0 && fetchColumnInfos(query, result.columns, nullptr, error) > 0 &&
                packResult(connection, query, rowSetSize, false, result, execution, error) &&
                result.builder.getBinaryResultSet(size) != nullptr,
            "pack the result");
}

}  // namespace

void bench::run() {
    const testing::TemporaryDirectory directory;
    const std::string file = directory.path("orders.db");

    sqlite3* database = nullptr;
    sqlite3_stmt* theirs = nullptr;
    sqlite3_open_v2(file.c_str(), &database, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
    require(sqlite3_exec(database, kFill, nullptr, nullptr, nullptr) == SQLITE_OK, "fill the table");
    sqlite3_prepare_v2(database, kQuery, -1, &theirs, nullptr);

    require(dqapi_initialize_interface(&g_api, nullptr) == 1 && g_api.vexel_init("benchmark", 7, nullptr) != 0,
            "load the database library");
    dqapi_connection* const connection = g_api.vexel_new_connection();
    g_api.vexel_set_connect_property(connection, "DATABASENAME", file.c_str());
    require(g_api.vexel_connect2(connection) != 0, "connect");
    dqapi_stmt* const ours = g_api.vexel_prepare(connection, kQuery);

    compare(
        {"pack 100,000 rows x 10", "reading them from SQLite", 0.7}, [&] { pack(connection, ours, 1); },
        [&] { readEveryColumn(theirs); });
    compare(
        {"pack them in row sets of 100", "reading them from SQLite"}, [&] { pack(connection, ours, 100); },
        [&] { readEveryColumn(theirs); });

    g_api.vexel_free_connection(connection);
    sqlite3_finalize(theirs);
    sqlite3_close(database);
}
