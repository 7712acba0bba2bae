#include "Interfaces/Corvane/impl/connection/Reattach.hpp"

#include <string_view>

#include "Communication/StopWatch.hpp"
#include "Interfaces/Corvane/impl/connection/BareExchange.hpp"
#include "Interfaces/Corvane/impl/connection/ConnectionScopes.hpp"
#include "Interfaces/Corvane/impl/connection/SessionLogon.hpp"
#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::currenttime;
using SynchronizationClient::LockedScope;

constexpr std::uint32_t DEFAULT_REATTACH_TIMEOUT = 10000;
constexpr std::uint32_t STATUS_PACKET_SIZE = 8192;
/// What an absent type reads as.
constexpr auto NO_TYPE = static_cast<Protocol::SessionReattachTypeEnum>(5);

/// Prints the two ends of a session's socket.
struct AddressOf {
    const PhysicalConnection& session;

    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const AddressOf& address) {
        address.session.buildAddressInfoForError(stream);
        return stream;
    }
};

}  // namespace

Reattach::Reply Reattach::maybeDoReattach(PhysicalConnection& session, ReceivedReply& reply) {
    if (reply.validate(m_connection.getTracer())) {
        Protocol::SessionReattachPart part(
            reply.view().GetFirstSegment().FindPart(Protocol::PartKindEnum::SESSION_REATTACH));
        Type type = NO_TYPE;
        part.getReattachType(type);
        if (type == Type::DURING_REQUEST || type == Type::ASKED_BY_SERVER) {
            if (doReattach(session, type)) {
                doReattachOtherDistributedPConns(session);
            }
            return type == Type::DURING_REQUEST ? Reply::Interruption : Reply::Answer;
        }
        if (part.isValid()) {
            TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                         "INTERNAL ERROR: RECEIVED PACKET OPTION REATTACH BUT BAD REATTACH TYPE: "
                             << static_cast<std::int32_t>(type));
        } else {
            TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                         "INTERNAL ERROR: RECEIVED PACKET OPTION REATTACH BUT NO REATTACH PART");
        }
    }
    session.setSendRecvFailed(true);
    m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InvalidReplyPacket);
    return Reply::Broken;
}

// ---- One session

bool Reattach::doReattach(PhysicalConnection& session, Type type) {
    const InterfacesCommon::TracedCall call(m_connection.getTraceStreamer(), "Connection::doReattach", &m_connection);
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "ATTEMPTING TO REATTACH SESSION ON SERVER CONNECTION ID: "
                     << session.getServerConnectionID() << " from " << AddressOf{session}
                     << " WITH REATTACH TYPE: " << static_cast<std::int32_t>(type) << ' ' << currenttime);
    if (type == Type::DURING_REQUEST) {
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR, "ATTEMPTING REATTACH DURING REQUEST");
    }

    const LockedScope scope(session.mutex());  // or the idle thread would ping a socket that has no session yet
    const PhysicalConnection::CommunicationPtr original = session.getCommunication();
    const std::uint32_t timeout = session.getCommunicationTimeout();
    const bool loggedOn = guarded(m_connection, m_diagnostics.errors,
                                  [&] { return logOnAnew(session) ? CORVANE_OK : CORVANE_NOT_OK; }) == CORVANE_OK;
    session.setCommunicationTimeout(timeout);

    if (!loggedOn) {
        fallBack(session, type, original);
    }
    const bool moved = loggedOn && confirm(session, type);
    m_connection.count(moved ? CORVANE_PROFILE_REATTACH_SUCCESSES : CORVANE_PROFILE_REATTACH_FAILURES);
    return moved;
}

bool Reattach::logOnAnew(PhysicalConnection& session) {
    const auto fail = [this](const char* reason) {
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InternalError, reason);
        return false;
    };
    if (!m_connection.logonData().sessionCookie.isPresent) {
        return fail("SessionCookie not set when attempting to reattach session");
    }
    session.killConnection();

    const support::StopWatch watch(
        m_connection.connectProperties().getUInt4Property("reattachTimeout", DEFAULT_REATTACH_TIMEOUT));
    const bool isAdditional = session.getClientConnectionID() != m_connection.sessions().getAnchorConnectionID();
    if (ServerTimeScope time(m_connection); session.open(m_connection, m_diagnostics, watch, time.sink(), isAdditional,
                                                         /*isReattach=*/true) != CORVANE_OK) {
        return false;
    }
    m_connection.count(CORVANE_PROFILE_PHYSICAL_CONNECTIONS);
    if (session.getSessionID() == 0) {
        return fail("SessionID not set when attempting to reattach session");
    }

    SessionLogon logon(m_connection, session, m_diagnostics);
    logon.askForReattach(session.getSessionID(), session.getReattachToken().data(), session.getReattachToken().size());
    return logon.run(watch) == SessionLogon::Verdict::Reattached;
}

