#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <limits>
#include <string>
#include <tuple>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/Conversion/Values/DoubleToString.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "testing/known_numbers.hpp"
#include "testing/printed.hpp"

namespace {

using namespace Corvane;
using namespace Corvane::Conversion;
using namespace std::string_literals;
using namespace testing;

using TextRows = std::initializer_list<std::pair<std::string, std::string>>;

constexpr double ENDLESS = std::numeric_limits<double>::infinity();
constexpr Decimal NULL_FORM = Decimal::fromWords(0x7000000000000000, 0);
constexpr Decimal SECOND_INFINITY = Decimal::fromWords(0xE000000000000000, 0);
const std::string NINES_34(34, '9');
const std::string NINES_38(38, '9');

// A result reads as its value, as "-" when it overflowed, and as "bad" when it was refused otherwise.
std::string outcome(Corvane_Retcode result, const std::string& value) {
    return result == CORVANE_OVERFLOW ? "-" : result == CORVANE_NOT_OK ? "bad" : value;
}

std::string shown(Corvane_Retcode result, const Fixed16& value) {
    return outcome(result, (value.isNegative() ? "-" : "") + digitsOf(value.magnitude()));
}

std::string shown(Corvane_Retcode result, const Decimal& value) {
    return outcome(result, (value.isNegative() ? "-" : "") + digitsOf(value.coefficient()) + "e" +
                               std::to_string(value.exponent()));
}

std::string shown(Corvane_Retcode result, const SQL_NUMERIC_STRUCT& value) {
    return outcome(result, (value.sign == 0 ? "-" : "") + digitsOf(SQLNumeric::magnitude(value)));
}

Fixed16 fixedOf(std::string_view text) {
    return Fixed16(static_cast<Fixed16::Integer>(integer128(text)));
}

Corvane_Retcode read(const KnownNumber& row, Fixed16& value) {
    if (row.source == "text") {
        return value.fromString(row.input, row.scale);
    }
    if (row.source == "packed") {
        return value.fromPackedDecimal(fromHex(row.field(0)).data(), row.number(1), row.number(2), row.scale);
    }
    if (row.source == "numeric") {
        return value.fromODBCNumeric(numericOf(row.field(0), row.number(1)), SQLNumeric::OWN_SCALE, row.scale);
    }
    return row.source == "double" ? value.fromDouble(row.floating<double>(), row.scale)
                                  : value.fromFloat(row.floating<float>(), row.scale);
}

Corvane_Retcode read(const KnownNumber& row, Decimal& value) {
    if (row.source == "text") {
        return value.fromString(row.input);
    }
    if (row.source == "numeric") {
        return SQLNumeric::numericToDecimal(value, numericOf(row.field(0), 99), row.number(1));
    }
    bool failed = false;
    if (row.source == "packed") {
        const auto bytes = fromHex(row.field(0));
        failed = !value.fromPackedDecimal(bytes.data(), bytes.size(), row.number(1), row.number(2));
    } else {
        value =
            row.source == "double" ? Decimal(row.floating<double>(), failed) : Decimal(row.floating<float>(), failed);
    }
    return failed ? CORVANE_OVERFLOW : CORVANE_OK;
}

TEST(NumberValues, AgreeWithPythonAtEveryScale) {
    const auto rows = knownNumbers();
    ASSERT_GT(rows.size(), 500U);
    for (const KnownNumber& row : rows) {
        SCOPED_TRACE(row.source + " " + row.input + " at " + std::to_string(row.scale));
        Fixed16 fixed;
        Decimal decimal;
        SQL_NUMERIC_STRUCT numeric{};
        EXPECT_EQ(shown(read(row, fixed), fixed), row.fixed);
        EXPECT_EQ(shown(read(row, decimal), decimal), row.decimal);
        if (row.decimal != "-") {
            EXPECT_EQ(shown(SQLNumeric::decimalToNumeric(numeric, decimal, 38, row.scale), numeric), row.numeric);
        }
    }
}

TEST(Magnitude, CountsAndWritesDigitsAroundEveryPowerOfTenAndOfTwo) {
    std::vector<Magnitude> values(POWERS_OF_TEN.begin(), POWERS_OF_TEN.end());
    for (unsigned bit = 0; bit < 128; ++bit) {
        values.push_back(Magnitude{1} << bit);
    }
    values.push_back(~Magnitude{0});
    for (const Magnitude power : values) {
        for (const Magnitude value : {power - 1, power}) {
            EXPECT_EQ(DigitText(value).view(), digitsOf(value));
            EXPECT_EQ(digitCount(value), value == 0 ? 0 : std::ssize(digitsOf(value)));
        }
    }
}

TEST(NumberText, EachReaderHasItsOwnGrammar) {
    struct Row {
        std::string text;
        bool valid;
        std::string fixedAtScale2, decimal, numeric;
    };
    for (const Row& row : std::initializer_list<Row>{
             {" \t-0012.3400\n", true, "-1234", "-123400e-4", "-1234"},
             {"+.5e-1", true, "5", "5e-2", "bad"},
             {"7.E2", true, "70000", "7e2", "bad"},
             {"5.", true, "500", "5e0", "5"},
             {",5", true, "bad", "bad", "bad"},
             {"-0", true, "0", "0e0", "0"},
             {"-0.0", true, "0", "0e0", "-0"},
             {"", false, "bad", "bad", "bad"},
             {"  ", false, "bad", "bad", "bad"},
             {"-", false, "bad", "bad", "bad"},
             {"- 5", false, "bad", "bad", "bad"},
             {".", false, "0", "0e0", "0"},
             {"E5", false, "0", "bad", "bad"},
             {"1.5   E2", false, "15000", "15e1", "bad"},
             {"1 E" + std::string(39, '0'), false, "100", "-", "bad"},
             {"1E", false, "bad", "bad", "bad"},
             {"1E+", false, "bad", "bad", "bad"},
             {"1E ", false, "100", "bad", "bad"},
             {"1.2.3", false, "bad", "bad", "bad"},
             {"12\0x\xE9"s, false, "1200", "12e0", "12"},
             {"\0"s + "12", false, "bad", "bad", "bad"},
             {"inf", false, "bad", "bad", "bad"},
             {"1E-32767", true, "0", "0e0", "bad"},
             {"1E-32768", true, "-", "0e0", "bad"},
             {"123E-6178", true, "0", "1e-6176", "bad"},
             {"1E6113", true, "-", "100e6111", "bad"},
             {"1E6145", true, "-", "-", "bad"},
             {"1E" + NINES_38, true, "-", "-", "bad"},
             {NINES_38 + ".9", true, "-", NINES_34 + "e4", NINES_38},
             {NINES_38 + "9", true, "-", NINES_34 + "e5", "-"},
         }) {
        SCOPED_TRACE(row.text);
        Fixed16 fixed;
        Decimal decimal;
        SQL_NUMERIC_STRUCT numeric{};
        EXPECT_EQ(isValidDecimalNumberString(row.text), row.valid);
        EXPECT_EQ(shown(fixed.fromString(row.text, 2), fixed), row.fixedAtScale2);
        EXPECT_EQ(shown(decimal.fromString(row.text), decimal), row.decimal);
        EXPECT_EQ(shown(SQLNumeric::asciiStringToNumeric(numeric, row.text), numeric), row.numeric);
    }
}

TEST(NumberText, RoundsOnceHoweverLongTheTextIs) {
    const auto nearest = [](const std::string& text) { return SignificantDigits(scanNumber(text)).nearest<double>(); };
    const std::string midpoint = "9007199254740993." + std::string(900, '0');
    EXPECT_EQ(nearest(midpoint), 0x1p53);
    EXPECT_EQ(nearest(midpoint + "1"), 0x1p53 + 2);
    EXPECT_EQ(nearest("0." + std::string(5000, '0') + "1e5001"), 1);
    EXPECT_EQ(nearest("4.9e-324"), std::numeric_limits<double>::denorm_min());
    EXPECT_EQ(nearest("2e-324"), 0);
    EXPECT_EQ(nearest("1.8e308"), ENDLESS);
    EXPECT_EQ(nearest("1e" + NINES_38), ENDLESS);
    EXPECT_EQ(nearest("1e-" + NINES_38), 0);
}

TEST(Fixed16, TakesItsSeparatorBesideTheFullStop) {
    for (const auto& [text, separator, expected] :
         {std::tuple{"1,5"s, ',', "15"}, {"1.5", ',', "15"}, {"1\0005"s, '\0', "10"}, {"1\2675", '\267', "bad"}}) {
        Fixed16 value;
        EXPECT_EQ(shown(value.fromString(text, 1, separator), value), expected) << text;
    }
}

TEST(Fixed16, NeverWraps) {
    Fixed16 value;
    EXPECT_EQ(shown(value.fromString("12.5E-2", 38), value), "125" + std::string(35, '0'));
    EXPECT_EQ(value.fromString(NINES_38 + "9.5", 0), CORVANE_OVERFLOW);
    EXPECT_EQ(shown(value.fromPackedDecimal("\x05\x0C", 3, 2, 38), value), "5" + std::string(37, '0'));
    EXPECT_EQ(shown(value.fromODBCNumeric(numericOf("1", 0), 0, 38), value), "1" + std::string(38, '0'));
    EXPECT_EQ(value.fromODBCNumeric(numericOf("4", 0), 0, 38), CORVANE_OVERFLOW);
    EXPECT_EQ(value.fromODBCNumeric(numericOf("4", 0), INT_MIN, 38), CORVANE_OVERFLOW);
    EXPECT_EQ(shown(value.fromODBCNumeric(numericOf("4", 0), INT_MAX, 38), value), "0");
    EXPECT_EQ(value.fromODBCNumeric(numericOf(digitsOf(SIGNED_LIMIT), 0), 30, 0), CORVANE_OVERFLOW);
    for (const Decimal& unusual : {Decimal::infinity(true), Decimal::notANumber(), NULL_FORM, SECOND_INFINITY}) {
        EXPECT_EQ(value.fromBid(unusual, 0, false), CORVANE_OVERFLOW);
    }
    EXPECT_EQ(value.fromDouble(ENDLESS, 0), CORVANE_OVERFLOW);
    EXPECT_EQ(value.fromDouble(1, 39), CORVANE_NOT_OK);

    SQL_NUMERIC_STRUCT numeric = numericOf("0", 1);
    EXPECT_EQ(fixedOf("4" + std::string(37, '0')).to(numeric, 0), CORVANE_OVERFLOW);
    EXPECT_EQ(shown(fixedOf("-1299").to(numeric, 3), numeric), "-12");
}

TEST(Fixed16, CutsOrRoundsDigits) {
    for (const auto& [text, exponent, round, expected] : {std::tuple{"12350"s, -2, false, "123"s},
                                                          {"12350", -2, true, "124"},
                                                          {"12349", -2, true, "123"},
                                                          {"5", -1, true, "1"},
                                                          {"5", -2, true, "0"},
                                                          {"00" + NINES_38, 0, false, NINES_38},
                                                          {"0", INT_MAX, false, "0"},
                                                          {"1", 38, false, "-"},
                                                          {NINES_38 + "5", -1, true, "-"},
                                                          {NINES_38 + "95", -1, false, "-"}}) {
        std::vector<std::uint8_t> digits;
        for (const char digit : text) {
            digits.push_back(static_cast<std::uint8_t>(digit - '0'));
        }
        Fixed16 value;
        EXPECT_EQ(shown(value.fromDigits(digits.data(), static_cast<int>(digits.size()), exponent, round), value),
                  expected);
    }
}

TEST(Fixed16, BecomesADecimalOf34DigitsWithoutTrailingZeros) {
    for (const auto& [unscaled, expected] : TextRows{{"-1500", "-15e0"},
                                                     {"0", "0e-2"},
                                                     {NINES_34 + "9", NINES_34 + "e-1"},
                                                     {std::string(33, '1') + "45", std::string(33, '1') + "5e-1"}}) {
        Decimal decimal;
        EXPECT_EQ(shown(fixedOf(unscaled).to(decimal, 2), decimal), expected);
    }
    std::uint64_t narrow = 0;
    EXPECT_EQ(Fixed16(700).toDPD64(&narrow, 2), CORVANE_OK);
    EXPECT_EQ(narrow, 0x2238000000000007U);
    EXPECT_EQ(Fixed16(700).toSmallDecimal(&narrow, 39), CORVANE_NOT_OK);
}

TEST(Fixed16, BecomesAFloatOnlyInsideTheNormalRange) {
    double wide = 0;
    float narrow = 1;
    EXPECT_EQ(Fixed16(-12345).to(wide, 2), CORVANE_OK);
    EXPECT_EQ(wide, -123.45);
    EXPECT_EQ(Fixed16(1).to(narrow, 38), CORVANE_OVERFLOW);
    EXPECT_EQ(Fixed16(0).to(narrow, 38), CORVANE_OK);
    EXPECT_EQ(narrow, 0);
}

TEST(Fixed16, WidensCountsAndPrintsTheMostNegativeValues) {
    EXPECT_EQ(printed(Fixed12{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80}}), "-39614081257132168796771975168");
    EXPECT_TRUE(Fixed8{INT64_MIN}.hasMoreDigitThan(18));
    EXPECT_FALSE(Fixed8{INT64_MIN}.hasMoreDigitThan(19));
    EXPECT_TRUE(Fixed16().hasMoreDigitThan(0));

