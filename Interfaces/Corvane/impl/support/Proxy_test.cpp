#include "Interfaces/Corvane/impl/support/Proxy.hpp"

#include <gmock/gmock.h>

#include "Interfaces/Corvane/impl/support/ProxyRequests.hpp"
#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"
#include "testing/network_runtime.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "testserver/peer.hpp"

namespace Network {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using namespace testserver;

struct Credentials {
    std::string user = {};
    std::string password = {};
    std::string location = {};
    std::string region = {};
};

class ProxyTest : public Test {
protected:
    ProxyInfo infoOf(const Credentials& given, bool isHttp = false, std::uint16_t port = 1080) {
        return {item,
                {.proxyHttp = isHttp,
                 .proxyHost = "127.0.0.1",
                 .proxyPort = port,
                 .proxyUserId = given.user.c_str(),
                 .proxyTvwAccount = given.location.c_str(),
                 .proxyRegion = given.region.c_str()},
                given.password.c_str()};
    }

    /// Returns the request, or the number of the error.
    template <class Build, class... Arguments>
    std::string built(Build build, const Arguments&... arguments) {
        Crypto::DynamicBuffer request(allocator);
        const std::string error = errorOf([&] { build(request, arguments...); });
        return error == "no error" ? std::string(request.view()) : error.substr(0, 5);
    }

    /// Shakes hands with a scripted proxy. Returns the error; after a success, the next four bytes of the stream.
    std::string shakeHands(bool isHttp, const Peer::Script& script, std::uint32_t timeout = 30'000) {
        const Peer peer(script);
        Proxy proxy(
            item, zemtc::make_auto<Address>(allocator, item, Address::Resolve::All, "127.0.0.1", peer.port(), nullptr),
            false, &runtime, nullptr);
        std::string next(4, '\0');
        const std::string error = errorOf([&] {
            std::int64_t elapsed = 0;
            proxy.connect({}, support::StopWatch(timeout), {}, {}, infoOf(me, isHttp, 40000), "db", 30015, &elapsed);
            proxy.send("?", 1, elapsed);
            proxy.receive(next.data(), next.size(), false, elapsed);
        });
        return error == "no error" ? next : error;
    }

    /// A proxy that answers each request, of a known length, and then the client's first byte with "next".
    static Peer::Script answering(std::vector<std::pair<std::size_t, Bytes>> steps, std::size_t piece) {
        return [=](Socket& client) {
            for (const auto& [length, answer] : steps) {
                length != 0 ? receiveExactly(client, length) : receiveHttpHeader(client);
                sendInPieces(client, answer, piece);
            }
            receiveExactly(client, 1);
            sendAll(client, "next");
        };
    }

    static constexpr std::size_t HTTP = 0, GREETING = 6, PASSWORD = 11, TOKEN = 14, CONNECT = 9;
    static constexpr std::size_t WHOLE = 1 << 20;

