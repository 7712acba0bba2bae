#include "zemt/unicode.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "testing/hex.hpp"

namespace zemtc::UC {
namespace {

using testing::fromHex;
using testing::toHex;

/// Texts are given as they lie in memory; counts are units.
struct Case {
    const char* source;
    std::size_t room;
    conversion_result result;
    std::size_t consumed;
    const char* written;
};

template <class In, class Out, class Convert>
void expectConversions(Convert convert, std::initializer_list<Case> cases) {
    for (const Case& expected : cases) {
        SCOPED_TRACE(testing::Message() << expected.source << " into " << expected.room);
        const std::vector<std::uint8_t> bytes = fromHex(expected.source);
        std::vector<In> source(bytes.size() / sizeof(In));
        std::copy(bytes.begin(), bytes.end(), reinterpret_cast<std::uint8_t*>(source.data()));
        std::vector<Out> dest(expected.room);
        const In* sourceAt = nullptr;
        Out* destAt = nullptr;
        EXPECT_EQ(convert(source.data(), source.data() + source.size(), sourceAt, dest.data(),
                          dest.data() + dest.size(), destAt),
                  expected.result);
        EXPECT_EQ(sourceAt, source.data() + expected.consumed);
        EXPECT_EQ(toHex(dest.data(), static_cast<std::size_t>(destAt - dest.data()) * sizeof(Out)), expected.written);
    }
}

// clang-format off
TEST(Unicode, FromUtf16PassesLoneSurrogates) {
    expectConversions<unsigned short, unsigned char>(convertFromUTF16, {
        {"",                         0, success,          0, ""},
        {"7F00 8000 FF07 0008 FFFF", 11, success,         5, "7F C2 80 DF BF E0 A0 80 EF BF BF"},
        {"3DD8 00DE",                4, success,          2, "F0 9F 98 80"},
        {"3DD8 00DE",                3, target_exhausted, 0, ""},
        {"4100 00D8",                9, source_exhausted, 1, "41"},
        {"00D8 4100",                9, success,          2, "ED A0 80 41"},
        {"00DC",                     9, success,          1, "ED B0 80"},
    });
}

TEST(Unicode, ToUtf16IsLenient) {
    expectConversions<unsigned char, unsigned short>(convertToUTF16, {
        {"41 C3 A9 E2 82 AC", 3, success,          6, "41 00 E9 00 AC 20"},
        {"F0 9F 98 80",       2, success,          4, "3D D8 00 DE"},
        {"F0 9F 98 80",       1, target_exhausted, 0, ""},
        {"ED A0 BD ED B8 80", 2, success,          6, "3D D8 00 DE"},
        {"F4 90 80 80",       1, success,          4, "FD FF"},
        {"C1 81 C3 41",       2, success,          4, "41 00 81 00"},
        {"41 80",             1, source_corrupted, 1, "41 00"},
        {"41 E2 82",          9, source_exhausted, 1, "41 00"},
        {"41 42",             1, target_exhausted, 1, "41 00"},
    });
}

TEST(Unicode, KernelFormsTakeTheByteOrder) {
    for (const bool little : {true, false}) {
        const char* const units = little ? "41 00 3D D8 00 DE" : "00 41 D8 3D DE 00";
        expectConversions<unsigned char, usc2_bytes>(
            [&](auto&&... ranges) { return kernelConvertToUTF16(ranges..., little); },
            {{"41 F0 9F 98 80", 3, success, 5, units}});
        expectConversions<usc2_bytes, unsigned char>(
            [&](auto first, auto last, auto& at, auto&&... dest) {
                return kernelConvertFromUTF16(first, last, at, little, dest...);
            },
            {{units, 5, success, 3, "41 F0 9F 98 80"}});
    }
}

TEST(Unicode, Ucs4UsesSequencesOfUpToSixBytes) {
    expectConversions<unsigned int, unsigned char>(convertFromUCS4, {
        {"FFFF1F00 00002000", 9, success,          2, "F7 BF BF BF F8 88 80 80 80"},
        {"FFFFFF7F",          6, success,          1, "FD BF BF BF BF BF"},
        {"FFFFFF7F",          5, target_exhausted, 0, ""},
        {"00000080",          2, success,          1, "FF BD"},
    });
    expectConversions<unsigned char, unsigned int>(convertToUCS4, {
        {"F8 88 80 80 80 FD BF BF BF BF BF", 2, success,          11, "00 00 20 00 FF FF FF 7F"},
        {"FE 80 80 80 80 80",                1, success,          6, "FD FF 00 00"},
        {"41 C3 A9",                         1, target_exhausted, 1, "41 00 00 00"},
    });
}

TEST(Unicode, EightBitTextIsLatin1) {
    expectConversions<signed char, unsigned char>(convertFromASCII, {
        {"41 E9", 3, success,          2, "41 C3 A9"},
        {"41 E9", 2, target_exhausted, 1, "41"},
    });
    std::size_t replaced = 9;
    const auto replacingWith = [&](char replacement) {
        return [&, replacement](auto&&... ranges) { return convertToASCII(ranges..., replacement, replaced); };
    };
    expectConversions<unsigned char, signed char>(replacingWith('\0'), {
        {"",         0, success,          0, ""},
        {"80",       0, target_exhausted, 0, ""},
        {"C3 A9",    1, success,          2, "E9"},
        {"C1 81",    1, success,          2, "41"},
        {"C0 80",    1, source_corrupted, 0, ""},
        {"C3 41",    1, source_corrupted, 1, ""},
        {"41 C3",    9, source_corrupted, 1, "41"},
        {"E2 82 AC", 9, source_corrupted, 0, ""},
    });
    EXPECT_EQ(replaced, 0U);
    expectConversions<unsigned char, signed char>(replacingWith('?'), {
        {"E2 82 AC C4 00 C4 80", 2, target_exhausted, 5, "3F 3F"},
    });
    EXPECT_EQ(replaced, 2U);
}
// clang-format on

TEST(Unicode, BlocksOfAsciiStopAtAnyOtherCharacterAndAtTheEndOfTheRoom) {
    constexpr std::size_t length = 50;
    for (std::size_t at = 0; at < length; ++at) {
        // U+0141 has a low byte that is ASCII.
        std::u16string wide(length, u'a');
        wide[at] = u'\u0141';
        const std::string narrow = std::string(at, 'a') + "\xC5\x81" + std::string(length - at - 1, 'a');
        const std::string utf16 = toHex(wide.data(), 2 * length);
        const std::string utf8 = toHex(narrow.data(), narrow.size());
        expectConversions<unsigned short, unsigned char>(
            convertFromUTF16, {{utf16.c_str(), length + 1, success, length, utf8.c_str()},
                               {utf16.c_str(), at, target_exhausted, at, toHex(narrow.data(), at).c_str()}});
        expectConversions<unsigned char, unsigned short>(convertToUTF16,
                                                         {{utf8.c_str(), length, success, length + 1, utf16.c_str()}});
    }
}

TEST(Unicode, BlocksOfOtherCharactersLeaveNothingBehindTheOutput) {
    const std::pair<char16_t, std::string> characters[] = {
        {0x7F, "\x7F"},           {0x80, "\xC2\x80"},       {0x7FF, "\xDF\xBF"},     {0x800, "\xE0\xA0\x80"},
        {0xD7FF, "\xED\x9F\xBF"}, {0xE000, "\xEE\x80\x80"}, {0xFFFF, "\xEF\xBF\xBF"}};
    constexpr std::size_t block = 16;
    std::vector<unsigned short> source;
    std::string expected;
    for (std::size_t count = 0; count < 120; ++count) {
        // A high surrogate at the end stops the conversion at each place of a block.
        source.push_back(0xD800);
        std::string dest(400, '-');
        auto* const first = reinterpret_cast<unsigned char*>(dest.data());
        const unsigned short* sourceAt = nullptr;
        unsigned char* destAt = nullptr;
        EXPECT_EQ(convertFromUTF16(source.data(), source.data() + source.size(), sourceAt, first, first + dest.size(),
                                   destAt),
                  source_exhausted);
        EXPECT_EQ(destAt, first + expected.size());
        ASSERT_EQ(dest, expected + std::string(dest.size() - expected.size(), '-'));

        // Runs of the shortest sequence, which has the most spare bytes, at the ends of the blocks.
        const auto& [unit, sequence] = characters[(count + 3) % block < 6 ? 0 : count % std::size(characters)];
        source.back() = unit;
        expected += sequence;
    }
}

/// The result, the units consumed and the whole destination, of which each call may fill `room` units.
template <class In, class Out, class Convert>
auto convertWithRoom(const std::vector<In>& source, std::size_t room, Convert convert) {
    std::vector<Out> dest(4 * source.size() + room);
    std::memset(dest.data(), '-', dest.size() * sizeof(Out));
    const In* sourceAt = source.data();
    Out* destAt = dest.data();
    conversion_result result = target_exhausted;
    while (result == target_exhausted) {
        result = convert(sourceAt, source.data() + source.size(), sourceAt, destAt, destAt + room, destAt);
    }
    const std::string bytes(reinterpret_cast<const char*>(dest.data()), 4 * source.size() * sizeof(Out));
    return std::tuple(result, sourceAt - source.data(), bytes);
}

TEST(Unicode, BlocksGiveWhatSingleCharactersGive) {
    const std::string_view usual[] = {"a", "\x7F", "é", "\xC0\x80", "\xDF\xBF", "€", "\xE0\xA0\x80", "\xEF\xBF\xBF"};
    const std::string_view unusual[] = {"😀", "\x80", "\xC3", "\xE2\x82", "\xF0\x9F\x98", "€\x80", "\xED\xA0\x80"};
    constexpr std::size_t tooSmallForBlocks = 4;
    std::minstd_rand random;
    for (std::size_t round = 0; round < 600; ++round) {
        std::vector<unsigned char> utf8;
        std::vector<usc2_bytes> utf16;
        const bool littleEndian = round % 2 == 0;
        for (std::size_t count = round % 100 == 0 ? 2000 : round % 97; count != 0; --count) {
            const bool odd = round % 100 != 0 && random() % 40 == 0;
            const std::string_view bytes =
                odd ? unusual[random() % std::size(unusual)] : usual[random() % std::size(usual)];
            utf8.insert(utf8.end(), bytes.begin(), bytes.end());
            const std::size_t unit = odd ? 0xD800 + random() % 0x800 : random() % 0xD800 >> random() % 12;
            utf16.push_back({{static_cast<unsigned char>(littleEndian ? unit : unit >> 8),
                              static_cast<unsigned char>(littleEndian ? unit >> 8 : unit)}});
        }
        const auto decode = [&](std::size_t room) {
            return convertWithRoom<unsigned char, usc2_bytes>(
                utf8, room, [&](auto&&... ranges) { return kernelConvertToUTF16(ranges..., littleEndian); });
        };
        const auto encode = [&](std::size_t room) {
            return convertWithRoom<usc2_bytes, unsigned char>(
                utf16, room, [&](auto first, auto last, auto& at, auto&&... dest) {
                    return kernelConvertFromUTF16(first, last, at, littleEndian, dest...);
                });
        };
        for (const std::size_t room : {64 + round % 32, std::size_t{8000}}) {
            ASSERT_EQ(decode(room), decode(tooSmallForBlocks)) << toHex(utf8.data(), utf8.size());
            ASSERT_EQ(encode(room), encode(tooSmallForBlocks)) << toHex(utf16.data(), 2 * utf16.size());
        }
    }
}

TEST(Unicode, BytelenCountsUpToAZeroOrABadCharacter) {
    const std::pair<const char*, conversion_result> cases[] = {{"61 C3 A9", success},
                                                               {"61 C3 A9 00 62", success},
                                                               {"61 C3 A9 E2 82", source_exhausted},
                                                               {"61 C3 A9 80 62", source_corrupted}};
    for (const auto& [hex, result] : cases) {
        const std::vector<std::uint8_t> text = fromHex(hex);
        const unsigned char* next = nullptr;
        std::size_t characters = 0;
        std::size_t bytes = 0;
        EXPECT_EQ(bytelen(text.data(), text.data() + text.size(), next, characters, bytes), result) << hex;
        EXPECT_TRUE(characters == 2 && bytes == 3 && next == text.data() + 3) << hex;
    }
}

}  // namespace
}  // namespace zemtc::UC
