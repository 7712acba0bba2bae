// Where `fetch` puts the rows: bindings, the size of the row set, and its statuses.
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/resultset/TraceParameter.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;
using InterfacesCommon::tracepointer;

/// The first line of the trace record of a setting.
struct SettingHead {
    const char* title;
    const ResultSet& resultSet;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const SettingHead& head) {
    const ResultSet& resultSet = head.resultSet;
    return stream << zemtc::endl
                  << head.title << resultSet.getStatement().getTraceSQL() << ' ' << resultSet.getResultSetID() << ' '
                  << tracepointer(&resultSet) << zemtc::endl;
}

}  // namespace

Corvane_Retcode ResultSet::bindColumn(std::uint32_t column, Corvane_HostType hostType, void* data,
                                      long long* lengthIndicator, long long* positionIndicator, long long bufferLength,
                                      bool terminate) {
    m_connection->getEnvironment().refreshTraceOptions(false);
    const TracedCall call(streamerOf(this), "ResultSet::bindColumn", this);
    resetDiagnostics();
    const Parameter binding{.hostType = hostType,
                            .address = data,
                            .indicators = lengthIndicator,
                            .length = bufferLength,
                            .positions = positionIndicator,
                            .terminate = terminate};
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::BIND COLUMN " << InterfacesCommon::currenttime << ' ' << tracepointer(this) << zemtc::endl
                   << TraceParameterBinding::HEADER << zemtc::endl
                   << TraceParameterBinding{column, binding});
    if (assertValid() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (column == 0) {
        return call.returns(fail(ErrorCode::InvalidParameterIndex));
    }
    if (data == nullptr && lengthIndicator == nullptr) {
        return call.returns(fail(ErrorCode::NullParameterPointer, column));
    }
    if (bufferLength < 0) {
        return call.returns(fail(ErrorCode::NegativeBufferLength, column, bufferLength));
    }
    return call.returns(guarded(*this, m_diag.errors, [&] {
        m_bindings.bind(column, binding, m_fetchInfo ? m_fetchInfo->columns().size() : 0);
        return CORVANE_OK;
    }));
}

Corvane_Retcode ResultSet::clearColumns() {
    const TracedCall call(streamerOf(this), "ResultSet::clearColumns", this);
    resetDiagnostics();
    const Corvane_Retcode result = assertNotClosed();
    if (result == CORVANE_OK) {
        m_bindings.clear();
    }
    return call.returns(result);
}

Corvane_Retcode ResultSet::setBindingType(std::size_t rowSize) {
    const TracedCall call(streamerOf(this), "ResultSet::setBindingType", this);
    if (assertValid() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    m_bindings.setBindingType(rowSize);
    TRACE_LINE(this, SQL_INFO,
               SettingHead{"::SET BINDING TYPE ", *this}
                   << "DATA BINDING TYPE:" << rowSize
                   << "; INDICATOR BINDING DISTANCE:" << m_bindings.getIndicatorDistance());
    return call.returns(CORVANE_OK);
}

Corvane_Retcode ResultSet::setIndicatorBindingType(std::size_t distance) {
    const TracedCall call(streamerOf(this), "ResultSet::setIndicatorBindingType", this);
    if (assertValid() != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    m_bindings.setIndicatorDistance(distance);
    TRACE_LINE(this, SQL_INFO,
               SettingHead{"::SET INDICATOR BINDING TYPE ", *this} << "; INDICATOR BINDING DISTANCE:"
                                                                   << m_bindings.getIndicatorDistance());
    return call.returns(CORVANE_OK);
}

Corvane_Retcode ResultSet::setRowSetSize(std::uint32_t rows) {
    const TracedCall call(streamerOf(this), "ResultSet::setRowSetSize", this);
    resetDiagnostics();
    const Corvane_Retcode result = setRowSetSizeInternal(rows, m_diag.errors);
    if (result == CORVANE_OK) {
        TRACE_LINE(this, SQL_INFO, SettingHead{"::SET ROWSET SIZE ", *this} << "SIZE:" << rows);
    }
    return call.returns(result);
}

Corvane_Retcode ResultSet::setRowSetSizeInternal(std::uint32_t rows, Error& error) {
    if (rows == 0) {
        error.setRuntimeError(*this, ErrorCode::InvalidRowSetSize);
        return CORVANE_NOT_OK;
    }
    m_rowSetSize = rows;
    m_fill.rowStatus().cutTo(rows);
    return CORVANE_OK;
}

std::uint32_t ResultSet::getRowSetSize() {
    const TracedCall call(streamerOf(this), "ResultSet::getRowSetSize", this);
    resetDiagnostics();
    TRACE_LINE(this, SQL_INFO, SettingHead{"::GET ROWSET SIZE ", *this} << "SIZE:" << m_rowSetSize);
    return call.returns(assertValid() == CORVANE_OK ? m_rowSetSize : 0);
}

Corvane_Retcode ResultSet::copyBindInformation(const ResultSet& other, Error& error) {
    const TracedCall call(streamerOf(this), "ResultSet::copyBindInformation", this);
    return call.returns(guarded(*this, error, [&] {
        m_bindings.copyFrom(other.m_bindings);
        return setRowSetSizeInternal(other.m_rowSetSize, error);
    }));
}

RowSet* ResultSet::getRowSet() {
    return assertValid() == CORVANE_OK && m_concurrencyType == Corvane_Statement::CONCUR_READ_ONLY ? &m_rowSet
                                                                                                   : nullptr;
}

bool ResultSet::growRowStatus() {
    return guarded(*this, m_diag.errors, [this] {
               m_fill.rowStatus().growTo(m_rowSetSize);
               return CORVANE_OK;
           }) == CORVANE_OK;
}

const std::int32_t* ResultSet::getRowStatus() {
    const TracedCall call(streamerOf(this), "ResultSet::getRowStatus", this);
    return call.returns(growRowStatus() ? m_fill.rowStatus().entries().data() : nullptr);
}

}  // namespace Corvane
