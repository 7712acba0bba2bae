// The exceptions of the character layer.
#pragma once

#include "Interfaces/Corvane/Text/SupportErrorCodes.hpp"
#include "zemt/stdexcept.hpp"

namespace support::UC {

/// Malformed text in a strict string, or an encoding that an operation doesn't take.
class invalid_character_encoding : public zemtc::runtime_error {
public:
    invalid_character_encoding(const char* file, int line) noexcept
        : runtime_error(file, line, support__ERR_SUPPORT_INVALID_CHARACTER_ENCODING()) {}
    ZEMT_THROW_AS(invalid_character_encoding);
};

// The library doesn't raise these three: its converters return result codes.

class invalid_character : public zemtc::runtime_error {
public:
    using runtime_error::runtime_error;
    ZEMT_THROW_AS(invalid_character);
};

class incomplete_character : public zemtc::runtime_error {
public:
    using runtime_error::runtime_error;
    ZEMT_THROW_AS(incomplete_character);
};

class character_output_overflow : public zemtc::runtime_error {
public:
    using runtime_error::runtime_error;
    ZEMT_THROW_AS(character_output_overflow);
};

}  // namespace support::UC
