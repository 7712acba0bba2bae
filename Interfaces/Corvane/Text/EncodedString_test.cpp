#include "Interfaces/Corvane/Text/EncodedString.hpp"

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "Interfaces/Corvane/Text/CharacterErrors.hpp"
#include "Interfaces/Corvane/Text/TraceEncodedString.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/hex.hpp"
#include "testing/printed.hpp"
#include "zemt/hashtable.hpp"
#include "zemt/map.hpp"
#include "zemt/ostream.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using namespace support::UC;
using testing::printed;
using testing::toHex;

constexpr long long terminated = EncodedString::ZERO_TERMINATED;

/// The bytes and their terminator, or "null".
std::string contentOf(const EncodedString& text) {
    return text.isNull() ? "null" : toHex(text.buffer(), text.byteLength() + terminatorSize(text.encoding()));
}

class Strings : public testing::Test {
protected:
    EncodedString fromHex(char_encoding encoding, const char* hex, bool strict = false) {
        const std::vector<std::uint8_t> bytes = testing::fromHex(hex);
        return {reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes), encoding, memory, false, strict};
    }

    EncodedString in(char_encoding encoding, const char* utf8) {
        EncodedString text(memory);
        EXPECT_TRUE(EncodedString(utf8, UTF8, memory).convert(text, encoding));
        return text;
    }

    testing::FailingAllocator memory;
};

TEST_F(Strings, NullAndEmptyAreDifferentStates) {
    EncodedString text(UCS4, memory);
    EXPECT_EQ(toHex(text.buffer(), 4), "00 00 00 00");
    EXPECT_TRUE(text.append("", Ascii, terminated));
    EXPECT_EQ(contentOf(EncodedString(text, memory)), "null");
    EXPECT_EQ(memory.allocations(), 0U);
    text.expand(1);
    EXPECT_EQ(contentOf(text), "00 00 00 00");
    text.set(nullptr, 5, UTF8);
    EXPECT_EQ(contentOf(text), "null");
    text.set("", terminated, UTF8);
    EXPECT_EQ(contentOf(EncodedString(text, memory)), "00");
    EXPECT_TRUE(text.convert(text, UCS2));
    EXPECT_EQ(contentOf(text), "null");
}

TEST_F(Strings, EndAtAZeroOrBeforeACutCharacterEvenWhenStrict) {
    EXPECT_EQ(contentOf(fromHex(Ascii, "61 62 00 63", true)), "61 62 00");
    EXPECT_EQ(contentOf(fromHex(UCS2, "61 00 00 62 00", true)), "61 00 00 62 00 00");
    EXPECT_EQ(contentOf(fromHex(UTF8, "61 C3", true)), "61 00");
}

TEST_F(Strings, MalformedTextIsCutOrRefused) {
    EXPECT_EQ(contentOf(fromHex(UTF8, "61 80 62")), "61 00");
    EncodedString text = fromHex(UTF8, "7A", true);
    EXPECT_EQ(testing::messageOf<invalid_character_encoding>([&] { text.set("a\x80z", 3, UTF8); }),
              "Invalid character encoding");
    EXPECT_THROW(text.append("a\x80z", UTF8, terminated), invalid_character_encoding);
    EXPECT_EQ(contentOf(text), "7A 00");
    EXPECT_EQ(invalid_character_encoding("file", 1).error_no(), 200901);
}

TEST_F(Strings, CanBeTheirOwnSource) {
    EncodedString text("abcde", Ascii, memory);
    text.set(text.buffer() + 1, 4, UCS4);
    EXPECT_EQ(contentOf(text), "62 63 64 65 00 00 00 00");
    text.set(text.buffer() + 1, 2, Ascii);
    EXPECT_TRUE(text.append(text.buffer() + 1, Ascii, terminated));
    EXPECT_TRUE(text.convert(text, UCS2));
    EXPECT_EQ(contentOf(text), "00 63 00 64 00 64 00 00");
    for (int i = 0; i < 5; ++i) {
        EXPECT_TRUE(text.append(text));
    }
    EXPECT_EQ(text.strlen(), 96);
    EXPECT_TRUE(text.endsWith("cddcdd"));
}

