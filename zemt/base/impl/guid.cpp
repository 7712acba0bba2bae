#include "zemt/guid.hpp"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstring>

#include "zemt/ext/time.hpp"
#include "zemt/impl/checksum/crc32.hpp"
#include "zemt/impl/write_integer.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

static_assert(std::endian::native == std::endian::little, "the derivation reads words as they lie in memory");

constexpr std::size_t textLength = 36;
constexpr std::size_t dashPositions[] = {8, 13, 18, 23};
constexpr std::size_t lastPositionOfHighWord = 17;

/// Writes the low `digits` hexadecimal digits of `value`; returns their end.
char* putHex(char* out, std::uint64_t value, int digits) noexcept {
    for (int shift = 4 * (digits - 1); shift >= 0; shift -= 4) {
        *out++ = impl::hexCharTableHI()[(value >> shift) & 0x0F];
    }
    return out;
}

char* putGroup(char* out, std::uint64_t value, int digits) noexcept {
    out = putHex(out, value, digits);
    *out = '-';
    return out + 1;
}

}  // namespace

guid::guid(const char* text) {
    if (text == nullptr) {
        throwNullPointer("zemt/base/impl/guid", __LINE__);
    }
    char symbols[textLength] = {};
    std::copy_n(text, strnlen(text, textLength), symbols);
    for (const std::size_t position : dashPositions) {
        if (symbols[position] != '-') {
            tThrow(invalid_guid_symbol(__LINE__, symbols[position]));
        }
    }
    for (std::size_t position = 0; position < textLength; ++position) {
        if (std::ranges::find(dashPositions, position) != std::end(dashPositions)) {
            continue;
        }
        unsigned digit = 0;
        if (std::from_chars(symbols + position, symbols + position + 1, digit, 16).ec != std::errc{}) {
            tThrow(invalid_guid_symbol(__LINE__, symbols[position]));
        }
        std::uint64_t& word = position <= lastPositionOfHighWord ? high_ : low_;
        word = word << 4 | digit;
    }
}

void guid::guid_(const void* bytes, std::size_t size, std::true_type /*tag*/) noexcept {
    const auto* const data = static_cast<const unsigned char*>(bytes);
    const std::size_t tail = size % sizeof(high_);
    const std::size_t body = size - tail;

    // The low word, then the high word, which starts as the bytes that fill no word.
    std::array<std::uint32_t, 4> quarters{};
    std::copy_n(data + body, tail, reinterpret_cast<unsigned char*>(quarters.data() + 2));
    std::uint32_t crc = ~quarters[2];
    for (std::size_t i = 0; i < body / sizeof(crc); ++i) {
        std::uint32_t word = 0;
        std::memcpy(&word, data + i * sizeof(word), sizeof(word));
        std::uint32_t& quarter = quarters[i % quarters.size()];
        crc = crc32(crc ^ quarter, word);
        quarter = crc;
    }
    low_ = std::uint64_t{quarters[1]} << 32 | quarters[0];
    high_ = std::uint64_t{quarters[3]} << 32 | quarters[2];
}

void guid::print(ostream& stream) const {
    constexpr std::size_t dateTimeLength = sizeof("YYYYMMDD-hhmmss") - 1;
    char text[48];
    char* next = putGroup(text, high_ >> 32, 8);
    next = putGroup(next, high_ >> 16, 4);

    const std::uint64_t millis = (high_ & 0xFFFF) << 36 | low_ >> 28;
    if (millis / 1000 <= time_stamp::max_seconds) {
        time_stamp(millis / 1000).c_str(next, dateTimeLength + 1, time_format_compact);
        next += dateTimeLength;
        *next++ = '-';
        next = putHex(next, millis % 1000, 3);
        next = putHex(next, low_, 7);
    } else {
        next = putGroup(next, high_, 4);
        next = putGroup(next, low_ >> 48, 4);
        next = putHex(next, low_, 12);
    }
    stream.write(text, next - text);
}

}  // namespace zemtc
