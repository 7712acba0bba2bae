#include "Interfaces/Corvane/impl/support/SimpleClientWebSocket.hpp"

#include <utility>

#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/AddScopeTime.hpp"
#include "Interfaces/Corvane/impl/support/Proxy.hpp"
#include "Interfaces/Corvane/impl/support/ProxyRequests.hpp"
#include "Interfaces/Corvane/impl/support/WebSocketRecvThread.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "zemt/raise.hpp"

namespace Network {
namespace {

using InterfacesCommon::TracedCall;
using Opcode = WebSocketChannel::Opcode;

// In milliseconds.
constexpr std::uint32_t DEFAULT_CONNECT_TIMEOUT = 30'000;
constexpr std::uint32_t DEFAULT_HANDSHAKE_TIMEOUT = 60'000;
constexpr std::uint32_t CLOSE_TIMEOUT = 1000;

/// Poco adds the header's length to the payload's in an int.
constexpr std::size_t LARGEST_FRAME = std::size_t{1} << 30;

/// The status 1000.
constexpr std::string_view NORMAL_CLOSURE = "\x03\xE8";

[[noreturn]] void throwSocketTimeout(std::uint32_t timeout) {
    zemtc::raise(Network__ERR_NETWORK_CONNECT_TIMEOUT(), zemtc::message_argument("timeout", timeout));
}

[[noreturn]] void throwDisconnected(const char* mode) {
    zemtc::raise(Network__ERR_NETWORK_WEBSOCKET_FAIL_DISCONNECT(), zemtc::msgarg_text("mode", mode));
}

[[noreturn]] void throwWebSocketError(const char* text) {
    zemtc::raise(Network__ERR_NETWORK_WEBSOCKET_ERROR(), zemtc::msgarg_text("msg", text));
}

bool isTimeout(int number) noexcept {
    return number == ERR_NETWORK_CONNECT_TIMEOUT || number == ERR_NETWORK_SEND_TIMEOUT ||
           number == ERR_NETWORK_RECV_TIMEOUT;
}

}  // namespace

SimpleClientWebSocket::SimpleClientWebSocket(const Corvane::RuntimeItem& item, std::size_t bufferSize,
                                             std::uint32_t pingTimeout, const Corvane::TracerSource* tracerSource)
    : RuntimeItem(item),
      m_bufferSize(bufferSize),
      m_pingTimeout(pingTimeout),
      m_forkCount(getRuntime().getForkCount()),
      m_tracerSource(tracerSource),
      m_buffer(zemtc::make_auto<WebSocketBuffer>(getAllocator(), getAllocator(), bufferSize)) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::SimpleClientWebSocket", this);
}

SimpleClientWebSocket::~SimpleClientWebSocket() {
    close();
}

void SimpleClientWebSocket::throwFailureOf(const char* operation, std::uint32_t timeout) const {
    try {
        throw;
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        if (error.error_no() == ERR_NETWORK_SOCKET_ABORTED) {
            throw;
        }
        if (isTimeout(error.error_no())) {
            error.mark_processed();
            TRACE_LINE(m_tracerSource, METHOD_ERROR, "WebSocket::" << operation << "() - timeout exceeded");
            throwSocketTimeout(timeout);
        }
        throwWebSocketError(describeCurrentFailure(getAllocator()).c_str());
    } catch (const std::exception&) {
        throwWebSocketError(describeCurrentFailure(getAllocator()).c_str());
    }
}

// ---- Connecting

void SimpleClientWebSocket::connect(const support::StopWatch& watch, std::string_view path, const ProxyInfo& proxy,
                                    const zemtc::string& host, std::uint16_t port, std::int64_t* elapsed) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::connect", this);
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "timeout=" << watch.limit);
    checkHttpTarget(host.view());
    if (!fitsRequestLine(path)) {
        throwWebSocketError("Invalid character in the URL path");
    }

    zemtc::auto_ptr<WebSocketChannel> channel;
    try {
        const AddScopeTime time(elapsed);
        channel = openChannel(watch, path, proxy, host, port);
    } catch (...) {
        throwFailureOf("connect", static_cast<std::uint32_t>(watch.limit));
    }
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "WebSocket::connect() - connected!");
    startThread(*channel);
    m_channel = std::move(channel);
}

