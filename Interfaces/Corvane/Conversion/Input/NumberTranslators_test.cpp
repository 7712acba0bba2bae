#include <clocale>
#include <cmath>
#include <limits>
#include <random>

#include "Interfaces/Corvane/Conversion/Input/NumberRules.hpp"
#include "Interfaces/Corvane/Conversion/TranslatorTraceFixture.hpp"
#include "testing/api_fixture.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/known_numbers.hpp"
#include "testing/locales.hpp"

namespace {

using namespace testing;
using namespace std::string_literals;
using Corvane::Decimal;
using Corvane::Conversion::usualInteger;

using Type = Communication::Protocol::DataTypeCodeEnum;

constexpr double ENDLESS = std::numeric_limits<double>::infinity();
const double NO_NUMBER = std::nan("");
const std::string NINES_38(38, '9');

// ---- Host values

HostInput int1(std::int8_t value) {
    return HostInput::of(CORVANE_HOSTTYPE_INT1, value);
}
HostInput int4(std::int32_t value) {
    return HostInput::of(CORVANE_HOSTTYPE_INT4, value);
}
HostInput int8(std::int64_t value) {
    return HostInput::of(CORVANE_HOSTTYPE_INT8, value);
}
HostInput uint2(std::uint16_t value) {
    return HostInput::of(CORVANE_HOSTTYPE_UINT2, value);
}
HostInput uint8(std::uint64_t value) {
    return HostInput::of(CORVANE_HOSTTYPE_UINT8, value);
}
HostInput float4(float value) {
    return HostInput::of(CORVANE_HOSTTYPE_FLOAT, value);
}
HostInput float8(double value) {
    return HostInput::of(CORVANE_HOSTTYPE_DOUBLE, value);
}
HostInput ascii(std::string_view text) {
    return HostInput::bytes(CORVANE_HOSTTYPE_ASCII, text);
}
HostInput ucs2(std::string_view text) {
    return HostInput::text(CORVANE_HOSTTYPE_UCS2_LE, text);
}
HostInput binary(std::string_view bytes) {
    return HostInput::bytes(CORVANE_HOSTTYPE_BINARY, bytes);
}
HostInput numeric(std::string_view magnitude, int scale) {
    return HostInput::of(CORVANE_HOSTTYPE_NUMERIC, numericOf(magnitude, scale));
}
HostInput decfloat(const Decimal& value) {
    return HostInput::of(CORVANE_HOSTTYPE_DECFLOAT_INTEL, value);
}
HostInput decfloat(const std::string& text) {
    return decfloat(decimalOf(text));
}
HostInput packed(std::string_view hex, int precision, int scale) {
    return HostInput::packed(hex, precision, scale);
}

// ---- What is sent

template <class T>
std::string bytesOf(const T& value, std::size_t size = sizeof(T)) {
    return toHex(&value, size);
}
std::string tinyInt(std::uint8_t value) {
    return "01 " + bytesOf(value);
}
std::string smallInt(std::int16_t value) {
    return "02 " + bytesOf(value);
}
std::string integer(std::int32_t value) {
    return "03 " + bytesOf(value);
}
std::string bigInt(std::int64_t value) {
    return "04 " + bytesOf(value);
}
std::string real(float value) {
    return "06 " + bytesOf(value);
}
std::string doubled(double value) {
    return "07 " + bytesOf(value);
}
std::string decimal(const std::string& text) {
    return "05 " + bytesOf(decimalOf(text));
}
std::string encryptedDecimal(const std::string& text) {
    return "encrypted " + bytesOf(decimalOf(text));
}

std::string fixed(Type type, std::string_view unscaled) {
    return bytesOf(type) + " " +
           bytesOf(integer128(unscaled), type == Type::FIXED8    ? 8
                                         : type == Type::FIXED12 ? 12
                                                                 : 16);
}

const std::string IS_FALSE = "1C 00";
const std::string IS_UNKNOWN = "1C 01";
const std::string IS_TRUE = "1C 02";

Column scaled(Type type, int scale) {
    return {type, 38, static_cast<std::uint16_t>(scale)};
}
Column deterministic(Type type) {
    return {type, 5, 2, Column::Deterministic};
}
Column randomized(Type type) {
    return {type, 5, 2, Column::Random};
}

class NumbersIn : public TranslatorFixture {
protected:
    template <class Input>
    struct Row {
        Column column;
        Input input;
        std::string outcome;
        std::string errorEnd = {};
    };

