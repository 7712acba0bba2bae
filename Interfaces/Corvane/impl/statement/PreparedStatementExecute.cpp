// The execution of one row, with its tables and its output. Arrays are ArrayExecution's.
#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "Interfaces/Corvane/impl/statement/ArrayExecution.hpp"
#include "Interfaces/Corvane/impl/statement/Attempts.hpp"
#include "Interfaces/Corvane/impl/statement/DataAtExecute.hpp"
#include "Interfaces/Corvane/impl/statement/ImplicitJoinScope.hpp"
#include "Interfaces/Corvane/impl/statement/OutputValues.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/ReplyContents.hpp"
#include "Interfaces/Corvane/impl/statement/StatementExecutionContext.hpp"
#include "Interfaces/Corvane/impl/statement/TableParameters.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::TracedCall;

}  // namespace

// An execution that is refused because another waits for its pieces leaves that one alone.
template <class Start>
Corvane_Retcode PreparedStatement::startExecution(const Start& start) {
    const bool wasWaiting = static_cast<bool>(m_pieces);
    const Corvane_Retcode result = connection().guardTransaction(m_diag, start);
    return wasWaiting ? result : m_lobs.clearParamForReturn(result);
}

Corvane_Retcode PreparedStatement::executeBatchSelector(std::uint32_t timeout) {
    if (!isArrayExecution()) {
        return execute(/*onlyPutTableParameters=*/false, timeout);
    }
    const TracedCall call(streamerOf(*this), "PreparedStatement::executeBatch", this);
    return call.returns(startExecution([&] {
        return beginPreparedExecution(getRowArraySize(), timeout) ? concludeExecution(executeArray(timeout))
                                                                  : CORVANE_NOT_OK;
    }));
}

Corvane_Retcode PreparedStatement::executeOnce(std::uint32_t timeout) {
    m_executions = Executions::One;
    return execute(/*onlyPutTableParameters=*/false, timeout);
}

Corvane_Retcode PreparedStatement::executeArray(std::uint32_t timeout) {
    if (!StatementExecutionContext::splits(*this)) {
        return ArrayExecution(*this, timeout).run();
    }
    const TracedCall call(streamerOf(*this), "PreparedStatement::executeSplitBatch", this);
    return call.returns(StatementExecutionContext(*this, timeout).processData());
}

Corvane_Retcode PreparedStatement::execute(bool onlyPutTableParameters, std::uint32_t timeout) {
    const TracedCall call(streamerOf(*this), "PreparedStatement::execute", this);
    return call.returns(startExecution([&] {
        if (onlyPutTableParameters) {
            return putTableParameters(timeout);
        }
        return beginPreparedExecution(1, timeout) && checkRow() && checkMayExecute() ? executeRow(timeout)
                                                                                     : CORVANE_NOT_OK;
    }));
}

bool PreparedStatement::beginPreparedExecution(std::uint32_t rows, std::uint32_t timeout) {
    if (!beginExecution(rows)) {
        return false;
    }
    if (!isPrepared()) {
        error().setRuntimeError(*this, ErrorCode::NotPrepared);
        return false;
    }
    if (!checkHandles(rows)) {
        return false;
    }
    if (m_executions == Executions::One) {
        m_executions = Executions::None;
    }
    closeItabs();  // they would go on with the statuses, the row writer and the large objects of this execution
    traceCommand("::EXECUTE ");
    return !error() && refreshDescriptions(timeout);
}