    const Fixed16 lowest(static_cast<Fixed16::Integer>(SIGNED_LIMIT));
    std::uint8_t digits[Fixed16::MAX_DIGITS];
    char text[Fixed16::STRING_SIZE];
    std::int64_t length = 0;
    EXPECT_EQ(lowest.getDigits(digits), 39);
    EXPECT_EQ(digits[38], 8);
    EXPECT_EQ(lowest.toString(text, &length, true, 38), CORVANE_OK);
    EXPECT_STREQ(text, "-1.70141183460469231731687303715884105728");
    EXPECT_EQ(Fixed16(-50).toString({text, 6}, &length, true, 3), CORVANE_DATA_TRUNC);
    EXPECT_STREQ(text, "-0.05");
    EXPECT_EQ(length, 6);
}

TEST(Decimal, ReadsPackedValues) {
    for (const auto& [hex, precision, expected] : {std::tuple{"00 12 3D"s, 5, "-123e-1"s},
                                                   {"F0 12 5C", 4, "125e-1"},
                                                   {"00 12 5C", 4, "125e-1"},
                                                   {"7F", 0, "7e-1"},
                                                   {"00 00", 3, "0e0"},
                                                   {"00 0B", 3, "-0e-1"},
                                                   {"00 01", 3, "bad"},
                                                   {"F0 00", 2, "bad"},
                                                   {"1A 2C", 3, "bad"},
                                                   {NINES_34 + "0000000C", 41, NINES_34 + "e6"},
                                                   {NINES_34 + "0000001C", 41, "bad"},
                                                   {NINES_34 + "1C", 35, "bad"}}) {
        const auto bytes = fromHex(hex);
        Decimal value;
        const bool read = value.fromPackedDecimal(bytes.data(), bytes.size(), precision, 1);
        EXPECT_EQ(shown(read ? CORVANE_OK : CORVANE_NOT_OK, value), expected) << hex;
    }
}