    void check(const Column& column, const HostInput& input, const std::string& expected,
               const std::string& errorEnd = {}) {
        SCOPED_TRACE("host type " + std::to_string(input.type) + ": " +
                     toHex(input.content.data(), input.content.size()) + " into type " +
                     std::to_string(static_cast<int>(column.type)) + ", scale " + std::to_string(column.scale));
        EXPECT_EQ(send(column, input), expected);
        EXPECT_THAT(errorText(), EndsWith(errorEnd));
    }
    void checkValues(std::initializer_list<Row<HostInput>> rows) {
        for (const auto& row : rows) {
            check(row.column, row.input, row.outcome, row.errorEnd);
        }
    }
    /// In all seven encodings.
    void checkTexts(std::initializer_list<Row<std::string>> rows) {
        for (const auto& row : rows) {
            for (const Corvane_HostType type : TEXT_HOST_TYPES) {
                check(row.column, HostInput::text(type, row.input), row.outcome, row.errorEnd);
            }
        }
    }
};

// ---- TINYINT to DOUBLE

TEST_F(NumbersIn, BothEndsOfEveryIntegerRangePassAndTheNextValuesFail) {
    struct Range {
        Type type;
        std::size_t size;
        std::string below, lowest, highest, above;
    };
    for (const Range& range : {Range{Type::TINYINT, 1, "-1", "0", "255", "256"},
                               Range{Type::SMALLINT, 2, "-32769", "-32768", "32767", "32768"},
                               Range{Type::INT, 4, "-2147483649", "-2147483648", "2147483647", "2147483648"},
                               Range{Type::BIGINT, 8, "-9223372036854775809", "-9223372036854775808",
                                     "9223372036854775807", "9223372036854775808"}}) {
        for (const std::string& text : {range.below, range.lowest, range.highest, range.above}) {
            const bool fits = text == range.lowest || text == range.highest;
            const auto value = static_cast<__int128>(integer128(text));
            const std::string expected =
                fits ? bytesOf(range.type) + " " + bytesOf(value, range.size) : "error ConversionFailedWithReason";
            const std::string shown = fits ? "" : "'" + text + "')";
            checkTexts({{{range.type}, text, expected, shown}});
            checkValues({{{range.type}, numeric(text, 0), expected},
                         {{range.type}, decfloat(text + "9e-1"), value == 0 ? tinyInt(0) : expected}});
            if (value >= 0) {
                check({range.type}, uint8(static_cast<std::uint64_t>(value)), expected, shown);
            }
            if (value >= INT64_MIN && value <= INT64_MAX) {
                check({range.type}, int8(static_cast<std::int64_t>(value)), expected, shown);
            }
            if (range.type != Type::BIGINT) {
                check({range.type}, float8(static_cast<double>(value)), expected);
            }
        }
    }
}

TEST_F(NumbersIn, BinaryNumbersAreTestedBeforeTheyAreCutOrRounded) {
    checkValues({
        {{Type::SMALLINT}, int1(-2), "02 FE FF"},
        {{Type::INT}, uint2(65535), integer(65535)},
        {{Type::REAL}, uint8((1ULL << 63U) + (1ULL << 39U) + 1), real(0x1p63F + 0x1p40F)},
        {{Type::DOUBLE}, int8((1LL << 53U) + 1), doubled(0x1p53)},
        {{Type::TINYINT}, float8(255.5), "error ConversionFailedWithReason", "'255.5')"},
        {{Type::TINYINT}, float8(-0.5), "error ConversionFailedWithReason"},
        {{Type::TINYINT}, float8(-0.0), tinyInt(0)},
        {{Type::SMALLINT}, float8(-1.9), smallInt(-1)},
        {{Type::SMALLINT}, float8(1234567), "error ConversionFailedWithReason", "'1.23457e+06')"},
        {{Type::INT},
         float4(0x1p31F),
         "error ConversionFailedWithReason",
         "FLOAT to INT failed (provided number of out range '2.14748e+09')"},
        {{Type::BIGINT}, float8(0x1p63 - 0x1p10), bigInt(INT64_MAX - 1023)},
        {{Type::BIGINT}, float8(-0x1p63), bigInt(INT64_MIN)},
        {{Type::BIGINT}, float8(0x1p63), "error ConversionFailedWithReason"},
        {{Type::BIGINT}, float8(NO_NUMBER), "error ConversionFailedWithReason", "'nan')"},
        {{Type::REAL}, float8(3.4028234663852886e38), real(std::numeric_limits<float>::max())},
        {{Type::REAL}, float8(3.4028235e38), "error ConversionFailedWithReason"},
        {{Type::REAL}, float8(-1e-300), real(-0.0F)},
        {{Type::DOUBLE}, float4(0.1F), doubled(0.1F)},
        {{Type::DOUBLE}, float8(-ENDLESS), "error ConversionFailedWithReason", "'-inf')"},
        {{.type = Type::TINYINT, .name = "AGE"},
         int4(300),
         "error ConversionFailedWithReasonNamed",
         "Conversion of parameter/column (1:\"AGE\") from data type INT4 to TINYINT failed (provided number of out "
         "range '300')"},
        {{Type::INT}, binary("1"), "error ConversionNotSupported"},
    });
}

TEST_F(NumbersIn, DecimalsAreCutBeforeTheyAreTested) {
    checkValues({
        {{Type::SMALLINT}, HostInput::hex(CORVANE_HOSTTYPE_PACKED_8_3, "00 00 00 00 12 34 56 7D"), smallInt(-1234)},
        {{Type::BIGINT},
         HostInput::hex(CORVANE_HOSTTYPE_PACKED_15_3, "00 00 00 09 22 33 72 03 68 54 77 58 07 99 9C"),
         bigInt(INT64_MAX)},
        {{Type::BIGINT},
         HostInput::hex(CORVANE_HOSTTYPE_KZMTIMESTAMP, "02 02 40 13 12 35 95 9C"),
         bigInt(20240131235959)},
        {{Type::DOUBLE}, packed("F0 12 5C", 4, 1), doubled(12.5)},
        {{Type::INT}, numeric("12345", 2).withScale(-2), integer(1234500)},
        {{Type::INT}, HostInput::hex(CORVANE_HOSTTYPE_DECFLOAT_IBM, "07 00 00 00 00 00 38 22"), integer(7)},
        {{Type::TINYINT}, decfloat("-5e-1"), "error ConversionFailedWithReason", "'-0.5E0')"},
        {{Type::TINYINT}, decfloat("300e0"), "error ConversionFailedWithReason", "'0.300E3')"},
        {{Type::TINYINT}, decfloat("-0e0"), tinyInt(0)},
        {{Type::BIGINT}, decfloat("1e6000"), "error ConversionFailedWithReason"},
        {{Type::DOUBLE}, decfloat("-0e0"), doubled(0)},
        {{Type::DOUBLE}, decfloat("1e-400"), doubled(0)},
        {{Type::DOUBLE}, decfloat("-1e400"), "error ConversionFailedWithReason", "'-inf')"},
        {{Type::REAL}, decfloat("100000005960464477539062500000001e-32"), real(1)},
        {{Type::REAL}, decfloat("34028235e31"), real(std::numeric_limits<float>::max())},
        {{Type::REAL}, decfloat("34028236e31"), "error ConversionFailedWithReason", "'inf')"},
        {{Type::INT}, decfloat(Decimal::notANumber()), "error ConversionFailedWithReason", "'NaN')"},
        {{Type::REAL},
         decfloat(Decimal::fromWords(0x7000000000000000, 0)),
         "error ConversionFailedWithReason",
         "'null')"},
    });
}

TEST_F(NumbersIn, TextIsScaledExactlyAndCutBeforeItIsTested) {
    checkTexts({
        {{Type::INT}, " \t+1.5e3\n ", integer(1500)},
        {{Type::INT}, "-12345e-2", integer(-123)},
        {{Type::INT}, "1,000", integer(1)},
        {{Type::INT}, std::string(300, '0') + "7", integer(7)},
        {{Type::INT}, "0e99999999999", integer(0)},
        {{Type::INT}, "1e-99999999999", integer(0)},
        {{Type::BIGINT}, "9007199254740993e0", bigInt(9007199254740993)},
        {{Type::TINYINT}, "255.5", tinyInt(255)},
        {{Type::TINYINT}, "-0.5", tinyInt(0)},
        {{Type::TINYINT}, "3e2", "error ConversionFailedWithReason", "'300')"},
        {{Type::TINYINT}, "1e19", "error ConversionFailedWithReason", "'1e19')"},
        {{Type::DOUBLE}, "1,5e3", doubled(1500)},
        {{Type::DOUBLE}, "-0", doubled(-0.0)},
        {{Type::DOUBLE}, "-1e-400", doubled(-0.0)},
        {{Type::DOUBLE}, "-1e309", "error ConversionFailedWithReason", "'-1e309')"},
        {{Type::REAL}, "1.00000005960464477539062500000001", real(1 + 0x1p-23F)},
        {{Type::REAL}, "3.5e38", "error ConversionFailedWithReason", "'3.5e38')"},
    });
    for (const std::string text : {"", "+", "1 2", ".", "1e+", "1 e2", "0x10", "inf", "TRUE"}) {
        checkTexts({{{Type::SMALLINT},
                     text,
                     "error InvalidNumberStringWithValue",
                     "not a valid number string '" + text + "')"}});
    }
    checkValues({
        {{Type::INT}, ascii("12345").withIndicator(3), integer(123)},
        {{Type::INT}, ascii("42\0x"s).withIndicator(CORVANE_NTS), integer(42)},
        {{Type::INT}, ascii("7\0009"s), "error InvalidNumberStringWithValue"},
        {{Type::INT}, ucs2("7\0009"s), integer(7)},
        {{Type::INT}, ucs2("123").withIndicator(5), integer(12)},
        {{Type::INT}, HostInput::text(CORVANE_HOSTTYPE_UCS2_BE, u"\u0131"), "error InvalidNumberStringWithValue"},
    });
    send({Type::INT}, ascii(std::string(3000, '9')));
    EXPECT_THAT(errorText(), AllOf(HasSubstr("out range '999"), EndsWith("999")));
}

TEST(NumberRules, OnlyDigitsMakeAUsualInteger) {
    const std::string text = "123456789012345678";
    for (std::size_t length = 1; length <= text.size(); ++length) {
        const std::string digits = text.substr(0, length);
        EXPECT_EQ(usualInteger(digits), std::stoll(digits));
        EXPECT_EQ(usualInteger("-" + digits), -std::stoll(digits));
        for (int other = 0; other < 256; ++other) {
            std::string changed = digits;
            changed[length / 2] = static_cast<char>(other);
            EXPECT_EQ(usualInteger(changed).has_value(), other >= '0' && other <= '9');
        }
    }
}

TEST_F(NumbersIn, TextGivesTheBitsOfTheCLibraryInEveryLocale) {
    std::mt19937 dice(1);
    std::vector<std::tuple<std::string, double, float>> rows;
    for (int row = 0; row < 2000; ++row) {
        std::string text(1 + dice() % 25, '0');
        std::ranges::generate(text, [&] { return static_cast<char>('0' + dice() % 10); });
        const int range = row % 2 == 0 ? 50 : 330;
        text.insert(dice() % (text.size() + 1), ".");
        text =
            (dice() % 2 == 0 ? "-" : "") + text + "e" + std::to_string(static_cast<int>(dice() % (2 * range)) - range);
        rows.emplace_back(text, std::strtod(text.c_str(), nullptr), std::strtof(text.c_str(), nullptr));
    }
    const UncheckedLeaks unchecked;
#ifdef _WIN32
    ASSERT_NE(std::setlocale(LC_NUMERIC, "German"), nullptr);
#else
    ASSERT_NE(std::setlocale(LC_NUMERIC, "de_DE.UTF-8"), nullptr);
#endif
    for (const auto& [text, wide, narrow] : rows) {
        EXPECT_EQ(send({Type::DOUBLE}, ascii(text)),
                  std::isinf(wide) ? "error ConversionFailedWithReason" : doubled(wide))
            << text;
        EXPECT_EQ(send({Type::REAL}, ascii(text)),
                  std::isinf(narrow) ? "error ConversionFailedWithReason" : real(narrow))
            << text;
    }
    check({Type::TINYINT}, float8(255.5), "error ConversionFailedWithReason", "'255.5')");
    std::setlocale(LC_NUMERIC, "C");
}

TEST_F(NumbersIn, TinyIntTakesTruthValuesUpToDataFormat6) {
    connection.dataFormatVersion = 6;
    checkTexts({
        {{Type::TINYINT}, "true", tinyInt(1)},
        {{Type::TINYINT}, "False", tinyInt(0)},
        {{Type::TINYINT}, "UNKNOWN", "81"},
        {randomized(Type::TINYINT), "unknown", "encrypted 00"},
        {deterministic(Type::TINYINT), "unknown", "8D"},
        {{Type::TINYINT}, "TRU", "error InvalidNumberStringWithValue"},
        {{Type::TINYINT}, " TRUE", "error InvalidNumberStringWithValue"},
    });
    reset();
    ASSERT_EQ(part.addParameter(Type::TINYINT, 1), Communication::Protocol::PI_OK);
    HostInput unknown = ascii("unknown");
    EXPECT_EQ(outcome(translatorFor({Type::TINYINT})->translateInput(part, unknown.binding(), item, 0, 0, 0)),
              "error ConversionFailed");
    connection.dataFormatVersion = 7;
    checkTexts({{{Type::TINYINT}, "TRUE", "error InvalidNumberStringWithValue"}});
}

// ---- BOOLEAN

TEST_F(NumbersIn, BooleanTakesBeginningsOfWordsAndTestsNumbersForZero) {
    const Column column = {Type::BOOLEAN};
    checkTexts({{column, "t", IS_TRUE},
                {column, "FaLsE", IS_FALSE},
                {column, "unk", IS_UNKNOWN},
                {column, "1", IS_TRUE},
                {column, "0", IS_FALSE},
                {column, "1\0abc"s, IS_TRUE}});
    for (const std::string text : {"", "TRUEX", " true", "01", "2", "yes"}) {
        checkTexts(
            {{column, text, "error InvalidStringValue", "to BOOLEAN failed (Invalid string value: '" + text + "')"}});
    }
    checkValues({
        {column, ascii("TRUE "), "error InvalidStringValue"},
        {column, ucs2("TRUE "), IS_TRUE},
        {column, ascii("t\0"s), "error InvalidStringValue"},
        {column, binary("false"), IS_FALSE},
        {column, binary("\1"), "error InvalidStringValue"},
        {column, binary("t\0"s).withIndicator(std::nullopt).terminated(), "error InvalidStringValue"},
        {column, binary("1\0"s).withIndicator(CORVANE_NTS), "error InvalidLengthIndicator"},
        {column, binary("1").withIndicator(1LL << 32 | 1), "error InvalidLengthIndicator"},
        {column, binary("").withoutAddress(), "error InvalidStringValue"},
        {column, binary("").withIndicator(1).withoutAddress(), "error ConversionBufferNull"},
        {column, int8(1LL << 32), IS_TRUE},
        {column, uint2(0), IS_FALSE},
        {column, float8(0.5), IS_TRUE},
        {column, float8(NO_NUMBER), IS_TRUE},
        {column, float4(-0.0F), IS_FALSE},
        {column, packed("99 9D", 3, 3), IS_FALSE},
        {column, numeric("-10", 1), IS_TRUE},
        {column, decfloat("1e6000"), IS_TRUE},
        {column, decfloat("0e6000"), IS_FALSE},
        {column, decfloat(Decimal::infinity(true)), IS_TRUE},
        {column, decfloat(Decimal::notANumber()), "error ConversionFailed"},
        {column, decfloat("1e0").withIndicator(12), "error UnsupportedDecimalFloatLength",
         "length 16 of decimal float parameter/column (1)"},
    });
    EXPECT_EQ(sendPieces(column, {ascii("true")}), IS_TRUE);
}

// ---- FIXED

HostInput inputOf(const KnownNumber& row) {
    if (row.source == "packed") {
        return packed(row.field(0), row.number(1), row.number(2));
    }
    if (row.source == "numeric") {
        return numeric(row.field(0), 99).withScale(row.number(1));
    }
    if (row.source == "text") {
        return HostInput::text(TEXT_HOST_TYPES[row.input.size() % 7], row.input);
    }
    return row.source == "double" ? float8(row.floating<double>()) : float4(row.floating<float>());
}

TEST_F(NumbersIn, FixedAndBigIntAgreeWithPython) {
    for (const KnownNumber& row : knownNumbers()) {
        const bool isText = row.source == "text";
        const bool isFloating = row.source == "double" || row.source == "float";
        for (const auto& [type, bits] : {std::pair{Type::FIXED8, 63}, {Type::FIXED12, 95}, {Type::FIXED16, 127}}) {
            std::string expected = isText       ? "overflow NumericOverflowWithValue"
                                   : isFloating ? "error ConversionFailedWithReason"
                                                : "error NumericOverflow";
            if (row.fixed != "-") {
                const __int128 signs = static_cast<__int128>(integer128(row.fixed)) >> bits;
                expected = signs == 0 || signs == -1 ? fixed(type, row.fixed)
                           : isText                  ? expected
                                                     : "error NumericOverflowWithPrecision";
            }
            check(scaled(type, row.scale), inputOf(row), expected);
            if (isText && type == Type::FIXED8) {
                const std::size_t letter = row.input.find('E');
                const int exponent = letter != std::string::npos ? std::stoi(row.input.substr(letter + 1)) : 0;
                check({Type::BIGINT}, ascii(row.input.substr(0, letter) + "E" + std::to_string(exponent + row.scale)),
                      expected == "overflow NumericOverflowWithValue" ? "error ConversionFailedWithReason"
                                                                      : "04" + expected.substr(2));
            }
        }
    }
}

TEST_F(NumbersIn, BothEndsOfEveryFixedWidthPassAndTheNextValuesFail) {
    const auto checkEnd = [this](Type type, const std::string& last, const std::string& beyond,
                                 const std::string& errorEnd) {
        checkTexts({{scaled(type, 2), last + "E-2", fixed(type, last)},
                    {scaled(type, 2), beyond + "E-2", "overflow NumericOverflowWithValue", beyond + "E-2'"}});
        checkValues({{scaled(type, 2), numeric(last, 2), fixed(type, last)},
                     {scaled(type, 2), numeric(beyond, 2), "error NumericOverflowWithPrecision", errorEnd}});
    };
    checkEnd(Type::FIXED8, "9223372036854775807", "9223372036854775808",
             "'92233720368547758.08', target precision 19, target scale 2");
    checkEnd(Type::FIXED8, "-9223372036854775808", "-9223372036854775809",
             "'-92233720368547758.09', target precision 19, target scale 2");
    checkEnd(Type::FIXED12, "39614081257132168796771975167", "39614081257132168796771975168",
             "1.68', target precision 28, target scale 2");
    checkEnd(Type::FIXED12, "-39614081257132168796771975168", "-39614081257132168796771975169",
             "1.69', target precision 28, target scale 2");
    checkTexts({{scaled(Type::FIXED16, 0), "-" + NINES_38, fixed(Type::FIXED16, "-" + NINES_38)},
                {scaled(Type::FIXED16, 0), "1E38", "overflow NumericOverflowWithValue"}});
    checkValues({
        {scaled(Type::FIXED8, 32767), int8(INT64_MIN), fixed(Type::FIXED8, "-9223372036854775808")},
        {scaled(Type::FIXED8, 32767), uint8(UINT64_MAX), "error NumericOverflowWithPrecision",
         "'18446744073709551615', target precision 19, target scale 0"},
        {scaled(Type::FIXED12, 38), numeric("-39614081257132168796771975169", 38), "error NumericOverflowWithPrecision",
         "'-0.0000000003961408125713216879677197516', target precision 28, target scale 38"},
        {scaled(Type::FIXED16, 38), int1(1), fixed(Type::FIXED16, "1" + std::string(38, '0'))},
        {scaled(Type::FIXED16, 0), decfloat(std::string(34, '9') + "e4"),
         fixed(Type::FIXED16, std::string(34, '9') + "0000")},
    });
}

TEST_F(NumbersIn, FixedNeverWrapsAndNeverSendsZeroInstead) {
    for (const Type type : {Type::FIXED8, Type::FIXED12, Type::FIXED16}) {
        checkValues({
            {scaled(type, 2), int4(-12345), fixed(type, "-1234500")},
            {scaled(type, 2), float8(-0.125), fixed(type, "-13")},
            {scaled(type, 2), float8(2.675), fixed(type, "267")},
            {scaled(type, 2), decfloat("-1999e-3"), fixed(type, "-199")},
            {scaled(type, 2), HostInput::hex(CORVANE_HOSTTYPE_PACKED_8_3, "00 00 00 00 00 00 00 00"), fixed(type, "0")},
            {scaled(type, 2), numeric("5", 0).withScale(INT32_MAX), fixed(type, "0")},
            {scaled(type, 37), int1(35), "error NumericOverflow"},
            {scaled(type, 38), numeric("4", 0), "error NumericOverflow"},
            {scaled(type, 0), decfloat("1e38"), "error NumericOverflow"},
            {scaled(type, 0), decfloat(Decimal::notANumber()), "error NumericOverflow"},
            {scaled(type, 0), decfloat(Decimal::infinity(false)), "error NumericOverflow"},
            {scaled(type, 0), float8(1e39), "error ConversionFailedWithReason", "'1e+39')"},
            {scaled(type, 0), float8(ENDLESS), "error ConversionFailedWithReason"},
            {scaled(type, 0), float4(std::nanf("")), "error ConversionFailedWithReason"},
            {scaled(type, 39), int4(5), "error InvalidNumericValue"},
            {scaled(type, 39), numeric("5", 0), "error InvalidNumericValue"},
            {scaled(type, 39), decfloat("5e0"), "error InvalidNumericValue"},
            {scaled(type, 39), float8(5), "error ConversionFailedWithReason"},
            {scaled(type, 39), ascii("5"), "error InvalidNumericValueWithValue"},
            {scaled(type, 39), packed(std::string(38, '0') + "5C", 39, 39), fixed(type, "5")},
        });
        checkTexts({
            {scaled(type, 2), " -12.349 ", fixed(type, "-1234")},
            {scaled(type, 2), "-0.001", fixed(type, "0")},
            {scaled(type, 2), "12\0xy"s, fixed(type, "1200")},
            {scaled(type, 2), "1,5", "error InvalidNumericValueWithValue", "value '1,5'"},
            {scaled(type, 2), "", "error InvalidNumericValueWithValue"},
            {scaled(type, 2), "1E-40000", "overflow NumericOverflowWithValue"},
        });
    }
    checkValues({
        {scaled(Type::FIXED8, 39), packed(std::string(18, '0') + std::string(21, '9') + "C", 39, 39),
         "error NumericOverflowWithPrecision", "'', target precision 19, target scale 39"},
        {scaled(Type::FIXED8, 0), ascii("1E "), fixed(Type::FIXED8, "1")},
        {scaled(Type::FIXED8, 0), ucs2("1E "), "error InvalidNumericValueWithValue"},
    });
}

// ---- DECIMAL

TEST_F(NumbersIn, PlainDecimalLeavesTheNumberToTheServer) {
    const Column column = {Type::DECIMAL, 5, 2};
    checkValues({
        {column, int4(100), "05 64 00 00 00 00 00 00 00 00 00 00 00 00 00 40 30"},
        {column, int8(INT64_MIN), decimal("-9223372036854775808e0")},
        {column, uint8(UINT64_MAX), decimal("18446744073709551615e0")},
        {column, HostInput::hex(CORVANE_HOSTTYPE_FLOAT, "01 00 80 7F"), "06 01 00 80 7F"},
        {column, float8(0.1), doubled(0.1)},
        {column, numeric("100", 0), decimal("1e2")},
        {column, numeric("-0", 0), decimal("-0e0")},
        {column, packed("10 0C", 3, 2), decimal("100e-2")},
        {column, packed(std::string(34, '9') + "0C", 35, 0), decimal(std::string(34, '9') + "e1")},
        {column, HostInput::hex(CORVANE_HOSTTYPE_DECFLOAT_INTEL, "FF FF C0 6F F2 86 73 6C"),
         decimal("9999999999999999e0")},
        {column, decfloat(Decimal::notANumber()), "05 " + bytesOf(Decimal::notANumber())},
        {column, ascii("x \0"s), "1D 03 78 20 00"},
        {column, ucs2("1.5  "), "1D 03 31 2E 35"},
        {column, ucs2("1\0002"s), "1D 01 31"},
        {column, ascii("").withoutAddress(), "1D 00"},
        {column, ascii("1").withIndicator(1LL << 32 | 1), "error PacketExhausted"},
    });
}

TEST_F(NumbersIn, EncryptedDecimalHasOneFormForEachSource) {
    for (const Column& column : {deterministic(Type::DECIMAL), randomized(Type::DECIMAL)}) {
        checkValues({
            {column, int4(1000000), encryptedDecimal("1e6")},
            {column, float4(123.456F), encryptedDecimal("1234560013e-7")},
            {column, float4(1e-8F), encryptedDecimal("0e-7")},
            {column, float8(0.1), encryptedDecimal("10000000000000001e-17")},
            {column, float8(2.5), encryptedDecimal("25e-1")},
            {column, float8(-0.0), encryptedDecimal("-0e-17")},
            {column, packed("10 0C", 3, 2), encryptedDecimal("1e0")},
            {column, packed("00 0C", 3, 2), encryptedDecimal("0e-2")},
            {column, float4(3e38F), "error ConversionFailedWithReason"},
            {column, float8(ENDLESS), "error ConversionFailedWithReason"},
            {column, decfloat(Decimal::infinity(false)), "error InvalidNumericValue"},
            {column, decfloat(Decimal::fromWords(0x6800000000000000, 1)), "error InvalidNumericValue"},
            {column, ascii("").withoutAddress(), "error ConversionBufferNull"},
        });
        checkTexts({
            {column, " -1.50e2 ", encryptedDecimal("-15e1")},
            {column, "-0.00", encryptedDecimal("0e0")},
            {column, NINES_38, encryptedDecimal(std::string(34, '9') + "e4")},
            {column, "", "error InvalidNumericValue"},
            {column, "1e7000", "error InvalidNumericValue"},
        });
    }
}

TEST_F(NumbersIn, TheConnectionsSeparatorCountsForFixedAndPlainDecimal) {
    connection.decimalPointSeparator = ',';
    checkTexts({{scaled(Type::FIXED8, 1), "1,5", fixed(Type::FIXED8, "15")},
                {scaled(Type::FIXED8, 1), "1.5", fixed(Type::FIXED8, "15")},
                {{Type::DECIMAL}, "1,5", "1D 03 31 2E 35"},
                {deterministic(Type::DECIMAL), "1,5", "error InvalidNumericValue"}});
    connection.decimalPointSeparator = '\0';
    checkValues({{scaled(Type::FIXED8, 1), ascii("1\0005"s), fixed(Type::FIXED8, "10")},
                 {{Type::DECIMAL}, ascii("1\0"s), "1D 02 31 00"}});
}

// ---- All four families

TEST_F(NumbersIn, FaultyBindingsAreRefusedUnread) {
    for (const Column& column :
         {Column{Type::INT}, Column{Type::BOOLEAN}, Column{Type::FIXED8}, deterministic(Type::DECIMAL)}) {
        checkValues({
            {column, ascii("1").withIndicator(-4), "error InvalidLengthIndicator"},
            {column, ascii("1").withIndicator(1LL << 32 | 1), "error InvalidLengthIndicator"},
            {column, ucs2("").withIndicator(2).withoutAddress(), "error ConversionBufferNull"},
            {column, ascii("").withoutAddress(), "error ConversionBufferNull"},
            {column, packed("1C", 1, 0).withIndicator(std::nullopt), "error NullDecimalIndicator"},
            {column, packed("1C", 1, 0).withIndicator(1), "error InvalidDecimalIndicator"},
            {column, packed("12 3C", 3, 5), "error InvalidDecimalDefinition", "DECIMAL(3, 5)"},
            {column, packed("12 3C", 5, 0), "error DecimalBufferTooShort"},
            {column, packed("12 34", 3, 0), "error InvalidNumericValue"},
            {column, decfloat("1e0").withIndicator(0), "error UnsupportedDecimalFloatLength"},
            {column, HostInput::hex(CORVANE_HOSTTYPE_DECFLOAT_IBM, "07 00 00 00 00 00 38 22").withIndicator(16),
             "error UnsupportedDecimalFloatLength"},
        });
        if (column.type != Type::FIXED8) {
            const std::string digits35 = "1" + std::string(33, '0') + "1";
            checkValues({{column, packed(digits35 + "C", 35, 34), "error InvalidNumericValue"},
                         {column, numeric(digits35, 34), "error ConversionFailed"}});
        }
    }
    check({Type::DECIMAL}, ascii("").withIndicator(1).withoutAddress(), "error ConversionBufferNull");
}

TEST_F(NumbersIn, AValueNeedsItsWholeRoomAndAnIdlePart) {
    for (const auto& [type, size, openValueError] : {std::tuple{Type::BIGINT, 9U, "error ConversionToTypeFailed"},
                                                     {Type::BOOLEAN, 2U, "error ConversionToTypeFailed"},
                                                     {Type::FIXED12, 13U, "error ConversionToTypeFailed"},
                                                     {Type::DECIMAL, 17U, "error ConversionFailed"}}) {
        setRoom(size - 1);
        EXPECT_EQ(send({type}, int4(1)), "full");
        setRoom(size);
        EXPECT_THAT(send({type}, int4(1)), StartsWith(bytesOf(type)));
        reset();
        ASSERT_EQ(part.addParameter(Type::TINYINT, 1), Communication::Protocol::PI_OK);
        HostInput input = int4(1);
        EXPECT_EQ(outcome(translatorFor({type})->translateInput(part, input.binding(), item, 0, 0, 0)), openValueError);
    }
}

TEST_F(NumbersIn, TheCipherGetsThePlainBytesAndNoErrorShowsThem) {
    const std::string masked = "'*** (encrypted)')";
    checkValues({
        {deterministic(Type::SMALLINT), int4(258), "encrypted 02 01"},
        {randomized(Type::SMALLINT), int4(258), "encrypted 01 02 01"},
        {randomized(Type::REAL), int4(1), "encrypted 00 00 80 3F"},
        {randomized(Type::DOUBLE), int4(1), "encrypted " + bytesOf(1.0)},
        {randomized(Type::BOOLEAN), int4(1), "encrypted 02"},
        {randomized(Type::BOOLEAN), ascii("u"), "encrypted 01"},
        {deterministic(Type::BOOLEAN), ascii("u"), "8D"},
        {deterministic(Type::FIXED8), ascii("999.99"), "encrypted 9F 86 01 00 00 00 00 00"},
        {randomized(Type::FIXED12), int4(-1), "encrypted 01 9C FF FF FF FF FF FF FF FF FF FF FF"},
        {randomized(Type::FIXED16), int4(-1000), "error ValueTooLargeWithValue", ": *** (encrypted)"},
        {{Type::FIXED16, 0, 0, Column::Random}, int4(0), "error ValueTooLargeWithValue"},
        {randomized(Type::TINYINT), int4(4711), "error ConversionFailedWithReason", masked},
        {randomized(Type::TINYINT), ascii("4711x"), "error InvalidNumberStringWithValue", masked},
        {randomized(Type::BOOLEAN), ascii("4711"), "error InvalidStringValue", masked},
        {randomized(Type::FIXED8), ascii("4711x"), "error InvalidNumericValueWithValue", "'*** (encrypted)'"},
        {randomized(Type::FIXED8), ascii("4711E30"), "overflow NumericOverflowWithValue", "'*** (encrypted)'"},
        {randomized(Type::FIXED8), int8(INT64_MAX), "error NumericOverflowWithPrecision",
         "'*** (encrypted)', target precision 19, target scale 2"},
        {randomized(Type::DECIMAL), float4(3e38F), "error ConversionFailedWithReason", masked},
    });
}

TEST(NumbersInMemory, OnlyALongCopyOfATextAllocatesAndItsFailureIsRecorded) {
    for (const Type type : {Type::DOUBLE, Type::FIXED16, Type::DECIMAL}) {
        FailingAllocator memory;
        TranslatorBench bench(nullptr, memory);
        bench.connection.decimalPointSeparator = ',';
        const auto translator = bench.translatorFor({type});
        const std::string text = "1," + std::string(254, '5');
        memory.failFrom(1);
        for (const HostInput& input : {ascii(text), ucs2(text), float8(0.1), numeric("15", 1)}) {
            EXPECT_EQ(translate(bench, *translator, input), CORVANE_OK);
        }
        EXPECT_EQ(translate(bench, *translator, ucs2(text + text)), CORVANE_NOT_OK);
        EXPECT_EQ(bench.item.error().getErrorCode(), Corvane::Error::MEMORY_ALLOCATION_FAILED);
    }
}

TEST(NumbersInMemory, ARefusedTextThatCannotBeRenderedIsStillReported) {
    for (const auto& [type, errorEnd] :
         {std::pair{Type::INT, "not a valid number string)"}, {Type::BOOLEAN, "to BOOLEAN failed"}}) {
        FailingAllocator memory;
        TranslatorBench bench(nullptr, memory);
        const auto translator = bench.translatorFor({type});
        memory.failAt(1);
        EXPECT_EQ(translate(bench, *translator, ascii("x")), CORVANE_NOT_OK);
        EXPECT_THAT(bench.item.error().getErrorText(), EndsWith(errorEnd));
    }
}

class NumbersInTrace : public TranslatorTraceFixture {
protected:
    /// Expects the pieces in this order.
    static void expectSequence(const std::string& text, std::initializer_list<std::string_view> pieces) {
        std::size_t at = 0;
        for (const std::string_view piece : pieces) {
            at = text.find(piece, at);
            ASSERT_NE(at, std::string::npos) << piece << " is missing in\n" << text;
        }
    }
};

TEST_F(NumbersInTrace, EachRoadHasItsFrames) {
    expectSequence(traceOf("DEBUG", {Type::TINYINT}, int1(-5)),
                   {"GenericNumericTranslator::GenericNumericTranslator(ParameterMetaData)",
                    "TinyIntTranslator::TinyIntTranslator(ParameterMetaData)",
                    "GenericNumericTranslator::translateInput(const signed char&)", "int_value=-5",
                    "GenericNumericTranslator::addInputData(INT)",
                    "GenericNumericTranslator::convertDataToNaturalType(INT)", "Translator::setOutOfRangeError"});
    expectSequence(traceOf("DEBUG", {Type::FIXED8}, ucs2("1.5")),
                   {"fixed_typeTranslator::translateUCS2LEInput",
                    "data=", "fixed_typeTranslator::addInputData(INT|STRING|DECIMAL)",
                    "fixed_typeTranslator::convertDataToNaturalType(ASCII)"});
    const std::string plainText = traceOf("DEBUG", {Type::DECIMAL}, ascii("1.5"));
    expectSequence(plainText,
                   {"DecimalTranslator::translateAsciiInput", "DecimalTranslator::addInputData(ASCII)",
                    "StringTranslator::addStringDataToParametersPart", "StringTranslator::addDataToParametersPart"});
    EXPECT_THAT(plainText, Not(HasSubstr("convertDataToNaturalType")));
    EXPECT_THAT(traceOf("DEBUG", {Type::DECIMAL}, float8(1.5)), Not(HasSubstr("addInputData")));
}

TEST_F(NumbersInTrace, AnEncryptedValueShowsOnlyWithTheEncryptionCategory) {
    const std::string secret = "4711081547110815x";
    for (const Type type : {Type::TINYINT, Type::BOOLEAN, Type::FIXED8, Type::DECIMAL}) {
        EXPECT_THAT(traceOf("DEBUG,SQL", randomized(type), ascii(secret)),
                    AllOf(HasSubstr("data=*** (encrypted)"), Not(HasSubstr(secret))));
        const std::string unmasked = traceOf("DEBUG,CSE", randomized(type), ascii(secret));
        EXPECT_EQ(unmasked.find(secret) != std::string::npos, type != Type::BOOLEAN);
    }
}

// ---- Through the public classes, to the test server and back

class NumbersAtTheServer : public ApiFixture {
protected:
    void prepareInsert(const std::string& columnType) {
        ASSERT_EQ(connection->commit(), CORVANE_OK);
        server.execute("DROP TABLE IF EXISTS T; CREATE TABLE T (V " + columnType + ")");
        ASSERT_EQ(prepared->prepare("INSERT INTO T VALUES (?)"), CORVANE_OK) << errorOf(prepared);
    }

