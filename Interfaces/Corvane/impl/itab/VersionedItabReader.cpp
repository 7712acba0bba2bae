#include "Interfaces/Corvane/impl/itab/VersionedItabReader.hpp"

#include <cstdio>
#include <utility>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/itab/TraceItab.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/trace/TraceEvent.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/SessionParts.hpp"
#include "protocol/StatementParts.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;
using PartKind = Protocol::PartKindEnum;
using zemtc::endl;

constexpr std::uint64_t FETCH_SIZE_PART_SIZE = Protocol::PART_HEADER_SIZE + 8;

Corvane_Retcode failAssertion(ConnectionItem& item, const char* text) {
    item.error().setRuntimeError(item, ErrorCode::ItabAssertion, text);
    return CORVANE_NOT_OK;
}

/// Adds a part of one argument.
bool addArgumentPart(StatementRequest& request, PartKind kind, const void* argument, std::size_t size) {
    Protocol::Part part = request.openPart(kind, size);
    part.AddArgument(argument, size);
    request.closePart(part);
    return part.isValid();
}

bool addFetchSize(StatementRequest& request, std::uint32_t maxFetchSize) {
    return addArgumentPart(request, PartKind::FETCHSIZE, &maxFetchSize, sizeof maxFetchSize);
}

/// The part's own length is the limit, whatever its length word says.
ItabChunk::Bytes packedChunkIn(const Protocol::Part& part) noexcept {
    constexpr std::uint32_t START = Protocol::ChunkPartItab::LENGTH_SIZE;
    return part.holds(START, 0) ? ItabChunk::Bytes(part.getReadData(START), part.getBufferLength() - START)
                                : ItabChunk::Bytes();
}

}  // namespace

VersionedItabReader::VersionedItabReader(PreparedStatement& statement, bool isLocalOperation,
                                         const CORVANE_TAVEC_ITAB* itab)
    : ItabReader(statement.connection(), statement),
      m_itab(itab),
      m_isLocalOperation(isLocalOperation),
      m_resultHash(getAllocator()) {}

bool VersionedItabReader::checkStatement(PreparedStatement& statement) {
    const ParseInfo& parseInfo = statement.parseInfo();
    if (parseInfo.columns() && parseInfo.columns()->isAnyEncrypted()) {
        return ItabRecord::refuseEncryption(statement);
    }
    // Both have the server ask for rows before it answers.
    if (parseInfo.parameters()->hasTable() || parseInfo.parameters()->has(ParameterDescription::Kind::Stream)) {
        return ItabRecord::refuse(statement, "ITAB with table or stream parameters");
    }
    return statement.checkInputsBound();
}

void VersionedItabReader::clearWorkloadReplayResultHash() noexcept {
    m_resultHash.clear();
    m_hasResultHash = false;
}

// ---- The requests

Corvane_Retcode VersionedItabReader::read(std::uint32_t maxFetchSize) {
    const TracedCall call(streamerOf(*this), "VersionedItabReader<ExecuteReadParamData_v0_0>::read", this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "maxFetchSize=" << maxFetchSize << endl;
    }
    return call.returns(
        m_connection->guardTransaction(m_statement.diagnostics(), [&] { return readChunk(maxFetchSize); }));
}

Corvane_Retcode VersionedItabReader::readChunk(std::uint32_t maxFetchSize) {
    if (m_itab == nullptr) {
        error().setRuntimeError(*this, ErrorCode::ItabReaderClosed);
        TRACE_LINE(this, SQL_DEBUG, "READER CORVANE_TAVEC_ITAB: NULL");
        return CORVANE_NOT_OK;
    }
    TRACE_LINE(this, SQL_DEBUG, "READER " << *m_itab);
    const std::optional<ItabRecord> record = ItabRecord::sanitizeItab(m_statement, m_itab, ItabMethod::Read);
    if (!record) {
        return CORVANE_NOT_OK;
    }
    m_statement.m_outcomes.reset(0);
    m_connection->clearStatementRoutingWarning();
    switch (m_state) {
    case State::NotExecuted:
        return conclude(m_statement.lobs().clearParamForReturn(internalExecute(*record, maxFetchSize)));
    case State::MoreChunks: return conclude(fetchNextChunk(*record, maxFetchSize));
    case State::Finished: return CORVANE_NO_DATA_FOUND;
    case State::ChunkLost: break;
    }
    error().setRuntimeError(*this, ErrorCode::ItabSequenceError, "a previous chunk failed");
    return CORVANE_NOT_OK;
}

