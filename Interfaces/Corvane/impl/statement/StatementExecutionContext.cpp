#include "Interfaces/Corvane/impl/statement/StatementExecutionContext.hpp"

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/statement/ImplicitJoinScope.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;
using Method = PartitionTree::Method;

constexpr int MAX_RESTARTS = 3;

}  // namespace

bool StatementExecutionContext::splits(const PreparedStatement& statement) noexcept {
    using Code = ParseInfo::FunctionCode;
    const ConnectionSettings& settings = statement.connection().settings();
    const ParseInfo& parseInfo = statement.parseInfo();
    const Code code = parseInfo.getFunctionCode();
    return settings.splitBatchCommands && !statement.isInternal() &&
           (code == Code::INSERT || code == Code::UPDATE || code == Code::DELETE) &&
           (parseInfo.partitions().rootMethod() != Method::NONE || settings.splitBatchNoPartitionInfo) &&
           parseInfo.getForcedSite() == ClientInfo::NO_FORCED_SITE && parseInfo.parameters()->hasOnlyPlainInputs();
}

StatementExecutionContext::StatementExecutionContext(PreparedStatement& statement, std::uint32_t timeout) noexcept
    : m_statement(statement),
      m_connection(statement.connection()),
      m_outcomes(statement.m_outcomes),
      m_timeout(timeout),
      m_rowArraySize(statement.getRowArraySize()),
      m_isSettled(statement.getAllocator()),
      m_holderOfRow(statement.getAllocator()),
      m_streams(statement.getAllocator()),
      m_streamsByTarget(statement.getAllocator()) {}

// ---- The rows

Corvane_Retcode StatementExecutionContext::processData() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::processData", this);
    m_connection.guardTransaction(m_statement.diagnostics(), [&] {
        m_isSettled.resize(m_rowArraySize);
        m_holderOfRow.resize(m_connection.settings().autocommit ? m_rowArraySize : 0);
        if (checkParameterBinding() && m_statement.checkMayExecute()) {
            runPasses();
        }
        return CORVANE_OK;
    });
    return call.returns(finalizeBatchErrorProcessing());
}

void StatementExecutionContext::runPasses() {
    const ImplicitJoinScope joinScope(m_connection);
    if (!m_connection.settings().splitBatchImplicitXA) {
        m_connection.setAndTraceImplicitJoinStatus(Connection::ImplicitJoinStatus::None);
    }
    for (int restarts = 1; runPass() == Verdict::Restart; ++restarts) {
        m_mayRestart = restarts < MAX_RESTARTS && m_packetsOfPass == 1;
        resetBatchStreams();
    }
    // Under auto-commit an XA START ends its own transaction. Unless a packet has followed, its token is still here.
    if (Transaction& transaction = m_connection.transaction();
        transaction.isDistributed() && !transaction.isOpen() && m_connection.settings().autocommit) {
        transaction.end(/*clearPrimary=*/false);
    }
}

// Places the rows that have no outcome yet, and sends what is left in the streams.
StatementExecutionContext::Verdict StatementExecutionContext::runPass() {
    m_connection.clearStatementRoutingWarning();
    m_packetsOfPass = 0;
    for (m_currentRow = 0; m_isSettled[m_currentRow] != 0;) {
        ++m_currentRow;  // the rows of the packet that has caused a restart are among the rest
    }
    if (!checkTransaction() || !initializeBatchStreams() || !checkTransaction()) {
        return Verdict::Stop;
    }
    for (; m_currentRow < m_rowArraySize; ++m_currentRow) {
        if (const Verdict verdict = m_isSettled[m_currentRow] != 0 ? Verdict::GoOn : placeRow();
            verdict != Verdict::GoOn) [[unlikely]] {
            return verdict;
        }
    }
    for (const zemtc::auto_ptr<BatchStream>& stream : m_streams) {
        if (!stream->rows().empty()) {
            stream->finish();
            if (const Verdict verdict = flush(*stream); verdict != Verdict::GoOn) {
                return verdict;
            }
        }
    }
    return Verdict::GoOn;
}

StatementExecutionContext::Verdict StatementExecutionContext::placeRow() {
    BatchStream* const stream = getStreamForRow();
    if (stream == nullptr) [[unlikely]] {
        return Verdict::Stop;
    }
    Corvane_Retcode result = stream->putRow(m_currentRow);
    if (result == CORVANE_BUFFER_FULL) [[unlikely]] {
        if (const Verdict verdict = flush(*stream); verdict != Verdict::GoOn) {
            return verdict;
        }
        result = stream->putRow(m_currentRow);
    }
    if (result == CORVANE_OVERFLOW) [[unlikely]] {
        m_isSettled[m_currentRow] = 1;
        m_outcomes.failRow(m_currentRow);
        return Verdict::GoOn;
    }
    return result == CORVANE_OK ? Verdict::GoOn : Verdict::Stop;
}

