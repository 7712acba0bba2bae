// What the frame of the exported calls adds to reading single values. The internal classes are not exported, so both
// sides come from the archives.
// Links: talvo_client talvo_testserver

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/statement/StatementScope.hpp"
#include "benchmarks/comparison.hpp"
#include "testserver/server.hpp"

namespace {

using namespace Corvane;
using bench::require;

constexpr const char* QUERY = "SELECT PAIRS";
constexpr std::size_t ROWS = 1'000'000;
constexpr int ROWS_A_FETCH = 10'000;

/// Runs the query, and has `read(rows, column, value)` read both values of each row.
template <class AnyStatement, class Read>
void readAll(AnyStatement& statement, Read read) {
    require(statement.execute(QUERY, CORVANE_NTS, Corvane_StringEncodingType::Ascii) == CORVANE_OK);
    auto& rows = *statement.getResultSet();
    rows.setFetchSize(ROWS_A_FETCH);
    std::size_t count = 0;
    for (std::int32_t value = 0; rows.next() == CORVANE_OK; ++count) {
        require(read(rows, 1, value) == CORVANE_OK && read(rows, 2, value) == CORVANE_OK);
    }
    require(count == ROWS);
}

}  // namespace

void bench::run() {
    using testserver::TypeCode;
    testserver::Settings settings;
    settings.users.push_back({"DEMO", "Secret1", {testserver::kScramSha256}});
    settings.checksRequests = settings.recordsRequests = false;
    testserver::Server server(settings);
    const testserver::Result pairs{
        .columns = {{"A", {TypeCode::Int}}, {"B", {TypeCode::Int}}}, .rows = {{1, 2}, {3, 4}}, .repeatedTo = ROWS};
    server.define(QUERY, {.functionCode = testserver::FunctionCode::Select, .results = {pairs}});

    Corvane_Environment environment(GetClientRuntime(nullptr, 0));
    Corvane_Connection* const connection = environment.createConnection();
    require(connection->connect(server.address().c_str(), "", "DEMO", "Secret1") == CORVANE_OK);
    Corvane_Statement& exported = *connection->createStatement();
    Statement& internal = *connection->getInternalConnectionPtr()->createStatement();
    const StatementScope scope(internal, *connection->getInternalConnectionPtr());

    long long length = 0;
    const auto readExported = [&](Corvane_ResultSet& rows, int column, std::int32_t& value) {
        return rows.getObject(column, CORVANE_HOSTTYPE_INT4, &value, &length, sizeof value);
    };
    const auto readInternal = [&](ResultSet& rows, int column, std::int32_t& value) {
        return rows.getRowSet()->getObject(column, &value, sizeof value, CORVANE_HOSTTYPE_INT4, &length, true);
    };
    useThreadCpuTime();
    comparePrepared(
        {"next and two getObject, 1,000,000 rows", "the internal classes", 0.5}, [] {},
        [&] { readAll(exported, readExported); }, [&] { readAll(internal, readInternal); });
}
