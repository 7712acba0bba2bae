#include "Interfaces/Corvane/impl/support/SimpleClientWebSocket.hpp"

#include <gmock/gmock.h>

#include <future>

#include "Interfaces/Corvane/impl/support/WebSocketBuffer.hpp"
#include "testing/network_runtime.hpp"
#include "testing/process_resources.hpp"
#include "testing/skip.hpp"
#include "testserver/websocket_stream.hpp"

namespace Network {
namespace {

using namespace std::chrono_literals;
using namespace testing;
using namespace testserver;

constexpr char RECEIVE_ENDED[] = "89203 WebSocket recv failed, socket has been disconnected";
constexpr char ABORTED[] = "89010 Socket operation aborted by application request";
constexpr std::size_t BUFFER_SIZE = 70'000;
/// More than the buffers of both ends' systems hold.
constexpr std::size_t HUGE_SIZE = 16 << 20;

/// Keeps all that any thread traces.
class SharedTrace : public Corvane::TracerSource, Corvane::Tracer {
public:
    SharedTrace() : Tracer(zemtc::allocator::global_allocator()) { getTraceStreamer().setFlags(0xFFFFFFF0); }
    ~SharedTrace() override { getTraceStreamer().cleanupCurrentThread(); }

    InterfacesCommon::TraceStreamer* getCurrentTraceStreamer() const override { return m_streamer; }

    std::string text() {
        const std::lock_guard lock(m_lock);
        return m_text;
    }

private:
    void write(const char* text, std::size_t length) override {
        const std::lock_guard lock(m_lock);
        m_text.append(text, length);
    }
    void flushTrace() override {}

