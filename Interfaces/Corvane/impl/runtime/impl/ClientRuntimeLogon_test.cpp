// The logon from end to end: factory, socket, exchange and SCRAM against the test server.

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "Authentication/Client/Manager/StatefulMethod.hpp"
#include "Interfaces/Corvane/impl/connection/packets/RoundTripObserver.hpp"
#include "Interfaces/Corvane/impl/runtime/BuildInfo.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/ClientRuntime.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "Interfaces/Corvane/impl/transport/AuthenticateData.hpp"
#include "Interfaces/Corvane/impl/transport/ClientCommunication.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/ErrorPart.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_resources.hpp"
#include "testing/skip.hpp"
#include "testing/wipe_checking_allocator.hpp"
#include "testserver/fixture.hpp"

namespace {

using namespace std::chrono_literals;
using namespace testserver;
namespace Protocol = Communication::Protocol;
using Authentication::MethodType;
using Authentication::Client::EvalStatus;
using Clock = std::chrono::steady_clock;
using Encoding = Corvane_StringEncodingType::Encoding;
using Protocol::RedirectionTypeEnum;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;

constexpr auto INFO = MessageType::InfoExchange;
constexpr auto AUTHENTICATE = MessageType::Authenticate;
constexpr auto CONNECT = MessageType::Connect;
constexpr auto SESSION_REATTACH = static_cast<PartKind>(81);

constexpr char PASSWORD[] = "Secret1";
constexpr char COOKIE[] = "0123456789abcdefghijklmnopqrstuv";
constexpr std::int64_t SESSION_ID = 0x1122334455;

/// DEMO gets PBKDF2. QUICK gets plain SCRAM, which costs no time: tests use him unless the method matters.
Settings twoUsers() {
    Settings settings = withDemoUser();
    settings.users.push_back({"QUICK", PASSWORD, {kScramSha256}});
    settings.fixed = {{}, {}, COOKIE, SESSION_ID, 1001};
    settings.givesCookies = true;
    return settings;
}

Settings anyOptions() {
    Settings settings = twoUsers();
    settings.expectsPlainConnectOptions = false;
    return settings;
}

/// Takes all its memory from an allocator that fails the test over a leak.
class CountingRuntime : public Corvane::ClientRuntime {
public:
    zemtc::allocator& global_allocator() override { return memory; }

    testing::FailingAllocator memory;
};

class WipeCheckingRuntime : public Corvane::ClientRuntime {
public:
    zemtc::allocator& global_allocator() override { return memory; }

    testing::WipeCheckingAllocator memory;
};

class RecordingTracer : public Corvane::Tracer, public Corvane::TracerSource {
public:
    RecordingTracer() : Tracer(zemtc::allocator::global_allocator()) {}
    ~RecordingTracer() override { getTraceStreamer().cleanupCurrentThread(); }

    void traceEverything() { getTraceStreamer().setFlags(0xFFFFFFF0); }
    void write(const char* piece, std::size_t length) override { text.append(piece, length); }
    InterfacesCommon::TraceStreamer* getCurrentTraceStreamer() const override { return m_streamer; }

    std::string text;

private:
    InterfacesCommon::TraceStreamer* m_streamer = &getTraceStreamer();
};

/// Does what a physical connection does around `authenticate`.
class Client {
public:
    Client(Corvane::Runtime& runtime, const Server& server, const char* user = "QUICK",
           const std::string& arguments = "")
        : m_runtime(runtime),
          m_allocator(runtime.global_allocator()),
          m_uri("znvq:remote://" + server.address() + "/" + arguments),
          userName(user, Encoding::UTF8, m_allocator),
          password(PASSWORD, Encoding::UTF8, m_allocator, true),
          data(m_allocator) {
        data.communication = &communication;
        data.userName = &userName;
        data.password = &password;
        data.requestPacket = &packet;
        data.tracer = &tracer;
        data.timeout = 30'000;
    }

    /// A failure of `open` lands in the record's error too.
    bool open() {
        try {
            const Corvane::ConnectionURI uri(m_uri.c_str(), m_allocator);
            communication = {
                m_runtime.getFactory().createSocketCommunication(uri, m_runtime, m_allocator, &tracer, nullptr, {}),
                m_allocator};
            communication->open(data.timeout, nullptr);
            m_buffer = zemtc::make_buffer(m_allocator, bufferSize);
        } catch (const zemtc::exception& failure) {
            Corvane::ClientRuntime::setRuntimeError(data.error, failure);
            return false;
        }
        packet.setRawPacket(reinterpret_cast<Protocol::RawPacket*>(m_buffer.get()));
        packet.reset(bufferSize);
        return true;
    }

    bool logOn() { return open() && m_runtime.authenticate(data); }

    /// "session", "redirect", "reattached", the server's first error, or the client's error. No outcome may show a
    /// secret or leave a false size in the request's header.
    std::string outcome() {
        const bool succeeded = logOn();
        if (packet.isValid()) {
            EXPECT_EQ(packet.getVarpartSize(), bufferSize - 32);
        }
        for (const std::string& text : {std::string(data.error.text), tracer.text}) {
            EXPECT_THAT(text, Not(testing::AnyOf(HasSubstr(PASSWORD), HasSubstr(std::string(COOKIE, 8)))));
        }
        if (!succeeded) {
            EXPECT_FALSE(data.replyPacket.isValid());
            return std::to_string(data.error.code) + " " + data.error.text;
        }
        if (data.errorReply) {
            const Protocol::ErrorPart errors(replyPart(Protocol::PartKindEnum::ERROR));
            return "server: " + std::to_string((*errors.begin()).code) + " " + std::string((*errors.begin()).text);
        }
        return data.redirectRequired ? "redirect" : data.reattached ? "reattached" : "session";
    }