zemtc::auto_ptr<WebSocketChannel> SimpleClientWebSocket::openChannel(const support::StopWatch& watch,
                                                                     std::string_view path, const ProxyInfo& proxy,
                                                                     const zemtc::string& host, std::uint16_t port) {
    zemtc::allocator& allocator = getAllocator();
    const auto lookUp = [&](const char* name, std::uint16_t number) {
        return zemtc::make_auto<Address>(allocator, *this, Address::Resolve::IPv4First, name, number, m_tracerSource);
    };

    // The probe before a send would race with the thread's reading.
    constexpr bool POLL_BEFORE_SEND = false;
    Proxy* tunnel = nullptr;
    if (proxy.isProxied()) {
        traceProxy(proxy);
        auto created = zemtc::make_auto<Proxy>(allocator, *this, lookUp(proxy.getProxyHostname(), proxy.getProxyPort()),
                                               POLL_BEFORE_SEND, m_tracerSource, nullptr);
        tunnel = created.get();
        m_transport = std::move(created);
    } else {
        m_transport = zemtc::make_auto<SimpleClientSocket>(allocator, *this, lookUp(host.c_str(), port),
                                                           POLL_BEFORE_SEND, m_tracerSource, nullptr);
    }
    m_transport->connect({}, watch.hasLimit() ? static_cast<std::uint32_t>(watch.limit) : DEFAULT_CONNECT_TIMEOUT, {},
                         {.noDelaySet = true, .noDelay = true}, nullptr);

    const support::StopWatch handshakes = watch.hasLimit() ? watch : support::StopWatch(DEFAULT_HANDSHAKE_TIMEOUT);
    if (tunnel != nullptr) {
        tunnel->doProxyHandshake(proxy.forWebSocket(), host.view(), port, handshakes, nullptr);
    }
    auto channel = zemtc::make_auto<WebSocketChannel>(allocator, *m_transport, m_stopEvent);
    channel->shakeHands(host.view(), port, path, Deadline::of(handshakes));
    return channel;
}

void SimpleClientWebSocket::traceProxy(const ProxyInfo& proxy) const {
    if (zemtc::ostream* const trace = Corvane::traceStream(m_tracerSource, Corvane::Channel::METHOD_INFO)) {
        *trace << "WebSocket::connect() - proxy configuration:" << zemtc::endl
               << "  HTTP proxy host:     " << proxy.getProxyHostname() << zemtc::endl
               << "  HTTP proxy port:     " << proxy.getProxyPort() << zemtc::endl
               << "  HTTP proxy username: ***" << zemtc::endl;
    }
}

void SimpleClientWebSocket::startThread(WebSocketChannel& channel) {
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "WebSocket::connect() - starting recv thread");
    auto thread = zemtc::make_auto<WebSocketRecvThread>(getAllocator(), channel, *m_buffer, getAllocator(),
                                                        m_bufferSize, m_pingTimeout, m_tracerSource);
    if (!thread->start()) {
        throwWebSocketError("Cannot start the receive thread");
    }
    m_thread = std::move(thread);
}

bool SimpleClientWebSocket::isConnected() const {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::isConnected", this);
    return static_cast<bool>(m_channel);
}

void SimpleClientWebSocket::getLocalAddress(zemtc::ostream& stream) const {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::getLocalAddress", this);
    if (m_channel) {
        m_transport->getLocalAddress(stream);
    }
}

// ---- Sending and receiving

std::int64_t SimpleClientWebSocket::send(const void* data, std::size_t length, std::int64_t& elapsed) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::send", this);
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "size=" << length);
    elapsed = 0;
    checkDropped();
    const bool wasStalled = std::exchange(m_isStalled, true);
    if (const AddScopeTime time(&elapsed); !m_channel || !sendFrames({static_cast<const char*>(data), length})) {
        TRACE_LINE(m_tracerSource, METHOD_ERROR, "WebSocket::send() - socket has been aborted, failing send");
        throwDisconnected("send");
    }
    m_isStalled = wasStalled;
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "sendtime=" << elapsed);
    return static_cast<std::int64_t>(length);
}

/// What came before the end is still to be received, as on any socket.
bool SimpleClientWebSocket::checkDropped() {
    using State = WebSocketBuffer::State;
    if (!m_channel) {
        return false;
    }
    const WebSocketBuffer::Taken taken = m_buffer->take(nullptr, 0);
    if (taken.available == 0 && (taken.state == State::Ended || taken.state == State::Failed)) {
        TRACE_LINE(m_tracerSource, METHOD_ERROR, "WebSocket::checkDropped() - the session has ended");
        throwDisconnected("send");
    }
    return taken.available != 0;
}

bool SimpleClientWebSocket::sendFrames(std::string_view data) {
    const Deadline deadline(m_timeout);
    try {
        for (std::size_t sent = 0; sent < data.size(); sent += LARGEST_FRAME) {
            if (!m_channel->send(Opcode::Binary, data.substr(sent, LARGEST_FRAME), deadline)) {
                return false;
            }
        }
    } catch (...) {
        throwFailureOf("send", m_timeout);
    }
    return true;
}

