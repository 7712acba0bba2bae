#include "Interfaces/Corvane/Text/Legacy/Converter.hpp"

#include <gtest/gtest.h>

#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "Interfaces/Corvane/Text/Legacy/CaseMaps.hpp"
#include "Interfaces/Corvane/Text/Legacy/UcsRoutines.hpp"
#include "testing/hex.hpp"

namespace support::legacy {
namespace {

using namespace UC;
using enum ConversionResult;
using testing::fromHex;
using testing::toHex;

struct Case {
    char_encoding from;
    std::string source;
    char_encoding to;
    std::size_t room;
    ConversionResult result;
    std::size_t consumed;
    std::string written;
};

void expectConversions(std::initializer_list<Case> cases, bool terminate = false,
                       const tsp81_CodePage* codePage = nullptr) {
    for (const Case& expected : cases) {
        SCOPED_TRACE(testing::Message() << expected.source << " from " << int{expected.from} << " to "
                                        << int{expected.to} << " into " << expected.room);
        const std::vector<std::uint8_t> source = fromHex(expected.source);
        std::vector<std::uint8_t> target(expected.room + 1, 0xEE);
        std::size_t written = 99;
        std::size_t consumed = 99;
        EXPECT_EQ(
            sp78convertStringCp(get_legacy_encoding(expected.to), target.data(), expected.room, &written, terminate,
                                get_legacy_encoding(expected.from), source.data(), source.size(), &consumed, codePage),
            expected.result);
        EXPECT_EQ(consumed, expected.consumed);
        EXPECT_EQ(toHex(target.data(), written), expected.written);
        EXPECT_EQ(target.back(), 0xEE);
    }
}

ConversionResult refusalOf(char_encoding from, char_encoding to) {
    const auto isBig = [](char_encoding encoding) { return encoding == UCS2 || encoding == UCS4; };
    if (terminatorSize(from) == 4 && (to == Ascii || terminatorSize(to) == 4)) {
        return SourceNotConvertible;
    }
    return terminatorSize(from) * terminatorSize(to) == 8 && isBig(from) != isBig(to) ? TargetNotUsable : Ok;
}

TEST(Matrix, EveryPairConvertsWholeCharactersOrIsRefused) {
    // "a" and "aé"
    const std::map<char_encoding, std::pair<std::string, std::string>> texts = {
        {Ascii, {"61", "61 E9"}},
        {UCS2, {"00 61", "00 61 00 E9"}},
        {UCS2Swapped, {"61 00", "61 00 E9 00"}},
        {UTF8, {"61", "61 C3 A9"}},
        {CESU8, {"61", "61 C3 A9"}},
        {UCS4, {"00 00 00 61", "00 00 00 61 00 00 00 E9"}},
        {UCS4Swapped, {"61 00 00 00", "61 00 00 00 E9 00 00 00"}},
    };
    for (const auto& [from, source] : texts) {
        for (const auto& [to, target] : texts) {
            const std::size_t size = fromHex(target.second).size();
            expectConversions({{from, source.second, to, 0, TargetExhausted, 0, ""}});
            if (const ConversionResult refusal = refusalOf(from, to); refusal != Ok) {
                expectConversions({{from, source.second, to, size, refusal, 0, ""}});
                continue;
            }
            expectConversions({
                {from, source.second, to, size, Ok, fromHex(source.second).size(), target.second},
                {from, source.second, to, size - 1, TargetExhausted, terminatorSize(from), target.first},
            });
        }
    }
}

// clang-format off
TEST(Matrix, SupplementaryCharactersChangeTheirForm) {
    const std::string utf8 = "F0 9F 98 80";
    const std::string cesu8 = "ED A0 BD ED B8 80";
    expectConversions({
        {UTF8,  utf8,          CESU8, 6, Ok,              4, cesu8},
        {UTF8,  utf8,          CESU8, 5, TargetExhausted, 0, ""},
        {UTF8,  utf8,          UCS2,  4, Ok,              4, "D8 3D DE 00"},
        {UTF8,  utf8,          UCS2,  3, TargetExhausted, 0, ""},
        {UTF8,  utf8,          UCS4,  4, Ok,              4, "00 01 F6 00"},
        {CESU8, cesu8,         UTF8,  4, Ok,              6, utf8},
        {CESU8, cesu8,         UCS2,  4, Ok,              6, "D8 3D DE 00"},
        {CESU8, cesu8,         UCS4,  4, Ok,              6, "00 01 F6 00"},
        {UCS2,  "D8 3D DE 00", UTF8,  4, Ok,              4, utf8},
        {UCS2,  "D8 3D DE 00", CESU8, 6, Ok,              4, cesu8},
        {UCS4,  "00 01 F6 00", UTF8,  4, Ok,              4, utf8},
        {UCS4,  "00 01 F6 00", CESU8, 6, Ok,              4, cesu8},
    });
}

TEST(Matrix, AsciiGetsOneQuestionMarkForEachOtherCharacter) {
    expectConversions({
        {UTF8,  "E2 82 AC F0 9F 98 80",    Ascii, 2, Ok,              7, "3F 3F"},
        {UTF8,  "ED A0 BD ED B8 80",       Ascii, 2, Ok,              6, "3F 3F"},
        {CESU8, "ED A0 BD ED B8 80",       Ascii, 1, Ok,              6, "3F"},
        {UCS2,  "20 AC D8 3D DE 00 00 41", Ascii, 3, Ok,              8, "3F 3F 41"},
        {UCS2,  "D8 3D DE 00 00 41",       Ascii, 1, TargetExhausted, 4, "3F"},
        {UTF8,  "41 C1 81",                Ascii, 9, SourceCorrupted, 1, "41"},
        {CESU8, "C1 81 C0 80",             Ascii, 9, SourceCorrupted, 2, "41"},
        {UTF8,  "C3 41",                   Ascii, 9, SourceCorrupted, 0, ""},
        {CESU8, "ED A0 BD 41",             Ascii, 9, SourceCorrupted, 0, ""},
    });
}

TEST(Matrix, EachConverterHasItsOwnRuleForLoneSurrogates) {
    expectConversions({
        {UCS2,  "D8 3D 00 41",       UTF8,  9, SourceCorrupted,      0, ""},
        {UCS2,  "00 41 D8 3D",       UTF8,  9, SourceExhausted,      2, "41"},
        {UCS2,  "DE 00",             UTF8,  9, Ok,                   2, "ED B8 80"},
        {UCS2,  "D8 3D 00 41",       CESU8, 9, Ok,                   4, "ED A0 BD 41"},
        {UCS2,  "D9 00 D8 FF",       UCS4,  9, SourceNotConvertible, 2, "00 00 D9 00"},
        {UCS4,  "0000D900 0000D8FF", UCS2,  9, SourceNotConvertible, 4, "D9 00"},
        {UTF8,  "ED A0 BD ED B8 80", UCS4,  9, SourceCorrupted,      3, "00 00 D8 3D"},
        {CESU8, "ED B8 80 41",       UTF8,  9, Ok,                   4, "ED B8 80 41"},
        {CESU8, "ED A0 BD E2 82 AC", UTF8,  9, SourceCorrupted,      0, ""},
        {CESU8, "41 ED A0 BD",       UTF8,  9, SourceExhausted,      1, "41"},
        {CESU8, "ED A0 BD 41",       UCS4,  9, SourceCorrupted,      0, ""},
        {CESU8, "ED B8 80",          UCS4,  9, SourceCorrupted,      0, ""},
    });
}

TEST(Matrix, EachConverterHasItsOwnRuleForLargeValuesAndBadBytes) {
    expectConversions({
        {UTF8,  "F4 90 80 80",       UCS2,  9, Ok,                   4, "FF FD"},
        {CESU8, "F0 9F 98 80",       UCS2,  9, Ok,                   4, "F6 00"},
        {CESU8, "F4 90 80 80",       UCS2,  9, Ok,                   4, "FF FD"},
        {CESU8, "F0 9F 98 80",       UTF8,  9, SourceCorrupted,      0, ""},
        {UTF8,  "F8 88 80 80 80",    CESU8, 9, SourceCorrupted,      0, ""},
        {UTF8,  "F8 88 80 80 80",    UCS4,  9, Ok,                   5, "00 20 00 00"},
        {UTF8,  "C0 80 C3 41",       CESU8, 9, SourceCorrupted,      2, "C0 80"},
        {UTF8,  "C3 41 80 41",       UCS2,  9, SourceCorrupted,      2, "00 81"},
        {UCS4,  "7FFFFFFE 7FFFFFFF", UTF8,  9, SourceCorrupted,      4, "FD BF BF BF BF BE"},
        {UCS4,  "00 11 00 00",       CESU8, 9, Ok,                   4, "ED A0 80 ED B0 80"},
        {UCS4,  "00 01 00 00",       UCS2,  9, SourceNotConvertible, 0, ""},
    });
}

TEST(Matrix, APartialLastCharacterIsLeftOver) {
    expectConversions({
        {UTF8, "41 E2 82",    UTF8,        9, SourceExhausted, 1, "41"},
        {UTF8, "41 E2 82",    Ascii,       9, SourceExhausted, 1, "41"},
        {UTF8, "C3 A9 A9",    UCS2,        9, SourceExhausted, 2, "00 E9"},
        {UTF8, "80 80",       UCS2,        9, SourceExhausted, 0, ""},
        {UCS2, "00 41 00",    UCS2Swapped, 9, SourceExhausted, 2, "41 00"},
        {UCS4, "00000041 00", UTF8,        9, SourceExhausted, 4, "41"},
    });
}

TEST(Matrix, TerminatesUnlessTheOutputEndsInATerminator) {
    expectConversions({
        {Ascii, "41",    UCS2, 4, Ok,                  1, "00 41 00 00"},
        {Ascii, "41",    UCS2, 3, NoRoomForTerminator, 1, "00 41"},
        {Ascii, "41 00", UCS2, 9, Ok,                  2, "00 41 00 00"},
        {Ascii, "",      UCS4, 4, Ok,                  0, ""},
        {Ascii, "",      UCS4, 3, NoRoomForTerminator, 0, ""},
    }, true);
}

TEST(Matrix, ACodePageMapsEverySingleByte) {
    tsp81_CodePage page{};
    std::iota(std::begin(page.map), std::end(page.map), 0);
    page.map[0x41] = 0x20AC;
    expectConversions({
        {Ascii, "41 42",             UCS2,  9, Ok,                   2, "20 AC 00 42"},
        {UCS2,  "20 AC 00 41 00 42", Ascii, 9, SourceNotConvertible, 2, "41"},
        {UTF8,  "E2 82 AC 41 42",    Ascii, 9, Ok,                   5, "41 3F 42"},
    }, false, &page);
}
// clang-format on

TEST(Matrix, RefusesBadParametersAndForeignDescriptors) {
    tsp77encoding foreign = encodingAscii;
    foreign.typeNumber = 21;
    char target[4];
    std::size_t length = 0;
    const auto convert = [&](const tsp77encoding* to, const tsp77encoding* from, const char* source) {
        return sp78convertString(to, target, sizeof(target), &length, false, from, source, 1, &length);
    };
    EXPECT_EQ(convert(nullptr, sp77encodingAscii, "a"), BadParameter);
    EXPECT_EQ(convert(sp77encodingAscii, sp77encodingAscii, nullptr), BadParameter);
    EXPECT_EQ(convert(&foreign, &foreign, "a"), SourceNotConvertible);
    EXPECT_EQ(convert(&foreign, sp77encodingAscii, "a"), TargetNotUsable);
}

TEST(Descriptors, HoldTheirCharactersInTheirOwnByteOrder) {
    const auto hexOf = [](const t_sp77charConst& character) { return toHex(character.bytes, character.byteCount); };
    EXPECT_EQ(hexOf(encodingAscii.characters->byteOrderMark), "");
    EXPECT_EQ(hexOf(encodingCESU8.characters->byteOrderMark), "EF BB BF");
    EXPECT_EQ(hexOf(encodingUCS2Swapped.characters->byteOrderMark), "FF FE");
    EXPECT_EQ(hexOf(encodingUCS4.characters->byteOrderMark), "00 00 FE FF");
    EXPECT_EQ(hexOf(encodingUCS2.characters->lineFeed), "00 0A");
    EXPECT_EQ(hexOf(encodingUCS4Swapped.characters->endOfFile), "1A 00 00 00");
}

TEST(Ucs2Strings, WorkAtOddAddresses) {
    alignas(2) char buffer[21];
    std::fill(std::begin(buffer), std::end(buffer), 'x');
    char* const text = buffer + 1;
    sp81UCS2strcat(sp81UCS2strcpy(text, u"a\u0100"), u"bc");
    EXPECT_EQ(sp81UCS2strlen(text), 4U);
    EXPECT_EQ(sp81UCS2strlen(nullptr), 0U);
    EXPECT_EQ(sp81UCS2strcmp(text, u"a\u0100bc"), 0);
    EXPECT_EQ(sp81UCS2strcmp(text, u"a\u00FF"), 1);
    EXPECT_EQ(sp81UCS2strchr(text, 'b'), text + 4);
    EXPECT_EQ(sp81UCS2strchr(text, 'x'), nullptr);
    sp81UCS2strncpy(text, u"z", 3);
    EXPECT_EQ(toHex(text, 8), "7A 00 00 00 00 00 63 00");
}

TEST(CaseMaps, HoldTheMappingsOfUnicode3) {
    // The sums were computed from the Unicode Character Database.
    const auto sumOf = [](const CaseMap& map) {
        std::uint32_t sum = 0;
        for (std::uint32_t unit = 0; unit <= 0xFFFF; ++unit) {
            sum = sum * 31 + mapCase(map, static_cast<std::uint16_t>(unit));
        }
        return sum;
    };
    EXPECT_EQ(sumOf(sp81UCS2UpperCaseMap), 0xBB8AB1F5);
    EXPECT_EQ(sumOf(sp81UCS2LowerCaseMap), 0x0EAF1819U);
}

TEST(CaseMaps, UpperCasingCanSpareQuotedText) {
    std::u16string text = u"a'b\"c'ÿ\"d'e\"ß'f";
    sp81UCS2QuotesContainingStringToupper(text.data(), 2 * text.size());
    EXPECT_TRUE(text == u"A'b\"c'Ÿ\"d'e\"ß'f");
    sp81UCS2StringToupper(text.data(), 7);
    EXPECT_TRUE(text == u"A'B\"c'Ÿ\"d'e\"ß'f");

    std::vector<std::uint8_t> swapped = fromHex("00 61 00 27 00 62");
    sp81UCS2QuotesContainingSwappedStringToupper(swapped.data(), swapped.size());
    EXPECT_EQ(swapped, fromHex("00 41 00 27 00 62"));
    sp81UCS2SwappedStringToupper(swapped.data(), swapped.size());
    EXPECT_EQ(swapped, fromHex("00 41 00 27 00 42"));
}

}  // namespace
}  // namespace support::legacy
