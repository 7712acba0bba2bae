#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>
#include <lz4.h>

#include <csignal>

#include "testing/environment.hpp"
#include "testing/skip.hpp"
#include "testserver/program.hpp"
#include "testserver/test_client.hpp"

#ifndef _WIN32
#include <netinet/in.h>
#include <sys/wait.h>
#include <unistd.h>
#endif

namespace testserver {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

const Bytes kChallenge = fromHex(
    "000000000000000000000000780000007800000001000000000000000000000078000000000000000100010002000000"
    "000000000000000021000100000000004e0000004e000000020011534352414d50424b44463253484132353639030010"
    "101112131415161718191a1b1c1d1e1f20404142434445464748494a4b4c4d4e4f505152535455565758595a5b5c5d5e"
    "5f0400003a980000");
const Bytes kConnected = fromHex(
    "554433221100000000000000a8000000a8000000010000000000000000000000a8000000000000000200010002000e00"
    "000000000000000021000100000000003800000038000000020011534352414d50424b44463253484132353623010020"
    "855131d23abdcbd9ff471251b07ab06e4b84e26d6e020daa7d0aa8418c6b0c2d2a000600000000003500000035000000"
    "0103e9030000021c010c030100000017030a00000010030a0000002c1d1600332e30302e3030302e30302e3030303030"
    "3030303030000000");
const Bytes kRefused = fromHex(
    "000000000000000000000000500000005000000001000000000000000000000050000000000000000100010005000000"
    "0000000000000000060001000000000028000000280000000a000000000000001500000001485930303061757468656e"
    "7469636174696f6e206661696c656400");
const Bytes kRedirect = fromHex(
    "000000000000000000000000400000004000000001000000000000000000000040000000000000000100010002000000"
    "000000000000000043000200000000001300000013000000021d09003132372e302e302e310303393000000000000000");
const Bytes kHeartbeat = fromHex(
    "000000000000000000000000180000001800000001000000000000000000000018000000000000000000010002001100"
    "0000000000000000");
const Bytes kSha256Proof = fromHex("584255ad5e91e653226bed21d37411a2e0ccaa49caf96e2b57b2b2bebc94d67f");

Settings knownValues() {
    Settings settings = withDemoUser();
    settings.fixed = {counting(0x10, 16), counting(0x40, 32), Bytes(32, 'c'), 0x1122334455, 1001};
    settings.omittedConnectOptions = {4, 24, 28, 30, 31, 39, 53};
    return settings;
}

Parameters logonMessageOf(ByteView reply) {
    const auto length = load<std::uint32_t>(reply, at::firstPart + inPart::bufferLength);
    return decodeParameters(reply.substr(at::firstPart + inPart::data, length)).value();
}

TEST(TestServer, GivesTheKnownAnswersAndRecordsTheLogon) {
    CheckedServer server(knownValues());
    {
        Client client(server.port());
        EXPECT_EQ(toHex(client.exchange(kAuthenticate)), toHex(kChallenge));
        EXPECT_EQ(toHex(client.exchange(connectRequest())), toHex(kConnected));
    }
    const ConnectionRecord record = server.journal().awaitEnd(1);
    EXPECT_EQ(record.ending, Ending::ClosedByClient);
    EXPECT_EQ(record.session.value().method, kScramPbkdf2Sha256);
    ASSERT_EQ(record.requests.size(), 2U);
    EXPECT_EQ(record.requests[0].sent, kAuthenticate);
    EXPECT_EQ(record.requests[0].options(PartKind::ClientContext).at(2).text, "demo");
}

TEST(TestServer, UsesTheChallengeOfTheMethodThatItChoosesAndGivesCookies) {
    for (const bool givesCookies : {false, true}) {
        Settings settings = knownValues();
        settings.users[0].methods = {kScramSha256};
        settings.givesCookies = givesCookies;
        CheckedServer server(settings);
        Client client(server.port());
        EXPECT_THAT(logonMessageOf(client.exchange(kAuthenticate)),
                    ElementsAre(kScramSha256, encodeParameters({counting(0x10, 16), counting(0x40, 32)})));
        EXPECT_THAT(logonMessageOf(client.exchange(connectRequest(kScramSha256, kSha256Proof))),
                    ElementsAre(kScramSha256, givesCookies ? encodeParameters({Bytes(32, 'c')}) : ""));
    }
}

TEST(TestServer, RefusesAWrongPasswordAndAnUnknownUserAlike) {
    for (const User& user : {User{"DEMO", "Secret2"}, User{"OTHER", "Secret1"}}) {
        Settings settings = knownValues();
        settings.users = {user};
        CheckedServer server(settings);
        Client client(server.port());
        EXPECT_EQ(client.exchange(kAuthenticate), kChallenge);
        EXPECT_EQ(toHex(client.exchange(connectRequest())), toHex(kRefused));
        EXPECT_FALSE(server.journal().connections().at(0).session);

        EXPECT_EQ(client.exchange(kAuthenticate), kRefused);
        EXPECT_THAT(takeComplaints(server), HasSubstr("end after a refused logon"));
    }
}

TEST(TestServer, ReadsACompressedRequestAsIfItHadComePlain) {
    CheckedServer server(knownValues());
    EXPECT_EQ(Client(server.port()).exchange(withCompressedBody(kAuthenticate, compressBody(kAuthenticate))),
              kChallenge);
    EXPECT_EQ(server.journal().awaitRequests(1).at(0).plain, kAuthenticate);
}

TEST(TestServer, ComplainsAboutEveryChangedByteThatIsFixed) {
    const std::pair<std::size_t, std::size_t> fixedRanges[] = {{0, 12},    {20, 68},   {72, 76},  {102, 116},
                                                               {120, 132}, {136, 139}, {303, 304}};
    CheckedServer server(knownValues());
    for (const auto& [begin, end] : fixedRanges) {
        for (std::size_t offset = begin; offset < end; ++offset) {
            Bytes request = kAuthenticate;
            request[offset] ^= 0x10;
            Client(server.port()).exchange(request);
            EXPECT_NE(takeComplaints(server), "") << "offset " << offset;
        }
    }
}

TEST(TestServer, SaysWhatIsWrongWithAConnectRequest) {
    const auto withOptions = [](auto edit) {
        Options options = plainOptions();
        edit(options);
        return connectRequest(kScramPbkdf2Sha256, kPbkdf2Proof, options);
    };
    const std::pair<Bytes, const char*> cases[] = {
        {withOptions([](Options& all) { all[2].number = 9; }), "request 2, offset 179: option 23 is 9, expected 10"},
        {withOptions([](Options& all) { std::swap(all[0], all[1]); }), "options is 12, 2, 23, 10,"},
        {withOptions([](Options& all) { all.pop_back(); }), "the list of options"},
        {withOptions([](Options& all) { all[0] = Option::integer(2, 0); }), "the type of option 2 is 3, expected 28"},
        {connectRequest(kScramSha256), "user and method"},
        {connectRequest(kScramPbkdf2Sha256, "short"), "the proof is malformed"},
        {connectRequest(kScramPbkdf2Sha256, kPbkdf2Proof, plainOptions(), "@host"), "client id"},
        {requestOf(MessageType::Connect, {}), "parts is none, expected 29, 33, 42, 35"},
    };
    CheckedServer server(knownValues());
    for (const auto& [request, complaint] : cases) {
        Client client(server.port());
        client.exchange(kAuthenticate);
        client.exchange(request);
        EXPECT_THAT(takeComplaints(server), HasSubstr(complaint));
    }
    EXPECT_EQ(Client(server.port()).exchange(connectRequest()), kRefused);
    EXPECT_THAT(takeComplaints(server), HasSubstr("AUTHENTICATE first"));
}

TEST(TestServer, ClosesWhenNoNextRequestCanBeFound) {
    CheckedServer server;
    std::size_t connection = 0;
    for (const std::uint32_t length : {23U, (64U << 20) + 1}) {
        Bytes header = kAuthenticate.substr(0, kPacketHeaderSize);
        store<std::uint32_t>(header, at::varpartLength, length);
        EXPECT_EQ(Client(server.port()).exchange(header), "");
        EXPECT_EQ(server.journal().awaitEnd(++connection).ending, Ending::Unreadable);
        EXPECT_THAT(takeComplaints(server), HasSubstr("offset 12: varpart length"));
    }
}

TEST(TestServer, DoesNotWaitForeverForTheRestOfARequest) {
    CheckedServer server({.timeLimit = 300ms});
    Socket socket = Socket::connectTo(Loopback::IPv4, server.port(), 10s);
    socket.send(Bytes(kInfoRequest) + kAuthenticate.substr(0, 40));
    char infoReply[8];
    std::size_t received = 0;
    EXPECT_EQ(socket.receive(infoReply, received), Transfer::Done);
    EXPECT_NE(socket.awaitClose(10s), Transfer::TimedOut);
    server.stop();
    EXPECT_EQ(server.journal().connections().at(0).ending, Ending::TimedOut);

    // On a slow machine the time may be over before anything was sent, which is no fault of a client.
    EXPECT_THAT(takeComplaints(server), testing::AnyOf(HasSubstr("the number of bytes is 40, expected 304"), ""));
}

TEST(TestServer, FailsTheTestThatLeavesAComplaintUnlessItChecksNothing) {
    const auto connectsAtOnce = [](bool checksRequests) {
        CheckedServer server({.checksRequests = checksRequests});
        Client(server.port()).exchange(connectRequest());
    };
    EXPECT_NONFATAL_FAILURE(connectsAtOnce(true), "connection 1, request 1, offset 45");
    connectsAtOnce(false);
}

TEST(TestServer, AConnectThatIsMadeToFailGivesOutNoSessionId) {
    CheckedServer server(knownValues());
    server.once(MessageType::Connect, failsWith({10, "authentication failed"}));
    Client client(server.port());
    client.exchange(kAuthenticate);
    EXPECT_EQ(toHex(client.exchange(connectRequest())), toHex(kRefused));
}

TEST(TestServer, OnlyWarnsInBothRoundsOfAClientThatHasNoProof) {
    const Bytes warning = Reply{{ReplyPart::errors({{1, "general warning", ErrorLevel::Warning}})}}.encode();
    CheckedServer server;
    server.always(When::anyRequest(), onlyWarns());
    Client client(server.port());
    EXPECT_EQ(toHex(client.exchange(kAuthenticate)), toHex(warning));
    EXPECT_EQ(toHex(client.exchange(connectRequest())), toHex(warning));
}

TEST(TestServer, MisbehavesOnDemand) {
    const auto replaced = [](std::size_t offset, const char* digits) {
        return Bytes(kChallenge).replace(offset, fromHex(digits).size(), fromHex(digits));
    };
    struct Case {
        Action action;
        Bytes sent;
        Transfer then = Transfer::Done;
    } const cases[] = {
        {redirectsTo("127.0.0.1", 12345), kRedirect},
        {failsWith({10, "authentication failed"}), kRefused},
        {sendsHeartbeats(2), kHeartbeat + kHeartbeat + kChallenge},
        {sendsInPieces(1), kChallenge},
        {splitsAt(57), kChallenge},
        {withPacketCount(7), replaced(8, "07")},
        {withIterationCount(14999), replaced(146, "00003a97")},
        {compresses(), kChallenge.substr(0, 12)},
        {closesAfter(0), "", Transfer::Closed},
        {closesAfter(60), kChallenge.substr(0, 60), Transfer::Closed},
        {closesAfter(kWholeAnswer), kChallenge, Transfer::Closed},
        {resetsAfter(0), "", testing::onWindows ? Transfer::Closed : Transfer::Reset},  // as Wine shows it
    };
    CheckedServer server(knownValues());
    for (const auto& [action, sent, then] : cases) {
        server.once(MessageType::Authenticate, action);
        Client client(server.port());
        client.socket.send(kAuthenticate);
        EXPECT_EQ(toHex(client.read(sent.size() + (then == Transfer::Done ? 0 : 1))), toHex(sent));
        EXPECT_EQ(client.last, then);
    }
}

TEST(TestServer, CompressesSoundlyOrNot) {
    struct Case {
        Action action;
        bool unpacks;
        bool gains;
    } const cases[] = {{compresses(), true, true},
                       {compressesWithoutGain(), true, false},
                       {compressesAndCutsOff(), false, true},
                       {compressesWithFalseLength(8), false, true}};
    CheckedServer server(knownValues());
    for (const auto& [action, unpacks, gains] : cases) {
        server.once(When::anyRequest(), enlarges(1000), action);
        const Bytes packet = Client(server.port()).exchange(kAuthenticate);
        EXPECT_EQ(packet.at(at::packetOptions), kCompressed);
        const int blockSize = static_cast<int>(packet.size() - at::firstPart);
        const int promised = load<std::int32_t>(packet, at::uncompressedLength) - 24;
        Bytes body(promised, '\0');
        EXPECT_EQ(LZ4_decompress_safe(&packet[at::firstPart], body.data(), blockSize, promised) == promised, unpacks);
        EXPECT_EQ(blockSize < promised, gains);
    }
}

TEST(TestServer, TakesTheFirstRuleThatIsNotUsedUp) {
    CheckedServer server;
    server.once(When::sql("other"), withSessionId(9));
    server.once(When::sql("mine"), withSessionId(1));
    server.always(MessageType::Ping, withSessionId(2));
    Client client(server.port());
    const Bytes request = requestOf(MessageType::Ping, {{PartKind::Command, 1, "mine"}});
    for (const int sessionId : {1, 2, 2}) {
        EXPECT_EQ(load<std::int64_t>(client.exchange(request), at::sessionId), sessionId);
    }
    server.clearRules();
    EXPECT_EQ(load<SegmentKind>(client.exchange(request), at::segmentKind), SegmentKind::Error);
    EXPECT_THAT(takeComplaints(server), HasSubstr("request 4, offset 45: message type is 25"));
}

TEST(TestServer, KeepsAConnectWaitingWhenItsBacklogIsFull) {
    CheckedServer server({.acceptsConnections = false});
    EXPECT_THROW(Socket::connectTo(Loopback::IPv4, server.port(), 100ms), std::system_error);
}

TEST(TestServer, EndsConcurrentConnectionsWhereverTheyStandWhenItStops) {
    CheckedServer server(knownValues());
    server.once(When::sql("silence"), fallsSilentAfter(0));
    server.once(When::sql("flood"), enlarges(32 << 20));
    std::list<Client> waiting;
    for (const char* const text : {"silence", "flood"}) {
        waiting.emplace_back(server.port()).socket.send(requestOf(MessageType::Ping, {{PartKind::Command, 1, text}}));
    }
    waiting.emplace_back(server.port()).socket.send(kAuthenticate.substr(0, 40));
    {
        std::vector<std::jthread> threads;
        for (int count = 0; count < 8; ++count) {
            threads.emplace_back([&] {
                server.once(MessageType::Authenticate, sendsInPieces(55));
                EXPECT_EQ(Client(server.port()).exchange(kAuthenticate), kChallenge);
            });
        }
    }
    server.journal().awaitRequests(10);
    server.stop();
    for (const std::size_t connection : {1, 2, 3}) {
        EXPECT_EQ(server.journal().awaitEnd(connection).ending, Ending::Stopped);
    }
}

TEST(TestServerProgram, NeedsAPassword) {
    testing::setVariable("TALVO_TESTSERVER_PASSWORD", nullptr);
    testing::internal::CaptureStderr();
    EXPECT_EQ(runProgram({"--port", "0"}), 2);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("a password is needed"));
}

