// Small helpers of the key store: ids and their texts, its hashes, and its password policy.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "Crypto/Shared/Common/Buffer.hpp"

namespace Corvane::StUtils {

using UUIDBytes = std::array<std::uint8_t, 16>;
/// 8-4-4-4-12 hexadecimal digits, and a terminator.
using UUIDText = std::array<char, 37>;
using Digest = std::array<std::uint8_t, 32>;

enum class LetterCase : bool { Lower, Upper };

/// Returns a new id: the process's word and then a counter, both with the highest byte first. It can be guessed.
UUIDBytes GenerateUUID();
UUIDText UUIDToString(const UUIDBytes& uuid, LetterCase letters = LetterCase::Lower) noexcept;
/// Takes digits of either case. Returns false, and leaves `uuid` alone, for any other text than that of an id.
bool StringToUUID(UUIDBytes& uuid, std::string_view text) noexcept;

/// Writes two digits for each byte, and a terminator. Returns false when there is no room for them.
bool BinaryToHex(std::span<char> text, std::span<const std::uint8_t> data,
                 LetterCase letters = LetterCase::Lower) noexcept;
/// Returns false unless the text is one or more pairs of digits for which there is room.
bool HexToBinary(std::span<std::uint8_t> data, std::string_view text) noexcept;

Digest HmacSha256(const Crypto::Buffer& key, std::span<const std::uint8_t> data);
/// Replaces the content of `key` by `length` bytes.
void Pbkdf2HmacSha256(Crypto::Buffer& key, std::size_t length, const char* password, std::span<const std::uint8_t> salt,
                      std::size_t iterations);

/// Returns whether it has at least 8 bytes, and among them one of each of A to Z, a to z and 0 to 9.
bool CheckPasswordAgainstPolicy(std::string_view password) noexcept;

}  // namespace Corvane::StUtils
