#include "Interfaces/Corvane/Text/Legacy/Formatter.hpp"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <cstdio>
#include <string>
#include <vector>

#include "testing/hex.hpp"

namespace support::legacy {
namespace {

/// The text in UTF-8, followed by " failed" when the result is -1.
template <class... Arguments>
std::string format(const char* text, Arguments... arguments) {
    char buffer[300];
    const int result = sp77sprintfUnicode(sp77encodingUTF8, buffer, sizeof(buffer), text, arguments...);
    const std::string written = buffer;
    return result == -1 ? written + " failed" : result == std::ssize(written) ? written : "a wrong length";
}

/// The result and all of a buffer of `size` bytes, in which EE is a byte not written.
template <class... Arguments>
std::string formatInto(const tsp77encoding* encoding, std::size_t size, const char* text, Arguments... arguments) {
    std::vector<std::uint8_t> buffer(size, 0xEE);
    const int result = sp77sprintfUnicode(encoding, buffer.data(), size, text, arguments...);
    return std::to_string(result) + ": " + testing::toHex(buffer.data(), size);
}

TEST(Formatter, IntegersAreThoseOfTheCLibrary) {
    const auto expectSame = [](const std::string& directive, auto value) {
        char expected[64];
        std::string standard = directive;  // "q" and "L" are "ll" in some C libraries only
        if (const std::size_t size = standard.find_first_of("qL"); size != std::string::npos) {
            standard.replace(size, 1, "ll");
        }
        if (standard.back() == 'u') {
            std::erase(standard, ' ');  // the flag means nothing here, but not every C library knows that
        }
        std::snprintf(expected, sizeof(expected), standard.c_str(), value);
        EXPECT_EQ(format(directive.c_str(), value), expected) << directive;
    };
    for (const std::string layout : {"%", "%5", "%-5", "%05", "%+", "% 06", "%+ ", "%.3", "%.0", "%8.3", "%-+8.3"}) {
        for (const char conversion : {'d', 'i', 'u', 'o', 'x', 'X'}) {
            for (const int value : {0, 7, -42, INT_MIN}) {
                expectSame(layout + conversion, value);
            }
            expectSame(layout + 'q' + conversion, LLONG_MIN);
            expectSame(layout + 'L' + conversion, -1LL);
        }
    }
    for (const char* directive : {"%#x", "%#X", "%#010x", "%#8x", "%#o", "%#.5o"}) {
        expectSame(directive, 255);
    }
    expectSame("%#o", 0);
}

TEST(Formatter, IntegersDifferInTheseCases) {
    EXPECT_EQ(format("%#x", 0), "0x0");
    EXPECT_EQ(format("%hd", 70000), "70000");
    EXPECT_EQ(format("%-05d|%06.3d", 42, -7), "42000|-00007");
    EXPECT_EQ(format("%p %#P", reinterpret_cast<void*>(0xABC00000001), reinterpret_cast<void*>(0xAB)),
              "abc00000001 0XAB");
}

TEST(Formatter, FloatsRoundHalfUp) {
    EXPECT_EQ(format("%f %F", 1.5, -0.000123), "1.500000 -0.000123");
    EXPECT_EQ(format("%.1f %.0f %#.0f %.2f", 0.25, 2.5, 2.5, 0.0), "0.3 3 3. 0.00");
    EXPECT_EQ(format("%+08.2f|%-7.1f|%.0f", 9.999, -1.0, 1e20), "+0010.00|-1.0   |100000000000000000000");
    EXPECT_EQ(format("%f %5f %f", std::nan(""), -HUGE_VAL, 5e-324), "NaNQ  +Inf +Den");
    EXPECT_EQ(format("<%f%.248f%.*f>", 1e300, 0.0, INT_MAX, 1.0), "<>");
    EXPECT_EQ(format("%.247f", 0.0).size(), 249U);
}

TEST(Formatter, StringsComeInAnyEncoding) {
    EXPECT_EQ(format("\xE9%c%%%s", 0x1E9, "é"), "éé%é");
    EXPECT_EQ(format("%s|%S", nullptr, u"wide é"), "(null)|wide é");
    EXPECT_EQ(format("%=s|%=s|%=s", 2, "\0a\x20\xAC\0", 1, "\xE9", 7, "é"), "a€|é|é");
    EXPECT_EQ(format("%=*.*s", 5, 3, 1, "\xED\xA0\xBD\xED\xB8\x80z"), "  😀");
    EXPECT_EQ(format("<%5s>", "a\x80z"), "<>");
    EXPECT_EQ(format("a%=sb", 5, "😀"), "a failed");
}

TEST(Formatter, WidthAndPrecisionCountCharactersOrBytes) {
    EXPECT_EQ(format("%3s|%'3s|%-05s", "é", "é", "ab"), "  é| é|ab000");
    EXPECT_EQ(format("%.2s|%'.3s|%'.2s", "ééé", "ééé", "ééé"), "éé|é|é");
    EXPECT_EQ(format("%'6.4S|%'=.4s", u"abc", 9, U"abc"), " ab|a");
    const std::vector<char> unterminated = {'a', 'b', 'c', 'd'};
    EXPECT_EQ(format("%.4s%'.4s", unterminated.data(), unterminated.data()), "abcdabcd");
}

TEST(Formatter, StoresTheBytesWritten) {
    int narrow = 0;
    long long wide = -1;
    EXPECT_EQ(formatInto(sp77encodingUCS2, 6, "a%nb%ln", &narrow, &wide), "-1: 00 61 00 62 00 00");
    EXPECT_EQ(format("%s%qn", "é", &wide), "é");
    EXPECT_EQ(narrow, 2);
    EXPECT_EQ(wide, 2);
}

TEST(Formatter, ABadDirectiveEndsTheText) {
    for (const char* text : {"a%eb", "a%gb", "a%Ub", "a%vb", "a%!b", "a%hnb", "a%lldb", "a%", "a%-5.", "a%l"}) {
        EXPECT_EQ(format(text), "a failed") << text;
    }
}

TEST(Formatter, WritesDigitsAndPaddingInTheOutputEncoding) {
    EXPECT_EQ(formatInto(sp77encodingUCS2Swapped, 10, "%03d", -7), "6: 2D 00 30 00 37 00 00 00 EE EE");
    EXPECT_EQ(formatInto(sp77encodingUCS4, 12, "%2s", "€"), "8: 00 00 00 20 00 00 20 AC 00 00 00 00");
}

TEST(Formatter, CutOutputIsTerminatedBehindItsLastWholeCharacter) {
    EXPECT_EQ(formatInto(sp77encodingAscii, 0, "abc"), "0: ");
    EXPECT_EQ(formatInto(sp77encodingAscii, 4, "abc"), "3: 61 62 63 00");
    EXPECT_EQ(formatInto(sp77encodingAscii, 3, "abc"), "2: 61 62 00");
    EXPECT_EQ(formatInto(sp77encodingAscii, 3, "abc%d", 1), "-1: 61 62 00");
    EXPECT_EQ(formatInto(sp77encodingAscii, 3, "%d", 123), "-1: 31 32 00");
    EXPECT_EQ(formatInto(sp77encodingAscii, 3, "%*d", INT_MAX, 1), "-1: 20 20 00");
    EXPECT_EQ(formatInto(sp77encodingUTF8, 3, "abc"), "-1: 61 62 00");
    EXPECT_EQ(formatInto(sp77encodingUTF8, 3, "a\xE9"), "-1: 61 00 EE");
    EXPECT_EQ(formatInto(sp77encodingUTF8, 4, "%s", "a€"), "-1: 61 00 EE EE");
    EXPECT_EQ(formatInto(sp77encodingUCS2, 5, "ab%d", 1), "-1: 00 61 00 00 EE");
    EXPECT_EQ(formatInto(sp77encodingUCS4, 3, "a"), "-1: EE EE EE");
}

TEST(Formatter, RefusesAnInvalidDescriptor) {
    tsp77encoding forged = encodingAscii;
    forged.encodingClass = nullptr;
    EXPECT_EQ(formatInto(&forged, 2, "a"), "-1: EE EE");
    EXPECT_EQ(formatInto(nullptr, 2, "a"), "-1: EE EE");
}

}  // namespace
}  // namespace support::legacy
