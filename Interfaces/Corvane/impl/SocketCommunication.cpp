#include "Interfaces/Corvane/impl/SocketCommunication.hpp"

#include <algorithm>
#include <cstdlib>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/HttpAnswer.hpp"
#include "Interfaces/Corvane/impl/InfoRequest.hpp"
#include "Interfaces/Corvane/impl/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/PassportHandler.hpp"
#include "Interfaces/Corvane/impl/Runtime.hpp"
#include "Interfaces/Corvane/impl/TracerSource.hpp"
#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/support/SimpleClientSocket.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::Trace::Type;
using Network::Address;
using SynchronizationClient::LockedScope;

constexpr std::uint32_t SMALLEST_PACKET_SIZE = 64 * 1024;
constexpr std::uint32_t DEFAULT_PACKET_SIZE = 1024 * 1024;
constexpr std::uint32_t LARGEST_PACKET_SIZE = 0x7FFFFFFF;

/// The milliseconds that a filter gets for its closing bytes, which a full send buffer would hold up for ever.
constexpr std::uint32_t CLOSING_TIMEOUT = 1000;

Network::KeepAliveSettings keepAliveSettingsOf(ConnectionURI const& uri) noexcept {
    return {
        .count = uri.getUIntArgument("tcpKeepAliveCount", 5),
        .idle = uri.getUIntArgument("tcpKeepAliveIdle", 200),
        .interval = uri.getUIntArgument("tcpKeepAliveInterval", 4),
    };
}

TcpSocketSettings tcpSettingsOf(ConnectionURI const& uri) noexcept {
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

void refuseIf(bool isAskedFor, char const* option) {
    if (isAskedFor) {
        zemtc::tThrow(zemtc::runtime_error(__FILE__, __LINE__, "The connect option '$option$' is not supported")
                      << zemtc::msgarg_text("option", option));
    }
}

void refuseEncryption(ConnectionURI const& uri) {
    for (char const* option : {"sslDatabaseReplication", "ENCRYPT"}) {
        refuseIf(uri.getBooleanArgument(option, false), option);
    }
}

}  // namespace

SocketCommunication::SocketCommunication(ConnectionURI const& uri, Runtime& runtime, zemtc::allocator& allocator,
                                         TracerSource const* tracerSource, char const* proxyPassword,
                                         zemtc::smart_ptr<Location> location)
    : m_runtimeItem(runtime),
      m_allocator(allocator),
      m_tracerSource(tracerSource),
      m_location(std::move(location)),
      m_forkCount(runtime.getForkCount()),
      m_uri(uri, allocator),
      m_host(allocator),
      m_proxyHost(allocator),
      m_proxyUserId(allocator),
      m_proxyPassword(proxyPassword != nullptr ? proxyPassword : ""),
      m_proxyTvwAccount(allocator),
      m_proxyRegion(allocator),
      m_webSocketUrl(allocator),
      m_userName(allocator) {
    initialize();
}

SocketCommunication::~SocketCommunication() {
    destroyStream();
    deleteTransport();
}

