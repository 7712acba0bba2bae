// `Corvane_Statement`.
#include <algorithm>
#include <initializer_list>

#include "Interfaces/Corvane/impl/api/StatementFrame.hpp"
#include "Interfaces/Corvane/impl/errors/KeptDiagnostics.hpp"
#include "zemt/impl/checksum/md5.hpp"

namespace Corvane {
namespace {

using namespace api;
using Encoding = Corvane_StringEncodingType::Encoding;
using Frame = BasicFrame<Statements>;
using Storage = Corvane_StatementStorage;

std::int16_t functionCodeOf(const Statement& statement) noexcept {
    return static_cast<std::int16_t>(statement.getFunctionCode());
}

bool isOneOf(const Statement& statement, std::initializer_list<std::int16_t> codes) noexcept {
    return std::find(codes.begin(), codes.end(), functionCodeOf(statement)) != codes.end();
}

/// Runs a text that has just been prepared, so that it could be routed: once, whatever the batch size.
Corvane_Retcode executeRouted(PreparedStatement& statement, std::uint32_t timeout) {
    // An error that the prepare has made good, such as a reconnect, is still news when the execution has none.
    const bool isNews = statement.error() && !hasCurrentEntry(statement.diagnostics().warnings);
    KeptDiagnostics ofPrepare(statement.error(), KeptDiagnostics::Return::OnRequest);
    const Corvane_Retcode result =
        guarded(statement, statement.error(), [&] { return statement.executeOnce(timeout); });
    if (result == CORVANE_OK && isNews) {
        ofPrepare.putBack();
    }
    return result;
}

}  // namespace

void api::filterTraceByText(Connection& connection, const char* sql, long long length, Encoding encoding) {
    if (!filtersByStatementHash(connection)) {
        return;
    }
    EncodedString text(Encoding::CESU8, connection.getAllocator(), /*secure=*/true);
    if (sql != nullptr && (length >= 0 || length == CORVANE_NTS)) {  // the statement reports the others
        text.append(sql, encoding, length);
    }
    zemtc::string hash(connection.getAllocator());
    zemtc::MD5::checkSumHex(text.buffer(), text.byteLength(), hash);
    connection.ownTracer().setCurrentStatementHash(hash.c_str());
}

Corvane_Statement::Corvane_Statement(Corvane_ConnectionItemStorage* storage) : Corvane_ConnectionItem(storage) {}

// ---- Executing

Corvane_Retcode Corvane_Statement::execute(const char* sql, long long length, Encoding encoding, unsigned int timeout,
                                           const char* maskedSqlForTrace) {
    return Frame(m_storage, this).run<EXECUTION | KEEPS_HASH>([&](Statement& s) {
        filterTraceByText(s.connection(), sql, length, encoding);
        clearResultSet();
        if (!Storage::of(*this).isPrepared || !s.connection().isRouteDirectExecuteEnabled()) {
            return s.execute(sql, length, encoding, /*recycle=*/true, /*sendDuringReconnect=*/false, false, timeout,
                             maskedSqlForTrace);
        }
        auto& prepared = static_cast<PreparedStatement&>(s);
        const Corvane_Retcode result = prepared.prepare(sql, length, encoding, maskedSqlForTrace);
        return succeeded(result) ? executeRouted(prepared, timeout) : result;
    });
}

Corvane_Retcode Corvane_Statement::execute(const char* sql) {
    return execute(sql, CORVANE_NTS, Encoding::Ascii, 0, nullptr);
}

Corvane_Retcode Corvane_Statement::execute(const char* sql, unsigned int timeout) {
    return execute(sql, CORVANE_NTS, Encoding::Ascii, timeout, nullptr);
}

Corvane_Retcode Corvane_Statement::execute(const char* sql, Encoding encoding) {
    return execute(sql, CORVANE_NTS, encoding, 0, nullptr);
}

Corvane_Retcode Corvane_Statement::execute(const char* sql, Encoding encoding, unsigned int timeout) {
    return execute(sql, CORVANE_NTS, encoding, timeout, nullptr);
}

Corvane_Retcode Corvane_Statement::execute(const char* sql, long long length, Encoding encoding) {
    return execute(sql, length, encoding, 0, nullptr);
}

Corvane_Retcode Corvane_Statement::execute(const char* sql, long long length, Encoding encoding, unsigned int timeout) {
    return execute(sql, length, encoding, timeout, nullptr);
}

Corvane_Retcode Corvane_Statement::addBatch(const char* sql, long long length, Encoding encoding) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Statement& s) {
        if (!Storage::of(*this).isForTexts) {  // `executeBatch` would run its bound rows, and not the text
            s.error().setRuntimeError(s, ErrorCode::NotImplemented, "addBatch for a prepared statement",
                                      "StatementHandle.cpp", __LINE__);
            return CORVANE_NOT_OK;
        }
        return s.addBatch(sql, length, encoding);
    });
}

Corvane_Retcode Corvane_Statement::addBatch(const char* sql, Encoding encoding) {
    return addBatch(sql, CORVANE_NTS, encoding);
}

