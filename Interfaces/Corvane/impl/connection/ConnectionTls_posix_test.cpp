// A connection to a server that speaks nothing but TLS, and wants the client's certificate.
#include <future>
#include <thread>

#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "testing/certificates.hpp"
#include "testing/connection_fixture.hpp"

namespace {

using namespace testing;

testserver::Settings tlsServer(bool reattaches) {
    testserver::Settings settings = quickServer();
    if (reattaches) {
        settings.givesCookies = true;
        settings.features = testserver::feature::reattach;
    }
    settings.tls = {.identity = TestCertificate({.commonName = "db.test", .issuer = &testAuthority()}).store(),
                    .clientAuthorities = testAuthority().pem()};
    return settings;
}

struct TlsConnection : ConnectionFixture {
    explicit TlsConnection(bool reattaches = false) : ConnectionFixture(tlsServer(reattaches)) {}

    Properties properties = {
        {"encrypt", "TRUE"},
        {"sslTrustStore", "# a comment with & and =\n" + testAuthority().pem()},
        {"sslUseDefaultTrustStore", "NO"},
        {"sslHostNameInCertificate", "db.test"},
        {"sslKeyStore",
         [] {
             const TestCertificate client({.commonName = "client", .issuer = &testAuthority()});
             return client.keyPem("Sesame") + client.pem();
         }()},
        {"sslKeyStorePassword", "Sesame"},
    };
};

TEST_F(TlsConnection, EveryFurtherSessionGetsTheSameOptionsAndTheTraceNoSecret) {
    recordTrace("DEBUG=DEBUG,SQL=DEBUG,DISTRIBUTION=DEBUG");
    ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
    EXPECT_THAT(
        trace, ContainsRegex("TLS SUMMARY\\] PROVIDER: openssl, LIBRARY VERSION: OpenSSL [^\n]*, TLS VERSION: TLS 1.3, "
                             "ALGORITHM: TLS_[A-Z0-9_]+, MUTUAL AUTH: YES\n"));

    server.stop();
    server.start();
    run("CREATE TABLE A (N INTEGER)");  // finds the session lost, and reconnects
    EXPECT_EQ(run("CREATE TABLE B (N INTEGER)"), CORVANE_OK) << errorOf(connection);

    const auto sessions = server.journal().connections();
    EXPECT_GE(sessions.size(), 2U);
    for (const testserver::ConnectionRecord& session : sessions) {
        EXPECT_EQ(session.tls.clientSubject, "/CN=client");
    }
    EXPECT_THAT(trace, AllOf(Not(HasSubstr("Sesame")), Not(HasSubstr("PRIVATE KEY"))));
}

TEST_F(TlsConnection, NoticesThatTheServerHasClosedAnIdleSessionInOrder) {
    using testserver::MessageType;
    properties["autocommit"] = "1";
    ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
    server.execute("CREATE TABLE A (N INTEGER)");
    Corvane::Statement* const statement = connection.createStatement();
    const auto insert = [statement] {
        constexpr std::string_view sql = "INSERT INTO A VALUES (1)";
        return statement->execute(sql.data(), std::ssize(sql), Corvane_StringEncodingType::Ascii);
    };
    for (std::size_t ended = 1; ended <= 3; ++ended) {
        server.once(MessageType::ExecuteDirect, testserver::takesLeave());
        EXPECT_EQ(insert(), CORVANE_OK);
        server.journal().awaitEnd(ended);
        EXPECT_EQ(insert(), CORVANE_OK) << errorOf(*statement);
    }
    server.once(MessageType::Ping, testserver::answers(testserver::Reply::heartbeat()), testserver::takesLeave());
    connection.sessions().getAnchorConnection()->sendHeartbeatPing();
    server.journal().awaitEnd(4);
    EXPECT_EQ(insert(), CORVANE_OK) << errorOf(*statement);
    connection.releaseStatement(statement);
}

TEST_F(TlsConnection, FollowsALookUpARedirectAndATopologyWithTheSameOptions) {
    using namespace testserver;
    CheckedSystem system(2, tlsServer(false));
    server.once(MessageType::Authenticate, redirectsTo(system[0].host(), system[0].port()));
    ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);

    server.once(MessageType::DbConnectInfo, namesDatabaseAt(system[0].host(), system[0].port()));
    properties["databaseName"] = "DEMODB";
    ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
    connection.getOrOpenConnection({2}, connection.diagnostics());
    EXPECT_EQ(system[0].journal().logons(), 2U);
    EXPECT_EQ(system[1].journal().logons(), 1U);
    connection.close({});
}

struct ReattachingTlsConnection : TlsConnection {
    ReattachingTlsConnection() : TlsConnection(/*reattaches=*/true) {}
};

TEST_F(ReattachingTlsConnection, MovesToANewEncryptedSocket) {
    ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
    server.once(testserver::MessageType::ExecuteDirect, asksForReattach(testserver::Reattach::DuringRequest));
    EXPECT_EQ(run("SELECT 1"), CORVANE_OK) << errorOf(connection);
    EXPECT_EQ(connection.counters().get(CORVANE_PROFILE_REATTACH_SUCCESSES), 1U);
    EXPECT_EQ(server.journal().connections().at(1).tls.clientSubject, "/CN=client");
}

TEST_F(TlsConnection, CancelsThroughAConcurrentSession) {
    ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
    server.define("SELECT SLOWLY", testserver::blockedQuery(true));
    auto query = std::async(std::launch::async, [this] { return run("SELECT SLOWLY"); });
    server.journal().awaitRequests(testserver::MessageType::ExecuteDirect, 1);
    while (connection.cancel(false, 0) == CORVANE_NO_DATA_FOUND) {  // the query's thread doesn't wait yet
        std::this_thread::yield();
    }
    EXPECT_EQ(query.get(), CORVANE_NOT_OK);
    EXPECT_TRUE(connection.error().isCancelled()) << errorOf(connection);
}

TEST_F(TlsConnection, ReportsARefusalWithItsNumberAndTriesNothingInClear) {
    properties.erase("sslHostNameInCertificate");
    EXPECT_EQ(connect(properties), CORVANE_NOT_OK);
    EXPECT_THAT(errorOf(connection), HasSubstr("300015"));
    properties["encrypt"] = "required";
    EXPECT_EQ(connect(properties), CORVANE_NOT_OK);
    EXPECT_THAT(errorOf(connection), HasSubstr("invalid value for ENCRYPT"));
    EXPECT_EQ(server.journal().awaitEnd(1).tls.applicationBytes, 0U);
    EXPECT_EQ(server.journal().connections().size(), 1U);
}

}  // namespace