TEST(Decimal, KeepsSevenPlacesOfAFloatAndSeventeenDigitsOfADouble) {
    bool failed = true;
    EXPECT_EQ(Decimal(1e-10F, failed), decimalOf("0e-7"));
    EXPECT_EQ(Decimal(-0.0, failed), decimalOf("-0e-17"));
    EXPECT_EQ(Decimal(0.1, failed), decimalOf("10000000000000001e-17"));
    EXPECT_FALSE(failed);
    for (const float value : {1.1e27F, std::nanf(""), std::numeric_limits<float>::infinity()}) {
        std::ignore = Decimal(value, failed = false);
        EXPECT_TRUE(failed) << value;
    }
}

TEST(Decimal, ChangesItsEncoding) {
    std::uint8_t bytes[16];
    Decimal value = decimalOf("12345e-2");
    value.toDPD128(bytes);
    EXPECT_EQ(toHex(bytes, 16), "C5 49 00 00 00 00 00 00 00 00 00 00 00 80 07 22");
    Decimal back;
    EXPECT_EQ(shown(back.fromDPD128(bytes), back), "12345e-2");
    EXPECT_EQ(shown(back.fromDPD64(fromHex("07 00 00 00 00 00 38 22").data()), back), "7e0");
    EXPECT_EQ(shown(back.fromSmallDecimal(fromHex("FF FF C0 6F F2 86 73 6C").data()), back), "9999999999999999e0");
    EXPECT_EQ(decimalOf("1e385").toSmallDecimal(bytes), CORVANE_OVERFLOW);
    EXPECT_EQ(decimalOf("1e385").toDPD64(bytes), CORVANE_OVERFLOW);
}

