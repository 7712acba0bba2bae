// `Corvane_ResultSet` and `Corvane_RowSet`: two handles on one internal result set, with one list of errors.
#include "Interfaces/Corvane/impl/api/Frame.hpp"
#include "Interfaces/Corvane/impl/api/Storage.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

namespace Corvane {
namespace {

using namespace api;

struct ResultSets {
    using Item = ResultSet;
    static constexpr const char* CLASS_NAME = "Corvane_ResultSet";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_RESULT_SET;
    static const char* hashOf(ResultSet& resultSet) noexcept {
        return resultSet.getStatement().getStatementHashDirect();
    }
};
using Frame = BasicFrame<ResultSets>;

struct RowSets : ResultSets {
    static constexpr const char* CLASS_NAME = "Corvane_RowSet";
    static constexpr auto ITEM_TYPE = Corvane_PassportEventData::ITEM_ROW_SET;
};
using RowSetFrame = BasicFrame<RowSets>;

constexpr unsigned READING = OBSERVED | CLEARS | WARNS;
constexpr unsigned LAYOUT = REFRESHES | CLEARS | WARNS;

/// The only record format that the client asks for.
constexpr unsigned int ROW_BY_ROW = 1;

Corvane_ResultSetStorage& own(Corvane_ConnectionItemStorage* storage) noexcept {
    return static_cast<Corvane_ResultSetStorage&>(*storage);
}

/// All four forms of `getObject`. Through a row set, a value that was cut leaves no entry in the lists.
template <class Family>
Corvane_Retcode readValue(const BasicFrame<Family>& frame, int column, Corvane_HostType type, void* buffer,
                          long long* lengthIndicator, long long size, long long* startPosition, bool terminate) {
    return frame.template run<READING>([&](ResultSet& resultSet) {
        if (column < 0) [[unlikely]] {
            return resultSet.getMetaColumnData(column, type, buffer, lengthIndicator, size, terminate);
        }
        RowSet* const rowSet = resultSet.getRowSet();
        if (rowSet == nullptr) [[unlikely]] {
            return CORVANE_INVALID_OBJECT;
        }
        rowSet->diagnostics().clear();
        const Corvane_Retcode result =
            rowSet->getObject(column, buffer, size, type, lengthIndicator, terminate, startPosition);
        if (result != CORVANE_OK && (result != CORVANE_DATA_TRUNC || !std::is_same_v<Family, RowSets>)) [[unlikely]] {
            resultSet.diagnostics().assignIfDestEmpty(rowSet->diagnostics());
        }
        return result;
    });
}

}  // namespace

Corvane_ResultSet::Corvane_ResultSet(Corvane_ConnectionItemStorage* storage) : Corvane_ConnectionItem(storage) {}

// ---- The cursor

Corvane_Retcode Corvane_ResultSet::next() {
    return Frame(m_storage, this).run<READING>([](ResultSet& r) { return r.next(); });
}

Corvane_Retcode Corvane_ResultSet::relative(long long offset) {
    return Frame(m_storage, this).run<READING>([&](ResultSet& r) { return r.relative(offset); });
}

void Corvane_ResultSet::close() {
    Frame(m_storage, this).run<OBSERVED | CLEARS>([](ResultSet& r) { r.close(); });
}

bool Corvane_ResultSet::isClosed() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) { return r.isClosed(); });
}

long long Corvane_ResultSet::getRowNumber() {
    return Frame(m_storage, this).run<CLEARS>([](ResultSet& r) { return static_cast<long long>(r.getRowNumber()); });
}

bool Corvane_ResultSet::isLastCursorPos() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) { return r.isLastCursorPos(); });
}

long long Corvane_ResultSet::getResultCount() {
    return Frame(m_storage, this).run<CLEARS>([](ResultSet& r) { return static_cast<long long>(r.getResultCount()); });
}

void Corvane_ResultSet::setFetchSize(int rows) {
    Frame(m_storage, this).run<PLAIN>([&](ResultSet& r) { r.setFetchSize(rows); });
}

// ---- Values

