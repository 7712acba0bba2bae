#include "Interfaces/Corvane/impl/support/SimpleClientSocket.hpp"

#include <algorithm>
#include <iterator>
#include <limits>
#include <utility>

#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/support/AddScopeTime.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "zemt/raise.hpp"

namespace Network {
namespace {

namespace Channel = Corvane::Channel;
using InterfacesCommon::TracedCall;
using support::NO_TIMEOUT;

constexpr const char* SITE_TYPES[] = {"NONE", "PRIMARY", "SECONDARY"};
constexpr const char* SMVR_ROLES[] = {"NONE", "SOURCE", "REPLICA"};

constexpr std::uint32_t SHORTEST_ATTEMPT = 1000;
constexpr int WAIT_FOREVER = -1;

/// System calls take their lengths and time-outs as an int, and a negative time-out is no limit.
int cappedToInt(std::uint64_t number) noexcept {
    return static_cast<int>(std::min<std::uint64_t>(number, std::numeric_limits<int>::max()));
}

[[noreturn]] void throwTimeout(const zemtc::error_code& code, std::uint32_t timeout) {
    zemtc::raise(code, zemtc::message_argument("timeout", timeout));
}

[[noreturn]] void throwClosedByPeer() {
    zemtc::raise(Network__ERR_NETWORK_SOCKET_SHUTDOWN_wHOST());
}

/// Returns false when the time ran out. Even then the socket is asked once.
bool waitFor(SocketDescriptor& socket, short events, const Deadline& deadline, const FileDescriptor& abortEvent) {
    while (socket.poll(events, deadline.nextWait(), abortEvent) == 0) {
        if (deadline.hasPassed()) {
            return false;
        }
    }
    return true;
}

std::uint32_t timeoutOfEachAttempt(std::uint32_t total, std::uint32_t addressCount) noexcept {
    if (total == 0 || total == NO_TIMEOUT) {
        return total;
    }
    return std::max(addressCount != 0 ? total / addressCount : 0, SHORTEST_ATTEMPT);
}

void setOption(SocketDescriptor& socket, int level, int option, std::uint32_t value) {
    socket.setsockopt(level, option, &value, sizeof value);
}

/// An argument without a placeholder would be printed after the message.
bool hasPlaceForHost(const zemtc::exception& error) noexcept {
    const int number = error.error_no();
    return number == ERR_NETWORK_SYSTEM_CALL_FAILED || number == ERR_NETWORK_SEND_TIMEOUT ||
           number == ERR_NETWORK_RECV_TIMEOUT || number == ERR_NETWORK_SOCKET_SHUTDOWN_wHOST;
}

void writeNumeric(zemtc::ostream& stream, const Address& address) {
    const zemtc::string name = address.getAddressName();
    CombineAddressStrAndPort(name.data(), name.size(), address.getAddressPort(), stream);
}

void writeTopology(zemtc::ostream& stream, const Corvane::Location& location) {
    const Corvane::ServerSiteReplicaVolumeID id = location.siteReplicaVolumeID();
    if (id.volume() == Corvane::ServerSiteReplicaVolumeID::NO_VOLUME) {
        return;
    }
    const zemtc::string tenant = location.tenantName();
    const auto siteType = static_cast<std::uint32_t>(location.siteType());
    const auto role = static_cast<std::uint32_t>(location.smvrRole());
    stream << " TenantName:(" << (tenant.empty() ? "none" : tenant.c_str()) << ')';
    stream << " SiteReplicationVolumeID:" << id.site() << ':' << id.replica() << ':' << id.volume();
    stream << " SiteType:" << (siteType < std::size(SITE_TYPES) ? SITE_TYPES[siteType] : "Unknown");
    if (role != 0 && role < std::size(SMVR_ROLES)) {
        stream << " ReplicationRole:" << SMVR_ROLES[role];
    }
}

}  // namespace

SimpleClientSocket::SimpleClientSocket(const Corvane::RuntimeItem& item, zemtc::auto_ptr<Address> remoteAddress,
                                       bool pollBeforeSend, const Corvane::TracerSource* tracerSource,
                                       zemtc::smart_ptr<Corvane::Location> location)
    : RuntimeItem(item),
      m_remoteAddress(std::move(remoteAddress)),
      m_pollBeforeSend(pollBeforeSend),
      m_tracerSource(tracerSource),
      m_location(std::move(location)) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientSocket::SimpleClientSocket", this);
}