TEST(Decimal, NormalizesUpToTheHighestExponent) {
    for (const auto& [before, after] : TextRows{{"-1500e-2", "-15e0"}, {"0e5", "0e5"}, {"1000e6110", "100e6111"}}) {
        Decimal value = decimalOf(before);
        value.normalizeMantissa();
        EXPECT_EQ(value, decimalOf(after));
    }
}

TEST(Decimal, HasThreeTexts) {
    struct Row {
        Decimal value;
        std::string simple, trace, fixed;
    };
    const std::string longest = "-0.10384593717069655257060992658440191E-6141";
    for (const Row& row : std::initializer_list<Row>{
             {decimalOf("-15e-1"), "-0.15E1", "-0.15E1", "-1.5"},
             {decimalOf("15e1"), "0.15E3", "0.15E3", "150"},
             {decimalOf("15e-3"), "0.15E-1", "0.15E-1", "0.015"},
             {decimalOf("-0e5"), "0", "-0.E5", "0"},
             {Decimal::fromWords(0x8001FFFFFFFFFFFF, ~0ULL), longest, longest, "-0." + std::string(41, '0')},
             {Decimal::infinity(true), "-inf", "-inf", "-inf"},
             {SECOND_INFINITY, "inf", "inf", "inf"},
             {Decimal::notANumber(), "NaN", "NaN", "NaN"},
             {NULL_FORM, "null", "null", "null"},
         }) {
        char text[Decimal::SIMPLE_STRING_SIZE];
        EXPECT_EQ(row.value.toSimpleString(text), row.simple);
        EXPECT_EQ(printed(row.value), row.trace);
        EXPECT_EQ(row.value.toFixedString(text), row.fixed);
    }
}

