// A bound value in the form in which the server sees its partitioning column.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Parameter.hpp"
#include "protocol/PartitionInformationPart.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

namespace Conversion {
struct HostText;
}

/// What routing keeps of a parameter's description, by value: the tree may outlive that.
struct PartitionColumn {
    std::int32_t precision = 0;
    std::int32_t scale = 0;
    /// Not for an encrypted value, which its route would give away, nor for a binding that holds no row's input.
    bool mayBeRead = true;
};

/// A parameter that decides the partition.
struct PartitionParam {
    Communication::Protocol::PartitionParameterInfo info;
    PartitionColumn column;
};

/// One row of a statement's bindings, which no translator has checked yet.
struct BoundRow {
    /// Returns null for a parameter (from 1) after the last that is bound.
    const Parameter* find(std::int32_t index) const noexcept {
        const std::size_t position = static_cast<std::size_t>(index) - 1;
        return position < bindings.size() ? &bindings[position] : nullptr;
    }

    std::span<const Parameter> bindings;
    long long row = 0;      ///< From 0.
    long long rowSize = 0;  ///< The binding type.
};

/// Renders the values of partitioning parameters. A value that can't be rendered, for whatever reason, is "not
/// computable": the result is then nothing, and nothing is reported or thrown.
///
///     |                   | `computeHash`   | `normalize`                    |
///     | negative number   | with "-"        | the empty text                 |
///     | date              | 2024-01-31      | 20240131                       |
///     | fractional DOUBLE | not computable  | cut, or printed with the scale |
class PartitionValue {
public:
    /// `chopBlanks` says that texts are sent without their trailing blanks.
    PartitionValue(zemtc::allocator& allocator, bool chopBlanks) noexcept
        : m_chopBlanks(chopBlanks), m_heap(allocator) {}

    /// NULL has the hash of the empty text.
    std::optional<std::uint32_t> computeHash(const PartitionParam& param, const BoundRow& row) noexcept;
    /// Returns the text to compare with the bounds of ranges, which is good until the next call. NULL is empty.
    std::optional<std::string_view> normalize(const PartitionParam& param, const BoundRow& row) noexcept;

private:
    enum class Mode : bool { Hash, Normalize };
    using Text = std::optional<std::string_view>;
    using BoundValue = Conversion::BoundValue;

    Text render(const PartitionParam& param, const BoundRow& row, Mode mode) noexcept;
    Text renderInteger(const BoundValue& value, const PartitionColumn& column, Mode mode) noexcept;
    Text renderDouble(double value, const PartitionParam& param, Mode mode) noexcept;
    Text renderNumberText(const BoundValue& value, std::int32_t scale, Mode mode);
    Text renderPacked(const BoundValue& value, const PartitionParam& param, Mode mode) noexcept;
    Text renderDate(const BoundValue& value, const PartitionParam& param, Mode mode);
    Text renderText(const BoundValue& value, bool chopBlanks);

    Text trimmedAscii(const BoundValue& value);
    char* reserve(std::size_t size);

    bool m_chopBlanks;
    zemtc::vector<char> m_heap;  ///< For longer texts. It is kept from row to row.
    char m_local[320] = {};      ///< Holds any number: a packed one has up to 255 digits.
};

}  // namespace Corvane
