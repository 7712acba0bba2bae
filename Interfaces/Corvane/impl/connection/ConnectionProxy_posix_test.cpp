// Whole connections through proxies and WebSockets: those of the test server, and other programs.
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <future>
#include <list>

#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"
#include "testing/certificates.hpp"
#include "testing/connection_fixture.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "testserver/proxy.hpp"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using namespace testing;
using namespace testserver;

Settings serverSettings(bool hasTls, Loopback loopback = Loopback::IPv4) {
    static const TestCertificate identity({.commonName = Proxy::kName,
                                           .dnsNames = {Proxy::kName, "localhost", "127.0.0.1", "::1"},
                                           .issuer = &testAuthority()});
    Settings settings = quickServer();
    settings.loopback = loopback;
    if (hasTls) {
        settings.tls = {identity.store()};
    }
    return settings;
}

Properties encryption(bool hasTls) {
    return {{"encrypt", hasTls ? "1" : "0"},
            {"sslKeyStore", ""},
            {"sslTrustStore", testAuthority().pem()},
            {"sslUseDefaultTrustStore", "0"}};
}

Properties proxyAt(std::uint16_t port, bool isHttp, const char* user = "", const char* password = "") {
    return {{"proxyHostName", "127.0.0.1"},
            {"proxyPort", std::to_string(port)},
            {"proxyHttp", isHttp ? "1" : "0"},
            {"proxyUserName", user},
            {"proxyPassword", password}};
}

/// The left side wins.
Properties operator+(Properties left, Properties right) {
    left.merge(right);
    return left;
}

const Properties WEB_SOCKET = {{"webSocketUrl", "/sql?token=Token4712"}};

struct Road {
    const char* name;
    ProxyKind kind;
    bool hasWebSocket = false;
    bool hasTls = false;
};

/// A server whose name only the proxy knows.
class ThroughProxy : public ConnectionFixture, public WithParamInterface<Road> {
protected:
    ThroughProxy() : ConnectionFixture(settingsOf(GetParam())) {}

    static Settings settingsOf(const Road& road) {
        Settings settings = serverSettings(road.hasTls);
        settings.givesCookies = true;
        settings.features = feature::reattach;
        if (road.hasWebSocket) {
            settings.webSocket = {.largestFrame = 100, .interrupts = true};
        }
        return settings;
    }

    Corvane_Retcode connectWith(const char* password, std::uint16_t port, const Properties& more = {}) {
        const Road& road = GetParam();
        return connect(
            connection, Proxy::kName + (':' + std::to_string(port)),
            proxyAt(proxy.port(), road.kind == ProxyKind::Http && !road.hasWebSocket, "Token4711", password) +
                encryption(road.hasTls) + (road.hasWebSocket ? WEB_SOCKET : Properties()) + more);
    }

    void logOn() { ASSERT_EQ(connectWith("Sesame", server.port()), CORVANE_OK) << errorOf(connection); }

    void expectSessions(std::size_t count) {
        EXPECT_EQ(proxy.handshakes().size(), count);
        EXPECT_EQ(server.journal().connections().size(), count);
    }

    std::future<Corvane_Retcode> startBlockedQuery() {
        server.define("SELECT SLOWLY", blockedQuery());
        auto query = std::async(std::launch::async, [this] { return run("SELECT SLOWLY"); });
        server.journal().awaitRequests(MessageType::ExecuteDirect, 1);
        return query;
    }

    void TearDown() override { connection.close({}); }

    Proxy proxy{{GetParam().kind, "Token4711", "Sesame"}};
};

INSTANTIATE_TEST_SUITE_P(, ThroughProxy,
                         testing::Values(Road{"Socks", ProxyKind::SocksWithPassword},
                                         Road{"CloudConnectorWithTls", ProxyKind::CloudConnector, false, true},
                                         Road{"Http", ProxyKind::Http}, Road{"WebSocket", ProxyKind::Http, true},
                                         Road{"WebSocketWithTls", ProxyKind::Http, true, true}),
                         [](const auto& road) { return road.param.name; });