Corvane_Retcode Corvane_ResultSet::getObject(int column, Corvane_HostType type, void* buffer,
                                             long long* lengthIndicator, long long size, bool terminate) {
    return readValue(Frame(m_storage, this), column, type, buffer, lengthIndicator, size, nullptr, terminate);
}

Corvane_Retcode Corvane_ResultSet::getObject(int column, Corvane_HostType type, void* buffer,
                                             long long* lengthIndicator, long long size, long long startPosition,
                                             bool terminate) {
    return readValue(Frame(m_storage, this), column, type, buffer, lengthIndicator, size, &startPosition, terminate);
}

Corvane_Retcode Corvane_ResultSet::setDecFloatStrStyle(bool limited, bool normalized) {
    return Frame(m_storage, this).run<CLEARS>([&](ResultSet& r) {
        r.setDecFloatStrStyle(limited, normalized);
        return CORVANE_OK;
    });
}

// ---- Bindings

Corvane_Retcode Corvane_ResultSet::bindColumn(int column, Corvane_HostType type, void* address,
                                              long long* lengthIndicator, long long size, bool terminate) {
    return bindColumn(column, type, address, lengthIndicator, nullptr, size, terminate);
}

Corvane_Retcode Corvane_ResultSet::bindColumn(int column, Corvane_HostType type, void* address,
                                              long long* lengthIndicator, long long* positionIndicator, long long size,
                                              bool terminate) {
    return Frame(m_storage, this).run<CLEARS | WARNS>([&](ResultSet& r) {
        return r.bindColumn(static_cast<std::uint32_t>(column), type, address, lengthIndicator, positionIndicator, size,
                            terminate);
    });
}

Corvane_Retcode Corvane_ResultSet::clearColumns() {
    return Frame(m_storage, this).run<CLEARS | WARNS>([](ResultSet& r) { return r.clearColumns(); });
}

Corvane_Retcode Corvane_ResultSet::setBindingType(std::size_t size) {
    return Frame(m_storage, this).run<LAYOUT>([&](ResultSet& r) { return r.setBindingType(size); });
}

Corvane_Retcode Corvane_ResultSet::setIndicatorBindingType(std::size_t distance) {
    return Frame(m_storage, this).run<LAYOUT>([&](ResultSet& r) { return r.setIndicatorBindingType(distance); });
}

void Corvane_ResultSet::setRowSetSize(unsigned int rows) {
    Frame(m_storage, this).run<REFRESHES | CLEARS>([&](ResultSet& r) { r.setRowSetSize(rows); });
}

Corvane_Retcode Corvane_ResultSet::setRowSetSizeEx(unsigned int rows) {
    return Frame(m_storage, this).run<LAYOUT>([&](ResultSet& r) { return r.setRowSetSize(rows); });
}

unsigned int Corvane_ResultSet::getRowSetSize() {
    return Frame(m_storage, this).run<CLEARS>([](ResultSet& r) { return r.getRowSetSize(); });
}

Corvane_RowSet* Corvane_ResultSet::getRowSet() {
    return Frame(m_storage, this).run<KEEPS_HASH>([&](ResultSet& r) {
        return r.assertNotClosed() == CORVANE_OK ? &own(m_storage).rowSet : nullptr;
    });
}

// ---- About the result

Corvane_ResultSetMetaData* Corvane_ResultSet::getResultSetMetaData() {
    return Frame(m_storage, this).run<CLEARS>([&](ResultSet& r) {
        return own(m_storage).describe(r.getResultSetMetaData());
    });
}

Corvane_Statement* Corvane_ResultSet::getStatement() {
    return Frame(m_storage, this).run<KEEPS_HASH>([this](ResultSet& /*resultSet*/) { return peekStatement(); });
}

Corvane_Statement* Corvane_ResultSet::peekStatement() const {
    return &own(m_storage).statement;
}

bool Corvane_ResultSet::isUpdatable() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) { return r.isUpdatable(); });
}

unsigned int Corvane_ResultSet::getRecordFormat() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& /*resultSet*/) { return ROW_BY_ROW; }, ROW_BY_ROW);
}

unsigned int Corvane_ResultSet::getAverageRowDataSize() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) {
        return static_cast<unsigned int>(r.getAverageRowDataSize());
    });
}