Corvane_Retcode Corvane_Statement::addBatch(const char* sql) {
    return addBatch(sql, CORVANE_NTS, Encoding::Ascii);
}

Corvane_Retcode Corvane_Statement::executeBatch(unsigned int timeout) {
    return Frame(m_storage, this).run<EXECUTION>([&](Statement& s) {
        clearResultSet();
        return Storage::of(*this).isForTexts ? s.executeTextBatch(timeout) : s.executeBatch(timeout);
    });
}

Corvane_Retcode Corvane_Statement::executeBatch() {
    return executeBatch(0);
}

void Corvane_Statement::clearBatch() {
    Frame(m_storage, this).run<CLEARS>([](Statement& s) { s.clearBatch(); });
}

// ---- What an execution has left

long long Corvane_Statement::getRowsAffected() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return static_cast<long long>(s.getRowsAffected()); });
}

bool Corvane_Statement::isDeferredRowsAffected() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& /*statement*/) {
        return Statement::isDeferredRowsAffected();
    });
}

const std::int32_t* Corvane_Statement::getRowStatus() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return s.getRowStatus(); });
}

unsigned int Corvane_Statement::getBatchSize() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return s.getRowArraySize(); });
}

Corvane_ResultSet* Corvane_Statement::getResultSet() {
    return Frame(m_storage, this).run<REFRESHES | CLEARS>([&](Statement& /*statement*/) {
        return Storage::of(*this).currentResultSet();
    });
}

Corvane_Retcode Corvane_Statement::getMoreResults(MultipleResultSetIterationMode mode, bool useColumnBindings) {
    return Frame(m_storage, this).run<OBSERVED | CLEARS | WARNS>([&](Statement& s) {
        const ResultSet* const before = s.getResultSet();
        const Corvane_Retcode result = s.getMoreResults(mode, useColumnBindings);
        if (Storage& storage = Storage::of(*this); storage.current && s.getResultSet() != before) {
            storage.keepCurrentResultSet();  // `getResultSet` makes the next handle
        }
        return result;
    });
}

bool Corvane_Statement::hasNextResult() {
    return Frame(m_storage, this).run<CLEARS>([](Statement& s) { return s.hasNextResult(); });
}

void Corvane_Statement::clearResultSet() {
    if (m_storage->item == nullptr) {
        Error::rewindOutOfMemoryError();
        return;
    }
    Storage::of(*this).clearResultSets();
}

Corvane_Retcode Corvane_Statement::getPrintLine(Corvane_HostType type, void* buffer, long long* lengthIndicator,
                                                long long size, bool terminate) {
    return Frame(m_storage, this).run<WARNS>([&](Statement& s) {
        return s.getPrintLine(type, buffer, lengthIndicator, size, terminate);
    });
}

Corvane_Retcode Corvane_Statement::getLastInsertedKey(int index, Corvane_HostType type, void* buffer,
                                                      long long* lengthIndicator, long long size, bool terminate) {
    return Frame(m_storage, this).run<WARNS>([&](Statement& s) {
        return s.getLastInsertedKey(index, type, buffer, lengthIndicator, size, terminate);
    });
}

// ---- Settings

void Corvane_Statement::setMaxRows(unsigned int rows) {
    Frame(m_storage, this).run<PLAIN>([&](Statement& s) { s.setMaxRows(rows); });
}

unsigned int Corvane_Statement::getMaxRows() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return s.getMaxRows(); });
}

void Corvane_Statement::setQueryTimeout(unsigned int seconds) {
    Frame(m_storage, this).run<PLAIN>([&](Statement& s) { s.setQueryTimeout(seconds); });
}

unsigned int Corvane_Statement::getQueryTimeout() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return s.getEffectiveQueryTimeout(); });
}

void Corvane_Statement::setPacketSize(int bytes) {
    Frame(m_storage, this).run<PLAIN>([&](Statement& s) { s.setPacketSize(bytes); });
}

int Corvane_Statement::getPacketSize() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return static_cast<int>(s.getPacketSize()); });
}

void Corvane_Statement::setResultSetType(ResultSetType type) {
    Frame(m_storage, this).run<CLEARS>([&](Statement& s) { s.setResultSetType(type); });
}

Corvane_Statement::ResultSetType Corvane_Statement::getResultSetType() {
    return Frame(m_storage, this).run<CLEARS>([](Statement& s) { return s.getResultSetType(); }, FORWARD_ONLY);
}

void Corvane_Statement::setResultSetHoldability(HoldabilityType holdability) {
    Frame(m_storage, this).run<CLEARS>([&](Statement& s) { s.setResultSetHoldability(holdability); });
}

Corvane_Statement::HoldabilityType Corvane_Statement::getResultSetHoldability() {
    return Frame(m_storage, this)
        .run<CLEARS>([](Statement& s) { return s.getResultSetHoldability(); }, CURSOR_HOLD_OVER_COMMIT);
}

void Corvane_Statement::setResultSetConcurrencyType(ConcurrencyType type) {
    Frame(m_storage, this).run<CLEARS>([&](Statement& s) { s.setResultSetConcurrencyType(type); });
}

