#pragma once

#include <functional>
#include <list>
#include <thread>

#include "testserver/socket.hpp"

namespace testserver {

/// Listens on 127.0.0.1, and runs a script for each connection on a thread of its own. The connection is closed when
/// the script returns or throws `PeerHasGone`.
class Peer {
public:
    using Script = std::function<void(Socket&)>;

    explicit Peer(Script script, std::chrono::milliseconds timeLimit = std::chrono::seconds(30));
    /// Interrupts the scripts and waits for them.
    ~Peer();

    std::uint16_t port() const { return m_listener.port(); }

private:
    struct Connection {
        Connection(Socket accepted, const Script& script);

        Socket socket;
        std::atomic<bool> hasEnded = false;
        std::jthread thread;
    };

    const Script m_script;
    Listener m_listener;
    std::list<Connection> m_connections;  // the accepting thread's, until that is joined
    std::thread m_acceptor;
};

// For scripts. These throw `PeerHasGone` when they can't finish.

struct PeerHasGone {};

Bytes receiveExactly(Socket& socket, std::size_t count);
/// Returns all up to and with the first blank line.
Bytes receiveHttpHeader(Socket& socket);
void sendAll(Socket& socket, ByteView bytes);
/// Pauses after each piece, or the network would join them again.
void sendInPieces(Socket& socket, ByteView bytes, std::size_t size = 1,
                  std::chrono::microseconds pause = std::chrono::microseconds(200));

}  // namespace testserver
