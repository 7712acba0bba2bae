// The simple upper-case and lower-case mappings of Unicode 3.0. Younger characters map to themselves.
#pragma once

#include <array>
#include <cstdint>

namespace support::legacy {

/// By the high byte of a unit: a page of 256 mapped units by the low byte, or null where nothing changes.
using CaseMap = std::array<const std::uint16_t*, 256>;

extern const CaseMap sp81UCS2UpperCaseMap;
extern const CaseMap sp81UCS2LowerCaseMap;

inline std::uint16_t mapCase(const CaseMap& map, std::uint16_t unit) noexcept {
    const std::uint16_t* const page = map[unit >> 8];
    return page != nullptr ? page[unit & 0xFF] : unit;
}

}  // namespace support::legacy
