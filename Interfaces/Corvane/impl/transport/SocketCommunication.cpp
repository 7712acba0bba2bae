#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"

#include <algorithm>
#include <utility>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/connection/packets/RoundTripObserver.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/support/HttpAnswer.hpp"
#include "Interfaces/Corvane/impl/support/Proxy.hpp"
#include "Interfaces/Corvane/impl/support/SimpleClientWebSocket.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "Interfaces/Corvane/impl/transport/CaptureFiles.hpp"
#include "Interfaces/Corvane/impl/transport/InfoRequest.hpp"
#include "Interfaces/Corvane/impl/transport/TlsOptions.hpp"
#include "zemt/raise.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::Trace::Type;
using Network::Address;
using SynchronizationClient::LockedScope;

/// The milliseconds that a filter gets for its closing bytes, and for the rest of a record that nobody waits for: a
/// silent peer would hold it up for ever.
constexpr std::uint32_t FILTER_TIMEOUT = 1000;

Network::KeepAliveSettings keepAliveSettingsOf(const ConnectionURI& uri) noexcept {
    return {
        .count = uri.getUIntArgument("tcpKeepAliveCount", 5),
        .idle = uri.getUIntArgument("tcpKeepAliveIdle", 200),
        .interval = uri.getUIntArgument("tcpKeepAliveInterval", 4),
    };
}

TcpSocketSettings tcpSettingsOf(const ConnectionURI& uri) noexcept {
    return {
        .userTimeoutSet = uri.getArgument("tcpUserTimeout") != nullptr,
        .userTimeout = uri.getUIntArgument("tcpUserTimeout", 0),
        .synCountSet = uri.getArgument("tcpSynCnt") != nullptr,
        .synCount = static_cast<std::uint8_t>(std::min<std::uint32_t>(uri.getUIntArgument("tcpSynCnt", 0), 255)),
        .quickAckSet = uri.getArgument("tcpQuickAck") != nullptr,
        .quickAck = uri.getBooleanArgument("tcpQuickAck", false),
        .noDelaySet = true,
        .noDelay = uri.getBooleanArgument("tcpNoDelay", true),
    };
}

}  // namespace

SocketCommunication::SocketCommunication(const ConnectionURI& uri, Runtime& runtime, zemtc::allocator& allocator,
                                         const TracerSource* tracerSource, const char* proxyPassword,
                                         zemtc::smart_ptr<Location> location)
    : m_runtimeItem(runtime),
      m_allocator(allocator),
      m_tracerSource(tracerSource),
      m_location(std::move(location)),
      m_forkCount(runtime.getForkCount()),
      m_uri(uri, allocator),
      m_host(allocator),
      m_proxyOptions(ProxyOptions::read(m_uri)),
      m_proxyPassword(proxyPassword != nullptr ? proxyPassword : ""),
      m_userName(allocator) {
    initialize();
}

SocketCommunication::~SocketCommunication() {
    destroyStream();
    deleteTransport();
}

void SocketCommunication::initialize() {
    const InterfacesCommon::TracedCall call(streamerOf(m_tracerSource), "SocketCommunication::initialize", this);

    m_captureFiles = CaptureFiles::open(m_uri, m_allocator);

    // A malformed address is used as far as it was understood, and fails when it is connected.
    const zemtc::string& address = m_uri.getHostPart();
    Network::SplitAddressStr(address.data(), address.size(), m_host, m_port);
    if (zemtc::ostream* trace = call.getStream()) {
        *trace << "location=" << address << zemtc::endl;
        *trace << "m_host=" << m_host << zemtc::endl;
        *trace << "m_port=" << m_port << zemtc::endl;
    }

    const std::uint32_t packetSize = m_uri.getUIntArgument("packetSize", PacketSize::STANDARD);
    m_packetsize = packetSize > PacketSize::LARGEST ? PacketSize::STANDARD : std::max(packetSize, PacketSize::SMALLEST);
    m_packetsizelimit = std::clamp<std::size_t>(m_uri.getUIntArgument("packetSizeLimit", PacketSize::LARGEST),
                                                m_packetsize, PacketSize::LARGEST);

    m_resolveHostName = Address::ResolveStringToEnum(m_uri.getArgument("resolveHostName"));
    m_pollBeforeSend = m_uri.getBooleanArgument("pollBeforeSend", true);
    m_checkSendRecvState = m_uri.getBooleanArgument("checkSendRecvState", true);
}

// ---- Opening

