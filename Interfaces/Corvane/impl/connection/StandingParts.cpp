// The parts that the client adds to every request on its own account, and the other operations of `RequestPacket` that
// need to know `Connection`.
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ReplyOptionParts.hpp"
#include "protocol/SessionParts.hpp"
#include "protocol/StatementParts.hpp"
#include "zemt/sstream.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::tracepointer;
using Protocol::MessageTypeEnum;
using Protocol::OptionValue;
using Protocol::Part;
using Protocol::PartKindEnum;
using Protocol::PI_OK;

/// What the client info leaves free for the parts of the caller.
constexpr std::uint64_t ROOM_BEHIND_CLIENT_INFO = 20000;
/// A SESSION CONTEXT without the bytes of its two host names: four numbers and two texts.
constexpr std::uint64_t SESSION_CONTEXT_SIZE = 4 * 6 + 2 * 4;

std::uint64_t fieldSize(std::uint64_t length, bool isNull = false) noexcept {
    return Part::getVariableFieldDataSize(length, isNull, false);
}

bool executes(MessageTypeEnum type) noexcept {
    return type == MessageTypeEnum::EXECUTE || type == MessageTypeEnum::EXECUTEDIRECT;
}

/// Negative for a malformed value.
long long lengthOnWire(const EncodedString& value) {
    return value.isNull() ? 0 : value.byteLengthInEncoding(Corvane_StringEncodingType::CESU8);
}

/// What one request has taken from its session.
struct SessionCargo final : RequestPacket::Cargo {
    SessionCargo(Connection::SessionPtr owner, zemtc::allocator& allocator)
        : session(std::move(owner)), droppedStatements(allocator), variables(allocator) {}

    void giveBack() noexcept override {
        if (hasSessionContext) {
            session->setPrimarySessionChanged(true);
        }
        if (hasClientInfo) {
            session->setClientInfoChanged(true);
        }
        try {
            SessionVariableCacheDelta* const delta = session->getVariableCacheDelta();
            for (const auto& [name, value] : variables) {
                if (delta->getVariablesChanged().count(name) == 0) {  // else there is a newer value
                    delta->setVariableChanged(name, value);
                }
            }
            PhysicalConnection::DroppedStatements& queue = session->droppedStatements();
            queue.insert(queue.begin(), droppedStatements.begin(), droppedStatements.end());
        } catch (const zemtc::bad_alloc&) {
            session->setSendRecvFailed(true);  // it must not go on with variables that are out of date
        }
    }

    Connection::SessionPtr session;
    PhysicalConnection::DroppedStatements droppedStatements;
    SessionVariableCacheDelta::Variables variables;
    bool hasSessionContext = false;
    bool hasClientInfo = false;
};

}  // namespace

/// Fills the head of one segment. A step that returns false has recorded why, except `addSessionContext`.
class StandingParts {
public:
    StandingParts(RequestPacket& request, Connection& connection, Diagnostics& diagnostics, std::int32_t id)
        : m_request(request),
          m_connection(connection),
          m_diagnostics(diagnostics),
          m_id(id),
          m_session(connection.physicalConnections().find(id)) {}

    RequestSegment addSegment(MessageTypeEnum type, bool commit, bool scrollableCursor, std::uint32_t queryTimeout,
                              bool fullCompile) {
        m_connection.getPassportHandler().advancePassportInClientInfo(type);
        m_segment = m_request.Protocol::RequestPacket::addSegment(type);
        if (!m_segment.isValid()) {
            fail("Failed Communication::Protocol::RequestPacket::addSegment");
            return {};
        }
        m_segment.setCommit(commit);

        if (m_id != 0 && m_connection.isSessionContextHandlingNecessary()) {
            if (m_session == nullptr) {
                return m_segment;
            }
            if ((m_session->isPrimarySessionChanged() || !m_connection.m_sessionContextSent) && !addSessionContext()) {
                return {};
            }
        }
        if (type != MessageTypeEnum::TAVEC_STREAM && !addStatementContext(queryTimeout, fullCompile)) {
            return {};
        }
        if (scrollableCursor) {
            m_segment.addCommandOption(Protocol::CommandOptionEnum::SCROLLABLE_CURSOR);
        }
        if (m_session != nullptr && !(addDroppedStatements() && addClientInfo(type))) {
            return {};
        }
        if (m_connection.settings().serverIgnoresUnknownParts) {
            addProfile();
        }
        return m_segment;
    }

private:
    template <class... Pieces>
    bool fail(const Pieces&... pieces) {
        zemtc::ostringstream text(m_connection.getAllocator());
        (text << ... << pieces);
        m_diagnostics.errors.setRuntimeError(m_connection, ErrorCode::RequestBuildFailed,
                                             text.rdbuf()->str(m_connection.getAllocator()).c_str());
        return false;
    }

