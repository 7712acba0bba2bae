// The server's side of a WebSocket. A test that wants a peer that misbehaves scripts a `Peer` with the free functions.
#pragma once

#include "testserver/peer.hpp"
#include "testserver/stream.hpp"
#include "testserver/websocket_settings.hpp"

namespace testserver {

/// Returns the answer 101 to a client's handshake. Throws `std::runtime_error` when that is none.
Bytes acceptanceOf(const Bytes& handshake);

/// Returns the client's next frame. Throws `std::runtime_error` for one that isn't masked or has reserved bits, and
/// `PeerHasGone` for one that isn't whole.
Frame receiveFrame(Socket& socket);

/// The first `receive` shakes hands. Pings and the close frame are answered. What breaks the rules is thrown.
class WebSocketStream final : public Stream {
public:
    WebSocketStream(Socket& socket, const WebSocketSettings& settings) : m_socket(socket), m_settings(settings) {}

    Transfer receive(std::span<char> buffer, std::size_t& received) override;
    Transfer send(ByteView bytes) override;
    Transfer takeLeave() override { return m_socket.send(Frame{Frame::Close}.bytes()); }

private:
    Transfer shakeHands();
    Transfer takeFrame();

    Socket& m_socket;
    const WebSocketSettings& m_settings;
    bool m_isOpen = false;
    Bytes m_payload;
    std::size_t m_taken = 0;  // of the payload
};

}  // namespace testserver
