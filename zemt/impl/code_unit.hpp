// The code units of the text encodings: width and byte order as a type, loads and stores at any alignment.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace zemtc::UC::impl {

template <class Word, std::endian Order>
struct CodeUnit {
    using word = Word;
    static constexpr std::size_t size = sizeof(Word);
    static constexpr std::endian order = Order;

    static std::uint32_t load(const std::uint8_t* unit) noexcept {
        Word value = 0;
        std::memcpy(&value, unit, size);
        return reorder(value);
    }

    /// Stores as many low bits of `value` as the unit has.
    static void store(std::uint8_t* unit, std::uint32_t value) noexcept {
        const Word stored = reorder(static_cast<Word>(value));
        std::memcpy(unit, &stored, size);
    }

    /// From the unit's byte order to the machine's, or back.
    static constexpr Word reorder(Word value) noexcept {
        if constexpr (size == 1 || Order == std::endian::native) {
            return value;
        } else if constexpr (size == 2) {
            return static_cast<Word>(value << 8 | value >> 8);
        } else {
            return std::rotr(value & 0x00FF00FFU, 8) | std::rotl(value & 0xFF00FF00U, 8);
        }
    }
};

using Byte = CodeUnit<std::uint8_t, std::endian::native>;
using Big16 = CodeUnit<std::uint16_t, std::endian::big>;
using Little16 = CodeUnit<std::uint16_t, std::endian::little>;
using Native16 = CodeUnit<std::uint16_t, std::endian::native>;
using Big32 = CodeUnit<std::uint32_t, std::endian::big>;
using Little32 = CodeUnit<std::uint32_t, std::endian::little>;
using Native32 = CodeUnit<std::uint32_t, std::endian::native>;

}  // namespace zemtc::UC::impl
