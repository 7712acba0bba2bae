// A session's state, its traffic and its end. Opening and logon, the errors and the look-up of a database have files of
// their own.
#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"

#include <cstring>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/connection/packets/SessionVariableCache.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"
#include "protocol/Packet.hpp"
#include "zemt/exception.hpp"

namespace Corvane {
namespace {

using namespace Communication::Protocol;
using InterfacesCommon::trace_ts;
using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;
using SynchronizationClient::LockedScope;

constexpr std::uint32_t HEARTBEAT_BUFFER_SIZE = 448;
constexpr std::int64_t MICROSECONDS_PER_MILLISECOND = 1000;

double megabytes(std::uint64_t bytes) noexcept {
    return static_cast<double>(bytes) / (1U << 20);
}

}  // namespace

/// The words in which sending and receiving differ.
struct PhysicalConnection::Direction {
    static const Direction SEND;
    static const Direction RECEIVE;

    const char* activity;
    const char* verb;
    const char* participle;
};

const PhysicalConnection::Direction PhysicalConnection::Direction::SEND{"SENDING REQUEST", "SEND", "SENT"};
const PhysicalConnection::Direction PhysicalConnection::Direction::RECEIVE{"RECEIVING REPLY", "RECV", "RECV"};

PhysicalConnection::PhysicalConnection(std::int32_t clientConnectionID, const RuntimeItem& item,
                                       LocationManager& locationManager, zemtc::smart_ptr<Location> location,
                                       const DeltaPtr& variableCacheDelta, bool qsrRouted, bool smvrRouted)
    : m_runtime(item.getRuntime()),
      m_allocator(item.getAllocator()),
      m_locationManager(locationManager),
      m_clientConnectionID(clientConnectionID),
      m_forkCount(m_runtime.getForkCount()),
      m_qsrRouted(qsrRouted),
      m_smvrRouted(smvrRouted),
      m_variableCacheDelta(variableCacheDelta),
      m_droppedStatements(m_allocator),
      m_reattachToken(m_allocator, /*secure=*/true),
      m_location(std::move(location)),
      m_currentTracer(m_runtime.getTracer()) {}

PhysicalConnection::~PhysicalConnection() {
    close();
}

// ---- What other threads may read

PhysicalConnection::CommunicationPtr PhysicalConnection::getCommunication() const {
    const LockedScope scope(m_pointerLock);
    return m_communication;
}

void PhysicalConnection::setCommunication(CommunicationPtr communication) {
    const LockedScope scope(m_pointerLock);
    m_communication.swap(communication);
}

PhysicalConnection::CommunicationPtr PhysicalConnection::killConnection() {
    const LockedScope scope(m_pointerLock);
    return std::move(m_communication);
}

bool PhysicalConnection::isConnected() const {
    const LockedScope scope(m_pointerLock);
    return static_cast<bool>(m_communication);
}

zemtc::smart_ptr<Location> PhysicalConnection::getLocation() const {
    const LockedScope scope(m_pointerLock);
    return m_location;
}

void PhysicalConnection::setLocation(zemtc::smart_ptr<Location> location) {
    const LockedScope serialised(m_mutex);  // a heartbeat may be using the communication
    if (const CommunicationPtr communication = getCommunication()) {
        communication->setLocation(location);
    }
    const LockedScope scope(m_pointerLock);
    m_location.swap(location);
}

void PhysicalConnection::setServerConnectionID(std::int32_t id) {
    const LockedScope scope(m_mutex);
    m_serverConnectionID = id;
    if (const CommunicationPtr communication = getCommunication()) {
        communication->setServerConnectionID(id);
    }
}

void PhysicalConnection::setConnTracer(zemtc::shared_ptr<Tracer> tracer) {
    const LockedScope serialised(m_mutex);
    const LockedScope scope(m_pointerLock);
    m_connectionTracer.swap(tracer);
    m_currentTracer.store(m_connectionTracer.get(), std::memory_order_release);
}

trace_ts PhysicalConnection::stamp(trace_ts& time) {
    trace_ts now;
    now.setToNow();
    const LockedScope scope(m_pointerLock);
    time = now;
    return now;
}

void PhysicalConnection::getLocalAddress(zemtc::ostream& stream) const {
    const LockedScope scope(m_mutex);
    if (const CommunicationPtr communication = getCommunication()) {
        communication->getLocalAddress(stream);
    }
}

void PhysicalConnection::getLocalAddress(zemtc::string& text) const {
    zemtc::ostringstream stream(m_allocator);
    getLocalAddress(stream);
    text = stream.rdbuf()->str(m_allocator);
}

std::uint16_t PhysicalConnection::getLocalPort() const {
    const LockedScope scope(m_mutex);
    const CommunicationPtr communication = getCommunication();
    return communication ? communication->getLocalPort() : std::uint16_t{0};
}

SynchronizationClient::SystemMutex* PhysicalConnection::tryLock() {
    return m_mutex.tryLock() ? &m_mutex : nullptr;
}

void PhysicalConnection::addServerProcessingTime(std::int64_t microseconds) noexcept {
    // The server's word: let it wrap rather than overflow.
    m_serverProcessingTime = static_cast<std::int64_t>(static_cast<std::uint64_t>(getServerProcessingTime()) +
                                                       static_cast<std::uint64_t>(microseconds));
}

void PhysicalConnection::setReattachToken(const void* token, std::size_t length) {
    m_reattachTokenLength = 0;
    m_reattachToken.freeBuffer();
    if (length != 0) {
        m_reattachToken.resize(length);
        std::memcpy(m_reattachToken.data(), token, length);
        m_reattachTokenLength = length;
    }
}

// ---- Traffic

/// `run(communication, duration)` moves one packet, whose size is in `length` afterwards.
template <class Transfer>
bool PhysicalConnection::transfer(const Direction& direction, Traffic& traffic, const std::size_t& length,
                                  std::uint64_t& bytesOnWire, Runtime::Error& error, const Transfer& run) {
    const LockedScope scope(m_mutex);
    if (!isForkCountValid()) [[unlikely]] {
        m_sendRecvFailed = true;
        TRACE_LINE(this, DISTRIBUTION_ERROR, "FORK COUNT INVALID WHEN " << direction.activity);
        m_runtime.setForkSinceConnectError(error);
        return false;
    }
    if (m_savedError.code != 0) [[unlikely]] {
        m_sendRecvFailed = true;
        TRACE_LINE(this, DISTRIBUTION_ERROR, "REPORTING SAVED ERROR WHEN " << direction.activity);
        error = m_savedError;
        return false;
    }
    if (m_sendRecvFailed) [[unlikely]] {
        traffic.lastDuration = Traffic::NOT_MEASURED;
        TRACE_LINE(this, DISTRIBUTION_WARNING, "PREVIOUS SEND OR RECEIVE FAILED: SKIP " << direction.activity);
        m_runtime.setSessionNotConnectedError(error);
        return false;
    }

    const CommunicationPtr communication = getCommunication();
    std::int64_t duration = Traffic::NOT_MEASURED;
    const bool done = run(communication, duration);
    traffic.lastDuration = duration;
    if (duration != Traffic::NOT_MEASURED) {
        traffic.totalTime += duration;
        traffic.count += 1;
    }
    if (!done) [[unlikely]] {
        m_sendRecvFailed = true;
        return false;
    }

    if (forcedTraceStream(this, Channel::DISTRIBUTION_FATAL) != nullptr) [[unlikely]] {
        stamp(traffic.lastTime);
    }
    traffic.bytes += length;
    std::uint64_t onWire = length;
    if (m_compressionEnabled) {
        const std::size_t compressed = communication->getLastCompressedDataLength();
        onWire = compressed != 0 ? compressed : length;
        traffic.bytesOnWire += onWire;
    }
    bytesOnWire += onWire;
    return true;
}

bool PhysicalConnection::request(void* data, std::size_t length, std::uint64_t& bytesOnWire, Runtime::Error& error,
                                 std::uint32_t timeout) {
    return transfer(Direction::SEND, m_sent, length, bytesOnWire, error,
                    [&](const CommunicationPtr& communication, std::int64_t& duration) {
                        return m_runtime.request(communication, data, length,
                                                 timeout != 0 ? timeout : getCommunicationTimeout(), duration,
                                                 m_compressionEnabled, error);
                    });
}

bool PhysicalConnection::receive(void** buffer, std::size_t& length, std::uint64_t& bytesOnWire,
                                 zemtc::allocator& allocator, Runtime::Error& error, std::uint32_t timeout) {
    return transfer(Direction::RECEIVE, m_received, length, bytesOnWire, error,
                    [&](const CommunicationPtr& communication, std::int64_t& duration) {
                        return m_runtime.receive(communication, buffer, length, allocator,
                                                 timeout != 0 ? timeout : getCommunicationTimeout(), duration, error);
                    });
}

void PhysicalConnection::destroyPackets(RawPacket* reply, RawPacket* request, zemtc::allocator& allocator) noexcept {
    if (reply != nullptr) {
        allocator.deallocate(reply);
    }
    if (request != nullptr && request != reply) {
        allocator.deallocate(request);
    }
}

void PhysicalConnection::sendHeartbeatPing(std::uint32_t timeout) {
    const LockedScope scope(m_mutex);
    const TracedCall call(streamerOf(this), "PhysicalConnection::sendHeartbeatPing", this);

    alignas(8) unsigned char buffer[HEARTBEAT_BUFFER_SIZE] = {};
    Communication::Protocol::RequestPacket packet(reinterpret_cast<RawPacket*>(buffer));
    packet.reset(sizeof buffer);
    packet.addSegment(MessageTypeEnum::PING);
    TRACE_LINE(this, PACKET_DEBUG, TraceEvent("SENDING HEARTBEAT IDLE PING", this));
    tracePacket(getCurrentTracer(), packet);

    std::uint64_t bytesOnWire = 0;
    Runtime::Error error;
    if (!request(buffer, packet.getLength(), bytesOnWire, error, timeout)) {
        markHeartbeatFailed(error);
    }
}

// ---- The end

void PhysicalConnection::close() {
    const LockedScope scope(m_mutex);
    if (!isConnected()) {
        return;
    }
    const CommunicationPtr last = killConnection();
    const trace_ts now = stamp(m_disconnectedAt);
    TRACE_LINE(this, DISTRIBUTION_INFO, TraceEvent("::PHYSICAL CONNECTION CLOSE", now, this));
    TRACE_FORCED(this, DISTRIBUTION_ERROR, "CLOSING SERVER CONNECTION ID: " << getServerConnectionID());
    if (zemtc::ostream* const stream = traceStream(this, Channel::DISTRIBUTION_INFO)) {
        traceStatistics(*stream);
    }
}

void PhysicalConnection::abort() {
    // With references of its own, since another thread may close the session or replace its tracer meanwhile.
    LockedScope scope(m_pointerLock);
    const zemtc::shared_ptr<Tracer> keptTracer = m_connectionTracer;
    Tracer* const tracer = getCurrentTracer();
    const CommunicationPtr communication = m_communication;
    scope.unlock();

    const TracedCall call(streamerOf(tracer), "PhysicalConnection::abort", this);
    if (communication) {
        try {
            communication->abort();
        } catch (const zemtc::exception& exception) {
            exception.ignore_on_purpose();  // the round trip then ends by itself, or by its time-out
        }
    }
}

// ---- Trace

void PhysicalConnection::traceStatistics(zemtc::ostream& stream) const {
    const auto write = [&](const Direction& direction, const Traffic& traffic) {
        const std::uint32_t count = traffic.count;
        const std::uint64_t bytes = traffic.bytes;
        const std::uint64_t onWire = traffic.bytesOnWire;
        stream << "NUM " << direction.verb << " ON PCONN: " << count << ", SUM " << direction.verb
               << " TIME: " << traffic.totalTime / MICROSECONDS_PER_MILLISECOND << " MSEC" << zemtc::endl
               << "DATA " << direction.participle << " ON PCONN: ";
        if (m_compressionEnabled && onWire != 0) {
            stream << megabytes(onWire) << " MB UNCOMPRESSED: " << megabytes(bytes)
                   << " MB (COMPRESSION RATE: " << static_cast<float>(bytes) / static_cast<float>(onWire) << ')';
        } else {
            stream << megabytes(bytes) << " MB";
        }
        stream << zemtc::endl;
    };
    write(Direction::RECEIVE, m_received);
    write(Direction::SEND, m_sent);
    stream << "SERVER PROCESSING TIME ON PCONN: " << getServerProcessingTime() / MICROSECONDS_PER_MILLISECOND << " MSEC"
           << zemtc::endl;
}

void PhysicalConnection::sqlTrace(zemtc::ostream& stream) const {
    LockedScope scope(m_pointerLock);
    const bool connected = static_cast<bool>(m_communication);
    const zemtc::smart_ptr<Location> location = m_location;
    const trace_ts connectedAt = m_connectedAt;
    const trace_ts disconnectedAt = m_disconnectedAt;
    const trace_ts lastSendTime = m_sent.lastTime;
    const trace_ts lastReceiveTime = m_received.lastTime;
    scope.unlock();

    const auto line = [&](const char* label, const auto& value) { stream << label << value << zemtc::endl; };
    const auto lineIfSet = [&](const char* label, const trace_ts& time) {
        if (time.valid) {
            line(label, time);
        }
    };

    stream << "  PHYSICAL CONNECTION - " << tracepointer(this);
    if (connected) {
        stream << (location->isCoordinator() ? "  [CONNECTED - COORDINATOR]" : "  [CONNECTED]") << zemtc::endl;
        line("  CONNECTED AT        : ", connectedAt);
        lineIfSet("  LAST DISCONNECTED AT: ", disconnectedAt);
    } else {
        stream << "  [DISCONNECTED]" << zemtc::endl;
        line("  CONNECTED AT        : ", connectedAt);
        line("  DISCONNECTED AT     : ", disconnectedAt);
    }

    const ServerSiteReplicaVolumeID id = location->siteReplicaVolumeID();
    line("  LOCATION            : ", *location);
    line("  SERVER CONNECTION ID: ", getServerConnectionID());
    line("  CLIENT CONNECTION ID: ", m_clientConnectionID);
    line("  ID                  : ", id);
    line("  SESSION ID          : ", getSessionID());
    if (id.site() != 0 || id.replica() != 0) {
        if (location->siteType() != SiteType::NONE) {
            line("  SITE TYPE           : ", traceNameOf(location->siteType()));
        }
        if (location->smvrRole() != SMVRRole::NONE) {
            line("  SMVR ROLE           : ", traceNameOf(location->smvrRole()));
        }
        line("  QSR OR SMVR ROUTED? : ", isQSROrSMVRRouted());
    }

    const InterfacesCommon::TraceStreamer* const streamer = getCurrentTraceStreamer();
    if (streamer != nullptr && streamer->isEnabled(InterfacesCommon::Trace::Type::Distribution, CORVANE_TRACE_FATAL)) {
        lineIfSet("  LAST SEND TIME      : ", lastSendTime);
        lineIfSet("  LAST RECEIVE TIME   : ", lastReceiveTime);
    }
}

}  // namespace Corvane