    /// To be called before anything is taken from the session, since it may throw.
    SessionCargo& cargo() {
        if (!m_request.m_cargo) {
            zemtc::allocator& allocator = m_connection.getAllocator();
            m_request.m_cargo =
                zemtc::make_auto<SessionCargo>(allocator, m_connection.sessions().getConnection(m_id), allocator);
        }
        return static_cast<SessionCargo&>(*m_request.m_cargo);
    }

    bool addSessionContext() {
        TRACE_LINE(m_connection, SQL_INFO,
                   "SENDING CURRENT SESSION CONTEXT TO SESSION WITH ID " << m_session->getSessionID());
        const std::int32_t anchorID = m_connection.sessions().getAnchorConnectionID();
        const std::int32_t primaryID = m_connection.getPrimaryConnection();
        m_session = m_connection.sessions().find(m_id);  // choosing a primary session may have cost some
        if (anchorID == 0 || primaryID == 0 || m_session == nullptr) {
            TRACE_LINE(m_connection, SQL_INFO, "  ANCHOR  CONN ID: " << anchorID);
            TRACE_LINE(m_connection, SQL_INFO, "  PRIMARY CONN ID: " << primaryID);
            return true;
        }
        const PhysicalConnection* const anchor = m_connection.sessions().find(anchorID);
        const PhysicalConnection* const primary = m_connection.sessions().find(primaryID);
        if (anchor == nullptr || primary == nullptr) {
            TRACE_LINE(m_connection, SQL_INFO,
                       "  ANCHOR  CONN ID: " << anchorID << ", anchorConn: " << tracepointer(anchor));
            TRACE_LINE(m_connection, SQL_INFO,
                       "  PRIMARY CONN ID: " << primaryID << ", primaryConn: " << tracepointer(primary));
            return false;
        }
        writeSessionContext(*primary, *anchor);
        return true;
    }

    /// Without room for all of it, it is left to the next request.
    void writeSessionContext(const PhysicalConnection& primary, const PhysicalConnection& anchor) {
        TRACE_LINE(m_connection, SQL_INFO,
                   "  ANCHOR  CONN IS: " << anchor.getServerConnectionID() << " SESSION ID: " << anchor.getSessionID());
        TRACE_LINE(
            m_connection, SQL_INFO,
            "  PRIMARY CONN IS: " << primary.getServerConnectionID() << " SESSION ID: " << primary.getSessionID());
        const HostPort primaryAt = primary.getLocation()->hostPort();
        const HostPort anchorAt = anchor.getLocation()->hostPort();
        SessionCargo& taken = cargo();

        Protocol::SessionContextPart part(
            m_segment.AddPart(PartKindEnum::SESSION_CONTEXT,
                              SESSION_CONTEXT_SIZE + primaryAt.hostName.size() + anchorAt.hostName.size()));
        if (!part.isValid()) {
            return;
        }
        if (part.addPrimarySessionInfo(primary.getServerConnectionID(), primaryAt.hostName.data(),
                                       primaryAt.hostName.size(), primaryAt.port, anchor.getServerConnectionID(),
                                       anchorAt.hostName.data(), anchorAt.hostName.size(), anchorAt.port) != PI_OK) {
            part.clear();
        }
        m_segment.ClosePart(part);

        if (!std::exchange(m_connection.m_sessionContextSent, true)) {
            TRACE_LINE(m_connection, SQL_DEBUG,
                       "SESSION CONTEXT BEING SENT TO SERVER IN THE FIRST REQUEST PACKET AFTER ANCHOR CONNECT");
        }
        m_session->setPrimarySessionChanged(false);
        taken.hasSessionContext = true;
    }

    bool addStatementContext(std::uint32_t queryTimeout, bool fullCompile) {
        if (queryTimeout != 0 && m_connection.settings().queryTimeoutSupported) {
            TRACE_LINE(m_connection, SQL_INFO, "QUERY TIMEOUT: " << queryTimeout);
        }
        return m_request.addStatementContextPart(m_segment, m_connection, queryTimeout, fullCompile) ||
               fail("Failed adding statement context part");
    }

