#include "zemt/ext/itoa.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <string>

#include "testing/expect_error.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc::impl {
namespace {

/// All that `write(buffer)` writes, with '|' for a terminator.
template <class Write>
std::string textOf(Write write) {
    std::string buffer(6000, '#');
    write(buffer.data());
    std::replace(buffer.begin(), buffer.end(), '\0', '|');
    return buffer.substr(0, buffer.find_last_not_of('#') + 1);
}

/// "RESULT:TEXT" of `write_integer`.
template <class T>
std::string written(T value, FmtFlags flags, int width = 0) {
    std::size_t result = 0;
    const std::string text = textOf([&](char* buffer) { result = write_integer(value, buffer, flags, width); });
    return std::to_string(result) + ":" + text;
}

TEST(WriteInteger, WidthPadsOrKeepsTheLastCharacters) {
    EXPECT_EQ(written(0, fmt_dec), "2:0|");
    EXPECT_EQ(written(7, fmt_dec, 3), "3:007");
    EXPECT_EQ(written(123, fmt_dec, 3), "3:123");
    EXPECT_EQ(written(12345, fmt_dec, 3), "5:345");
    EXPECT_EQ(written(-5, fmt_dec, 4), "4:00-5");
    EXPECT_EQ(written(-55, fmt_dec, 2), "3:55");
    EXPECT_EQ(written(1, fmt_hex, 40), "40:" + std::string(39, '0') + "1");
}

TEST(WriteInteger, NegativeValuesFollowTheirType) {
    EXPECT_EQ(written(INT_MIN, fmt_dec), "12:-2147483648|");
    EXPECT_EQ(written(LLONG_MIN, fmt_dec), "21:-9223372036854775808|");
    EXPECT_EQ(written(short{SHRT_MIN}, fmt_dec), "7:-32768|");
    EXPECT_EQ(written(short{-1}, fmt_hex), "9:ffffffff|");
    EXPECT_EQ(written(-2, fmt_oct), "12:37777777776|");
    EXPECT_EQ(written(-1LL, fmt_hex | fmt_uppercase), "17:FFFFFFFFFFFFFFFF|");
    EXPECT_EQ(written('\xE9', fmt_dec), "4:233|");
    EXPECT_EQ(written('\xE9', fmt_hex), "3:e9|");
}

TEST(WriteInteger, AnUnclearBaseIsDecimal) {
    for (const FmtFlags flags : {FmtFlags{}, fmt_hex | fmt_oct, fmt_hex | fmt_dec}) {
        EXPECT_EQ(written(255, flags), "4:255|");
    }
}

TEST(WriteInteger, AgreesWithTheStandardLibraryAroundEveryChangeOfLength) {
    for (const auto& [base, flags] : {std::pair{10U, fmt_dec}, {16U, fmt_hex}, {8U, fmt_oct}}) {
        for (const std::uint64_t step : {2U, 10U}) {
            for (std::uint64_t power = 1, count = 0; count <= 64; power *= step, ++count) {
                for (const std::uint64_t value : {power - 1, power, power + 1}) {
                    char text[32];
                    const std::string expected(text, std::to_chars(text, std::end(text), value, base).ptr);
                    EXPECT_EQ(written(value, flags), std::to_string(expected.size() + 1) + ":" + expected + "|");
                }
            }
        }
    }
}

TEST(IToA, AnswersNullAndKeepsWhatFitsWhenRoomIsShort) {
    const struct {
        int value;
        std::uint32_t size;
        int base;
        unsigned width;
        bool fits;
        std::string text;
    } rows[] = {
        {42, 150, 10, 11, true, "00000000042"},
        {255, 64, 16, 0, true, "ff|"},
        {-1, 12, 8, 0, true, "37777777777|"},
        {123, 4, 10, 0, true, "123|"},
        {123, 3, 10, 0, false, "12|"},
        {123, 1, 10, 0, false, "|"},
        {12345, 9, 10, 3, false, "345"},
        {12345, 2, 10, 3, false, "34"},
        {123, 4, 10, 5, false, "0012"},
        {7, 100, 10, 5000, false, std::string(100, '0')},
        {5, 4, 3, 4, true, "0012"},
        {0, 2, 3, 0, true, "0|"},
        {-71, 9, 36, 0, true, "-1Z|"},
        {6, 3, 2, 0, false, "11|"},
        {12, 9, 2, 3, false, "110"},
        {5, 3, 3, 4, false, "001"},
        {5, 0, 10, 0, false, ""},
        {5, 9, 1, 0, false, ""},
        {5, 9, 37, 0, false, ""},
    };
    for (const auto& row : rows) {
        const std::string text = textOf([&](char* buffer) {
            EXPECT_EQ(iToA(row.value, buffer, row.size, row.base, row.width), row.fits ? buffer : nullptr) << row.text;
        });
        EXPECT_EQ(text, row.text);
    }
}

TEST(IToA, TheFormWithFixedFlagsCountsOrRaises) {
    const auto outcome = [](int value, std::size_t size, unsigned width) {
        char buffer[32];
        std::string text;
        const std::string error = testing::messageOf<out_of_range>(
            [&] { text.assign(buffer, iToA<int, 20U, 512>(value, buffer, size, width)); });
        return text.empty() ? error : text;
    };
    EXPECT_EQ(outcome(-7, 21, 0), std::string("-7", 3));
    EXPECT_EQ(outcome(-7, 3, 0), std::string("-7", 3));
    EXPECT_EQ(outcome(7, 3, 3), "007");
    EXPECT_EQ(outcome(-7, 2, 0), "Index 3 out of range [0, 2)");
    EXPECT_EQ(outcome(12345, 9, 3), "Index 5 out of range [3, 3)");
    EXPECT_EQ(outcome(7, 30, 5000), "Index 5000 out of range [0, 30)");
}

TEST(Itoa, MovesTheWindowsEndOnlyOnSuccess) {
    const struct {
        unsigned long long value;
        std::size_t room;
        int base;
        unsigned width;
        std::string expected;
    } rows[] = {
        {12345, 30, 10, 0, "12345|"},
        {12345, 6, 10, 0, "12345|"},
        {255, 10, 16, 4, "00ff"},
        {5, 10, 3, 4, "0012"},
        {ULLONG_MAX, 65, 2, 0, std::string(64, '1') + "|"},
        {1, 5000, 2, 5000, std::string(4999, '0') + "1"},
        {12345, 5, 10, 0, "Index 6 out of range [0, 5)"},
        {12345, 10, 10, 3, "Index 5 out of range [3, 3)"},
        {1, 100, 8, 5000, "Index 5000 out of range [0, 100)"},
        {12345, 10, 7, 3, "Data error, unexpected value: 3"},
        {12345, 2, 7, 3, "Index 3 out of range [0, 2)"},
        {5, 3, 3, 6, "Index 4 out of range [0, 3)"},
        {5, 4, 3, 6, "Index 6 out of range [0, 4)"},
        {15, 3, 2, 0, "Index 4 out of range [0, 3)"},
        {15, 4, 2, 0, "Index 5 out of range [0, 4)"},
        {5, 10, 1, 0, "Data error, unexpected value: 1"},
        {5, 10, 37, 0, "Data error, unexpected value: 37"},
    };
    for (const auto& row : rows) {
        array<char> window;
        std::string error;
        const std::string text = textOf([&](char* buffer) {
            window = {buffer, row.room};
            error = testing::messageOf<exception>([&] { itoa(row.value, window, row.base, row.width); });
        });
        const bool failed = row.expected.find(' ') != std::string::npos;
        EXPECT_EQ(failed ? error : text, row.expected);
        EXPECT_EQ(window.size(), failed ? row.room : text.size()) << row.expected;
    }
}

TEST(Strtoint, StopsAtTheFirstCharacterThatIsNoDigitOrDoesNotFit) {
    const struct {
        const char* text;
        int base;
        std::uint64_t value;
        const char* rest;
    } rows[] = {
        {"0x1F", 0, 31, ""},
        {"0X1F", 0, 0, "X1F"},
        {"017", 0, 15, ""},
        {"08", 0, 0, "8"},
        {" \t\r\n+42abc", 0, 42, "abc"},
        {"\v1", 10, 0, "\v1"},
        {"+ 1", 10, 0, " 1"},
        {" -5", 0, 0, "-5"},
        {"", 0, 0, ""},
        {"0xg", 16, 0, "g"},
        {"0x1", 10, 0, "x1"},
        {"zZ\xE9", 36, 1295, "\xE9"},
        {"12", 37, 0, "12"},
        {"18446744073709551615", 10, UINT64_MAX, ""},
        {"18446744073709551616", 10, UINT64_MAX, "6"},
        {"30000000000000000000", 10, UINT64_MAX, "0"},
    };
    for (const auto& row : rows) {
        const char* end = nullptr;
        EXPECT_EQ(strtoint<std::uint64_t>(row.text, &end, row.base), row.value) << row.text;
        EXPECT_STREQ(end, row.rest) << row.text;
    }
    EXPECT_EQ(strtoint<unsigned short>("65534", nullptr, 10), 65534);
    EXPECT_EQ(strtoint<unsigned short>("70000", nullptr, 10), 65535);
    EXPECT_EQ(strtoint<unsigned short>("130000", nullptr, 10), 65535);
}

}  // namespace
}  // namespace zemtc::impl