// Through a bound handle the application writes a large object after the execution. Under auto-commit that has ended
// the transaction, and the server takes no more data.
bool PreparedStatement::checkHandles(std::uint32_t rows) {
    if (!connection().settings().autocommit) {
        return true;
    }
    const auto rowSize = static_cast<long long>(m_bindingType);
    const ParameterDescription& parameters = *m_parseInfo->parameters();
    for (const std::uint32_t index : parameters.inputs()) {
        const Parameter* const binding = findBinding(index);
        const Conversion::Translator& translator = parameters.translator(index - 1);
        if (!translator.isLOB() || translator.dataIsEncrypted() || binding == nullptr ||
            !Conversion::HostTypes::LOBS.contains(binding->hostType)) [[likely]] {
            continue;
        }
        for (std::uint32_t row = 0; row < rows; ++row) {
            const long long indicator = binding->indicator(row, rowSize).value_or(0);
            if (indicator != CORVANE_NULL_DATA && indicator != CORVANE_COPY_LOB &&
                !Conversion::isDataAtExecute(indicator)) {
                error().setRuntimeError(*this, ErrorCode::LobClosedByTransactionEnd);
                return false;
            }
        }
    }
    return true;
}

bool PreparedStatement::checkKindsSupported() {
    using Kind = ParameterDescription::Kind;
    const ParameterDescription& parameters = *m_parseInfo->parameters();
    const char* const feature = parameters.has(Kind::Stream) ? "Tavec stream parameters"
                                : parameters.has(Kind::Itab) ? "itab parameters"
                                                             : nullptr;
    if (feature != nullptr) {
        error().setRuntimeError(*this, ErrorCode::NotImplemented, feature, "Interfaces/Corvane/impl/PreparedStatement",
                                __LINE__);
    }
    return feature == nullptr;
}

bool PreparedStatement::checkRow() {
    const ParameterDescription& parameters = *m_parseInfo->parameters();
    return checkInputsBound() && (!parameters.hasTable() || tables().check(parameters, 1));
}

// ---- One row

Corvane_Retcode PreparedStatement::executeRow(std::uint32_t timeout) {
    if (DataAtExecute::isWantedBy(*this)) [[unlikely]] {
        auto pieces = zemtc::make_auto<DataAtExecute>(getAllocator(), *this, timeout);
        const Corvane_Retcode result = pieces->begin();
        if (result == CORVANE_NEED_DATA) {
            m_pieces = std::move(pieces);
        }
        return result;
    }
    const ImplicitJoinScope joinScope(connection());
    ReplyPacket reply;
    Attempts attempts(Attempts::Kind::Row, *this, *m_parseInfo, timeout);
    bool hasTables = false;
    attempts.run(reply, [&](StatementRequest& request) {
        // The description may be a new one by now.
        if (!checkRow() ||
            !request.addExecuteHead(attempts.statementID(), /*isFirst=*/true, !attempts.hasReprepared()) ||
            !addRow(request, timeout) || !addItabParameter(request)) {
            return false;
        }
        hasTables = m_parseInfo->parameters()->hasTable();
        if (hasTables) {
            m_tables->begin(m_parseInfo->parameters(), attempts.statementID());
        }
        return !hasTables || m_tables->addParts(request, m_rowWriter);
    });
    if (hasTables) {
        return continueTables(reply, attempts.transactionCountBefore(), timeout);
    }
    handleTavecStreams(reply, timeout);
    if (!m_lobs.writeLOBs().empty()) [[unlikely]] {
        if (!error() && m_lobs.upload().setWriteLOBIdsFromReply(ReplyContents(reply))) {
            m_lobs.upload().sendBoundData();
        }
        return takeReplyAfterLOBs(reply, attempts.transactionCountBefore());
    }
    return takeRowReply(ReplyContents(reply), attempts.transactionCountBefore());
}

// `reply` came before the server had all data. Its row count is void when sending the rest has failed. What needs all
// data to run, such as a procedure, brings its results and output parameters only with the last reply.
Corvane_Retcode PreparedStatement::takeReplyAfterLOBs(const ReplyPacket& reply, std::uint64_t transactionCountBefore) {
    ReplyPacket lastReply;
    m_lobs.upload().lastReply().movePacketMemoryTo(lastReply);
    ReplyContents contents(reply);
    ReplyContents last(lastReply);
    for (ReplyContents* const each : {&contents, &last}) {
        m_printLines.take(*each);
        each->hasPrintLines = false;
    }
    if (error()) {
        contents.rowsAffected = {};
    } else if (!contents.hasResults && (last.hasResults || last.outputParameters.isValid())) {
        last.functionCode = contents.functionCode;
        last.rowsAffected = contents.rowsAffected;
        contents = last;
    }
    return takeRowReply(contents, transactionCountBefore);
}

