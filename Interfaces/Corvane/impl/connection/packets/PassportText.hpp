// The end-to-end trace passport as bytes and as hexadecimal text. Its numbers are big-endian.
//
//     byte  0    eye catcher "*TH*" (4)        202  outbound GUID (16)
//           4    version, at least 3 (1)       218  round-trip counter (4)
//           5    length, at least 230 (2)      end  the eye catcher again (4)
//           117  sender, padded with blanks (32)
#pragma once

#include <cstddef>
#include <cstdint>

namespace Corvane::Passport {

// Where the fields lie in the hexadecimal text.
inline constexpr std::size_t SENDER_AT = 2 * 117;
inline constexpr std::size_t GUID_AT = 2 * 202;
inline constexpr std::size_t COUNTER_AT = 2 * 218;

inline constexpr std::size_t SENDER_BYTES = 32;
inline constexpr std::size_t GUID_DIGITS = 32;
inline constexpr std::size_t COUNTER_DIGITS = 8;

/// Returns whether `text`, which may be null, begins like a passport in hexadecimal form.
bool isHexEyeCatcher(const char* text) noexcept;

/// Returns null for a valid passport of either form, else what is wrong with it. Hexadecimal text is read no further
/// than its terminator; bytes must be as many as their length field says.
const char* sanityCheck(const char* text, bool& isHex, std::uint8_t& version, std::uint16_t& length) noexcept;

/// Writes the lowest `digits` hexadecimal digits of `value` in upper case.
void writeHex(char* target, std::uint64_t value, std::size_t digits) noexcept;

}  // namespace Corvane::Passport
