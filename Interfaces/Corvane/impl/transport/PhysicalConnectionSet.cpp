#include "Interfaces/Corvane/impl/transport/PhysicalConnectionSet.hpp"

#include <algorithm>
#include <iterator>
#include <limits>

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/transport/PhysicalConnectionOwner.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;
using InterfacesCommon::currenttime;
using InterfacesCommon::TracedCall;

/// Returns `sum` plus the bytes that `traffic` of the session has put on the wire, without wrapping.
std::uint64_t plusWireBytes(std::uint64_t sum, const PhysicalConnection& session, const Traffic& traffic) noexcept {
    const std::uint64_t bytes = session.isCompressionEnabled() ? traffic.bytesOnWire : traffic.bytes;
    return sum + std::min(bytes, std::numeric_limits<std::uint64_t>::max() - sum);
}

}  // namespace

PhysicalConnectionSet::PhysicalConnectionSet(const RuntimeItem& item, PhysicalConnectionOwner* owner)
    : m_owner(owner), m_connections(item.getAllocator()), m_connectionsByTarget(item.getAllocator()) {}

PhysicalConnectionSet::~PhysicalConnectionSet() {
    m_owner = nullptr;
    closeAll();
}

Tracer* PhysicalConnectionSet::tracer() const {
    return m_owner != nullptr ? m_owner->tracerForSessions() : nullptr;
}

// ---- Coming and going

void PhysicalConnectionSet::addAnchorConnection(const Member& connection) {
    const TracedCall call(streamerOf(tracer()), "PhysicalConnectionSet::addAnchorConnection");
    if (m_anchor.connectionID != 0) {
        TRACE_FORCED(tracer(), DISTRIBUTION_ERROR,
                     "INTERNAL ERROR: ADDING ANCHOR CONNECTION; REPLACING EXISTING ANCHOR!");
    } else {
        TRACE_LINE(tracer(), DISTRIBUTION_INFO, "ADDING ANCHOR CONNECTION");
    }
    addConnection(connection);
    makeAnchor(*connection);
}

void PhysicalConnectionSet::makeAnchor(const PhysicalConnection& session) noexcept {
    const zemtc::smart_ptr<Location> location = session.getLocation();
    m_anchor = {session.getClientConnectionID(), location->siteReplicaVolumeID(), location->siteType(),
                location->smvrRole()};
}

void PhysicalConnectionSet::addConnection(const Member& connection) {
    const TracedCall call(streamerOf(tracer()), "PhysicalConnectionSet::addConnection");
    const std::int32_t id = connection->getClientConnectionID();
    const zemtc::smart_ptr<Location> location = connection->getLocation();
    if (zemtc::ostream* const stream = traceStream(tracer(), Channel::DISTRIBUTION_INFO)) {
        *stream << "ADDING PHYSICAL CONNECTION TO PHYSICAL CONNECTION SET" << zemtc::endl
                << "  SITE TYPE: " << traceNameOf(location->siteType()) << zemtc::endl
                << "  SMVR ROLE: " << traceNameOf(location->smvrRole()) << zemtc::endl
                << "  ID: " << location->siteReplicaVolumeID() << zemtc::endl
                << "  CLIENT CONNECTION ID: " << id << zemtc::endl;
    }

    const auto member = m_connections.insert(id, connection);
    try {
        m_connectionsByTarget.insert(location->routingTarget(), id);
    } catch (...) {
        if (member.second) {
            m_connections.erase(member.first);
        }
        throw;
    }
    if (Member& stored = member.first->second; stored != connection) {
        stored->close();
        stored = connection;
    }
}

template <class Condition>
void PhysicalConnectionSet::forgetTargets(Condition isMeant) noexcept {
    for (auto entry = m_connectionsByTarget.begin(); entry != m_connectionsByTarget.end();) {
        const auto current = entry++;
        if (isMeant(current->second)) {
            m_connectionsByTarget.erase(current);
        }
    }
}

void PhysicalConnectionSet::takeOut(std::int32_t clientConnectionID) {
    // By id and not by target: a takeover changes the target that a session's location names.
    forgetTargets([=](std::int32_t id) { return id == clientConnectionID; });
    const auto member = m_connections.find(clientConnectionID);
    member->second->close();
    m_connections.erase(member);
}

void PhysicalConnectionSet::retireAllBut(std::int32_t clientConnectionID) noexcept {
    forgetTargets([=](std::int32_t id) { return id != clientConnectionID; });
    const PhysicalConnection* const successor = find(clientConnectionID);
    if (successor == nullptr || successor->isQSROrSMVRRouted()) {
        return;
    }
    m_lastRetiredID = std::prev(m_connections.end())->first;
    if (clientConnectionID != m_anchor.connectionID) {
        makeAnchor(*successor);
        signalChangeOfPrimarySession();  // which is told together with the anchor
    }
}