Corvane_Retcode VersionedItabReader::conclude(Corvane_Retcode result) {
    m_connection->writes().onExecutionReturned();
    if (result != CORVANE_OK && result != CORVANE_DATA_TRUNC && result != CORVANE_NO_DATA_FOUND) {
        return result;
    }
    const Corvane_Retcode warned = m_statement.diagnostics().isWarning()
                                       ? CORVANE_SUCCESS_WITH_INFO
                                       : m_connection->addStatementRoutingWarningRuntimeError(m_diag, *this);
    return result == CORVANE_OK ? warned : result;
}

void VersionedItabReader::traceFetchSize(zemtc::ostream* stream, std::uint32_t maxFetchSize) const {
    if (stream != nullptr) {
        *stream << "maxFetchSize=" << maxFetchSize << endl << "m_isLocalOperation=" << m_isLocalOperation << endl;
    }
}

Corvane_Retcode VersionedItabReader::internalExecute(const ItabRecord& record, std::uint32_t maxFetchSize) {
    const TracedCall call(streamerOf(*this), "VersionedItabReader<V>::internalExecute", this);
    traceFetchSize(call.getStream(), maxFetchSize);
    TRACE_LINE(this, SQL_INFO, "::EXECUTE SELECT ITAB " << m_statement.getTraceSQL() << TraceEvent("", this));
    closeCursor(m_statement.error());  // that of a first try
    if (m_statement.error() || !m_statement.checkForLostWrites()) {
        return call.returns(CORVANE_NOT_OK);
    }

    ReplyPacket reply;
    Attempts attempts(Attempts::Kind::ItabRead, m_statement, m_statement.parseInfo(), /*timeout=*/0);
    const bool wasSent = attempts.run(reply, [&](StatementRequest& request) {
        return addExecuteParts(request, attempts.statementID(), record) && addFetchSize(request, maxFetchSize);
    });
    if (attempts.isExhausted()) {
        TRACE_LINE(this, DISTRIBUTION_INFO,
                   "VersionedItabReader<V>::internalExecute stopped retrying after " << Attempts::MAX_ATTEMPTS - 1
                                                                                     << " retries");
    }
    if (!reply.isValid()) {
        if (wasSent) {
            m_statement.m_outcomes.reset(1);
            m_statement.m_outcomes.setRowsAffected(1);
        }
        return call.returns(m_statement.error().getReturnCode());
    }
    m_holdability = static_cast<CursorHoldability>(m_statement.getResultSetHoldability());
    m_transactionCount = m_statement.getTransactionCount();
    return call.returns(takeFirstReply(ReplyContents(reply), record, attempts.transactionCountBefore()));
}

// The chunk doesn't count as delivered unless the rest of the large objects among the parameters gets through.
Corvane_Retcode VersionedItabReader::takeFirstReply(const ReplyContents& reply, const ItabRecord& record,
                                                    std::uint64_t transactionCountBefore) {
    ParameterLOBs& lobs = m_statement.lobs();
    const bool hasLOBs =
        !lobs.writeLOBs().empty() && !m_statement.error() && lobs.upload().setWriteLOBIdsFromReply(reply);
    const Corvane_Retcode result = parseResult(reply, record, transactionCountBefore);
    if (!hasLOBs || m_state == State::NotExecuted) {
        return result;
    }
    const State delivered = std::exchange(m_state, State::NotExecuted);
    if (!lobs.upload().sendBoundData()) {
        return CORVANE_NOT_OK;
    }
    m_state = delivered;
    return result;
}

// The description of the statement may be a new one for each attempt.
bool VersionedItabReader::addExecuteParts(StatementRequest& request, const StatementID& id, const ItabRecord& record) {
    const std::uint64_t ownParts = ItabRecord::sizeOfMetadataPart(record.descriptor()) + FETCH_SIZE_PART_SIZE;
    return checkStatement(m_statement) && request.addStatementID(id) && request.addCommandInfoPart() &&
           m_statement.addRow(request, /*timeout=*/0, ownParts) && m_statement.addItabParameter(request) &&
           record.createJxrRequestMetadataPart(request, m_isLocalOperation);
}