// ---- Connecting

void SimpleClientSocket::connect(const zemtc::auto_ptr<Address>& bindAddress, std::uint32_t connectTimeout,
                                 const KeepAliveSettings& keepAlive, const TcpSocketSettings& tcp,
                                 std::int64_t* elapsed) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientSocket::connect", this);
    if (zemtc::ostream* trace = call.getStream()) {
        *trace << "connectTimeout=" << connectTimeout << zemtc::endl;
    }

    const std::uint32_t timeout = timeoutOfEachAttempt(connectTimeout, m_remoteAddress->getAddressCount());
    std::int64_t timeOfAllAttempts = 0;
    std::uint32_t attempts = 0;
    for (bool connected = false; !connected; ++attempts) {
        const AddScopeTime time(&timeOfAllAttempts);
        if (zemtc::ostream* trace = traceStream(m_tracerSource, Channel::METHOD_DEBUG)) {
            writeNumeric(*trace << "Trying to connect to ", *m_remoteAddress);
            *trace << " with timeout " << timeout << " and attempt(s) " << attempts << zemtc::endl;
        }
        try {
            std::int64_t networkTime = 0;
            m_socket = createSocketAndDoSocketConnect(timeout, keepAlive, tcp, bindAddress, &networkTime);
            connected = true;
            if (elapsed != nullptr) {
                *elapsed += networkTime;
            }
        } catch (zemtc::exception& error) {
            addHostToException(error);
            if (zemtc::ostream* trace = traceStream(m_tracerSource, Channel::DISTRIBUTION_ERROR)) {
                *trace << error.what(getAllocator());
                trace->flush();
            }
            if (!m_remoteAddress->resolveNext()) {
                // Naming the last of several addresses would hide that the others failed too.
                if (attempts > 0 && hasPlaceForHost(error)) {
                    error << zemtc::msgrpl_text("host", "");
                }
                throw;
            }
            error.mark_processed();
        }
    }
    traceConnected(timeOfAllAttempts, attempts);
}

zemtc::auto_ptr<SocketDescriptor> SimpleClientSocket::createSocketAndDoSocketConnect(
    std::uint32_t timeout, const KeepAliveSettings& keepAlive, const TcpSocketSettings& tcp,
    const zemtc::auto_ptr<Address>& bindAddress, std::int64_t* elapsed) {
    zemtc::allocator& allocator = getAllocator();
    zemtc::auto_ptr<SocketDescriptor> socket(getRuntime().getFactory().createNonBlockingSocket(
                                                 getRuntime(), allocator, m_remoteAddress->getFamily(), m_tracerSource),
                                             allocator);
    if (bindAddress) {
        socket->bind(bindAddress->getSockAddr(), bindAddress->getSockAddrLength());
    }
    setTcpOptions(*socket, tcp);
    setKeepAlive(*socket, keepAlive);

    socket->connect(m_remoteAddress->getSockAddr(), m_remoteAddress->getSockAddrLength(), elapsed);
    {
        const AddScopeTime time(elapsed);
        if (socket->poll(POLLOUT, timeout == NO_TIMEOUT ? WAIT_FOREVER : cappedToInt(timeout)) == 0) {
            throwTimeout(Network__ERR_NETWORK_CONNECT_TIMEOUT(), timeout);
        }
    }

    int outcome = 0;
    std::uint32_t length = sizeof outcome;
    socket->getsockopt(SOL_SOCKET, SO_ERROR, &outcome, &length);
    if (outcome != 0) {
        zemtc::raise(Network__ERR_NETWORK_SYSTEM_CALL_FAILED(), zemtc::msgarg_sysrc(outcome),
                     zemtc::msgarg_text("call", "connect"));
    }

    sockaddr_storage storage{};
    auto* const local = reinterpret_cast<sockaddr*>(&storage);
    length = sizeof storage;
    socket->getsockname(local, &length);
    m_localAddress = zemtc::make_auto<Address>(allocator, *this, local, std::min<std::size_t>(length, sizeof storage),
                                               m_tracerSource);
    return socket;
}

