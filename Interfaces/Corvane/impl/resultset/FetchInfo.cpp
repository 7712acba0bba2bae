#include "Interfaces/Corvane/impl/resultset/FetchInfo.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/ColumnDescription.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::MessageTypeEnum;
using Communication::Protocol::PI_OK;
using InterfacesCommon::TracedCall;

constexpr ExecutionFlags FETCH_FLAGS = ExecutionFlags::CONNECTIONBOUND | ExecutionFlags::COMMAND;
constexpr ExecutionFlags PREFETCH_FLAGS = FETCH_FLAGS.bits() | ExecutionFlags::UNREPORTED;

}  // namespace

FetchInfo::FetchInfo(Statement& statement, const ResultSetID& id, zemtc::shared_ptr<const ColumnDescription> columns)
    : ConnectionItem(&statement.connection()),
      ResultSetMetaData(statement.connection()),
      m_statement(statement),
      m_resultSetID(id),
      m_columns(std::move(columns)) {
    const TracedCall call(streamerOf(this), "FetchInfo::FetchInfo", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "resultsetid=" << id << zemtc::endl;
    }
}

FetchInfo::~FetchInfo() {
    const TracedCall call(streamerOf(this), "FetchInfo::~FetchInfo", this);
}

bool FetchInfo::hasLOBColumn() const {
    const TracedCall call(streamerOf(this), "FetchInfo::hasLOBColumns", this);
    return call.returns(m_columns->hasLOBColumn());
}

std::int32_t FetchInfo::getColumnCount() const {
    const TracedCall call(streamerOf(this), "FetchInfo::getColumnCount", this);
    return call.returns(static_cast<std::int32_t>(m_columns->size()));
}

const Conversion::Translator* FetchInfo::getColumnTranslator(std::uint64_t column) const {
    const TracedCall call(streamerOf(this), "FetchInfo::getColumnTranslator", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "index=" << column << zemtc::endl;
    }
    return m_columns->find(column);
}

const char* FetchInfo::getStatementHashDirectRS() const {
    return m_statement.getStatementHashDirect();
}

Corvane_Retcode FetchInfo::executeFetchNext(std::int64_t fetchSize, ReplyPacket& reply) {
    const TracedCall call(streamerOf(this), "FetchInfo::executeFetchNext", this);
    return call.returns(executeFetchCommand(fetchSize, &reply));
}

Corvane_Retcode FetchInfo::sendPrefetchNext(std::int64_t fetchSize) {
    const TracedCall call(streamerOf(this), "FetchInfo::sendPrefetchNext", this);
    return call.returns(executeFetchCommand(fetchSize, nullptr));
}

Corvane_Retcode FetchInfo::receivePrefetchedRows(ReplyPacket& reply) {
    return judge(m_connection->guardTransaction(m_diag, [&] {
        RequestPacket withoutBuffer(*m_connection);
        return m_connection->vexareceive(m_fetchSession, withoutBuffer, reply, PREFETCH_FLAGS,
                                         MessageTypeEnum::FETCHNEXT, m_wasSentWithCommit, m_diag);
    }));
}

Corvane_Retcode FetchInfo::executeFetchCommand(std::int64_t fetchSize, ReplyPacket* reply) {
    const TracedCall call(streamerOf(this), "FetchInfo::executeFetchCommand", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "fetchcommand=" << MessageTypeEnum::FETCHNEXT << zemtc::endl << "size=" << fetchSize << zemtc::endl;
    }
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::FETCH " << m_resultSetID << ' ' << InterfacesCommon::currenttime << zemtc::endl
                   << "FETCH TYPE: " << MessageTypeEnum::FETCHNEXT << zemtc::endl
                   << "FETCH SIZE: " << fetchSize);
    m_diag.errors.clear();
    m_diag.warnings.clear();
    m_fetchSession = 0;
    m_statement.profile().add(CORVANE_PROFILE_FETCHES);

    const Corvane_Retcode result =
        m_connection->guardTransaction(m_diag, [&] { return buildAndSend(fetchSize, reply); });
    return call.returns(reply != nullptr ? judge(result) : result);
}

Corvane_Retcode FetchInfo::buildAndSend(std::int64_t fetchSize, ReplyPacket* reply) {
    std::int32_t session = m_resultSetID.connectionID;
    const std::optional<std::int32_t> joined = m_connection->joinToCurrentTransaction(session, false, m_diag);
    if (!joined) {
        return CORVANE_NOT_OK;
    }
    if (joined != session) {  // the join has replaced a lost session, and the cursor went with that
        m_diag.errors.setRuntimeError(*this, ErrorCode::ResultSetLostByReconnect);
        return CORVANE_NOT_OK;
    }
    RequestPacket request(*m_connection);
    const RequestHead head{.type = MessageTypeEnum::FETCHNEXT,
                           .failureText = "unable to add request segment",
                           .queryTimeout = m_statement.getEffectiveQueryTimeout()};
    RequestSegment segment = m_connection->beginRequest(request, session, head, m_diag);
    if (!segment.isValid()) {
        return CORVANE_NOT_OK;
    }
    const auto rows = static_cast<std::int32_t>(std::min<std::int64_t>(fetchSize, INT32_MAX));
    if (segment.AddResultSetIDPart(m_resultSetID.bytes) != PI_OK || segment.addFetchSize(rows) != PI_OK) {
        m_diag.errors.setRuntimeError(*this, ErrorCode::RequestBuildFailed, "unable to add fetch parts");
        return CORVANE_NOT_OK;
    }

    m_fetchSession = session;
    m_wasSentWithCommit = request.isAutoCommit();
    if (reply == nullptr) {
        return m_connection->vexasend(session, request, PREFETCH_FLAGS, m_diag);
    }
    const Corvane_Retcode result =
        m_connection->vexaexecute(session, request, *reply, FETCH_FLAGS, m_diag, false, true);
    m_statement.noteTransactionCount();
    return result;
}

Corvane_Retcode FetchInfo::judge(Corvane_Retcode result) {
    if (m_diag.errors) {
        return m_diag.errors.getReturnCode() == CORVANE_OVERFLOW ? CORVANE_OVERFLOW : CORVANE_NOT_OK;
    }
    if (result == CORVANE_SUCCESS_WITH_INFO && !m_connection->settings().allowFetchWarnings) {
        m_diag.clear();
        return CORVANE_OK;
    }
    return result;
}

}  // namespace Corvane
