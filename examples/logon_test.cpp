// Runs the example program against the test server.

#include <gmock/gmock.h>

#include <map>

#include "testing/certificates.hpp"
#include "testing/environment.hpp"
#include "testing/run_command.hpp"
#include "testing/skip.hpp"
#include "testing/temporary_directory.hpp"
#include "testserver/fixture.hpp"
#include "testserver/proxy.hpp"

namespace {

std::string runLogon(const std::string& password, const std::string& arguments,
                     std::map<std::string, std::string> variables = {}) {
    variables["TALVO_PASSWORD"] = password;
    for (const auto& [name, value] : variables) {
        testing::setVariable(name.c_str(), value.c_str());
    }
    std::string output = testing::runCommand(TALVO_EXAMPLE_COMMAND " " + arguments);
    for (const auto& [name, value] : variables) {
        testing::setVariable(name.c_str(), nullptr);
    }
    return output;
}

TEST(LogonExample, PrintsTheSessionOrTheReason) {
    testserver::Settings settings = testserver::withDemoUser();
    settings.fixed.sessionId = 4711;
    settings.fixed.connectionId = 1001;
    testserver::CheckedServer server(settings);
    const std::string demo = server.address() + " DEMO";

    EXPECT_THAT(runLogon("Secret1", demo),
                testing::StartsWith("0\nmethod: pbkdf2\nsession id: 4711\nconnect options:\n\tConnectionID: 1001 "));
    EXPECT_THAT(runLogon("Secret1", demo + " password"), testing::StartsWith("0\nmethod: password\n"));
    EXPECT_EQ(runLogon("Secret2", demo + " password"),
              "1\nlogon: error 10: authentication failed\nlogon: no session\n");

    server.once(testserver::MessageType::InfoExchange, testserver::closesAfter(0));
    EXPECT_THAT(runLogon("Secret1", demo), testing::StartsWith("1\nlogon: error 89013: Socket closed by peer"));
}

#ifndef _WIN32
TEST(LogonExample, LogsOnOverAWebSocketBehindAProxy) {
    testserver::Settings settings = testserver::withDemoUser();
    settings.webSocket.emplace();
    settings.expectsPlainConnectOptions = false;  // over a WebSocket no heartbeats are offered
    testserver::CheckedServer server(settings);
    const testserver::Proxy proxy({testserver::ProxyKind::Http, "me", "Sesame"});
    const std::string options =
        "webSocketUrl=/sql&proxy_host=127.0.0.1&proxy_userId=me&proxy_port=" + std::to_string(proxy.port());

    EXPECT_THAT(runLogon("Secret1", "behind.proxy.test:" + std::to_string(server.port()) + " DEMO",
                         {{"TALVO_PROXY_PASSWORD", "Sesame"}, {"TALVO_OPTIONS", options}}),
                testing::StartsWith("0\nmethod: pbkdf2\n"));
}

TEST(LogonExample, LogsOnOverTls) {
    const testing::TemporaryDirectory directory;
    testserver::Settings settings = testserver::withDemoUser();
    settings.tls = {testing::TestCertificate({.commonName = "127.0.0.1", .issuer = &testing::testAuthority()}).store()};
    testserver::CheckedServer server(settings);
    const std::string trust = directory.write("trust.pem", testing::testAuthority().pem());

    EXPECT_THAT(runLogon("Secret1", server.address() + " DEMO", {{"TALVO_TRUST_STORE", trust}}),
                testing::StartsWith("0\nmethod: pbkdf2\n"));
    EXPECT_EQ(server.journal().awaitEnd(1).tls.version, "TLSv1.3");

    runLogon("Secret1", server.address() + " DEMO",
             {{"TALVO_TRUST_STORE", trust}, {"SSLKEYLOGFILE", directory.path("keys")}});
    EXPECT_THAT(directory.read("keys"), testing::HasSubstr("\nCLIENT_TRAFFIC_SECRET_0 "));
}

TEST(LogonExample, WithoutAUsableOpenSSLOnlyTlsFails) {
    const testing::TemporaryDirectory noModules;
    std::map<std::string, std::string> variables = {{"ZQB_FIPS_MODE", "1"}, {"OPENSSL_MODULES", noModules.path()}};
    testserver::CheckedServer server(testserver::withDemoUser());

    EXPECT_THAT(runLogon("Secret1", server.address() + " DEMO", variables), testing::StartsWith("0\nmethod: pbkdf2\n"));
    variables["TALVO_TRUST_STORE"] = noModules.path("trust.pem");
    EXPECT_THAT(runLogon("Secret1", server.address() + " DEMO", variables),
                testing::StartsWith("1\nlogon: error 300002: OpenSSL is not available: "));
}
#endif

/// The bytes of each dump in the requests of a trace.
std::vector<testserver::Bytes> dumpedRequestParts(const std::string& trace) {
    std::vector<testserver::Bytes> parts;
    std::istringstream lines(trace);
    bool inRequest = false;
    for (std::string line; std::getline(lines, line);) {
        inRequest = line.starts_with("<REQUEST>") || (inRequest && line != "</REQUEST>");
        if (inRequest && line.ends_with("DATA:")) {
            parts.emplace_back();
        } else if (inRequest && line.size() == 73 && line[7] == '|') {
            std::istringstream digits(line.substr(8, 47));
            for (int byte = 0; digits >> std::hex >> byte;) {
                parts.back().push_back(static_cast<testserver::Bytes::value_type>(byte));
            }
        }
    }
    return parts;
}

TEST(LogonExample, TracesWhatTheServerSawButNoCredentials) {
    using namespace testserver;
    namespace fs = std::filesystem;
    Settings settings = withDemoUser();
    settings.givesCookies = true;
    settings.fixed.cookie = Bytes(32, 'Q');
    CheckedServer server(settings);
    const testing::TemporaryDirectory directory;

    testing::setVariable("ZQB_CORVANE_TRACEOPTS", "PACKET,SQL,DEBUG,API");
    testing::setVariable("ZQB_CORVANE_TRACEFILE", directory.path("logon.trc").c_str());
    const std::string output = runLogon("Secret1", server.address() + " DEMO");
    testing::setVariable("ZQB_CORVANE_TRACEOPTS", nullptr);
    testing::setVariable("ZQB_CORVANE_TRACEFILE", nullptr);

    ASSERT_THAT(output, testing::StartsWith("0\n"));
    const fs::path file = *fs::directory_iterator(directory.path());
    EXPECT_THAT(file.filename().string(), testing::MatchesRegex("logon-[0-9]{8}-[0-9]{6}\\.trc"));
    EXPECT_TRUE(testing::onWindows ||
                fs::status(file).permissions() == (fs::perms::owner_read | fs::perms::owner_write));

    std::vector<Bytes> seen;
    const ConnectionRecord connection = server.journal().awaitEnd(1);
    for (const Request& request : connection.requests) {
        for (const RequestPart& part : request.parts) {
            seen.emplace_back(part.kind == PartKind::Authentication ? ByteView() : part.data);
        }
    }
    const std::string trace = directory.read(file.filename().string());
    EXPECT_EQ(dumpedRequestParts(trace), seen);
    EXPECT_THAT(trace, testing::HasSubstr("FUNCTION CODE: 14\n"));
    EXPECT_THAT(trace, testing::HasSubstr(" [Authentication|"));
    EXPECT_THAT(trace, testing::Not(testing::ContainsRegex("Secret1|QQQQ|51 51 51|OS USER: Unknown")));
}

TEST(LogonExample, TakesAnAcceptedPasswordForNoSessionYet) {
    using namespace testserver;
    const ReplyPart warning = ReplyPart::errors({{431, "will expire", ErrorLevel::Warning}});
    const std::pair<Action, const char*> cases[] = {
        {addsPart(warning), "0\nlogon: warning 431: will expire\nmethod: password\n"},
        {addsPart(ReplyPart::errors({{414, "has expired"}})), "1\nlogon: error 414: has expired\nlogon: no session\n"},
        {onlyWarns(), "1\nlogon: warning 1: general warning\nlogon: no session\n"},
        {withSessionId(0), "1\nlogon: no session\n"},
    };
    for (const auto& [action, output] : cases) {
        CheckedServer server(withDemoUser());
        server.once(MessageType::Connect, action);

        EXPECT_THAT(runLogon("Secret1", server.address() + " DEMO password"), testing::StartsWith(output));
    }
}

}  // namespace
