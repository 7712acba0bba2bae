// What the tests of statements share.
#pragma once

#include "Interfaces/Corvane/impl/errors/ErrorTable.hpp"
#include "testing/api_fixture.hpp"

namespace testing {

/// Returns the SQL code of a client error.
inline int sqlCode(Corvane::ErrorCode code) {
    return Corvane::ErrorDetails(code, {}, zemtc::allocator::global_allocator()).errorCode;
}

/// Returns the codes of all entries of a handle's error list.
inline std::vector<int> errorCodes(Corvane::Corvane_ConnectionItem* handle) {
    std::vector<int> codes;
    Corvane::Corvane_ErrorHndl& error = handle->error();
    for (bool more = error; more; more = error.nextError() == CORVANE_OK) {
        codes.push_back(error.getErrorCode());
    }
    error.reset();
    return codes;
}

inline std::vector<int> statuses(Corvane::Corvane_Statement* statement, std::size_t rows) {
    const std::int32_t* const first = statement->getRowStatus();
    return {first, first + rows};
}

/// The settings of a server that takes tables as parameters.
inline testserver::Settings serverWithTables() {
    testserver::Settings settings = quickServer();
    settings.features = testserver::feature::tableParameters;
    return settings;
}

/// A connection under auto-commit, and the empty table T (ID INTEGER PRIMARY KEY, NAME NVARCHAR(100)).
class StatementFixture : public ApiFixture {
protected:
    explicit StatementFixture(Properties properties = {}, testserver::Settings settings = quickServer())
        : ApiFixture(std::move(settings)), m_properties(std::move(properties)) {}

    void SetUp() override {
        server.execute("CREATE TABLE T (ID INTEGER PRIMARY KEY, NAME NVARCHAR(100))");
        start(m_properties);
    }

    /// Connects anew, with new statements.
    void start(const Properties& properties) {
        ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
        connection->setAutoCommit(true);
    }

    std::vector<testserver::Request> requests(testserver::MessageType type) { return server.journal().requests(type); }
    std::size_t requestCount() { return server.journal().requests().size(); }
    testserver::SessionRecord session() { return server.journal().sessions().back(); }
    std::string ids() { return server.query("SELECT group_concat(ID) FROM (SELECT ID FROM T ORDER BY ID)"); }

    /// Expects that a call has failed with exactly this error of the client.
    static AssertionResult failed(Corvane_Retcode result, Corvane::Corvane_ConnectionItem* handle,
                                  Corvane::ErrorCode code) {
        if (result == CORVANE_NOT_OK && errorCodes(handle) == std::vector{sqlCode(code)}) {
            return AssertionSuccess();
        }
        return AssertionFailure() << "the result is " << result << ", with " << errorOf(handle);
    }

private:
    Properties m_properties;
};

}  // namespace testing
