// Small text helpers for properties, options and connection strings. None of them follows the process's locale.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace orvik_talvo_client_2_28_20 {

/// Whether the texts are equal, byte for byte or without regard to ASCII case.
bool compareString(std::string_view a, std::string_view b, bool caseSensitive);

bool startWith(std::string_view text, std::string_view prefix, bool caseSensitive);

/// Whether a part of the text would be lost on the way to the C API, whose texts end at their first NUL.
bool goesOnAfterNul(std::string_view text);

/// Moves what is before the first `delimiter`, or all of `text`, into `line`. False when `text` is empty.
bool getLine(std::string& text, std::string& line, char delimiter);

/// The text without blanks (code 32 only) at either end.
std::string trimString(std::string_view text);

/// ASCII letters only.
void toUpper(std::string& text);

/// "password" or "pwd" in any case.
bool isPasswordKey(std::string_view key);

/// Reads "true", "on", "1" and "false", "off", "0" in any case. For any other text: false, and `result` is unchanged.
bool convertToBool(std::string_view text, bool& result);

/// The low 32 bits of the decimal number at the start of the text, as `strtol` reads it; 0 without digits.
std::int32_t readDecimalPrefix(const char* text);

/// The floating-point number at the start of a text, as `strtod` reads it in the "C" locale.
struct NumberPrefix {
    double value = 0;
    std::size_t length = 0;  ///< The characters that were read; 0 when there is no number.
    bool outOfRange = false;
};
NumberPrefix readNumberPrefix(const char* text);

}  // namespace orvik_talvo_client_2_28_20