    const Credentials me{"me", "Sesame"};
    NetworkRuntime runtime;
    WipeCheckingAllocator allocator;
    Corvane::RuntimeItem item{runtime, allocator, nullptr};
};

TEST_F(ProxyTest, BuildsTheCredentialsOfSocks) {
    const std::string longest(255, 'x');
    const std::pair<Credentials, Bytes> passwords[] = {
        {{}, fromHex("010000")},
        {{"me", "pw"}, "\1\2me\2pw"},
        {{longest, longest}, "\1\xFF" + longest + "\xFF" + longest},
        {{longest + 'x'}, "89121"},
        {{"me", longest + 'x'}, "89122"},
        {{"me", "pw", "ab.cd"}, "\1\0131.YWI=.Y2Q=\2pw"},
        {{"me", "pw", "ab."}, "\1\0061.YWI=\2pw"},
        {{"me", "pw", "ab"}, "\1\0061.YWI=\2pw"},
        {{"me", "pw", ".cd"}, "\1\0071..Y2Q=\2pw"},
    };
    for (const auto& [given, request] : passwords) {
        EXPECT_EQ(built(buildSocksUserPassword, infoOf(given)), request);
    }

    const std::string token(524288, 't');
    const std::pair<Credentials, Bytes> tokens[] = {
        {{"me", "pw"}, fromHex("0100000002") + "me\2pw"},
        {{"me", "pw", "ab", "cd"}, fromHex("0100000002") + "me\4YWI=\4Y2Q="},
        {{token.substr(0, 0x10283)}, fromHex("0100010283") + token.substr(0, 0x10283) + '\0'},
        {{token}, fromHex("0100080000") + token + '\0'},
        {{token + 't'}, "89124"},
        {{"me", longest + 'x'}, "89125"},
        {{"me", "", longest.substr(0, 190)}, "89125"},
        {{"me", "", "", longest.substr(0, 190)}, "89126"},
    };
    for (const auto& [given, request] : tokens) {
        EXPECT_TRUE(built(buildSocksOrvikCloud, infoOf(given)) == request) << request.substr(0, 20);
    }
}

TEST_F(ProxyTest, BuildsTheRequestsToConnect) {
    const std::string longest(255, 'x');
    EXPECT_EQ(toHex(built(buildSocksGreeting)), "050400010280");
    EXPECT_EQ(toHex(built(buildSocksConnect, "::1", 40000)), "05010003033a3a319c40");
    EXPECT_EQ(built(buildSocksConnect, longest, 258), fromHex("05010003ff") + longest + "\1\2");
    EXPECT_EQ(built(buildSocksConnect, longest + 'x', 1), "89103");

    const std::string start = "CONNECT [::1]:30015 HTTP/1.1\r\nHost: [::1]:30015\r\nConnection: Keep-Alive\r\n";
    const Credentials known{"Aladdin", "open sesame"};
    const Credentials nameless{"", "unused"};
    EXPECT_EQ(built(buildHttpConnect, infoOf(known), "::1", 30015),
              start + "Proxy-Authorization: Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ==\r\n\r\n");
    EXPECT_EQ(built(buildHttpConnect, infoOf({}), "::1", 30015), start + "Proxy-Authorization: Basic Og==\r\n\r\n");
    EXPECT_EQ(built(buildHttpConnect, infoOf(nameless).forWebSocket(), "::1", 30015), start + "\r\n");
    EXPECT_THAT(built(buildHttpConnect, infoOf({}), "b\xC3\xBC", 443),
                StartsWith("CONNECT b\xC3\xBC:443 HTTP/1.1\r\n"));
    for (const char* host : {"", "x:25 HTTP/1.1\r\nA: b", "a\nb", "a b", "a\x7F"}) {
        EXPECT_EQ(built(buildHttpConnect, infoOf({}), host, 1), "89005") << host;
    }
}

TEST_F(ProxyTest, ReadsAnHttpAnswerToItsEndHoweverItIsCut) {
    const std::string refused = "89300 HTTP proxy server connect: CONNECT request failed [";
    const std::string malformed = "89301 HTTP proxy server connect: exception raised [";
    const std::pair<Bytes, std::string> cases[] = {
        {"HTTP/1.1 200 OK\r\n\r\n", "next"},
        {"HTTP/1.0 299 Fine\nVia: x\n\n", "next"},
        {"HTTP/1.0 200 Mixed\n\r\n", "next"},
        {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 199 More\n\nHTTP/1.1 200 OK\r\nVia: x\r\n\r\n", "next"},
        {"HTTP/1.1 102 Wait\r\n\r\nHTTP/1.1 300 Choose\r\n", refused + "300 : Choose]"},
        {"HTTP/1.1 407 Proxy Authentication Required\r\n", refused + "407 : Proxy Authentication Required]"},
        {"HTTP/1.1 99 Low\r\n", refused + "99 : Low]"},
        {"HTTP/1.1 999 High\r\n", refused + "999 : High]"},
        {"SSH-2.0-server\r\n", malformed + "Malformed message: Invalid HTTP version string]"},
    };
    for (const auto& [answer, outcome] : cases) {
        for (const std::size_t piece : {std::size_t{1}, WHOLE}) {
            EXPECT_EQ(shakeHands(true, answering({{HTTP, answer}}, piece)), outcome);
        }
    }
    for (const char* start : {"HTTP/1.1 200 ", "HTTP/1.1 200 OK\r\n"}) {
        EXPECT_EQ(shakeHands(true, answering({{HTTP, start + Bytes(70'000, 'x')}}, WHOLE)),
                  malformed + "Header too long]");
    }
    EXPECT_FALSE(allocator.holds("Sesame") || allocator.holds(toBase64("me:Sesame")));
}

TEST_F(ProxyTest, ReadsASocksReplyToItsEndHoweverItIsCut) {
    const std::string notSocks = "89100 Connected proxy server '127.0.0.1:40000' is not a SOCKS5 proxy server";
    std::vector<std::pair<Bytes, std::string>> cases = {
        {fromHex("050000017f0000010438"), "next"},
        {fromHex("05000004") + Bytes(18, 'a'), "next"},
        {fromHex("05000003ff") + Bytes(257, 'a'), "next"},
        {fromHex("05000009"), "next"},
        {fromHex("0400"), notSocks},
        {fromHex("0509"), "89130 Proxy server connect: proxy CONNECT request failed [9]"},
        {fromHex("05ff"), "89130 Proxy server connect: proxy CONNECT request failed [255]"},
    };
    for (char code = 1; code <= 8; ++code) {
        cases.emplace_back(Bytes{5, code}, std::to_string(89130 + code));
    }
    for (const auto& [reply, outcome] : cases) {
        for (const std::size_t piece : {std::size_t{1}, WHOLE}) {
            EXPECT_THAT(shakeHands(false, answering({{GREETING, fromHex("0500")}, {CONNECT, reply}}, piece)),
                        StartsWith(outcome));
        }
    }
    EXPECT_EQ(shakeHands(false, answering({{GREETING, "HTTP/1.1 400 Bad Request\r\n"}}, WHOLE)), notSocks);
}

TEST_F(ProxyTest, TellsWhySocksRefusesAndWipesThePassword) {
    const auto choosing = [&](const char* method, std::size_t length, const char* result) {
        return shakeHands(false, answering({{GREETING, fromHex(method)}, {length, fromHex(result)}}, 1));
    };
    runtime.traceEverything();
    EXPECT_THAT(choosing("0501", 1, ""), StartsWith("89102 Proxy server authentication (1)"));
    EXPECT_THAT(choosing("05ff", 1, ""), StartsWith("89102 Proxy server authentication (255)"));
    EXPECT_THAT(choosing("0502", PASSWORD, "0180"), StartsWith("89120 "));
    EXPECT_THAT(choosing("0580", TOKEN, "0500"), StartsWith("89123 "));
    EXPECT_THAT(runtime.trace, HasSubstr("proxy response - version is 1 and the response is 128\n"));
    EXPECT_FALSE(allocator.holds("Sesame"));
}

TEST_F(ProxyTest, NoticesACloseAtAnyByte) {
    const auto closing = [](std::size_t request, Bytes answers) {
        return [=](Socket& client) {
            request != 0 ? receiveExactly(client, request) : receiveHttpHeader(client);
            sendAll(client, answers.substr(0, request != 0 ? 2 : WHOLE));
            if (request != 0 && answers.size() >= 2) {
                receiveExactly(client, CONNECT);
                sendAll(client, answers.substr(2));
            }
        };
    };
    for (const Bytes& answers : {Bytes("HTTP/1.1 200 OK\r\nA: b\r\n\r\n"), fromHex("0500050000017f0000010438")}) {
        const bool isHttp = answers[0] == 'H';
        for (std::size_t length = 0; length < answers.size(); ++length) {
            EXPECT_THAT(shakeHands(isHttp, closing(isHttp ? HTTP : GREETING, answers.substr(0, length))),
                        StartsWith("89013 Socket closed by peer {"));
        }
    }
}

TEST_F(ProxyTest, TheTimeLimitCoversTheWholeHandshake) {
    const Peer::Script silent = [](Socket& client) { client.awaitClose(30s); };
    const Peer::Script drips = [](Socket& client) { sendInPieces(client, "HTTP/1.1 200 " + Bytes(9999, 'x'), 1, 5ms); };
    const Peer::Script floods = [](Socket& client) {
        while (client.send("HTTP/1.1 100 Continue\r\n\r\n") == Transfer::Done) {
        }
    };
    // On a busy machine the time may be over before the request is sent.
    const auto timesOut = ContainsRegex("^8901. Socket .... timeout ..... took longer than 100 ms");
    EXPECT_THAT(shakeHands(false, silent, 100), timesOut);
    for (const Peer::Script& script : {silent, drips, floods}) {
        EXPECT_THAT(shakeHands(true, script, 100), timesOut);
    }
}

TEST_F(ProxyTest, BadOptionsAreRefusedBeforeThereIsASocket) {
    runtime.hooks.setOption = [](int, int) { ADD_FAILURE() << "a socket was made"; };
    const std::string invalid = "89005 Invalid remote address";
    const std::pair<std::string, std::string> cases[] = {
        {"db:1/proxy_host=127.0.0.1&proxy_port=70000", invalid},
        {"db:1/proxy_host=127.0.0.1&proxy_port=0", invalid},
        {"db:1/proxy_host=127.0.0.1&proxy_port=-1&webSocketUrl=/", invalid},
        {"a\r\nb:1/proxy_host=127.0.0.1&proxyHttp=1", invalid},
        {"a\r\nb:1/webSocketUrl=/", invalid},
        {"127.0.0.1:1/webSocketUrl=/a\r\nb", "89200 WebSocket error: Invalid character in the URL path"},
    };
    for (const auto& [text, error] : cases) {
        const Corvane::ConnectionURI uri(("znvq:remote://" + text).c_str(), allocator);
        Corvane::SocketCommunication link(uri, runtime, allocator, nullptr, nullptr, nullptr);
        EXPECT_EQ(errorOf([&] { link.open(1000, nullptr); }), error) << text;
    }
}

}  // namespace
}  // namespace Network