TEST_P(ThroughProxy, ReattachesAndReconnectsAndTracesNoSecret) {
    recordTrace("DEBUG=DEBUG,SQL=DEBUG,DISTRIBUTION=DEBUG,PACKET");
    ASSERT_NO_FATAL_FAILURE(logOn());
    server.once(MessageType::ExecuteDirect, asksForReattach(Reattach::DuringRequest));
    EXPECT_EQ(run("CREATE TABLE A (N INTEGER)"), CORVANE_OK) << errorOf(connection);
    EXPECT_EQ(connection.counters().get(CORVANE_PROFILE_REATTACH_SUCCESSES), 1U);
    expectSessions(2);

    server.once(MessageType::ExecuteDirect, closesBefore());
    run("CREATE TABLE B (N INTEGER)");  // finds the session lost, and reconnects
    EXPECT_EQ(run("CREATE TABLE C (N INTEGER)"), CORVANE_OK) << errorOf(connection);
    expectSessions(3);

    connection.close({});
    EXPECT_THAT(trace, HasSubstr(" proxy to connect to behind.proxy.test:"));
    for (const std::string& secret : {"Token4711"s, "Token4712"s, "Sesame"s, toBase64("Token4711:Sesame")}) {
        EXPECT_EQ(trace.find(secret), std::string::npos)
            << trace.substr(std::max<std::size_t>(trace.find(secret), 99) - 99, 200);
    }
}

TEST_F(ConnectionFixture, NoTokenOfAProxyOrAWebSocketIsLeftInMemory) {
    struct WipeCheckingRuntime : Corvane::ClientRuntime {
        zemtc::allocator& global_allocator() override { return memory; }
        WipeCheckingAllocator memory;
    };
    for (const ProxyKind kind : {ProxyKind::CloudConnector, ProxyKind::SocksWithPassword, ProxyKind::Http}) {
        const Proxy proxy({kind, "Token4711", "Sesame"});
        const Properties properties = proxyAt(proxy.port(), kind == ProxyKind::Http, "Token4711", "Sesame");
        WipeCheckingRuntime checked;
        {
            Corvane::Environment own(checked);
            const ConnectionPtr other(own.getConnection());
            ASSERT_EQ(connect(*other, server.address(), properties + encryption(false)), CORVANE_OK) << errorOf(*other);
            ASSERT_TRUE(checked.memory.holds("Token4711")) << "it is kept for a reconnect";
            const Peer refuses([](Socket& client) { receiveHttpHeader(client); });
            EXPECT_EQ(connect(*other, "127.0.0.1:" + std::to_string(refuses.port()), WEB_SOCKET + encryption(false)),
                      CORVANE_NOT_OK);
        }
        EXPECT_FALSE(checked.memory.holds("Token4711") || checked.memory.holds("Token4712"));
    }
}

TEST_P(ThroughProxy, FollowsALookUpAndARedirect) {
    CheckedServer other(settingsOf(GetParam()));
    server.once(MessageType::DbConnectInfo, namesDatabaseAt(Proxy::kName, other.port()));
    EXPECT_EQ(connectWith("Sesame", server.port(), {{"databaseName", "T2"}}), CORVANE_OK) << errorOf(connection);
    server.once(MessageType::Authenticate, redirectsTo(Proxy::kName, other.port()));
    EXPECT_EQ(connectWith("Sesame", server.port()), CORVANE_OK) << errorOf(connection);
    EXPECT_EQ(other.journal().logons(), 2U);
    EXPECT_EQ(proxy.handshakes().size(), 4U);
    connection.close({});
}

TEST_P(ThroughProxy, OpensASessionToAServerOfTheTopology) {
    using Communication::Protocol::SiteType, Communication::Protocol::SMVRRole;
    CheckedSystem system(2, settingsOf(GetParam()));
    system.editTopology([](std::vector<Node>& nodes) {
        for (Node& node : nodes) {
            node.host = Proxy::kName;
            if (GetParam().hasWebSocket) {
                node.host = "ws://" + node.host + ':' + std::to_string(node.port) + "/node";
            }
        }
    });
    ASSERT_EQ(connectWith("Sesame", system[0].port(), {{"distribution", "STATEMENT"}}), CORVANE_OK);
    connection.getOrOpenConnection({2, SiteType::NONE, SMVRRole::NONE, false}, connection.diagnostics());
    EXPECT_EQ(system[1].journal().logons(), 1U) << errorOf(connection);
    EXPECT_EQ(proxy.handshakes().size(), 2U);
    connection.close({});
}