Corvane_Retcode VersionedItabReader::fetchNextChunk(const ItabRecord& record, std::uint32_t maxFetchSize) {
    const TracedCall call(streamerOf(*this), "VersionedItabReader::fetchNextChunk", this);
    traceFetchSize(call.getStream(), maxFetchSize);
    TRACE_LINE(this, SQL_INFO, TraceEvent("::READ SHM CHUNK", this) << endl << "RESULTSET ID: " << m_resultSetID);
    if (m_connection->sessions().find(m_resultSetID.connectionID) == nullptr) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::SessionReconnected);
        return call.returns(CORVANE_NOT_OK);
    }
    if (!m_connection->checkResultValidity(m_holdability, m_transactionCount)) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::ResultSetClosedByTransactionEnd);
        return call.returns(CORVANE_NOT_OK);
    }

    ReplyPacket reply;
    Attempts attempts(Attempts::Kind::NextItabRead, m_statement, m_statement.parseInfo(), /*timeout=*/0);
    if (!attempts.returnTo(m_resultSetID.connectionID)) {
        return call.returns(CORVANE_NOT_OK);
    }
    attempts.run(reply, [&](StatementRequest& request) {
        if (!addArgumentPart(request, PartKind::RESULTSETID, m_resultSetID.bytes, sizeof m_resultSetID.bytes) ||
            !addFetchSize(request, maxFetchSize)) {
            return false;
        }
        m_state = State::ChunkLost;  // until it is delivered
        return true;
    });
    return call.returns(reply.isValid() ? parseResult(ReplyContents(reply), record, attempts.transactionCountBefore())
                                        : m_statement.error().getReturnCode());
}

// ---- The cursor

// Before anything else of a reply, so that whatever fails, the cursor is closed later.
void VersionedItabReader::takeCursor(const ReplyContents& reply) {
    Protocol::ResultSetIDPart part(reply.segment.FindPart(PartKind::RESULTSETID));
    m_resultSetID.connectionID = reply.connectionID;
    if (part.getResultSetID(m_resultSetID.bytes) == Protocol::PI_OK) {
        TRACE_LINE(this, SQL_INFO, "RECEIVED RESULTSET ID:" << m_resultSetID);
    }
}

void VersionedItabReader::close() noexcept {
    closeCursor(m_statement.error());
    m_itab = nullptr;
}

// The id of a cursor that has ended with its transaction may be another's by now.
void VersionedItabReader::closeCursor(Error& errors) noexcept {
    const ResultSetID id = std::exchange(m_resultSetID, {});
    const auto hasSession = [&] { return m_connection->sessions().find(id.connectionID) != nullptr; };
    if (id.isNull() || !hasSession() || !m_connection->checkResultValidity(m_holdability, m_transactionCount)) {
        return;
    }
    Diagnostics own(getAllocator(), /*useWarningAPI=*/false, /*useEnhancedWarnings=*/false);
    m_connection->guardTransaction(own, [&] { return m_connection->closeCursor(id, own, &m_statement); });
    if (own.errors && hasSession() && !SqlCode::isConnectionDown(own.errors.getErrorCode())) {
        errors.add(own.errors);
    }
}

// ---- The replies

Corvane_Retcode VersionedItabReader::parseResult(const ReplyContents& reply, const ItabRecord& record,
                                                 std::uint64_t transactionCountBefore) {
    using Code = Protocol::FunctionCodeEnum;
    const TracedCall call(streamerOf(*this), "VersionedItabReader::parseResult", this);
    takeCursor(reply);
    updateServerStat(reply.segment);
    if (m_statement.error()) {
        return call.returns(m_state == State::NotExecuted ? CORVANE_NOT_OK : m_statement.error().getReturnCode());
    }
    switch (reply.functionCode) {
    case Code::SELECT:
    case Code::SELECT_FOR_UPDATE:
    case Code::PROCEDURE_CALL_WITH_RESULTSET: return call.returns(handleReplySegment(reply, record));
    case Code::COMMIT: m_connection->onCommit(transactionCountBefore); break;
    case Code::ROLLBACK: m_connection->onRollback(transactionCountBefore); break;
    default: break;
    }
    char text[48];
    std::snprintf(text, sizeof text, "Unexpected segment function code: %d", static_cast<int>(reply.functionCode));
    TRACE_LINE(this, METHOD_ERROR, text);
    return call.returns(failAssertion(*this, text));
}

