// The native client as an application sees it, against the test server.
//
//     class QueryTest : public testing::ApiFixture {};
//
//     TEST_F(QueryTest, ReadsWhatWasWritten) {
//         ASSERT_EQ(connect(), CORVANE_OK);
//         EXPECT_EQ(query("SELECT 1, NULL"), "1|NULL");
//     }
#pragma once

#include "testing/connection_fixture.hpp"

namespace testing {

/// Returns the code and the text of a handle's current error, as "10 authentication failed"; "no error" without one.
inline std::string errorOf(Corvane::Corvane_ConnectionItem* handle) {
    const Corvane::Corvane_ErrorHndl& error = handle->error();
    return error ? std::to_string(error.getErrorCode()) + ' ' + error.getErrorText() : "no error";
}

/// Returns the rest of a result as UTF-8, as in "1|one\n2|NULL". A failure ends it with "error " and the error.
inline std::string rowsOf(Corvane::Corvane_ResultSet* rows) {
    const Corvane::Corvane_ResultSetMetaData* const columns = rows != nullptr ? rows->getResultSetMetaData() : nullptr;
    if (columns == nullptr) {
        return "no result";
    }
    std::string text;
    Corvane_Retcode result = CORVANE_OK;
    for (const char* separator = ""; Corvane::succeeded(result = rows->next()); separator = "\n") {
        for (int column = 1; column <= columns->getColumnCount(); ++column, separator = "|") {
            char value[1024] = "";
            long long length = 0;
            if (!Corvane::succeeded(rows->getObject(column, CORVANE_HOSTTYPE_UTF8, value, &length, sizeof value))) {
                return text + "error " + errorOf(rows);
            }
            text.append(separator).append(length == CORVANE_NULL_DATA ? "NULL" : value);
        }
    }
    return result == CORVANE_NO_DATA_FOUND ? text : text + "error " + errorOf(rows);
}

/// A server, and a connection with a statement that is not yet connected. All memory of the environment comes from
/// `runtime.allocator`, which can be made to fail, and which fails the test when a block is left at the end.
class ApiFixture : public Test {
protected:
    explicit ApiFixture(testserver::Settings settings = quickServer()) : server(std::move(settings)) {}

    Corvane_Retcode connect(Corvane::Corvane_Connection* handle, const Properties& properties = {},
                            const char* user = "DEMO", const char* password = "Secret1") {
        Corvane::Corvane_ConnectProperties set;
        for (const auto& [key, value] : properties) {
            set.setProperty(key.c_str(), value.c_str(), Corvane_StringEncodingType::UTF8);
        }
        return handle->connect(server.address().c_str(), "", user, password, Corvane_StringEncodingType::UTF8, set);
    }
    /// Connects `connection` as DEMO, and makes `statement` and `prepared` anew.
    Corvane_Retcode connect(const Properties& properties = {}) {
        const Corvane_Retcode result = connect(connection, properties);
        if (Corvane::succeeded(result)) {
            statement = connection->createStatement();
            prepared = connection->createPreparedStatement();
        }
        return result;
    }

    /// Runs a UTF-8 text on `statement`.
    Corvane_Retcode run(const std::string& sql) {
        return statement->execute(sql.c_str(), Corvane_StringEncodingType::UTF8);
    }
    /// The same, and returns the rows as `rowsOf` does.
    std::string query(const std::string& sql) {
        return Corvane::succeeded(run(sql)) ? rowsOf(statement->getResultSet()) : "error " + errorOf(statement);
    }

    /// From now on the connection's trace goes into `trace`.
    void recordTrace(const char* options = "SQL=DEBUG,DISTRIBUTION=DEBUG") {
        const auto append = [](const char* /*category*/, int /*level*/, const char* text, std::size_t length,
                               void* context) { static_cast<std::string*>(context)->append(text, length); };
        connection->setTraceCallback(append, options, &trace);
    }

    testserver::CheckedServer server;
    std::string trace;
    NetworkRuntime runtime;
    Corvane::Corvane_Environment environment{&runtime};
    Corvane::Corvane_Connection* connection = environment.createConnection();
    Corvane::Corvane_Statement* statement = nullptr;
    Corvane::Corvane_PreparedStatement* prepared = nullptr;
};

}  // namespace testing
