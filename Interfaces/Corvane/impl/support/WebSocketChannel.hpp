#pragma once

#include <exception>
#include <optional>
#include <span>
#include <string_view>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/support/SimpleClientSocket.hpp"
#include "zemt/vector.hpp"

namespace Poco::Net {
class WebSocket;
}

namespace Network {

/// The frames of a WebSocket (RFC 6455). Poco shakes hands and codes the frames; all bytes travel over our transport,
/// whose errors pass through. One thread receives, and any may send.
class WebSocketChannel {
public:
    enum class Opcode { Binary = 2, Close = 8, Ping = 9, Pong = 10 };

    struct Frame {
        Opcode opcode;  ///< Any of the sixteen.
        std::string_view payload;
    };

    /// What a receive does in its pauses, which never end it.
    class Waiter {
    public:
        /// Does what is due, and returns the time at which it wants to be called again.
        virtual Deadline beforeWait() = 0;

    protected:
        ~Waiter() = default;
    };

    /// The transport must be connected. It and `stopEvent` must outlive the channel.
    WebSocketChannel(SimpleClientSocket& transport, const FileDescriptor& stopEvent);
    ~WebSocketChannel();

    /// The first call. Throws a time-out of the transport when the deadline passes, and Poco's exceptions.
    void shakeHands(std::string_view host, std::uint16_t port, std::string_view path, const Deadline& deadline);

    /// Sends a frame of at most 1 GB. Throws ERR_NETWORK_SEND_TIMEOUT when the deadline passes. The transport's `abort`
    /// ends it too. Returns false, having sent nothing, after the close frame and after a frame that broke off.
    bool send(Opcode opcode, std::string_view payload, const Deadline& deadline);

    /// Sends a frame if that takes no waiting, neither for another sender nor for room, and returns whether it did.
    /// What the network doesn't take of a frame is kept, and goes out before the next one. Ignores `abort`.
    bool trySend(Opcode opcode, std::string_view payload);
    /// Likewise for the rest that was kept. Returns true when none is left.
    bool tryFlush();

    /// Returns the next frame, whose payload lies in `buffer`, or nothing at the end of the stream. Throws
    /// ERR_NETWORK_SOCKET_ABORTED once `stopEvent` is set, and Poco's exceptions for a frame that is cut off or too
    /// large.
    std::optional<Frame> receive(std::span<char> buffer, Waiter& waiter);

private:
    class Carrier;

    void sendFrame(Opcode opcode, std::string_view payload, const Deadline* deadline);
    bool flushWithoutWaiting();

    // What Poco calls.
    void write(std::string_view bytes);
    std::size_t read(std::span<char> buffer);

    std::size_t writeInTime(std::string_view bytes);
    std::size_t readFromTransport(std::span<char> buffer);

    SimpleClientSocket& m_transport;
    const FileDescriptor& m_stopEvent;
    zemtc::auto_ptr<Poco::Net::WebSocket> m_webSocket;  ///< Null during the handshake.
    std::exception_ptr m_handshakeFailure;              ///< Kept here, since Poco's streams would swallow it.

    SynchronizationClient::SystemMutex m_sendLock;  ///< Guards the next three. Only `send` waits while it holds it.
    const Deadline* m_deadline = nullptr;           ///< Of the running handshake or `send`; null for `trySend`.
    zemtc::vector<char> m_unsent;
    bool m_canSend = true;

    // The receiving thread's.
    Waiter* m_waiter = nullptr;
    bool m_hasEnded = false;
    char m_readAhead[4096];     ///< Poco asks for each field of a frame's header apart.
    std::string_view m_unread;  ///< In `m_readAhead`.
};

/// Returns the text of the exception that is being handled: one of ours, of Poco or of the standard library.
zemtc::string describeCurrentFailure(zemtc::allocator& allocator);

/// Runs a step whose failure nobody is left to hear of.
template <class Step>
void ignoringFailure(Step step) noexcept {
    try {
        step();
    } catch (const zemtc::exception& error) {
        error.ignore_on_purpose();
    } catch (...) {  // NOLINT(bugprone-empty-catch): it would end the process
    }
}

}  // namespace Network