void SocketCommunication::open(std::uint32_t timeout, std::int64_t* networkTime) {
    if (isOpen()) {
        zemtc::raise(CORVANE__ERR_CORVANE_SESSION_ALREADY_CONNECTED());
    }
    if (timeout == 0) {
        zemtc::raise(CORVANE__ERR_CORVANE_CONNECT_TIMEOUT());
    }
    if (!isReplay()) {
        checkOptions();
    }

    const auto watch = support::StopWatch::forTimeout(timeout);
    try {
        deleteTransport();
        m_lastWasSend = false;
        m_hasSentHeartbeat = false;
        m_unread = {};
        if (isReplay()) {
            m_isReplayOpen = true;
        } else {
            connectSocket(watch, networkTime);
            m_stream = m_socket.get();
            setUpEncryption(watch);
        }
        exchangeInfo(watch, networkTime);
    } catch (...) {
        destroyStream();
        throw;
    }
}

void SocketCommunication::checkOptions() const {
    TlsOptions::read(m_uri);
    if (m_proxyOptions.usesProxy() && m_proxyOptions.proxyPort == 0) {
        zemtc::raise(Network__ERR_NETWORK_INVALID_REMOTE_ADDRESS());
    }
}

template <class Transport, class... Arguments>
Transport& SocketCommunication::createTransport(Arguments&&... arguments) {
    auto created =
        zemtc::make_auto<Transport>(m_runtimeItem.getAllocator(), m_runtimeItem, std::forward<Arguments>(arguments)...);
    Transport& transport = *created;
    m_socket = std::move(created);
    return transport;
}

void SocketCommunication::connectSocket(const support::StopWatch& watch, std::int64_t* networkTime) {
    const ProxyInfo proxy(m_runtimeItem, m_proxyOptions, m_proxyPassword);
    if (m_proxyOptions.usesWebSocket()) {
        createTransport<Network::SimpleClientWebSocket>(m_packetsize, m_proxyOptions.webSocketPingTimeout,
                                                        m_tracerSource)
            .connect(watch, m_proxyOptions.webSocketUrl, proxy, m_host, m_port, networkTime);
        return;
    }

    zemtc::allocator& allocator = m_runtimeItem.getAllocator();
    const auto lookUp = [&](const char* host, std::uint16_t port) {
        return zemtc::make_auto<Address>(allocator, m_runtimeItem, m_resolveHostName, host, port, m_tracerSource);
    };

    zemtc::auto_ptr<Address> bindAddress;
    if (const char* const bindHost = m_uri.getArgument("bindAddress")) {
        if (zemtc::ostream* trace = traceStream(Type::Debug, CORVANE_TRACE_INFO)) {
            *trace << "APPLYING BINDADDRESS FOR OVERRIDING OS ROUTE TABLE WHEN SELECTING SOURCE ADDRESS" << zemtc::endl;
        }
        bindAddress = lookUp(bindHost, 0);
    }

    if (proxy.isProxied()) {
        createTransport<Network::Proxy>(lookUp(proxy.getProxyHostname(), proxy.getProxyPort()), m_pollBeforeSend,
                                        m_tracerSource, m_location)
            .connect(bindAddress, watch, keepAliveSettingsOf(m_uri), tcpSettingsOf(m_uri), proxy, m_host.view(), m_port,
                     networkTime);
        return;
    }

    // The connect gets the whole limit, however long the look-ups took.
    const std::uint32_t timeout = watch.hasLimit() ? static_cast<std::uint32_t>(watch.limit) : support::NO_TIMEOUT;
    createTransport<Network::SimpleClientSocket>(lookUp(m_host.c_str(), m_port), m_pollBeforeSend, m_tracerSource,
                                                 m_location)
        .connect(bindAddress, timeout, keepAliveSettingsOf(m_uri), tcpSettingsOf(m_uri), networkTime);
}

void SocketCommunication::setUpEncryption(const support::StopWatch& watch) {
    m_sslFilter = createFilter(*m_socket, watch);
    if (m_sslFilter) {
        m_stream = m_sslFilter.get();
    }
}

void SocketCommunication::exchangeInfo(const support::StopWatch& watch, std::int64_t* networkTime) {
    const auto account = [&](std::int64_t microseconds) {
        if (networkTime != nullptr) {
            *networkTime += microseconds;
        }
    };

    RoundTripObserver* const passport = getPassportHandler();
    if (passport != nullptr) {
        passport->handleDepart(Communication::Protocol::MessageTypeEnum::NIL);
    }
    account(sendInfoRequest(watch));
    InfoRequestReply reply;
    account(receiveBuffer(reply.bytes.data(), reply.bytes.size(), watch, Phase::Opening));
    if (passport != nullptr) {
        passport->handleReturn();
    }

    if (zemtc::ostream* trace = traceStream(Type::Packet)) {
        *trace << reply;
    }
    if (const std::string_view text(reply.bytes.data(), reply.bytes.size()); text.starts_with("HTTP")) {
        if (isReplay()) {
            zemtc::raise(CORVANE__ERR_CORVANE_CAPTURE_REPLAY_READ_FAIL());  // the rest of it was not recorded
        }
        parseUnexpectedHTTPResponse(text, watch);
    }
}