    InterfacesCommon::TraceStreamer* m_streamer = &getTraceStreamer();
    std::mutex m_lock;
    std::string m_text;
};

Bytes patternOf(std::size_t size) {
    Bytes bytes = randomBytes(std::min<std::size_t>(size, 65521));
    while (bytes.size() < size) {
        bytes += bytes.substr(0, size - bytes.size());
    }
    return bytes;
}

/// Accepts the handshake, with `after` in the same segment, and then runs the script.
Peer::Script accepting(Peer::Script script, Bytes behind = "") {
    return [=](Socket& client) {
        sendAll(client, acceptanceOf(receiveHttpHeader(client)) + behind);
        script(client);
    };
}

void waitsForTheEnd(Socket& client) {
    client.awaitClose(30s);
}

void answersTheClose(Socket& client) {
    while (receiveFrame(client).first != Frame::Close) {
    }
}

class WebSocketTest : public Test {
protected:
    std::string connect(SimpleClientWebSocket& client, std::uint16_t port, std::uint32_t timeout = 30'000) {
        return errorOf([&] {
            client.connect(support::StopWatch(timeout), "/sql?a=b", ProxyInfo(item, {}, ""),
                           zemtc::string("127.0.0.1", runtime.allocator), port, nullptr);
            client.setTimeout(30'000);
        });
    }

    std::string connect(Peer::Script script, std::uint32_t pingTimeout = 0, std::uint32_t timeout = 30'000) {
        socket.reset();
        peer.emplace(std::move(script));
        return connect(socket.emplace(item, BUFFER_SIZE, pingTimeout, &trace), peer->port(), timeout);
    }

    /// Returns the bytes, or the error.
    std::string receive(std::size_t size, bool allowPartial = false) {
        Bytes bytes(size, '\0');
        std::int64_t elapsed = 0;
        const std::string error =
            errorOf([&] { bytes.resize(socket->receive(bytes.data(), size, allowPartial, elapsed)); });
        return error == "no error" ? bytes : error;
    }

    std::string send(ByteView bytes) {
        std::int64_t elapsed = 0;
        return errorOf([&] { socket->send(bytes.data(), bytes.size(), elapsed); });
    }

    /// Closes, and waits for the script's end.
    void finish() {
        socket.reset();
        peer.reset();
    }

    NetworkRuntime runtime;
    Corvane::RuntimeItem item{runtime};
    SharedTrace trace;
    std::optional<Peer> peer;
    std::optional<SimpleClientWebSocket> socket;
};

TEST_F(WebSocketTest, TheBufferKeepsTheOrderWhileItWrapsAndGrows) {
    WebSocketBuffer buffer(runtime.allocator, 100);
    const Bytes all = patternOf(20'000);
    Bytes taken;
    std::size_t allocations = 0;
    for (std::size_t put = 0, step = 0; taken.size() < all.size(); ++step) {
        EXPECT_EQ(buffer.waitForRoom(Deadline::passed()), put - taken.size() < 100);
        if (put - taken.size() < 100) {
            const ByteView piece = ByteView(all).substr(put, step * 7 % 101);
            buffer.append(piece);
            put += piece.size();
        }
        char piece[64];
        taken.append(piece, buffer.take(piece, step * 5 % 64).count);
        allocations = step == 200 ? runtime.allocator.allocations() : allocations;
    }
    EXPECT_EQ(taken, all);
    EXPECT_EQ(runtime.allocator.allocations(), allocations);
}

TEST_F(WebSocketTest, SendsOneFrameForACallAndClosesInOrder) {
    Bytes handshake;
    std::promise<Bytes> frames;
    const auto records = [&](Socket& client) {
        sendAll(client, acceptanceOf(handshake = receiveHttpHeader(client)));
        Bytes all;
        for (int count = 0; count < 4; ++count) {
            all += receiveFrame(client).bytes();
        }
        frames.set_value(all);
    };
    ASSERT_EQ(connect(records), "no error");
    EXPECT_NE(socket->getLocalPort(), 0);
    const Bytes large = patternOf(200'000);
    for (const Bytes& bytes : {Bytes("a"), Bytes(), large.substr(0, 126), large}) {
        EXPECT_EQ(send(bytes), "no error");
    }
    socket->close();
    EXPECT_EQ(send("late"), "89203 WebSocket send failed, socket has been disconnected");
    EXPECT_TRUE(frames.get_future().get() == fromHex("820161827e007e") + large.substr(0, 126) +
                                                 fromHex("827f0000000000030d40") + large + fromHex("880203e8"));
    finish();
    EXPECT_THAT(handshake, StartsWith("GET /sql?a=b HTTP/1.1\r\nHost: 127.0.0.1:"));
}

TEST_F(WebSocketTest, EveryFrameButThoseForControlIsData) {
    const Bytes frames = Frame{Frame::Text, "a"}.bytes() + Frame{0x02, "b"}.bytes() + Frame{Frame::More}.bytes() +
                         Frame{Frame::Pong, "no"}.bytes() + Frame{Frame::Last}.bytes() + Frame{0x83, "c"}.bytes() +
                         fromHex("82810100000065") + Frame{Frame::Binary, Bytes(126, 'e')}.bytes();
    const Bytes close = Frame{Frame::Close}.bytes() + Frame{Frame::Binary, "too late"}.bytes();
    for (const std::size_t behind : {std::size_t{0}, std::size_t{4}, frames.size()}) {
        connect(accepting([&](Socket& client) { sendInPieces(client, frames.substr(behind) + close); },
                          frames.substr(0, behind)));
        EXPECT_EQ(receive(0), "");
        EXPECT_EQ(receive(129), "abcd" + Bytes(125, 'e'));
        EXPECT_EQ(receive(9, true), "e");
        EXPECT_EQ(receive(1), RECEIVE_ENDED);
        finish();
    }
    EXPECT_THAT(trace.text(), AllOf(HasSubstr("close flag: Y"), HasSubstr("server ponged (2 bytes)")));
}

TEST_F(WebSocketTest, AnEndedSessionIsNoticedBeforeASendOnceItsDataIsTaken) {
    connect(accepting([](Socket& client) {
        sendAll(client, Frame{Frame::Binary, "data"}.bytes() + Frame{Frame::Close}.bytes());
        waitsForTheEnd(client);
    }));
    while (trace.text().find("close flag: Y") == Bytes::npos) {
        std::this_thread::yield();
    }
    EXPECT_TRUE(socket->checkDropped());
    EXPECT_EQ(send("x"), "no error");
    EXPECT_EQ(receive(4), "data");
    EXPECT_EQ(send("x"), "89203 WebSocket send failed, socket has been disconnected");
}

TEST_F(WebSocketTest, ABrokenOrOversizedFrameEndsTheSessionAfterTheBytesBeforeIt) {
    const Bytes largest = Frame{Frame::Binary, patternOf(BUFFER_SIZE)}.bytes();
    std::vector<Bytes> cases = {Frame{Frame::Binary, Bytes(BUFFER_SIZE + 1, 'x')}.bytes(),
                                fromHex("827fffffffffffffffff")};
    for (std::size_t length = 0; length < 12; ++length) {
        cases.push_back(largest.substr(0, length));
    }
    for (const Bytes& bad : cases) {
        connect(accepting([&](Socket& client) { sendAll(client, largest + bad); }));
        EXPECT_TRUE(largest.ends_with(receive(BUFFER_SIZE)));
        EXPECT_EQ(receive(1), RECEIVE_ENDED);
        finish();
    }
    EXPECT_THAT(trace.text(), AllOf(HasSubstr("close flag: N"), HasSubstr("error: WebSocket Exception: Insufficient")));
}

TEST_F(WebSocketTest, AnswersPings) {
    const auto pings = [](Socket& client) {
        for (const Bytes& payload : {Bytes("hello"), Bytes(), Bytes(300, 'x')}) {
            sendAll(client, Frame{Frame::Ping, payload}.bytes());
            EXPECT_EQ(receiveFrame(client).bytes(),
                      (Frame{Frame::Pong, payload.empty() ? Bytes(1, '\0') : payload}.bytes()));
        }
        sendAll(client, Frame{Frame::Binary, "done"}.bytes());
    };
    connect(accepting(pings));
    EXPECT_EQ(receive(4), "done");
}

TEST_F(WebSocketTest, PingsInAPauseAtAnyByteOfAFrameAndReadsOn) {
    const Bytes payload = Frame{Frame::Close}.bytes() + Bytes(124, 'x');
    const auto pauses = [&](Socket& client) {
        const Bytes frame = Frame{Frame::Binary, payload}.bytes();
        for (std::size_t index = 0; index < 8; ++index) {
            EXPECT_EQ(toHex(receiveFrame(client).bytes()), "890100");
            sendAll(client, frame.substr(index, index < 7 ? 1 : Bytes::npos));
        }
        answersTheClose(client);
    };
    connect(accepting(pauses), 5);
    EXPECT_EQ(receive(payload.size()), payload);
    finish();
    EXPECT_THAT(trace.text(), HasSubstr("timed out (5ms), sending 1 byte ping #8\n"));
}

TEST_F(WebSocketTest, AFloodStaysInTheNetworkWhilePingsGoOn) {
    const Bytes all = patternOf(HUGE_SIZE);
    std::promise<void> pinged;
    const auto floods = [&](Socket& client) {
        const WebSocketSettings settings{.largestFrame = 60'001};
        const std::jthread flood([&] { WebSocketStream(client, settings).send(all); });
        for (int count = 0; count < 10; ++count) {
            receiveFrame(client);
        }
        pinged.set_value();
        answersTheClose(client);
    };
    connect(accepting(floods), 5);
    pinged.get_future().wait();
    const Bytes first = receive(all.size(), true);
    EXPECT_LT(first.size(), 2 * BUFFER_SIZE);
    EXPECT_TRUE(first + receive(all.size() / 2 - first.size()) == all.substr(0, all.size() / 2));
    finish();
}

TEST_F(WebSocketTest, ReadsOnWhileItSendsAndOwesThePongUntilTheFrameIsOut) {
    const Bytes all = patternOf(HUGE_SIZE);
    const auto writesFirst = [&](Socket& client) {
        const Bytes header = receiveExactly(client, 14);
        const Bytes pong = Frame{Frame::Pong, Bytes(60'000, 'x')}.bytes();
        sendAll(client, Frame{Frame::Ping, "first"}.bytes() + Frame{Frame::Ping, "latest"}.bytes());
        for (std::size_t sent = 0; sent < HUGE_SIZE; sent += pong.size()) {
            sendAll(client, pong);
        }
        receiveExactly(client, fromBigEndian(header.substr(2, 8)));
        sendAll(client, Frame{Frame::Binary, receiveFrame(client).payload}.bytes());
    };
    connect(accepting(writesFirst));
    EXPECT_EQ(send(all), "no error");
    EXPECT_EQ(receive(9, true), "latest");
    finish();
}

TEST_F(WebSocketTest, TimeLimitsCoverWholeCallsAndABrokenFrameIsTheLast) {
    connect(accepting([](Socket& client) { sendInPieces(client, Bytes(9999, '\1'), 3, 5ms); }));
    socket->setTimeout(100);
    EXPECT_EQ(receive(3000), "89009 Socket connect timeout (100 ms)");
    EXPECT_EQ(send(Bytes(HUGE_SIZE, 'x')), "89009 Socket connect timeout (100 ms)");
    EXPECT_EQ(send("x"), "89203 WebSocket send failed, socket has been disconnected");
}

TEST_F(WebSocketTest, AConcurrentAbortEndsCallsUntilItIsReset) {
    std::promise<void> sending;
    const auto echoesOnce = [&](Socket& client) {
        sendAll(client, receiveFrame(client).bytes());
        receiveExactly(client, 1);
        sending.set_value();
        waitsForTheEnd(client);
    };
    connect(accepting(echoesOnce));
    socket->setTimeout(0);
    auto call = std::async(std::launch::async, [&] { return receive(1); });
    while (trace.text().find("waiting on semaphore") == Bytes::npos) {
        std::this_thread::yield();
    }
    socket->abort();
    EXPECT_EQ(call.get(), ABORTED);
    EXPECT_EQ(receive(1), ABORTED);
    EXPECT_EQ(send("no"), ABORTED);

    socket->resetAbort();
    EXPECT_EQ(send("yes"), "no error");
    EXPECT_EQ(receive(3), "yes");
    call = std::async(std::launch::async, [&] { return send(Bytes(HUGE_SIZE, 'x')); });
    sending.get_future().wait();
    socket->abort();
    EXPECT_EQ(call.get(), ABORTED);
    finish();
}

TEST_F(WebSocketTest, TellsWhyAHandshakeFails) {
    const std::pair<Bytes, std::string> cases[] = {
        {"HTTP/1.1 404 Not Found\r\n\r\n", "WebSocket Exception: Cannot upgrade to WebSocket connection: Not Found"},
        {"HTTP/1.1 101 Yes\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: x\r\n\r\n",
         "WebSocket Exception: Invalid or missing Sec-WebSocket-Accept"},
        {"SSH-2.0-server\r\n\r\n", "Malformed message"},
    };
    for (const auto& row : cases) {
        EXPECT_THAT(connect([&](Socket& client) { receiveHttpHeader(client), sendAll(client, row.first); }),
                    StartsWith("89200 WebSocket error: " + row.second));
        EXPECT_FALSE(socket->isConnected());
        EXPECT_EQ(receive(1), RECEIVE_ENDED);
        EXPECT_THAT(send("x"), StartsWith("89203 "));
    }
    for (std::size_t missing = 1; missing <= 129; ++missing) {
        const auto closesEarly = [missing](Socket& client) {
            const Bytes answer = acceptanceOf(receiveHttpHeader(client));
            sendAll(client, answer.substr(0, answer.size() - missing));
        };
        EXPECT_THAT(connect(closesEarly), StartsWith("89200 WebSocket error: Socket closed by peer {")) << missing;
    }

    const Peer::Script drips = [](Socket& client) {
        sendInPieces(client, "HTTP/1.1 101 Yes\r\nA: " + Bytes(8000, 'x'), 1, 5ms);
    };
    const Peer::Script floods = [](Socket& client) {
        while (client.send("HTTP/1.1 100 Continue\r\n\r\n") == Transfer::Done) {
        }
    };
    for (const Peer::Script& script : {Peer::Script(waitsForTheEnd), drips, floods}) {
        EXPECT_EQ(connect(script, 0, 100), "89009 Socket connect timeout (100 ms)");
    }
}

TEST_F(WebSocketTest, SurvivesALackOfMemoryAtAnyPoint) {
    peer.emplace([](Socket& client) {
        sendAll(client, acceptanceOf(receiveHttpHeader(client)) + Frame{Frame::Ping, Bytes(99, 'p')}.bytes());
        sendAll(client, Frame{Frame::Binary, "data"}.bytes());
        answersTheClose(client);
    });
    std::string outcome;
    for (unsigned int count = 1; outcome != "data"; ++count) {
        ASSERT_LT(count, 200U);
        runtime.allocator.failFrom(count);
        errorOf([&] {
            if (connect(socket.emplace(item, BUFFER_SIZE, 0, nullptr), peer->port()) == "no error") {
                outcome = receive(4);
            }
        });
        socket.reset();
        runtime.allocator.stopFailing();
    }
}

TEST_F(WebSocketTest, AThousandConcurrentSessionsLeaveNothingBehind) {
    const auto storm = [this](int sessionsOfEach) {
        const Peer echo(accepting([](Socket& client) {
            for (Frame frame; (frame = receiveFrame(client)).first != Frame::Close;) {
                if (frame.first == Frame::Binary) {
                    sendAll(client, Frame{Frame::Ping, "?"}.bytes() + frame.bytes());
                }
            }
        }));
        const Peer deaf(accepting(waitsForTheEnd, Frame{Frame::Binary, "x"}.bytes()));
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 8; ++thread) {
            threads.emplace_back([&] {
                for (int round = 0; round < sessionsOfEach; ++round) {
                    SimpleClientWebSocket client(item, 1000, 1, &trace);
                    ASSERT_EQ(connect(client, (round % 124 == 3 || round % 8 == 2 ? deaf : echo).port()), "no error");
                    const std::jthread aborter =
                        round % 2 == 0 ? std::jthread([&] { client.abort(); }) : std::jthread();
                    char byte = 'x';
                    std::int64_t elapsed = 0;
                    EXPECT_THAT(errorOf([&] { client.send(&byte, 1, elapsed), client.receive(&byte, 1, elapsed); }),
                                AnyOf("no error", round % 2 == 0 ? ABORTED : ""));
                }
            });
        }
    };
    storm(1);
    const std::size_t blocks = runtime.allocator.liveBlocks();
    const std::ptrdiff_t descriptors = countDescriptors();
    const std::ptrdiff_t threads = countThreads();
    storm(onWindows ? 10 : 125);  // under Wine each call of a socket goes through one server process
    EXPECT_EQ(runtime.allocator.liveBlocks(), blocks);
    EXPECT_EQ(countDescriptors(), descriptors);
    for (const support::StopWatch watch(10'000); countThreads() > threads && !watch.expired();) {
        std::this_thread::yield();
    }
    EXPECT_LE(countThreads(), threads);
}

}  // namespace
}  // namespace Network