bool PreparedStatement::addRow(StatementRequest& request, std::uint32_t timeout, std::uint64_t bytesBehind) {
    const ParameterDescription::Ptr& parameters = m_parseInfo->parameters();
    if (parameters->inputs().empty()) {
        return true;
    }
    Protocol::ParametersPart part(request.openPart(Protocol::PartKindEnum::PARAMETERS));
    m_rowWriter.planInputs(parameters, "DAE handling");
    LOBUpload& upload = m_lobs.upload();
    upload.beginRequest(1, timeout);
    const bool hasLOBs = parameters->has(ParameterDescription::Kind::LOB);
    if (!part.isValid() || m_rowWriter.write(part, 0, &request, hasLOBs ? upload.getRowReserve() : 0) != CORVANE_OK ||
        (hasLOBs && !upload.handleLOBsForExecute(part, bytesBehind + getItabParameterSize()))) {
        return false;
    }
    part.setAttributes(Protocol::PartAttributesEnum::LAST_PACKET);
    request.closePart(part);
    return true;
}

Corvane_Retcode PreparedStatement::takeRowReply(const ReplyContents& reply, std::uint64_t transactionCountBefore) {
    return concludeExecution(takeSingleReply(reply, 0, transactionCountBefore) ? takeOutput(reply) : CORVANE_OK);
}

// ---- Tables

// Sends the rows at hand, after the reply to a request with rows of tables.
Corvane_Retcode PreparedStatement::continueTables(ReplyPacket& reply, std::uint64_t transactionCountBefore,
                                                  std::uint32_t timeout) {
    for (;;) {
        const ReplyContents contents(reply);
        const bool asksForMore = contents.functionCode == FunctionCode::PARAMETER_STREAMING;
        if (error() || (m_tables->isFinished() && !asksForMore)) {
            return takeRowReply(contents, transactionCountBefore);
        }
        m_results.discard(contents);
        if (m_tables->isFinished() || !m_tables->isAskedForBy(contents)) {
            error().setRuntimeError(*this, ErrorCode::InvalidReplyPacket);
            return CORVANE_NOT_OK;
        }
        m_printLines.take(contents);
        if (!m_tables->hasNews()) {
            m_tables->setWaiting(true);
            return CORVANE_NEED_DATA;
        }
        transactionCountBefore = sendTableRows(reply, timeout);
    }
}

// Returns the transaction count before the request.
std::uint64_t PreparedStatement::sendTableRows(ReplyPacket& reply, std::uint32_t timeout) {
    const StatementID id = m_tables->statementID();
    if (connection().sessions().find(id.connectionID) == nullptr) {
        reply.release();
        error().setRuntimeError(*this, ErrorCode::SessionReconnected);
        return getTransactionCount();
    }
    const KeptDiagnostics ofEarlierRequests(diagnostics(), KeptDiagnostics::Return::BeforeNew);
    Attempts attempts(Attempts::Kind::TableRows, *this, *m_parseInfo, timeout);
    if (!attempts.returnTo(id.connectionID)) {
        reply.release();
        return getTransactionCount();
    }
    attempts.run(reply, [&](StatementRequest& request) {
        return request.addStatementID(id) && m_tables->addParts(request, m_rowWriter);
    });
    return attempts.transactionCountBefore();
}

Corvane_Retcode PreparedStatement::putTableParameters(std::uint32_t timeout) {
    resetDiagnostics();
    const bool isSupported = connection().settings().tableInputParameterSupport;
    if (!m_tables || !m_tables->isWaiting()) {
        error().setRuntimeError(
            *this, isSupported ? ErrorCode::DataAtExecuteNotExpected : ErrorCode::TableParametersNotSupported);
        return CORVANE_NOT_OK;
    }
    if (!m_tables->hasNews()) {
        return CORVANE_NEED_DATA;
    }
    m_tables->setWaiting(false);
    if (!m_tables->checkColumnsBound() || !checkMayExecute()) {
        return CORVANE_NOT_OK;
    }
    ReplyPacket reply;
    const std::uint64_t transactionCountBefore = sendTableRows(reply, timeout);
    return continueTables(reply, transactionCountBefore, timeout);
}

