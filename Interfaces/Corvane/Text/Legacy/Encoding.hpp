// One constant descriptor for each encoding, with the operations that measure and write its text.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Text/CharEncoding.hpp"

namespace support::legacy {

/// One character in the bytes of an encoding.
struct t_sp77charConst {
    std::uint32_t byteCount;
    std::uint8_t bytes[4];
};

struct CharacterTable {
    t_sp77charConst byteOrderMark;  ///< Has no bytes in ASCII.
    t_sp77charConst terminator;
    t_sp77charConst lineFeed;
    t_sp77charConst carriageReturn;
    t_sp77charConst blank;
    t_sp77charConst endOfFile;
};

/// Whether `data` starts with the character.
bool sp77charIsEqual(const t_sp77charConst& character, const void* data, std::size_t length) noexcept;

/// Copies the character and returns its size; 0, with nothing written, when it doesn't fit.
std::size_t sp77charMove(void* destination, std::size_t length, const t_sp77charConst& character) noexcept;

struct EncodingClass {
    const char* name;
};

/// A descriptor is valid when it points here.
extern const EncodingClass sp77EncodingClass;

struct tsp77encoding {
    const EncodingClass* encodingClass;
    const char* name;
    std::uint32_t typeNumber;

    /// Writes as many characters of an ISO 8859-1 text as fit, and moves `position` and `room`. Returns true for a
    /// failure: in UTF-8 and CESU-8 when not all of them fit, in the other encodings when none does.
    bool (*copyAscii)(std::uint8_t*& position, std::size_t& room, const char* text, std::size_t length) noexcept;

    /// Scans as `UC::stringInfo` describes; returns whether the text is exhausted or corrupted.
    bool (*stringInfo)(const void* text, std::size_t length, bool lengthInBytes, UC::StringInfo& info) noexcept;

    /// Finds the length without a partial last character; returns whether there is one.
    bool (*stringComplete)(const void* text, std::size_t length, std::size_t& completeLength) noexcept;

    /// Writes as many of `count` characters as fit, and moves `position` and `room`.
    void (*fill)(std::uint8_t*& position, std::size_t& room, std::size_t count, char character) noexcept;

    std::uint32_t fixedCharacterSize;  ///< 0 when it varies.
    std::uint32_t terminatorSize;
    const CharacterTable* characters;
};

extern const tsp77encoding encodingAscii;
extern const tsp77encoding encodingUCS2;
extern const tsp77encoding encodingUCS2Swapped;
extern const tsp77encoding encodingUTF8;
extern const tsp77encoding encodingUCS4;
extern const tsp77encoding encodingUCS4Swapped;
extern const tsp77encoding encodingCESU8;

inline constexpr const tsp77encoding* sp77encodingAscii = &encodingAscii;
inline constexpr const tsp77encoding* sp77encodingUCS2 = &encodingUCS2;
inline constexpr const tsp77encoding* sp77encodingUCS2Swapped = &encodingUCS2Swapped;
inline constexpr const tsp77encoding* sp77encodingUCS2Native = &encodingUCS2Swapped;
inline constexpr const tsp77encoding* sp77encodingUTF8 = &encodingUTF8;
inline constexpr const tsp77encoding* sp77encodingUCS4 = &encodingUCS4;
inline constexpr const tsp77encoding* sp77encodingUCS4Swapped = &encodingUCS4Swapped;
inline constexpr const tsp77encoding* sp77encodingUCS4Native = &encodingUCS4Swapped;
inline constexpr const tsp77encoding* sp77encodingCESU8 = &encodingCESU8;

/// Null for a number that is no encoding.
const tsp77encoding* get_legacy_encoding(UC::char_encoding encoding) noexcept;

}  // namespace support::legacy