void SimpleClientSocket::setTcpOptions(SocketDescriptor& socket, const TcpSocketSettings& tcp) {
    if (tcp.userTimeoutSet) {
        setOption(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, tcp.userTimeout);
    }
    if (tcp.quickAckSet) {
        setOption(socket, IPPROTO_TCP, TCP_QUICKACK, tcp.quickAck);
    }
    m_quickAck = tcp.quickAckSet && tcp.quickAck;
    if (tcp.synCountSet) {
        setOption(socket, IPPROTO_TCP, TCP_SYNCNT, tcp.synCount);
    }
    if (tcp.noDelaySet) {
        setOption(socket, IPPROTO_TCP, TCP_NODELAY, tcp.noDelay);
    }
}

void SimpleClientSocket::setKeepAlive(SocketDescriptor& socket, const KeepAliveSettings& keepAlive) {
    setOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    const auto tune = [&](int option, std::uint32_t value) {
        if (value != 0) {
            setOption(socket, IPPROTO_TCP, option, value);
        }
    };
    try {
        tune(TCP_KEEPIDLE, keepAlive.idle);
        tune(TCP_KEEPCNT, keepAlive.count);
        tune(TCP_KEEPINTVL, keepAlive.interval);
    } catch (const zemtc::exception& error) {
        // The socket has traced it, and works with the system's values.
        error.ignore_on_purpose();
    }
}

void SimpleClientSocket::traceConnected(std::int64_t microseconds, std::uint32_t attempts) const {
    if (zemtc::ostream* trace = traceStream(m_tracerSource, Channel::DISTRIBUTION_WARNING)) {
        *trace << "System call 'connect' succeeded: " << m_localAddress->getHost() << ':' << m_localAddress->getPort()
               << " -> " << m_remoteAddress->getHost() << ':' << m_remoteAddress->getPort() << zemtc::endl;
        *trace << "ADDRESS RESOLVED TO: " << m_remoteAddress->getAddressName() << zemtc::endl;
        *trace << "The connection took " << microseconds / 1000 << " milliseconds and " << attempts << " attempt(s)"
               << zemtc::endl;
    }
}

// ---- Sending and receiving

template <class Step>
void SimpleClientSocket::onSocket(Step step) {
    if (!m_socket) {
        zemtc::raise(Network__ERR_NETWORK_SOCKET_SHUTDOWN());
    }
    try {
        step();
    } catch (zemtc::exception& error) {
        addHostToException(error);
        throw;
    }
}

std::int64_t SimpleClientSocket::send(const void* data, std::size_t length, std::int64_t& elapsed) {
    elapsed = 0;
    onSocket([&] {
        const AddScopeTime time(&elapsed);
        const Deadline deadline(m_timeout);
        bool canSend = false;
        if (m_pollBeforeSend) {
            const SocketDescriptor::Readiness readiness = doPollBeforeSendToDetectSocketDead(length);
            canSend = readiness.canSend && !readiness.isAborted;
        }
        for (std::size_t sent = 0; sent < length;) {
            const char* const rest = static_cast<const char*>(data) + sent;
            // The look spares the first wait, as a rule the only one.
            const std::size_t count =
                std::exchange(canSend, false)
                    ? static_cast<std::size_t>(m_socket->send(rest, cappedToInt(length - sent), MSG_NOSIGNAL))
                    : sendSome(rest, length - sent, deadline, m_abortEvent);
            if (count == 0) {
                throwTimeout(Network__ERR_NETWORK_SEND_TIMEOUT(), m_timeout);
            }
            sent += count;
        }
    });
    return static_cast<std::int64_t>(length);
}

std::int64_t SimpleClientSocket::receive(void* buffer, std::size_t size, bool allowPartial, std::int64_t& elapsed) {
    elapsed = 0;
    std::size_t received = 0;
    onSocket([&] {
        const AddScopeTime time(&elapsed);
        const Deadline deadline(m_timeout);
        while (received < size && !(allowPartial && received > 0)) {
            const std::size_t count =
                receiveSome(static_cast<char*>(buffer) + received, size - received, deadline, m_abortEvent);
            if (count == 0) {
                throwTimeout(Network__ERR_NETWORK_RECV_TIMEOUT(), m_timeout);
            }
            received += count;
        }
    });
    return static_cast<std::int64_t>(received);
}

