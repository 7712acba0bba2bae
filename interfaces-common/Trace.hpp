// The layout of the 64-bit trace flag word: a 4-bit level for each category, and single-bit switches.
#pragma once

#include <cstdint>

#include "include/Corvane.h"

namespace InterfacesCommon::Trace {

/// A trace category. Its value is the bit position of its level in the flag word.
enum class Type : std::uint32_t {
    Debug = 4,  ///< Method calls and debug lines.
    Packet = 8,
    SQL = 12,
    Timing = 16,
    API = 20,
    Distribution = 24,
    CSE = 28,  ///< Client-side encryption.
};

/// A switch in the flag word. Its value is the number of its bit.
enum class Flag : std::uint32_t {
    Timestamps = 63,  ///< The writer stamps every line, so the printers leave their own time stamps out.
};

inline constexpr std::uint64_t LEVEL_MASK = 0xF;

/// The level that `word` holds for a category; 0 is off.
constexpr Corvane_TraceLevel levelOf(std::uint64_t word, Type type) noexcept {
    return static_cast<Corvane_TraceLevel>((word >> static_cast<std::uint32_t>(type)) & LEVEL_MASK);
}

constexpr bool isSet(std::uint64_t word, Flag flag) noexcept {
    return ((word >> static_cast<std::uint32_t>(flag)) & 1U) != 0;
}

}  // namespace InterfacesCommon::Trace
