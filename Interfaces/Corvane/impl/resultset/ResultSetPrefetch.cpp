#include "Interfaces/Corvane/impl/resultset/ResultSetPrefetch.hpp"

#include <cassert>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchChunk.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchInfo.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::currenttime;
using InterfacesCommon::TracedCall;

/// Half of a smaller chunk is read before a request would have got anywhere.
constexpr std::int64_t MIN_CHUNK_ROWS = 50;

bool isAllowed(const FetchInfo& fetchInfo) {
    const ConnectionSettings& settings = fetchInfo.getConnection()->settings();
    return settings.prefetch && (settings.allowPrefetchLob || !fetchInfo.hasLOBColumn());
}

void traceHeldDiagnostics(const FetchInfo& fetchInfo, const char* title) {
    if (zemtc::ostream* const stream = traceStream(fetchInfo, Channel::METHOD_ERROR)) {
        *stream << title;
        fetchInfo.diagnostics().warnings.sqltrace(*stream);
        fetchInfo.diagnostics().errors.sqltrace(*stream);
        *stream << zemtc::endl;
    }
}

}  // namespace

ResultSetPrefetch::ResultSetPrefetch(FetchInfo& fetchInfo, bool isForwardOnly)
    : m_fetchInfo(fetchInfo), m_enabled(isForwardOnly && isAllowed(fetchInfo)) {}

ResultSetPrefetch::~ResultSetPrefetch() {
    clearMark();
}

void ResultSetPrefetch::clearMark() noexcept {
    Connection& connection = *m_fetchInfo.getConnection();
    if (connection.getOutstandingPrefetch() == this) {
        connection.setOutstandingPrefetch(nullptr);
    }
}

bool ResultSetPrefetch::wasCancelled() const noexcept {
    return m_state == State::Failed && m_fetchInfo.diagnostics().errors.isCancelled();
}

void ResultSetPrefetch::setNextPosToPrefetch(const FetchChunk& chunk) {
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::setNextPosToPrefetch", this);
    if (!m_enabled) {
        return;
    }
    m_nextPosToPrefetch = chunk.getRowCount() >= MIN_CHUNK_ROWS ? chunk.getStartRow() + chunk.getRowCount() / 2 : NEVER;
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "m_nextPosToPrefetch=" << m_nextPosToPrefetch << zemtc::endl;
    }
}

bool ResultSetPrefetch::hasRolledBackUnseen() const noexcept {
    const Transaction& transaction = m_fetchInfo.getConnection()->transaction();
    return m_state == State::Failed && m_transactionsEnded != 0 &&
           (transaction.isWriteTransaction() || transaction.transactionCount() != m_transactionsEnded);
}

Corvane_Retcode ResultSetPrefetch::sendPrefetchRequest(std::int64_t rowCount) {
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::sendPrefetchRequest", this);
    assert(isIdle());
    TRACE_LINE(m_fetchInfo, SQL_INFO,
               zemtc::endl
                   << "::PREFETCH SEND " << m_fetchInfo.getResultSetID() << ' ' << currenttime);
    m_nextPosToPrefetch = NEVER;
    const Corvane_Retcode result = m_fetchInfo.sendPrefetchNext(rowCount);
    if (!succeeded(result)) {
        return call.returns(result);
    }
    m_state = State::Sent;
    m_fetchInfo.getConnection()->setOutstandingPrefetch(this);
    return call.returns(CORVANE_OK);
}

void ResultSetPrefetch::receivePrefetchReply() {
    if (m_state != State::Sent) {
        return;
    }
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::receivePrefetchReply", this);
    TRACE_LINE(m_fetchInfo, SQL_INFO,
               zemtc::endl
                   << "::PREFETCH RECEIVE " << m_fetchInfo.getResultSetID() << ' ' << currenttime);
    m_state = State::Receiving;
    clearMark();
    // When this request has gone with its session, that of another result may be under way. Its mark must stay.
    Connection& connection = *m_fetchInfo.getConnection();
    OutstandingPrefetch* const other = connection.getOutstandingPrefetch();
    const std::uint64_t endedBefore = connection.transaction().transactionCount();
    m_cachedReturnCode = call.returns(m_fetchInfo.receivePrefetchedRows(m_cachedReply));
    if (other != nullptr) {
        connection.setOutstandingPrefetch(other);
    }
    if (succeeded(m_cachedReturnCode)) {
        m_state = State::Cached;
    } else {
        m_state = State::Failed;
        const std::uint64_t ended = connection.transaction().transactionCount();
        // Under auto-commit every reply ends one, and no error speaks of what other statements have stored.
        m_transactionsEnded = ended != endedBefore && !connection.settings().autocommit ? ended : 0;
        m_cachedReply.release();
    }
}

Corvane_Retcode ResultSetPrefetch::getPrefetchReply(ReplyPacket& reply) {
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::getPrefetchReply", this);
    assert(!isIdle());
    if (m_state == State::Cached) {
        TRACE_LINE(m_fetchInfo, METHOD_DEBUG, "GETTING CACHED PREFETCH REPLY");
    } else if (m_state == State::Failed) {
        traceHeldDiagnostics(m_fetchInfo, "GETTING CACHED PREFETCH REPLY DIAGNOSTIC ");
    }
    receivePrefetchReply();
    clearMark();
    if (hasRolledBackUnseen()) [[unlikely]] {
        m_fetchInfo.diagnostics().errors.clear();
        m_fetchInfo.diagnostics().errors.setRuntimeError(m_fetchInfo, ErrorCode::ResultSetClosedByTransactionEnd);
    }
    m_cachedReply.movePacketMemoryTo(reply);
    m_state = State::Idle;
    return call.returns(m_cachedReturnCode);
}

void ResultSetPrefetch::discardPrefetchReply() {
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::discardPrefetchReply", this);
    if (m_state == State::Cached) {
        TRACE_LINE(m_fetchInfo, METHOD_DEBUG, "RELEASING CACHED PREFETCH REPLY");
    } else if (m_state == State::Failed) {
        TRACE_LINE(m_fetchInfo, METHOD_DEBUG, "CLEARING CACHED PREFETCH REPLY ERROR");
        if (m_fetchInfo.diagnostics().warnings.getErrorCode() != 0) {
            TRACE_LINE(m_fetchInfo, METHOD_DEBUG, "CLEARING CACHED PREFETCH REPLY WARNING");
        }
    }
    receivePrefetchReply();
    clearMark();
    m_cachedReply.release();
    m_fetchInfo.diagnostics().clear();
    m_state = State::Idle;
}

Corvane_Retcode ResultSetPrefetch::receiveAndCachePrefetchReply(Diagnostics& diagnostics) {
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::receiveAndCachePrefetchReply", this);
    receivePrefetchReply();
    clearMark();
    if (!wasCancelled()) {
        return call.returns(CORVANE_OK);
    }
    traceHeldDiagnostics(m_fetchInfo, "THE PREFETCH REQUEST WAS CANCELLED ");
    diagnostics.errors.add(m_fetchInfo.diagnostics().errors);
    return call.returns(CORVANE_NOT_OK);
}

void ResultSetPrefetch::receiveAndCachePrefetchReplyNoError() {
    const TracedCall call(streamerOf(m_fetchInfo), "ResultSetPrefetch::receiveAndCachePrefetchReplyNoError", this);
    receivePrefetchReply();
    if (wasCancelled()) {
        // The application has asked for that: the request that is about to be sent reports it.
        m_fetchInfo.getConnection()->setOutstandingPrefetch(this);
    }
}

}  // namespace Corvane
