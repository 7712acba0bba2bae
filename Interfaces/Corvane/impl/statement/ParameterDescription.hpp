#pragma once

#include <cstdint>
#include <span>

#include "Interfaces/Corvane/impl/statement/TranslatorCollection.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/shared_ptr.hpp"

namespace Communication::Protocol {
class ParameterMetaData;
}

namespace Corvane {

/// The parameters of a prepared statement. Made once from a PARAMETERMETADATA part and never changed.
///
/// There are two numberings, both from 1. The *metadata index* counts the parameters as the SQL text has them. The
/// *parameter index* counts what the application binds, which of a table is each column:
///
///     CALL p(INTEGER, TABLE(a, b, c), VARCHAR)     metadata index   1  2  2  2  3
///                                                  parameter index  1  2  3  4  5
class ParameterDescription : public TranslatorCollection {
public:
    using Ptr = zemtc::shared_ptr<const ParameterDescription>;
    using TypeCode = Communication::Protocol::DataTypeCodeEnum;

    /// A parameter of the SQL text.
    struct Entry {
        std::uint32_t firstIndex;   ///< Its parameter index, or that of its first column.
        std::uint32_t columnCount;  ///< 0 for what is no table.
    };

    /// How a parameter's values travel.
    enum class Kind : std::uint8_t { Plain, LOB, Stream, Itab };

    /// A null view describes no parameters. Returns an empty pointer, with the error on `item`, for a part that makes
    /// no sense, for a type that is not supported, and for an encrypted parameter whose key can't be had.
    static Ptr create(const Communication::Protocol::Part& part, ConnectionItem& item);

    /// For `create`.
    ParameterDescription(const Communication::Protocol::Part& part, ConnectionItem& item);

    /// The parameter indexes of the IN and INOUT parameters, without the columns of tables.
    std::span<const std::uint32_t> inputs() const noexcept { return {m_inputs.data(), m_inputs.size()}; }
    /// Those of the INOUT and OUT parameters that have a value in the row of output, which streams don't.
    std::span<const std::uint32_t> outputs() const noexcept { return {m_outputs.data(), m_outputs.size()}; }
    /// The types by which that row is measured: an encrypted value is a VARBINARY.
    std::span<const TypeCode> outputTypeCodes() const noexcept { return {m_outputTypes.data(), m_outputTypes.size()}; }

    /// Whether any parameter is INOUT or OUT.
    bool hasOutput() const noexcept { return m_hasOutput; }
    bool hasTable() const noexcept { return m_hasTable; }
    /// Whether all parameters are IN, and have their values in the row.
    bool hasOnlyPlainInputs() const noexcept {
        return !m_hasOutput && !m_hasTable && !has(Kind::LOB) && !has(Kind::Stream) && !has(Kind::Itab);
    }
    bool has(Kind kind) const noexcept { return (m_kinds & (1U << static_cast<unsigned>(kind))) != 0; }

    // `index` must be that of a parameter.
    Kind kindOf(std::uint32_t index) const noexcept { return m_parameters[index - 1].kind; }
    bool isInput(std::uint32_t index) const noexcept { return m_parameters[index - 1].isInput; }
    bool isOutput(std::uint32_t index) const noexcept { return m_parameters[index - 1].isOutput; }

    /// Returns 0 when there is no such parameter.
    std::uint32_t metadataIndexOf(std::uint32_t index) const noexcept {
        return index - 1 < m_parameters.size() ? m_parameters[index - 1].metadataIndex : 0;
    }
    /// Returns null when there is no such entry.
    const Entry* findEntry(std::uint32_t metadataIndex) const noexcept {
        return metadataIndex - 1 < m_entries.size() ? &m_entries[metadataIndex - 1] : nullptr;
    }
    std::uint32_t entryCount() const noexcept { return static_cast<std::uint32_t>(m_entries.size()); }

private:
    struct Bindable {
        std::uint32_t metadataIndex;
        Kind kind;
        bool isInput;
        bool isOutput;
    };

    bool read(const Communication::Protocol::Part& part, ConnectionItem& item);
    bool add(const Communication::Protocol::ParameterMetaData& metadata, ConnectionItem& item);

    zemtc::vector<Entry> m_entries;
    zemtc::vector<Bindable> m_parameters;  ///< One for each translator.
    zemtc::vector<std::uint32_t> m_inputs;
    zemtc::vector<std::uint32_t> m_outputs;
    zemtc::vector<TypeCode> m_outputTypes;  ///< One for each of `m_outputs`.
    std::uint8_t m_kinds = 0;               ///< A bit for each `Kind` that occurs.
    bool m_hasOutput = false;
    bool m_hasTable = false;
};

}  // namespace Corvane