TEST_P(ThroughProxy, CancelsThroughAConcurrentSession) {
    ASSERT_NO_FATAL_FAILURE(logOn());
    auto query = startBlockedQuery();
    while (connection.cancel(false, 0) == CORVANE_NO_DATA_FOUND) {  // the query's thread doesn't wait yet
        std::this_thread::yield();
    }
    EXPECT_EQ(query.get(), CORVANE_NOT_OK);
    EXPECT_TRUE(connection.error().isCancelled()) << errorOf(connection);
    expectSessions(2);
}

TEST_P(ThroughProxy, AnAbortedQueryDoesNotRunAgain) {
    ASSERT_NO_FATAL_FAILURE(logOn());
    auto query = startBlockedQuery();
    while (connection.abort() == CORVANE_NO_DATA_FOUND) {
        std::this_thread::yield();
    }
    EXPECT_EQ(query.get(), CORVANE_NOT_OK);
    EXPECT_EQ(server.journal().requests(MessageType::ExecuteDirect).size(), 1U);
}

TEST_P(ThroughProxy, ReportsARefusalAndTriesNoOtherWay) {
    const ProxyKind kind = GetParam().kind;
    EXPECT_EQ(connectWith("wrong", server.port()), CORVANE_NOT_OK);
    EXPECT_THAT(errorOf(connection), HasSubstr(kind == ProxyKind::Http ? "[407 : Proxy Authentication Required]"
                                               : kind == ProxyKind::CloudConnector ? "89123"
                                                                                   : "89120"));
    EXPECT_EQ(connectWith("Sesame", 1), CORVANE_NOT_OK);
    EXPECT_THAT(errorOf(connection), HasSubstr(GetParam().hasWebSocket   ? "89200"
                                               : kind == ProxyKind::Http ? "89300"
                                                                         : "89135"));
    EXPECT_THAT(server.journal().connections(), IsEmpty());
}

TEST(WebSocketConnection, AForkedChildLeavesItsParentsSessionAlone) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || !defined(__x86_64__)
    GTEST_SKIP() << "a child of a process with threads may find their locks taken";
#endif
    Settings settings = quickServer();
    settings.webSocket.emplace();
    CheckedServer server(settings);
    TestClient client;
    TestClient::ConnectionPtr connection = client.newConnection();
    ASSERT_EQ(client.connect(*connection, server.address(), WEB_SOCKET + encryption(false)), CORVANE_OK);

    const pid_t child = ::fork();
    if (child == 0) {
        ::alarm(30);
        ++client.runtime.forkCount;
        connection->physicalConnections().closeAll();
        ::_exit(0);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(connection->executeSqlInternal("CREATE TABLE A (N INTEGER)", 0), CORVANE_OK) << errorOf(*connection);
    EXPECT_EQ(server.journal().connections().size(), 1U);
}

TEST(WebSocketConnection, ACancelTakesThePathOfTheSessionsServer) {
    Guarded<std::vector<std::string>> paths;
    Settings settings = quickServer();
    settings.webSocket = {.noteHandshake = [&](const Bytes& header) {
        paths.use([&](auto& noted) { noted.push_back(header.substr(4, header.find(' ', 4) - 4)); });
    }};
    CheckedSystem system(1, settings);
    Server& server = system[0];
    system.editTopology(
        [&](std::vector<Node>& nodes) { nodes.at(0).host = "ws://" + server.address() + "/node?id=1&x"; });
    server.define("SELECT SLOWLY", blockedQuery());
    TestClient client;
    const TestClient::ConnectionPtr connection = client.newConnection();
    ASSERT_EQ(client.connect(*connection, server.address(), WEB_SOCKET + encryption(false)), CORVANE_OK);

    auto query = std::async(std::launch::async, [&] { return connection->executeSqlInternal("SELECT SLOWLY", 0); });
    server.journal().awaitRequests(MessageType::ExecuteDirect, 1);
    Corvane_Retcode result = CORVANE_NO_DATA_FOUND;
    while (result == CORVANE_NO_DATA_FOUND) {  // the query's thread doesn't wait yet
        result = connection->cancel(false, 0);
    }
    EXPECT_EQ(result, CORVANE_OK);
    EXPECT_EQ(query.get(), CORVANE_NOT_OK);
    EXPECT_THAT(paths.copy(), ElementsAre(WEB_SOCKET.at("webSocketUrl"), "/node?id=1&x"));
}

