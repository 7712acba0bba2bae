#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"

#include <gmock/gmock.h>

#include <future>
#include <random>

#include "Interfaces/Corvane/impl/connection/packets/RoundTripObserver.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "protocol/PacketTrace.hpp"
#include "testing/network_runtime.hpp"
#include "testing/process_resources.hpp"
#include "testing/skip.hpp"
#include "testing/threads.hpp"
#include "testserver/fixture.hpp"

namespace Corvane {
namespace {

using namespace std::chrono_literals;
using namespace testserver;
using support::NO_TIMEOUT;
using testing::ElementsAre;
using testing::errorOf;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;
using testing::StartsWith;

constexpr std::uint32_t AMPLE_TIME = 10'000;
constexpr char NOT_CONNECTED[] = "200102 Session not connected";
constexpr char ABORTED[] = "89010 Socket operation aborted by application request";
/// Wine shows a reset as an orderly end to a receiver who waits for it.
constexpr const char* RESET = testing::onWindows
                                  ? "89013 Socket closed by peer {127.0.0.1:"
                                  : "89006 System call 'recv' failed, rc=104:Connection reset by peer {127.0.0.1:";

/// A request of one segment. The transport doesn't look into its body, which is all zeros.
Bytes packetOf(std::size_t length, std::int32_t count = 0, MessageType type = MessageType{2}) {
    Bytes packet(length, '\0');
    store<std::int32_t>(packet, at::packetCount, count);
    store<std::uint32_t>(packet, at::varpartLength, length - kPacketHeaderSize);
    store<std::int16_t>(packet, at::segmentCount, 1);
    store<std::uint32_t>(packet, at::segmentLength, length - kPacketHeaderSize);
    store<SegmentKind>(packet, at::segmentKind, SegmentKind::Request);
    store<MessageType>(packet, at::messageType, type);
    return packet;
}

/// A reply that compresses well, and in which every misplaced piece would show.
Reply replyOf(std::size_t dataSize) {
    Bytes data(dataSize, '\0');
    for (std::size_t index = 0; index < dataSize; ++index) {
        data[index] = static_cast<char>(index % 251 + index / 4096);
    }
    return {{{PartKind::ResultSet, 1, data}}};
}

Settings unchecked(Loopback loopback = Loopback::IPv4) {
    return {.loopback = loopback, .checksRequests = false};
}

/// What a test tells the filter of its communication, and what it hears of it.
struct FilterPlan {
    bool wanted = false;
    bool sendsShort = false;
    std::size_t nextRead = SIZE_MAX;  ///< The most that the next read gives. Later ones have no limit.
    int readsUntilEnd = INT32_MAX;
    std::vector<std::string> farewells;
};

/// Passes bytes on unchanged, but ends like an encrypting stream: with a short count, and with closing bytes.
class PlainFilter : public Communication::Raw::Filter {
public:
    PlainFilter(Stream& transport, FilterPlan& plan) : Filter(&transport), m_plan(plan) {}

    ~PlainFilter() override {
        std::int64_t elapsed = 0;
        m_plan.farewells.push_back(getInnerStream() == nullptr ? "none"
                                                               : errorOf([&] { send("bye", 3, elapsed); }) +
                                                                     " within " + std::to_string(m_timeout));
    }

    std::int64_t send(const void* data, std::size_t length, std::int64_t& elapsed) override {
        return getInnerStream()->send(data, length - (m_plan.sendsShort ? 1 : 0), elapsed);
    }

    std::int64_t receive(void* buffer, std::size_t size, std::int64_t& elapsed) override {
        const std::size_t most = std::min(size, std::exchange(m_plan.nextRead, SIZE_MAX));
        return m_plan.readsUntilEnd-- > 0 ? getInnerStream()->receive(buffer, most, elapsed) : 0;
    }

    void setTimeout(std::uint32_t timeout) override { getInnerStream()->setTimeout(m_timeout = timeout); }

    void connect() override {}
    void accept(const void*, std::size_t) override {}
    std::int64_t send(const iovec*, std::size_t, std::int64_t&) override { return 0; }
    std::int64_t receive(void*, std::size_t, Mode, std::int64_t&) override { return 0; }
    void shutdown() override {}
    bool isEncrypted() const override { return true; }
    void waitMessage(std::uint64_t) const override {}

private:
    FilterPlan& m_plan;
    std::uint32_t m_timeout = NO_TIMEOUT;
};

class Link : public SocketCommunication {
public:
    Link(const ConnectionURI& uri, testing::NetworkRuntime& runtime, FilterPlan& plan)
        : SocketCommunication(uri, runtime, runtime.allocator, &runtime, nullptr, nullptr),
          m_allocator(runtime.allocator),
          m_plan(plan) {}

private:
    zemtc::auto_ptr<Communication::Raw::Filter> createFilter(Communication::Raw::Stream& transport,
                                                             const support::StopWatch& watch) override {
        if (m_plan.wanted) {
            return zemtc::make_auto<PlainFilter>(m_allocator, transport, m_plan);
        }
        return SocketCommunication::createFilter(transport, watch);
    }

