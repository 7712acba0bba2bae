#include "Interfaces/Corvane/Text/UnicodeText.hpp"

#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <vector>

#include "Interfaces/Corvane/Text/Cesu8Iterator.hpp"
#include "Interfaces/Corvane/Text/CharacterErrors.hpp"
#include "Interfaces/Corvane/Text/HostDataLength.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/hex.hpp"
#include "zemt/string.hpp"

namespace support::UC {
namespace {

using testing::fromHex;
using testing::toHex;

constexpr auto noEncoding = static_cast<char_encoding>(6);

// clang-format off
TEST(ConvertString, KeepsRoomForTheTerminatorAndAlwaysWritesIt) {
    constexpr std::size_t unset = 99;
    const struct {
        const char* utf8;
        char_encoding to;
        bool terminate;
        conversion_result result;
        std::size_t written;
        std::size_t consumed;
        const char* buffer;  // EE is a byte not written
    } cases[] = {
        {"61",       UCS2,        true,  success,          4,     1,     "00 61 00 00"},
        {"61",       UCS2,        false, success,          2,     1,     "00 61 EE"},
        {"",         UCS2,        true,  success,          2,     0,     "00 00 EE"},
        {"",         UCS2,        true,  success,          2,     0,     "00 00"},
        {"61 62",    UCS2,        true,  target_exhausted, 4,     1,     "00 61 00 00 EE"},
        {"61",       UCS2,        true,  target_exhausted, unset, unset, "00 00"},
        {"61",       UCS2,        true,  source_corrupted, 0,     0,     "EE"},
        {"61 C3",    UCS2Swapped, true,  source_exhausted, 4,     1,     "61 00 00 00 EE EE"},
        {"61 80 62", CESU8,       true,  source_corrupted, 2,     1,     "61 00 EE EE"},
        {"61",       noEncoding,  false, source_corrupted, 0,     0,     "EE EE"},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(expected.buffer);
        const std::vector<std::uint8_t> source = fromHex(expected.utf8);
        std::vector<std::uint8_t> target(fromHex(expected.buffer).size(), 0xEE);
        std::size_t written = unset;
        std::size_t consumed = unset;
        EXPECT_EQ(convertString(expected.to, target.data(), target.size(), &written, expected.terminate, UTF8,
                                source.data(), source.size(), &consumed), expected.result);
        EXPECT_EQ(written, expected.written);
        EXPECT_EQ(consumed, expected.consumed);
        EXPECT_EQ(toHex(target.data(), target.size()), expected.buffer);
    }
    char32_t unit = 0;
    EXPECT_EQ(convertString(UCS4, &unit, 4, nullptr, false, UCS4, U"a", 4, nullptr), source_corrupted);
}

TEST(StringInfo, TellsWhyTheScanEnded) {
    enum End { atLimit, terminated, corrupted, exhausted };
    const struct {
        char_encoding encoding;
        const char* text;
        std::size_t length;
        bool inBytes;
        std::size_t characters;
        std::size_t bytes;
        End end;
    } cases[] = {
        {Ascii, "61 E9 00",             ZERO_TERMINATED, true,  2, 2, terminated},
        {Ascii, "61 E9",                2,              true,  2, 2, atLimit},
        {UCS2,  "61 00 00 62 00 00",    ZERO_TERMINATED, true,  2, 4, terminated},
        {UCS2,  "00 61 00",             3,              true,  1, 2, exhausted},
        {UCS2,  "00 61 00 62",          2,              false, 2, 4, atLimit},
        {UCS4,  "00000061 00000000",    12,             true,  1, 4, terminated},
        {UCS4,  "00000061 0000",        6,              true,  1, 4, exhausted},
        {UTF8,  "61 C3 A9 00 62",       5,              true,  2, 3, terminated},
        {UTF8,  "C3 A9 F8 88 80 80 80", 2,              false, 2, 7, atLimit},
        {UTF8,  "61 E2 82",             3,              true,  1, 1, exhausted},
        {UTF8,  "61 F0 00",             ZERO_TERMINATED, true,  1, 1, corrupted},
        {UTF8,  "61 80 62",             3,              true,  1, 1, corrupted},
        {UTF8,  "61 E2 82 62",          4,              true,  1, 1, corrupted},
        {UTF8,  "ED A0 BD ED B8 80",    6,              true,  2, 6, atLimit},
        {CESU8, "ED A0 BD ED B8 80",    1,              false, 1, 6, atLimit},
        {CESU8, "ED B8 80 F0 9F 98 80", 7,              true,  2, 7, atLimit},
        {CESU8, "61 ED A0 BD ED",       5,              true,  1, 1, exhausted},
        {CESU8, "ED A0 BD ED A0 BD",    6,              true,  0, 0, corrupted},
        {CESU8, "ED A0 BD 00",          ZERO_TERMINATED, true,  0, 0, corrupted},
        {UTF8,  "6161616161616161 6161616161616161 6161 80 61616161616161", 26, true, 18, 18, corrupted},
        {UTF8,  "6161616161616161 6161616161616161 6161 00 61616161616161", 26, true, 18, 18, terminated},
    };
    for (const auto& [encoding, text, length, inBytes, characters, bytes, end] : cases) {
        const StringInfo expected{characters, bytes, end == terminated, end == corrupted, end == exhausted};
        EXPECT_EQ(stringInfo(encoding, fromHex(text).data(), length, inBytes), expected) << text;
        EXPECT_EQ(stringInfo(encoding, nullptr, length, inBytes), StringInfo{});
    }
    EXPECT_THROW(stringInfo(noEncoding, "a", 1, true), invalid_character_encoding);
}

TEST(Iterators, ReadWhatCannotBeDecodedAsAZeroThatEndsTheText) {
    const struct {
        char_encoding encoding;
        const char* text;
        std::vector<std::uint32_t> characters;
        const char* cesu8;
    } cases[] = {
        {Ascii,       "61 E9",                {0x61, 0xE9},     "61 C3 A9"},
        {UCS2,        "D8 3D DE 00",          {0xD83D, 0xDE00}, "ED A0 BD ED B8 80"},
        {UCS2Swapped, "AC 20 61",             {0x20AC, 0},      "E2 82 AC 00"},
        {UCS4,        "00 11 00 00",          {0x110000},       "ED A0 80 ED B0 80"},
        {UCS4Swapped, "00 F6 01 00 61",       {0x1F600, 0},     "ED A0 BD ED B8 80 00"},
        {UTF8,        "F0 9F 98 80",          {0x1F600},        "ED A0 BD ED B8 80"},
        {UTF8,        "C1 81 C3 41",          {0x41, 0x81},     "41 C2 81"},
        {UTF8,        "ED B0 80 61",          {0xDC00, 0x61},   "ED B0 80 61"},
        {UTF8,        "61 80 62",             {0x61, 0},        "61 00"},
        {UTF8,        "61 E2 82",             {0x61, 0},        "61 00"},
        {CESU8,       "ED A0 80 ED B0 80 61", {0x10000, 0x61},  "ED A0 80 ED B0 80 61"},
        {CESU8,       "ED B0 80 41",          {0},              "00"},
        {CESU8,       "ED A0 80 E2 82 AC 41", {0},              "00"},
        {CESU8,       "ED A0 80 ED B0",       {0},              "00"},
        {CESU8,       "61 ED A0 80",          {0x61, 0},        "61 00"},
    };
    for (const auto& expected : cases) {
        const std::vector<std::uint8_t> text = fromHex(expected.text);
        visitCharacters(expected.encoding, text.data(), text.size(), [&]<int N>(const char_iterator<N> first) {
            std::vector<std::uint32_t> characters;
            for (char_iterator<N> at = first; at != first.end(); ++at) {
                characters.push_back(*at);
            }
            EXPECT_EQ(characters, expected.characters) << expected.text;
            const cesu8_iterator<N> bytes(first, first.end());
            EXPECT_EQ(std::vector<std::uint8_t>(bytes, bytes.end()), fromHex(expected.cesu8)) << expected.text;
        });
    }
}

TEST(ByteLengths, CountWhatTheIteratorsRead) {
    const struct {
        char_encoding encoding;
        const char* text;
        std::size_t utf8;
        std::size_t cesu8;
    } cases[] = {
        {Ascii, "61 E9",                3, 3},
        {UCS2,  "07 FF D8 3D DE 00 00", 9, 9},
        {UTF8,  "F0 9F 98 80",          4, 6},
        {UTF8,  "61 80 62 63",          4, 2},
        {CESU8, "ED A0 BD ED B8 80",    4, 6},
        {CESU8, "61 ED B8 80 62",       2, 5},
    };
    for (const auto& [encoding, hex, utf8, cesu8] : cases) {
        const std::vector<std::uint8_t> text = fromHex(hex);
        EXPECT_EQ(utf8ByteLength(encoding, text.data(), text.size()), utf8) << hex;
        EXPECT_EQ(cesu8ByteLength(encoding, text.data(), text.size()), cesu8) << hex;
    }
    EXPECT_THROW(utf8ByteLength(UCS4, U"a", 4), invalid_character_encoding);
    EXPECT_THROW(cesu8ByteLength(noEncoding, "a", 1), invalid_character_encoding);
}
// clang-format on

TEST(Iterators, FillStrings) {
    testing::FailingAllocator memory;
    zemtc::string text(memory);
    const std::vector<std::uint8_t> source = fromHex("31 C4 B2 ED A0 80 ED B0 B3");
    const char_iterator<CESU8> first(source.data(), source.data() + source.size());
    text.assign(first, first.end());
    EXPECT_STREQ(text.c_str(), "123");
    const cesu8_iterator<CESU8> bytes(first, first.end());
    text.append(bytes, bytes.end());
    EXPECT_STREQ(text.c_str(), "1231\xC4\xB2\xED\xA0\x80\xED\xB0\xB3");
}

TEST(CharacterCounts, JoinPairsOnlyInCesu8) {
    EXPECT_EQ(string_charlen<UTF8>("\xED\xA0\xBD\xED\xB8\x80z"), 3U);
    EXPECT_EQ(string_charlen<CESU8>("\xED\xA0\xBD\xED\xB8\x80z"), 2U);
    EXPECT_EQ(string_charlen<CESU8>("a\xED\xA0\xBDxyz"), 2U);
    EXPECT_EQ(string_charlen<UTF8>("a\xF0"), 2U);
    EXPECT_EQ(string_charlen<UTF8>(""), 0U);
}

TEST(Formatting, TakesTheNumberOfAnEncoding) {
    char16_t text[8];
    EXPECT_EQ(snprintf_unicode(UCS2Swapped, text, sizeof(text), "%s %d", "é", 42), 8);
    EXPECT_TRUE(std::u16string(text) == u"é 42");
    EXPECT_LT(snprintf_unicode(noEncoding, text, sizeof(text), "a"), 0);
}

TEST(HostData, TheIndicatorOrTheTerminatorGivesTheLength) {
    using namespace Corvane::Conversion;
    constexpr std::optional<long long> none;
    constexpr long long refused = -1;
    // clang-format off
    const struct {
        decltype(&ucs2_datalength) measure;
        const char* data;
        std::optional<long long> indicator;
        long long bufferLength;
        bool terminated;
        bool chopBlanks;
        long long length;
    } cases[] = {
        {ucs2_datalength, "0061 0062 0020 00",          -3,   7, false, false, 7},
        {ucs2_datalength, "0061 0062 0020 00",          -3,   7, false, true,  4},
        {ucs2_datalength, "6100 0062 0000",             -3,   0, false, false, 4},
        {ucs2_datalength, "00",                         -3,   1, false, false, 1},
        {ucs2_datalength, "",                           -3,   8, false, false, 0},
        {ucs2_datalength, "0061 2000 0020 0020",        8,    0, false, true,  4},
        {ucs2_datalength, "0020 0020",                  4,    0, false, true,  0},
        {ucs2_datalength, "0061 0000 0062",             none, 6, false, false, 6},
        {ucs2_datalength, "0061 0000 0062",             none, 6, true,  false, 2},
        {ucs2_datalength, "0061",                       -5,   2, false, false, refused},
        {ucs4_datalength, "61000000 00000020 00000000", -3,   0, false, true,  4},
        {ucs4_datalength, "000000",                     none, 3, true,  false, 3},
    };
    // clang-format on
    for (const auto& row : cases) {
        long long length = refused;
        EXPECT_EQ(row.measure(fromHex(row.data).data(), row.indicator ? &*row.indicator : nullptr, row.bufferLength,
                              length, row.terminated, row.chopBlanks, false),
                  row.length != refused);
        EXPECT_EQ(length, row.length) << row.data;
    }
    EXPECT_EQ(ucs2_padlength(fromHex("0030 3000 3000").data(), 6, '0', true), 2);
    EXPECT_EQ(ucs4_padlength(fromHex("20000100 20000000 20").data(), 9, ' ', true), 4);
}

}  // namespace
}  // namespace support::UC