void SocketCommunication::initialize() {
    InterfacesCommon::TracedCall const call(traceStreamerOf(m_tracerSource), "SocketCommunication::initialize", this);

    // A malformed address is used as far as it was understood, and fails when it is connected.
    zemtc::string const& address = m_uri.getHostPart();
    Network::SplitAddressStr(address.data(), address.size(), m_host, m_port);
    if (zemtc::ostream* trace = call.getStream()) {
        *trace << "location=" << address << zemtc::endl;
        *trace << "m_host=" << m_host << zemtc::endl;
        *trace << "m_port=" << m_port << zemtc::endl;
    }

    std::uint32_t const packetSize = m_uri.getUIntArgument("packetSize", DEFAULT_PACKET_SIZE);
    m_packetsize = packetSize > LARGEST_PACKET_SIZE ? DEFAULT_PACKET_SIZE : std::max(packetSize, SMALLEST_PACKET_SIZE);
    m_packetsizelimit = std::clamp<std::size_t>(m_uri.getUIntArgument("packetSizeLimit", LARGEST_PACKET_SIZE),
                                                m_packetsize, LARGEST_PACKET_SIZE);

    m_proxyHttp = m_uri.getBooleanArgument("proxyHttp", false);
    m_proxyHost = m_uri.getArgument("proxy_host");
    if (char const* const port = m_uri.getArgument("proxy_port")) {
        m_proxyPort = static_cast<std::int16_t>(std::strtol(port, nullptr, 10));
    }
    m_proxyUserId = m_uri.getArgument("proxy_userId");
    m_proxyTvwAccount = m_uri.getArgument("proxy_tvw_account");
    m_proxyRegion = m_uri.getArgument("proxyRegion");
    m_webSocketUrl = m_uri.getArgument("webSocketUrl");
    m_webSocketPingTimeout = m_uri.getUIntArgument("webSocketPingTimeout", 30000);

    m_resolveHostName = Address::ResolveStringToEnum(m_uri.getArgument("resolveHostName"));
    m_pollBeforeSend = m_uri.getBooleanArgument("pollBeforeSend", true);
    m_checkSendRecvState = m_uri.getBooleanArgument("checkSendRecvState", true);
}

// ---- Opening

void SocketCommunication::open(std::uint32_t timeout, std::int64_t* networkTime) {
    if (isOpen()) {
        zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, CORVANE__ERR_CORVANE_SESSION_ALREADY_CONNECTED()));
    }
    if (timeout == 0) {
        zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, CORVANE__ERR_CORVANE_CONNECT_TIMEOUT()));
    }
    refuseUnavailableOptions();

    auto const watch = support::StopWatch::forTimeout(timeout);
    try {
        deleteTransport();
        m_lastWasSend = false;
        connectSocket(watch, networkTime);
        m_stream = m_socket.get();
        setUpEncryption(watch);
        exchangeInfo(watch, networkTime);
    } catch (...) {
        destroyStream();
        throw;
    }
}

/// To go on without them would be to talk in clear, or past the proxy.
void SocketCommunication::refuseUnavailableOptions() const {
    refuseEncryption(m_uri);
    refuseIf(!m_proxyHost.empty(), "proxy_host");
    refuseIf(!m_webSocketUrl.empty(), "webSocketUrl");
    char const* const capture = m_uri.getArgument("captureReplayState");
    refuseIf(capture != nullptr && *capture != '\0', "captureReplayState");
}

void SocketCommunication::connectSocket(support::StopWatch const& watch, std::int64_t* networkTime) {
    zemtc::allocator& allocator = m_runtimeItem.getAllocator();
    auto const lookUp = [&](char const* host, std::uint16_t port) {
        return zemtc::make_auto<Address>(allocator, m_runtimeItem, m_resolveHostName, host, port, m_tracerSource);
    };

    zemtc::auto_ptr<Address> bindAddress;
    if (char const* const bindHost = m_uri.getArgument("bindAddress")) {
        if (zemtc::ostream* trace = traceStream(Type::Debug, CORVANE_TRACE_INFO)) {
            *trace << "APPLYING BINDADDRESS FOR OVERRIDING OS ROUTE TABLE WHEN SELECTING SOURCE ADDRESS" << zemtc::endl;
        }
        bindAddress = lookUp(bindHost, 0);
    }

    auto created = zemtc::make_auto<Network::SimpleClientSocket>(
        allocator, m_runtimeItem, lookUp(m_host.c_str(), m_port), m_pollBeforeSend, m_tracerSource, m_location);
    Network::SimpleClientSocket& socket = *created;
    m_socket = std::move(created);

    // The connect gets the whole limit, however long the look-ups took.
    std::uint32_t const timeout = watch.hasLimit() ? static_cast<std::uint32_t>(watch.limit) : support::NO_TIMEOUT;
    socket.connect(bindAddress, timeout, keepAliveSettingsOf(m_uri), tcpSettingsOf(m_uri), networkTime);
}

void SocketCommunication::setUpEncryption(support::StopWatch const& watch) {
    m_sslFilter = createFilter(*m_socket, watch);
    if (m_sslFilter) {
        m_stream = m_sslFilter.get();
    }
}