    zemtc::allocator& m_allocator;
    FilterPlan& m_plan;
};

class Exchange : public testing::Test {
protected:
    void create(const std::string& arguments = "") {
        const ConnectionURI uri(("znvq:remote://" + server->address() + "/" + arguments).c_str(), runtime.allocator);
        link.emplace(uri, runtime, filter);
    }

    void open(const std::string& arguments = "") {
        create(arguments);
        link->open(AMPLE_TIME, nullptr);
    }

    void send(Bytes packet = packetOf(64), bool compress = false, std::uint32_t timeout = AMPLE_TIME) {
        link->request(packet.data(), packet.size(), timeout, networkTime, compress);
    }

    /// Offers a buffer of exactly `capacity` bytes.
    Bytes receive(std::size_t capacity = 1000, std::uint32_t timeout = AMPLE_TIME) {
        struct Buffers {
            zemtc::auto_ptr<char> offered;
            void* used = offered.get();
            ~Buffers() { offered.allocator()->deallocate(used != offered.get() ? used : nullptr); }
        } buffers{zemtc::make_buffer(runtime.allocator, capacity)};

        std::size_t length = 1;
        link->receive(&buffers.used, capacity, length, timeout, networkTime, runtime.allocator);
        usedNewBuffer = buffers.used != buffers.offered.get();
        return {static_cast<const char*>(buffers.used), length};
    }

    std::string details() {
        zemtc::ostringstream stream(runtime.allocator);
        link->getDetails(stream);
        return stream.rdbuf()->str(runtime.allocator).c_str();
    }