TEST_F(Strings, CopiesAndLengthsKeepTheTextBehindALoneSurrogate) {
    EncodedString text(CESU8, memory);
    EXPECT_TRUE(text.append(fromHex(UCS2, "00 61 D8 3D 00 62")));
    EXPECT_EQ(contentOf(EncodedString(text, memory)), "61 ED A0 BD 62 00");
    EXPECT_EQ(text.byteLengthInEncoding(UCS2), 6);
    EncodedString converted(memory);
    EXPECT_TRUE(text.convert(converted, CESU8));
    EXPECT_EQ(contentOf(converted), "61 ED A0 BD 62 00");
    EncodedString strict(memory, false, true);
    EXPECT_THROW(text.convert(strict, CESU8), invalid_character_encoding);
}

TEST_F(Strings, GrowInPowersOfTwoUnlessLargeOrShortOfMemory) {
    EncodedString text("a", Ascii, memory);
    for (const auto& [size, capacity] : std::map<long long, std::size_t>{{2, 2}, {3, 32}, {33, 64}, {200000, 200000}}) {
        text.expand(size);
        EXPECT_EQ(text.capacity(), capacity);
    }
    EXPECT_EQ(contentOf(text), "61 00");
    EncodedString tight(memory);
    memory.failAt(1);
    tight.expand(33);
    EXPECT_EQ(tight.capacity(), 33U);
}

TEST_F(Strings, AppendConvertsOrChangesNothing) {
    EncodedString text = in(CESU8, "a");
    EXPECT_EQ(text.strlen(), 1);
    EXPECT_TRUE(text.append("😀", UTF8, terminated));
    EXPECT_TRUE(text.append("b", CESU8, 1));
    EXPECT_FALSE(text.append(fromHex(UTF8, "63 F8 88 80 80 80")));
    EXPECT_EQ(contentOf(text), "61 ED A0 BD ED B8 80 62 00");
    EXPECT_EQ(text.strlen(), 3);

    EncodedString ascii(memory);
    EXPECT_TRUE(ascii.append("é€", UTF8, terminated));
    EXPECT_EQ(contentOf(ascii), "E9 3F 00");
}

TEST_F(Strings, KnowTheirLengthInOtherEncodings) {
    const char_encoding targets[] = {Ascii, UCS2Swapped, UTF8, CESU8, UCS4};
    // clang-format off
    const std::pair<EncodedString, std::vector<long long>> cases[] = {
        {in(Ascii, "aé"),                     {2, 4,  3,  3,  8}},
        {in(UCS2, "a€😀"),                    {4, 8,  10, 10, -4}},
        {in(UTF8, "a€😀"),                    {3, 8,  8,  10, -4}},
        {in(CESU8, "a€😀"),                   {3, 8,  8,  10, -4}},
        {in(UCS4Swapped, "a€😀"),             {3, -4, 8,  10, -4}},
        {fromHex(CESU8, "ED B8 80 61 62"),    {3, 6,  5,  5,  -4}},  // a lone low surrogate
        {fromHex(CESU8, "C0 80 E0 81 81"),    {2, 4,  5,  5,  -4}},  // overlong forms
        {fromHex(UTF8,  "C0 80 F0 80 81 81"), {2, 6,  6,  8,  -4}},
    };
    // clang-format on
    for (const auto& [text, expected] : cases) {
        std::vector<long long> lengths;
        for (const char_encoding target : targets) {
            lengths.push_back(text.byteLengthInEncoding(target));
        }
        EXPECT_EQ(lengths, expected) << contentOf(text);
        EXPECT_EQ(text.byteLengthInEncoding(static_cast<char_encoding>(7)), EncodedString::UNKNOWN_LENGTH);
    }
}

