// The settings of a statement, and what it tells of its last execution. StatementExecute.cpp runs its texts.
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

#include <algorithm>
#include <cstring>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/packets/PacketSize.hpp"
#include "Interfaces/Corvane/impl/statement/ParseInfo.hpp"
#include "protocol/OptionsPart.hpp"

namespace Corvane {

Statement::Statement(Connection& connection)
    : ConnectionItem(&connection),
      m_text(getAllocator()),
      m_printLines(getAllocator()),
      m_holdability(static_cast<HoldabilityType>(connection.settings().cursorHoldability)),
      m_cursorName(getAllocator()),
      m_commandInfo{zemtc::string(getAllocator())},
      m_batch(getAllocator()) {
    connection.getNextCursorName(m_cursorName);
}

// Result sets use their statement while they close.
Statement::~Statement() {
    m_results.destroy();
}

// ---- What the last execution has left

void Statement::resetResults() noexcept {
    m_results.destroy();
    m_printLines.clear();
    m_outcomes.clearRowsAffected();
    m_functionCode = FunctionCode::NIL;
    clearReconnectState();
    resetServerStat();
    connection().getWorkloadReplayContext().clear();
    connection().clearStatementRoutingWarning();
}

void Statement::unprepare() noexcept {
    m_parseInfo.reset();
}

Corvane_Retcode Statement::getMoreResults(IterationMode mode, bool useColumnBindings) {
    return guarded(*this, error(), [&] { return m_results.next(mode, useColumnBindings); });
}

std::int64_t Statement::getRowsAffected() const {
    return assertNotReconnected() == CORVANE_OK ? m_outcomes.rowsAffected() : 0;
}

Corvane_Retcode Statement::getPrintLine(Corvane_HostType type, void* buffer, long long* lengthIndicator, long long size,
                                        bool terminate) {
    return guarded(*this, error(),
                   [&] { return m_printLines.read(*this, type, buffer, lengthIndicator, size, terminate); });
}

const ColumnDescription* Statement::firstColumns() const noexcept {
    const ColumnDescription* columns = m_results.firstColumns().get();
    if (columns == nullptr && m_parseInfo) {
        columns = m_parseInfo->columns().get();
    }
    return columns != nullptr && columns->size() != 0 ? columns : nullptr;
}

Corvane_Retcode Statement::getTableName(char* buffer, Encoding encoding, long long size, long long* length) const {
    if (assertNotReconnected() != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    if (const ColumnDescription* const columns = firstColumns()) {
        return columns->translator(0).getTableName(buffer, encoding, size, length);
    }
    return EncodedString(getAllocator()).convert(buffer, encoding, size, length, /*terminate=*/true);
}

Corvane_Retcode Statement::getLastInsertedKey(std::int32_t /*index*/, Corvane_HostType /*type*/, void* /*buffer*/,
                                              long long* /*lengthIndicator*/, long long /*size*/, bool /*terminate*/) {
    error().setRuntimeError(*this, ErrorCode::NotImplemented, "GET LAST INSERTED KEY",
                            "Interfaces/Corvane/impl/Statement", __LINE__);
    return CORVANE_NOT_OK;
}

Statement::FunctionCode Statement::getFunctionCode() const noexcept {
    return m_functionCode == FunctionCode::NIL && m_parseInfo ? m_parseInfo->getFunctionCode() : m_functionCode;
}

zemtc::shared_ptr<ParseInfo> Statement::getParseInfo() const noexcept {
    return m_parseInfo;
}

WorkloadReplayContext& Statement::getWorkloadReplayContext() const noexcept {
    return connection().getWorkloadReplayContext();
}

// ---- The text

bool Statement::setText(const char* sql, long long length, Encoding encoding, const char* masked) {
    if (!m_text.set(sql, length, encoding, masked, *this)) {
        return false;
    }
    calculateStatementHash();
    return true;
}

void Statement::calculateStatementHash() {
    const Tracer* const tracer = getTracer();
    if (connection().settings().statementHash || (tracer != nullptr && tracer->isStatementHashFiltering())) {
        m_text.calculateHash();
    }
}

Corvane_Retcode Statement::getStatementHash(char* buffer, long long size, Encoding encoding, bool terminate,
                                            long long* length) const {
    if (m_text.hash().empty()) {
        return CORVANE_NO_DATA_FOUND;
    }
    try {
        return EncodedString(m_text.hash(), getAllocator()).convert(buffer, encoding, size, length, terminate);
    } catch (const zemtc::bad_alloc&) {
        m_diag.errors.addMemoryAllocationFailed();
        return CORVANE_NOT_OK;
    }
}

// ---- Settings

void Statement::setResultSetType(ResultSetType type) noexcept {
    if (type >= Corvane_Statement::FORWARD_ONLY && type <= Corvane_Statement::SCROLL_INSENSITIVE) {
        m_resultSetType = type;
    }
}

Statement::ResultSetType Statement::getEffectiveResultSetType() const noexcept {
    return connection().settings().scrollableResultSet ? m_resultSetType : Corvane_Statement::FORWARD_ONLY;
}

void Statement::setResultSetConcurrencyType(ConcurrencyType type) noexcept {
    if (type == Corvane_Statement::CONCUR_UPDATABLE || type == Corvane_Statement::CONCUR_READ_ONLY) {
        m_concurrency = type;
    }
}

void Statement::setResultSetHoldability(HoldabilityType holdability) noexcept {
    if (holdability >= Corvane_Statement::CURSOR_HOLD_OVER_COMMIT &&
        holdability <= Corvane_Statement::CURSOR_HOLD_OVER_COMMIT_AND_ROLLBACK) {
        m_holdability = holdability;
    }
}

Corvane_Retcode Statement::setRowArraySize(long long rows) {
    if (rows < 1 || rows > UINT32_MAX) {
        error().setRuntimeError(*this, ErrorCode::RowArraySizeZero);
        return CORVANE_NOT_OK;
    }
    m_rowArraySize = static_cast<std::uint32_t>(rows);
    return CORVANE_OK;
}

std::uint32_t Statement::getEffectiveQueryTimeout() const noexcept {
    return connection().settings().queryTimeoutSupported ? m_queryTimeout : 0;
}

void Statement::setPacketSize(std::int32_t bytes) noexcept {
    m_packetSize = static_cast<std::uint32_t>(std::max<std::int64_t>(bytes, PacketSize::SMALLEST));
}

void Statement::setCursorName(const char* name, long long length, Encoding encoding) {
    if (length < 0 && length != CORVANE_NTS) {
        error().setRuntimeError(*this, ErrorCode::NegativeBufferLength, 1, length);
        return;
    }
    guarded(*this, error(), [&] {
        m_cursorName.set(name, length, encoding);
        return CORVANE_OK;
    });
}

Corvane_Retcode Statement::getCursorName(char* buffer, Encoding encoding, long long size, long long* length) const {
    return m_cursorName.convert(buffer, encoding, size, length, /*terminate=*/true);
}

Corvane_Retcode Statement::getCursorName(const char*& name, Encoding& encoding) const noexcept {
    if (m_cursorName.isEmpty()) {
        return CORVANE_NO_DATA_FOUND;
    }
    name = m_cursorName.buffer();
    encoding = m_cursorName.encoding();
    return CORVANE_OK;
}

Corvane_Retcode Statement::setCommandInfo(const char* text, long long length, std::int32_t number) {
    if (text == nullptr) {
        text = "";
        length = 0;
    } else if (length == CORVANE_NTS) {
        length = static_cast<long long>(std::strlen(text));
    }
    if (length < 0 || length > Communication::Protocol::OptionValue::MAX_LENGTH) {
        error().setRuntimeError(*this, ErrorCode::InvalidLengthIndicator, 1);
        return CORVANE_NOT_OK;
    }
    return guarded(*this, error(), [&] {
        m_commandInfo.text.assign(text, static_cast<std::size_t>(length));
        m_commandInfo.number = number;
        return CORVANE_OK;
    });
}

// ---- For the connection, the result sets and the requests

void Statement::observe(ReplyPacket& reply) {
    noteTransactionCount();
    ConnectionItem::observe(reply);
}

void Statement::noteTransactionCount() noexcept {
    m_transactionCount = connection().transaction().transactionCount();
}

void Statement::clearLocation() noexcept {
    if (m_parseInfo) {
        m_parseInfo->clearLocation();
    }
}

}  // namespace Corvane
