#pragma once

#include <algorithm>
#include <cstdint>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

/// A 32-bit number for each row of a request: how many rows it has changed, or one of the constants.
class RowsAffectedPart : public TypedPart {
public:
    static constexpr std::int32_t SUCCESS_NO_INFO = -2;
    static constexpr std::int32_t EXECUTE_FAILED = -3;
    /// Reaches the application as it is.
    static constexpr std::int32_t PASSED_ON = -8;

    using TypedPart::TypedPart;

    /// The numbers that the part both counts and holds.
    std::uint32_t size() const noexcept {
        const auto counted = static_cast<std::uint32_t>(std::max(getArgumentCount(), 0));
        return std::min<std::uint32_t>(counted, getBufferLength() / sizeof(std::int32_t));
    }
    /// `index` is below `size`.
    std::int32_t operator[](std::size_t index) const noexcept {
        return loadLittleEndian<std::int32_t>(data() + index * sizeof(std::int32_t));
    }
    /// Whether any number says something else than "failed".
    bool hasExecutedRows() const noexcept {
        std::uint32_t index = 0;
        while (index < size() && (*this)[index] == EXECUTE_FAILED) {
            ++index;
        }
        return index < size();
    }
};

}  // namespace Communication::Protocol