    Corvane_Retcode insert(HostInput input) {
        const Corvane::Parameter bound = input.binding();
        EXPECT_EQ(prepared->bindParameter(1, bound.hostType, bound.address, bound.indicators, bound.length, false),
                  CORVANE_OK);
        return prepared->execute();
    }
};

TEST_F(NumbersAtTheServer, ARefusedRowIsNotSentAndTheNextExecutionWorks) {
    ASSERT_EQ(connect(), CORVANE_OK);
    for (const auto& [columnType, tooLarge, sent] :
         {std::tuple{"TINYINT", "256", "01"},
          {"SMALLINT", "32768", "01 00"},
          {"INTEGER", "2147483648", "01 00 00 00"},
          {"BIGINT", "1e19", "01 00 00 00 00 00 00 00"},
          {"REAL", "1e39", "00 00 80 3F"},
          {"DOUBLE", "1e309", "00 00 00 00 00 00 F0 3F"},
          {"BOOLEAN", "2", "02"},
          {"DECIMAL(38,2)", "1e36", "64 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00"},
          {"DECIMAL(10,2)", "1e17", "64 00 00 00 00 00 00 00"},
          {"DECIMAL(28,2)", "1e27", "64 00 00 00 00 00 00 00 00 00 00 00"}}) {
        SCOPED_TRACE(columnType);
        prepareInsert(columnType);
        const auto executions = [this] { return server.journal().requests(testserver::MessageType::Execute); };
        const std::size_t before = executions().size();
        EXPECT_FALSE(Corvane::succeeded(insert(ucs2(tooLarge))));
        EXPECT_THAT(errorOf(prepared), HasSubstr("'"s + tooLarge + "'"));
        EXPECT_EQ(insert(ucs2("1")), CORVANE_OK) << errorOf(prepared);
        ASSERT_EQ(executions().size(), before + 1);
        const auto bytes = executions().back().rows.at(0).fields.at(0).bytes;
        EXPECT_EQ(toHex(bytes.data(), bytes.size()), sent);
    }
}

TEST_F(NumbersAtTheServer, ANumberBoundInOneHostTypeIsTheSameInAnother) {
    ASSERT_EQ(connect(), CORVANE_OK);
    for (const char* columnType : {"DECIMAL(10,2)", "DECIMAL(28,2)", "DECIMAL(38,2)", "DECIMAL", "REAL", "DOUBLE"}) {
        for (const HostInput& input : {float4(-1234.25F), float8(-1234.25), ucs2("-123425e-2"), numeric("-1234250", 3),
                                       packed("01 23 42 5D", 6, 2), decfloat("-123425e-2")}) {
            SCOPED_TRACE(columnType + " from host type "s + std::to_string(input.type));
            prepareInsert(columnType);
            ASSERT_EQ(insert(input), CORVANE_OK) << errorOf(prepared);
            EXPECT_EQ(query("SELECT V FROM T"), "-1234.25");

            ASSERT_EQ(run("SELECT V FROM T"), CORVANE_OK);
            Corvane::Corvane_ResultSet* const rows = statement->getResultSet();
            ASSERT_EQ(rows->next(), CORVANE_OK);
            double floating = 0;
            std::uint8_t digits[8] = {};
            long long length = 0;
            EXPECT_EQ(rows->getObject(1, CORVANE_HOSTTYPE_DOUBLE, &floating, &length, sizeof floating), CORVANE_OK);
            EXPECT_EQ(floating, -1234.25);
            EXPECT_EQ(rows->getObject(1, CORVANE_HOSTTYPE_PACKED_8_3, digits, &length, sizeof digits), CORVANE_OK);
            EXPECT_EQ(bytesOf(digits), "00 00 00 00 12 34 25 0D");
            rows->close();
        }
    }
}

}  // namespace
