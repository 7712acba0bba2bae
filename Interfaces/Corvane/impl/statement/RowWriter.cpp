#include "Interfaces/Corvane/impl/statement/RowWriter.hpp"

#include <utility>

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/resultset/TraceParameter.hpp"
#include "Interfaces/Corvane/impl/statement/PreparedStatement.hpp"
#include "Interfaces/Corvane/impl/statement/StatementRequest.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {

RowWriter::RowWriter(PreparedStatement& statement) noexcept
    : m_statement(statement), m_columns(statement.getAllocator()) {}

void RowWriter::planInputs(const ParameterDescription::Ptr& description, const char* dataAtExecuteFeature) {
    begin(description, m_statement.getBindingType());
    m_table = 0;
    m_dataAtExecuteFeature = dataAtExecuteFeature;
    for (const std::uint32_t index : description->inputs()) {
        addColumn(index);
    }
}

void RowWriter::planTable(const ParameterDescription::Ptr& description, std::uint32_t metadataIndex,
                          std::uint64_t rowSize) {
    begin(description, rowSize);
    m_table = metadataIndex;
    m_dataAtExecuteFeature = "";
    const ParameterDescription::Entry& table = *description->findEntry(metadataIndex);
    for (std::uint32_t column = 0; column < table.columnCount; ++column) {
        addColumn(table.firstIndex + column);
    }
}

void RowWriter::begin(const ParameterDescription::Ptr& description, std::uint64_t rowSize) {
    if (m_description != description) {  // as a rule it is the same, and its reference count costs time
        m_description = description;
    }
    m_columns.clear();
    m_hasLOBs = description->has(ParameterDescription::Kind::LOB);
    m_rowSize = static_cast<long long>(rowSize);
    zemtc::ostream* const stream = traceStream(m_statement, Channel::SQL_DEBUG);
    m_tracesValues = m_isFirstTraced = stream != nullptr;
    if (m_tracesValues) {
        *stream << "INPUT PARAMETERS: " << zemtc::endl
                << "APPLICATION" << zemtc::endl
                << TraceParameterData::HEADER << zemtc::endl;
    }
}

void RowWriter::addColumn(std::uint32_t index) {
    const Parameter* const binding = m_statement.findBinding(index);
    m_columns.push_back({&m_description->translator(index - 1), binding, binding->inputScale(), index});
}

inline Corvane_Retcode RowWriter::writeValue(ParametersPart& part, const Column& column, long long row) {
    if (column.binding->isDataAtExecute(row, m_rowSize)) [[unlikely]] {
        return refuseDataAtExecute(column, row);
    }
    if (column.translator->isLOB()) [[unlikely]] {
        return m_statement.lobs().addValue(part, *column.translator, *column.binding, row, m_rowSize,
                                           column.binding->defersData && m_statement.isArrayExecution());
    }
    return column.translator->translateInput(part, *column.binding, m_statement, row, m_rowSize, column.scale);
}

Corvane_Retcode RowWriter::write(ParametersPart& part, long long row, StatementRequest* growing,
                                 std::uint32_t reserve) {
    Corvane_Retcode result = CORVANE_OK;
    for (const Column& column : m_columns) {
        if (result = writeValue(part, column, row); result != CORVANE_OK) [[unlikely]] {
            if (result = recover(result, part, column, row, growing); result != CORVANE_OK) {
                break;
            }
        }
    }
    if (reserve != 0 && result == CORVANE_OK && part.freeBytesBehindRow() < reserve) {
        result = growing == nullptr ? CORVANE_BUFFER_FULL : growing->grow(part, reserve) ? CORVANE_OK : CORVANE_NOT_OK;
    }
    if (m_tracesValues && result == CORVANE_OK) [[unlikely]] {
        traceRow(row);
    }
    if (result == CORVANE_OK) [[likely]] {
        part.commitRow();
    } else {
        part.discardRow();
        if (m_hasLOBs) {
            m_statement.lobs().discardRow(row);
        }
    }
    return result;
}

Corvane_Retcode RowWriter::writeColumn(ParametersPart& part, std::size_t position, StatementRequest& growing) {
    const Column& column = m_columns[position];
    const Corvane_Retcode result = recover(writeValue(part, column, 0), part, column, 0, &growing);
    if (result == CORVANE_OK) {
        TRACE_LINE(m_statement, SQL_DEBUG,
                   TraceParameterData{column.index, *column.binding, column.binding->value(0, m_rowSize), CORVANE_OK,
                                      column.translator->dataIsEncrypted()});
    }
    return result;
}

// Returns CORVANE_OK when the value is in the part after all.
Corvane_Retcode RowWriter::recover(Corvane_Retcode result, ParametersPart& part, const Column& column, long long row,
                                   StatementRequest* growing) {
    while (result == CORVANE_BUFFER_FULL && growing != nullptr) {
        result = growing->grow(part) ? writeValue(part, column, row) : CORVANE_NOT_OK;
    }
    switch (result) {
    case CORVANE_OK:
    case CORVANE_DATA_TRUNC:
    case CORVANE_SUCCESS_WITH_INFO: return CORVANE_OK;
    case CORVANE_BUFFER_FULL: return result;
    default: break;
    }
    if (!m_statement.error()) {
        m_statement.error().setRuntimeError(m_statement, ErrorCode::RequestBuildFailed, "unable to add a parameter");
    }
    return result == CORVANE_OVERFLOW ? result : CORVANE_NOT_OK;
}

Corvane_Retcode RowWriter::refuseDataAtExecute(const Column& column, long long row) {
    Error& error = m_statement.error();
    if (m_table == 0) {
        error.setRuntimeError(m_statement, ErrorCode::NotImplemented, m_dataAtExecuteFeature,
                              "Interfaces/Corvane/impl/PreparedStatement", __LINE__);
    } else {
        error.setRuntimeError(m_statement, ErrorCode::TableParameterRestrictionInRow, "data at execute", m_table,
                              column.index, column.index - m_columns.front().index + 1, row + 1);
    }
    return CORVANE_NOT_OK;
}

// Only values that have converted are shown: their lengths and indicators are known to be sound.
void RowWriter::traceRow(long long row) {
    zemtc::ostream* const stream = traceStream(m_statement, Channel::SQL_DEBUG);
    if (stream == nullptr) {
        return;
    }
    if (std::exchange(m_isFirstTraced, false) || row == 0 || (row + 1) % 10 == 0 ||
        row + 1 == m_statement.getRowArraySize()) {
        *stream << "ROWNO: " << row + 1 << zemtc::endl;
    }
    for (const Column& column : m_columns) {
        *stream << TraceParameterData{column.index, *column.binding, column.binding->value(row, m_rowSize), CORVANE_OK,
                                      column.translator->dataIsEncrypted()}
                << zemtc::endl;
    }
}

}  // namespace Corvane