bool Reattach::confirm(PhysicalConnection& session, Type type) {
    const std::int32_t serverID = session.getServerConnectionID();
    session.setServerConnectionID(serverID);  // tells the new socket
    if (const PhysicalConnection::CommunicationPtr communication = session.getCommunication()) {
        communication->setSessionID(session.getSessionID());
        if (session.getPacketCount() != 0) {
            communication->setLastPacketCount(static_cast<std::int32_t>(session.getPacketCount() - 1));
        }
    }
    if (type == Type::DURING_REQUEST && doReattachClientStatus(session, Purpose::ReportSuccess, false) != CORVANE_OK) {
        m_diagnostics.dropOrDowngradeErrors();
        TRACE_FORCED(
            m_connection, DISTRIBUTION_ERROR,
            "FAILED TO REATTACH DURING REQUEST (FAILED SENDING CLIENT STATUS) ON SERVER CONNECTION ID:" << serverID);
        return false;
    }
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 "SUCCESSFULLY REATTACHED SESSION ON SERVER CONNECTION ID: " << serverID << " to " << AddressOf{session}
                                                                             << ' ' << currenttime);
    return true;
}

void Reattach::fallBack(PhysicalConnection& session, Type type, PhysicalConnection::CommunicationPtr original) {
    const std::int32_t serverID = session.getServerConnectionID();
    session.setCommunication(std::move(original));
    session.setSendRecvFailed(false);
    if (zemtc::ostream* const stream = forcedTraceStream(m_connection, Channel::DISTRIBUTION_ERROR)) {
        *stream << "FAILED TO REATTACH SESSION ON SERVER CONNECTION ID: " << serverID << "WITH ERROR: " << zemtc::endl;
        m_diagnostics.warnings.sqltrace(*stream);
        m_diagnostics.errors.sqltrace(*stream);
    }

    // During a request the next reply is the answer to that, and not one to this report.
    const bool reported =
        doReattachClientStatus(session, Purpose::ReportFailure, type != Type::DURING_REQUEST) == CORVANE_OK;
    m_diagnostics.dropOrDowngradeErrors();
    TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                 (reported ? "FALLING BACK" : "FAILED TO FALL BACK")
                     << " TO ORIGINAL SESSION ON SERVER CONNECTION ID: " << serverID);
}

// ---- The other sessions

void Reattach::doReattachOtherDistributedPConns(const PhysicalConnection& reattached) {
    PhysicalConnectionSet& sessions = m_connection.physicalConnections();
    zemtc::vector<Connection::SessionPtr> others(m_connection.getAllocator());
    for (const auto& member : sessions) {
        if (member.second.get() != &reattached && !member.second->isQSRRouted()) {
            others.push_back(member.second);
        }
    }

    for (const Connection::SessionPtr& session : others) {
        const std::int32_t serverID = session->getServerConnectionID();
        TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                     "INITIATING DISTRIBUTED REATTACH ON SERVER CONNECTION ID: " << serverID);
        const Corvane_Retcode wanted = doReattachClientStatus(*session, Purpose::Ask, true);
        if (wanted == CORVANE_OK) {
            doReattach(*session, Type::STARTED_BY_CLIENT);
        } else if (wanted == CORVANE_NO_DATA_FOUND) {
            TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                         "DISTRIBUTED SERVER DID NOT WANT TO REATTACH SERVER CONNECTION ID: " << serverID);
        } else {
            TRACE_FORCED(
                m_connection, DISTRIBUTION_ERROR,
                "FAILED DISTRIBUTED REATTACH (FAILED ON ClientReattach MESSAGE) SERVER CONNECTION ID: " << serverID);
            m_diagnostics.dropOrDowngradeErrors();
        }
        if (isIdleAndDead(*session)) {
            TRACE_FORCED(m_connection, DISTRIBUTION_ERROR,
                         "DISTRIBUTED REATTACH REMOVING IDLE DEAD PCONN WITH SERVER CONNECTION ID: " << serverID);
            sessions.removeConnection(session->getClientConnectionID());
        }
    }
}

