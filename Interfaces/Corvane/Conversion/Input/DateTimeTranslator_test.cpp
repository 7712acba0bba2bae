#include <cstring>

#include "Interfaces/Corvane/Conversion/TranslatorTraceFixture.hpp"
#include "Interfaces/Corvane/Conversion/Values/Calendar.hpp"
#include "testing/api_fixture.hpp"
#include "testing/failing_allocator.hpp"

namespace {

using namespace testing;
using namespace std::string_literals;
using namespace Corvane::Conversion;
using Corvane::tagDATE_STRUCT;
using Corvane::tagSQL_TIME_STRUCT;

using Type = Communication::Protocol::DataTypeCodeEnum;
using Stamp = Corvane::tagSQL_TIMESTAMP_STRUCT;

constexpr Type ALL_TYPES[] = {Type::DATE,       Type::TIME,       Type::TIMESTAMP, Type::DAYDATE,
                              Type::SECONDTIME, Type::SECONDDATE, Type::LONGDATE};

HostInput stamp(const Stamp& value) {
    return HostInput::of(CORVANE_HOSTTYPE_TIMESTAMP, value);
}
HostInput date(const tagDATE_STRUCT& value) {
    return HostInput::of(CORVANE_HOSTTYPE_DATE, value);
}
HostInput clock(const tagSQL_TIME_STRUCT& value) {
    return HostInput::of(CORVANE_HOSTTYPE_TIME, value);
}
HostInput ascii(std::string_view text) {
    return HostInput::bytes(CORVANE_HOSTTYPE_ASCII, text);
}

/// The field that holds `value`.
std::string field(Type type, std::int64_t value) {
    const bool isWide = type == Type::TIMESTAMP || type == Type::SECONDDATE || type == Type::LONGDATE;
    unsigned char bytes[9] = {static_cast<unsigned char>(type)};
    std::memcpy(bytes + 1, &value, sizeof value);
    return toHex(bytes, isWide ? 9 : 5);
}

class DatesIn : public TranslatorFixture {
protected:
    /// Expects that each text gives what the structure gives, for both types.
    void expectSame(std::initializer_list<Type> types, std::initializer_list<std::pair<const char*, Stamp>> cases) {
        for (const Type type : types) {
            for (const auto& [text, value] : cases) {
                const std::string expected = send({type}, stamp(value));
                EXPECT_THAT(expected, Not(StartsWith("error"))) << text;
                EXPECT_EQ(send({type}, ascii(text)), expected) << text;
            }
        }
    }

