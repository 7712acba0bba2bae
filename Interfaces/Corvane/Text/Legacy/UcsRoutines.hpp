// Scanning, filling, converting and upper-casing UCS-2 and UCS-4 text. Every text may lie at any alignment.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "Interfaces/Corvane/Text/Legacy/Conversion.hpp"

namespace support::legacy {

/// The operations of the descriptors (see `tsp77encoding`).
bool sp81UCS2StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept;
bool sp81UCS4StringInfo(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept;
void sp81UCS2FillString(std::uint8_t*& position, std::size_t& room, std::size_t count, char character,
                        std::endian order) noexcept;
void sp81UCS4FillString(std::uint8_t*& position, std::size_t& room, std::size_t count, char character,
                        std::endian order) noexcept;

/// Each byte to one unit, through the code page if there is one. Return the units written, as many as fit.
std::size_t sp81AnyASCIItoUCS2(Target target, Source source, std::endian order,
                               const tsp81_CodePage* codePage) noexcept;
std::size_t sp81AnyASCIItoUCS4(Target target, Source source, std::endian order,
                               const tsp81_CodePage* codePage) noexcept;
inline std::size_t sp81ASCIItoUCS2(Target target, Source source, std::endian order) noexcept {
    return sp81AnyASCIItoUCS2(target, source, order, nullptr);
}
inline std::size_t sp81ASCIItoUCS4(Target target, Source source, std::endian order) noexcept {
    return sp81AnyASCIItoUCS4(target, source, order, nullptr);
}

/// Units above 0xFF become '?', and so do two surrogates in a row.
Conversion sp81UCS2toASCII(Target target, Source source, std::endian order) noexcept;
/// With a code page, a unit that isn't in it is not convertible.
Conversion sp81AnyUCS2toASCII(Target target, Source source, std::endian order, const tsp81_CodePage* codePage) noexcept;

/// Finds the first byte that stands for `unit`.
bool sp81IsUCS2MappedIntoCodePage(std::uint16_t unit, const tsp81_CodePage& codePage, std::uint8_t& byte) noexcept;

/// Unit by unit in one byte order. Values above 0xFFFF and from 0xD800 to 0xD8FF are not convertible.
Conversion sp81UCS2toUCS4(Target target, Source source, std::endian order) noexcept;
Conversion sp81UCS4toUCS2(Target target, Source source, std::endian order) noexcept;

/// From one byte order to the other.
Conversion sp81UCS2Swap(Target target, Source source) noexcept;

// The string functions of C for zero-terminated UCS-2 in the machine's byte order. Counts are units.

inline constexpr std::uint16_t sp81UCS2EmptyString[1] = {0};

/// 0 for a null pointer.
std::size_t sp81UCS2strlen(const void* text) noexcept;
void* sp81UCS2strcpy(void* destination, const void* source) noexcept;
void* sp81UCS2strncpy(void* destination, const void* source, std::size_t count) noexcept;
void* sp81UCS2strcat(void* destination, const void* source) noexcept;
/// The difference of the first units that differ.
int sp81UCS2strcmp(const void* left, const void* right) noexcept;
const void* sp81UCS2strchr(const void* text, std::uint16_t unit) noexcept;

// Upper-casing in place, in the machine's byte order or ("Swapped") in the other one. Lengths are bytes.

void sp81UCS2StringToupper(void* text, std::size_t length) noexcept;
void sp81UCS2SwappedStringToupper(void* text, std::size_t length) noexcept;

/// Leave alone what is between single or between double quotes.
void sp81AnyUCS2QuotedStringToupper(void* text, std::size_t length, std::endian order) noexcept;
void sp81UCS2QuotesContainingStringToupper(void* text, std::size_t length) noexcept;
void sp81UCS2QuotesContainingSwappedStringToupper(void* text, std::size_t length) noexcept;

}  // namespace support::legacy
