#include "testserver/peer.hpp"

namespace testserver {

Peer::Connection::Connection(Socket accepted, const Script& script)
    : socket(std::move(accepted)), thread([this, &script] {
          try {
              script(socket);
          } catch (const PeerHasGone&) {  // NOLINT(bugprone-empty-catch): one of a script's two ends
          }
          socket.close();
          hasEnded = true;
      }) {}

Peer::Peer(Script script, std::chrono::milliseconds timeLimit)
    : m_script(std::move(script)), m_listener(Loopback::IPv4, 0, true, timeLimit), m_acceptor([this] {
          while (std::optional<Socket> socket = m_listener.accept()) {
              m_connections.remove_if([](const Connection& connection) { return connection.hasEnded.load(); });
              m_connections.emplace_back(std::move(*socket), m_script);
          }
      }) {}

Peer::~Peer() {
    m_listener.interrupt();
    m_acceptor.join();
    for (Connection& connection : m_connections) {
        connection.socket.interrupt();
    }
}

Bytes receiveExactly(Socket& socket, std::size_t count) {
    Bytes bytes(count, '\0');
    if (std::size_t received = 0; socket.receive(bytes, received) != Transfer::Done) {
        throw PeerHasGone();
    }
    return bytes;
}

Bytes receiveHttpHeader(Socket& socket) {
    Bytes header;
    while (!header.ends_with("\r\n\r\n")) {
        header += receiveExactly(socket, 1);
    }
    return header;
}

void sendAll(Socket& socket, ByteView bytes) {
    if (socket.send(bytes) != Transfer::Done) {
        throw PeerHasGone();
    }
}

void sendInPieces(Socket& socket, ByteView bytes, std::size_t size, std::chrono::microseconds pause) {
    for (std::size_t sent = 0; sent < bytes.size(); sent += size) {
        sendAll(socket, bytes.substr(sent, size));
        socket.awaitClose(pause);
    }
}

}  // namespace testserver
