#include "Interfaces/Corvane/impl/statement/ParameterMetaData.hpp"

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSetMetaData.hpp"

namespace Corvane {
namespace {

using Conversion::Translator;
using Entry = ParameterDescription::Entry;

}  // namespace

ParameterMetaData::ParameterMetaData(Connection& connection) noexcept
    : m_owner(connection),
      m_reportsDecfloatScale(connection.settings().reportDecfloatScale),
      m_reportsCompatibleTypes(connection.settings().compatibleMetadata) {}

Corvane_SQLType ParameterMetaData::getParameterType(std::int32_t index) const noexcept {
    const Translator* const parameter = find(index);
    if (parameter == nullptr) {
        return UNKNOWN_SQL_TYPE;
    }
    return m_reportsCompatibleTypes ? compatibleTypeOf(parameter->getSQLType()) : parameter->getSQLType();
}

Corvane_ParameterMode ParameterMetaData::getParameterMode(std::int32_t index) const noexcept {
    const Translator* const parameter = find(index);
    return parameter != nullptr ? static_cast<Corvane_ParameterMode>(parameter->getMode())
                                : CORVANE_PARAMETER_MODE_UNKNOWN;
}

Corvane_NullBehavior ParameterMetaData::isNullable(std::int32_t index) const noexcept {
    const Translator* const parameter = find(index);
    if (parameter == nullptr) {
        return CORVANE_NULLABLE_UNKNOWN;
    }
    return parameter->isNullable() ? CORVANE_NULLABLE : CORVANE_NO_NULLS;
}

std::int32_t ParameterMetaData::getParameterLength(std::int32_t index) const noexcept {
    const Translator* const parameter = find(index);
    return parameter != nullptr ? parameter->getPrecision() : 0;
}

std::int32_t ParameterMetaData::getPrecision(std::int32_t index) const noexcept {
    const Translator* const parameter = find(index);
    const bool isVector = parameter != nullptr && (parameter->getTypeCode() == Translator::TypeCode::REAL_VECTOR ||
                                                   parameter->getTypeCode() == Translator::TypeCode::HALF_VECTOR);
    return isVector ? static_cast<std::uint16_t>(parameter->getLength()) : getParameterLength(index);
}

std::int32_t ParameterMetaData::getScale(std::int32_t index, bool decfloatReportingScale) const noexcept {
    const Translator* const parameter = find(index);
    const std::int32_t scale = parameter != nullptr ? parameter->getScale() : 0;
    return scale != Conversion::NO_SCALE || decfloatReportingScale || m_reportsDecfloatScale ? scale : 0;
}

bool ParameterMetaData::isIdentity(std::int32_t index) const noexcept {
    const Translator* const parameter = find(index);
    return parameter != nullptr && parameter->isIdentity();
}

Corvane_Retcode ParameterMetaData::getParameterName(std::int32_t index, char* buffer, Encoding encoding, long long size,
                                                    long long* length) const {
    const Translator* const parameter = find(index);
    return parameter != nullptr ? parameter->getColumnName(buffer, encoding, size, length) : CORVANE_NOT_OK;
}

// ---- Tables

bool ParameterMetaData::isTableColumn(std::uint32_t index) const noexcept {
    return getTableColumnCount(m_parameters->metadataIndexOf(index)) != 0;
}

bool ParameterMetaData::getTableColumnIndex(std::uint32_t index, std::uint32_t& table,
                                            std::uint32_t& column) const noexcept {
    if (!isTableColumn(index)) {
        return false;
    }
    table = m_parameters->metadataIndexOf(index);
    column = index - m_parameters->findEntry(table)->firstIndex + 1;
    return true;
}

std::uint32_t ParameterMetaData::getTableColumnMetadataIndex(std::uint32_t table, std::uint32_t column) const noexcept {
    const Entry* const entry = m_parameters->findEntry(table);
    return entry != nullptr && column - 1 < entry->columnCount ? entry->firstIndex + column - 1 : 0;
}

std::uint32_t ParameterMetaData::getNonTableMetadataIndex(std::uint32_t metadataIndex) const noexcept {
    const Entry* const entry = m_parameters->findEntry(metadataIndex);
    return entry != nullptr && entry->columnCount == 0 ? entry->firstIndex : 0;
}

std::uint32_t ParameterMetaData::getNonTableParameterIndex(std::uint32_t index) const noexcept {
    return isTableColumn(index) ? 0 : m_parameters->metadataIndexOf(index);
}

std::uint32_t ParameterMetaData::getTableColumnCount(std::uint32_t metadataIndex) const noexcept {
    const Entry* const entry = m_parameters->findEntry(metadataIndex);
    return entry != nullptr ? entry->columnCount : 0;
}

}  // namespace Corvane
