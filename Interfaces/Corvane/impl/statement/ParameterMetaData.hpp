#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"
#include "include/Corvane.h"

namespace Corvane {

class Connection;

/// What the application may ask about the parameters of a prepared statement. Indexes are those of
/// `ParameterDescription`. One that names no parameter is no error: it gives 0 or false, unless said otherwise.
class ParameterMetaData {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;

    ParameterMetaData(const ParameterMetaData&) = delete;
    ParameterMetaData& operator=(const ParameterMetaData&) = delete;

    Connection& getConnection() const noexcept { return m_owner; }
    /// Returns the hash of the statement's text, which may be empty.
    virtual const char* getStatementHashDirect() const noexcept = 0;
    /// Never empty once the statement is prepared.
    const ParameterDescription::Ptr& parameters() const noexcept { return m_parameters; }

    std::int32_t getParameterCount() const noexcept { return static_cast<std::int32_t>(m_parameters->size()); }
    /// Returns 102 when there is no such parameter.
    Corvane_SQLType getParameterType(std::int32_t index) const noexcept;
    Corvane_ParameterMode getParameterMode(std::int32_t index) const noexcept;
    /// Returns "unknown" when there is no such parameter.
    Corvane_NullBehavior isNullable(std::int32_t index) const noexcept;
    std::int32_t getParameterLength(std::int32_t index) const noexcept;
    std::int32_t getPhysicalLength(std::int32_t index) const noexcept { return getParameterLength(index); }
    std::int32_t getPrecision(std::int32_t index) const noexcept;
    /// Without `decfloatReportingScale` and the setting of that name, "no fixed scale" reads as 0.
    std::int32_t getScale(std::int32_t index, bool decfloatReportingScale) const noexcept;
    bool isIdentity(std::int32_t index) const noexcept;
    /// Returns CORVANE_NOT_OK, and writes nothing, when there is no such parameter.
    Corvane_Retcode getParameterName(std::int32_t index, char* buffer, Encoding encoding, long long size,
                                     long long* length) const;

    // Tables, as in `Corvane_ParameterMetaData`.
    bool hasTableParameter() const noexcept { return m_parameters->hasTable(); }
    bool isTableColumn(std::uint32_t index) const noexcept;
    bool getTableColumnIndex(std::uint32_t index, std::uint32_t& table, std::uint32_t& column) const noexcept;
    std::uint32_t getTableColumnMetadataIndex(std::uint32_t table, std::uint32_t column) const noexcept;
    std::uint32_t getNonTableMetadataIndex(std::uint32_t metadataIndex) const noexcept;
    std::uint32_t getNonTableParameterIndex(std::uint32_t index) const noexcept;
    std::uint32_t getTableColumnCount(std::uint32_t metadataIndex) const noexcept;

protected:
    explicit ParameterMetaData(Connection& connection) noexcept;
    ~ParameterMetaData() = default;

    ParameterDescription::Ptr m_parameters;

private:
    const Conversion::Translator* find(std::int32_t index) const noexcept {
        return m_parameters->find(static_cast<std::uint64_t>(index));
    }

    Connection& m_owner;
    // The connection's settings when the statement was prepared.
    bool m_reportsDecfloatScale;
    bool m_reportsCompatibleTypes;
};

}  // namespace Corvane
