// The native client and the test server, joined: what every test of a connection or of its objects starts from.
//
//     class CommitTest : public testing::ConnectedFixture {};
//
//     TEST_F(CommitTest, FailsWhenTheServerDoes) {
//         server.once(MessageType::Commit, failsWith({.code = 131, .text = "no"}));
//         EXPECT_EQ(connection.commit(), CORVANE_NOT_OK);
//         EXPECT_EQ(errorOf(connection), "131 no");
//     }
#pragma once

#include <gmock/gmock.h>

#include <concepts>
#include <cstdlib>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "testing/network_runtime.hpp"
#include "testserver/fixture.hpp"

namespace testing {

/// Returns the code and the text of the first record, as "10 authentication failed"; "no error" without one.
inline std::string errorOf(const Corvane::Error& errors) {
    return errors.recordCount() == 0 ? "no error"
                                     : std::to_string(errors.getErrorCode(0)) + ' ' + errors.getErrorText(0);
}

template <std::derived_from<Corvane::ConnectionItem> Item>
std::string errorOf(Item& item) {
    return errorOf(item.error());
}

/// A server that knows DEMO with Secret1, takes the cheapest logon and lets the client ask for any connect option. With
/// TALVO_OTHER_SERVER in the environment, its replies have other forms wherever servers may differ.
inline testserver::Settings quickServer() {
    testserver::Settings settings;
    if (std::getenv("TALVO_OTHER_SERVER") != nullptr) {
        settings.forms = {.sequenceSizes = {40, 8, 300}, .joinsResultIds = true, .putsRowsFirst = true};
    }
    settings.users.push_back({"DEMO", "Secret1", {testserver::kScramSha256}});
    settings.expectsPlainConnectOptions = false;
    return settings;
}

/// Returns the types of the requests that `server` has got inside sessions, in order.
inline std::vector<testserver::MessageType> sessionRequests(testserver::Server& server) {
    std::vector<testserver::MessageType> types;
    for (const testserver::Request& request : server.journal().requests()) {
        if (request.connectionId != 0) {
            types.push_back(request.type);
        }
    }
    return types;
}

using Properties = std::map<std::string, std::string>;

/// A runtime with an environment. All their memory comes from `runtime.allocator`, which can be made to fail, and
/// which fails the test when a block is left at the end.
struct TestClient {
    struct Release {
        void operator()(Corvane::Connection* connection) const {
            connection->getEnvironment().releaseConnection(connection);
        }
    };
    using ConnectionPtr = std::unique_ptr<Corvane::Connection, Release>;

    /// Returns a connection that is not connected.
    ConnectionPtr newConnection() { return ConnectionPtr(environment.getConnection()); }

    /// The texts are UTF-8 and may be null.
    static Corvane_Retcode connect(Corvane::Connection& connection, const std::string& servers,
                                   const Properties& properties = {}, const char* user = "DEMO",
                                   const char* password = "Secret1") {
        constexpr long long terminated = Corvane::EncodedString::ZERO_TERMINATED;
        Corvane::ConnectProperties map(zemtc::allocator::global_allocator());
        for (const auto& [key, value] : properties) {
            map.put(key.c_str(), value.c_str());
        }
        return connection.connect(servers.c_str(), terminated, user, terminated, password, terminated,
                                  Corvane_StringEncodingType::UTF8, map, false, nullptr);
    }

    /// Sends a statement to one session. Returns whether it may be sent again, after the failure that it has to meet.
    static bool failsButMayBeRepeated(Corvane::Connection& connection, const std::string& sql, std::int32_t id,
                                      Corvane::ExecutionFlags flags = {}) {
        namespace Protocol = Communication::Protocol;
        connection.resetDiagnostics();
        Corvane::RequestPacket request(connection);
        Corvane::RequestSegment segment = connection.beginRequest(
            request, id, {Protocol::MessageTypeEnum::EXECUTEDIRECT, "no segment"}, connection.diagnostics());
        Protocol::Part command = segment.AddPart(Protocol::PartKindEnum::COMMAND);
        command.AddArgument(sql.data(), sql.size());
        segment.ClosePart(command);
        Corvane::ReplyPacket reply;
        EXPECT_EQ(connection.vexaexecute(id, request, reply, flags, connection.diagnostics(), false, true),
                  CORVANE_NOT_OK);
        return request.mayBeRepeated();
    }

    NetworkRuntime runtime;
    Corvane::Environment environment{runtime};
};

/// A server, and a connection that is not yet connected. A derived fixture passes the server's settings.
class ConnectionFixture : public Test, public TestClient {
protected:
    explicit ConnectionFixture(testserver::Settings settings = quickServer()) : server(std::move(settings)) {}

    using TestClient::connect;
    /// Connects `connection` to `server` as DEMO.
    Corvane_Retcode connect(const Properties& properties = {}) {
        return connect(connection, server.address(), properties);
    }

    /// Runs a statement whose rows, if any, don't matter.
    Corvane_Retcode run(const std::string& sql) {
        connection.resetDiagnostics();
        return connection.executeSqlInternal(sql, connection.getPrimaryConnection());
    }

    /// From now on the connection's trace goes into `trace`.
    void recordTrace(const char* options = "SQL=DEBUG,DISTRIBUTION=DEBUG") {
        const auto append = [](const char* /*category*/, int /*level*/, const char* text, std::size_t length,
                               void* context) { static_cast<std::string*>(context)->append(text, length); };
        connection.ownTracer().setTraceCallback(append, options, &trace);
    }

    testserver::CheckedServer server;
    std::string trace;

private:
    ConnectionPtr m_connection = newConnection();

protected:
    Corvane::Connection& connection = *m_connection;
};

/// The same, connected.
class ConnectedFixture : public ConnectionFixture {
protected:
    explicit ConnectedFixture(Properties properties = {}, testserver::Settings settings = quickServer())
        : ConnectionFixture(std::move(settings)), m_properties(std::move(properties)) {}

    void SetUp() override { ASSERT_EQ(connect(m_properties), CORVANE_OK) << errorOf(connection); }

private:
    Properties m_properties;
};

}  // namespace testing
