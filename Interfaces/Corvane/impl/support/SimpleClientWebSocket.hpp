#pragma once

#include <string_view>

#include "Interfaces/Corvane/impl/support/ProxyInfo.hpp"
#include "Interfaces/Corvane/impl/support/SimpleClientSocket.hpp"

namespace Network {

class WebSocketBuffer;
class WebSocketChannel;
class WebSocketRecvThread;

/// The transport that carries the wire protocol in the binary frames of a WebSocket. Its handshake is plain HTTP; TLS
/// runs inside. A thread of its own reads the frames, and `receive` takes their bytes from a buffer.
///
/// Every time-out is ERR_NETWORK_CONNECT_TIMEOUT, an abort ERR_NETWORK_SOCKET_ABORTED, and a session that has ended
/// ERR_NETWORK_WEBSOCKET_FAIL_DISCONNECT. Other failures of connecting and sending are ERR_NETWORK_WEBSOCKET_ERROR.
class SimpleClientWebSocket final : public Communication::Raw::ClientSocket, public Corvane::RuntimeItem {
public:
    /// Doesn't touch the network. `bufferSize`, below 2^31, is the largest frame that is accepted. After `pingTimeout`
    /// milliseconds without a frame a ping is sent, with 0 never. `tracerSource` may be null; the thread uses it until
    /// `close`.
    SimpleClientWebSocket(const Corvane::RuntimeItem& item, std::size_t bufferSize, std::uint32_t pingTimeout,
                          const Corvane::TracerSource* tracerSource);
    /// Closes, which may take a second.
    ~SimpleClientWebSocket() override;

    using ClientSocket::connect;
    using ClientSocket::receive;
    using ClientSocket::send;

    /// Once for an object. A proxy is always taken for one of HTTP. Without a limit in `watch` the connect has 30
    /// seconds and the handshakes have 60. Adds its microseconds to `elapsed`, which may be null.
    void connect(const support::StopWatch& watch, std::string_view path, const ProxyInfo& proxy,
                 const zemtc::string& host, std::uint16_t port, std::int64_t* elapsed);
    /// True from the handshake on, also after the session's end.
    bool isConnected() const;

    /// Sends the close frame, waits at most a second for its answer, and joins the thread. In a forked child it sends
    /// nothing and only closes the descriptors.
    void close() noexcept;

    std::int64_t send(const void* data, std::size_t length, std::int64_t& elapsed) override;
    /// Gives out what came before the session's end. Waits for data even when `size` is 0.
    std::int64_t receive(void* buffer, std::size_t size, bool allowPartial, std::int64_t& elapsed) override;
    void setTimeout(std::uint32_t timeout) override { m_timeout = timeout; }

    /// Asks the buffer, not the network.
    bool checkDropped() override;

    /// Do nothing before `connect`, and must not run beside it.
    void abort() override;
    void resetAbort() override;

    void getLocalAddress(zemtc::ostream& stream) const override;
    std::uint16_t getLocalPort() const override { return m_channel ? m_transport->getLocalPort() : 0; }

    void setServerConnectionID(std::int32_t /*id*/) override {}
    void setSessionID(std::uint64_t /*id*/) override {}
    void setLocation(const zemtc::smart_ptr<Corvane::Location>& /*location*/) override {}

private:
    zemtc::auto_ptr<WebSocketChannel> openChannel(const support::StopWatch& watch, std::string_view path,
                                                  const ProxyInfo& proxy, const zemtc::string& host,
                                                  std::uint16_t port);
    void traceProxy(const ProxyInfo& proxy) const;
    void startThread(WebSocketChannel& channel);

    /// Returns false when the channel sends no more.
    bool sendFrames(std::string_view data);
    std::size_t takeFromBuffer(char* buffer, std::size_t size, bool allowPartial);
    void waitForData(const Deadline& deadline, std::size_t missing);

    /// Throws what the exception that is being handled means for the caller of `operation`.
    [[noreturn]] void throwFailureOf(const char* operation, std::uint32_t timeout) const;

    void sendCloseFrame();
    void abandonInChild() noexcept;

    const std::size_t m_bufferSize;
    const std::uint32_t m_pingTimeout;
    const std::uint32_t m_forkCount;
    const Corvane::TracerSource* const m_tracerSource;
    std::uint32_t m_timeout = support::NO_TIMEOUT;
    bool m_isStalled = false;  ///< A call has failed, and nothing was received since: `close` will not wait.

    // Each uses those before it.
    Eventfd m_stopEvent;
    zemtc::auto_ptr<SimpleClientSocket> m_transport;
    zemtc::auto_ptr<WebSocketBuffer> m_buffer;
    zemtc::auto_ptr<WebSocketChannel> m_channel;    ///< Set exactly while connected.
    zemtc::auto_ptr<WebSocketRecvThread> m_thread;  ///< Set from `connect` to `close`.
};

}  // namespace Network