TEST_F(Strings, ConvertIntoBuffersAndReportTheFullLength) {
    // clang-format off
    const struct {
        char_encoding to;
        bool terminate;
        Corvane_Retcode result;
        long long length;
        const char* buffer;  // EE is a byte not written
    } cases[] = {
        {UTF8, true,  CORVANE_OK,         3, "61 C3 A9 00"},
        {UTF8, false, CORVANE_OK,         3, "61 C3 A9"},
        {UTF8, true,  CORVANE_DATA_TRUNC, 3, "61 C3 00"},
        {UTF8, false, CORVANE_DATA_TRUNC, 3, "61 00"},
        {UTF8, true,  CORVANE_DATA_TRUNC, 3, ""},
        {UCS2, true,  CORVANE_OK,         4, "00 61 00 E9 00 00"},
        {UCS2, false, CORVANE_OK,         4, "00 61 00 E9 EE"},
        {UCS2, true,  CORVANE_DATA_TRUNC, 4, "00 61 00 00 00"},
        {UCS2, true,  CORVANE_DATA_TRUNC, 4, "00 00"},
        {UCS2, true,  CORVANE_DATA_TRUNC, 4, "EE"},
        {UCS2, false, CORVANE_DATA_TRUNC, 4, "00"},
    };
    // clang-format on
    const EncodedString text("aé", UTF8, memory);
    for (const auto& [to, terminate, result, length, hex] : cases) {
        std::vector<char> buffer(testing::fromHex(hex).size(), '\xEE');
        long long reported = -1;
        EXPECT_EQ(text.convert(buffer.data(), to, std::ssize(buffer), &reported, terminate), result) << hex;
        EXPECT_EQ(reported, length) << hex;
        EXPECT_EQ(toHex(buffer.data(), buffer.size()), hex);
    }
    char buffer[8];
    EXPECT_EQ(in(UCS4, "a").convert(buffer, Ascii, sizeof(buffer), nullptr, true), CORVANE_NOT_OK);
    long long length = -1;
    EXPECT_EQ(in(CESU8, "").convert(buffer, UTF8, 1, &length, true), CORVANE_OK);
    EXPECT_EQ(length, 0);
    char_encoding encoding = Ascii;
    EXPECT_EQ(in(UCS2, "ab").copy(buffer, encoding, 5, nullptr), CORVANE_DATA_TRUNC);
    EXPECT_EQ(toHex(buffer, 5), "00 61 00 00 00");
    EXPECT_EQ(encoding, UCS2);
}

TEST_F(Strings, ConvertIntoPlainStrings) {
    zemtc::string plain("\xE9", memory);
    EncodedString(plain, memory).convert(plain, UCS2);
    EXPECT_EQ(toHex(plain.data(), plain.size()), "00 E9");
    in(UCS4, "a").convert(plain, Ascii);
    EXPECT_TRUE(plain.empty());
}

TEST_F(Strings, CompareByCodePointsAcrossEncodings) {
    const char* const ascending[] = {"", "ab", "abc", "abd", "aé", "b"};
    for (const char_encoding leftEncoding : {Ascii, UCS2, UCS2Swapped, UTF8, CESU8}) {
        for (const char_encoding rightEncoding : {Ascii, UCS2, CESU8}) {
            for (const char* const& left : ascending) {
                for (const char* const& right : ascending) {
                    const EncodedString a = in(leftEncoding, left);
                    const EncodedString b = in(rightEncoding, right);
                    EXPECT_TRUE((EncodedString::compare(a, b) <=> 0) == (&left <=> &right)) << left << ' ' << right;
                    EXPECT_EQ(a.equalTo(b), &left == &right) << left << ' ' << right;
                }
            }
        }
    }
    EXPECT_TRUE(in(UTF8, "😀").equalTo(in(CESU8, "😀")));
    EXPECT_FALSE(in(UTF8, "😀").equalTo(in(UCS2, "😀")));
    EXPECT_TRUE(in(UCS4, "a").equalTo(in(UCS4, "a")));
    EXPECT_THROW(in(UTF8, "a").equalTo(in(UCS4, "a")), invalid_character_encoding);
}

TEST_F(Strings, ServeAsKeys) {
    for (const char_encoding encoding : {Ascii, UCS2, UCS2Swapped, UTF8, CESU8, UCS4, UCS4Swapped}) {
        EXPECT_EQ(in(encoding, "AéB").hashCode(), 2081U);
    }
    zemtc::map<EncodedString, int> ordered(memory);
    ordered[in(UTF8, "é")] = 1;
    EXPECT_TRUE(ordered.find(in(UCS2, "é")) != ordered.end());
    zemtc::hashtable<EncodedString, EncodedString, zemtc::identity<EncodedString>, EncodedString::Hash> hashed(memory);
    hashed.insert(in(UTF8, "key"));
    EXPECT_TRUE(hashed.contains(in(UCS2, "key")));
}

