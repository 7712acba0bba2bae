#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ExecutionFlags.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::MessageTypeEnum;
using InterfacesCommon::TracedCall;

/// Returns whether the property is `word` in any case.
bool says(const ConnectProperties& properties, const char* key, const char* defaultValue, std::string_view word) {
    const char* const value = properties.get(key, defaultValue);
    return value != nullptr && zemtc::ascii::equalIgnoringCase(value, word);
}

void addRoutingFailure(Error& list, ConnectionItem& item, const Connection::Target& target, const char* reason) {
    const std::int64_t volume = target.isValid() && target.volumeID != 0 ? std::int64_t{target.volumeID} : -1;
    list.setRuntimeError(item, ErrorCode::RoutingFailedWarning, Connection::getSiteTypeString(target.siteType),
                         Connection::getSMVRRoleString(target.smvrRole), volume, reason != nullptr ? reason : "");
}

}  // namespace

// ---- Site types and roles

const char* Connection::getSiteTypeString(SiteType siteType) noexcept {
    return siteType == SiteType::NONE ? "NONE" : traceNameOf(siteType);
}

const char* Connection::getSMVRRoleString(SMVRRole role) noexcept {
    return role == SMVRRole::NONE ? "NONE" : traceNameOf(role);
}

Connection::SiteType Connection::getRequestedSiteType(bool isReconnect) const {
    if (isReconnect && m_server.anchor.isValid && !m_settings.isTopologyIgnored()) {
        return m_server.anchor.siteType != SiteType::NONE ? m_server.anchor.siteType : SiteType::PRIMARY;
    }
    for (const SiteType siteType : {SiteType::PRIMARY, SiteType::SECONDARY}) {
        if (says(m_connectProperties, "siteType", "", getSiteTypeString(siteType))) {
            return siteType;
        }
    }
    return SiteType::NONE;
}

Connection::SMVRRole Connection::getRequestedReplicationRole(bool isReconnect) const {
    if (isReconnect && m_server.anchor.isValid) {
        return m_server.anchor.smvrRole != SMVRRole::NONE ? m_server.anchor.smvrRole : SMVRRole::SOURCE;
    }
    for (const SMVRRole role : {SMVRRole::SOURCE, SMVRRole::REPLICA}) {
        if (says(m_connectProperties, "replicationRole", "SOURCE", getSMVRRoleString(role))) {
            return role;
        }
    }
    return SMVRRole::NONE;
}

void Connection::setWrongSiteTypeError(SiteType requested) {
    if (requested != SiteType::PRIMARY && requested != SiteType::SECONDARY) {
        error().setRuntimeError(*this, ErrorCode::InternalError, "Got wrong site type with requested siteType: None");
    } else if (requested == SiteType::PRIMARY && m_settings.cloudEdition &&
               !m_connectProperties.containsProperty("siteType", /*raw=*/false)) {
        error().setRuntimeError(*this, ErrorCode::SiteTypeNotReachable,
                                "PRIMARY, but connected to Quenda Cloud successfully. Specify siteType=SECONDARY to "
                                "connect to this server instead");
    } else {
        error().setRuntimeError(*this, ErrorCode::SiteTypeNotReachable, getSiteTypeString(requested));
    }
}

void Connection::setWrongReplicationRoleError(SMVRRole requested) {
    if (requested != SMVRRole::SOURCE && requested != SMVRRole::REPLICA) {
        error().setRuntimeError(*this, ErrorCode::InternalError,
                                "Got wrong replication role with requested replicationRole: None");
        return;
    }
    ErrorCode code = ErrorCode::ReplicationRoleRoutingUnsupported;
    if (m_settings.isTopologyIgnored()) {
        code = ErrorCode::ReplicationRoleTopologyIgnored;
    } else if (m_settings.smvrRoutingSupported) {
        code = ErrorCode::ReplicationRoleNotReachable;
    }
    error().setRuntimeError(*this, code, getSMVRRoleString(requested));
}

// ---- Whether a route may be taken

bool Connection::shouldQSROrSMVRRoute() const {
    return isHintRoutingSupported() && getTransactionIsolation() <= 1 && !m_transaction.isWriteTransaction() &&
           !m_settings.isTopologyIgnored();
}

bool Connection::canDoForceRoute() const {
    return shouldQSROrSMVRRoute() && m_settings.systemReplicationProtocolVersion != 0 && !m_routing.smvrRouted;
}

ErrorCode Connection::getForceRoutedErrorCode() const {
    if (m_settings.systemReplicationProtocolVersion == 0) {
        return ErrorCode::ForceRoutingNotAvailable;
    }
    if (m_transaction.isWriteTransaction()) {
        return ErrorCode::ForceRoutingInTransaction;
    }
    if (getTransactionIsolation() > 1) {
        return ErrorCode::ForceRoutingIsolationLevel;
    }
    return m_routing.smvrRouted ? ErrorCode::ForceRoutingWithSmvr : ErrorCode::Unknown;
}

bool Connection::shouldStatementRoute(const Target& target) const noexcept {
    return !m_settings.statementRoutingFailureBackoff || m_settings.forceRerouteScope ||
           m_routing.isStatementRouteReady(target);
}

void Connection::updateTimerFailedStatementRouted(const Target& target) {
    if (m_settings.statementRoutingFailureBackoff) {
        m_routing.statementRouteFailed(target, m_connectProperties);
    }
}

