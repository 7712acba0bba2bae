// Blocking TCP sockets on the loopback interface, none of whose calls waits longer than a limit.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>

#include "testserver/settings.hpp"

namespace testserver {

enum class Transfer { Done, Closed, Reset, TimedOut };

/// Not every machine has "::1": a test that needs it asks first, and skips itself.
bool isAvailable(Loopback loopback);

/// One thread uses a socket; any other may interrupt it. What the system refuses unexpectedly is thrown.
class Socket {
public:
    /// The client's side, for the server's own tests and for benchmarks.
    static Socket connectTo(Loopback loopback, std::uint16_t port, std::chrono::milliseconds timeLimit);

    Socket(int descriptor, std::chrono::milliseconds timeLimit);
    Socket(Socket&& other) noexcept;
    ~Socket();

    /// Fills the buffer; `received` says how far it came.
    Transfer receive(std::span<char> buffer, std::size_t& received);
    Transfer send(ByteView bytes);

    /// Waits, without reading, until the peer has gone or the time is over.
    Transfer awaitClose(std::chrono::microseconds time);

    /// Says without waiting whether the peer has gone.
    bool isAbandoned() const;

    /// 0 when the peer has gone already.
    std::uint16_t peerPort() const;

    /// Ends the call that waits, and makes all later ones end at once.
    void interrupt();

    void close();
    void reset();

private:
    friend class Listener;
    friend class ReservedPort;

    std::mutex m_closing;  // keeps `interrupt` from a descriptor whose number was given out again
    int m_descriptor;
#ifdef _WIN32
    std::chrono::milliseconds m_timeLimit;
    std::atomic<bool> m_interrupted = false;
#endif
};

/// A free port that is its owner's alone, also while nobody listens there and connects are refused: the system would
/// else give it to a test that runs beside this one. The owner's `Listener` can take it, and so can a program that sets
/// SO_REUSEADDR, as servers do.
class ReservedPort {
public:
    explicit ReservedPort(Loopback loopback);

    std::uint16_t number() const { return m_number; }

private:
    Socket m_socket;
    std::uint16_t m_number;
};

class Listener {
public:
    /// Port 0 takes a free one.
    Listener(Loopback loopback, std::uint16_t port, bool acceptsConnections, std::chrono::milliseconds timeLimit);

    std::uint16_t port() const { return m_port; }

    /// The next connection; nothing once the listener is interrupted.
    std::optional<Socket> accept();

    void interrupt() { m_socket.interrupt(); }
    void close();

private:
    Socket m_socket;
    std::chrono::milliseconds m_timeLimit;
    std::uint16_t m_port = 0;
    std::optional<Socket> m_backlogFiller;
};

}  // namespace testserver
