#include "Crypto/Shared/Primitive/Base64.hpp"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/ostream.hpp"
#include "zemt/raise.hpp"
#include "zemt/string.hpp"

namespace Crypto::Primitive {
namespace {

constexpr char ENCODE[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char URLENCODE[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

/// For each of the four places of a group, what a character adds to it. As the sum lies in memory, its first three
/// bytes are those of the group; a character outside the alphabet sets the fourth.
using DecodeTable = std::array<std::array<std::uint32_t, 256>, 4>;
constexpr std::uint32_t INVALID_BITS = zemtc::impl::reverseBytes(std::uint32_t{0xFF});

constexpr DecodeTable makeDecodeTable(const char* alphabet) {
    DecodeTable table{};
    for (std::size_t place = 0; place < table.size(); ++place) {
        table[place].fill(INVALID_BITS);
        table[place]['='] = 0;
        for (std::uint32_t value = 0; value < 64; ++value) {
            table[place][static_cast<std::uint8_t>(alphabet[value])] =
                zemtc::impl::reverseBytes(value << (26 - 6 * place));
        }
    }
    return table;
}

constexpr DecodeTable DECODE = makeDecodeTable(ENCODE);
constexpr DecodeTable URLDECODE = makeDecodeTable(URLENCODE);

/// Writes the three bytes of a group and a fourth that means nothing. The answer is for `checkCharacters`.
[[nodiscard]] inline std::uint32_t decodeGroup(const DecodeTable& table, const std::uint8_t* group, std::uint8_t* out) {
    // Loads limit the speed, so the characters come in one; only the third costs less to load again than to cut out.
    std::uint32_t characters = 0;
    std::memcpy(&characters, group, sizeof(characters));
    const std::uint32_t bits = table[0][characters & 0xFF] | table[1][characters >> 8 & 0xFF] | table[2][group[2]] |
                               table[3][characters >> 24];
    std::memcpy(out, &bits, sizeof(bits));
    return bits;
}

/// Takes the bits of any number of groups, or-ed together.
void checkCharacters(std::uint32_t bits) {
    if ((bits & INVALID_BITS) != 0) {
        zemtc::raise<zemtc::runtime_error>("failed to decode");
    }
}

/// `nullText` is the error text for null input.
void checkPresent(const void* input, std::size_t length, const char* nullText = "input is nullptr") {
    if (input == nullptr) {
        zemtc::raise<zemtc::invalid_argument>(nullText);
    }
    if (length == 0) {
        zemtc::raise<zemtc::invalid_argument>("size is 0");
    }
}

/// Writes four characters for one to three bytes, with padding.
inline void encodeGroup(const char* alphabet, const std::uint8_t* bytes, std::size_t count, char* out) {
    const std::uint32_t bits = bytes[0] << 16 | (count > 1 ? bytes[1] << 8 : 0) | (count > 2 ? bytes[2] : 0);
    out[0] = alphabet[bits >> 18];
    out[1] = alphabet[bits >> 12 & 0x3F];
    out[2] = count > 1 ? alphabet[bits >> 6 & 0x3F] : '=';
    out[3] = count > 2 ? alphabet[bits & 0x3F] : '=';
}

void decodeIntoBuffer(const void* text, std::size_t length, Buffer& out, bool urlSafe, bool nullTerminate) {
    const std::size_t size = Base64::calculateDecodedSize(text, length);
    out.resize(nullTerminate ? size + 1 : size, false, true);
    std::uint8_t* const bytes = out.getWritable();
    Base64::decodeInternal(text, length, bytes, size, urlSafe);
    out.size_used(size);
    if (nullTerminate) {
        bytes[size] = 0;
    }
}

}  // namespace

void Base64::encodeInternal(const void* data, std::size_t length, zemtc::string& out, bool urlSafe) {
    checkPresent(data, length);
    const char* const alphabet = urlSafe ? URLENCODE : ENCODE;
    const std::size_t rest = length % 3;
    const std::size_t lastGroupSize = rest == 0 ? 0 : urlSafe ? rest + 1 : 4;
    out.raw_resize(length / 3 * 4 + lastGroupSize);

    const auto* bytes = static_cast<const std::uint8_t*>(data);
    char* next = out.begin();
    for (std::size_t groups = length / 3; groups != 0; --groups, bytes += 3, next += 4) {
        encodeGroup(alphabet, bytes, 3, next);
    }
    if (rest != 0) {
        char last[4];
        encodeGroup(alphabet, bytes, rest, last);
        std::copy_n(last, lastGroupSize, next);
    }
}

void Base64::encode(const void* data, std::size_t length, zemtc::ostream& out) {
    checkPresent(data, length, "input is NULL");
    for (std::size_t done = 0; done < length; done += 3) {
        char group[4];
        encodeGroup(ENCODE, static_cast<const std::uint8_t*>(data) + done, length - done, group);
        out.write(group, sizeof(group));
    }
}

void Base64::decode(const void* text, std::size_t length, Buffer& out) {
    decodeIntoBuffer(text, length, out, false, false);
}

void Base64::decode(const void* text, std::size_t length, zemtc::ostream& out) {
    validateInput(text, length);
    const auto write = [&out](const std::uint8_t* group, zemtc::streamsize count) {
        std::uint8_t bytes[4];
        checkCharacters(decodeGroup(DECODE, group, bytes));
        out.write(reinterpret_cast<const char*>(bytes), count);
    };

    const auto* group = static_cast<const std::uint8_t*>(text);
    for (const std::uint8_t* const last = group + length - 4; group != last; group += 4) {
        write(group, 3);
    }
    if (group[2] == '=') {
        const std::uint8_t padded[] = {group[0], group[1], '=', '='};
        write(padded, 1);
    } else {
        write(group, group[3] == '=' ? 2 : 3);
    }
}

void Base64::decodeUrl(const void* text, std::size_t length, Buffer& out, bool nullTerminate) {
    constexpr std::size_t SHORTEST_WITH_ESCAPES = 6;
    const std::string_view input(static_cast<const char*>(text), text != nullptr ? length : 0);

    DynamicBuffer padded(input.size() + 3);  // wiped: the text may be a token or a key
    std::uint8_t* const characters = padded.get_nc();
    std::size_t count = 0;
    for (std::size_t i = 0; i < input.size(); ++i) {
        if (input[i] == '%' && input.size() >= SHORTEST_WITH_ESCAPES &&
            (input.substr(i, 3) == "%3D" || input.substr(i, 3) == "%3d")) {
            characters[count++] = '=';
            i += 2;
        } else {
            characters[count++] = static_cast<std::uint8_t>(input[i]);
        }
    }
    while (count % 4 != 0) {
        characters[count++] = '=';
    }
    decodeIntoBuffer(characters, count, out, true, nullTerminate);
}

void Base64::validateInput(const void* text, std::size_t length) {
    checkPresent(text, length);
    if (length % 4 != 0) {
        zemtc::raise<zemtc::invalid_argument>("invalid size: $size$", zemtc::message_argument("size", length));
    }
}

std::size_t Base64::calculateDecodedSize(const void* text, std::size_t length) {
    validateInput(text, length);
    const std::string_view characters(static_cast<const char*>(text), length);
    if (characters.ends_with("===")) {
        zemtc::raise<zemtc::invalid_argument>("invalid padding");
    }
    const std::size_t padding = characters.ends_with("==") ? 2 : characters.ends_with('=') ? 1 : 0;
    return length / 4 * 3 - padding;
}

void Base64::decodeInternal(const void* text, std::size_t length, std::uint8_t* out, std::size_t outSize,
                            bool urlSafe) {
    validateInput(text, length);
    const std::size_t leadingGroups = length / 4 - 1;
    if (outSize <= 3 * leadingGroups || outSize - 3 * leadingGroups > 3) {
        zemtc::raise<zemtc::logic_error>("out_end - out");
    }

    // The spare byte of each group lands where the next group has at least one.
    const DecodeTable& table = urlSafe ? URLDECODE : DECODE;
    const auto* group = static_cast<const std::uint8_t*>(text);
    std::uint32_t seen = 0;
#pragma GCC unroll 8
    for (std::size_t i = 0; i < leadingGroups; ++i, group += 4, out += 3) {
        seen |= decodeGroup(table, group, out);
    }
    std::uint8_t last[4];
    checkCharacters(seen | decodeGroup(table, group, last));
    std::copy_n(last, outSize - 3 * leadingGroups, out);
}

}  // namespace Crypto::Primitive