Corvane_Retcode VersionedItabReader::handleReplySegment(const ReplyContents& reply, const ItabRecord& record) {
    const TracedCall call(streamerOf(*this), "VersionedItabReader<ExecuteReadParamData_v0_0>::handleReplySegment",
                          this);
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "ccid=" << reply.connectionID << endl;
    }
    m_replayContext.retrieveWorkloadReplayContext(reply.segment, /*accumulate=*/true);
    const ChunkParts parts = takeParts(reply);
    m_statement.parseInfo().takeRouting(reply);

    if (parts.chunkCount != 1) {
        const char* const missing =
            m_state == State::NotExecuted
                ? "Missing Itab_ResultChunk in response from VersionedItabReader<V>::internalExecute."
                : "Missing Itab_ResultChunk in response from fetchNextChunk.";
        return call.returns(failAssertion(*this, parts.chunkCount == 0 ? missing : "Excess Itab_ResultChunk"));
    }
    const std::optional<bool> isLast = readLastChunkFlag(parts.metadata);
    if (!isLast) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (*isLast) {
        m_resultSetID = {};  // the server has closed it
    }
    ItabChunk chunk;
    if (!expand(parts.chunk, record, chunk)) {
        return call.returns(CORVANE_NOT_OK);
    }
    m_statement.m_outcomes.setRowsAffected(chunk.header().row_cnt);
    TRACE_LINE(this, SQL_INFO, "OUTPUT RESULT " << chunk.header());
    TRACE_LINE(this, SQL_DEBUG,
               "  DATA:" << endl
                         << InterfacesCommon::tracebuffer(record.area(), chunk.anticipatedSize()));
    return call.returns(returnFromHandleReplySegment(*isLast, chunk.isEmpty()));
}

VersionedItabReader::ChunkParts VersionedItabReader::takeParts(const ReplyContents& reply) {
    ChunkParts parts;
    bool hasResultSetID = false;
    reply.forEachPart([&](const Part& part) {
        switch (part.getPartKind()) {
        case PartKind::ITAB_RESULT_CHUNK:
            parts.chunk = part;
            ++parts.chunkCount;
            break;
        case PartKind::JXR_REPLY_METADATA: parts.metadata = Protocol::JxrReplyMetadata(part); break;
        case PartKind::RESULTSETID: hasResultSetID = true; break;
        case PartKind::RESULTSETOPTIONS:
            if (hasResultSetID) {
                takeResultSetOptions(part);
            } else {
                TRACE_LINE(this, METHOD_ERROR, "Missing ResultSetIDPart for ResultSetOptionPart, ignoring");
            }
            break;
        case PartKind::WORKLOAD_REPLAY_CONTEXT: takeResultHashes(part); break;
        case PartKind::TABLE_LOCATION:
        case PartKind::PARTITION_INFO:
        case PartKind::STATEMENT_CONTEXT: break;
        default: TRACE_LINE(this, METHOD_WARNING, "Unexpected part kind: " << static_cast<int>(part.getPartKind()));
        }
    });
    return parts;
}

void VersionedItabReader::takeResultSetOptions(const Part& part) {
    Protocol::ResultSetOptionPart options(part);
    std::uint32_t age = 0;
    std::uint64_t timestamp = 0;
    const bool hasAge = options.getMaxAge(age) == Protocol::PI_OK;
    const bool hasTimestamp = options.getLastRefreshTimestamp(timestamp) == Protocol::PI_OK;
    if (zemtc::ostream* const stream = traceStream(this, Channel::SQL_INFO)) {
        const auto show = [stream](const char* label, bool isSet, std::uint64_t value) {
            *stream << label;
            isSet ? *stream << value : *stream << "NOT SET";
        };
        show("CACHED VIEW TIMESTAMP - MAXAGE: ", hasAge, age);
        show(" / LASTREFRESHTS: ", hasTimestamp, timestamp);
        *stream << endl;
    }
    if (hasAge || hasTimestamp) {
        m_statement.m_results.addMetaResultSet(part);
    }
}

// One for each line that has any.
void VersionedItabReader::takeResultHashes(const Part& part) {
    Protocol::WorkloadReplayContextPart context(part);
    context.forEachHash(Protocol::WorkloadReplayContextEnum::ResultHash, [this](std::string_view hash) {
        m_resultHash.append(m_resultHash.empty() ? "" : ",").append(hash);
        m_hasResultHash = true;
    });
}

// Returns nothing after an error. A reply without the part is not the last.
std::optional<bool> VersionedItabReader::readLastChunkFlag(const Protocol::JxrReplyMetadata& metadata) {
    if (!metadata.isValid()) {
        return false;
    }
    Protocol::VersionId version;
    if (metadata.getProtocolVersionId(version) == Protocol::PI_OK && version != ItabRecord::VERSION) {
        TRACE_LINE(this, METHOD_ERROR,
                   "Unexpected version in reply: major=" << version.major << " minor=" << version.minor
                                                         << ", but expected major=" << ItabRecord::VERSION.major
                                                         << " minor=" << ItabRecord::VERSION.minor);
        error().setRuntimeError(*this, ErrorCode::UnsupportedProtocolVersion, version.major, version.minor);
        return std::nullopt;
    }
    unsigned char flag = 0;
    if (metadata.readSerializedMetadata(&flag, sizeof flag, 0) != Protocol::PI_OK) {
        failAssertion(m_statement, "Incomplete metadata");
        return std::nullopt;
    }
    return flag != 0;
}