StatementExecutionContext::Verdict StatementExecutionContext::flush(BatchStream& stream) {
    const auto markRows = [&](bool isSettled) {
        for (const std::uint32_t row : stream.rows()) {
            m_isSettled[row] = isSettled ? 1 : 0;
        }
    };
    m_outcomes.dropWarnings();  // only those of the last packet are reported
    updateChunkLength(stream.rows().size());
    markRows(true);
    if (!checkTransaction() || !stream.send()) {
        m_outcomes.failRow(stream.rows().front());
        return Verdict::Stop;
    }
    ++m_packetsOfPass;
    const Verdict verdict = stream.receive(m_mayRestart);
    noteHolder(stream);
    m_replayTotal += m_statement.getWorkloadReplayContext();
    m_statement.getWorkloadReplayContext().clear();
    if (verdict == Verdict::Stop) {
        return verdict;
    }
    const bool keepsTransaction = checkTransaction();
    if (verdict == Verdict::Restart && keepsTransaction) {
        markRows(false);
    } else if (verdict == Verdict::Restart) {
        m_outcomes.failRow(stream.rows().front());
    }
    stream.resetPackets();
    return keepsTransaction ? verdict : Verdict::Stop;
}

void StatementExecutionContext::noteHolder(const BatchStream& stream) noexcept {
    if (!m_holderOfRow.empty()) {
        const std::int32_t id = stream.connectionID();
        const std::int32_t holder = m_connection.writes().isHolding(id) ? id : 0;
        for (const std::uint32_t row : stream.rows()) {
            m_holderOfRow[row] = holder;
        }
    }
}

// With auto-commit, the packets of other sessions are stored.
void StatementExecutionContext::revokeLostRows() noexcept {
    if (!m_connection.settings().autocommit) {
        m_statement.revokeLostRows();
    } else if (m_connection.writes().hasLostSince(m_statement.writeNote())) {
        for (std::uint32_t row = 0; row < m_holderOfRow.size(); ++row) {
            if (m_holderOfRow[row] != 0 && !m_connection.writes().isHolding(m_holderOfRow[row])) {
                m_outcomes.revoke(row);
            }
        }
    }
}

bool StatementExecutionContext::checkParameterBinding() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::checkParameterBinding", this);
    return call.returns(m_statement.checkInputsBound());
}

// Returns false, with an error, once the write transaction has ended or a snapshot is lost: the batch must not go on in
// another. A loss on the way to a session may have cleared its own error already.
bool StatementExecutionContext::checkTransaction() {
    const Transaction& transaction = m_connection.transaction();
    if (!m_writeTransaction && transaction.isWriteTransaction() && !m_connection.settings().autocommit) {
        m_writeTransaction = transaction.transactionCount();
    }
    const bool isSame = m_writeTransaction.value_or(transaction.transactionCount()) == transaction.transactionCount();
    const bool hasLost = m_connection.writes().hasLostSince(m_statement.writeNote());
    if (isSame && !hasLost) [[likely]] {
        return true;
    }
    if (m_statement.error()) {
        return false;
    }
    if (isSame || !m_connection.writes().mayCommit()) {
        m_connection.reportLostWrites(m_statement.diagnostics());
    } else {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::InvalidTransactionState);
    }
    return false;
}

// The one way out. Packets that were not sent are dropped, and their rows stay "not processed".
Corvane_Retcode StatementExecutionContext::finalizeBatchErrorProcessing() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::finalizeBatchErrorProcessing", this);
    m_streams.clear();
    m_connection.clearStatementRoutingWarning();
    m_statement.getWorkloadReplayContext() = m_replayTotal;
    if (m_statement.error() && m_currentRow < m_isSettled.size() && m_isSettled[m_currentRow] == 0) {
        m_outcomes.failRow(m_currentRow);
    }
    revokeLostRows();
    return call.returns(m_outcomes.finish());
}

// ---- Making streams

bool StatementExecutionContext::initializeBatchStreams() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::initializeBatchStreams", this);
    const ConnectionSettings& settings = m_connection.settings();
    const ParseInfo& parseInfo = m_statement.parseInfo();
    const bool spreads = settings.hasStatementDistribution() && parseInfo.locations().size() > 1 &&
                         m_rowArraySize >= settings.splitBatchThreshold;
    switch (spreads ? parseInfo.partitions().rootMethod() : Method::NONE) {
    case Method::ROUND_ROBIN: createRoundRobinBatchStreams(); break;
    case Method::HASH:
    case Method::RANGE: m_streamMode = Mode::PerTarget; break;  // the rows make their streams
    default: createSingleHostBatchStream(); break;
    }
    return call.returns(!m_statement.error());
}

void StatementExecutionContext::createSingleHostBatchStream() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::createSingleHostBatchStream", this);
    m_streamMode = Mode::SingleHost;
    ParseInfo& parseInfo = m_statement.parseInfo();
    Diagnostics& diagnostics = m_statement.diagnostics();
    std::optional<std::int32_t> id;
    if (const std::optional<Target> target = parseInfo.computeSiteTypeReplicaRoleVolumeID(m_statement.boundRow(0))) {
        id = parseInfo.selectPhysicalConnection(*target, diagnostics);
        if (!checkTransaction()) {
            return;
        }
    }
    if (!id) {
        m_statement.resetDiagnostics();
        id = parseInfo.selectPhysicalConnection(diagnostics);
    }
    addBatchStream(id.value_or(Connection::PRIMARY_SESSION));  // after an error nothing is sent on it
}