TEST(WebSocketConnection, AProgramThatTheApplicationStartsInheritsNoneOfIt) {
    Settings settings = quickServer();
    settings.webSocket.emplace();
    CheckedServer server(settings);
    TestClient client;
    const std::string descriptors = runCommand("ls /proc/self/fd");
    TestClient::ConnectionPtr connection = client.newConnection();
    ASSERT_EQ(client.connect(*connection, server.address(), WEB_SOCKET + encryption(false)), CORVANE_OK);
    EXPECT_EQ(runCommand("ls /proc/self/fd"), descriptors);
}

/// The tests against other programs, which run in the plain build only.
class ThroughProgram : public Test, public TestClient {
protected:
    void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || !defined(__x86_64__)
        GTEST_SKIP();
#endif
        if (!runCommand("command -v tinyproxy && command -v microsocks && command -v websockify").starts_with("0")) {
            GTEST_SKIP() << "tinyproxy, microsocks or websockify is not installed";
        }
        runtime.hosts["localhost"] = {"127.0.0.1"};
    }

    void TearDown() override {
        for (const pid_t process : m_processes) {
            ::kill(-process, SIGKILL);
            ::waitpid(process, nullptr, 0);
        }
    }

    /// Starts a shell line that finds a free port in $PORT, and returns that port once something listens on it.
    std::uint16_t start(const std::string& command) {
        const std::uint16_t port = m_ports.emplace_back(Loopback::IPv4).number();
        const std::string line =
            "cd '" + directory.path() + "' && exec >>log 2>&1 && PORT=" + std::to_string(port) + " && " + command;
        const char* const arguments[] = {"setsid", "sh", "-c", line.c_str(), nullptr};
        pid_t process = 0;
        if (::posix_spawnp(&process, "setsid", nullptr, nullptr, const_cast<char**>(arguments), environ) == 0) {
            m_processes.push_back(process);
        }
        for (const support::StopWatch watch(30'000); !watch.expired(); std::this_thread::sleep_for(10ms)) {
            try {
                Socket::connectTo(Loopback::IPv4, port, 1s);
                return port;
            } catch (const std::system_error&) {  // NOLINT(bugprone-empty-catch): it doesn't listen yet
            }
        }
        throw std::runtime_error(command + ": " + directory.read("log"));
    }

    std::uint16_t startProxy(bool isHttp, bool hasPassword) {
        return start(
            isHttp ? std::string(R"(printf "Port $PORT\nListen 127.0.0.1\nTimeout 60\n)") +
                         (hasPassword ? "BasicAuth me Sesame\\n" : "") + R"(" >$PORT && exec tinyproxy -d -c $PORT)"
                   : std::string("exec microsocks -i 127.0.0.1 -p $PORT") + (hasPassword ? " -u me -P Sesame" : ""));
    }

    /// Returns the ports of two bridges in front of the server.
    std::array<std::uint16_t, 2> startBridges(const Server& server) {
        const std::string script =
            std::filesystem::path(std::getenv("TALVO_SOURCE_DIR")) / "testing/websocket_bridge.js";
        return {start("exec websockify 127.0.0.1:$PORT " + server.address()),
                start("exec node '" + script + "' $PORT " + std::to_string(server.port()))};
    }

    /// Logs on and runs a statement. Returns the error.
    std::string use(const std::string& host, std::uint16_t port, const Properties& properties) {
        const ConnectionPtr connection = newConnection();
        if (connect(*connection, host + ':' + std::to_string(port), properties) == CORVANE_OK) {
            connection->executeSqlInternal("SELECT 1", 0);
        }
        return errorOf(*connection);
    }

    TemporaryDirectory directory;

private:
    std::list<ReservedPort> m_ports;
    std::vector<pid_t> m_processes;
};

