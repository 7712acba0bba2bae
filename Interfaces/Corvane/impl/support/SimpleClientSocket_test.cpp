// The TCP transport, and the addresses and sockets below it.
#include "Interfaces/Corvane/impl/support/SimpleClientSocket.hpp"

#include <gmock/gmock.h>

#include <atomic>
#include <csignal>
#include <thread>

#include <pthread.h>

#include "Communication/NetworkErrorCodes.hpp"
#include "testing/network_runtime.hpp"
#include "testing/replaced.hpp"
#include "testing/skip.hpp"
#include "testing/threads.hpp"
#include "testserver/socket.hpp"

namespace Network {
namespace {

using namespace std::literals;
using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;
using Communication::Raw::Stream;
using support::NO_TIMEOUT;
using testing::ElementsAre;
using testing::EndsWith;
using testing::errorOf;
using testing::HasSubstr;
using testing::onWindows;
using testing::StartsWith;
using testserver::Listener;
using testserver::Loopback;
using Resolve = Address::Resolve;

class Transport : public testing::Test {
protected:
    /// The listener has 127.0.0.1 alone: its port refuses on every other loopback address.
    void create(std::vector<std::string> addresses = {"127.0.0.1"}, bool pollBeforeSend = true) {
        runtime.hosts["db"] = std::move(addresses);
        auto remote =
            zemtc::make_auto<Address>(runtime.allocator, item, Resolve::All, "db", listener->port(), &runtime);
        socket.emplace(item, std::move(remote), pollBeforeSend, &runtime, nullptr);
    }

    void connect(std::uint32_t timeout = NO_TIMEOUT) { socket->connect(nullptr, timeout, keepAlive, tcp, nullptr); }

    testserver::Socket connectToPeer(bool pollBeforeSend = true) {
        create({"127.0.0.1"}, pollBeforeSend);
        connect();
        return *listener->accept();
    }

    /// Returns once the socket can be read, and takes nothing out of it.
    void awaitReadable() {
        while (errorOf([&] { socket->checkDropped(); }) == "no error" &&
               runtime.trace.find("MSG_PEEK was successful") == std::string::npos) {
            std::this_thread::yield();
        }
    }

    std::string remote() const { return "127.0.0.1:" + std::to_string(listener->port()); }
    std::string ends() const { return " {127.0.0.1:" + std::to_string(socket->getLocalPort()) + " -> " + remote(); }

    std::string details() {
        zemtc::ostringstream stream(runtime.allocator);
        socket->getDetails(stream);
        return stream.rdbuf()->str(runtime.allocator).c_str();
    }

