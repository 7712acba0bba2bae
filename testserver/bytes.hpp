// Byte strings and the little-endian numbers in them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace testserver {

using Bytes = std::string;
using ByteView = std::string_view;

/// The number at `offset`. Throws `std::out_of_range` when it isn't all there.
template <class Number>
Number load(ByteView bytes, std::size_t offset) {
    std::uint64_t value = 0;
    for (std::size_t index = sizeof(Number); index-- > 0;) {
        value = value << 8 | static_cast<unsigned char>(bytes.at(offset + index));
    }
    return static_cast<Number>(value);
}

/// Overwrites the number at `offset`, whose width the caller names: `store<std::int16_t>(...)`.
template <class Number>
void store(Bytes& bytes, std::size_t offset, std::type_identity_t<Number> value) {
    for (std::size_t index = 0; index < sizeof(Number); ++index) {
        bytes.at(offset + index) = static_cast<char>(static_cast<std::uint64_t>(value) >> 8 * index);
    }
}

template <class Number>
void append(Bytes& bytes, std::type_identity_t<Number> value) {
    char digits[sizeof(Number)];
    for (std::size_t index = 0; index < sizeof(Number); ++index) {
        digits[index] = static_cast<char>(static_cast<std::uint64_t>(value) >> 8 * index);
    }
    bytes.append(digits, sizeof digits);
}

/// Appends `value` after its length: one byte up to 245, else 246 and 16 bits, or 247 and 32 bits.
void appendWithLength(Bytes& bytes, ByteView value);

/// Stands in place of such a length for NULL.
inline constexpr std::uint8_t kNullLength = 255;

/// The one number of the protocol that stands the other way round is the iteration count.
Bytes bigEndian(std::uint32_t number);

/// Of up to eight bytes. Proxies and WebSockets write their numbers so.
std::uint64_t fromBigEndian(ByteView bytes);

std::string toBase64(ByteView bytes);
std::string toHex(ByteView bytes);
Bytes fromHex(std::string_view digits);

Bytes randomBytes(std::size_t size);

}  // namespace testserver