std::int64_t SocketCommunication::sendInfoRequest(const support::StopWatch& watch) {
    const InfoRequest request;
    if (m_captureFiles) {
        m_captureFiles->noteInfoRequest(request.bytes.data(), request.bytes.size());
    }
    if (isReplay()) {
        return 0;
    }
    const std::uint32_t timeout = timeLeft(watch, Phase::Opening);
    if (zemtc::ostream* trace = traceStream(Type::Packet)) {
        *trace << request;
    }
    return sendAll(request.bytes.data(), request.bytes.size(), timeout);
}

void SocketCommunication::parseUnexpectedHTTPResponse(std::string_view start, const support::StopWatch& watch) {
    zemtc::string text(start, m_runtimeItem.getAllocator());
    std::size_t end = findEndOfHttpHeader(text.view(), 0);
    while (end == std::string_view::npos) {
        char piece[1024];
        std::int64_t networkTime = 0;
        const std::size_t searched = text.size();
        text.append(piece, receiveSome(piece, sizeof piece, watch, Phase::Opening, networkTime));
        end = findEndOfHttpHeader(text.view(), searched);
    }
    throwUnexpectedHttpAnswer(text.view().substr(0, end));
}

void SocketCommunication::destroyStream() noexcept {
    m_stream = nullptr;
    m_isReplayOpen = false;
    if (m_captureFiles) {
        m_captureFiles->close();
    }
}

void SocketCommunication::deleteTransport() noexcept {
    if (m_sslFilter) {
        if (m_runtimeItem.getRuntime().getForkCount() == m_forkCount) {
            m_sslFilter->setTimeout(FILTER_TIMEOUT);
        } else {
            // A forked child's closing bytes would end its parent's session.
            m_sslFilter->detachInnerStream();
        }
        m_sslFilter.reset();
    }

    // The socket traces its end, which an abort need not wait for: it goes after the lock.
    zemtc::auto_ptr<ClientSocket> socket;
    const LockedScope scope(m_abortLock);
    socket = std::move(m_socket);
}

// ---- The open communication

bool SocketCommunication::isReplay() const {
    return m_captureFiles && m_captureFiles->isReplay();
}

void SocketCommunication::requireOpen() const {
    if (!isOpen()) {
        zemtc::raise(CORVANE__ERR_CORVANE_SESSION_NOT_CONNECTED());
    }
}

void SocketCommunication::abort() {
    const LockedScope scope(m_abortLock);
    if (hasStream()) {
        m_socket->abort();
    }
}

void SocketCommunication::checkDropped() {
    requireOpen();
    if (hasStream() && mayHideItsEnd()) {
        readWhileIdle(FILTER_TIMEOUT);
    } else if (hasStream()) {
        m_socket->checkDropped();
    }
}

void SocketCommunication::getLocalAddress(zemtc::ostream& stream) const {
    if (m_socket) {
        m_socket->getLocalAddress(stream);
    }
}

void SocketCommunication::getDetails(zemtc::ostringstream& stream) const {
    if (m_socket) {
        m_socket->getDetails(stream);
    } else {
        stream << "{not connected}";
    }
}

void SocketCommunication::setServerConnectionID(std::int32_t id) {
    if (hasStream()) {
        m_socket->setServerConnectionID(id);
    }
}

void SocketCommunication::setSessionID(std::uint64_t id) {
    if (hasStream()) {
        m_socket->setSessionID(id);
    }
}

void SocketCommunication::setLocation(const zemtc::smart_ptr<Location>& location) {
    if (hasStream()) {
        m_socket->setLocation(location);
    }
}

void SocketCommunication::setRecvAvailBeforeSendAssertEnabled(bool enabled) {
    if (m_socket) {
        m_socket->setRecvAvailBeforeSendAssertEnabled(enabled);
    }
}

void SocketCommunication::setUserName(const char* name, std::size_t length, EncodedString::Encoding encoding) {
    m_userName.set(name, static_cast<long long>(length), encoding);
}

void SocketCommunication::getUserName(const char*& name, std::size_t& length, EncodedString::Encoding& encoding) {
    name = m_userName.buffer();
    length = m_userName.byteLength();
    encoding = m_userName.encoding();
}

zemtc::ostream* SocketCommunication::traceStream(Type type, Corvane_TraceLevel level) const {
    return Corvane::traceStream(m_tracerSource, {type, level});
}

}  // namespace Corvane