bool Reattach::isIdleAndDead(const PhysicalConnection& session) {
    const std::int32_t id = session.getClientConnectionID();
    return session.hasSendRecvFailed() && id != m_connection.sessions().getAnchorConnectionID() &&
           id != m_connection.getPrimaryConnection() &&
           !m_connection.transaction().islastExecutedWriteTransactionMember(id) &&
           m_connection.settings().isolationLevel == 1;
}

// ---- The CLIENT REATTACH message

Corvane_Retcode Reattach::doReattachClientStatus(PhysicalConnection& session, Purpose purpose, bool waitForReply) {
    const LockedScope scope(session.mutex());
    std::string_view reason = purpose == Purpose::ReportFailure ? m_diagnostics.errors.getErrorText() : "";
    reason = reason.substr(0, Protocol::OptionValue::MAX_LENGTH);

    BareExchange exchange(m_connection, session,
                          static_cast<std::uint32_t>(Protocol::padded(STATUS_PACKET_SIZE + reason.size())));
    RequestSegment segment = exchange.begin(Protocol::MessageTypeEnum::CLIENT_REATTACH);
    Protocol::SessionReattachPart part(segment.AddPart(Protocol::PartKindEnum::SESSION_REATTACH));
    if (purpose == Purpose::Ask) {
        exchange.request().setPacketOption(Protocol::PacketOptionEnum::REATTACH);
        part.addReattachType(Type::STARTED_BY_CLIENT);
    } else {
        part.addClientReattachStatus(purpose == Purpose::ReportSuccess);
    }
    if (purpose == Purpose::ReportFailure) {
        part.addReattachFailureReason(reason.data(), reason.size());
    }
    segment.ClosePart(part);
    tracePacket(m_connection.getTracer(), exchange.request());

    m_connection.count(CORVANE_PROFILE_REQUEST_BYTES, exchange.request().getLength());
    if (!exchange.send(0)) {
        return failStatus(session, "send", exchange.error());
    }
    m_connection.count(CORVANE_PROFILE_WIRE_BYTES_SENT, exchange.wireBytesSent());
    m_connection.count(CORVANE_PROFILE_REQUESTS);
    TRACE_LINE(m_connection, SQL_INFO,
               "SEND TIME: " << session.getLastSendDuration()
                             << " USEC, MESSAGE: " << Protocol::MessageTypeEnum::CLIENT_REATTACH);
    return waitForReply ? receiveStatusReply(session, exchange, purpose) : CORVANE_OK;
}

Corvane_Retcode Reattach::receiveStatusReply(PhysicalConnection& session, BareExchange& exchange, Purpose purpose) {
    if (!exchange.receive(0)) {
        return failStatus(session, "receive", exchange.error());
    }
    m_connection.count(CORVANE_PROFILE_WIRE_BYTES_RECEIVED, exchange.wireBytesReceived());
    m_connection.count(CORVANE_PROFILE_REPLY_BYTES, exchange.reply().length());
    m_connection.count(CORVANE_PROFILE_REPLIES);
    TRACE_LINE(m_connection, SQL_INFO, "RECV TIME: " << session.getLastReceiveDuration() << " USEC");

    if (!exchange.reply().validate(m_connection.getTracer())) {
        session.setSendRecvFailed(true);
        m_diagnostics.dropOrDowngradeErrors();
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::InvalidReplyPacket);
        session.saveReattachSendRecvErrorText(m_diagnostics.errors.getErrorText());
        return CORVANE_NOT_OK;
    }
    const bool declined =
        purpose == Purpose::Ask && !exchange.reply().view().hasPacketOption(Protocol::PacketOptionEnum::REATTACH);
    return declined ? CORVANE_NO_DATA_FOUND : CORVANE_OK;
}

/// The session's next request reports the error.
Corvane_Retcode Reattach::failStatus(PhysicalConnection& session, const char* step, const Runtime::Error& error) {
    session.saveReattachSendRecvErrorText(error.text);
    TRACE_FORCED(
        m_connection, DISTRIBUTION_ERROR,
        "::COMMUNICATION ERROR - doReattachClientStatus " << step << " - " << error.code << " - " << error.text);
    return CORVANE_NOT_OK;
}

}  // namespace Corvane