std::size_t SimpleClientSocket::sendSome(const void* data, std::size_t length, const Deadline& deadline,
                                         const FileDescriptor& event) {
    int count = 0;
    onSocket([&] {
        if (waitFor(*m_socket, POLLOUT, deadline, event)) {
            count = m_socket->send(data, cappedToInt(length), MSG_NOSIGNAL);
        }
    });
    return static_cast<std::size_t>(count);
}

std::size_t SimpleClientSocket::receiveSome(void* buffer, std::size_t size, const Deadline& deadline,
                                            const FileDescriptor& event) {
    int count = 0;
    onSocket([&] {
        if (!waitFor(*m_socket, POLLIN, deadline, event)) {
            return;
        }
        count = m_socket->recv(buffer, cappedToInt(size), 0, "recv");
        if (count == 0) {
            throwClosedByPeer();
        }
        if (m_quickAck) {
            setOption(*m_socket, IPPROTO_TCP, TCP_QUICKACK, 1);
        }
    });
    return static_cast<std::size_t>(count);
}

bool SimpleClientSocket::checkDropped() {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientSocket::checkDropped", this);
    bool hasData = false;
    onSocket([&] { hasData = m_pollBeforeSend && doPollBeforeSendToDetectSocketDead(0).canReceive; });
    return hasData;
}

SocketDescriptor::Readiness SimpleClientSocket::doPollBeforeSendToDetectSocketDead(std::size_t lengthToSend) {
    const TracedCall call(streamerOf(m_tracerSource), "SimpleClientSocket::doPollBeforeSendToDetectSocketDead", this);
    const SocketDescriptor::Readiness readiness = m_socket->look(m_abortEvent);
    if (!readiness.canReceive) {
        return readiness;
    }
    TRACE_LINE(m_tracerSource, SQL_INFO, "doPollBeforeSendToDetectSocketDead poll returned true");

    // Data is no fault: an encrypted connection gets records that answer no request.
    char byte = 0;
    if (m_socket->recv(&byte, 1, MSG_PEEK, lengthToSend != 0 ? "send" : "recv") == 0) {
        TRACE_LINE(m_tracerSource, DISTRIBUTION_ERROR,
                   "doPollBeforeSendToDetectSocketDead recv returned 0, throwing ERR_NETWORK_SOCKET_SHUTDOWN_wHOST");
        throwClosedByPeer();
    }
    TRACE_LINE(m_tracerSource, SQL_INFO, "doPollBeforeSendToDetectSocketDead recv MSG_PEEK was successful");
    return readiness;
}

void SimpleClientSocket::abort() {
    const std::uint64_t count = 1;
    m_abortEvent.write(&count, sizeof count);
    m_abortSignalled = true;
}

void SimpleClientSocket::resetAbort() {
    if (m_abortSignalled.exchange(false)) {
        std::uint64_t count = 0;
        m_abortEvent.read(&count, sizeof count);
    }
}

// ---- Describing the connection

void SimpleClientSocket::getLocalAddress(zemtc::ostream& stream) const {
    try {
        stream.clear();
        if (m_localAddress) {
            stream << m_localAddress->getHost();
        }
    } catch (const zemtc::exception& error) {
        // The stream's state tells of it.
        error.ignore_on_purpose();
    }
}

void SimpleClientSocket::getDetails(zemtc::ostringstream& stream) const {
    stream << " {";
    if (m_localAddress) {
        writeNumeric(stream, *m_localAddress);
        stream << " -> ";
    }
    writeNumeric(stream, *m_remoteAddress);
    if (m_location) {
        writeTopology(stream, *m_location);
    }
    if (m_serverConnectionID != NO_CONNECTION_ID) {
        stream << " ConnectionID:" << m_serverConnectionID;
    }
    if (m_sessionID != 0) {
        stream << " SessionID:" << m_sessionID;
    }
    stream << '}';
}

void SimpleClientSocket::addHostToException(zemtc::exception& error) const {
    if (hasPlaceForHost(error) && *error.get_msgarg_by_name("host") == '\0') {
        zemtc::ostringstream details(getAllocator());
        getDetails(details);
        error << zemtc::msgarg_text("host", details.rdbuf()->str(getAllocator()).c_str());
    }
}

}  // namespace Network