long long Corvane_ResultSet::getServerProcessingTime() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) {
        return static_cast<long long>(r.getServerProcessingTime("RESULTSET"));
    });
}

long long Corvane_ResultSet::getServerCPUTime() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) {
        return static_cast<long long>(r.getServerCPUTime("RESULTSET"));
    });
}

long long Corvane_ResultSet::getServerMemoryUsage() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) {
        return static_cast<long long>(r.getServerMemoryUsage("RESULTSET"));
    });
}

Corvane_WorkloadReplayContext* Corvane_ResultSet::getWorkloadReplayContext() {
    return Frame(m_storage, this).run<PLAIN>([&](ResultSet& r) {
        return m_storage->replayView(r.getWorkloadReplayContext());
    });
}

const char* Corvane_ResultSet::getWorkloadReplayResultHash() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) { return r.getWorkloadReplayResultHash(); });
}

bool Corvane_ResultSet::hasWorkloadReplayResultHash() {
    return Frame(m_storage, this).run<PLAIN>([](ResultSet& r) { return r.hasWorkloadReplayResultHash(); });
}

void Corvane_ResultSet::clearWorkloadReplayResultHash() {
    Frame(m_storage, this).run<PLAIN>([](ResultSet& r) { r.clearWorkloadReplayResultHash(); });
}

// ---- Not supported

Corvane_Retcode Corvane_ResultSet::absolute(long long /*row*/) {
    return Frame(m_storage, this).answer(CORVANE_NOT_OK);
}

Corvane_Retcode Corvane_ResultSet::first() {
    return Frame(m_storage, this).answer(CORVANE_NOT_OK);
}

Corvane_Retcode Corvane_ResultSet::previous() {
    return Frame(m_storage, this).answer(CORVANE_NOT_OK);
}

Corvane_Retcode Corvane_ResultSet::last() {
    return Frame(m_storage, this).answer(CORVANE_NOT_OK);
}

Corvane_UpdatableRowSet* Corvane_ResultSet::getUpdatableRowSet() {
    return Frame(m_storage, this).answer<Corvane_UpdatableRowSet*>(nullptr);
}

// ---- The row set

Corvane_RowSet::Corvane_RowSet(Corvane_ConnectionItemStorage* storage) : Corvane_ConnectionItem(storage) {}

Corvane_Retcode Corvane_RowSet::fetch() {
    return RowSetFrame(m_storage, this).run<OBSERVED | REFRESHES | CLEARS>([](ResultSet& r) {
        RowSet* const rowSet = r.getRowSet();
        if (rowSet == nullptr) {
            r.forgetFetchedRows();
            return CORVANE_INVALID_OBJECT;
        }
        rowSet->diagnostics().clear();
        return modifyReturnCodeForWarningAPI(r, rowSet->fetch(), rowSet);
    });
}

const std::int32_t* Corvane_RowSet::getRowStatus() {
    return RowSetFrame(m_storage, this).run<CLEARS>([](ResultSet& r) { return r.getRowStatus(); });
}

long long Corvane_RowSet::getRowsAffected() {
    return RowSetFrame(m_storage, this).run<PLAIN>([](ResultSet& r) {
        return static_cast<long long>(r.getFetchedRows());
    });
}

Corvane_Retcode Corvane_RowSet::getObject(int column, Corvane_HostType type, void* buffer, long long* lengthIndicator,
                                          long long size, bool terminate) {
    return readValue(RowSetFrame(m_storage, this), column, type, buffer, lengthIndicator, size, nullptr, terminate);
}

Corvane_Retcode Corvane_RowSet::getObject(int column, Corvane_HostType type, void* buffer, long long* lengthIndicator,
                                          long long size, long long startPosition, bool terminate) {
    return readValue(RowSetFrame(m_storage, this), column, type, buffer, lengthIndicator, size, &startPosition,
                     terminate);
}

Corvane_Retcode Corvane_RowSet::setPos(unsigned int /*position*/) {
    return RowSetFrame(m_storage, this).answer(CORVANE_NOT_OK);
}

}  // namespace Corvane