    bool addDroppedStatements() {
        PhysicalConnection::DroppedStatements& queue = m_session->droppedStatements();
        if (queue.empty()) [[likely]] {
            return true;
        }
        SessionCargo& taken = cargo();
        Protocol::StatementIDPart part(m_segment.addDropStatementIDPart());
        if (!part.isValid()) {
            return true;
        }
        for (std::size_t index = 0; index < queue.size(); ++index) {
            if (part.addStatementID(queue[index].bytes) != PI_OK) {
                return fail("Failed adding dropped statement ID ", queue[index], " at index ", index, " of ",
                            queue.size(), " on physical connection id ", m_id);
            }
        }
        m_segment.ClosePart(part);
        taken.droppedStatements.insert(taken.droppedStatements.end(), queue.begin(), queue.end());
        queue.clear();
        return true;
    }

    bool addClientInfo(MessageTypeEnum type) {
        SessionVariableCacheDelta* const delta = m_session->getVariableCacheDelta();
        const bool hasVariables = delta != nullptr && delta->hasChanges();
        // An entry that was lost is missed only here: the statement would run with the value before it.
        const bool isIncomplete = executes(type) && m_connection.clientInfo().hasAllocationFailed();
        if (!m_session->isClientInfoChanged() && !hasVariables && !isIncomplete) [[likely]] {
            return true;
        }
        SessionCargo& taken = cargo();
        if (hasVariables) {
            taken.variables = delta->getVariablesChanged();
        }
        if (!reserveClientInfoPartSize(taken.variables)) {
            return false;  // which may have ended the cargo
        }
        Part part = m_segment.AddPart(PartKindEnum::CLIENT_INFO);
        if (!part.isValid()) {
            return true;
        }
        if (!writeClientInfo(part, true) || !writeClientInfo(part, false) || !writeVariables(part, taken.variables)) {
            return false;
        }
        m_segment.ClosePart(part);

        if (!m_connection.clientInfo().empty()) {
            taken.hasClientInfo = m_session->isClientInfoChanged();
            m_session->setClientInfoChanged(false);
        }
        if (hasVariables) {
            delta->clearVariablesChanged();
        }
        return true;
    }

    bool travelsAsNull(const EncodedString& value) const noexcept {
        return value.isNull() && m_connection.settings().clientInfoNullValueSupported;
    }

    bool reserveClientInfoPartSize(const SessionVariableCacheDelta::Variables& variables) {
        if (m_connection.clientInfo().hasAllocationFailed()) {
            return fail("Failed sizing ClientInfo which had previously sufferred OOM error");
        }
        std::uint64_t needed = ROOM_BEHIND_CLIENT_INFO;
        for (const auto& [key, value] : m_connection.clientInfo()) {
            const long long length = lengthOnWire(value);
            if (length < 0) {
                return fail("Failed reserving space for ClientInfo with invalid value length ", length, " for the ",
                            key.buffer(), " key");
            }
            needed += fieldSize(key.byteLength()) + fieldSize(static_cast<std::uint64_t>(length), travelsAsNull(value));
        }
        for (const auto& [name, variable] : variables) {
            needed += fieldSize(name.size()) + fieldSize(variable.value.size(), !variable.isSet);
        }
        if (m_segment.getRemainingBytes() >= needed) {
            return true;
        }

        const std::uint64_t extra = needed + Protocol::PART_HEADER_SIZE - m_segment.getRemainingBytes();
        TRACE_LINE(m_connection, SQL_INFO, "RESIZING PACKET TO MAKE SPACE FOR ClientInfo BY " << extra << " BYTES");
        if (Part none; !m_request.resizePacket(m_segment, none, extra, &m_connection, m_diagnostics)) {
            TRACE_LINE(m_connection, SQL_ERROR, "FAILED TO RESIZE PACKET TO MAKE SPACE FOR ClientInfo");
            return false;
        }
        return true;
    }

    /// Whether the server has since reported another value of the variable, of which the sessions know or are told.
    bool hasNewerReport(const EncodedString& key) const {
        const SessionVariableCache::DeltaPtr& reported = m_connection.m_sessionVariableDelta;
        return reported && reported->contains(zemtc::string(key.buffer(), m_connection.getAllocator()));
    }