void Connection::updateTimerSuccessStatementRouted(const Target& target) noexcept {
    if (m_settings.statementRoutingFailureBackoff) {
        m_routing.statementRouteSucceeded(target);
    }
}

std::uint64_t Connection::getStatementRoutingBackoffTimerElapsedSeconds(const Target& target) const noexcept {
    return m_settings.statementRoutingFailureBackoff ? m_routing.secondsSinceStatementRouteFailed(target) : 0;
}

bool Connection::isSecondarySessionFallbackPossible(std::int32_t id, MessageTypeEnum messageType, bool wasSent,
                                                    const ExecutionFlags& flags) const {
    if (!m_settings.secondarySessionFallback || m_writes.isInBranch() ||
        m_transaction.islastExecutedWriteTransactionMember(id) || (wasSent && m_transaction.isWriteTransaction()) ||
        getTransactionIsolation() != 1) {
        return false;
    }
    switch (messageType) {
    // What may have been executed is sent again only when it is a query.
    case MessageTypeEnum::EXECUTE: return !wasSent || flags.has(ExecutionFlags::SELECT_QUERY);
    case MessageTypeEnum::EXECUTEDIRECT: return !wasSent;
    case MessageTypeEnum::PREPARE:
    case MessageTypeEnum::CLOSERESULTSET:
    case MessageTypeEnum::DROPSTATEMENTID: return true;
    default: return false;
    }
}

// ---- Telling the application and the server

void Connection::setStatementRoutingWarning(Diagnostics& diagnostics, Target target, const char* reason) {
    if (m_diag.warningAPIEnabled && m_diag.enhancedWarnings) {
        addRoutingFailure(diagnostics.warnings, *this, target, reason);
    }
    m_routing.setWarning(target, reason);
}

void Connection::setStatementRoutingReconnectedWarning(Diagnostics& diagnostics, const char* errorText) {
    if (m_diag.warningAPIEnabled && m_diag.enhancedWarnings) {
        diagnostics.warnings.setRuntimeError(*this, ErrorCode::ReconnectedInFallbackWarning);
    } else {
        m_routing.setReconnectedWarning(errorText);
    }
}

Corvane_Retcode Connection::addStatementRoutingWarningRuntimeError(Diagnostics& diagnostics, ConnectionItem& item) {
    if (m_diag.enhancedWarnings || !m_routing.hasWarning() || !m_settings.statementRoutingWarnings) {
        return CORVANE_OK;
    }
    Error& list = m_diag.warningAPIEnabled ? diagnostics.warnings : diagnostics.errors;
    const RoutingState::Warning& warning = m_routing.warning();
    if (warning.reconnected) {
        list.setRuntimeError(item, ErrorCode::ReconnectedWarning, warning.reason.c_str());
    } else {
        addRoutingFailure(list, item, warning.target, warning.reason.c_str());
    }
    m_routing.clearWarning();
    return CORVANE_SUCCESS_WITH_INFO;
}

zemtc::shared_ptr<RoutingInfo> Connection::getRoutingInfo() {
    if (!m_routingInfo) {
        m_routingInfo = {getRuntime().getFactory().createRoutingInfo(*this, getAllocator()), getAllocator()};
    }
    return m_routingInfo;
}

void Connection::addRoutingRemark(RoutingInfo::Type type, const char* text) {
    if (!collectsRoutingInfo()) {
        return;
    }
    if (const zemtc::shared_ptr<RoutingInfo> remarks = getRoutingInfo()) {
        remarks->add(type, text, /*flag=*/false);
    }
}

// ---- The primary session

bool Connection::updatePrimaryConnection(std::int32_t id) {
    const TracedCall call(getTraceStreamer(), "Connection::updatePrimaryConnection", this);
    TRACE_LINE(this, METHOD_DEBUG, "connectionId=" << id);
    receiveAndCachePrefetchReplyBeforeChangeTxn();
    if (id == m_transaction.primaryConnectionId() || m_physicalConnections.isRetired(id)) {
        return call.returns(false);
    }
    m_transaction.assertNotQSROrSMVRRouted(id);
    m_transaction.setPrimaryConnectionId(id);
    m_physicalConnections.signalChangeOfPrimarySession();
    return call.returns(true);
}

std::int32_t Connection::getPrimaryConnection() {
    const std::int32_t present = m_transaction.primaryConnectionId();
    // None begins on a session that is to be replaced: its writes would be outside, and their loss unnoticed.
    if ((present == 0 || m_physicalConnections.isRetired(present)) && !m_transaction.isOpen()) [[unlikely]] {
        const auto first = std::find_if(m_physicalConnections.begin(), m_physicalConnections.end(), [&](auto& member) {
            return !member.second->isQSROrSMVRRouted() && !m_physicalConnections.isRetired(member.first);
        });
        updatePrimaryConnection(first != m_physicalConnections.end() ? first->first : 0);
    }
    return m_transaction.primaryConnectionId();
}

void Connection::updatePrimaryConnectIDIfNecessaryAfterReprepare(std::int32_t id) {
    if (m_settings.autocommit && !m_transaction.isOpen() && !m_transaction.isHintRouted(id)) {
        updatePrimaryConnection(id);
    }
}

}  // namespace Corvane
