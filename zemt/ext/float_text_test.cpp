#include "zemt/ext/float_text.hpp"

#include <gtest/gtest.h>

#include <bit>
#include <cerrno>
#include <cfloat>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <random>
#include <string>
#include <vector>

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();
constexpr double quiet_nan = std::numeric_limits<double>::quiet_NaN();

TEST(Strtod, ReadsItsGrammarExactlyAndLeavesErrnoAlone) {
    // Halfway between 1 and the next double: any digit after it, however far, decides.
    const std::string midpoint = "1.00000000000000011102230246251565404236316680908203125" + std::string(2000, '0');
    const std::pair<std::string, double> rows[] = {
        {"1.5e3", 1500},
        {"-.5", -0.5},
        {"+5.", 5},
        {"1.2.3", 1.2},
        {"1e+ 5", 1},
        {"1e 5", 1e5},
        {"-2.5E 2x", -250},
        {"1e  5", 1},
        {"1e", 1},
        {"1e-", 1},
        {"1e2e 5", 100},
        {"9007199254740992", 9007199254740992.0},
        {"0.30000000000000004", 0.1 + 0.2},
        {"1e23", 1e23},
        {"2.2250738585072014e-308", DBL_MIN},
        {"4.9e-324", DBL_TRUE_MIN},
        {"1.7976931348623157e308", DBL_MAX},
        {"9e308", infinity},
        {"-1e309", -infinity},
        {"1e4294967297", infinity},
        {"1e99999999999999999999999", infinity},
        {"1" + std::string(400, '0'), infinity},
        {"1" + std::string(4000, '0') + "e-4000e", 1},
        {"0." + std::string(4000, '0') + "25e 4001", 2.5},
        {midpoint + "e 0", 1},
        {midpoint + "1e 0", 1 + DBL_EPSILON},
        {midpoint + "1", 1 + DBL_EPSILON},
        {"-1e-400", 0},
        {"1e-99999999999999999999999", 0},
        {"-0", 0},
        {"0e999", 0},
        {"", 0},
        {".", 0},
        {".e5", 0},
        {" 1", 0},
        {"+-1", 0},
        {"0x10", 0},
        {"inf", 0},
        {"nan", 0},
    };
    for (const auto& [text, expected] : rows) {
        errno = 0;
        const double value = zemtc::strtod(text.c_str());
        EXPECT_EQ(errno, 0);
        EXPECT_EQ(value, expected) << text.substr(0, 60);
        EXPECT_EQ(std::signbit(value), std::signbit(expected)) << text.substr(0, 60);
    }
}

TEST(Strtod, OtherTypesHaveTheirOwnRangeAndPrecision) {
    EXPECT_EQ(zemtc::strtof("0.1"), 0.1F);
    EXPECT_EQ(zemtc::strtof("-1e39"), -HUGE_VALF);
    EXPECT_EQ(zemtc::strtold("1.5"), 1.5L);
    EXPECT_EQ(zemtc::strtold("-0.1e 400"), -0.1e400L);
    EXPECT_EQ(zemtc::strtold("1e-4940"), 1e-4940L);
    EXPECT_EQ(zemtc::strtold("1e5000"), HUGE_VALL);
    EXPECT_FALSE(std::signbit(zemtc::strtold("-1e-5000")));
}

/// "[-]DIGITS@DECPT", or "null". The buffer has exactly `length` bytes, for the address sanitizer.
std::string digitsOf(double value, int ndigit, std::size_t length = 32) {
    std::vector<char> buffer(length);
    int point = 99;
    int sign = 99;
    const char* digits = zemtc::ecvt_r(value, ndigit, &point, &sign, buffer.data(), length);
    return digits == nullptr ? "null" : (sign != 0 ? "-" : "") + std::string(digits) + "@" + std::to_string(point);
}

