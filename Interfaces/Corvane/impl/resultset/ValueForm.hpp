// How many bytes a value takes in a row of a reply. Numbers are little-endian.
//
//     form       first bytes                                    size
//     Fixed      any                                            width
//     Nullable   00                                             1 (NULL)
//                any other                                      1 + width
//     Prefixed   a length L up to F5                            1 + L
//                F6, and a length M in 2 bytes                  3 + M
//                F7, and a length M in 4 bytes                  5 + M
//                F8 to FF                                       1 (FF is NULL)
//     LOB        bit 0 of byte 1 is set                         2 (NULL)
//                bit 1 is set; bytes 28 to 31 hold a length M   32 + M
//                neither                                        32
#pragma once

#include <array>
#include <cstdint>

#include "protocol/Part.hpp"

namespace Corvane {

struct ValueForm {
    enum class Kind : std::uint8_t { Unknown, Fixed, Nullable, Prefixed, LOB };

    static constexpr std::uint32_t LOB_DESCRIPTOR_SIZE = 32;

    /// Returns the size of the value at `value`, of which `available` bytes (at least 1) may be read, or 0 for an
    /// unknown form. A size above `available` says that the value, or already its header, is cut off.
    std::uint64_t measure(const unsigned char* value, std::uint64_t available) const noexcept {
        if (kind == Kind::Fixed) {
            return width;
        }
        if (kind == Kind::Nullable) {
            return *value == 0 ? 1U : 1U + width;
        }
        if (kind == Kind::Prefixed && *value <= Communication::Protocol::LengthIndicator::MAX_SHORT) {
            return 1U + *value;
        }
        return measureByHeader(value, available);
    }

    Kind kind = Kind::Unknown;
    std::uint8_t width = 0;  ///< Of the forms Fixed and Nullable.

private:
    std::uint64_t measureByHeader(const unsigned char* value, std::uint64_t available) const noexcept;
};

/// Indexed by the data type code.
using ValueForms = std::array<ValueForm, 256>;

/// Returns the forms of all types under a data format version.
const ValueForms& valueFormsOf(std::int32_t dataFormatVersion) noexcept;

}  // namespace Corvane