    testing::NetworkRuntime runtime;
    Corvane::RuntimeItem item{runtime};
    std::optional<Listener> listener{std::in_place, Loopback::IPv4, 0, true, 10s};
    std::optional<SimpleClientSocket> socket;
    KeepAliveSettings keepAlive;
    TcpSocketSettings tcp;
    char buffer[8] = {};
    std::int64_t elapsed = -1;
};

TEST_F(Transport, AddressesComeInThePreferredOrder) {
    runtime.hosts["mixed"] = {"::1", "10.0.0.1", "::2", "10.0.0.2"};
    runtime.hosts["new"] = {"::1", "::2"};
    struct Case {
        const char* preference;
        const char* host;
        std::vector<std::string> order;
    };
    const Case cases[] = {
        {"FirstPreferIPv4", "mixed", {"10.0.0.1"}},
        {"FirstPreferIPv4", "new", {"::1"}},
        {"firstpreferipv6", "mixed", {"::1"}},
        {"ALL", "mixed", {"::1", "10.0.0.1", "::2", "10.0.0.2"}},
        {"unknown", "mixed", {"10.0.0.1", "10.0.0.2", "::1", "::2"}},
        {"IPv6First", "mixed", {"::1", "::2", "10.0.0.1", "10.0.0.2"}},
        {"IPv4Only", "mixed", {"10.0.0.1", "10.0.0.2"}},
        {"IPv6Only", "mixed", {"::1", "::2"}},
        {"ALL", "[::7]", {"::7"}},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.preference);
        Address address(item, Address::ResolveStringToEnum(row.preference), row.host, 40000, nullptr);
        std::vector<std::string> order;
        do {
            order.emplace_back(address.getAddressName().view());
            EXPECT_EQ(address.getPort(), 40000);
        } while (address.resolveNext());
        EXPECT_EQ(order, row.order);
        EXPECT_EQ(address.getAddressCount(), order.size());
        EXPECT_EQ(address.getAddressName().view(), order.back());
    }
    EXPECT_STREQ(Address::EnumToResolveString(Resolve{7}), "Unknown resolveHostName");
}

TEST_F(Transport, ALookUpThatFindsNothingRaises) {
    runtime.hosts["none"] = {};
    EXPECT_EQ(errorOf([&] { Address(item, Resolve::All, "none", 1, nullptr); }),
              "89001 Cannot resolve host name 'none' "s +
                  (onWindows ? "rc=11001: Host not found" : "rc=-2: Name or service not known"));
    EXPECT_THAT(errorOf([&] { Address(item, Resolve::IPv4Only, "::2", 1, nullptr); }),
                StartsWith("89001 Cannot resolve host name '::2' rc="));
    if (!onWindows)  // where no look-up ends so
    {
        EXPECT_EQ(errorOf([&] { AddrInfoList::throwLookupError("db", EAI_SYSTEM, EMFILE); }),
                  "89002 Cannot resolve host name 'db' rc=-11: System error, errno=24: Too many open files");
    }
}

TEST_F(Transport, AnAddressOfAnotherFamilyHasNeitherNameNorPort) {
    const sockaddr local{AF_UNIX, "socket"};
    const Address address(item, &local, sizeof local, nullptr);
    EXPECT_EQ(address.getFamily(), AF_UNIX);
    EXPECT_EQ(address.getHost().view(), "");
    EXPECT_EQ(address.getPort(), 0);
}

TEST_F(Transport, GoesOnToTheNextAddress) {
    runtime.traceEverything();
    create({"127.0.0.2", "127.0.0.1"});
    connect(20'000);
    const std::string port = std::to_string(listener->port());
    EXPECT_THAT(runtime.trace, StartsWith("OS RESOLVING HOST NAME: db\n"
                                          "getaddrinfo RESOLVED ADDRESS: 127.0.0.2\n"
                                          "getaddrinfo RESOLVED ADDRESS: 127.0.0.1\n"
                                          "APPLYING resolveHostName PREFERENCE: All\n"
                                          "SELECTED ADDRESS FOR db: 127.0.0.2\n"
                                          "RESOLVED ADDRESS COUNT: 2\n"
                                          "Trying to connect to 127.0.0.2:" +
                                          port + " with timeout 10000 and attempt(s) 0\n"));
    EXPECT_THAT(runtime.trace, HasSubstr("refused {127.0.0.2:" + port +
                                         "}\n"
                                         "SELECTED ADDRESS FOR db: 127.0.0.1\n"
                                         "Trying to connect to 127.0.0.1:" +
                                         port +
                                         " with timeout 10000 and attempt(s) 1\n"
                                         "System call 'connect' succeeded: 127.0.0.1:" +
                                         std::to_string(socket->getLocalPort()) + " -> db:" + port +
                                         "\nADDRESS RESOLVED TO: 127.0.0.1\nThe connection took "));
    EXPECT_THAT(runtime.trace, EndsWith(" milliseconds and 2 attempt(s)\n"));
}

TEST_F(Transport, ARefusalNamesTheHostOnlyWhenItWasTheOnlyOne) {
    const std::string refused =
        "89006 System call 'connect' failed, rc="s + (onWindows ? "10061" : "111") + ":Connection refused";
    create({"127.0.0.2"});
    EXPECT_EQ(errorOf([&] { connect(); }), refused + " {127.0.0.2:" + std::to_string(listener->port()) + "}");
    create({"127.0.0.2", "127.0.0.3"});
    EXPECT_EQ(errorOf([&] { connect(); }), refused);

    EXPECT_EQ(socket->getLocalPort(), 0);
    EXPECT_EQ(errorOf([&] { socket->send(buffer, 1, elapsed); }), "89008 Socket closed by peer");
    EXPECT_EQ(errorOf([&] { socket->receive(buffer, 1, elapsed); }), "89008 Socket closed by peer");
    EXPECT_EQ(errorOf([&] { socket->checkDropped(); }), "89008 Socket closed by peer");
}

TEST_F(Transport, AddressesShareTheConnectTimeout) {
    struct Case {
        std::uint32_t total;
        int wait;
    };
    for (const Case row : {Case{10'000, 3333}, {2000, 1000}, {NO_TIMEOUT, -1}, {0, 0}}) {
        std::vector<int> waits;
        runtime.hooks.poll = [&](short, int timeout) { waits.push_back(timeout); };
        create({"127.0.0.2", "127.0.0.3", "127.0.0.4"});
        EXPECT_NE(errorOf([&] { connect(row.total); }), "no error");
        EXPECT_THAT(waits, ElementsAre(row.wait, row.wait, row.wait));
    }
}

TEST_F(Transport, AHostThatDoesNotAnswerTimesOutWithoutAHostText) {
    listener.emplace(Loopback::IPv4, 0, false, 10s);
    create({"127.0.0.2", "127.0.0.1"});
    EXPECT_EQ(errorOf([&] { connect(1); }), "89009 Socket connect timeout (1000 ms)");
}

TEST_F(Transport, ALongTimeoutDoesNotBecomeAnEndlessOne) {
    std::vector<int> waits;
    runtime.hooks.poll = [&](short, int timeout) { waits.push_back(timeout); };
    create({"127.0.0.1"}, false);
    connect(3'000'000'000);
    for (const std::uint32_t timeout : {3'000'000'000U, 0U, NO_TIMEOUT}) {
        socket->setTimeout(timeout);
        socket->send(buffer, 1, elapsed);
    }
    EXPECT_THAT(waits, ElementsAre(INT32_MAX, INT32_MAX, -1, -1));
}

TEST_F(Transport, OnlyTheTuningOfKeepAliveMayFail) {
    std::vector<int> options;
    runtime.hooks.setOption = [&](int option, int) { options.push_back(option); };
    runtime.traceEverything();
    keepAlive = {.count = 1'000'000, .idle = 0, .interval = 4};
    connectToPeer();
    EXPECT_THAT(options, ElementsAre(SO_KEEPALIVE, TCP_KEEPCNT));
    EXPECT_THAT(runtime.trace, HasSubstr("NonBlockingSocket::setsockopt() ::setsockopt() call failed with return code "
                                         "-1, error code "s +
                                         (onWindows ? "100" : "22 (Invalid argument)\n")));

    testing::skipOnWindows("no option for the number of SYN packets");
    tcp.synCountSet = true;
    create();
    EXPECT_EQ(errorOf([&] { connect(); }),
              "89006 System call 'setsockopt' failed, rc=22:Invalid argument {" + remote() + "}");
}

TEST_F(Transport, ReceivesAPartOnlyWhenThatIsAllowed) {
    testserver::Socket peer = connectToPeer();
    peer.send("abc");
    EXPECT_EQ(socket->receive(buffer, sizeof buffer, Stream::Mode::NonBlocking, elapsed), 0);
    EXPECT_EQ(elapsed, 0);
    EXPECT_EQ(socket->receive(buffer, sizeof buffer, Stream::Mode::Blocking, elapsed), 3);

    peer.send("de");
    socket->setTimeout(20);
    EXPECT_EQ(errorOf([&] { socket->receive(buffer, 3, false, elapsed); }),
              "89012 Socket recv timeout (recv took longer than 20 ms; timeout configured by communicationTimeout or "
              "heartbeat)" +
                  ends() + "}");
    EXPECT_GE(elapsed, 20'000);
}

TEST_F(Transport, SendsMoreThanTheSystemTakesAtOnce) {
    testserver::Socket peer = connectToPeer();
    std::string sent = "a pattern of odd length";
    while (sent.size() < 10'000'000) {
        sent += sent;
    }
    std::string received(sent.size(), '\0');
    {
        std::size_t count = 0;
        const std::jthread reader([&] { peer.receive(received, count); });
        EXPECT_EQ(socket->send(sent.data(), sent.size(), elapsed), std::ssize(sent));
    }
    EXPECT_TRUE(received == sent);
}

#ifndef _WIN32
TEST_F(Transport, SignalsDoNotPutATimeoutOff) {
    const testserver::Socket peer = connectToPeer();
    const auto previous = std::signal(SIGUSR1, [](int) {});
    {
        const std::jthread profiler([target = pthread_self()](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                pthread_kill(target, SIGUSR1);
                std::this_thread::sleep_for(1ms);
            }
        });
        socket->setTimeout(100);
        EXPECT_THAT(errorOf([&] { socket->receive(buffer, 1, elapsed); }), StartsWith("89012"));
    }
    std::signal(SIGUSR1, previous);
}

TEST_F(Transport, SendingToAPeerThatHasGoneRaisesNoSignal) {
    static std::atomic<bool> wasRaised = false;
    const auto previous = std::signal(SIGPIPE, [](int) { wasRaised = true; });
    connectToPeer(/*pollBeforeSend=*/false).close();
    std::string error;
    testing::yieldUntil([&] { return (error = errorOf([&] { socket->send("y", 1, elapsed); })) != "no error"; });
    std::signal(SIGPIPE, previous);
    EXPECT_THAT(error, StartsWith("89006 System call 'send' failed, rc=32"));
    EXPECT_FALSE(wasRaised);
}
#endif

TEST_F(Transport, TheProbeLeavesDataInTheSocket) {
    runtime.traceEverything();
    testserver::Socket peer = connectToPeer();
    peer.send("x");
    awaitReadable();
    EXPECT_EQ(socket->send("y", 1, elapsed), 1);
    EXPECT_EQ(socket->receive(buffer, sizeof buffer, elapsed), 1);
    EXPECT_STREQ(buffer, "x");
    EXPECT_THAT(runtime.trace, EndsWith("doPollBeforeSendToDetectSocketDead poll returned true\n"
                                        "doPollBeforeSendToDetectSocketDead recv MSG_PEEK was successful\n"));
}

TEST_F(Transport, TheProbeFindsAPeerThatHasGone) {
    connectToPeer().close();
    awaitReadable();
    const std::string closed = "89013 Socket closed by peer" + ends() + "}";
    EXPECT_EQ(errorOf([&] { socket->checkDropped(); }), closed);
    EXPECT_EQ(errorOf([&] { socket->send("y", 1, elapsed); }), closed);
}

TEST_F(Transport, APeerThatHasGoneIsReportedBeforeAnAbort) {
    connectToPeer().close();
    awaitReadable();
    socket->abort();
    EXPECT_THAT(errorOf([&] { socket->send("y", 1, elapsed); }), StartsWith("89013 Socket closed by peer"));
}

TEST_F(Transport, DataThatNobodyReadsDoesNotDisturbTheWaitForRoom) {
    runtime.traceEverything();
    testserver::Socket peer = connectToPeer();
    peer.send("x");
    awaitReadable();
    int calls = 0;
    const testing::Replaced counted(runtime.hooks.transferCall, [&] { ++calls; });
    socket->setTimeout(100);
    const std::string large(64 << 20, 'y');
    EXPECT_THAT(errorOf([&] { socket->send(large.data(), large.size(), elapsed); }), StartsWith("89011"));
    EXPECT_LT(calls, 1000);
}

TEST_F(Transport, TheProbeNamesTheCallForWhichItFindsAReset) {
    testing::skipOnWindows("Wine shows a reset as an orderly end");
    const auto errorAfterReset = [&](auto call) {
        connectToPeer().reset();
        std::string error;
        testing::yieldUntil([&] { return (error = errorOf(call)) != "no error"; });
        return error;
    };
    EXPECT_THAT(errorAfterReset([&] { socket->checkDropped(); }),
                StartsWith("89006 System call 'recv' failed, rc=104"));
    EXPECT_THAT(errorAfterReset([&] { socket->send("y", 1, elapsed); }), StartsWith("89006 System call 'send' failed"));
}

TEST_F(Transport, WithoutTheProbeASendToAClosedPeerEndsInAnErrorAndNoSignal) {
    connectToPeer(false).close();
    EXPECT_THAT(errorOf([&] { socket->receive(buffer, 1, elapsed); }), StartsWith("89013"));
    socket->checkDropped();
    EXPECT_EQ(socket->send("y", 1, elapsed), 1);
    EXPECT_EQ(errorOf([&] {
                  while (true) {
                      socket->send("y", 1, elapsed);
                  }
              }),
              "89006 System call 'send' failed, rc="s +
                  (onWindows ? "10054:Connection reset by peer" : "32:Broken pipe") + ends() + "}");
}

TEST_F(Transport, AnAbortHoldsUntilItIsResetEvenWithDataWaiting) {
    testserver::Socket peer = connectToPeer();
    peer.send("x");
    socket->abort();
    socket->abort();
    const std::string aborted = "89010 Socket operation aborted by application request";
    EXPECT_EQ(errorOf([&] { socket->receive(buffer, 1, elapsed); }), aborted);
    EXPECT_EQ(errorOf([&] { socket->send("y", 1, elapsed); }), aborted);
    socket->resetAbort();
    EXPECT_EQ(socket->receive(buffer, 1, elapsed), 1);
}

TEST_F(Transport, DescribesItsServer) {
    struct Case {
        std::uint32_t id;
        std::string_view tenant;
        SiteType siteType;
        SMVRRole role;
        std::string text;
    };
    const Case cases[] = {
        {0x000FFFFF, "T1", SiteType::PRIMARY, SMVRRole::SOURCE, ""},
        {0xFFF00003, "", SiteType::NONE, SMVRRole::NONE,
         " TenantName:(none) SiteReplicationVolumeID:255:15:3 SiteType:NONE"},
        {0x02100005, "T1", SiteType::SECONDARY, SMVRRole::REPLICA,
         " TenantName:(T1) SiteReplicationVolumeID:2:1:5 SiteType:SECONDARY ReplicationRole:REPLICA"},
        {0x00000001, "T1", SiteType{-1}, SMVRRole{3},
         " TenantName:(T1) SiteReplicationVolumeID:0:0:1 SiteType:Unknown"},
    };
    connectToPeer();
    socket->setServerConnectionID(200001);
    socket->setSessionID(UINT64_MAX);
    for (const Case& row : cases) {
        Corvane::TopologyUpdateRecord record{Corvane::ServerSiteReplicaVolumeID(row.id), row.siteType, row.role};
        record.tenantName = row.tenant.data();
        record.tenantNameLength = static_cast<std::uint32_t>(row.tenant.size());
        socket->setLocation(zemtc::make_smart<Corvane::Location>(runtime.allocator, record, runtime.allocator));
        EXPECT_EQ(details(), ends() + row.text + " ConnectionID:200001 SessionID:18446744073709551615}");
    }
}

TEST(StopWatch, NeverTurnsALimitIntoNone) {
    using support::StopWatch;
    const std::uint64_t now = StopWatch().start;
    EXPECT_EQ(StopWatch::forTimeout(NO_TIMEOUT).remaining(), NO_TIMEOUT);
    EXPECT_FALSE(StopWatch(0, 0).expired());
    EXPECT_EQ(StopWatch(now - 1000, 10).remaining(), 0U);
    EXPECT_TRUE(StopWatch(now - 1000, 10).expired());
    EXPECT_EQ(StopWatch(now + 3'600'000, 10).remaining(), 10U) << "the clock was set back";
    EXPECT_EQ(StopWatch(UINT64_MAX).remaining(), NO_TIMEOUT - 1);
}

}  // namespace
}  // namespace Network