void PhysicalConnectionSet::removeConnection(std::int32_t clientConnectionID) {
    if (const Member session = getConnection(clientConnectionID)) {
        takeOut(clientConnectionID);
        m_removedBytesSent = plusWireBytes(m_removedBytesSent, *session, session->sent());
        m_removedBytesReceived = plusWireBytes(m_removedBytesReceived, *session, session->received());
    }
}

void PhysicalConnectionSet::closeAllQSROrSMVRRouted() {
    const TracedCall call(streamerOf(tracer()), "PhysicalConnectionSet::closeAllQSROrSMVRRouted");
    TRACE_LINE(tracer(), DISTRIBUTION_INFO,
               "::CLOSE ALL QSR OR SMVR ROUTED TO SECONDARY/REPLICA PHYSICAL CONNECTIONS " << currenttime);
    for (auto next = m_connections.begin(); next != m_connections.end();) {
        const PhysicalConnection& session = *(next++)->second;
        if (session.isQSROrSMVRRouted()) {
            TRACE_FORCED(tracer(), DISTRIBUTION_ERROR,
                         "CLOSING SERVER CONNECTION ID: " << session.getServerConnectionID());
            takeOut(session.getClientConnectionID());
        }
    }
}

void PhysicalConnectionSet::closeAll() {
    const TracedCall call(streamerOf(tracer()), "PhysicalConnectionSet::closeAll");
    m_anchor = {};
    TRACE_LINE(tracer(), DISTRIBUTION_INFO, "::CLOSE ALL PHYSICAL CONNECTIONS " << currenttime);
    m_connectionsByTarget.clear();
    for (const auto& member : m_connections) {
        member.second->close();
    }
    m_connections.clear();
}

// ---- All members

std::int32_t PhysicalConnectionSet::getConnectionBySiteTypeReplicaRoleVolumeID(
    const SiteTypeReplicaRoleVolumeID& target) const noexcept {
    const auto found = m_connectionsByTarget.find(target);
    return found != m_connectionsByTarget.end() ? found->second : 0;
}

bool PhysicalConnectionSet::isConnected() const {
    return std::any_of(begin(), end(), [](const auto& member) { return member.second->isConnected(); });
}

bool PhysicalConnectionSet::isCompressed() const noexcept {
    return std::any_of(begin(), end(), [](const auto& member) { return member.second->isCompressionEnabled(); });
}

void PhysicalConnectionSet::signalChangeOfPrimarySession() noexcept {
    for (const auto& member : m_connections) {
        member.second->setPrimarySessionChanged(true);
    }
}

void PhysicalConnectionSet::signalChangeOfClientInfo() {
    for (const auto& member : m_connections) {
        member.second->setClientInfoChanged(true);
    }
    if (m_owner != nullptr) {
        m_owner->onTraceIdentityChanged();
    }
}

void PhysicalConnectionSet::forgetReportedVariable(const char* name) {
    if (m_owner != nullptr) {
        m_owner->forgetReportedVariable(name);
    }
}

bool PhysicalConnectionSet::isPassportSet() const {
    return m_owner != nullptr && m_owner->hasPassport();
}

std::uint64_t PhysicalConnectionSet::sumBytes(std::uint64_t removed, TrafficOf traffic) const noexcept {
    std::uint64_t sum = removed;
    for (const auto& member : m_connections) {
        const PhysicalConnection& session = *member.second;
        sum = plusWireBytes(sum, session, (session.*traffic)());
    }
    return sum;
}

std::uint64_t PhysicalConnectionSet::getSentBytes() const noexcept {
    return sumBytes(m_removedBytesSent, &PhysicalConnection::sent);
}

std::uint64_t PhysicalConnectionSet::getReceivedBytes() const noexcept {
    return sumBytes(m_removedBytesReceived, &PhysicalConnection::received);
}

void PhysicalConnectionSet::distTrace(zemtc::ostream& stream) const {
    stream << " PHYSICAL CONNECTION SET TRACE" << zemtc::endl
           << "  ANCHOR CONNECTION ID: " << m_anchor.connectionID << zemtc::endl
           << "  ANCHOR ID           : " << m_anchor.id << zemtc::endl;
    if (m_anchor.siteType != SiteType::NONE) {
        stream << "  ANCHOR SITE TYPE    : " << traceNameOf(m_anchor.siteType) << zemtc::endl;
    }
    if (m_anchor.smvrRole != SMVRRole::NONE) {
        stream << "  ANCHOR SMVR ROLE    : " << traceNameOf(m_anchor.smvrRole) << zemtc::endl;
    }
    stream << "  # PHYSICAL CONNS    : " << size() << zemtc::endl;
    for (const auto& member : m_connections) {
        stream << "  ------" << zemtc::endl;
        member.second->sqlTrace(stream);
    }
}

}  // namespace Corvane