TEST_F(ThroughProgram, LogsOnThroughTinyproxyAndMicrosocks) {
    for (const bool isHttp : {false, true}) {
        for (const bool hasPassword : {false, true}) {
            const std::uint16_t port = startProxy(isHttp, hasPassword);
            const Properties proxy = hasPassword ? proxyAt(port, isHttp, "me", "Sesame") : proxyAt(port, isHttp);
            for (const bool hasTls : {false, true}) {
                SCOPED_TRACE(Message() << "HTTP " << isHttp << ", password " << hasPassword << ", TLS " << hasTls);
                const CheckedServer server(serverSettings(hasTls));
                EXPECT_EQ(use("localhost", server.port(), proxy + encryption(hasTls)), "no error");
                EXPECT_EQ(use("127.0.0.1", server.port(), proxy + encryption(hasTls)), "no error");
                if (isAvailable(Loopback::IPv6)) {
                    const CheckedServer other(serverSettings(hasTls, Loopback::IPv6));
                    EXPECT_EQ(use("[::1]", other.port(), proxy + encryption(hasTls)), "no error");
                }
            }
        }
    }
}

TEST_F(ThroughProgram, TellsWhyTheProxyRefusesAndNeverGoesPastIt) {
    CheckedServer server(quickServer());
    const std::uint16_t socks = startProxy(false, true);
    const std::uint16_t http = startProxy(true, true);
    const auto refusal = [&](std::uint16_t target, Properties proxy) {
        return use("127.0.0.1", target, std::move(proxy) + encryption(false));
    };
    EXPECT_THAT(refusal(server.port(), proxyAt(socks, false, "me", "wrong")), HasSubstr("89120"));
    EXPECT_THAT(refusal(server.port(), proxyAt(http, true, "me", "wrong")), ContainsRegex("89300.*\\[40[17] : "));
    EXPECT_THAT(refusal(1, proxyAt(socks, false, "me", "Sesame")), HasSubstr("89135"));
    EXPECT_THAT(refusal(1, proxyAt(http, true, "me", "Sesame")), ContainsRegex("89300.*\\[50. : "));
    EXPECT_THAT(refusal(server.port(), proxyAt(socks, true)), HasSubstr("89013"));
    EXPECT_THAT(refusal(server.port(), proxyAt(http, false) + Properties{{"connectTimeout", "300"}}),
                HasSubstr("timeout"));
    EXPECT_THAT(refusal(server.port(), proxyAt(1, false)), HasSubstr("89006"));
    EXPECT_THAT(server.journal().connections(), IsEmpty());
}

TEST_F(ThroughProgram, LogsOnThroughWebSocketBridges) {
    const Properties proxy = proxyAt(startProxy(true, true), false, "me", "Sesame");
    for (const bool hasTls : {false, true}) {
        const CheckedServer server(serverSettings(hasTls));
        for (const std::uint16_t bridge : startBridges(server)) {
            EXPECT_EQ(use("127.0.0.1", bridge, WEB_SOCKET + encryption(hasTls)), "no error");
            EXPECT_EQ(use("localhost", bridge, WEB_SOCKET + encryption(hasTls) + proxy), "no error");
        }
    }
}

TEST_F(ThroughProgram, ALargeReplyComesBackTheSame) {
    Bytes reply = randomBytes(64 << 20);
    std::fill_n(reply.begin(), 56, '\0');
    Bytes request = reply.substr(0, 100);
    for (Bytes* packet : {&request, &reply}) {
        store<std::uint32_t>(*packet, at::varpartLength, packet->size() - kPacketHeaderSize);
    }
    Server plain({.checksRequests = false, .recordsRequests = false});
    Server framing({.checksRequests = false,
                    .recordsRequests = false,
                    .webSocket = WebSocketSettings{.largestFrame = 4099, .interrupts = true}});
    plain.always(When::anyRequest(), answers(reply));
    framing.always(When::anyRequest(), answers(reply));

    const auto [first, second] = startBridges(plain);
    for (const std::uint16_t port : {first, second, framing.port()}) {
        const std::string text = "znvq:remote://127.0.0.1:" + std::to_string(port) + "/webSocketUrl=/";
        Corvane::SocketCommunication link(Corvane::ConnectionURI(text.c_str(), runtime.allocator), runtime,
                                          runtime.allocator, nullptr, nullptr, nullptr);
        Bytes received(reply.size(), '\0');
        void* buffer = received.data();
        std::size_t length = 0;
        std::int64_t time = 0;
        link.open(60'000, nullptr);
        link.request(request.data(), request.size(), 60'000, time, false);
        link.receive(&buffer, received.size(), length, 60'000, time, runtime.allocator);
        EXPECT_TRUE(received == reply);
    }
}

}  // namespace
