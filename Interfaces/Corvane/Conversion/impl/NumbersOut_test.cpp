// Integers, BOOLEAN, FIXED, DECIMAL, REAL and DOUBLE into every host; and the known answers, those for dates too.
#include <cmath>
#include <limits>

#include "Interfaces/Corvane/Conversion/impl/OutputFixture.hpp"

namespace testing::output {
namespace {

constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();
constexpr double INFINITE_NUMBER = std::numeric_limits<double>::infinity();

Wire tinyint(std::uint8_t value) {
    return {Type::TINYINT, '\1' + bytesOf(value)};
}
Wire smallint(std::int16_t value) {
    return {Type::SMALLINT, '\1' + bytesOf(value)};
}
Wire integer(std::int32_t value) {
    return {Type::INT, '\1' + bytesOf(value)};
}
Wire bigint(std::int64_t value) {
    return {Type::BIGINT, '\1' + bytesOf(value)};
}
Wire fixed8(std::int64_t unscaled, int scale) {
    return {Type::FIXED8, '\1' + bytesOf(unscaled), {18, scale}};
}
Wire fixed12(const std::string& unscaled, int scale) {
    return {Type::FIXED12, '\1' + bytesOf(integer128(unscaled), 12), {28, scale}};
}
Wire fixed16(const std::string& unscaled, int scale) {
    return {Type::FIXED16, '\1' + bytesOf(integer128(unscaled)), {38, scale}};
}
Wire decimal(const std::string& value, int scale = NO_SCALE, int precision = 10) {
    return {Type::DECIMAL, bytesOf(decimalOf(value)), {precision, scale}};
}
Wire real(float value, int scale = 2) {
    return {Type::REAL, bytesOf(value), {7, scale}};
}
Wire binary64(double value, int scale = 2) {
    return {Type::DOUBLE, bytesOf(value), {15, scale}};
}
std::string zeros(std::size_t count) {
    return std::string(count, '0');
}

TEST(ValuesOut, AgreeWithTheKnownAnswers) {
    std::istringstream table(
#include "Interfaces/Corvane/Conversion/impl/known_values.inc"
    );
    std::size_t count = 0;
    for (std::string line; std::getline(table >> std::ws, line); ++count) {
        std::vector<std::string> cells;
        std::istringstream row(line);
        for (std::string cell; std::getline(row, cell, '|');) {
            cells.push_back(cell);
        }
        const Wire wire = raw(static_cast<Type>(std::stoi(cells[0])), cells[2], {38, std::stoi(cells[1])});
        const long long code = shape(std::stoi(cells[3]), std::stoi(cells[4]));
        const std::vector<Host> hosts = cells.size() == 7 ? std::vector{ASCII, ALL_FIELDS}
                                                          : std::vector{ASCII, INT_8, BINARY64, NUMERIC, PACKED, BID};
        for (std::size_t index = 0; index < hosts.size(); ++index) {
            const Host host = hosts[index];
            const std::string& answer = cells[5 + index];
            const std::string got = convert(wire, host, {host == PACKED ? code : host == BID ? 8 : 200, 0, code}).line;
            if (answer != "?") {
                EXPECT_EQ(got.starts_with("overflow") ? "overflow" : got,
                          host == BINARY64 ? shortest(std::stod(answer)) : answer)
                    << line;
            }
        }
    }
    EXPECT_GT(count, 0U);
}

TEST(ValuesOut, EveryNumberFamilyReachesTheBoundsOfEveryIntegerHostAndNoFurther) {
    struct Range {
        Host host;
        std::string below, lowest, highest, above;
    };
    const Range ranges[] = {
        {UINT1, "-1", "0", "255", "256"},
        {INT1, "-129", "-128", "127", "128"},
        {UINT2, "-1", "0", "65535", "65536"},
        {INT2, "-32769", "-32768", "32767", "32768"},
        {UINT4, "-1", "0", "4294967295", "4294967296"},
        {INT4, "-2147483649", "-2147483648", "2147483647", "2147483648"},
        {UINT_8, "-1", "0", "18446744073709551615", "18446744073709551616"},
        {INT_8, "-9223372036854775809", "-9223372036854775808", "9223372036854775807", "9223372036854775808"},
    };
    for (const Range& range : ranges) {
        for (const std::string& number : {range.below, range.lowest, range.highest, range.above}) {
            std::vector<Wire> sources = {fixed12(number + "00", 2), fixed16(number, 0), decimal(number + "e0"),
                                         text(number)};
            if (number.size() < 15) {
                const std::int64_t value = std::stoll(number);
                sources.insert(sources.end(),
                               {bigint(value), fixed8(value * 10, 1), binary64(static_cast<double>(value))});
            }
            const bool fits = number == range.lowest || number == range.highest;
            for (const Wire& source : sources) {
                const std::string got = convert(source, range.host).line;
                EXPECT_EQ(got.substr(0, got.find(' ')), fits ? number : "overflow")
                    << number << " from " << static_cast<int>(source.type);
            }
        }
    }
}

TEST(ValuesOut, NullLeavesTheBufferAloneAndAValueThatEndsEarlyFails) {
    const Wire nulls[] = {raw(Type::TINYINT, "00"),
                          raw(Type::SMALLINT, "00"),
                          raw(Type::INT, "00"),
                          raw(Type::BIGINT, "00"),
                          raw(Type::FIXED8, "00"),
                          raw(Type::FIXED12, "00"),
                          raw(Type::FIXED16, "00"),
                          raw(Type::BOOLEAN, "01"),
                          raw(Type::REAL, "FFFFFFFF"),
                          raw(Type::DOUBLE, "FFFFFFFFFFFFFFFF"),
                          raw(Type::NVARCHAR, "FF"),
                          raw(Type::DECIMAL, zeros(30) + "70"),
                          raw(Type::DECIMAL, zeros(30) + "7C")};
    for (const Host host : {ASCII, UTF8, UCS2_LE, UINT1, INT2, INT4, INT_8, BINARY64, BINARY32, NUMERIC, PACKED, BID}) {
        for (const Wire& null : nulls) {
            EXPECT_EQ(convert(null, host).line, "NULL") << static_cast<int>(null.type);
        }
        for (Wire value :
             {tinyint(1), smallint(1), integer(1), bigint(1), fixed8(1, 0), fixed12("1", 0), fixed16("1", 0), real(1),
              binary64(1), decimal("1e0"), text("1"), raw(Type::BOOLEAN, "02")}) {
            value.bytes.pop_back();
            EXPECT_EQ(convert(value, host).line, "error ConversionFailed") << static_cast<int>(value.type);
        }
    }
}

TEST(IntegersOut, TextIsCutAtWholeUnits) {
    check({
        {integer(12345), ASCII, "12345~ 5", {6}},
        {integer(12345), ASCII, "1234~ 5 cut", {5}},
        {integer(12345), CESU8, "12345 5", {5, OPEN_END}},
        {integer(12345), UTF8, "12345 5", {9, OPEN_END}},
        {integer(12345), ASCII, "~ 5 cut", {1}},
        {integer(12345), ASCII, "5 cut", {0, NO_BUFFER}},
        {integer(12345), ASCII, "5 cut", {-1}},
        {integer(12345), ASCII, "12345~ 5", from(3)},
        {integer(12345), UCS2_LE, "10 cut", {1}},
        {integer(12345), UCS2_LE, "31 00 00 00 10 cut", {5}},
        {integer(-1), UCS2_BE, "00 2D 00 31 00 00 4"},
        {integer(0), UCS4_BE, "00 00 00 30 4", {7, OPEN_END}},
        {integer(7), UCS4_LE, "37 00 00 00 00 00 00 00 4"},
        {tinyint(255), ASCII, "255~ 3"},
        {bigint(INT64_MIN), ASCII, "-9223372036854775808~ 20"},
    });
}

TEST(IntegersOut, OverflowOrAreClampedAndFitAllOtherNumberHosts) {
    check({
        {integer(-1), UINT4, "overflow -1"},
        {integer(-1), UINT4, "0", with(CLAMP)},
        {bigint(4294967296), UINT4, "4294967295", with(CLAMP)},
        {smallint(-200), INT1, "-128", with(CLAMP)},
        {tinyint(200), INT1, "overflow 200"},
        {tinyint(200), UINT1, "200"},
        {smallint(-32768), INT2, "-32768"},
        {integer(INT32_MIN), INT4, "-2147483648"},
        {integer(INT32_MIN), INT_8, "-2147483648"},
        {bigint(INT64_MIN), INT_8, "-9223372036854775808"},
        {bigint(INT64_MAX), UINT_8, "9223372036854775807"},
        {integer(7), INT4, "7", {0}},
        {integer(-16777217), BINARY64, "-16777217"},
        {bigint((1LL << 60) + (1LL << 36) + 1), BINARY32, shortest(0x1p60F)},
        {tinyint(9), NUMERIC, "9 p3 s0"},
        {smallint(-9), NUMERIC, "-9 p5 s0"},
        {integer(0), NUMERIC, "0 p10 s0", asked(5, 2)},
        {bigint(INT64_MIN), NUMERIC, "-9223372036854775808 p19 s0"},
        {integer(-5), BID, "B0400000000000000000000000000005", {20}},
        {integer(1), DENSE, "22080000000000000000000000000001", {16}},
        {integer(1), DENSE, "2238000000000001", {8}},
        {bigint(100000000000000050), BID, "32038D7EA4C68000", {8}},
        {integer(1), BID, "error UnsupportedDecimalFloatLength", {12}},
        {raw(Type::BOOLEAN, "00"), INT4, "0"},
        {raw(Type::BOOLEAN, "02"), UCS2_LE, "31 00 2", with(OPEN_END | BARE)},
        {raw(Type::BOOLEAN, "02"), NUMERIC, "1 p3 s0"},
        {raw(Type::BOOLEAN, "07"), BINARY64, "2"},
    });
}

TEST(PackedOut, TakesItsShapeFromTheLengthOrTheIndicator) {
    const std::string twelve = "00 00 00 00 00 12 00 0C 8";
    check({
        {bigint(12), PACKED, twelve, {shape(15, 3), 0, shape(5, 0)}},
        {bigint(12), PACKED, "01 2C 2", {shape(3, 0) + (1LL << 32)}},
        {bigint(12), PACKED, "01 2C 00 00 2", {4, 0, shape(2, 0)}},
        {bigint(12), PACKED, "error InvalidDecimalIndicator", {8}},
        {bigint(12), PACKED, "error ConversionFailed", {5, 0, shape(15, 3)}},
        {bigint(12), PACKED_8, twelve, {8}},
        {bigint(12), PACKED_8, twelve, {80}},
        {bigint(12), PACKED_8, "01 2C 2", {shape(3, 0)}},
        {bigint(12), PACKED_8, "error ConversionFailed", {7}},
        {fixed8(12, 0), PACKED_15, "00 00 00 00 00 00 00 00 00 00 00 00 12 00 0C 15", {150}},
        {fixed8(12, 0), PACKED_15, "error ConversionFailed", {14}},
        {decimal("12e0"), PACKED_8, twelve, {0}},
        {binary64(12), PACKED_8, twelve, {0}},
        {bigint(1000000000000), PACKED_8, "overflow .1000000000000E13 p15 s3", {8}},
        {bigint(INT64_MIN), PACKED, "92 23 37 20 36 85 47 75 80 8D 10", {shape(19, 0)}},
    });
}

TEST(PackedOut, CutsPlacesAndRefusesIntegerDigits) {
    check({
        {decimal("12345e-2"), PACKED, "12 34 5C 3", {shape(5, 2)}},
        {decimal("12345e-2"), PACKED, "overflow .12345E3 p4 s2", {shape(4, 2)}},
        {decimal("125e-1"), PACKED, "00 12 5C 3", {shape(4, 1)}},
        {decimal("1255e-3"), PACKED, "12 5C 2 cut", {shape(3, 2)}},
        {decimal("1250e-3"), PACKED, "12 5C 2", {shape(3, 2)}},
        {decimal("123e-8"), PACKED, "00 00 0C 3 cut", {shape(5, 2)}},
        {decimal("-0e0"), PACKED, "00 0D 2", {shape(3, 0)}},
        {decimal("0e5"), PACKED, "00 0C 2", {shape(3, 0)}},
        {fixed8(0, 0), PACKED, "00 0C 2", {shape(2, 2)}},
        {fixed16("100", 2), PACKED, "00 00 1C 3", {shape(5, 0)}},
        {fixed16("-123400", 3), PACKED, "overflow -.1234E3 p2 s0", {shape(2, 0)}},
        {decimal("5e-1"), PACKED, "0C 1 cut", {shape(0, 0)}},
        {decimal("1e0"), PACKED, "overflow .1E1 p0 s0", {shape(0, 0)}},
        {decimal("12e-5"), PACKED, "01 2C 2", {shape(2, 5)}},
        {decimal("12e-4"), PACKED, "overflow .12E-2 p2 s5", {shape(2, 5)}},
    });
}

TEST(FixedOut, TextHasExactlyTheColumnsPlaces) {
    const std::string lowest = "-170141183460469231731687303715884105728";
    check({
        {fixed8(-5, 3), ASCII, "-0.005~ 6"},
        {fixed8(0, 2), UTF8, "0.00~ 4"},
        {fixed8(100, 2), CESU8, "1.00~ 4", with(OPEN_END)},
        {fixed8(7, NO_SCALE), ASCII, "7~ 1"},
        {fixed8(INT64_MIN, 38), ASCII, "-0." + zeros(19) + "9223372036854775808~ 41"},
        {fixed8(12345, 2), ASCII, "123~ 6 cut", {4}},
        {fixed8(12345, 2), ASCII, "123.45 6", {6, OPEN_END}},
        {fixed12("-12345", 2), ASCII, "-123.45~ 7"},
        {fixed16("12345", 2), UCS2_BE, "00 31 00 32 00 33 00 2E 00 34 00 35 12", {12, OPEN_END}},
        {fixed16("12345", 2), UCS2_LE, "31 00 00 00 12 cut", {5}},
        {fixed16(lowest, 38), ASCII, "-1." + lowest.substr(2) + "~ 41"},
        {fixed16("9223372036854775808", 0), ASCII, "9223372036854775808~ 19", with(OPEN_END)},
        {fixed8(1, 39), ASCII, "error ConversionFailed"},
        {raw(Type::FIXED8, "0001000000000000", {18, 1}), ASCII, "25.6~ 4", with(BARE)},
        {raw(Type::FIXED8, "00010000000000", {18, 1}), ASCII, "error ConversionFailed", with(BARE)},
    });
}

TEST(FixedOut, NumbersAreCutAndNeverWrap) {
    check({
        {fixed16("1250", 2), INT4, "12 cut"},
        {fixed16("1200", 2), INT4, "12"},
        {fixed8(-1250, 2), INT4, "-12 cut"},
        {fixed16("-5", 1), UINT1, "overflow -0.5"},
        {fixed12("-5", 1), UINT1, "overflow -0.5"},
        {fixed8(-5, 1), UINT1, "0 cut"},
        {fixed8(25600, 2), UINT1, "overflow 256.00"},
        {fixed8(INT64_MIN, 0), INT_8, "-9223372036854775808"},
        {fixed8(1, 19), INT4, "error ConversionFailed"},
        {fixed8(1, 19), BINARY64, "error ConversionFailed"},
        {fixed16("-1", 38), UINT1, "error ConversionFailed"},  // its text has 41 characters
        {fixed8(16777217, 1), BINARY32, shortest(16777216.0F / 10)},
        {fixed12("15", 1), BINARY32, "1.5"},
        {fixed16("1", 38), BINARY32, "overflow 0." + zeros(37) + "1"},
        {fixed16("1", 39), BINARY64, "error ConversionFailed"},
        {fixed16("15", 1), NUMERIC, "1500 p38 s3", asked(0, 3)},
        {fixed12("-15", 1), NUMERIC, "-1 p28 s0", asked(0, 0)},
        {fixed8(150, 0), NUMERIC, "1 p18 s-2", asked(5, -2)},
        {fixed8(15, 1), NUMERIC, "15 p18 s1"},
        {fixed8(15, NO_SCALE), NUMERIC, "15 p18 s0"},
        {fixed8(15, 128), NUMERIC, "error ConversionFailed"},
        {fixed16("4" + zeros(37), 0), NUMERIC, "overflow 4" + zeros(37), asked(38, 1)},
        {fixed8(15, 1), BID, "303E000000000000000000000000000F", {16}},
        {fixed8(15, 1), DENSE, "2234000000000015", {8}},
        {fixed16(std::string(38, '1'), 0), BID, "3483F28CB71571C7", {8}},
        {fixed8(15, 1), DENSE, "error ConversionFailed", {12}},
        {fixed8(15, 39), BID, "error ConversionFailed", {16}},
    });
}

TEST(DecimalOut, NumbersAreCutOrRoundedAndNeverWrap) {
    const Wire unbounded = raw(Type::DECIMAL, zeros(30) + "60", {10, 2});
    check({
        {decimal("256e0"), UINT1, "overflow 0.256E3"},
        {decimal("-1299e-2"), INT4, "-12 cut"},
        {decimal("50e-1"), INT4, "5 cut"},
        {decimal("5e-100"), INT4, "0 cut"},
        {decimal("3e2"), INT2, "300"},
        {decimal("3e5"), INT2, "overflow 0.3E6"},
        {decimal("1e6000"), UINT_8, "overflow 0.1E6001"},
        {decimal("-5e-1"), UINT4, "overflow -0.5E0"},
        {decimal("-0e-3"), UINT4, "0"},
        {decimal("-0e0"), BINARY64, "0"},
        {decimal("1e-400"), BINARY64, "0"},
        {decimal("1e400"), BINARY64, "inf"},
        {decimal("-15e-1"), BINARY32, "-1.5"},
        {decimal("34028234663852886e22"), BINARY32, "overflow 0.34028234663852886E39"},
        {decimal("1e-38"), BINARY32, "overflow 0.1E-37"},
        {decimal("123456e-3"), NUMERIC, "12346 p10 s2 cut", asked(10, 2)},
        {decimal("123445e-3"), NUMERIC, "12344 p10 s2 cut", asked(10, 2)},
        {decimal("15e-1", 3, 12), NUMERIC, "1500 p12 s3"},
        {decimal("1e40"), NUMERIC, "overflow 0.1E41 p10 s2", asked(10, 2)},
        {decimal("15e-1"), BID, "303E000000000000000000000000000F", {16}},
        {decimal("15e-1"), BID, "31A000000000000F", {8}},
        {decimal("15e-1"), DENSE, "2207C000000000000000000000000015", {17}},
        {decimal("15e-1"), BID, "error UnsupportedDecimalFloatLength", {10}},
        {decimal("1e400"), DENSE, "overflow 0.1E401", {8}},
        {unbounded, INT4, "overflow inf"},
        {unbounded, BINARY64, "overflow inf"},
        {unbounded, ASCII, "overflow inf"},
        {unbounded, NUMERIC, "overflow inf"},
        {unbounded, PACKED_8, "overflow inf"},
        {unbounded, BID, "60" + zeros(30), {16}},
    });
}

// No server has rounded them: a DOUBLE of 19.99 is encrypted with 17 digits.
TEST(DecimalOut, SurplusPlacesOfAnEncryptedNumberAreRounded) {
    const auto encrypted = [](const std::string& value, int scale = 2) {
        Wire wire = decimal(value, scale);
        wire.column.encrypted = true;
        return wire;
    };
    const Wire price = encrypted("19989999999999998e-15");
    const Wire whole = encrypted("-28999999999999996e-15");
    check({
        {price, ASCII, "19.99~ 5"},
        {price, INT4, "19 cut"},
        {price, NUMERIC, "1999 p10 s2"},
        {price, PACKED, "01 99 9C 3", {shape(5, 2)}},
        {price, BINARY64, "19.99"},
        {price, BID, "3022000000000000004704CC910F5FFE", {16}},
        {whole, ASCII, "-29.00~ 6"},
        {whole, INT4, "-29"},
        {encrypted("1005e-3"), ASCII, "1.01~ 4"},
        {encrypted("-1005e-3"), ASCII, "-1.01~ 5"},
        {encrypted("-4999e-6"), PACKED, "0C 1", {shape(1, 2)}},
        {encrypted("-4999e-6"), UINT4, "0"},
        {encrypted("5e-400"), ASCII, "0.00~ 4"},
        {encrypted("9999999999999999999999999999999999e-34", 0), ASCII, "1~ 1"},
        {encrypted("1005e-3", NO_SCALE), ASCII, "1.005~ 5"},
    });
}

TEST(DecimalOut, TextOfAFixedScaleHasNoExponent) {
    check({
        {decimal("12345e-2", 2), ASCII, "123.45~ 6", {7}},
        {decimal("12345e-2", 2), ASCII, "123.4~ 6 cut", {6}},
        {decimal("12345e-2", 2), ASCII, "123.45 6", {6, OPEN_END}},
        {decimal("12345e-2", 2), ASCII, "123.45~ 6", with(OPEN_END)},
        {decimal("12345e-2", 2), ASCII, "6 cut", {0}},
        {decimal("12345e-2", 2), UCS2_BE, "00 00 12 cut", {2}},
        {decimal("5e0", 1), UCS2_BE, "00 35 00 2E 00 30 00 00 6"},
        {decimal("15e-1", 2), ASCII, "1.50~ 4"},
        {decimal("-5e-2", 2), ASCII, "-0.05~ 5"},
        {decimal("-9223372036854775808e-2", 2), ASCII, "-92233720368547758.08~ 21"},
        {decimal("12e3", 2), ASCII, "12000.00~ 8"},
        {decimal("1250e-3", 2), ASCII, "1.25~ 4 cut"},
        {decimal("-4e-3", 2), ASCII, "-0.00~ 5 cut"},
        {decimal("1e-50", 2), ASCII, "0.00~ 4 cut"},
        {decimal("-0e-2", 2), ASCII, "0.00~ 4"},
        {decimal("0e9", 0), ASCII, "0~ 1"},
        {decimal("127e-1", 0), ASCII, "12~ 2"},
        {decimal("-7e-1", 0), ASCII, "-0~ 2"},
        {decimal("1e6000", 65535), ASCII, "100~ 71537 cut", {4}},
    });
}

TEST(DecimalOut, FloatingTextIsPlainWithinItsBudget) {
    check({
        {decimal("-15e-1"), ASCII, "-1.5 4", with(OPEN_END)},
        {decimal("-0e5"), ASCII, "0~ 1"},
        {decimal("1e-3"), ASCII, "0.001~ 5"},
        {decimal("-1e63"), ASCII, "-1" + zeros(63) + "~ 65"},
        {decimal("1e64"), ASCII, "1E64~ 4"},
        {decimal("12e70"), ASCII, "1.2E71~ 6"},
        {decimal("1e-64"), ASCII, "0." + zeros(63) + "1~ 66"},
        {decimal("1e-70"), ASCII, "0.1E-69~ 7"},
        {decimal("1e-70"), ASCII, "1E-70~ 5", with(NORMALIZED)},
        {decimal("1e22"), ASCII, "1" + zeros(22) + "~ 23", with(LIMITED)},
        {decimal("1e22"), ASCII, "1E22~ 4", with(LIMITED | NORMALIZED)},
        {decimal("1e23"), ASCII, "1E23~ 4", with(LIMITED)},
        {decimal("1e-21"), ASCII, "0." + zeros(20) + "1~ 23", with(LIMITED)},
        {decimal("1e-22"), ASCII, "0.1E-21~ 7", with(LIMITED)},
        {decimal("1e41", NO_SCALE, 17), ASCII, "1" + zeros(41) + "~ 42", with(LIMITED)},
        {decimal("1e42", NO_SCALE, 17), ASCII, "1E42~ 4", with(LIMITED)},
        {raw(Type::DECIMAL, "80 39 30 00", {5, 2}), ASCII, "-123.45~ 7", with(DIGIT_ARRAY)},
        {raw(Type::DECIMAL, "80 00 00 00", {5, 2}), ASCII, "0~ 1", with(DIGIT_ARRAY)},
        {raw(Type::DECIMAL, "00 07", {2, NO_SCALE}), ASCII, "7~ 1", with(DIGIT_ARRAY)},
        {raw(Type::DECIMAL, "00 39 30", {5, 2}), ASCII, "error ConversionFailed", with(DIGIT_ARRAY)},
        {raw(Type::DECIMAL, zeros(36), {39, 2}), ASCII, "error ConversionFailed", with(DIGIT_ARRAY)},
    });
}

TEST(FloatingOut, TextIsPlainBetweenTwoBounds) {
    check({
        {binary64(1.5), ASCII, "1.~ 3 cut", {3}},
        {binary64(1.5), UCS2_LE, "31 00 2E 00 00 00 6 cut", {6}},
        {binary64(100), ASCII, "100~ 3"},
        {binary64(-123.45), ASCII, "-123.45~ 7"},
        {binary64(19.99), ASCII, "19.99~ 5"},
        {binary64(0.1 + 0.2), ASCII, "0.3~ 3"},
        {binary64(0.00001), ASCII, "0.00001~ 7"},
        {binary64(999999999999999), ASCII, "999999999999999~ 15"},
        {binary64(1e15), ASCII, "1E+15~ 5"},
        {binary64(1.234567890123456e20), ASCII, "1.23456789012346E+20~ 20"},
        {binary64(1e-15), ASCII, "1E-15~ 5"},
        {binary64(1.5e-15), ASCII, "0.0000000000000015~ 18"},
        {binary64(0), ASCII, "0~ 1"},
        {binary64(-0.0), ASCII, "-0~ 2"},
        {binary64(-INFINITE_NUMBER), ASCII, "-INF~ 4"},
        {binary64(NOT_A_NUMBER), ASCII, "NAN~ 3"},
        {real(0.1F), ASCII, "0.1000000014901161~ 18"},
        {real(1.2345678e20F), ASCII, "1.23457E+20~ 11"},
    });
}

TEST(FloatingOut, TheValueItselfMustBeInTheHostsRange) {
    check({
        {binary64(255.5), UINT1, "overflow 255.5"},
        {binary64(-0.5), UINT_8, "overflow -0.5"},
        {binary64(-128.5), INT1, "overflow -128.5"},
        {binary64(-0.0), UINT1, "0"},
        {binary64(-3.99), INT_8, "-3"},
        {binary64(1.8446744073709550e19), UINT_8, "18446744073709549568"},
        {binary64(0x1p64), UINT_8, "overflow 1.84467E+19"},
        {binary64(-0x1p63), INT_8, "-9223372036854775808"},
        {binary64(0x1p63), INT_8, "overflow 9.22337E+18"},
        {binary64(1e20), INT_8, "overflow 1e+20"},
        {real(0x1p32F), UINT4, "overflow 4.29497e+09"},
        {real(0x1p31F), INT4, "overflow 2.14748e+09"},
        {real(0x1p63F), INT_8, "overflow 9.22337e+18"},
        {binary64(NOT_A_NUMBER), INT4, "overflow NAN"},
        {real(-std::nanf("")), UINT_8, "overflow NAN"},
        {binary64(NOT_A_NUMBER), BINARY32, "nan"},
        {binary64(-INFINITE_NUMBER), BINARY64, "-inf"},
        {binary64(1e39), BINARY32, "overflow 1E+39"},
        {binary64(-1e-40), BINARY32, "0 cut"},
        {real(1e-40F), BINARY32, "0 cut"},
        {real(INFINITY), BINARY32, "overflow INF"},
        {real(0.1F), BINARY32, "0.1"},
        {real(0.1F), BINARY64, "0.10000000149011612"},
    });
}

TEST(FloatingOut, DecimalHostsGetTheNumberThatWasMeant) {
    check({
        {binary64(19.99), PACKED, "01 99 9C 3", {shape(5, 2)}},
        {binary64(0.3), PACKED, "00 03 0C 3", {shape(5, 2)}},
        {binary64(2.675), PACKED, "00 26 7C 3", {shape(5, 2)}},
        {binary64(-0.0), PACKED, "00 0C 2", {shape(2, 2)}},
        {binary64(0x1p60), PACKED, "11 52 92 15 04 60 68 47 00 0C 10", {shape(19, 0)}},
        {binary64(-123.45), PACKED, "overflow -.12345000000000000E3 p2 s0", {shape(2, 0)}},
        {binary64(1e12), PACKED_8, "overflow .10000000000000000E13 p15 s3"},
        {binary64(NOT_A_NUMBER), PACKED_8, "error InvalidNumericValue"},
        {binary64(0.125), NUMERIC, "12 p15 s2", asked(9, 3)},
        {binary64(1e40), NUMERIC, "overflow 1E+40"},
        {binary64(INFINITE_NUMBER), NUMERIC, "error InvalidNumericValue"},
        {binary64(NOT_A_NUMBER), BID, "error InvalidNumericValue", {16}},
        {binary64(NOT_A_NUMBER), DENSE, "error UnsupportedDecimalFloatLength", {12}},
        {binary64(1), BID, "2FE38D7EA4C68000", {8}},
        {real(1.5F), BID, "30320000000000000000000000E4E1C0", {16}},
        {real(1.2345678e-5F, 9), NUMERIC, "12300 p7 s9"},
        {real(1e-10F, 12), NUMERIC, "100 p7 s12"},
        {real(1e30F, 0), NUMERIC, "1" + zeros(30) + " p7 s0"},
    });
}

TEST(ValuesOut, MessagesNameTheColumnTheTypesAndAValueThatIsNoSecret) {
    const std::string overflow = "Numeric overflow for parameter/column (3) source type ";
    EXPECT_EQ(convert(integer(256), UINT1).message, overflow + "INT, target type UINT1, value '256'");
    EXPECT_EQ(convert(raw(Type::BOOLEAN, "02"), PACKED, {shape(1, 1)}).message,
              overflow + "BOOLEAN, target type DECIMAL, value '.1E1', target precision 1, target scale 1");
    EXPECT_EQ(convert(integer(1), BID, {12}).message, "Unsupported length 12 of decimal float parameter/column (3)");
    EXPECT_EQ(convert(integer(1), Host{19}).message, "Invalid host type (GUID) for parameter (3)");

    for (Wire secret : {integer(4711), fixed8(4711, 0), decimal("4711e0"), binary64(4711), text("4711")}) {
        secret.column.encrypted = true;
        EXPECT_EQ(convert(secret, INT1).line, "overflow *** (encrypted)");
        EXPECT_EQ(convert(secret, PACKED, {shape(1, 0)}).line, "overflow *** (encrypted) p1 s0");
    }
}

TEST(ValuesOut, ANullBufferIsRefused) {
    const std::string refusal = convert(integer(1), INT4, with(NO_BUFFER)).line;
    EXPECT_NE(refusal.find("(3)"), std::string::npos) << refusal;
    for (const Host host : {ASCII, UTF8, CESU8, UCS2_LE, UCS4_BE, INT_8, BINARY64, NUMERIC, PACKED, BID}) {
        for (const Wire& value : {bigint(1), fixed8(1, 0), decimal("1e0"), binary64(1), text("1")}) {
            EXPECT_EQ(convert(value, host, {16, NO_BUFFER, shape(5, 0)}).line, refusal);
        }
    }
}

}  // namespace
}  // namespace testing::output