    Protocol::Part replyPart(Protocol::PartKindEnum kind) const {
        return data.replyPacket.GetFirstSegment().FindPart(kind);
    }

    /// -1 when the reply doesn't tell.
    std::int32_t connectionId() const {
        std::int32_t id = -1;
        Protocol::ConnectOptionsPart(replyPart(Protocol::PartKindEnum::CONNECTOPTIONS)).getConnectionID(id);
        return id;
    }

private:
    Corvane::Runtime& m_runtime;
    zemtc::allocator& m_allocator;
    std::string m_uri;
    zemtc::auto_ptr<char> m_buffer;

public:
    std::uint32_t bufferSize = 1024;
    RecordingTracer tracer;
    Corvane::Runtime::CommunicationPtr communication;
    Protocol::RequestPacket packet;
    Corvane::EncodedString userName;
    Corvane::EncodedString password;
    Corvane::Runtime::AuthenticateData data;
};

class Logon : public testing::Test {
protected:
    CountingRuntime runtime;
};

Option optionOf(const Request& request, PartKind kind, std::uint8_t id) {
    const Options options = request.options(kind);
    const Option* const option = findOption(options, id);
    return option != nullptr ? *option : Option::string(0, "absent");
}

Option connectOption(const Request& request, std::uint8_t id) {
    return optionOf(request, PartKind::ConnectOptions, id);
}

// ---- A server that behaves

TEST_F(Logon, OpensASessionWithEitherMethod) {
    for (const auto& [user, method] : {std::pair{"DEMO", MethodType::PBKDF2}, {"QUICK", MethodType::Password}}) {
        CheckedServer server(twoUsers());
        Client client(runtime, server, user);

        ASSERT_EQ(client.outcome(), "session");

        EXPECT_EQ(client.data.methodType, method);
        EXPECT_EQ(client.data.status, EvalStatus::Complete);
        EXPECT_EQ(client.data.sessionID, SESSION_ID);
        EXPECT_EQ(client.connectionId(), 1001);
        EXPECT_EQ(std::string(client.data.sessionCookie.bytes, 32), COOKIE);
        EXPECT_TRUE(client.data.sessionCookie.isPresent);
        EXPECT_GE(client.data.totalWaitTime, client.data.sendTime + client.data.receiveTime);
        EXPECT_EQ(server.journal().connections().at(0).session.value().user, user);
    }
}

TEST_F(Logon, HandsOnTheRefusalOfAWrongPasswordOrUser) {
    CheckedServer server(twoUsers());
    for (const char* user : {"DEMO", "QUICK", "NOBODY"}) {
        Client client(runtime, server, user);
        client.password.set("Secret12", 8, Encoding::Ascii);
        client.tracer.traceEverything();

        EXPECT_EQ(client.outcome(), "server: 10 authentication failed") << user;
        EXPECT_EQ(client.data.sessionID, 0U);
        EXPECT_FALSE(client.data.sessionCookie.isPresent);
    }
}

TEST_F(Logon, SendsNameAndPasswordAsCesu8) {
    Settings settings;
    settings.users.push_back({"J\xC3\x9CRG", "pw\xED\xA0\xBD\xED\xB8\x80", {kScramSha256}});
    CheckedServer server(settings);
    Client client(runtime, server);
    client.userName.set("J\0\xDC\0R\0G\0", 8, Encoding::UCS2Swapped);
    client.password.set("pw\xF0\x9F\x98\x80", 6, Encoding::UTF8);

    EXPECT_EQ(client.outcome(), "session");
}

TEST_F(Logon, TellsTheServerWhoTheClientIs) {
    Settings settings = twoUsers();
    settings.expectsWorkloadReplay = true;
    CheckedServer server(settings);
    Client client(runtime, server);
    client.data.clientType = Corvane::ClientType::NodeJs;
    client.data.applicationName.assign("shop");
    client.data.applicationUser.assign("alice");
    client.data.workloadReplayText.assign("captured");
    client.data.endPointList.assign("a:1,b:2");
    client.data.endPointHost.assign("a");
    client.data.endPointPort = 40001;

    ASSERT_EQ(client.outcome(), "session");

    const ConnectionRecord seen = server.journal().connections().at(0);
    const Request& first = seen.requests.at(0);
    EXPECT_EQ(optionOf(first, PartKind::ClientContext, 1).text, Corvane::BuildInfo::SIMPLE_VERSION);
    EXPECT_EQ(optionOf(first, PartKind::ClientContext, 2).text, "Node.js");
    EXPECT_EQ(optionOf(first, PartKind::ClientContext, 3).text, "shop");
    EXPECT_THAT(first.find(PartKind::WorkloadReplayContext)->data, testing::EndsWith("captured"));
    const Request& second = seen.requests.at(1);
    EXPECT_EQ(connectOption(second, 32).text, "alice");
    EXPECT_EQ(connectOption(second, 55).text, "127.0.0.1");
    EXPECT_EQ(connectOption(second, 63).number, seen.clientPort);
    EXPECT_EQ(connectOption(second, 62).text, "a:1,b:2");
    EXPECT_EQ(connectOption(second, 60).text, "a");
    EXPECT_EQ(connectOption(second, 61).number, 40001);
    EXPECT_THAT(second.find(PartKind::ClientId)->data, testing::StartsWith(std::to_string(::getpid()) + "@"));
}

TEST_F(Logon, LeavesOutTextsThatAreTooLongForAnOption) {
    Server server(twoUsers());  // which misses them, and complains
    Client client(runtime, server);
    client.bufferSize = 200'000;
    client.data.applicationName.assign(40'000, 'n');
    client.data.applicationUser.assign(40'000, 'u');

    ASSERT_EQ(client.outcome(), "session");

    const std::vector<Request> requests = server.journal().awaitRequests(2);
    EXPECT_THAT(idsOf(requests[0].options(PartKind::ClientContext)), ElementsAre(1, 2));
    EXPECT_EQ(connectOption(requests[1], 32).text, "absent");
    EXPECT_EQ(connectOption(requests[1], 55).text, "127.0.0.1");
}

TEST_F(Logon, DescribesASecondarySessionAndKeepsQuietWhenAsked) {
    CheckedServer server(anyOptions());
    Client client(runtime, server, "QUICK",
                  "is_secondary_connection=1&primaryConnId=7&primaryLocHost=p&primaryLocPort=30015&anchorConnId=8&"
                  "connectDiagnosticInfo=false");

    ASSERT_EQ(client.outcome(), "session");

    const Request request = server.journal().awaitRequests(2).at(1);
    Bytes expected;
    for (const Option& option : {Option::integer(1, 7), Option::string(2, "p"), Option::integer(3, 30015),
                                 Option::integer(4, 8), Option::string(5, ""), Option::integer(6, 0)}) {
        expected += encodeOption(option);
    }
    EXPECT_EQ(toHex(request.find(PartKind::SessionContext)->data), toHex(expected));
    EXPECT_EQ(connectOption(request, 63).text, "absent");
    EXPECT_EQ(connectOption(request, 32).text, runtime.getOsUsername().c_str());
}

TEST_F(Logon, TakesOnlyACookieOfTheRightSizeThatIsWanted) {
    Authentication::Client::Configuration withoutCookies(runtime.memory);
    withoutCookies.setAuthenticationMethods("password");
    for (const std::size_t size : {31, 32, 33}) {
        Settings settings = twoUsers();
        settings.fixed.cookie = Bytes(size, 'c');
        CheckedServer server(settings);
        Client client(runtime, server);
        client.data.configuration = size == 32 ? &withoutCookies : nullptr;

        EXPECT_EQ(client.outcome(), "session");
        EXPECT_FALSE(client.data.sessionCookie.isPresent) << size;
    }
}

TEST_F(Logon, TracesItsStepsWithoutSecrets) {
    CheckedServer server(anyOptions());
    Client client(runtime, server, "DEMO", "sslKeyStore=store&sslKeyStorePassword=Secret1");
    client.tracer.traceEverything();

    Corvane::g_isAnyTracingEnabled = true;
    EXPECT_EQ(client.outcome(), "session");
    Corvane::g_isAnyTracingEnabled = false;

    std::size_t position = 0;
    for (const char* line :
         {"[AUTH] INITIAL TIMEOUT: 30000\n", ">ClientRuntime::authenticateAuthRequest",
          "[AUTH] SET LOGON NAME TO DEMO\n", "[AUTH] SETTING PASSWORD WITH A VALUE\n",
          "[AUTH] SETTING X.509 KEYSTORE INFORMATION\n", "[AUTH] UPDATED EVAL STATUS: Continue\n",
          "PROTOCOL CONNECT OPTIONS SENT BY CLIENT:\n", "<=true ClientRuntime::authenticateConnectReply"}) {
        position = client.tracer.text.find(line, position);
        ASSERT_NE(position, std::string::npos) << line << " is missing in\n" << client.tracer.text;
    }
}

// ---- Redirects and reattaches

TEST_F(Logon, FollowsARedirectAndSaysSoThere) {
    CheckedServer first(twoUsers());
    CheckedServer second(twoUsers());
    first.once(AUTHENTICATE, redirectsTo(second.host(), second.port()));
    Client sent(runtime, first);

    ASSERT_EQ(sent.outcome(), "redirect");
    EXPECT_EQ(sent.data.status, EvalStatus::Initial);
    EXPECT_TRUE(sent.replyPart(Protocol::PartKindEnum::DBCONNECTINFO).isValid());
    EXPECT_EQ(first.journal().awaitRequests(1).size(), 1U);

    Client arrived(runtime, second);
    arrived.data.redirectionType = sent.data.redirectionType;
    arrived.data.redirectedHost = sent.data.redirectedHost;
    arrived.data.redirectedPort = sent.data.redirectedPort;
    ASSERT_EQ(arrived.outcome(), "session");

    const std::vector<Request> requests = second.journal().awaitRequests(2);
    EXPECT_EQ(requests[0].find(PartKind::DbConnectInfo), nullptr);
    EXPECT_EQ(connectOption(requests[1], 57).number, 3);
    EXPECT_EQ(connectOption(requests[1], 58).text, "127.0.0.1");
    EXPECT_EQ(connectOption(requests[1], 59).number, second.port());
}

TEST_F(Logon, AsksForARedirectAsTheUriSays) {
    struct Case {
        const char* arguments;
        bool findsReplica;
        const char* outcome;
        std::vector<int> askedOptions;
        RedirectionTypeEnum type;
    };
    const Case cases[] = {
        {"networkGroup=g", false, "redirect", {5}, RedirectionTypeEnum::TENANTWITHAZAWARE},
        {"networkGroup=", false, "redirect", {}, RedirectionTypeEnum::TENANTWITHAZAWARE},
        {"replicationRole=replica", true, "redirect", {6}, RedirectionTypeEnum::SMVRREPLICA},
        {"replicationRole=replica",
         false,
         "-10735 Could not connect to a server with the requested replicationRole: REPLICA",
         {6},
         RedirectionTypeEnum::NONE},
        {"disableCloudRedirect=true", false, "session", {}, RedirectionTypeEnum::DISABLED},
        {"hintRouted=1", false, "session", {}, RedirectionTypeEnum::NONE},
    };
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.arguments);
        CheckedServer server(anyOptions());
        server.once(AUTHENTICATE, redirectsTo("elsewhere", 1, expected.findsReplica));
        Client client(runtime, server, "QUICK", expected.arguments);

        EXPECT_EQ(client.outcome(), expected.outcome);
        EXPECT_EQ(idsOf(server.journal().awaitRequests(1)[0].options(PartKind::DbConnectInfo)), expected.askedOptions);
        EXPECT_EQ(client.data.redirectionType, expected.type);
    }
}

TEST_F(Logon, ReattachesOnlyWhenTheServerSaysSo) {
    const auto withStatus = [](std::int32_t status) {
        return replacesPart(ReplyPart::options(SESSION_REATTACH, {Option::integer(4, status)}));
    };
    const std::pair<Action, const char*> cases[] = {
        {withStatus(0), "reattached"},
        {withStatus(1), "200104 Protocol error"},
        {replacesPart(ReplyPart::options(SESSION_REATTACH, {})), "200104 Protocol error"},
        {omitsPart(SESSION_REATTACH), "200104 Protocol error"},
    };
    for (const auto& [action, outcome] : cases) {
        Server server(twoUsers());  // it knows no such session
        server.once(AUTHENTICATE, action);
        Client client(runtime, server);
        client.data.reattachSessionID = SESSION_ID;
        client.data.reattachToken = "tok";
        client.data.reattachTokenLength = 3;

        EXPECT_EQ(client.outcome(), outcome);

        const std::vector<Request> requests = server.journal().awaitRequests(1);
        ASSERT_EQ(requests.size(), 1U);
        EXPECT_EQ(requests[0].parts.back().kind, SESSION_REATTACH);
        EXPECT_EQ(toHex(requests[0].parts.back().data), "0304554433221100000002210300746f6b");
    }
}

// ---- A server that misbehaves

struct Misbehaviour {
    const char* name;
    std::vector<MessageType> steps;
    Action action;
    std::string outcome;  ///< A regular expression.
    const char* user = "QUICK";
    const char* arguments = "";
};

Action both(Action first, Action second) {
    return [=](Answer& answer, const Request& request) {
        first(answer, request);
        second(answer, request);
    };
}

void expectOutcomes(Corvane::Runtime& runtime, const std::vector<Misbehaviour>& cases) {
    for (const Misbehaviour& expected : cases) {
        for (const MessageType step : expected.steps) {
            SCOPED_TRACE(std::string(expected.name) + " at step " + std::to_string(static_cast<int>(step)));
            CheckedServer server(anyOptions());
            server.once(step, expected.action);
            Client client(runtime, server, expected.user, expected.arguments);
            client.tracer.traceEverything();

            EXPECT_THAT(client.outcome(), MatchesRegex(expected.outcome));
            if (expected.outcome == "session") {
                EXPECT_EQ(client.data.sessionID, SESSION_ID);
                EXPECT_EQ(client.connectionId(), 1001);
            } else {
                EXPECT_FALSE(client.data.sessionCookie.isPresent);
            }
        }
    }
}

const std::vector<MessageType> ROUNDS = {AUTHENTICATE, CONNECT};
const std::vector<MessageType> ALL_STEPS = {INFO, AUTHENTICATE, CONNECT};

/// How an error text describes the connection.
const std::string ENDS = R"( \{127\.0\.0\.1:[0-9]+ -> 127\.0\.0\.1:[0-9]+\})";
const std::string PROTOCOL_ERROR = "200104 Protocol error";
const std::string BAD_LOGON_MESSAGE = "200106 Protocol error, invalid authentication packet";

TEST_F(Logon, NoticesNothingOfHowRepliesTravel) {
    expectOutcomes(
        runtime,
        {
            {"pieces of 1", ALL_STEPS, sendsInPieces(1), "session"},
            {"pieces of 55", ROUNDS, sendsInPieces(55), "session"},
            {"pieces of 56", ROUNDS, sendsInPieces(56), "session"},
            {"pieces of 57", ROUNDS, sendsInPieces(57), "session"},
            {"1 heartbeat", ROUNDS, sendsHeartbeats(1), "session"},
            {"3 heartbeats", ROUNDS, sendsHeartbeats(3), "session"},
            {"compressed", ROUNDS, both(enlarges(500), compresses()), "session"},
            {"compressed, and larger than the buffer", ROUNDS, both(enlarges(100'000), compresses()), "session"},
            {"claims a huge buffer", ROUNDS, withField<std::uint32_t>(at::varpartSize, 0x7FFFFFF0), "session"},
            {"claims no buffer", ROUNDS, withField<std::uint32_t>(at::varpartSize, 0), "session"},
        });
}

TEST_F(Logon, ReadsEachReplyWithTheTrueSizeOfItsBuffer) {
    CheckedServer server(twoUsers());
    server.once(AUTHENTICATE, enlarges(100'000));
    server.once(CONNECT, enlarges(50'000));
    Client client(runtime, server);

    ASSERT_EQ(client.outcome(), "session");

    EXPECT_EQ(client.connectionId(), 1001);
    EXPECT_NE(client.data.replyPacket.getRawPacket(), client.packet.getRawPacket());
    EXPECT_GT(client.data.bufferSize, 100'000U);
}

TEST_F(Logon, TracesAStrangePacketCountAndGoesOn) {
    CheckedServer server(twoUsers());
    server.once(CONNECT, withPacketCount(5));
    Client client(runtime, server);

    EXPECT_EQ(client.outcome(), "session");
    EXPECT_THAT(client.tracer.text, HasSubstr("reply packet count is not the same as the request packet count"));
}

TEST_F(Logon, ReportsAConnectionThatEnds) {
    const std::string closed = "89013 Socket closed by peer" + ENDS;
    // Wine shows a reset as an orderly end to a receiver who waits for it.
    const std::string reset =
        (testing::onWindows ? "89013 Socket closed by peer"
                            : "89006 System call 'recv' failed, rc=104:Connection reset by peer") +
        ENDS;
    // Whether the client meets the end when it sends or when it waits, and then as a close or a reset, is a race.
    const std::string closedOrReset = "(89013 Socket closed by peer|89006 System call '(send|recv)' failed, .*)" + ENDS;
    expectOutcomes(runtime,
                   {
                       {"closes before the reply", ALL_STEPS, closesAfter(0), closed},
                       {"closes in the header", ALL_STEPS, closesAfter(5), closed},
                       {"closes in the body", ROUNDS, closesAfter(60), closed},
                       {"closes in a large body", ROUNDS, both(enlarges(5000), closesAfter(2000)), closed},
                       {"closes after the reply", {INFO, AUTHENTICATE}, closesAfter(kWholeAnswer), closedOrReset},
                       {"resets", ALL_STEPS, resetsAfter(0), reset},
                   });
}

TEST_F(Logon, FindsASessionDroppedOnceTheServerHasClosedIt) {
    CheckedServer server(twoUsers());
    Client client(runtime, server);
    Corvane::Runtime::Error error;
    ASSERT_EQ(client.outcome(), "session");
    EXPECT_FALSE(runtime.isSessionDropped(client.communication, error));

    server.stop();
    for (const auto end = Clock::now() + 10s; !runtime.isSessionDropped(client.communication, error);) {
        ASSERT_LT(Clock::now(), end);
    }

    EXPECT_EQ(error.code, 89013);
    EXPECT_THAT(error.text, MatchesRegex("Socket closed by peer" + ENDS));
}

TEST_F(Logon, ReportsAnHttpServerHoweverItsAnswerIsCut) {
    const std::string received = R"(Invalid connect reply \(received HTTP response)";
    std::vector<Misbehaviour> cases = {
        {"broken HTTP",
         {INFO},
         answersWithBrokenHttp(),
         "200122 " + received + R"( with exception, not Orvik Quenda\): .+)"},
    };
    for (std::size_t cut = 1; cut <= 66; ++cut) {
        cases.push_back({"HTTP",
                         {INFO},
                         both(answersWithHttp(), splitsAt(cut)),
                         "200121 " + received + R"(, not Orvik Quenda\): HTTP 400 : Bad Request)"});
    }
    expectOutcomes(runtime, cases);
}

TEST_F(Logon, RefusesDamagedPackets) {
    const std::string foreign = R"(200110 Invalid connect reply \(server may not be Orvik Quenda\))";
    const std::string notUnpacked = "200111 Internal error: packet decompression failed";
    const std::size_t partLength = at::firstPart + inPart::bufferLength;
    expectOutcomes(
        runtime,
        {
            {"first session id", {AUTHENTICATE}, withSessionId(1), foreign},
            {"first packet count", {AUTHENTICATE}, withPacketCount(1), foreign},
            {"block cut off", ROUNDS, both(enlarges(5000), compressesAndCutsOff()), notUnpacked},
            {"block gives less", ROUNDS, both(enlarges(5000), compressesWithFalseLength(8)), notUnpacked},
            {"block gives more", ROUNDS, both(enlarges(5000), compressesWithFalseLength(-8)), notUnpacked},
            {"block without gain", ROUNDS, compressesWithoutGain(), notUnpacked},
            {"varpart of 23", ROUNDS, withField<std::uint32_t>(at::varpartLength, 23),
             "200113 Internal error: invalid reply packet"},
            {"above the limit", ROUNDS, withField<std::uint32_t>(at::varpartLength, 65505),
             R"(200108 Server reply packet of 65537 bytes is too large \(more than packetSizeLimit of 65536\))",
             "QUICK", "packetSize=65536&packetSizeLimit=65536"},
            {"no segment", ROUNDS, withField<std::int16_t>(at::segmentCount, 0), PROTOCOL_ERROR},
            {"too many segments", ROUNDS, withField<std::int16_t>(at::segmentCount, 2), PROTOCOL_ERROR},
            {"long segment", ROUNDS, withField<std::int32_t>(at::segmentLength, 4096), PROTOCOL_ERROR},
            {"empty segment", ROUNDS, withField<std::int32_t>(at::segmentLength, 0), PROTOCOL_ERROR},
            {"negative segment", ROUNDS, withField<std::int32_t>(at::segmentLength, -8), PROTOCOL_ERROR},
            {"no parts", ROUNDS, withField<std::int16_t>(at::partCount, 0), PROTOCOL_ERROR},
            {"too many parts", ROUNDS, withField<std::int16_t>(at::partCount, 3), PROTOCOL_ERROR},
            {"negative parts", ROUNDS, withField<std::int16_t>(at::partCount, -1), PROTOCOL_ERROR},
            {"long part", ROUNDS, withField<std::int32_t>(partLength, 4096), PROTOCOL_ERROR},
            {"negative part", ROUNDS, withField<std::int32_t>(partLength, -16), PROTOCOL_ERROR},
        });
}

TEST_F(Logon, RefusesRepliesThatAreNoAnswer) {
    const auto replacesMessage = [](const ReplyPart& part) {
        return both(omitsPart(PartKind::Authentication), addsPart(part));
    };
    expectOutcomes(
        runtime, {
                     {"no logon message", ROUNDS, omitsPart(PartKind::Authentication), PROTOCOL_ERROR},
                     {"an empty one", ROUNDS, replacesMessage({PartKind::Authentication, 1, ""}), BAD_LOGON_MESSAGE},
                     {"a malformed one", ROUNDS, replacesMessage({PartKind::Authentication, 1, "\x02"}),
                      "-1 Could not parse input parameters", "DEMO"},
                     {"a method not offered", ROUNDS, namesMethod("JWT"), BAD_LOGON_MESSAGE, "DEMO"},
                     {"an ERROR part without entries", ROUNDS, replacesMessage(ReplyPart::errors({})), PROTOCOL_ERROR},
                     {"an unasked redirect", ROUNDS, redirectsUnasked("elsewhere", 1), PROTOCOL_ERROR, "QUICK",
                      "disableCloudRedirect=true"},
                     {"an error", ROUNDS, failsWith({414, "change your password"}), "server: 414 change your password"},
                     {"a mere warning", ROUNDS, onlyWarns(), "server: 1 general warning"},
                     {"a mere warning for a proof", ROUNDS, onlyWarns(), "server: 1 general warning", "DEMO"},
                 });
}

TEST_F(Logon, RefusesWeakOrAbsurdKeyDerivation) {
    const std::vector<MessageType> first = {AUTHENTICATE};
    expectOutcomes(
        runtime,
        {
            {"salt of 15", first, withSaltSize(15), "-1 PBKDF2: Salt length is too small", "DEMO"},
            {"count of 3 bytes", first, withIterationCountSize(3),
             "-1 PBKDF2: Unexpected binary size for the number of iterations", "DEMO"},
            {"too few", first, withIterationCount(14999), "-1 PBKDF2: Number of iterations is too small", "DEMO"},
            {"too many", first, withIterationCount(4294967295), "-1 PBKDF2: Number of iterations is too large", "DEMO"},
            {"salt of 17, which raises", first, withSaltSize(17), "1000013 SaltLength must be 16 but is 17", "DEMO"},
        });
}

/// A challenge of the method in which the server proves nothing.
Action startsOverWithoutProof() {
    return both(namesMethod(kScramSha256), editsLogonData([](Parameters& data) {
                    data = {Bytes(16, 's'), Bytes(32, 'c')};
                }));
}

TEST_F(Logon, RefusesAServerThatDoesNotProveItself) {
    const Action warns = addsPart(ReplyPart::errors({{1, "general warning", ErrorLevel::Warning}}));
    const std::vector<MessageType> last = {CONNECT};
    expectOutcomes(runtime,
                   {
                       {"wrong proof", last, falsifiesServerProof(), "-1 PBKDF2: Client nonce does not match", "DEMO"},
                       {"empty proof", last, editsLogonData([](Parameters& data) { data = {""}; }),
                        "-1 PBKDF2: Client nonce does not match", "DEMO"},
                       {"a method without proof", last, startsOverWithoutProof(), BAD_LOGON_MESSAGE, "DEMO"},
                       {"wrong proof behind a warning", last, both(falsifiesServerProof(), warns),
                        "server: 1 general warning", "DEMO"},
                       {"right proof and a warning", last, warns, "session", "DEMO"},
                       {"a method that never had a proof", last, namesMethod("JWT"), "session"},
                   });
}

TEST_F(Logon, LeavesAnImpostorNoWayAroundTheProofWhenOnlyThatMethodIsAllowed) {
    Authentication::Client::Configuration onlyWithProof(runtime.memory);
    onlyWithProof.setAuthenticationMethods("pbkdf2");
    const ReplyPart reattached = ReplyPart::options(SESSION_REATTACH, {Option::integer(4, 0)});
    const std::tuple<Action, Action, std::string> cases[] = {
        {startsOverWithoutProof(), falsifiesServerProof(), BAD_LOGON_MESSAGE},
        {enlarges(0), startsOverWithoutProof(), BAD_LOGON_MESSAGE},
        {addsPart(reattached), falsifiesServerProof(), "-1 PBKDF2: Client nonce does not match"},
    };
    for (const auto& [first, last, outcome] : cases) {
        CheckedServer server(twoUsers());
        server.once(AUTHENTICATE, first);
        server.once(CONNECT, last);
        Client client(runtime, server, "DEMO");
        client.data.configuration = &onlyWithProof;

        EXPECT_EQ(client.outcome(), outcome);
        EXPECT_FALSE(client.data.sessionCookie.isPresent);
    }
}

// ---- Time

TEST_F(Logon, GivesUpOnASilentServerAtTheLimit) {
    constexpr auto limit = 150ms;
    const std::pair<MessageType, std::size_t> cases[] = {{INFO, 0},          {INFO, 5},    {AUTHENTICATE, 0},
                                                         {AUTHENTICATE, 60}, {CONNECT, 0}, {CONNECT, 60}};
    for (const auto& [step, bytesSent] : cases) {
        CheckedServer server(twoUsers());
        server.once(step, fallsSilentAfter(bytesSent));
        Client client(runtime, server);
        client.data.timeout = limit.count();
        const Clock::time_point start = Clock::now();

        EXPECT_THAT(
            client.outcome(),
            MatchesRegex(R"(200109 Connect timeout|89012 Socket recv timeout \(recv took longer than [0-9]+ ms; )"
                         R"(timeout configured by communicationTimeout or heartbeat\))" +
                         ENDS));

        EXPECT_GE(Clock::now() - start, limit - 10ms);
    }
}

TEST_F(Logon, GivesUpOnAServerThatAcceptsNobody) {
    Settings settings = twoUsers();
    settings.acceptsConnections = false;
    CheckedServer server(settings);
    Client client(runtime, server);
    client.data.timeout = 100;

    EXPECT_THAT(client.outcome(), MatchesRegex(R"(89009 Socket connect timeout \(1000 ms\))"));
}

/// Notes the time-outs that the transport gets, and what the passport is told.
class WatchingRuntime : public CountingRuntime, public Corvane::RoundTripObserver {
public:
    bool request(const CommunicationPtr& communication, void* data, std::size_t length, std::uint32_t timeout,
                 std::int64_t& sendTime, bool compress, Error& error) override {
        timeouts.push_back(timeout);
        return ClientRuntime::request(communication, data, length, timeout, sendTime, compress, error);
    }
    bool receive(const CommunicationPtr& communication, void** buffer, std::size_t& size, zemtc::allocator& allocator,
                 std::uint32_t timeout, std::int64_t& receiveTime, Error& error) override {
        timeouts.push_back(timeout);
        return ClientRuntime::receive(communication, buffer, size, allocator, timeout, receiveTime, error);
    }
    void handleDepart(Protocol::MessageTypeEnum type) override { passport += std::to_string(static_cast<int>(type)); }
    void handleReturn() override { passport += ";"; }

    std::vector<std::uint32_t> timeouts;
    std::string passport;
};

TEST(LogonTime, NoLimitStaysNoneAndAUsedUpOneSendsNothing) {
    struct Case {
        std::uint32_t timeout;
        std::int32_t error;
        const char* passport;
        testing::Matcher<std::uint32_t> timeouts;
        testing::Matcher<std::uint32_t> remaining;
    };
    const auto withinLimit = testing::AllOf(testing::Gt(0U), testing::Le(60'000U));
    const Case cases[] = {
        {support::NO_TIMEOUT, 0, "65;66;", support::NO_TIMEOUT, 0U},
        {60'000, 0, "65;66;", withinLimit, withinLimit},
        {0, 200109, "", Not(testing::_), 0U},
    };
    CheckedServer server(twoUsers());
    for (const Case& expected : cases) {
        WatchingRuntime runtime;
        Client client(runtime, server);
        ASSERT_TRUE(client.open());
        client.communication->setPassportHandler(&runtime);
        client.data.timeout = expected.timeout;

        EXPECT_EQ(runtime.authenticate(client.data), expected.error == 0);

        EXPECT_EQ(client.data.error.code, expected.error);
        EXPECT_EQ(runtime.passport, expected.passport);
        EXPECT_THAT(runtime.timeouts, Each(expected.timeouts));
        EXPECT_THAT(client.data.remainingTimeout, expected.remaining);
    }
}

/// Shows its token, and again with the server's answer, before it connects.
struct TwoRoundMethod : Authentication::Client::StatefulMethod {
    explicit TwoRoundMethod(zemtc::allocator& allocator) : StatefulMethod(allocator, MethodType::JWT, kJwt, kJwt) {}

    bool step(const Authentication::CodecParameters& reply, EvalStatus& status) override {
        const bool goesOn = ++steps <= 2;
        if (steps == 3) {
            setLogonName(reply[1].get(), reply[1].size_used());
        }
        return encodeRequest(Crypto::ReferenceBuffer(goesOn ? "ey.token" : ""), "", status) &&
               advance(State::Completed, goesOn ? EvalStatus::Continue : EvalStatus::Final, status);
    }

    int steps = 0;
};

TEST_F(Logon, RunsASecondRoundForAMethodThatAsksForIt) {
    Settings settings = twoUsers();
    settings.users.push_back({"ANN", "", {kJwt}, "ey.token"});
    CheckedServer server(settings);
    Client client(runtime, server, "");
    auto& data = client.data;
    zemtc::allocator& allocator = runtime.global_allocator();
    data.initiator.initializeWithMethod(
        zemtc::make_shared<Authentication::Client::Method, TwoRoundMethod>(allocator, allocator));
    ASSERT_TRUE(data.initiator.evaluate(nullptr, 0, data.evaluationOutput, data.evaluationOutputLength, data.status));
    data.clientId.assign((std::to_string(::getpid()) + "@host").c_str());

    EXPECT_EQ(client.outcome(), "session");
    EXPECT_EQ(server.journal().requests(AUTHENTICATE).size(), 2U);
    EXPECT_EQ(server.journal().sessions().at(0).user, "ANN");
}

// ---- What the client lacks

TEST_F(Logon, SendsNothingWithoutWhatItNeeds) {
    const auto withStatus = [](EvalStatus status) { return [=](Client& client) { client.data.status = status; }; };
    const std::pair<std::function<void(Client&)>, const char*> cases[] = {
        {[](Client& client) { client.data.communication = nullptr; }, "200102 Session not connected"},
        {[](Client& client) { client.password.clear(); }, "200117 .*X.509: No key store or PEM provided.*"},
        {[](Client& client) { client.data.reattachSessionID = 1; }, "200104 Protocol error"},
        {withStatus(EvalStatus::VerifierRequest), "200107 Missing logon credential"},
        {withStatus(EvalStatus::Final), "200106 .*"},
        {withStatus(EvalStatus::Complete), "200106 .*"},
        {withStatus(EvalStatus::Error), "200117 Failed to initiate any authentication method.*"},
        {[](Client& client) { client.bufferSize = 48; }, "200112 Internal error: invalid request packet"},
        {[](Client& client) {
             client.data.sessionCookieLength = 32;
             client.userName.clear();
             client.password.clear();
         },
         "200117 .*"},
    };
    for (const auto& [prepare, outcome] : cases) {
        CheckedServer server(twoUsers());
        Client client(runtime, server);
        prepare(client);

        EXPECT_THAT(client.outcome(), MatchesRegex(outcome));
        EXPECT_EQ(client.data.sessionCookieLength, 0U);

        client.communication.reset();
        EXPECT_THAT(server.journal().awaitEnd(1).requests, ElementsAre());
    }
}

TEST_F(Logon, LeavesThePasswordNowhereInMemory) {
    CheckedServer server(twoUsers());
    WipeCheckingRuntime watched;
    EXPECT_TRUE(Client(watched, server).logOn());
    EXPECT_FALSE(watched.memory.holds(PASSWORD));
}

TEST_F(Logon, OffersNothingButTheCookieWhenItHasOne) {
    CheckedServer server(twoUsers());
    Client client(runtime, server);
    client.data.sessionCookieLength = 32;

    EXPECT_EQ(client.outcome(), "server: 10 authentication failed");  // it has given no such cookie
    EXPECT_TRUE(server.journal().hasReceived("SessionCookie"));
    EXPECT_FALSE(server.journal().hasReceived("SCRAM"));
}

TEST_F(Logon, NeverSendsAPartThatDidNotFit) {
    CheckedServer server(anyOptions());
    std::string outcome;
    for (std::uint32_t size = 56; outcome != "session"; size += 7) {
        Client client(runtime, server, "QUICK", "networkGroup=group&replicationRole=REPLICA");
        client.bufferSize = size;

        outcome = client.outcome();

        ASSERT_THAT(outcome, testing::AnyOf("200120 Internal error: request packet exhausted", "session")) << size;
    }
}

TEST_F(Logon, FailsCleanlyWhereverMemoryRunsOut) {
    CheckedServer server(anyOptions());  // the local address is left out when there is no memory to write it
    server.always(When::anyRequest(), enlarges(2000));
    for (unsigned int failing = 1;; ++failing) {
        SCOPED_TRACE(failing);
        Client client(runtime, server);
        ASSERT_TRUE(client.open());

        runtime.memory.failFrom(failing);
        const bool succeeded = runtime.authenticate(client.data);
        const bool ranOut = runtime.memory.hasMalfunctioned();
        runtime.memory.stopFailing();

        if (succeeded) {
            EXPECT_EQ(client.connectionId(), 1001);
        } else {
            ASSERT_TRUE(ranOut) << client.data.error.text;
            EXPECT_EQ(client.data.error.code, zemt__ERR_ZEMT_NOMEMORY().value()) << client.data.error.text;
        }
        if (!ranOut) {
            break;
        }
    }
}

// ---- Many at once

/// Every tenth has a wrong password; a few take the slow method. Answers how many ended as they should.
int logOnFromThreads(Corvane::Runtime& runtime, int threadCount, int logonsEach) {
    Settings settings = twoUsers();
    settings.recordsRequests = false;
    CheckedServer server(settings);
    std::atomic<int> asExpected = 0;
    {
        std::vector<std::jthread> threads;
        while (std::ssize(threads) < threadCount) {
            threads.emplace_back([&] {
                for (int number = 0; number < logonsEach; ++number) {
                    Client client(runtime, server, number == 0 ? "DEMO" : "QUICK");
                    const bool isWrong = number % 10 == 9;
                    if (isWrong) {
                        client.password.set("wrong", 5, Encoding::Ascii);
                    }
                    asExpected += client.outcome() == (isWrong ? "server: 10 authentication failed" : "session");
                }
            });
        }
    }
    return asExpected;
}

TEST_F(Logon, ConcurrentLogonsLeaveNothingBehind) {
    logOnFromThreads(runtime, 1, 2);  // what the process sets up once and keeps
    const std::ptrdiff_t descriptors = testing::countDescriptors();
    const std::ptrdiff_t threads = testing::countThreads();

    EXPECT_EQ(logOnFromThreads(runtime, 8, 125), 1000);

    EXPECT_EQ(runtime.memory.liveBlocks(), 0U);
    EXPECT_EQ(testing::countDescriptors(), descriptors);
    // A thread that has been joined stays listed for a moment.
    for (const auto end = Clock::now() + 10s; testing::countThreads() > threads;) {
        ASSERT_LT(Clock::now(), end) << "a thread is left";
    }
}

}  // namespace