std::int64_t SimpleClientWebSocket::receive(void* buffer, std::size_t size, bool allowPartial, std::int64_t& elapsed) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::recv", this);
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "size=" << size << zemtc::endl << "allowPartial=" << allowPartial);
    elapsed = 0;
    if (!m_channel) {
        TRACE_LINE(m_tracerSource, METHOD_ERROR, "WebSocket::recv() - socket has been aborted, failing receive");
        throwDisconnected("recv");
    }
    m_isStalled = true;
    std::size_t count = 0;
    {
        const AddScopeTime time(&elapsed);
        count = takeFromBuffer(static_cast<char*>(buffer), size, allowPartial);
    }
    m_isStalled = false;
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "receivetime=" << elapsed << zemtc::endl << "retbytes=" << count);
    return static_cast<std::int64_t>(count);
}

std::size_t SimpleClientWebSocket::takeFromBuffer(char* buffer, std::size_t size, bool allowPartial) {
    using State = WebSocketBuffer::State;
    const Deadline deadline(m_timeout);
    for (std::size_t copied = 0;;) {
        const auto [count, available, state] = m_buffer->take(buffer + copied, size - copied);
        if (state == State::Aborted) {
            zemtc::raise(Network__ERR_NETWORK_SOCKET_ABORTED());
        }
        if (available != 0) {
            TRACE_LINE(m_tracerSource, METHOD_INFO,
                       "WebSocket::recv() - emptying " << count << " bytes, from " << available << " bytes available");
            TRACE_LINE(m_tracerSource, METHOD_INFO, "WebSocket::recv() - buffer emptied " << count << " bytes");
            copied += count;
            if (copied == size || allowPartial) {
                return copied;
            }
        }
        if (state == State::Failed) {
            TRACE_LINE(m_tracerSource, METHOD_ERROR,
                       "WebSocket::recv() - recv got an error: " << m_buffer->errorText());
            throwDisconnected("recv");
        }
        if (state == State::Ended) {
            TRACE_LINE(m_tracerSource, METHOD_ERROR, "WebSocket::recv() - recv thread stopped, failing receive");
            throwDisconnected("recv");
        }
        waitForData(deadline, size - copied);
    }
}

void SimpleClientWebSocket::waitForData(const Deadline& deadline, std::size_t missing) {
    const std::optional<std::uint64_t> left = deadline.remaining();
    if (!left) {
        throwSocketTimeout(m_timeout);
    }
    if (zemtc::ostream* const trace = Corvane::traceStream(m_tracerSource, Corvane::Channel::METHOD_INFO)) {
        *trace << "WebSocket::recv() - size left: " << missing << " bytes - waiting on semaphore";
        (*left != 0 ? *trace << " for: " << *left : *trace) << zemtc::endl;
    }
    if (!m_buffer->waitForData(deadline)) {
        TRACE_LINE(m_tracerSource, METHOD_ERROR, "WebSocket::recv() - semaphore returned after a timeout");
        throwSocketTimeout(m_timeout);
    }
    TRACE_LINE(m_tracerSource, METHOD_DEBUG, "WebSocket::recv() - semaphore returned");
}

void SimpleClientWebSocket::abort() {
    if (m_channel) {
        m_transport->abort();
        m_buffer->setAborted(true);
    }
}

void SimpleClientWebSocket::resetAbort() {
    if (m_channel) {
        m_buffer->setAborted(false);
        m_transport->resetAbort();
    }
}

// ---- Closing

void SimpleClientWebSocket::close() noexcept {
    if (!m_thread) {
        return;
    }
    if (getRuntime().getForkCount() != m_forkCount) {
        abandonInChild();
        return;
    }
    m_buffer->discard();
    ignoringFailure([this] { sendCloseFrame(); });
    const std::uint64_t count = 1;
    m_stopEvent.write(&count, sizeof count);
    void* exitValue = nullptr;
    m_thread->join(exitValue);
    m_thread.reset();
}

void SimpleClientWebSocket::sendCloseFrame() {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientWebSocket::close", this);
    if (m_isStalled || m_buffer->isAborted()) {
        m_channel->trySend(Opcode::Close, NORMAL_CLOSURE);
    } else if (const Deadline deadline(CLOSE_TIMEOUT); m_channel->send(Opcode::Close, NORMAL_CLOSURE, deadline)) {
        m_buffer->waitForEnd(deadline);
    }
}

/// The session and the events are the parent's. The thread doesn't exist here, and what it may have held or waited for
/// can't even be destroyed.
void SimpleClientWebSocket::abandonInChild() noexcept {
    static_cast<void>(m_thread.release());
    static_cast<void>(m_channel.release());
    static_cast<void>(m_buffer.release());
    m_transport.reset();
}

}  // namespace Network