    void expectRefused(std::initializer_list<Type> types, const std::string& error,
                       std::initializer_list<std::string_view> texts) {
        for (const Type type : types) {
            for (const std::string_view text : texts) {
                EXPECT_EQ(send({type}, ascii(text)), "error " + error) << text;
            }
        }
    }
};

// ---- Structures

TEST_F(DatesIn, KnownAnswers) {
    const struct {
        Stamp value;
        std::int64_t day, second, tick;
    } cases[] = {
        {{1, 1, 1, 0, 0, 0, 0}, 1, 1, 1},
        {{1, 12, 31, 24, 0, 0, 0}, 365, 31536001, 315360000000001},
        {{4, 2, 29, 12, 0, 0, 0}, 1155, 99748801, 997488000000001},
        {{100, 2, 28, 24, 0, 0, 0}, 36218, 3129235201, 31292352000000001},
        {{100, 3, 1, 0, 0, 0, 0}, 36220, 3129321601, 31293216000000001},
        {{1582, 10, 4, 23, 59, 59, 999999999}, 577737, 49916476800, 499164768000000000},
        {{1582, 10, 5, 0, 0, 0, 0}, 577738, 49916476801, 499164768000000001},
        {{1582, 10, 15, 0, 0, 0, 0}, 577738, 49916476801, 499164768000000001},
        {{1700, 3, 1, 0, 0, 0, 0}, 620609, 53620531201, 536205312000000001},
        {{1969, 12, 31, 23, 59, 59, 999999999}, 719164, 62135769600, 621357696000000000},
        {{2038, 1, 19, 3, 14, 8, 100}, 744020, 64283253249, 642832532480000002},
        {{9999, 12, 31, 23, 59, 59, 999999999}, 3652061, 315538070400, 3155380704000000000},
        {{}, 0, 0, 0},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(send({Type::DAYDATE}, stamp(each.value)), field(Type::DAYDATE, each.day));
        EXPECT_EQ(send({Type::SECONDDATE}, stamp(each.value)), field(Type::SECONDDATE, each.second));
        EXPECT_EQ(send({Type::LONGDATE}, stamp(each.value)), field(Type::LONGDATE, each.tick));
    }
}

TEST_F(DatesIn, EachColumnTakesItsShareOfAStructure) {
    const Stamp leapDay = {2024, 2, 29, 13, 45, 30, 123456789};
    const Stamp endOfTime = {9999, 12, 31, 24, 0, 0, 0};
    const Stamp overfull = {2023, 12, 31, 23, 59, 59, 1000000000};
    const Stamp timeAlone = {0, 0, 0, 10, 0, 0, 0};
    const struct {
        Type type;
        HostInput input;
        std::string sent;
    } cases[] = {
        {Type::TIMESTAMP, stamp(leapDay), "10 E8 87 01 1D 8D 2D AB 75"},
        {Type::TIMESTAMP, stamp({9999, 12, 31, 23, 59, 59, 999999999}), "10 0F A7 0B 1F 97 3B 5F EA"},
        {Type::TIMESTAMP, date({1582, 10, 10}), "10 2E 86 09 0A 80 00 00 00"},
        {Type::DATE, stamp(leapDay), "0E E8 87 01 1D"},
        {Type::TIME, stamp(leapDay), "0F 8D 2D 30 75"},
        {Type::SECONDTIME, stamp(leapDay), "40 7B C1 00 00"},
        {Type::DAYDATE, date({1970, 1, 1}), "3F 3D F9 0A 00"},
        {Type::TIME, clock({0, 0, 0}), "0F 80 00 00 00"},
        {Type::TIME, clock({24, 0, 0}), "0F 98 00 00 00"},
        {Type::SECONDTIME, clock({24, 0, 0}), field(Type::SECONDTIME, 86401)},
        // No date.
        {Type::DATE, date({}), field(Type::DATE, 0)},
        {Type::TIMESTAMP, date({}), field(Type::TIMESTAMP, 0)},
        {Type::DATE, stamp(timeAlone), field(Type::DATE, 0)},
        {Type::SECONDTIME, stamp(timeAlone), field(Type::SECONDTIME, 36001)},
        {Type::LONGDATE, stamp(timeAlone), "error IllegalTimestampWithValue"},
        // What is dropped isn't checked.
        {Type::TIME, stamp({2024, 13, 45, 10, 0, 0, 0}), "0F 8A 00 00 00"},
        {Type::DATE, stamp({2024, 2, 29, 25, 0, 0, 0}), "0E E8 87 01 1D"},
        {Type::SECONDDATE, stamp(overfull), field(Type::SECONDDATE, 63839836800)},
        // Neither becomes another day, or NULL.
        {Type::LONGDATE, stamp(overfull), "error IllegalTimestampWithValue"},
        {Type::TIMESTAMP, stamp(overfull), "error IllegalTimestampWithValue"},
        {Type::LONGDATE, stamp(endOfTime), "error IllegalTimestampWithValue"},
        {Type::SECONDDATE, stamp(endOfTime), "error IllegalTimestampWithValue"},
        {Type::TIMESTAMP, stamp(endOfTime), "10 0F A7 0B 1F 98 00 00 00"},

        {Type::DAYDATE, date({1900, 2, 29}), "error IllegalDateWithValue"},
        {Type::DAYDATE, date({100, 2, 29}), "error IllegalDateWithValue"},
        {Type::DATE, date({2024, 65535, 1}), "error IllegalDateWithValue"},
        {Type::SECONDDATE, date({10000, 1, 1}), "error IllegalTimestampWithValue"},
        {Type::TIME, clock({23, 59, 60}), "error IllegalTimeWithValue"},
        {Type::SECONDTIME, clock({24, 0, 1}), "error IllegalTimeWithValue"},
        {Type::SECONDTIME, date({}), "error ConversionNotSupported"},
        {Type::DATE, clock({}), "error ConversionNotSupported"},
        {Type::LONGDATE, clock({}), "error ConversionNotSupported"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(send({each.type}, each.input), each.sent) << "case " << &each - cases;
    }
}

TEST(Calendar, EveryDayHasTheNextNumberAndComesBack) {
    std::int64_t expected = 0;
    for (int year = 1; year <= LAST_YEAR; ++year) {
        for (int month = 1; month <= 12; ++month) {
            for (int day = 1; isValidDay(year, month, day); ++day) {
                if (year == 1582 && month == 10 && day > 4 && day < 15) {
                    continue;
                }
                const CalendarDate back = convertDate(expected);
                if (dayIndexOf(year, month, day) != expected || back.year != year || back.month != month ||
                    back.day != day) {
                    FAIL() << year << '-' << month << '-' << day;
                }
                ++expected;
            }
            const bool hasJulianLeapDay = month == 2 && year < 1582 && year % 4 == 0 && !isLeapYear(year);
            expected += hasJulianLeapDay ? 1 : 0;
        }
    }
    EXPECT_EQ(expected, 3652061);
}

// ---- Text

TEST_F(DatesIn, TimestampTexts) {
    const Stamp noon = {2024, 3, 15, 12, 0, 0, 0};
    const Stamp full = {2024, 3, 15, 12, 34, 56, 0};
    expectSame({Type::TIMESTAMP, Type::SECONDDATE, Type::LONGDATE},
               {{"2024-03-15 12:34:56", full},
                {"\t 2024/3.15T12:34:56Z \r\n", full},
                {"2024-03-15 12:34:56+05:30", full},
                {"2024-03-15 12:34:56-0800", full},
                {"2024-03-15 12:34:56 pm+24", full},
                {"' 2024-03-15 12:34:56. '", full},
                {"20240315123456", full},
                {"2024-03-15 12", noon},
                {"2024-03-1512:00", noon},
                {"2024-03-15 0 PM", noon},
                {"2024031512", noon},
                {"2024-03-15 12:30:00 AM", {2024, 3, 15, 0, 30, 0, 0}},
                {"2024-03-15 12.30", {2024, 3, 15, 12, 0, 0, 300000000}},
                {"2024-03-15 12:00:00.1234567899", {2024, 3, 15, 12, 0, 0, 123456789}},
                {"{ts '2024-03-15 12:34:56.5' }", {2024, 3, 15, 12, 34, 56, 500000000}},
                {"20240315123456789012", {2024, 3, 15, 12, 34, 56, 789012000}},
                {"20240315240000", {2024, 3, 15, 24, 0, 0, 0}},
                {"2024 12:00", {2024, 1, 1, 12, 0, 0, 0}},
                {"24.3.5", {24, 3, 5, 0, 0, 0, 0}},
                {"202403", {2024, 3, 1, 0, 0, 0, 0}},
                {"7", {7, 1, 1, 0, 0, 0, 0}}});
    expectRefused({Type::TIMESTAMP, Type::SECONDDATE, Type::LONGDATE}, "IllegalTimestampWithValue",
                  {"2024-03-15  12:00",
                   "2024-03-15t12:00",
                   "2024-03-15T",
                   "2024-",
                   "20240-01-01",
                   "-2024-01-01",
                   "2024-03-15 12:",
                   "2024-03-15 12:00:00.",
                   "2024-03-15 24:00:00",
                   "2024-03-15 23:59:60",
                   "2024-03-15 13:00 PM",
                   "2024-03-15 12 A",
                   "2024-03-15 12:00 Z",
                   "2024-03-15 12:00z",
                   "2024-03-15 12:00+5",
                   "2024-03-15 12:00+053",
                   "2024-03-15 12:00+24:01",
                   "2024-03-15 12:00+01:60",
                   "2024-03-15 12:00+01:00x",
                   "'2024-03-15 '",
                   "'2024-3-15'",
                   "'2024-03-15T03:04:05'",
                   "'2024-03-15",
                   "{TS '2024-03-15'}",
                   "{ ts '2024-03-15'}",
                   "{d '2024-03-15'}",
                   "{ts '2024-03-15'",
                   "{",
                   "0000-01-01",
                   "202400",
                   "12345",
                   "2024-03-15\0"s,
                   "2024-03-15 10\xED\xA0\x80:30",
                   "2024-03-\xC0\xB1"});
}

TEST_F(DatesIn, DateTexts) {
    const Stamp day = {2024, 3, 15, 0, 0, 0, 0};
    expectSame({Type::DATE, Type::DAYDATE}, {{"2024-03-15", day},
                                             {"'2024-03-15'", day},
                                             {"2024-03-15 23:59:60", day},
                                             {"20240315", day},
                                             {"20240315999999", day},
                                             {"00000000123456", {}}});
    expectRefused({Type::DATE, Type::DAYDATE}, "IllegalDateWithValue",
                  {"15.03.2023", "15.03.2023:10:30", "03/04/2021", "2024-0315", "2024-123", "00:30:15", "0,5",
                   "2023-02-29", "2024-03-15 25:00:00", "2024031512", "20240315123456789012"});
}

TEST_F(DatesIn, TimeTexts) {
    const auto at = [](std::uint16_t hour, std::uint16_t minute, std::uint16_t second) {
        return Stamp{0, 0, 0, hour, minute, second, 0};
    };
    expectSame({Type::TIME, Type::SECONDTIME}, {{"9:05", at(9, 5, 0)},
                                                {"1:2:3", at(1, 2, 3)},
                                                {"7", at(7, 0, 0)},
                                                {"0", at(0, 0, 0)},
                                                {"1234", at(12, 34, 0)},
                                                {"1234:56", at(12, 34, 56)},
                                                {"12:3456", at(12, 34, 56)},
                                                {"12:34:56.", at(12, 34, 56)},
                                                {"013456 PM", at(13, 34, 56)},
                                                {"12:34:56.5am", at(0, 34, 56)},
                                                {"00:00:00 PM", at(12, 0, 0)},
                                                {"24:00:00", at(24, 0, 0)},
                                                {"{t'12:34:56'}", at(12, 34, 56)},
                                                {"20241399123456", at(12, 34, 56)},
                                                {"2024-03-15 12:34:56.5", at(12, 34, 56)},
                                                {"{ts '2024-03-15 12:34:56'}", at(12, 34, 56)}});
    expectRefused({Type::TIME, Type::SECONDTIME}, "IllegalTimeWithValue",
                  {"123", "12345", "12:345", "12:", "12:3x", "12:34 PM", "13:00:00 PM", "12:34:56Z", "23:59:60",
                   "996099", "'24:00:00'", "'1:2:3'", "'12:34:56.5'", "{T '12:00:00'}", "{t", "2024-03-15",
                   "0000-00-00 00:00:00", "0 abc"});
}

TEST_F(DatesIn, ManyWaysToWriteNoDate) {
    for (const Type type : ALL_TYPES) {
        for (const char* text : {"", "   ", "\t\n"}) {
            EXPECT_EQ(send({type}, ascii(text)), field(type, 0));
        }
    }
    for (const char* text : {"0", "000000", "00000000000000", "00000000000000000000", "0000-00-00", "00.00.0000",
                             "00:00:00", "0 abc", "0000-00-00 00:00:00.000", "'0000-00-00'"}) {
        EXPECT_EQ(send({Type::LONGDATE}, ascii(text)), field(Type::LONGDATE, 0)) << text;
    }
    expectRefused({Type::LONGDATE}, "IllegalTimestampWithValue",
                  {"0000-00-00 00:00:00Z", "'0000-00-00 00:00:00.000'", "0000-00-00 00:00:00.0000000001",
                   "0000-00-00 12:00:00 AM", "x0"});
}

TEST_F(DatesIn, AllEncodingsAreReadAlike) {
    for (const Corvane_HostType type : TEXT_HOST_TYPES) {
        SCOPED_TRACE(type);
        EXPECT_EQ(send({Type::DATE}, HostInput::text(type, "2024-02-29   ")), "0E E8 87 01 1D");
        EXPECT_EQ(send({Type::DATE}, HostInput::text(type, "2024-02-29 \0x"s).withIndicator(CORVANE_NTS)),
                  "0E E8 87 01 1D");
        EXPECT_EQ(send({Type::DATE}, HostInput::text(type, "1").withIndicator(-4)), "error InvalidLengthIndicator");
        EXPECT_EQ(send({Type::DATE}, HostInput::text(type, "1").withIndicator(0x100000001)),
                  "error InvalidLengthIndicator");
        if (type != CORVANE_HOSTTYPE_ASCII) {
            // Their low bytes are a digit and the letter A.
            EXPECT_EQ(send({Type::DATE}, HostInput::text(type, u"2024-02-\u0131")), "error IllegalDateWithValue");
            EXPECT_EQ(errorText(), "Illegal DATE value for parameter/column (1): '2024-02-\u0131'");
            EXPECT_EQ(send({Type::TIME}, HostInput::text(type, u"10:00:00 \u0141M")), "error IllegalTimeWithValue");
        }
    }
}

TEST_F(DatesIn, AFaultyBindingIsNoEmptyValue) {
    for (const auto& [type, fieldIndex] : {std::pair{Type::DAYDATE, 1}, {Type::DATE, -1}}) {
        EXPECT_EQ(send({type}, ascii("").withoutAddress()), field(type, 0));
        EXPECT_EQ(send({type}, ascii("").withIndicator(10).withoutAddress()), "error NullParameterPointer");
        EXPECT_EQ(send({type}, ascii("").withIndicator(-4)), "error InvalidLengthIndicator");
        EXPECT_EQ(item.error().getFieldIndex(), fieldIndex);
    }
}

// ---- Integers and decimals

TEST_F(DatesIn, AnIntegerIsTheWireValue) {
    const auto signed8 = [](std::int64_t value) { return HostInput::of(CORVANE_HOSTTYPE_INT8, value); };
    const auto unsigned8 = [](std::uint64_t value) { return HostInput::of(CORVANE_HOSTTYPE_UINT8, value); };
    EXPECT_EQ(send({Type::SECONDTIME}, HostInput::of(CORVANE_HOSTTYPE_INT1, std::int8_t{-1})), "40 FF FF FF FF");
    EXPECT_EQ(send({Type::DAYDATE}, signed8(INT32_MIN)), "3F 00 00 00 80");
    EXPECT_EQ(send({Type::LONGDATE}, unsigned8(INT64_MAX)), field(Type::LONGDATE, INT64_MAX));
    EXPECT_EQ(send({Type::SECONDDATE}, HostInput::of(CORVANE_HOSTTYPE_UINT4, UINT32_MAX)),
              field(Type::SECONDDATE, UINT32_MAX));
    EXPECT_EQ(send({Type::DATE}, signed8(1)), "error ConversionNotSupported");
    EXPECT_EQ(send({Type::DAYDATE}, signed8(INT32_MIN - 1LL)), "overflow NumericOverflowWithValue");
    EXPECT_EQ(send({Type::DAYDATE}, unsigned8(INT32_MAX + 1ULL)), "overflow NumericOverflowWithValue");
    EXPECT_EQ(send({Type::LONGDATE}, unsigned8(UINT64_MAX)), "overflow NumericOverflowWithValue");
    EXPECT_THAT(errorText(), EndsWith("source type UINT8, target type LONGDATE, value '18446744073709551615'"));
}

TEST_F(DatesIn, ADecimalIsFourteenDigitsInItsSqlMode) {
    const HostInput leapDay = HostInput::packed("02 02 40 22 91 34 53 0C", 14, 0);
    EXPECT_EQ(send({Type::LONGDATE}, leapDay.withIndicator(std::nullopt)), "error ConversionNotSupported");

    connection.sqlMode = Corvane::SQLMode::OrvikZULM;
    for (const Type type : ALL_TYPES) {
        const bool refuses = type == Type::DAYDATE || type == Type::SECONDTIME;
        EXPECT_EQ(send({type}, leapDay),
                  refuses ? "error ConversionNotSupported" : send({type}, ascii("2024-02-29 13:45:30")));
    }
    const std::pair<HostInput, const char*> cases[] = {
        {HostInput::packed("02 02 40 22 91 34 53 0D", 15, 3), "0E E8 87 01 1D"},
        {leapDay.withIndicator(0x1234567840000E00), "0E E8 87 01 1D"},
        {leapDay.withIndicator(std::nullopt), "error NullDecimalIndicator"},
        {leapDay.withIndicator(0x40010E00), "error InvalidDecimalIndicator"},
        {leapDay.withIndicator(0x40000E03).withLength(7), "error IllegalDatePrecision"},
        {leapDay.withLength(7), "error DecimalBufferTooShort"},
        {leapDay.withLength(0), "error DecimalBufferTooShort"},
        {HostInput::packed("02 02 40 22 91 34 5A 0C", 14, 0), "error InvalidNumericValue"},
        {HostInput::packed("00 00 00 12 34 5C", 10, 0), "error IllegalDateDigits"},
        // 2^128 + 20240229134530
        {HostInput::packed("340282366920938463463374627671997345986C", 39, 0), "error InvalidNumericValue"},
        {HostInput::packed("02 02 40 23 01 34 53 0C", 14, 0), "error IllegalDateWithValue"},
    };
    for (const auto& [input, sent] : cases) {
        EXPECT_EQ(send({Type::DATE}, input), sent);
    }
}

// ---- Messages, encryption, memory

TEST_F(DatesIn, MessagesShowTheValueAsItWasRead) {
    EXPECT_EQ(send({.type = Type::DAYDATE, .name = "BORN"}, date({-1, 2, 30})), "error IllegalDateWithValueNamed");
    EXPECT_EQ(errorText(), "Illegal DATE value for parameter/column (1:\"BORN\"): '-0001-02-30'");
    send({Type::SECONDTIME}, stamp({2024, 2, 29, 10, 61, 0, 5}));
    EXPECT_EQ(errorText(), "Illegal TIME value for parameter/column (1): '2024-02-29 10:61:00.000000005'");
    send({Type::LONGDATE}, ascii("  2024-13-01\t "));
    EXPECT_EQ(errorText(), "Illegal TIMESTAMP value for parameter/column (1): '  2024-13-01\t'");
    // Two bytes each: of one of the texts, the message's end cuts a character.
    for (const std::u16string start : {u"x", u"xx"}) {
        send({Type::LONGDATE}, HostInput::text(CORVANE_HOSTTYPE_UTF8, start + std::u16string(50000, u'\u00E9')));
        EXPECT_THAT(errorText(), AllOf(HasSubstr("parameter/column (1): 'x"), EndsWith("\u00E9\u00E9")));
    }
}

TEST_F(DatesIn, AnEncryptedValueIsItsWireBytesAndShowsInNoMessage) {
    for (const Column::Encryption encryption : {Column::Deterministic, Column::Random}) {
        const Column column = {.type = Type::DAYDATE, .encryption = encryption};
        EXPECT_EQ(send(column, ascii("1970-01-01")), "encrypted 3D F9 0A 00");
        EXPECT_EQ(send(column, ascii("1970-02-30")), "error IllegalDate");
        EXPECT_EQ(send(column, date({1970, 2, 30})), "error IllegalDate");
        EXPECT_EQ(send(column, HostInput::of(CORVANE_HOSTTYPE_INT4, 3652062)), "encrypted DE B9 37 00");
        EXPECT_EQ(send(column, HostInput::of(CORVANE_HOSTTYPE_INT4, 3652063)), "error IllegalDate");
        EXPECT_EQ(send(column, HostInput::of(CORVANE_HOSTTYPE_INT4, -1)), "error IllegalDate");
        EXPECT_EQ(send(column, HostInput::of(CORVANE_HOSTTYPE_INT8, 19700230123456)),
                  "overflow NumericOverflowWithValue");
        EXPECT_THAT(errorText(), EndsWith("'*** (encrypted)'"));
    }
}

TEST_F(DatesIn, AFullPartIsLeftAsItWas) {
    setRoom(8);
    EXPECT_EQ(send({Type::LONGDATE}, ascii("1")), "full");
    setRoom(9);
    EXPECT_EQ(send({Type::LONGDATE}, ascii("1")), field(Type::LONGDATE, 1));
}

TEST(DatesInMemory, OnlyALongWideTextAllocates) {
    FailingAllocator memory;
    TranslatorBench bench(nullptr, memory);
    const auto translator = bench.translatorFor({Type::LONGDATE});
    const std::string text = "2024-03-15 12:00:00." + std::string(236, '5');
    memory.failFrom(1);
    for (const HostInput& input : {ascii(text + text.substr(20)), ascii("20240315123456789012"), date({1, 1, 1}),
                                   HostInput::text(CORVANE_HOSTTYPE_UCS4_BE, text)}) {
        EXPECT_EQ(translate(bench, *translator, input), CORVANE_OK);
    }
    EXPECT_EQ(translate(bench, *translator, HostInput::text(CORVANE_HOSTTYPE_UCS2_LE, text + '5')), CORVANE_NOT_OK);
    EXPECT_EQ(bench.item.error().getErrorCode(), Corvane::Error::MEMORY_ALLOCATION_FAILED);
}

using DatesInTrace = TranslatorTraceFixture;

TEST_F(DatesInTrace, ShowsTheFramesAndOnlyWithTheEncryptionCategoryAnEncryptedValue) {
    EXPECT_THAT(traceOf("DEBUG", {Type::DAYDATE}, date({999, 1, 5})),
                AllOf(HasSubstr("DaydateTranslator::DaydateTranslator(ParameterMetaData)"),
                      HasSubstr("IntegerDateTimeTranslator::translateInput(const SQL_DATE_STRUCT&)"),
                      HasSubstr("value=0999-01-05"),
                      HasSubstr("IntegerDateTimeTranslator::convertDataToNaturalType(ODBCDATE)")));

    const Column secret = {.type = Type::DATE, .encryption = Column::Random};
    EXPECT_THAT(traceOf("DEBUG,SQL", secret, ascii("1987-02-30")),
                AllOf(HasSubstr("DateTimeTranslator::addInputData(STRING)"), HasSubstr("data=*** (encrypted)"),
                      Not(HasSubstr("1987-"))));
    EXPECT_THAT(traceOf("DEBUG,CSE", secret, ascii("1987-02-30")), HasSubstr("1987-02-30"));
}

// ---- Through the public classes, to the test server and back

using DatesAtTheServer = ApiFixture;

TEST_F(DatesAtTheServer, ATimestampIsTheSameFromEveryHostType) {
    server.execute("CREATE TABLE T (V TIMESTAMP)");
    ASSERT_EQ(connect({{"sqlMode", Corvane::nameOf(Corvane::SQLMode::OrvikZULM)}}), CORVANE_OK) << errorOf(connection);
    ASSERT_EQ(prepared->prepare("INSERT INTO T VALUES (?)"), CORVANE_OK) << errorOf(prepared);
    std::vector<HostInput> inputs = {stamp({2024, 2, 29, 13, 45, 30, 0}),
                                     HostInput::packed("02 02 40 22 91 34 53 0C", 14, 0)};
    for (const Corvane_HostType type : TEXT_HOST_TYPES) {
        inputs.push_back(HostInput::text(type, "2024-02-29T13:45:30"));
    }
    for (HostInput& input : inputs) {
        const Corvane::Parameter bound = input.binding();
        ASSERT_EQ(prepared->bindParameter(1, bound.hostType, bound.address, bound.indicators, bound.length, false),
                  CORVANE_OK);
        EXPECT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
    }
    const auto executions = server.journal().requests(testserver::MessageType::Execute);
    EXPECT_EQ(executions.size(), inputs.size());
    for (const auto& execution : executions) {
        const auto& bytes = execution.rows.at(0).fields.at(0).bytes;
        EXPECT_EQ("3D " + toHex(bytes.data(), bytes.size()), field(Type::LONGDATE, 638449839300000001));
    }
    EXPECT_EQ(query("SELECT DISTINCT V FROM T"), "20240229134530000000000");  // as this mode shows it
}

TEST_F(DatesAtTheServer, TheEndsOfBothCalendarsComeBack) {
    server.execute("CREATE TABLE T (N INTEGER, D DATE, T TIME, S SECONDDATE, L TIMESTAMP)");
    ASSERT_EQ(connect(), CORVANE_OK);
    ASSERT_EQ(prepared->prepare("INSERT INTO T VALUES (?, ?, ?, ?, ?)"), CORVANE_OK) << errorOf(prepared);
    std::int32_t number = 0;
    for (const std::string day : {"0001-01-01", "1582-10-04", "1582-10-15", "9999-12-31"}) {
        std::string text = day + " 23:59:59.999999999";
        prepared->bindParameter(1, CORVANE_HOSTTYPE_INT4, &++number, nullptr, sizeof number, false);
        for (unsigned index = 2; index <= 5; ++index) {
            prepared->bindParameter(index, CORVANE_HOSTTYPE_ASCII, text.data(), nullptr, std::ssize(text), false);
        }
        ASSERT_EQ(prepared->execute(), CORVANE_OK) << errorOf(prepared);
        EXPECT_THAT(query("SELECT D, T, L, S FROM T WHERE N = " + std::to_string(number)),
                    StartsWith(day + "|23:59:59|" + day + " 23:59:59.999999900|" + day + " 23:59:59"));
    }
}

}  // namespace