// ---- Data at execute

bool PreparedStatement::checkWaitingForPieces() {
    resetDiagnostics();
    if (!m_pieces) {
        error().setRuntimeError(*this, ErrorCode::DataAtExecuteNotExpected);
    }
    return static_cast<bool>(m_pieces);
}

template <class Step>
Corvane_Retcode PreparedStatement::continueWithPieces(bool endsUnlessDataIsNeeded, const Step& step) {
    const Corvane_Retcode result = connection().guardTransaction(m_diag, step);
    const bool hasFailed = result == CORVANE_NOT_OK || result == CORVANE_OVERFLOW;
    if (hasFailed || (endsUnlessDataIsNeeded && result != CORVANE_NEED_DATA)) {
        m_pieces.reset();
        m_lobs.clearParamForReturn(result);
    }
    return result;
}

Corvane_Retcode PreparedStatement::nextParameter(std::int32_t& index, void*& address) {
    const TracedCall call(streamerOf(*this), "PreparedStatement::nextParameter", this);
    const auto next = [&] { return m_pieces->nextParameter(index, address); };
    return call.returns(checkWaitingForPieces() ? continueWithPieces(/*endsUnlessDataIsNeeded=*/true, next)
                                                : CORVANE_NOT_OK);
}

Corvane_Retcode PreparedStatement::nextParameterByIndex(std::int32_t& index, void*& address) {
    return checkWaitingForPieces() && m_pieces->isNext(index) ? nextParameter(index, address) : CORVANE_NOT_OK;
}

Corvane_Retcode PreparedStatement::putData(void* data, long long* lengthIndicator) {
    const TracedCall call(streamerOf(*this), "PreparedStatement::putData", this);
    if (!checkWaitingForPieces()) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (!m_pieces->hasCurrentParameter()) {
        error().setRuntimeError(*this, ErrorCode::DataAtExecuteNotExpected);
        return call.returns(CORVANE_NOT_OK);
    }
    return call.returns(
        continueWithPieces(/*endsUnlessDataIsNeeded=*/false, [&] { return m_pieces->putData(data, lengthIndicator); }));
}

// ---- Output

Corvane_Retcode PreparedStatement::takeOutput(const ReplyContents& reply) {
    if (const auto hash = reply.getReplayHash(ReplyContents::ReplayOption::OutputParameterHash)) {
        m_outputParameterHash.assign(hash->data(), hash->size());
    }
    const ParameterDescription::Ptr& parameters = m_parseInfo->parameters();
    if (!parameters->hasOutput()) {
        return CORVANE_OK;
    }
    if (!m_output) {
        m_output = zemtc::make_auto<OutputValues>(getAllocator(), *this);
    }
    if (!m_output->store(parameters, reply)) {
        m_results.destroy();
        return CORVANE_NOT_OK;
    }
    return m_output->deliver(m_outputTruncated);
}

Corvane_Retcode PreparedStatement::getObject(std::int32_t index, void* buffer, long long size, Corvane_HostType type,
                                             long long* lengthIndicator, long long startPosition, bool terminate) {
    return guarded(*this, error(), [&] {
        if (!m_parseInfo) {
            error().setRuntimeError(*this, ErrorCode::NotPrepared);
            return CORVANE_NOT_OK;
        }
        if (!m_output) {
            m_output = zemtc::make_auto<OutputValues>(getAllocator(), *this);
        }
        const Parameter target{
            .hostType = type, .address = buffer, .indicators = lengthIndicator, .length = size, .terminate = terminate};
        return m_output->read(static_cast<std::uint32_t>(index), target, startPosition);
    });
}

}  // namespace Corvane
