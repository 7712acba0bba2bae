// `Corvane_PreparedStatement`.
#include <cstring>

#include "Interfaces/Corvane/impl/api/StatementFrame.hpp"

namespace Corvane {
namespace {

using namespace api;
using Encoding = Corvane_StringEncodingType::Encoding;
using Frame = BasicFrame<PreparedStatements>;

constexpr unsigned BINDING = REFRESHES | CLEARS | WARNS;
constexpr unsigned FURTHER_DATA = OBSERVED | CLEARS | WARNS;

Corvane_PreparedStatementStorage& storageOf(Corvane_PreparedStatement& handle) noexcept {
    return static_cast<Corvane_PreparedStatementStorage&>(Corvane_StatementStorage::of(handle));
}

/// Runs `step(index)` with an index of 32 bits for a caller who has 16. After a failure that stays as it was.
template <class Step>
Corvane_Retcode withNarrowIndex(PreparedStatement& statement, short& index, Step step) {
    std::int32_t wide = index;
    const Corvane_Retcode result = step(wide);
    if (result == CORVANE_NOT_OK) {
        return result;
    }
    if (wide > INT16_MAX) {
        statement.error().setRuntimeError(statement, ErrorCode::InvalidParameterIndex);
        return CORVANE_NOT_OK;
    }
    index = static_cast<short>(wide);
    return result;
}

/// The negative indexes of `getObject`.
Corvane_Retcode getServerStatistic(PreparedStatement& statement, int index, Corvane_HostType type, void* buffer,
                                   long long* lengthIndicator) {
    constexpr int CPU_TIME = -11;
    constexpr int MEMORY_USAGE = -12;
    if (type != CORVANE_HOSTTYPE_INT8 || (index != CPU_TIME && index != MEMORY_USAGE)) {
        statement.error().setRuntimeError(statement, ErrorCode::InvalidColumnIndex, index);
        return CORVANE_NOT_OK;
    }
    if (buffer == nullptr) {
        statement.error().setRuntimeError(statement, ErrorCode::NullParameterPointer, index);
        return CORVANE_NOT_OK;
    }
    const std::int64_t value =
        index == CPU_TIME ? statement.getServerCPUTime("STATEMENT") : statement.getServerMemoryUsage("STATEMENT");
    std::memcpy(buffer, &value, sizeof value);
    if (lengthIndicator != nullptr) {
        *lengthIndicator = sizeof value;
    }
    return CORVANE_OK;
}

}  // namespace

Corvane_PreparedStatement::Corvane_PreparedStatement(Corvane_ConnectionItemStorage* storage)
    : Corvane_Statement(storage) {}

// ---- Preparing

Corvane_Retcode Corvane_PreparedStatement::prepare(const char* sql, long long length, Encoding encoding) {
    return Frame(m_storage, this).run<EXECUTION | KEEPS_HASH>([&](PreparedStatement& s) {
        filterTraceByText(s.connection(), sql, length, encoding);
        clearResultSet();
        return s.prepare(sql, length, encoding);
    });
}

Corvane_Retcode Corvane_PreparedStatement::prepare(const char* sql, Encoding encoding) {
    return prepare(sql, CORVANE_NTS, encoding);
}

Corvane_Retcode Corvane_PreparedStatement::prepare(const char* sql) {
    return prepare(sql, CORVANE_NTS, Encoding::Ascii);
}

Corvane_ParameterMetaData* Corvane_PreparedStatement::getParameterMetaData() {
    return Frame(m_storage, this).unlocked([this](PreparedStatement& s) {
        s.diagnostics().clear();
        return s.getParameterMetaData() != nullptr ? &storageOf(*this).parameters : nullptr;
    });
}

Corvane_ResultSetMetaData* Corvane_PreparedStatement::getResultSetMetaData() {
    return Frame(m_storage, this).run<CLEARS>([&](PreparedStatement& s) {
        return s.getResultSetMetaData() != nullptr ? &storageOf(*this).metaData : nullptr;
    });
}

Corvane_Retcode Corvane_PreparedStatement::peekSQL(const char*& sql, Encoding& encoding) const {
    return Frame(m_storage, this)
        .peek([&](PreparedStatement& s) { return s.getSQL(sql, encoding); }, CORVANE_NO_DATA_FOUND);
}

// ---- Binding

Corvane_Retcode Corvane_PreparedStatement::bindParameter(unsigned int index, Corvane_HostType type, void* address,
                                                         long long* lengthIndicator, long long size, bool terminate) {
    constexpr int MAX_PRECISION = 38;
    return bindParameter(index, type, address, lengthIndicator, size, MAX_PRECISION, PreparedStatement::NO_SCALE,
                         terminate);
}

Corvane_Retcode Corvane_PreparedStatement::bindParameter(unsigned int index, Corvane_HostType type, void* address,
                                                         long long* lengthIndicator, long long size, int precision,
                                                         int scale, bool terminate) {
    return Frame(m_storage, this).run<BINDING>([&](PreparedStatement& s) {
        return s.bindParameter(index, type, address, lengthIndicator, size, precision, scale, terminate);
    });
}

Corvane_Retcode Corvane_PreparedStatement::bindParameterAddr(unsigned int index, Corvane_HostType type, void* address,
                                                             long long* lengthIndicator, long long size,
                                                             bool terminate) {
    return Frame(m_storage, this).run<BINDING>([&](PreparedStatement& s) {
        return s.bindParameterAddr(index, type, address, lengthIndicator, size, terminate);
    });
}

Corvane_Retcode Corvane_PreparedStatement::bindParameterAddrWorkloadReplay(unsigned int index, Corvane_HostType type,
                                                                           void* address, long long* lengthIndicator,
                                                                           long long size, bool terminate,
                                                                           bool isLastRowLob) {
    return Frame(m_storage, this).run<BINDING>([&](PreparedStatement& s) {
        return s.bindParameterAddr(index, type, address, lengthIndicator, size, terminate, isLastRowLob);
    });
}

Corvane_Retcode Corvane_PreparedStatement::setBindingType(std::size_t size) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](PreparedStatement& s) { return s.setBindingType(size); });
}

