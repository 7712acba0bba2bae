#include "testserver/websocket_stream.hpp"

#include <stdexcept>

#include <openssl/sha.h>

namespace testserver {
namespace {

Bytes valueOf(const Bytes& header, const std::string& name) {
    const std::size_t line = header.find("\r\n" + name + ": ");
    const std::size_t start = line + name.size() + 4;
    return line == Bytes::npos ? "" : header.substr(start, header.find('\r', start) - start);
}

Frame receiveRestOfFrame(Socket& socket, std::uint8_t first) {
    const std::uint64_t second = fromBigEndian(receiveExactly(socket, 1));
    if ((first & 0x70) != 0 || (second & 0x80) == 0) {
        throw std::runtime_error("a frame without a mask, or with reserved bits");
    }
    std::uint64_t length = second & 0x7F;
    if (length >= 126) {
        length = fromBigEndian(receiveExactly(socket, length == 126 ? 2 : 8));
    }
    const Bytes mask = receiveExactly(socket, 4);
    Frame frame{first, receiveExactly(socket, length)};
    char* const payload = frame.payload.data();
    const char* const key = mask.data();
    for (std::size_t index = 0; index < length; ++index) {
        payload[index] = static_cast<char>(payload[index] ^ key[index % 4]);
    }
    return frame;
}

}  // namespace

Bytes Frame::bytes() const {
    const std::uint64_t length = payload.size();
    const int width = length < 126 ? 0 : length < 0x10000 ? 2 : 8;
    Bytes bytes{static_cast<char>(first), static_cast<char>(width == 0 ? length : width == 2 ? 126 : 127)};
    for (int index = width; index-- > 0;) {
        bytes += static_cast<char>(length >> 8 * index);
    }
    return bytes += payload;
}

Bytes acceptanceOf(const Bytes& handshake) {
    const Bytes key = valueOf(handshake, "Sec-WebSocket-Key");
    if (!handshake.starts_with("GET /") || valueOf(handshake, "Host").empty() || key.size() != 24 ||
        valueOf(handshake, "Upgrade") != "websocket" || valueOf(handshake, "Connection") != "Upgrade" ||
        valueOf(handshake, "Sec-WebSocket-Version") != "13" || handshake.find("Authorization") != Bytes::npos) {
        throw std::runtime_error("no handshake of a WebSocket, or one with credentials");
    }
    const Bytes text = key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
    Bytes digest(SHA_DIGEST_LENGTH, '\0');
    SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(),
         reinterpret_cast<unsigned char*>(digest.data()));
    return "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: " +
           toBase64(digest) + "\r\n\r\n";
}

Frame receiveFrame(Socket& socket) {
    return receiveRestOfFrame(socket, static_cast<std::uint8_t>(receiveExactly(socket, 1)[0]));
}

Transfer WebSocketStream::shakeHands() {
    try {
        const Bytes handshake = receiveHttpHeader(m_socket);
        if (m_settings.noteHandshake) {
            m_settings.noteHandshake(handshake);
        }
        m_isOpen = true;
        return m_socket.send(acceptanceOf(handshake));
    } catch (const PeerHasGone&) {
        return Transfer::Closed;
    }
}

Transfer WebSocketStream::takeFrame() {
    char first = 0;
    std::size_t received = 0;
    if (const Transfer state = m_socket.receive({&first, 1}, received); state != Transfer::Done) {
        return state;
    }
    Frame frame;
    try {
        frame = receiveRestOfFrame(m_socket, static_cast<std::uint8_t>(first));
    } catch (const PeerHasGone&) {
        // A server that is stopped cuts off whatever is under way, and a pong may be so at any time.
        if (static_cast<std::uint8_t>(first) != Frame::Binary) {
            return Transfer::Closed;
        }
        throw std::runtime_error("a frame that isn't whole");
    }
    if (m_settings.noteFrame) {
        m_settings.noteFrame(frame);
    }
    switch (frame.first) {
    case Frame::Binary:
        m_payload = std::move(frame.payload);
        m_taken = 0;
        return Transfer::Done;
    case Frame::Ping: return m_socket.send(Frame{Frame::Pong, frame.payload}.bytes());
    case Frame::Pong: return Transfer::Done;
    case Frame::Close: m_socket.send(frame.bytes()); return Transfer::Closed;
    default: throw std::runtime_error("a frame that is neither a whole binary message nor for control");
    }
}

Transfer WebSocketStream::receive(std::span<char> buffer, std::size_t& received) {
    Transfer state = m_isOpen ? Transfer::Done : shakeHands();
    for (received = 0; state == Transfer::Done && received < buffer.size();) {
        if (m_taken == m_payload.size()) {
            state = takeFrame();
        } else {
            const std::size_t count = m_payload.copy(&buffer[received], buffer.size() - received, m_taken);
            m_taken += count;
            received += count;
        }
    }
    return state;
}

Transfer WebSocketStream::send(ByteView bytes) {
    Transfer state = Transfer::Done;
    for (std::uint8_t opcode = 2; state == Transfer::Done && !bytes.empty(); opcode = 0) {
        const ByteView piece = bytes.substr(0, m_settings.largestFrame);
        bytes.remove_prefix(piece.size());
        const std::uint8_t last = bytes.empty() ? Frame::Last : Frame::More;
        state = m_socket.send(m_settings.interrupts
                                  ? Frame{opcode, Bytes(piece)}.bytes() + Frame{Frame::Ping, "hello"}.bytes() +
                                        Frame{last}.bytes()
                                  : Frame{static_cast<std::uint8_t>(last | opcode), Bytes(piece)}.bytes());
    }
    return state;
}

}  // namespace testserver