#ifndef _WIN32
TEST(TestServer, KeepsItsPortFromOthersWhileItIsStopped) {
    CheckedServer server;
    server.stop();
    const sockaddr_in address{AF_INET, htons(server.port()), {htonl(INADDR_LOOPBACK)}, {}};
    const int other = ::socket(AF_INET, SOCK_STREAM, 0);
    EXPECT_NE(::bind(other, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ::close(other);
    server.start();
    EXPECT_EQ(Client(server.port()).exchange(kAuthenticate).size(), kChallenge.size());
}

TEST(TestServerProgram, EndsOnASignalAndTellsOfComplaintsByItsStatus) {
    for (const auto& [request, signal, status] :
         {std::tuple(kAuthenticate, SIGINT, 0), {connectRequest(), SIGTERM, 1}}) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        std::fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            dup2(ends[1], STDOUT_FILENO);
            dup2(ends[1], STDERR_FILENO);
            testing::setVariable("TALVO_TESTSERVER_PASSWORD", "Secret1");
            _exit(runProgram({"--verbose"}));
        }
        close(ends[1]);
        const std::unique_ptr<FILE, int (*)(FILE*)> output(fdopen(ends[0], "r"), fclose);
        std::uint16_t port = 0;
        ASSERT_EQ(std::fscanf(output.get(), "listening on 127.0.0.1:%hu", &port), 1);
        Client(port).exchange(request);
        kill(child, signal);
        int outcome = 0;
        waitpid(child, &outcome, 0);
        EXPECT_TRUE(testing::ExitedWithCode(status)(outcome)) << outcome;
    }
}
#endif

}  // namespace
}  // namespace testserver