Corvane_Statement::ConcurrencyType Corvane_Statement::getResultSetConcurrencyType() {
    return Frame(m_storage, this)
        .run<CLEARS>([](Statement& s) { return s.getResultSetConcurrencyType(); }, CONCUR_READ_ONLY);
}

void Corvane_Statement::setCursorName(const char* name, long long length, Encoding encoding) {
    Frame(m_storage, this).run<CLEARS>([&](Statement& s) { s.setCursorName(name, length, encoding); });
}

Corvane_Retcode Corvane_Statement::getCursorName(char* buffer, Encoding encoding, long long size, long long* length) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Statement& s) {
        return s.getCursorName(buffer, encoding, size, length);
    });
}

Corvane_Retcode Corvane_Statement::setCommandInfo(const char* text, long long length, int lineNumber) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Statement& s) {
        return s.setCommandInfo(text, length, lineNumber);
    });
}

void Corvane_Statement::setResultSetFetchSize(int /*rows*/) {}

// ---- What kind of statement it is

std::int16_t Corvane_Statement::getFunctionCode() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return functionCodeOf(s); });
}

bool Corvane_Statement::isQuery() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) { return s.isQuery(); });
}

bool Corvane_Statement::isDML() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return isOneOf(s, {CORVANE_FUNCTIONCODE_INSERT, CORVANE_FUNCTIONCODE_UPDATE, CORVANE_FUNCTIONCODE_DELETE});
    });
}

bool Corvane_Statement::isProcedureCall() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return isOneOf(s, {CORVANE_FUNCTIONCODE_PROCEDURE_CALL, CORVANE_FUNCTIONCODE_PROCEDURE_CALL_WITH_RESULTSET});
    });
}

bool Corvane_Statement::isQueryCall() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return isOneOf(s, {CORVANE_FUNCTIONCODE_SELECT, CORVANE_FUNCTIONCODE_SELECT_FOR_UPDATE,
                           CORVANE_FUNCTIONCODE_PROCEDURE_CALL_WITH_RESULTSET});
    });
}

bool Corvane_Statement::isUpdateCall() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return isOneOf(s, {CORVANE_FUNCTIONCODE_INSERT, CORVANE_FUNCTIONCODE_UPDATE, CORVANE_FUNCTIONCODE_DELETE,
                           CORVANE_FUNCTIONCODE_SELECT_FOR_UPDATE, CORVANE_FUNCTIONCODE_EXPLAIN,
                           CORVANE_FUNCTIONCODE_PROCEDURE_CALL, CORVANE_FUNCTIONCODE_PROCEDURE_CALL_WITH_RESULTSET});
    });
}

bool Corvane_Statement::isTavecStreamRequest() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return isOneOf(s, {CORVANE_FUNCTIONCODE_TAVEC_STREAM});
    });
}

Corvane_Retcode Corvane_Statement::getTableName(char* buffer, Encoding encoding, long long size, long long* length) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](Statement& s) {
        return s.getTableName(buffer, encoding, size, length);
    });
}

Corvane_Retcode Corvane_Statement::getStatementHash(char* buffer, long long size, Encoding encoding, bool terminate,
                                                    long long* length) {
    return Frame(m_storage, this).run<WARNS>([&](Statement& s) {
        return s.getStatementHash(buffer, size, encoding, terminate, length);
    });
}

// ---- The connection and the server

Corvane_Connection* Corvane_Statement::getConnection() {
    return Frame(m_storage, this).run<KEEPS_HASH>([](Statement& s) {
        return s.connection().getPassportHandler().getCorvaneConnection();
    });
}

int Corvane_Statement::getKernelVersion() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return static_cast<int>(s.connection().getKernelVersion());
    });
}

long long Corvane_Statement::getServerProcessingTime() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return static_cast<long long>(s.getServerProcessingTime("STATEMENT"));
    });
}

long long Corvane_Statement::getServerCPUTime() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return static_cast<long long>(s.getServerCPUTime("STATEMENT"));
    });
}

long long Corvane_Statement::getServerMemoryUsage() {
    return Frame(m_storage, this).run<PLAIN>([](Statement& s) {
        return static_cast<long long>(s.getServerMemoryUsage("STATEMENT"));
    });
}

Corvane_WorkloadReplayContext* Corvane_Statement::getWorkloadReplayContext() {
    return Frame(m_storage, this).run<PLAIN>([&](Statement& s) {
        return m_storage->replayView(s.getWorkloadReplayContext());
    });
}

// ---- For observers

Corvane_Retcode Corvane_Statement::peekCursorName(const char*& name, Encoding& encoding) const {
    return Frame(m_storage, this)
        .peek([&](Statement& s) { return s.getCursorName(name, encoding); }, CORVANE_NO_DATA_FOUND);
}

Corvane_Retcode Corvane_Statement::peekStatementHash(char* buffer, long long size, long long* length) const {
    return Frame(m_storage, this)
        .peek([&](Statement& s) { return s.getStatementHash(buffer, size, Encoding::Ascii, true, length); },
              CORVANE_NO_DATA_FOUND);
}

std::int16_t Corvane_Statement::peekFunctionCode() const {
    return Frame(m_storage, this).peek(functionCodeOf);
}

}  // namespace Corvane
