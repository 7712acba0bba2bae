#include "Interfaces/Corvane/impl/support/WebSocketChannel.hpp"

#include <memory>
#include <string>

// The socket header of the system must come before those of Poco.
// clang-format off
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include <Poco/Net/HTTPClientSession.h>
#include <Poco/Net/HTTPRequest.h>
#include <Poco/Net/HTTPResponse.h>
#include <Poco/Net/StreamSocketImpl.h>
#include <Poco/Net/WebSocket.h>
// clang-format on

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Network {
namespace {

using Poco::Net::WebSocket;
using SynchronizationClient::LockedScope;
using SynchronizationClient::SystemMutex;

/// Runs `step` and returns its result if the mutex is free; else returns false.
template <class Step>
bool unlessLocked(SystemMutex& mutex, Step step) {
    if (!mutex.tryLock()) {
        return false;
    }
    const LockedScope scope(mutex);
    mutex.unlock();  // the scope holds it now
    return step();
}

}  // namespace

/// The socket that Poco is given. It has a number, so that Poco takes it for connected, but no descriptor.
class WebSocketChannel::Carrier final : public Poco::Net::StreamSocketImpl {
public:
    explicit Carrier(WebSocketChannel& channel)
        : StreamSocketImpl(static_cast<poco_socket_t>(-2)), m_channel(channel) {}
    ~Carrier() override { reset(); }

    using StreamSocketImpl::receiveBytes;
    using StreamSocketImpl::sendBytes;

    int sendBytes(const void* buffer, int length, int /*flags*/) override {
        return guarded([&] {
            m_channel.write({static_cast<const char*>(buffer), static_cast<std::size_t>(length)});
            return length;
        });
    }

    int receiveBytes(void* buffer, int length, int /*flags*/) override {
        return guarded([&] {
            return static_cast<int>(m_channel.read({static_cast<char*>(buffer), static_cast<std::size_t>(length)}));
        });
    }

    void close() override {}

private:
    /// In the handshake Poco must see an exception of its own, and none of I/O: it would connect anew by itself.
    template <class Transfer>
    int guarded(Transfer transfer) {
        if (m_channel.m_webSocket) {
            return transfer();
        }
        if (!m_channel.m_handshakeFailure) {
            try {
                return transfer();
            } catch (...) {
                m_channel.m_handshakeFailure = std::current_exception();
            }
        }
        throw Poco::RuntimeException("The transport has failed");
    }

    WebSocketChannel& m_channel;
};

WebSocketChannel::WebSocketChannel(SimpleClientSocket& transport, const FileDescriptor& stopEvent)
    : m_transport(transport), m_stopEvent(stopEvent), m_unsent(transport.getAllocator()) {}

WebSocketChannel::~WebSocketChannel() = default;

void WebSocketChannel::shakeHands(std::string_view host, std::uint16_t port, std::string_view path,
                                  const Deadline& deadline) {
    using Poco::Net::HTTPRequest;
    m_deadline = &deadline;
    try {
        // A session that knows neither host nor proxy sends the path alone, and no credentials.
        const Poco::Net::StreamSocket socket(std::make_unique<Carrier>(*this).release());
        Poco::Net::HTTPClientSession session(socket);
        HTTPRequest request(HTTPRequest::HTTP_GET, std::string(path), HTTPRequest::HTTP_1_1);
        request.setHost(std::string(host), port);
        Poco::Net::HTTPResponse response;
        m_webSocket = zemtc::make_auto<WebSocket>(m_transport.getAllocator(), session, request, response);
    } catch (const Poco::Exception&) {
        if (!m_handshakeFailure) {
            throw;
        }
    }
    // Also when Poco is content: it takes a header that broke off for a whole one.
    if (m_handshakeFailure) {
        std::rethrow_exception(std::exchange(m_handshakeFailure, nullptr));
    }
}

// ---- Sending

bool WebSocketChannel::send(Opcode opcode, std::string_view payload, const Deadline& deadline) {
    const LockedScope scope(m_sendLock);
    if (!m_canSend) {
        return false;
    }
    sendFrame(opcode, payload, &deadline);
    return true;
}

bool WebSocketChannel::trySend(Opcode opcode, std::string_view payload) {
    return unlessLocked(m_sendLock, [&] {
        if (!flushWithoutWaiting() || !m_canSend) {
            return false;
        }
        sendFrame(opcode, payload, nullptr);
        return true;
    });
}

bool WebSocketChannel::tryFlush() {
    return unlessLocked(m_sendLock, [this] { return flushWithoutWaiting(); });
}

void WebSocketChannel::sendFrame(Opcode opcode, std::string_view payload, const Deadline* deadline) {
    m_deadline = deadline;
    m_webSocket->sendFrame(payload.data(), static_cast<int>(payload.size()),
                           WebSocket::FRAME_FLAG_FIN | static_cast<int>(opcode));
    m_canSend = opcode != Opcode::Close;
}

/// Gets the handshake's request, or one whole frame.
void WebSocketChannel::write(std::string_view bytes) {
    if (m_deadline == nullptr) {
        m_unsent.assign(bytes.begin(), bytes.end());
        flushWithoutWaiting();
        return;
    }
    while (!m_unsent.empty()) {
        m_unsent.erase(m_unsent.begin(), m_unsent.begin() + writeInTime({m_unsent.data(), m_unsent.size()}));
    }
    while (!bytes.empty()) {
        bytes.remove_prefix(writeInTime(bytes));
        m_canSend = bytes.empty();  // whatever followed a part of a frame would be read as its rest
    }
}

std::size_t WebSocketChannel::writeInTime(std::string_view bytes) {
    const std::size_t count =
        m_transport.sendSome(bytes.data(), bytes.size(), *m_deadline, m_transport.getAbortEvent());
    if (count == 0) {
        zemtc::raise(Network__ERR_NETWORK_SEND_TIMEOUT());
    }
    return count;
}

bool WebSocketChannel::flushWithoutWaiting() {
    while (!m_unsent.empty()) {
        const std::size_t count =
            m_transport.sendSome(m_unsent.data(), m_unsent.size(), Deadline::passed(), m_stopEvent);
        if (count == 0) {
            return false;
        }
        m_unsent.erase(m_unsent.begin(), m_unsent.begin() + count);
    }
    return true;
}

// ---- Receiving

std::optional<WebSocketChannel::Frame> WebSocketChannel::receive(std::span<char> buffer, Waiter& waiter) {
    m_waiter = &waiter;
    int flags = 0;
    const int length = m_webSocket->receiveFrame(buffer.data(), static_cast<int>(buffer.size()), flags);
    if (m_hasEnded) {
        return std::nullopt;  // Poco's answer is the same as for an empty fragment
    }
    return Frame{static_cast<Opcode>(flags & WebSocket::FRAME_OP_BITMASK),
                 {buffer.data(), static_cast<std::size_t>(length)}};
}

std::size_t WebSocketChannel::read(std::span<char> buffer) {
    if (m_unread.empty()) {
        if (buffer.size() >= sizeof m_readAhead) {
            return readFromTransport(buffer);
        }
        m_unread = {m_readAhead, readFromTransport(m_readAhead)};
    }
    const std::size_t count = m_unread.copy(buffer.data(), buffer.size());
    m_unread.remove_prefix(count);
    return count;
}

/// Returns 0 at the end of the stream, which in the handshake is an error.
std::size_t WebSocketChannel::readFromTransport(std::span<char> buffer) {
    std::size_t count = 0;
    if (!m_webSocket) {
        // The deadline is tested first: a peer that floods never makes a call wait.
        if (!m_deadline->hasPassed()) {
            count = m_transport.receiveSome(buffer.data(), buffer.size(), *m_deadline, m_stopEvent);
        }
        if (count == 0) {
            zemtc::raise(Network__ERR_NETWORK_RECV_TIMEOUT());
        }
        return count;
    }
    try {
        while (count == 0) {
            count = m_transport.receiveSome(buffer.data(), buffer.size(), m_waiter->beforeWait(), m_stopEvent);
        }
    } catch (const zemtc::exception& error) {
        if (error.error_no() != ERR_NETWORK_SOCKET_SHUTDOWN_wHOST) {
            throw;
        }
        error.mark_processed();
        m_hasEnded = true;
    }
    return count;
}

// ---- Failures

zemtc::string describeCurrentFailure(zemtc::allocator& allocator) {
    zemtc::string text(allocator);
    try {
        throw;
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        char message[1024] = "";
        if (const zemtc::exception_node* const first = error.begin()) {
            first->expand(message, sizeof message);
        }
        text.assign(message[0] != '\0' ? message : error.what());
    } catch (const Poco::Exception& error) {
        for (const Poco::Exception* link = &error; link != nullptr; link = link->nested()) {
            text.append(link != &error ? " : " : "").append(link->displayText().c_str());
        }
    } catch (const std::exception& error) {
        text.assign(error.what());
    }
    return text;
}

}  // namespace Network