    /// Writes either the entries whose value is null, or the others.
    bool writeClientInfo(Part& part, bool nullValues) {
        for (const auto& [key, value] : m_connection.clientInfo()) {
            if (value.isNull() != nullValues || hasNewerReport(key)) {
                continue;
            }
            const long long length = lengthOnWire(value);
            unsigned char* const field =
                part.AddVariableFieldData(key.buffer(), key.byteLength()) == PI_OK
                    ? part.AddVariableField(static_cast<std::uint64_t>(length), travelsAsNull(value))
                    : nullptr;
            if (field == nullptr) {
                return fail("Failed adding key ", key.buffer(), " to ClientInfo part reserving value length ", length);
            }
            part.setArgumentCount(part.getArgumentCount() + 1);
            if (long long written = 0;
                length != 0 && value.convert(reinterpret_cast<char*>(field), Corvane_StringEncodingType::CESU8, length,
                                             &written, false) != CORVANE_OK) {
                return fail("Failed converting value for key ", key.buffer(), " into CESU8 for ClientInfo");
            }
        }
        return true;
    }

    bool writeVariables(Part& part, const SessionVariableCacheDelta::Variables& variables) {
        for (const auto& [name, variable] : variables) {
            if (part.AddVariableFieldData(name.data(), name.size()) != PI_OK ||
                (variable.isSet ? part.AddVariableFieldData(variable.value.data(), variable.value.size())
                                : part.AddInt1(Protocol::LengthIndicator::NULL_VALUE)) != PI_OK) {
                return fail("Failed adding session variable ", name, " with value length ", variable.value.size());
            }
            part.setArgumentCount(part.getArgumentCount() + 1);
        }
        return true;
    }

    /// Two slots, which are filled when the request is sent.
    void addProfile() {
        Protocol::ProfilePart part(m_segment.AddPart(PartKindEnum::PROFILE));
        part.addCountedOptions({{Protocol::ProfileEnum::Value0, OptionValue::BigInt(-1)},
                                {Protocol::ProfileEnum::Value1, OptionValue::BigInt(-1)}});
        m_segment.ClosePart(part);
    }

    RequestPacket& m_request;
    Connection& m_connection;
    Diagnostics& m_diagnostics;
    std::int32_t m_id;
    PhysicalConnection* m_session;  ///< Null when the id names none.
    RequestSegment m_segment;
};

RequestSegment RequestPacket::addSegment(MessageTypeEnum type, bool commit, bool scrollableCursor,
                                         Connection& connection, Diagnostics& diagnostics, std::int32_t connectionID,
                                         std::uint32_t queryTimeout, bool fullCompile) {
    return StandingParts(*this, connection, diagnostics, connectionID)
        .addSegment(type, commit, scrollableCursor, queryTimeout, fullCompile);
}

bool RequestPacket::addStatementContextPart(RequestSegment& segment, const Connection& connection,
                                            std::uint32_t queryTimeout, bool fullCompile) {
    using Id = Protocol::StatementContextEnum;
    const StatementContextInfo& info = connection.statementContext();
    if (info.empty()) {
        return true;
    }
    Protocol::StatementContextPart part(segment.AddPart(PartKindEnum::STATEMENT_CONTEXT));
    bool fits =
        part.addCountedOption(Id::StatementSequenceInfo, OptionValue::Binary(info.data(), info.size())) == PI_OK;
    if (fits && fullCompile && segment.getMessageType() == MessageTypeEnum::PREPARE) {
        fits = part.addCountedOption(Id::FlagSet, OptionValue::TinyInt(Protocol::StatementContextFlag::FULL_COMPILE)) ==
               PI_OK;
    }
    if (fits && queryTimeout != 0) {
        fits = part.addCountedOption(Id::QueryTimeout, OptionValue::BigInt(queryTimeout)) == PI_OK;
    }
    if (fits) {
        m_statementContextSetCount = info.getSetCount();
    } else {
        part.clear();
    }
    segment.ClosePart(part);
    return fits;
}

bool RequestPacket::resizePacket(RequestSegment& segment, Part& part, std::uint64_t extra, const Connection* connection,
                                 Diagnostics& diagnostics) {
    const std::uint64_t limit = connection != nullptr ? connection->getPacketSizeLimit() : PacketSize::LARGEST;
    return resizePacketWithin(limit, segment, part, extra, diagnostics);
}

}  // namespace Corvane