Corvane_Retcode Corvane_PreparedStatement::setBatchSize(unsigned int rows) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](PreparedStatement& s) { return s.setRowArraySize(rows); });
}

Corvane_Retcode Corvane_PreparedStatement::clearParameters() {
    return Frame(m_storage, this).run<CLEARS | WARNS>([](PreparedStatement& s) {
        return s.clearParameters(/*unbind=*/true, /*closeLOBs=*/true);
    });
}

Corvane_Retcode Corvane_PreparedStatement::setTableParameter(unsigned int index, long long rowCount, bool isLast,
                                                             std::size_t rowSize) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](PreparedStatement& s) {
        return s.setTableParameter(index, rowCount, isLast, rowSize);
    });
}

// ---- Executing

Corvane_Retcode Corvane_PreparedStatement::execute(unsigned int timeout) {
    return Frame(m_storage, this).run<EXECUTION>([&](PreparedStatement& s) {
        clearResultSet();
        return s.executeBatchSelector(timeout);
    });
}

Corvane_Retcode Corvane_PreparedStatement::execute(int timeout) {
    return execute(static_cast<unsigned int>(timeout));
}

Corvane_Retcode Corvane_PreparedStatement::execute() {
    return execute(0U);
}

Corvane_Retcode Corvane_PreparedStatement::putTableParameters() {
    return Frame(m_storage, this).run<FURTHER_DATA>([](PreparedStatement& s) {
        return s.execute(/*onlyPutTableParameters=*/true, /*timeout=*/0);
    });
}

Corvane_Retcode Corvane_PreparedStatement::nextParameter(short& index, void*& address) {
    return Frame(m_storage, this).run<FURTHER_DATA>([&](PreparedStatement& s) {
        return withNarrowIndex(s, index, [&](std::int32_t& wide) { return s.nextParameter(wide, address); });
    });
}

Corvane_Retcode Corvane_PreparedStatement::nextParameterByIndex(short& index, void*& address) {
    return Frame(m_storage, this).run<FURTHER_DATA>([&](PreparedStatement& s) {
        return withNarrowIndex(s, index, [&](std::int32_t& wide) { return s.nextParameterByIndex(wide, address); });
    });
}

Corvane_Retcode Corvane_PreparedStatement::nextParameterByIndex(int& index, void*& address) {
    return Frame(m_storage, this).run<FURTHER_DATA>([&](PreparedStatement& s) {
        return s.nextParameterByIndex(index, address);
    });
}

Corvane_Retcode Corvane_PreparedStatement::putData(void* data, long long* lengthIndicator) {
    return Frame(m_storage, this).run<FURTHER_DATA | REFRESHES>([&](PreparedStatement& s) {
        return s.putData(data, lengthIndicator);
    });
}

// ---- Output

Corvane_Retcode Corvane_PreparedStatement::getObject(int index, Corvane_HostType type, void* buffer,
                                                     long long* lengthIndicator, long long size, bool terminate) {
    return Frame(m_storage, this).run<EXECUTION>([&](PreparedStatement& s) {
        return index < 0 ? getServerStatistic(s, index, type, buffer, lengthIndicator)
                         : s.getObject(index, buffer, size, type, lengthIndicator, /*startPosition=*/0, terminate);
    });
}

bool Corvane_PreparedStatement::outputParametersTruncated() {
    return Frame(m_storage, this).peek([](PreparedStatement& s) { return s.outputParametersTruncated(); });
}

const char* Corvane_PreparedStatement::getWorkloadReplayOutputParameterHash() {
    return Frame(m_storage, this).peek([](PreparedStatement& s) { return s.getWorkloadReplayOutputParameterHash(); });
}

bool Corvane_PreparedStatement::hasWorkloadReplayOutputParameterHash() {
    return Frame(m_storage, this).peek([](PreparedStatement& s) { return s.hasWorkloadReplayOutputParameterHash(); });
}

// ---- Not supported

Corvane_Retcode Corvane_PreparedStatement::startBatch() {
    return Frame(m_storage, this).answer(CORVANE_INVALID_OBJECT);
}

Corvane_Retcode Corvane_PreparedStatement::endBatch() {
    return Frame(m_storage, this).answer(CORVANE_INVALID_OBJECT);
}

Corvane_Retcode Corvane_PreparedStatement::addBatchParameters(unsigned int /*rows*/) {
    return Frame(m_storage, this).answer(CORVANE_INVALID_OBJECT);
}

Corvane_ResultSetShm* Corvane_PreparedStatement::getResultSetShm() {
    return nullptr;
}

}  // namespace Corvane