void StatementExecutionContext::createRoundRobinBatchStreams() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::createRoundRobinBatchStreams", this);
    zemtc::set<std::int32_t> ids(m_statement.getAllocator());
    if (!m_statement.parseInfo().getAllPhysicalConnections(ids, m_statement.diagnostics())) {
        ids.insert(Connection::PRIMARY_SESSION);  // nothing is sent on it
    }
    m_streamMode = ids.size() > 1 ? Mode::RoundRobin : Mode::SingleHost;
    for (const std::int32_t id : ids) {
        addBatchStream(id);
    }
    m_chunkLength = m_rowArraySize / ids.size();
    m_rowLimitPerStream = m_chunkLength + 1;
}

BatchStream& StatementExecutionContext::addBatchStream(std::int32_t connectionID) {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::addBatchStream", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "cid=" << connectionID << zemtc::endl;
    }
    const std::int32_t id =
        m_connection.sessions().find(connectionID) != nullptr ? connectionID : Connection::PRIMARY_SESSION;
    m_streams.push_back(zemtc::make_auto<BatchStream>(m_statement.getAllocator(), m_statement, id,
                                                      m_streamMode == Mode::RoundRobin, m_timeout));
    return *m_streams.back();
}

void StatementExecutionContext::resetBatchStreams() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::resetBatchStreams", this);
    m_streamsByTarget.clear();
    m_streams.clear();
    m_nextStreamIndex = 0;
    m_rowsOnCurrentStream = 0;
    m_chunkLength = 1;
    m_chunkSamples = 0;
    m_statement.resetDiagnostics();
}

// ---- Choosing the stream of a row. Null comes with an error.

BatchStream* StatementExecutionContext::getStreamForRow() {
    const TracedCall call(streamerOf(m_statement), "StatementExecutionContext::getStreamForRow", this);
    BatchStream* const stream = m_streamMode == Mode::PerTarget    ? getStreamForTarget()
                                : m_streamMode == Mode::RoundRobin ? &getStreamInTurn()
                                                                   : m_streams.front().get();
    call.returns(stream != nullptr ? CORVANE_OK : CORVANE_NOT_OK);
    return stream;
}

BatchStream* StatementExecutionContext::getStreamForTarget() {
    const std::optional<Target> target =
        m_statement.parseInfo().computeSiteTypeReplicaRoleVolumeID(m_statement.boundRow(m_currentRow));
    if (!target) [[unlikely]] {
        return m_streams.empty() ? openStream(Target()) : &endTurn();
    }
    if (const auto known = m_streamsByTarget.find(*target); known != m_streamsByTarget.end()) [[likely]] {
        return known->second;
    }
    BatchStream* const stream = openStream(*target);
    if (stream != nullptr) {
        m_streamsByTarget[*target] = stream;
    }
    return stream;
}

// Returns the stream of the session that is chosen for the target, or else one to fall back to.
BatchStream* StatementExecutionContext::openStream(const Target& target) {
    Diagnostics& diagnostics = m_statement.diagnostics();
    std::optional<std::int32_t> id;
    if (m_connection.xaStartIfNotWriteTran(diagnostics) != CORVANE_NOT_OK && checkTransaction()) {
        id = m_statement.parseInfo().selectPhysicalConnection(target, diagnostics);
    }
    if (!checkTransaction() || (m_statement.error() && m_streams.empty())) {
        return nullptr;
    }
    const PhysicalConnection* const session = id && !m_statement.error() ? m_connection.sessions().find(*id) : nullptr;
    m_statement.resetDiagnostics();
    if (session == nullptr) {
        return m_streams.empty() ? &addBatchStream(Connection::PRIMARY_SESSION) : &endTurn();
    }
    BatchStream*& stream = m_streamsByTarget[session->getLocation()->routingTarget()];
    if (stream == nullptr) {
        stream = &addBatchStream(*id);
    }
    return stream;
}

BatchStream& StatementExecutionContext::getStreamInTurn() noexcept {
    if (m_streams[m_nextStreamIndex]->rowCount() >= m_rowLimitPerStream) {
        endTurn();
    }
    return ++m_rowsOnCurrentStream > m_chunkLength ? endTurn() : *m_streams[m_nextStreamIndex];
}

// Returns the stream whose turn it was.
BatchStream& StatementExecutionContext::endTurn() noexcept {
    BatchStream& stream = *m_streams[m_nextStreamIndex];
    m_nextStreamIndex = (m_nextStreamIndex + 1) % m_streams.size();
    m_rowsOnCurrentStream = 0;
    return stream;
}

// So that the streams change places at about the end of each packet.
void StatementExecutionContext::updateChunkLength(std::size_t rowsOfPacket) noexcept {
    if (rowsOfPacket <= m_rowArraySize / m_streams.size()) {
        m_chunkLength = (rowsOfPacket + m_chunkSamples * m_chunkLength) / (m_chunkSamples + 1);
        ++m_chunkSamples;
    }
}

}  // namespace Corvane