bool VersionedItabReader::expand(const Part& part, const ItabRecord& record, ItabChunk& chunk) {
    const ItabChunk::Bytes packed = packedChunkIn(part);
    const std::uint64_t areaSize = record.memory().shmSize;
    std::optional<ChunkFault> fault = chunk.checkLayout(packed, record.descriptor().lsize, areaSize);
    if (!fault) {
        zemtc::ostream* const stream = traceStream(this, Channel::METHOD_DEBUG);
        if (stream != nullptr) {
            traceLayout(*stream, part, record, chunk);
        }
        fault = chunk.expand(packed, record.area(), stream);
    }
    if (!fault) {
        return true;
    }
    switch (fault->kind) {
    case ChunkFault::Kind::Rows: failAssertion(*this, fault->text); break;
    case ChunkFault::Kind::TooLarge:
        TRACE_LINE(this, METHOD_ERROR,
                   "Unexpected result: result data size (" << fault->bytes << ") exceeds available shm size("
                                                           << areaSize << ")");
        [[fallthrough]];
    case ChunkFault::Kind::Layout: failAssertion(m_statement, fault->text); break;
    case ChunkFault::Kind::Segment:
        m_statement.error().setRuntimeError(m_statement, ErrorCode::ItabAssertionAfterBytes,
                                            static_cast<const char*>(fault->text), fault->bytes);
        break;
    }
    return false;
}

void VersionedItabReader::traceLayout(zemtc::ostream& stream, const Part& part, const ItabRecord& record,
                                      const ItabChunk& chunk) {
    const auto line = [&stream](const char* label, const auto& value) {
        stream << "    " << label << ' ' << value << endl;
    };
    const Corvane_ShmDescriptor& memory = record.memory();
    stream << "DECOMPRESS DATA FROM TCP BUFFER TO SHM SEGMENT" << endl << "  SHM" << endl;
    line("PTR:", tracepointer(memory.shmPtr));
    line("OFFSET:", memory.shmOffset);
    line("SIZE:", memory.shmSize);
    line("writePos:", tracepointer(record.area()));
    line("writeLimit:", tracepointer(record.area() + memory.shmSize));

    stream << "  ITAB CHUNK PART" << endl;
    line("getReadData():", tracepointer(part.getReadData()));
    line("getLength():", part.getBufferLength());
    line("readLimit:", tracepointer(part.getReadData(part.getBufferLength())));
    stream << "    getReadBufferPointer(): " << tracepointer(packedChunkIn(part).data()) << " (readPos)" << endl;
    line("getChunkLength():", Protocol::ChunkPartItab(part).getChunkLength());

    const ItabChunk::Header& header = chunk.header();
    const ItabChunk::Header& sent = chunk.headerAsSent();
    const auto place = [&line](std::uint64_t offset, std::uint64_t size) {
        line("OFFSET:", offset);
        line("SIZE:", size);
    };
    stream << "  ANTICIPATE TABLE SEGMENT" << endl;
    place(header.table_seg_offset, header.table_seg_size);
    stream << "  ANTICIPATE BOX SEGMENT" << endl;
    line("ALIGNMENT:", header.box_seg_offset - sent.box_seg_offset);
    place(header.box_seg_offset, header.box_seg_size);
    stream << "  ANTICIPATE STRING SEGMENT" << endl;
    line("ALIGNMENT:", header.string_seg_offset - sent.string_seg_offset);
    place(header.string_seg_offset, header.string_seg_size);
    stream << "  ANTICIPATED RESULT SIZE: " << chunk.anticipatedSize() << endl;
}

// A chunk without rows ends the table, whatever its flag says.
Corvane_Retcode VersionedItabReader::returnFromHandleReplySegment(bool isLast, bool isEmpty) noexcept {
    if (!isLast && !isEmpty) {
        m_state = State::MoreChunks;
        return CORVANE_DATA_TRUNC;
    }
    m_state = State::Finished;
    m_resultSetID = {};
    return isEmpty ? CORVANE_NO_DATA_FOUND : CORVANE_OK;
}

}  // namespace Corvane