TEST(Ecvt, GivesTheShortestDigitsPaddedThenCut) {
    EXPECT_EQ(digitsOf(1.0, 5), "10000@1");
    EXPECT_EQ(digitsOf(-19.99, 20), "-1999000000000000@2");
    EXPECT_EQ(digitsOf(2.0 / 3, 6), "666666@0");
    EXPECT_EQ(digitsOf(0.1 + 0.2, 17), "3000000000000000@0");
    EXPECT_EQ(digitsOf(0.1F, 17), "1000000014901161@0");
    EXPECT_EQ(digitsOf(1e23, 3), "100@24");
    EXPECT_EQ(digitsOf(1e-8, 3), "100@-7");
    EXPECT_EQ(digitsOf(0x1p53 - 1, 20), "9007199254740991@16");
    EXPECT_EQ(digitsOf(0x1p53, 20), "90071992547409920@16");
    EXPECT_EQ(digitsOf(DBL_MAX, 20), "17976931348623157@309");
    EXPECT_EQ(digitsOf(DBL_TRUE_MIN, 2), "50@-323");
    EXPECT_EQ(digitsOf(1.25, 10, 3), "12@1");
    EXPECT_EQ(digitsOf(1.25, -1), "@1");
    EXPECT_EQ(digitsOf(1.25, 10, 1), "null");
}

TEST(Ecvt, NamesTheSpecialValues) {
    EXPECT_EQ(digitsOf(-0.0, 5, 2), "-0@0");
    EXPECT_EQ(digitsOf(infinity, 2, 9), "Infinity@0");
    EXPECT_EQ(digitsOf(-infinity, 2, 8), "-Inf@0");
    EXPECT_EQ(digitsOf(infinity, 2, 4), "null");
    EXPECT_EQ(digitsOf(quiet_nan, 2, 5), "QNaN@0");
    EXPECT_EQ(digitsOf(std::numeric_limits<double>::signaling_NaN(), 2), "SNaN@0");
}

TEST(Ecvt, DigitsReadBackOrAreTheValueRoundedToSixteen) {
    std::mt19937_64 random(1);
    for (int round = 0; round < 20000; ++round) {
        const double value = std::bit_cast<double>(random() % std::bit_cast<std::uint64_t>(DBL_MAX) + 1);
        char digits[32];
        int point = 0;
        int sign = 0;
        zemtc::ecvt_r(value, 17, &point, &sign, digits, sizeof digits);
        char text[64];
        std::snprintf(text, sizeof text, "%c.%se%+03d", digits[0], digits + 1, point - 1);
        ASSERT_EQ(zemtc::strtod(text), std::strtod(text, nullptr)) << text;
        if (zemtc::strtod(text) != value) {
            char rounded[64];
            std::snprintf(rounded, sizeof rounded, "%.15e", value);
            ASSERT_LT(value, 0x1p53);
            ASSERT_STREQ(text, rounded);
        }
    }
}

TEST(Dtoa, ChoosesItsFormAndStaysInsideTheBuffer) {
    const struct {
        double value;
        int ndigit;
        std::size_t length;
        const char* expected;
    } rows[] = {
        {123.456789012345, 12, 66, "123.456789012"},
        {-2.5, 12, 66, "-2.50000000000"},
        {0.5, 12, 66, "0.500000000000"},
        {0.0, 12, 66, "0.0"},
        {1234567.0, 3, 66, "1.23e+6"},
        {123.0, 3, 66, "1.23e+2"},
        {1.5e20, 12, 66, "1.50000000000e+20"},
        {1.5e-20, 12, 66, "0.15000000000e-19"},
        {-0.05, 3, 66, "-0.50e-1"},
        {1.5e30, 20, 66, "1.5000000000000000000e+30"},
        {1.5e-30, 20, 66, "0.1500000000000000000e-29"},
        {1.5e18, 25, 66, "1500000000000000000."},
        {quiet_nan, 12, 66, "0.QNaN"},
        {-infinity, 12, 66, "-0.Infinity"},
        {-123.456, 12, 7, "-123.4"},
        {123.456, 12, 5, "123."},
        {0.123456, 12, 6, "0.123"},
        {1234567.0, 12, 8, "1.23e+6"},
        {-1.5e200, 12, 8, "-1e+200"},
        {1.5e-20, 12, 8, "0.1e-19"},
        {1.5e-20, 12, 7, nullptr},
        {1.5e200, 12, 4, nullptr},
        {infinity, 12, 4, nullptr},
        {1.0, 12, 2, nullptr},
        {1.0, 1, 66, nullptr},
    };
    for (const auto& row : rows) {
        std::vector<char> buffer(row.length);
        EXPECT_STREQ(zemtc::dtoa(row.value, row.ndigit, buffer.data(), row.length), row.expected) << row.value;
    }
}

}  // namespace
