// The plain TCP transport and its settings.
#pragma once

#include <atomic>
#include <cstdint>

#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/impl/support/Address.hpp"
#include "Interfaces/Corvane/impl/support/ClientSocket.hpp"
#include "Interfaces/Corvane/impl/support/Deadline.hpp"
#include "Interfaces/Corvane/impl/support/Eventfd.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "zemt/exception.hpp"

/// An option that is not set keeps the system's default.
struct TcpSocketSettings {
    bool userTimeoutSet = false;
    std::uint32_t userTimeout = 0;  ///< Milliseconds.
    bool synCountSet = false;
    std::uint8_t synCount = 0;
    bool quickAckSet = false;
    bool quickAck = false;
    bool noDelaySet = false;
    bool noDelay = false;
};

namespace Network {

/// 0 keeps the system's default.
struct KeepAliveSettings {
    std::uint32_t count = 0;     ///< Unanswered probes after which the peer counts as dead.
    std::uint32_t idle = 0;      ///< Seconds before the first probe.
    std::uint32_t interval = 0;  ///< Seconds between probes.
};

/// Raises the codes of NetworkErrorCodes.hpp, with `getDetails` as their `host`. After an error it keeps its socket:
/// the caller decides whether the connection is given up. A base class for transports that talk to a proxy first.
class SimpleClientSocket : public Corvane::RuntimeItem, public Communication::Raw::ClientSocket {
public:
    /// Doesn't touch the network. With `pollBeforeSend`, a peer that has gone is noticed before anything is sent.
    /// `tracerSource` and `location` may be null.
    SimpleClientSocket(const Corvane::RuntimeItem& item, zemtc::auto_ptr<Address> remoteAddress, bool pollBeforeSend,
                       const Corvane::TracerSource* tracerSource, zemtc::smart_ptr<Corvane::Location> location);

    using ClientSocket::connect;
    using ClientSocket::receive;
    using ClientSocket::send;

    std::int64_t send(const void* data, std::size_t length, std::int64_t& elapsed) override;
    std::int64_t receive(void* buffer, std::size_t size, bool allowPartial, std::int64_t& elapsed) override;
    void setTimeout(std::uint32_t timeout) override { m_timeout = timeout; }

    void getLocalAddress(zemtc::ostream& stream) const override;
    std::uint16_t getLocalPort() const override { return m_localAddress ? m_localAddress->getPort() : 0; }

    void abort() override;
    void resetAbort() override;
    bool checkDropped() override;

    void setServerConnectionID(std::int32_t id) override { m_serverConnectionID = id; }
    void setSessionID(std::uint64_t id) override { m_sessionID = id; }
    void setLocation(const zemtc::smart_ptr<Corvane::Location>& location) override { m_location = location; }
    void setRecvAvailBeforeSendAssertEnabled(bool enabled) override { m_recvAvailBeforeSendAssertEnabled = enabled; }

    /// For example " {10.0.0.1:50112 -> 10.0.0.2:30015 ConnectionID:200001 SessionID:4711}".
    void getDetails(zemtc::ostringstream& stream) const override;

    /// Tries the remote addresses in turn, and raises the last one's error. Each gets an equal share of
    /// `connectTimeout` but at least a second, so the whole may take longer; 0 doesn't wait at all. `abort` has no
    /// effect on it. `bindAddress` and `elapsed`, to which the successful attempt's microseconds are added, may be
    /// null.
    virtual void connect(const zemtc::auto_ptr<Address>& bindAddress, std::uint32_t connectTimeout,
                         const KeepAliveSettings& keepAlive, const TcpSocketSettings& tcp, std::int64_t* elapsed);

    /// Each moves at least one byte and returns the count, or 0 when the deadline passes first. Each throws
    /// ERR_NETWORK_SOCKET_ABORTED while `event` is set. One thread may send while another receives.
    std::size_t sendSome(const void* data, std::size_t length, const Deadline& deadline, const FileDescriptor& event);
    std::size_t receiveSome(void* buffer, std::size_t size, const Deadline& deadline, const FileDescriptor& event);

    /// The event that `abort` sets.
    const FileDescriptor& getAbortEvent() const noexcept { return m_abortEvent; }

    /// Fills the empty `host` of the errors whose text has a place for this connection's description.
    void addHostToException(zemtc::exception& error) const;

protected:
    const Corvane::TracerSource* getTracerSource() const noexcept { return m_tracerSource; }

private:
    static constexpr std::int32_t NO_CONNECTION_ID = -1;

    zemtc::auto_ptr<SocketDescriptor> createSocketAndDoSocketConnect(std::uint32_t timeout,
                                                                     const KeepAliveSettings& keepAlive,
                                                                     const TcpSocketSettings& tcp,
                                                                     const zemtc::auto_ptr<Address>& bindAddress,
                                                                     std::int64_t* elapsed);
    void setTcpOptions(SocketDescriptor& socket, const TcpSocketSettings& tcp);
    static void setKeepAlive(SocketDescriptor& socket, const KeepAliveSettings& keepAlive);
    void traceConnected(std::int64_t microseconds, std::uint32_t attempts) const;

    /// Runs a step on the connected socket and decorates its errors.
    template <class Step>
    void onSocket(Step step);

    /// Raises when the peer has closed the connection; pending data stays in the socket.
    SocketDescriptor::Readiness doPollBeforeSendToDetectSocketDead(std::size_t lengthToSend);

    zemtc::auto_ptr<SocketDescriptor> m_socket;  ///< Null until a connect has succeeded, like `m_localAddress`.
    zemtc::auto_ptr<Address> m_remoteAddress;
    zemtc::auto_ptr<Address> m_localAddress;
    std::uint32_t m_timeout = support::NO_TIMEOUT;
    std::int32_t m_serverConnectionID = NO_CONNECTION_ID;
    std::uint64_t m_sessionID = 0;
    Eventfd m_abortEvent;
    std::atomic<bool> m_abortSignalled = false;  ///< Set after the event is; spares most requests a system call.
    const bool m_pollBeforeSend;
    bool m_recvAvailBeforeSendAssertEnabled = false;
    const Corvane::TracerSource* const m_tracerSource;
    zemtc::smart_ptr<Corvane::Location> m_location;
    bool m_quickAck = false;  ///< The kernel drops this option by itself, so it is set again after each read.
};

}  // namespace Network