TEST(SQLNumeric, KeepsToTheLimitsOfBothSides) {
    for (const auto& [magnitude, scale, expected] : {std::tuple{"1"s, -6111, "1e6111"s},
                                                     {"1", -6112, "-"},
                                                     {"-1234", 6178, "-12e-6176"},
                                                     {"-1234", INT_MAX, "0e0"},
                                                     {"1" + std::string(34, '0'), 0, "1e34"},
                                                     {"1" + std::string(33, '0') + "1", 0, "-"},
                                                     {"2" + std::string(34, '0'), 0, "-"}}) {
        Decimal value;
        EXPECT_EQ(shown(SQLNumeric::numericToDecimal(value, numericOf(magnitude, 0), scale), value), expected);
    }
    SQL_NUMERIC_STRUCT numeric{};
    EXPECT_EQ(SQLNumeric::decimalToNumeric(numeric, decimalOf("125e-2"), 99, 1), CORVANE_DATA_TRUNC);
    EXPECT_EQ(toHex(&numeric, 5), "26 01 01 0C 00");
    EXPECT_EQ(SQLNumeric::decimalToNumeric(numeric, decimalOf("-1e128"), 5, SQLNumeric::OWN_SCALE), CORVANE_OK);
    EXPECT_EQ(toHex(&numeric, 5), "05 80 00 01 00");
    EXPECT_EQ(SQLNumeric::decimalToNumeric(numeric, decimalOf("1e129"), 5, SQLNumeric::OWN_SCALE), CORVANE_OVERFLOW);
    EXPECT_EQ(SQLNumeric::decimalToNumeric(numeric, Decimal::notANumber(), 5, 0), CORVANE_OVERFLOW);
    EXPECT_EQ(SQLNumeric::asciiStringToNumeric(numeric, "-0012.3400"), CORVANE_OK);
    EXPECT_EQ(toHex(&numeric, 5), "26 02 00 D2 04");
}

TEST(DoubleToString, ChoosesItsFormByValueBoundsAndRoom) {
    struct Row {
        double value;
        int digits;
        std::size_t size;
        const char* text;
    };
    for (const Row& row : std::initializer_list<Row>{
             {123.456, 6, 128, "123.456"},
             {100, 6, 128, "100.000"},
             {-2.5, 3, 128, "-2.50"},
             {0.000123456, 6, 128, "0.000123456"},
             {123456, 6, 128, "1.23456e+5"},
             {12345.678, 17, 128, "12345.67800000000"},
             {0.5, 6, 128, "0.500000"},
             {0.1, 17, 128, "0.1000000000000000"},
             {1.5e-20, 6, 128, "0.150000e-19"},
             {-ENDLESS, 6, 128, "-0.Infinity"},
             {-0.000123456, 6, 12, "-0.12345e-3"},
             {123.456, 6, 8, "123.456"},
             {123.456, 6, 7, nullptr},
             {1e300, 6, 6, nullptr},
             {1, 1, 128, nullptr},
         }) {
        std::vector<char> buffer(row.size, 'x');
        EXPECT_STREQ(support::UC::doubleToString(row.value, row.digits, buffer.data(), row.size, 1e-15, 1e15),
                     row.text);
    }
}

}  // namespace