    testing::NetworkRuntime runtime;
    std::optional<CheckedServer> server{std::in_place, unchecked()};
    FilterPlan filter;
    std::optional<Link> link;
    std::int64_t networkTime = 0;
    bool usedNewBuffer = false;
};

// ---- Opening

TEST_F(Exchange, KeepsPacketSizesInRange) {
    struct Case {
        const char* arguments;
        std::size_t size;
        std::size_t limit;
    };
    const Case cases[] = {
        {"", 1048576, 2147483647},
        {"packetSize=1000&packetSizeLimit=70000", 65536, 70000},
        {"packetSize=2147483647&packetSizeLimit=2147483648", 2147483647, 2147483647},
        {"packetSize=2147483648&packetSizeLimit=1", 1048576, 1048576},
    };
    for (const Case& row : cases) {
        create(row.arguments);
        EXPECT_EQ(link->getPacketSize(), row.size) << row.arguments;
        EXPECT_EQ(link->getPacketSizeLimit(), row.limit) << row.arguments;
    }
}

TEST_F(Exchange, GreetsTheServerOnceAndTellsThePassportHandler) {
    struct : RoundTripObserver {
        void handleDepart(Communication::Protocol::MessageTypeEnum type) override {
            calls += "depart " + std::to_string(static_cast<int>(type));
        }
        void handleReturn() override { calls += ", return"; }
        std::string calls;
    } passport;
    runtime.traceEverything();
    create("bindAddress=127.0.0.2&ENCRYPT=false&proxy_host=");
    link->setPassportHandler(&passport);
    EXPECT_EQ(details(), "{not connected}");
    EXPECT_EQ(errorOf([&] { link->checkDropped(); }), NOT_CONNECTED);
    EXPECT_EQ(errorOf([&] { link->open(0, nullptr); }), "200109 Connect timeout");

    networkTime = 1'000'000'000;
    link->open(NO_TIMEOUT, &networkTime);
    EXPECT_EQ(errorOf([&] { link->open(AMPLE_TIME, nullptr); }), "200101 Session already connected");
    link->checkDropped();

    const ConnectionRecord seen = server->journal().connections().at(0);
    EXPECT_EQ(seen.infoRequest, kInfoRequest);
    EXPECT_EQ(link->getLocalPort(), seen.clientPort);
    EXPECT_EQ(details(), " {127.0.0.2:" + std::to_string(seen.clientPort) + " -> " + server->address() + "}");
    EXPECT_GT(networkTime, 1'000'000'000);
    EXPECT_EQ(passport.calls, "depart 0, return");
    EXPECT_THAT(runtime.trace, testing::ContainsRegex("<REQUEST>    [^\n]+\n"
                                                      "    INFO REQUEST \\(14 BYTES\\)\n"
                                                      "      REQUEST PROTOCOL VERSION: 4.1\n"
                                                      "      ENDIAN: LE\n[^\n]+\n</REQUEST>\n.*"
                                                      "<REPLY>      [^\n]+\n"
                                                      "    INFO REQUEST REPLY \\(8 BYTES\\)\n[^\n]+\n</REPLY>\n"));
}

TEST_F(Exchange, SetsTheSocketOptionsOfItsURI) {
    std::vector<std::pair<int, int>> options;
    runtime.hooks.setOption = [&](int option, int value) { options.emplace_back(option, value); };
    open();
    if (testing::onWindows && options.back().first == TCP_KEEPIDLE) {  // Wine refuses it, which ends the tuning
        EXPECT_THAT(options, ElementsAre(Pair(TCP_NODELAY, 1), Pair(SO_KEEPALIVE, 1), Pair(TCP_KEEPIDLE, 200)));
        return;
    }
    EXPECT_THAT(options, ElementsAre(Pair(TCP_NODELAY, 1), Pair(SO_KEEPALIVE, 1), Pair(TCP_KEEPIDLE, 200),
                                     Pair(TCP_KEEPCNT, 5), Pair(TCP_KEEPINTVL, 4)));

    options.clear();
    open(
        "tcpUserTimeout=9000&tcpQuickAck=yes&tcpSynCnt=7&tcpNoDelay=0&tcpKeepAliveIdle=0&tcpKeepAliveCount=2&"
        "tcpKeepAliveInterval=3");
    EXPECT_THAT(options, ElementsAre(Pair(TCP_USER_TIMEOUT, 9000), Pair(TCP_QUICKACK, 1), Pair(TCP_SYNCNT, 7),
                                     Pair(TCP_NODELAY, 0), Pair(SO_KEEPALIVE, 1), Pair(TCP_KEEPCNT, 2),
                                     Pair(TCP_KEEPINTVL, 3), Pair(TCP_QUICKACK, 1)));
}

TEST_F(Exchange, TellsWhatAnsweredInsteadOfAServer) {
    const std::string http = "200121 Invalid connect reply (received HTTP response, not Orvik Quenda): HTTP ";
    const std::string broken =
        "200122 Invalid connect reply (received HTTP response with exception, not Orvik Quenda): ";
    std::string endless = "HTTP/1.1 200 OK\r\n";
    while (endless.size() < 70'000) {
        endless += "Name: " + std::string(4000, 'x') + "\r\n";
    }
    struct Case {
        Action answer;
        Action delivery;
        std::string error;
    };
    const Case cases[] = {
        {answersWithHttp(), fallsSilentAfter(kWholeAnswer), http + "400 : Bad Request"},
        {answersWithHttp(), sendsInPieces(1), http + "400 : Bad Request"},
        {answers("HTTP/1.0 999 Costs $5\nA: b\n\nbody"), sendsInPieces(27), http + "999 : Costs $5"},
        {answers("HTTP/1.1 204\r\n\r\n"), splitsAt(13), http + "204 : "},
        {answers(endless), fallsSilentAfter(kWholeAnswer), http + "200 : OK"},
        {answersWithBrokenHttp(), fallsSilentAfter(kWholeAnswer), broken},
        {answers("HTTP\r\n\r\n"), fallsSilentAfter(kWholeAnswer), broken},
        {answersWithHttp(), closesAfter(20), "89013 Socket closed by peer {"},
        {answersWithHttp(), closesAfter(3), "89013 Socket closed by peer {"},
        {answersWithHttp(), resetsAfter(0), RESET},
    };
    create();
    for (const Case& row : cases) {
        SCOPED_TRACE(&row - cases);
        server->once(MessageType::InfoExchange, row.answer, row.delivery);
        EXPECT_THAT(errorOf([&] { link->open(AMPLE_TIME, nullptr); }), StartsWith(row.error));
        EXPECT_EQ(errorOf([&] { send(); }), NOT_CONNECTED);
    }
}

TEST_F(Exchange, OpeningEndsWhenThePeerFallsSilent) {
    create();
    for (const std::size_t bytes : {0, 4, 20}) {
        server->once(MessageType::InfoExchange, answersWithHttp(), fallsSilentAfter(bytes));
        // Which one it is depends on whether the time ends during a read or between two.
        EXPECT_THAT(errorOf([&] { link->open(50, nullptr); }), AnyOf(StartsWith("89012"), StartsWith("200109")));
    }
}

TEST_F(Exchange, NothingIsSentWhenTheLookUpHasUsedTheTimeUp) {
    runtime.beforeLookUp = [] { std::this_thread::sleep_for(20ms); };
    create();
    EXPECT_EQ(errorOf([&] { link->open(10, nullptr); }), "200109 Connect timeout");
    link.reset();
    EXPECT_THAT(server->journal().awaitEnd(1).infoRequest, IsEmpty());
}

// ---- Packets

class ExchangeOver : public Exchange, public testing::WithParamInterface<Loopback> {};

INSTANTIATE_TEST_SUITE_P(IPv4, ExchangeOver, testing::Values(Loopback::IPv4));
INSTANTIATE_TEST_SUITE_P(IPv6, ExchangeOver, testing::Values(Loopback::IPv6));

TEST_P(ExchangeOver, PacketsArriveHoweverTheyAreCut) {
    if (!isAvailable(GetParam())) {
        GTEST_SKIP() << "this machine has no such loopback address";
    }
    const Reply reply = replyOf(20'000);
    server.emplace(unchecked(GetParam()));
    server->once(MessageType::InfoExchange, sendsInPieces(3));
    open();
    for (const Action& cut : {splitsAt(1), splitsAt(55), splitsAt(56), splitsAt(57), sendsInPieces(23)}) {
        server->once(When::anyRequest(), answers(reply), cut);
        send();
        EXPECT_EQ(receive(), reply.encode());
        EXPECT_EQ(link->getLastCompressedDataLength(), 0U);

        server->once(When::anyRequest(), answers(reply), compresses(), cut);
        send();
        Bytes received = receive();
        const auto lengthOnTheWire = load<std::uint32_t>(received, at::uncompressedLength) + kPacketHeaderSize;
        EXPECT_EQ(lengthOnTheWire, at::firstPart + compressBody(reply.encode()).size());
        EXPECT_EQ(link->getLastCompressedDataLength(), lengthOnTheWire);
        store<std::uint32_t>(received, at::uncompressedLength, 0);
        EXPECT_EQ(received, reply.encode());
    }
}

TEST_F(Exchange, NothingOfTheNextPacketIsLostWhereverTheFirstReadEnds) {
    filter.wanted = true;
    open("checkSendRecvState=false");
    for (const std::size_t size : {0, 1, 40, 3900, 9000}) {
        const Reply first = replyOf(size);
        const Reply second = replyOf(100);
        const Bytes all = first.encode() + Reply::heartbeat().encode() + second.encode();
        server->clearRules();
        server->always(When::anyRequest(), answers(all));
        const std::size_t step = size < 1000 ? 1 : 61;
        for (std::size_t cut = 1; cut <= all.size(); cut += step) {
            send();
            filter.nextRead = cut;
            ASSERT_TRUE(receive() == first.encode()) << size << " bytes, " << cut;
            filter.nextRead = cut % 57 + 1;
            ASSERT_TRUE(receive() == second.encode()) << size << " bytes, " << cut;
        }
    }
}

TEST_F(Exchange, ANewSocketBeginsWithNothingUnread) {
    const Bytes reply = replyOf(10).encode();
    server->once(When::anyRequest(), answers(reply + reply + reply));
    open();
    send();
    receive();
    EXPECT_THAT(errorOf([&] { receive(); }), HasSubstr("two replies in a row"));

    server->once(When::anyRequest(), answers(Reply()));
    link->open(AMPLE_TIME, nullptr);
    send();
    EXPECT_EQ(receive(), Reply().encode());
}

TEST_F(Exchange, CompressesOnlyWhereItPays) {
    const auto withNoise = [](Bytes packet, std::size_t length) {
        std::generate_n(packet.end() - static_cast<std::ptrdiff_t>(length), length, std::mt19937());
        return packet;
    };
    struct Case {
        Bytes packet;
        bool asked;
        bool compressed;
        const char* trace;
    };
    const Case cases[] = {
        {packetOf(10239), true, false, ""},
        {packetOf(10240), true, true, "REQUEST COMPRESSED PACKET UNCOMPRESSED VARPARTLENGTH: 10208\nCOMPRESSED VARP"},
        {withNoise(packetOf(100'000), 93'000), true, true, "\n(PACKET COMPRESSION RATE: 1.0"},
        {withNoise(packetOf(100'000), 96'000), true, false,
         "WARNING: COMPRESSION FAILED - LIKELY DUE TO UNCOMPRESSIBLE DATA\n\n"},
        {packetOf(20'000), false, false, ""},
    };
    server->always(When::anyRequest(), answers(Reply()));
    open();
    runtime.traceEverything();
    for (const Case& row : cases) {
        const std::size_t number = &row - cases;
        SCOPED_TRACE(number);
        runtime.trace.clear();
        send(row.packet, row.asked);
        const Request seen = server->journal().awaitRequests(number + 1).back();
        EXPECT_EQ(seen.sent[at::packetOptions] == kCompressed, row.compressed);
        EXPECT_TRUE(seen.plain == row.packet);
        EXPECT_EQ(link->getLastCompressedDataLength(), row.asked ? seen.sent.size() : 0);
        EXPECT_THAT(runtime.trace, HasSubstr(row.trace));
        EXPECT_EQ(receive().size(), 56U);
    }
}

TEST_F(Exchange, OnlyAnErrorOrALargerReplyNeedsANewBuffer) {
    const std::size_t size = replyOf(1000).encode().size();
    struct Case {
        Reply reply;
        std::size_t capacity;
        bool newBuffer;
    };
    open();
    for (const Case& row : {Case{replyOf(1000), size, false},
                            {replyOf(1000), size - 1, true},
                            {Reply(), 56, false},
                            {Reply::error({1, "no"}), size, true}}) {
        server->once(When::anyRequest(), answers(row.reply));
        send();
        EXPECT_EQ(receive(row.capacity), row.reply.encode());
        EXPECT_EQ(usedNewBuffer, row.newBuffer);
    }
}

TEST_F(Exchange, SteadyTrafficAllocatesNothing) {
    server->always(When::anyRequest(), answers(replyOf(20'000)), compresses());
    open();
    Bytes buffer(30'000, '\0');
    void* place = buffer.data();
    std::size_t length = 0;
    for (int round = 0; round < 3; ++round) {
        send(packetOf(20'000 - 1000 * round), true);
        link->receive(&place, buffer.size(), length, AMPLE_TIME, networkTime, runtime.allocator);
        runtime.allocator.failFrom(1);
    }
    EXPECT_FALSE(runtime.allocator.hasMalfunctioned());
}

TEST_F(Exchange, ABadReplyClosesTheCommunicationWhichCanBeOpenedAgain) {
    const auto tooLarge = [](const char* size) {
        return "200108 Server reply packet of " + std::string(size) +
               " bytes is too large (more than packetSizeLimit of 1048576)";
    };
    const auto compressedTo = [](std::uint32_t varpartLength, std::uint32_t uncompressedLength) {
        return editsBytes([=](Bytes& packet) {
            packet.resize(at::firstPart);
            store<std::uint8_t>(packet, at::packetOptions, kCompressed);
            store<std::uint32_t>(packet, at::varpartLength, varpartLength);
            store<std::uint32_t>(packet, at::uncompressedLength, uncompressedLength);
        });
    };
    const std::string notOurs = "200110 Invalid connect reply (server may not be Orvik Quenda)";
    const std::string invalid = "200113 Internal error: invalid reply packet";
    const std::string undecodable = "200111 Internal error: packet decompression failed";
    const std::string closed = "89013 Socket closed by peer {127.0.0.1:";
    const std::pair<Action, std::string> cases[] = {
        {withField<std::int64_t>(at::sessionId, std::int64_t{1} << 40), notOurs},
        {withField<std::int32_t>(at::packetCount, 1), notOurs},
        {withField<std::uint32_t>(at::varpartLength, 23), invalid},
        {withField<std::uint32_t>(at::varpartLength, 1048545), tooLarge("1048577")},
        {withField<std::uint32_t>(at::varpartLength, 0xFFFFFFFF), tooLarge("4294967327")},
        {compressedTo(100, 0xFFFFFFF0), tooLarge("4294967312")},
        {compressedTo(100, 23), invalid},
        {compressedTo(23, 100), undecodable},
        {compressedTo(24, 100), undecodable},
        {compressedTo(100, 100), undecodable},
        {compressesAndCutsOff(), undecodable},
        {compressesWithFalseLength(1), undecodable},
        {compressesWithFalseLength(-1), undecodable},
        {closesAfter(0), closed},
        {closesAfter(55), closed},
        {closesAfter(2000), closed},
        {resetsAfter(0), RESET},
    };
    create("packetSizeLimit=1048576");
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        server->once(When::anyRequest(), answers(replyOf(5000)), row.first);
        link->open(AMPLE_TIME, nullptr);
        send();
        EXPECT_THAT(errorOf([&] { receive(); }), StartsWith(row.second));
        EXPECT_EQ(errorOf([&] { receive(); }), NOT_CONNECTED);
    }

    server->once(When::anyRequest(), withSessionId(4711));
    link->open(AMPLE_TIME, nullptr);
    send();
    EXPECT_EQ(load<std::int64_t>(receive(), at::sessionId), 4711);
}

// ---- Time limits and aborts

TEST_F(Exchange, AReceiveEndsWhenThePeerFallsSilent) {
    for (const std::size_t bytes : {0, 30, 56, 100}) {
        server->once(When::anyRequest(), answers(replyOf(1000)), fallsSilentAfter(bytes));
        open();
        send();
        runtime.hooks.afterRecv = [] { std::this_thread::sleep_for(5ms); };
        EXPECT_THAT(errorOf([&] { receive(1000, 30); }),
                    StartsWith("89012 Socket recv timeout (recv took longer than 30 ms;"));
        runtime.hooks.afterRecv = [] {};
    }
}

TEST_F(Exchange, ALimitThatEndsBetweenTwoReadsDoesNotBecomeNone) {
    server->once(When::anyRequest(), answers(replyOf(1000)), fallsSilentAfter(56));
    open();
    link->setServerConnectionID(7);
    link->setSessionID(8);
    send();
    runtime.hooks.afterRecv = [] { std::this_thread::sleep_for(510ms); };
    EXPECT_EQ(errorOf([&] { receive(1000, 500); }),
              "89012 Socket recv timeout (recv took longer than 500 ms; timeout configured by communicationTimeout or "
              "heartbeat)" +
                  details());
    EXPECT_THAT(details(), testing::EndsWith(" ConnectionID:7 SessionID:8}"));
}

TEST_F(Exchange, HeartbeatsAreSkippedAndRestartTheLimit) {
    Bytes invalidHeartbeat = Reply::heartbeat().encode();
    store<std::uint32_t>(invalidHeartbeat, at::varpartLength, 1000);
    server->once(When::anyRequest(), answers(invalidHeartbeat + Reply().encode()), sendsHeartbeats(2));
    open();
    runtime.traceEverything();
    send();
    // However late the server comes to answer, that takes up none of the limit.
    while (runtime.trace.find("MSG_PEEK was successful") == std::string::npos) {
        link->checkDropped();
        std::this_thread::yield();
    }
    runtime.trace.clear();

    // Each heartbeat takes longer than the limit.
    int reads = 0;
    runtime.hooks.afterRecv = [&] { std::this_thread::sleep_for(++reads <= 2 ? 510ms : 0ms); };
    EXPECT_EQ(receive(1000, 500), Reply().encode());
    EXPECT_THAT(runtime.trace,
                testing::MatchesRegex("(SKIPPING HEARTBEAT LONG RUNNING REQUEST REPLY PING [^\n]+\n"
                                      "<REPLY>[^<]+FUNCTION CODE: 17\n</REPLY>\n){2}SKIPPING HEARTBEAT [^\n]+\n"
                                      "<INVALID HEARTBEAT LRR PING REPLY>\n[^<]+\n"
                                      "</INVALID HEARTBEAT LRR PING REPLY>\n"));
}

TEST_F(Exchange, ALimitHoldsForOneCallOnly) {
    server->always(When::anyRequest(), answers(Reply()));
    open("pollBeforeSend=false");
    std::vector<bool> limited;
    runtime.hooks.poll = [&](short, int timeout) { limited.push_back(timeout != -1); };
    for (const std::uint32_t timeout : {AMPLE_TIME, NO_TIMEOUT, 0U}) {
        send(packetOf(64), false, timeout);
        receive(1000, timeout);
    }
    EXPECT_THAT(limited, ElementsAre(true, true, false, false, false, false));
}

TEST_F(Exchange, ASendEndsWhenThePeerStopsReading) {
    server->once(MessageType::InfoExchange, fallsSilentAfter(kWholeAnswer));
    open();
    EXPECT_EQ(errorOf([&] { send(packetOf(32 << 20), false, 50); }),
              "89011 Socket send timeout (send took longer than 50 ms; timeout configured by communicationTimeout or "
              "heartbeat)" +
                  details());
    EXPECT_EQ(errorOf([&] { send(); }), NOT_CONNECTED);
}

TEST_F(Exchange, AnAbortHitsOnlyTheRunningRoundTrip) {
    server->always(When::anyRequest(), answers(Reply()));
    create();
    link->abort();
    link->open(AMPLE_TIME, nullptr);
    link->abort();
    send();
    receive();

    send();
    link->abort();
    EXPECT_EQ(errorOf([&] { receive(); }), ABORTED);
}

TEST_F(Exchange, AHeartbeatDoesNotSwallowTheAbortOfARoundTrip) {
    const Bytes ping = packetOf(56, 0, MessageType::Ping);
    server->always(MessageType::Ping, answers(Reply::heartbeat()));
    server->always(When::anyRequest(), answers(Reply()));
    for (const char* const arguments : {"", "checkSendRecvState=false"}) {
        open(arguments);
        send(ping);
        link->abort();
        send(ping);
        send();
        link->abort();
        EXPECT_EQ(errorOf([&] { send(ping), receive(); }), ABORTED);
    }
}

TEST_F(Exchange, TheEndOfAnIdleSessionIsNoticedAfterTheAnswersToItsHeartbeats) {
    open();
    for (int left = 200; left > 0; --left) {  // whose answers are more than is read ahead
        server->once(MessageType::Ping, answers(Reply::heartbeat()), left > 1 ? sendsInPieces(56) : takesLeave());
        send(packetOf(56, 0, MessageType::Ping));
    }
    server->journal().awaitEnd(1);
    EXPECT_THAT(errorOf([&] { send(); }), StartsWith("89013 Socket closed by peer"));
}

TEST_F(Exchange, ConcurrentAbortsEndCallsThatWouldWaitForever) {
    // Aborts without a pause, also while sockets come and go.
    create();
    const auto abortUntilItFails = [&](auto call) {
        auto error = std::async(std::launch::async, [&] { return errorOf(call); });
        while (error.wait_for(0s) != std::future_status::ready) {
            link->abort();
            std::this_thread::yield();
        }
        return error.get();
    };
    for (int round = 0; round < 20; ++round) {
        server->once(MessageType::InfoExchange, fallsSilentAfter(0));
        EXPECT_EQ(abortUntilItFails([&] { link->open(NO_TIMEOUT, nullptr); }), ABORTED);
    }

    server.emplace(unchecked());
    server->always(MessageType::InfoExchange, fallsSilentAfter(kWholeAnswer));
    open();
    send();
    EXPECT_EQ(abortUntilItFails([&] { receive(1000, NO_TIMEOUT); }), ABORTED);
    open();
    Bytes packet = packetOf(32 << 20);
    EXPECT_EQ(abortUntilItFails([&] { send(std::move(packet), false, NO_TIMEOUT); }), ABORTED);
}

// ---- Through a filter

TEST_F(Exchange, AFilterThatHasEndedCountsAsAClosedConnection) {
    const auto expectClosedByPeer = [&](auto call) {
        const std::string error = errorOf(call);
        EXPECT_EQ(error, "89013 Socket closed by peer" + details());
        EXPECT_EQ(errorOf([&] { link->checkDropped(); }), NOT_CONNECTED);
        filter = {.wanted = true, .farewells = {}};
    };
    filter.wanted = true;
    server->once(MessageType::InfoExchange, answersWithHttp());
    server->always(When::anyRequest(), answers(replyOf(100)));

    // In the HTTP header, and in the info reply.
    for (const int reads : {1, 0}) {
        filter.readsUntilEnd = reads;
        filter.nextRead = kInfoReply.size();
        expectClosedByPeer([&] { open(); });
    }
    filter.sendsShort = true;
    expectClosedByPeer([&] { open(); });

    // In the headers of a reply, and in its body.
    for (const int reads : {0, 1}) {
        open();
        send();
        filter.readsUntilEnd = reads;
        filter.nextRead = at::firstPart;
        expectClosedByPeer([&] { receive(); });
    }
    open();
    filter.sendsShort = true;
    expectClosedByPeer([&] { send(); });
}

TEST_F(Exchange, AFilterEndsBeforeItsSocketInLimitedTimeAndNotInAForkedChild) {
    filter.wanted = true;
    open();
    EXPECT_TRUE(link->isEncrypted());
    filter.readsUntilEnd = 0;
    EXPECT_THAT(errorOf([&] { receive(); }), StartsWith("89013"));
    filter.readsUntilEnd = INT32_MAX;
    link->open(AMPLE_TIME, nullptr);

    ++runtime.forkCount;
    link.reset();
    EXPECT_THAT(filter.farewells, ElementsAre("no error within 1000", "none"));
}

// ---- The trace

TEST_F(Exchange, TracesItsCallsAndWhyTheyFailed) {
    server->once(MessageType::InfoExchange, fallsSilentAfter(kWholeAnswer));
    runtime.traceEverything();
    g_isAnyTracingEnabled = true;
    open("bindAddress=127.0.0.1");
    link->checkDropped();
    link->abort();
    EXPECT_EQ(errorOf([&] { receive(); }), ABORTED);
    link.reset();
    g_isAnyTracingEnabled = false;

    const std::string inOrder[] = {
        ">SocketCommunication::initialize",
        "\nlocation=" + server->address() + "\nm_host=127.0.0.1\nm_port=" + std::to_string(server->port()) + "\n",
        "\nAPPLYING BINDADDRESS FOR OVERRIDING OS ROUTE TABLE WHEN SELECTING SOURCE ADDRESS\n>Address::Address",
        ">Address::traceResolve",
        ">Address::resolveNext",
        ">SimpleClientSocket::SimpleClientSocket",
        ">SimpleClientSocket::connect",
        "\nconnectTimeout=10000\n",
        ">SimpleClientSocket::checkDropped",
        ">SimpleClientSocket::doPollBeforeSendToDetectSocketDead",
        ">NonBlockingSocket::traceCustomError",
        "\nNonBlockingSocket::poll() ::poll() call failed, Error: Socket Aborted\n",
        ">NonBlockingSocket::~NonBlockingSocket",
        "\nClosed socket handle 2",
    };
    std::size_t position = 0;
    for (const std::string& text : inOrder) {
        position = runtime.trace.find(text, position);
        ASSERT_NE(position, std::string::npos) << text << " is missing in\n" << runtime.trace;
    }
}

TEST_F(Exchange, TracesTheLengthsOfReplies) {
    const Reply reply = replyOf(1000);
    const std::string compressedLength = std::to_string(kSegmentHeaderSize + compressBody(reply.encode()).size());
    struct Case {
        Action change;
        std::int32_t maxPacketTraceSize;
        std::string trace;
    };
    const Case cases[] = {
        {withSessionId(1), -1, "Invalid server reply header:\n.*01 00 00 .*\n"},
        {withField<std::uint32_t>(at::varpartLength, 23), -1, "varpartlength=23\n"},
        {withField<std::uint32_t>(at::varpartLength, 0x7FFFFFE0), -1,
         "varpartlength=2147483616\ntotalsize=2147483648\nm_packetsizelimit=2147483647\n"},
        {compressesWithoutGain(), -1, "compressedvarpartlength=1021\nm_packetsizelimit=2147483647\n"},
        {compresses(), 0,
         "REPLY COMPRESSED PACKET UNCOMPRESSED VARPARTLENGTH: 1040\nREPLY COMPRESSED VARPARTLENGTH: " +
             compressedLength + "\n"},
        {compresses(), -1, "^$"},
    };
    for (const Case& row : cases) {
        server->once(When::anyRequest(), answers(reply), row.change);
        runtime.getCurrentTracer()->setTraceOptions(row.maxPacketTraceSize == 0 ? "PACKET=0" : "PACKET", false);
        runtime.traceEverything();
        open();
        send();
        runtime.trace.clear();
        errorOf([&] { receive(); });
        EXPECT_THAT(runtime.trace, testing::MatchesRegex(row.trace));
    }
}

// ---- The order of packets

TEST_F(Exchange, RequestsAndRepliesMustAlternateButAPingMayComeBetween) {
    const std::string state = "200115 Internal Error: invalid request/reply state: ";
    server->always(When::anyRequest(), answers(Reply()));
    open();
    send();
    send(packetOf(56, 0, MessageType::Ping));
    receive();
    EXPECT_EQ(errorOf([&] { receive(); }), state + "received two replies in a row without sending the request between");

    open();
    send();
    EXPECT_EQ(errorOf([&] { send(); }), state + "sent two requests in a row without receiving the reply between");
    EXPECT_EQ(errorOf([&] { receive(); }), NOT_CONNECTED);

    open("checkSendRecvState=false");
    send();
    send();
}

TEST_F(Exchange, AWrongPacketCountIsReportedOnce) {
    const auto roundTrip = [&](std::int32_t requestCount, std::int32_t replyCount) {
        server->once(When::anyRequest(), withPacketCount(replyCount));
        send(packetOf(64, requestCount));
        receive();
    };
    open();
    roundTrip(0, 0);
    roundTrip(0, 0);
    roundTrip(1, 1);
    link->setLastPacketCount(INT32_MAX);
    roundTrip(INT32_MIN, INT32_MIN);
    EXPECT_THAT(runtime.trace, IsEmpty());

    link->setLastPacketCount(4);
    roundTrip(5, 6);
    roundTrip(1, 2);
    EXPECT_EQ(runtime.trace,
              "SocketCommunication previous packet count: 5, previous send\n"
              "SocketCommunication current  packet count: 6, current  recv\n"
              "SocketCommunication checkSendRecvState failed: reply packet count is not the same as the request "
              "packet count\n");
    EXPECT_EQ(runtime.flushedTraceLength, runtime.trace.size());

    open();
    roundTrip(2, 0);
    EXPECT_THAT(runtime.trace, testing::EndsWith("request packet count is not one more than previous reply count\n"));
}

// ---- Resources

TEST_F(Exchange, RunningOutOfMemoryLeaksNothing) {
    server->always(When::anyRequest(), answers(replyOf(50'000)), compresses());
    for (unsigned int n = 1;; ++n) {
        runtime.allocator.failFrom(n);
        try {
            open("bindAddress=127.0.0.1");
            send(packetOf(20'000), true);
            receive();
            break;
        } catch (const zemtc::exception& error) {
            error.mark_processed();
            ASSERT_TRUE(runtime.allocator.hasMalfunctioned()) << error.what();
        }
        link.reset();
        ASSERT_EQ(runtime.allocator.liveBlocks(), 0U) << "allocation " << n;
    }
}

TEST_F(Exchange, AThousandConcurrentCommunicationsLeaveNothingBehind) {
    constexpr int THREADS = 8;
    constexpr int EACH = 125;
    if (!testing::allowDescriptors(4096)) {
        GTEST_SKIP() << "this process may not have 4096 descriptors";
    }

    server.reset();
    const std::ptrdiff_t descriptorsBefore = testing::countDescriptors();
    const std::ptrdiff_t threadsBefore = testing::countThreads();
    {
        // One thread plays the server: a thousand of them are too many for the sanitizers.
        Listener listener(Loopback::IPv4, 0, true, 60s);
        std::vector<Socket> accepted;
        std::vector<std::jthread> threads;
        const ConnectionURI uri(("znvq:remote://127.0.0.1:" + std::to_string(listener.port()) + "/").c_str(),
                                runtime.allocator);
        testing::Latch allOpen(THREADS);
        for (int number = 0; number < THREADS; ++number) {
            threads.emplace_back([&] {
                std::list<SocketCommunication> links;
                while (links.size() < EACH) {
                    links.emplace_back(uri, runtime, runtime.allocator, nullptr, nullptr, nullptr)
                        .open(60'000, nullptr);
                }
                allOpen.arrive_and_wait();
            });
        }
        while (accepted.size() < THREADS * EACH) {
            accepted.emplace_back(*listener.accept()).send(kInfoReply);
        }
        threads.clear();
    }
    EXPECT_EQ(testing::countDescriptors(), descriptorsBefore);
    // The system may list a thread for a moment after it was joined.
    EXPECT_LE(testing::countThreads(), threadsBefore + THREADS);
    EXPECT_EQ(runtime.allocator.liveBlocks(), 0U);
}

}  // namespace
}  // namespace Corvane
