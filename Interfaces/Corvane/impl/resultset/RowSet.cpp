#include "Interfaces/Corvane/impl/resultset/RowSet.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSet.hpp"
#include "Interfaces/Corvane/impl/resultset/TraceParameter.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

using InterfacesCommon::TracedCall;

RowSet::RowSet(ResultSet& resultSet)
    : LOBHost(*this, resultSet.getAllocator()),
      ConnectionItem(resultSet.getConnection()),
      ReadLOBHost(resultSet.getAllocator()),
      m_resultSet(resultSet) {
    const TracedCall call(streamerOf(this), "RowSet::RowSet", this);
}

RowSet::~RowSet() {
    const TracedCall call(streamerOf(this), "RowSet::~RowSet", this);
}

std::int64_t RowSet::getDefaultRow() const noexcept {
    return m_resultSet.getDefaultRow();
}

Corvane_Retcode RowSet::fetch() {
    const TracedCall call(streamerOf(this), "RowSet::fetch", this);
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::FETCH " << TraceResultSet{m_resultSet} << ' ' << InterfacesCommon::currenttime << zemtc::endl
                   << "ROWSET SIZE: " << m_resultSet.m_rowSetSize);
    const Corvane_Retcode result = m_resultSet.fetch();
    if (result != CORVANE_OK) {
        m_diag.errors.assign(m_resultSet.diagnostics().errors);
        m_diag.warnings.assign(m_resultSet.diagnostics().warnings);
    }
    return call.returns(result);
}

Corvane_Retcode RowSet::getObject(std::int32_t column, void* data, long long size, Corvane_HostType hostType,
                                  long long* lengthIndicator, bool terminate, long long* startPosition,
                                  std::int64_t row, bool existingLOBOnly) {
    const TracedCall call(streamerOf(this), "RowSet::getObject", this);
    const Parameter target{.hostType = hostType,
                           .address = data,
                           .indicators = lengthIndicator,
                           .length = size,
                           .positions = startPosition,
                           .terminate = terminate};
    TRACE_LINE(this, SQL_INFO,
               zemtc::endl
                   << "::GETOBJECT " << m_resultSet.getCursorName() << ' ' << m_resultSet.getResultSetID()
                   << zemtc::endl
                   << "COLUMN" << zemtc::endl
                   << TraceParameterBinding::HEADER << zemtc::endl
                   << TraceParameterBinding{static_cast<std::uint32_t>(column), target});
    resetDiagnostics();
    return call.returns(readColumn(column, target, row, existingLOBOnly));
}

Corvane_Retcode RowSet::readColumn(std::int32_t column, const Parameter& target, std::int64_t row,
                                   bool existingLOBOnly) {
    const auto fail = [this](ErrorCode code, const auto&... arguments) {
        m_diag.errors.setRuntimeError(*this, code, arguments...);
        return CORVANE_NOT_OK;
    };
    if (row != CURRENT_ROW) {
        const std::int64_t first = m_resultSet.m_cursor.getCurrentRow();
        const std::uint32_t count = m_resultSet.getFetchedRows();
        if (count != 0 && (row < first || row - first >= count)) {
            return fail(ErrorCode::InvalidRowSetPosition, row);
        }
    }
    if (m_resultSet.assertNotClosed() != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    if (target.length < 0) {
        return fail(ErrorCode::NegativeBufferLength, column, target.length);
    }
    const Conversion::Translator* const translator = m_resultSet.getColumnTranslator(column);
    if (translator == nullptr) {
        return fail(ErrorCode::InvalidColumnIndex, column);
    }
    if (translator->isLOB()) {
        return readLOBValue(*translator, target, row != CURRENT_ROW ? row : getDefaultRow(), existingLOBOnly);
    }
    return readPlainValue(column, *translator, target);
}

HeapResultSetPart* RowSet::getCurrentData() {
    return m_resultSet.assertPositionInside() == CORVANE_OK ? m_resultSet.m_cursor.currentRowData() : nullptr;
}

void RowSet::seek(std::int32_t column, const long long* startPosition) {
    if (column != m_currentColumn) {
        m_currentColumn = column;
        m_nextPiecePosition = 1;
    }
    if (startPosition != nullptr) {
        m_nextPiecePosition = std::max(*startPosition, 1LL);
    }
}

void RowSet::tracePosition(std::int64_t position) const {
    if (position != 1) {
        TRACE_LINE(this, SQL_INFO, "POSITION: " << position);
    }
}

Corvane_Retcode RowSet::readLOBValue(const Conversion::Translator& translator, const Parameter& target,
                                     std::int64_t row, bool existingLOBOnly) {
    const auto column = static_cast<std::int32_t>(translator.getIndex());
    HeapResultSetPart* const rows = existingLOBOnly ? nullptr : getCurrentData();
    if (rows == nullptr && !existingLOBOnly) {
        return CORVANE_NOT_OK;
    }
    long long* const callersPosition = target.positions;
    // A handle begins with the whole value, and doesn't move the place where the pieces of the column go on.
    const bool isForHandle =
        existingLOBOnly || (callersPosition == nullptr && Conversion::HostTypes::LOBS.contains(target.hostType));
    seek(column, isForHandle ? nullptr : callersPosition);
    const long long startOfHandle = callersPosition != nullptr ? *callersPosition : 1;
    long long readPosition = isForHandle ? startOfHandle : m_nextPiecePosition;
    tracePosition(readPosition);
    long long indicator = 0;
    const Corvane_Retcode result = readValue(
        {translator, rows, row, m_resultSet.getStatement().getPacketSize(), target, target.address, indicator},
        readPosition, m_resultSet);  // moves it past the data
    if (!isForHandle) {
        m_nextPiecePosition = readPosition;
    }
    target.setIndicator(indicator);
    if (callersPosition != nullptr) {
        *callersPosition = readPosition;
    }
    traceValue(translator, target, indicator, result);
    return result;
}

Corvane_Retcode RowSet::readPlainValue(std::int32_t column, const Conversion::Translator& translator,
                                       const Parameter& target) {
    seek(column, target.positions);
    tracePosition(m_nextPiecePosition);
    HeapResultSetPart* const rows = getCurrentData();
    if (rows == nullptr) {
        return CORVANE_NOT_OK;
    }

    const std::int64_t row = getDefaultRow();
    long long indicator = target.indicator().value_or(0);
    Conversion::HostValue host{target.address, target.length, &indicator};
    ValueReader reader(translator, target.hostType, target.terminate, m_resultSet.m_conversion);
    const Corvane_Retcode result = reader.readPiece(*rows, row, m_nextPiecePosition, host, *this);
    target.setIndicator(indicator);

    if (result == CORVANE_DATA_TRUNC && m_connection->getEnvironment().isMultiConversionDiagnosticsEnabled()) {
        m_resultSet.diagnostics().warnings.setFieldError(m_resultSet, column, row, ErrorCode::ColumnTruncatedWarning,
                                                         column, row);
    }
    traceValue(translator, target, indicator, result);
    return result;
}

void RowSet::traceValue(const Conversion::Translator& translator, const Parameter& target, long long indicator,
                        Corvane_Retcode result) const {
    TRACE_LINE(this, SQL_INFO,
               "DATA" << zemtc::endl
                      << TraceParameterData::HEADER << zemtc::endl
                      << TraceParameterData{translator.getIndex(), target,
                                            target.describe(target.address, indicator, target.getBytesLength()), result,
                                            translator.dataIsEncrypted()});
}

}  // namespace Corvane
