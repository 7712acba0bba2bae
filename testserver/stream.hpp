// The bytes of a connection, so that layers such as TLS can stand between a conversation and its socket.
#pragma once

#include "testserver/socket.hpp"

namespace testserver {

class Stream {
public:
    virtual ~Stream() = default;

    /// Fills the buffer; `received` says how far it came. After a time-out with nothing received it can be called
    /// again.
    virtual Transfer receive(std::span<char> buffer, std::size_t& received) = 0;
    virtual Transfer send(ByteView bytes) = 0;

    /// Tells the client that nothing more will come, where the layer has a message for that.
    virtual Transfer takeLeave() { return Transfer::Done; }
};

/// The lowest layer.
class SocketStream final : public Stream {
public:
    explicit SocketStream(Socket& socket) : m_socket(socket) {}

    Transfer receive(std::span<char> buffer, std::size_t& received) override {
        return m_socket.receive(buffer, received);
    }
    Transfer send(ByteView bytes) override { return m_socket.send(bytes); }

private:
    Socket& m_socket;
};

}  // namespace testserver