/// The last step before the first byte: a URI that asks for encryption leaves it with a filter, or not at all.
zemtc::auto_ptr<Communication::Raw::Filter> SocketCommunication::createFilter(Communication::Raw::Stream& /*transport*/,
                                                                              support::StopWatch const& /*watch*/) {
    refuseEncryption(m_uri);
    return {};
}

void SocketCommunication::exchangeInfo(support::StopWatch const& watch, std::int64_t* networkTime) {
    auto const account = [&](std::int64_t microseconds) {
        if (networkTime != nullptr) {
            *networkTime += microseconds;
        }
    };

    PassportHandler* const passport = getPassportHandler();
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
    if (std::string_view const text(reply.bytes.data(), reply.bytes.size()); text.starts_with("HTTP")) {
        parseUnexpectedHTTPResponse(text, watch);
    }
}

std::int64_t SocketCommunication::sendInfoRequest(support::StopWatch const& watch) {
    InfoRequest const request;
    std::uint32_t const timeout = timeLeft(watch, Phase::Opening);
    if (zemtc::ostream* trace = traceStream(Type::Packet)) {
        *trace << request;
    }
    return sendAll(request.bytes.data(), request.bytes.size(), timeout);
}

void SocketCommunication::parseUnexpectedHTTPResponse(std::string_view start, support::StopWatch const& watch) {
    zemtc::string text(start, m_runtimeItem.getAllocator());
    std::size_t end = findEndOfHttpHeader(text.view(), 0);
    while (end == std::string_view::npos) {
        char piece[1024];
        std::int64_t networkTime = 0;
        std::size_t const searched = text.size();
        text.append(piece, receiveSome(piece, sizeof piece, timeLeft(watch, Phase::Opening), networkTime));
        end = findEndOfHttpHeader(text.view(), searched);
    }
    throwUnexpectedHttpAnswer(text.view().substr(0, end));
}

void SocketCommunication::deleteTransport() noexcept {
    if (m_sslFilter) {
        if (m_runtimeItem.getRuntime().getForkCount() == m_forkCount) {
            m_sslFilter->setTimeout(CLOSING_TIMEOUT);
        } else {
            // A forked child's closing bytes would end its parent's session.
            m_sslFilter->detachInnerStream();
        }
        m_sslFilter.reset();
    }

    // The socket traces its end, which an abort need not wait for: it goes after the lock.
    zemtc::auto_ptr<ClientSocket> socket;
    LockedScope const scope(m_abortLock);
    socket = std::move(m_socket);
}

// ---- The open communication

void SocketCommunication::requireOpen() const {
    if (!isOpen()) {
        zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, CORVANE__ERR_CORVANE_SESSION_NOT_CONNECTED()));
    }
}

void SocketCommunication::abort() {
    LockedScope const scope(m_abortLock);
    if (isOpen()) {
        m_socket->abort();
    }
}

void SocketCommunication::checkDropped() {
    requireOpen();
    m_socket->checkDropped();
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
    if (isOpen()) {
        m_socket->setServerConnectionID(id);
    }
}

void SocketCommunication::setSessionID(std::uint64_t id) {
    if (isOpen()) {
        m_socket->setSessionID(id);
    }
}

void SocketCommunication::setLocation(zemtc::smart_ptr<Location> const& location) {
    if (isOpen()) {
        m_socket->setLocation(location);
    }
}

void SocketCommunication::setRecvAvailBeforeSendAssertEnabled(bool enabled) {
    if (m_socket) {
        m_socket->setRecvAvailBeforeSendAssertEnabled(enabled);
    }
}

void SocketCommunication::setUserName(char const* name, std::size_t length, EncodedString::Encoding encoding) {
    m_userName.set(name, static_cast<long long>(length), encoding);
}

void SocketCommunication::getUserName(char const*& name, std::size_t& length, EncodedString::Encoding& encoding) {
    name = m_userName.buffer();
    length = m_userName.byteLength();
    encoding = m_userName.encoding();
}

zemtc::ostream* SocketCommunication::traceStream(Type type, Corvane_TraceLevel level) const {
    return traceStreamOf(m_tracerSource, type, level);
}

}  // namespace Corvane