TEST_F(Strings, MatchPrefixesAndSuffixesAsCharacters) {
    for (const char_encoding encoding : {Ascii, UCS2, UTF8, CESU8}) {
        const EncodedString text = in(encoding, "éxabé");
        EXPECT_TRUE(text.startsWith("") && text.startsWith("\xE9x") && text.endsWith("") && text.endsWith("b\xE9"));
        EXPECT_FALSE(text.startsWith("\xE9xab\xE9!") || text.endsWith("!\xE9xab\xE9") || text.endsWith("B\xE9"));
        EXPECT_TRUE(text.endsWith("B\xE9", true));
        EXPECT_FALSE(text.endsWith("\xC9", true));
        EXPECT_EQ(text.endsWithAsciiCaseInsensitive("AB\xE9"), encoding == Ascii);
    }
    EXPECT_FALSE(in(UCS2, "\u0141").startsWith("A"));
    EXPECT_THROW(in(UCS4, "a").startsWith(""), invalid_character_encoding);
    EXPECT_THROW(in(UCS4, "a").endsWith(""), invalid_character_encoding);
}

TEST_F(Strings, AreTracedAsUtf8UnlessSecure) {
    const std::string longText = std::string(127, 'a') + "€😀";
    EXPECT_EQ(printed(in(CESU8, longText.c_str())), longText);
    EXPECT_EQ(printed(EncodedString(memory)), "");
    EXPECT_EQ(printed(EncodedString("secret", Ascii, memory, true)), "***");
    EXPECT_EQ(printed(traceencodedstring{UCS2Swapped, u"aéb", -1, 2}), "aé...");
    EXPECT_EQ(printed(corvane_traceencodedstring{Ascii, "a\xE9", -3, 2}), "aé");
    EXPECT_EQ(printed(traceencodedstring{UTF8, nullptr}), "(null)");
    EXPECT_EQ(printed(traceencodedstring{static_cast<char_encoding>(6), "a"}),
              "*** UNSUPPORTED ENCODING((unknown 6)) ***");
}

/// Fails the test when a block comes back that holds anything but zeros.
class WipeWatcher : public testing::FailingAllocator {
    void* allocateNoThrowImpl(std::size_t size, const void* caller) noexcept override {
        void* const block = FailingAllocator::allocateNoThrowImpl(size, caller);
        m_sizes[block] = size;
        return block;
    }

    void deallocateImpl(void* block, const void* caller) noexcept override {
        const auto* const bytes = static_cast<const char*>(block);
        EXPECT_TRUE(m_sizes.contains(block));
        EXPECT_EQ(std::string(bytes, m_sizes[block]), std::string(m_sizes[block], '\0'));
        FailingAllocator::deallocateImpl(block, caller);
    }

    std::map<void*, std::size_t> m_sizes;
};

/// Goes through every operation that makes a copy.
void copyAround(zemtc::allocator& memory, bool secure) {
    EncodedString text("a rather long secret", Ascii, memory, secure);
    text.append(text);
    text.append(text.buffer(), Ascii, 3);
    text.set(text.buffer() + 1, terminated, UTF8);
    text.convert(text, UCS2);
    EncodedString assigned(memory);
    assigned = EncodedString(text, memory);
    const EncodedString moved(std::move(assigned));
    EXPECT_EQ(moved.strlen(), 42);
    EXPECT_EQ(moved.isSecure(), secure);
}

TEST(SecureStrings, WipeEveryCopy) {
    WipeWatcher memory;
    copyAround(memory, true);
}

TEST(StringsWithoutMemory, LeakNothing) {
    EXPECT_GT(testing::failEachAllocation([](zemtc::allocator& memory) { copyAround(memory, false); }), 5U);
}

}  // namespace
}  // namespace Corvane
