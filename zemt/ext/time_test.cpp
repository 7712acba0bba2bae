#include "zemt/ext/time.hpp"

#include <gtest/gtest.h>

#include <ctime>
#include <string>
#include <vector>

#include "testing/expect_error.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::messageOf;

/// The text in a buffer of exactly `length` bytes, or "null".
template <class Value>
std::string printed(const Value& value, int format = 0, std::size_t length = 64) {
    std::vector<char> buffer(length);
    const char* const text = value.c_str(buffer.data(), length, static_cast<time_formats>(format));
    return text != nullptr ? text : "null";
}

/// The message of the `Error` that reading `text` as a `Value` throws.
template <class Value, class Error>
std::string refusal(const std::string& text) {
    const std::vector<char> exact(text.c_str(), text.c_str() + text.size() + 1);
    return messageOf<Error>([&] { static_cast<void>(Value(exact.data())); });
}

TEST(Calendar, AgreesWithTheCLibrary) {
    // Every day up to 2106, which has both kinds of century; then in steps.
    for (std::uint32_t days = 0; days < time_date::max_days; days += days < 50000 ? 1 : 97) {
        const std::time_t seconds = std::time_t{days} * 86400;
        const std::tm* const fields = std::gmtime(&seconds);
        if (fields == nullptr && days > 50000) {  // that of Windows ends in the year 3000
            break;
        }
        const std::tm expected = *fields;
        const time_date date(days);
        ASSERT_TRUE(date.year() == expected.tm_year + 1900 && date.month() == expected.tm_mon + 1 &&
                    date.day() == expected.tm_mday && date.day_of_year() == expected.tm_yday + 1 &&
                    date.week_day() % 7 == expected.tm_wday && date == time_date(date.year(), date.month(), date.day()))
            << "day " << days;
    }
}

TEST(Calendar, WeeksBeginOnMonday) {
    EXPECT_EQ(time_date(3U).week_day(), 7);
    EXPECT_EQ(time_date(3U).week_since_epoch(), 0U);
    EXPECT_EQ(time_date(4U).week_since_epoch(), 1U);
}

TEST(TimeDate, ChecksYearAndMonthButLetsDaysRunOn) {
    EXPECT_EQ(time_date(2020, 2, 30), time_date(2020, 3, 1));
    EXPECT_EQ(time_date(85, 3, 15), time_date(1985, 3, 15));
    EXPECT_EQ(time_date(9999, 12, 32).days(), time_date::max_days);
    const int refused[][3] = {{20, 1, 1}, {1969, 12, 31}, {10000, 1, 1}, {2020, 0, 1}, {2020, 13, 1}, {2020, 3, 0}};
    for (const int* fields : refused) {
        EXPECT_EQ(messageOf<overflow_error>([&] { time_date(fields[0], fields[1], fields[2]); }), "Integer overflow");
    }
    EXPECT_EQ(messageOf<time_overflow_error>([] { time_date(9999, 12, 33); }),
              "Time overflow \"time_date::time_date(int32_t, int32_t, int32_t)\": 2932898");
}

TEST(TimeDate, ReadsFourLayouts) {
    for (const char* text : {"2020-03-15", "2020-3/15", "20200315", "15.03.2020", "03/15/2020", "3/15/2020 noon"}) {
        EXPECT_EQ(time_date(text).days(), 18336U) << text;
    }
    EXPECT_EQ(time_date("15.03.85"), time_date(1985, 3, 15));
    EXPECT_EQ(time_date("2020").days(), 2020U);
}

TEST(TimeDate, RefusesOtherTexts) {
    for (const char* text : {"1969-12-31", "15-03-2020"}) {
        EXPECT_EQ((refusal<time_date, time_conversion_error>(text)),
                  "Time conversion \"str2date: unknown format for a date\": 45");
    }
    for (const char* text : {"2020-03", "2020-", "15.03", "15.", "2020-03-00", "15.03.20", "2020-4294967299-01"}) {
        EXPECT_EQ((refusal<time_date, overflow_error>(text)), "Integer overflow") << text;
    }
    EXPECT_EQ((refusal<time_date, time_overflow_error>("9999-12-33")),
              "Time overflow \"time_date::time_date(const char*)\": 2932898");
    EXPECT_THROW(time_date(static_cast<const char*>(nullptr)), null_pointer);
}

TEST(TimeDay, TheLengthOfTheTextDecidesItsLayout) {
    const std::pair<const char*, int> cases[] = {
        {"12:34:56", 45296}, {"12.34.56.789", 45296},
        {"123456", 45296},   {"12:34", 45240},
        {"1234", 1234},      {"7:05:09", 25500},
        {"7:05", 7},         {"7", 0},
        {"24:00:00", 86400}, {"", 0},
    };
    for (const auto& [text, seconds] : cases) {
        EXPECT_EQ(time_day(text).seconds(), seconds) << text;
    }
    const std::string overflow = "Time overflow \"time_day::time_day(const char*)\": ";
    EXPECT_EQ((refusal<time_day, time_overflow_error>("24:00:01")), overflow + "86401");
    EXPECT_EQ((refusal<time_day, time_overflow_error>("12345")), overflow + "44442000");
    EXPECT_EQ((refusal<time_day, time_overflow_error>("1193047:00:00")), overflow + "4294969200");
    EXPECT_THROW(time_day("99999999999999999999999999:00:00"), time_overflow_error);
}

TEST(TimeStamp, ReadsDateAndTime) {
    for (const char* text : {"2020-03-15 12:34:56", "2020-03-15T12:34:56.789", "2020-03-15-12.34.56", "20200315123456",
                             "20200315-123456", "15.03.2020 12:34:56", "03/15/2020-123456"}) {
        EXPECT_EQ(time_stamp(text).ticks(), std::uint64_t{1584275696} << 24) << text;
    }
    EXPECT_EQ(printed(time_stamp("2020-03-15")), "2020-03-15 00:00:00");
    EXPECT_EQ(printed(time_stamp("15.03.2020")), "2020-03-15 00:00:00");
    EXPECT_EQ(printed(time_stamp("2020-03-15 25")), "2020-03-16 01:00:00");
    EXPECT_EQ(printed(time_stamp("20200315", "25:00:01")), "2020-03-16 01:00:01");
}

TEST(TimeStamp, RefusesWhatItCannotReadOrHold) {
    const std::string unknown = "Time conversion \"str2datetime: unknown format for a date\": ";
    EXPECT_EQ((refusal<time_stamp, time_conversion_error>("20200315")), unknown + "48");
    EXPECT_EQ((refusal<time_stamp, time_conversion_error>("2020")), unknown + "0");
    EXPECT_EQ((refusal<time_stamp, time_conversion_error>("15-03-2020")), unknown + "45");
    EXPECT_EQ((refusal<time_stamp, time_overflow_error>("9999-12-31 24:00:00")),
              "Time overflow \"time_stamp::time_stamp(const char*)\": 253402300800");
    EXPECT_EQ(messageOf<time_overflow_error>([] { time_stamp("9999-12-31", "24:00:00"); }),
              "Time overflow \"time_stamp::time_stamp(const char*, const char*)\": 253402300800");
    EXPECT_EQ(messageOf<time_overflow_error>([] { time_stamp(time_stamp::max_seconds + 1); }),
              "Time overflow \"time_stamp::time_stamp(uint64_t)!\": 253402300800");
    EXPECT_EQ(messageOf<time_overflow_error>([] { time_stamp(time_stamp::max_seconds).add_micros(1000000); }),
              "Time overflow \"time_stamp::add_micros(uint64_t mcs)\": 1000000");
    EXPECT_EQ(messageOf<time_overflow_error>([] { time_stamp::from_ticks(0x3AFFF59300000000).month(); }),
              "Time overflow \"time_date::time_date(uint32_t scn)\": 2932898");
    EXPECT_THROW(time_stamp("2020-03-15", nullptr), null_pointer);
}

TEST(TimeStamp, AddedMicrosecondsDoNotDrift) {
    time_stamp stamp;
    for (std::uint64_t micros = 0; micros < 2100000; micros += 7, stamp.add_micros(7)) {
        ASSERT_TRUE(stamp.seconds() * 1000000 + stamp.micros() == micros) << micros;
    }
}

TEST(TimeStamp, PrintsEachFormatWholeOrNotAtAll) {
    const time_stamp stamp = time_stamp("2020-03-05 07:08:09").add_micros(123456);
    const std::string texts[] = {"2020-03-05 07:08:09.123456",    "03/05/2020-07.08.09.123456",
                                 "05.03.2020-07.08.09.123456",    "2020-03-05-07.08.09.123456",
                                 "Do05.03.2020-07.08.09h.123456", "20200305-070809.123456",
                                 "05.03.2020-07.08.09.123456"};
    for (int format = 0; format < 7; ++format) {
        EXPECT_EQ(printed(stamp, format, texts[format].size() + 1), texts[format]);
        for (std::size_t length = 0; length <= texts[format].size(); ++length) {
            EXPECT_EQ(printed(stamp, format, length), "null");
        }
    }
    EXPECT_EQ(printed(time_stamp(time_stamp::max_seconds), 0, 20), "9999-12-31 23:59:59");
    EXPECT_EQ(printed(time_stamp::from_ticks((time_stamp::max_seconds + 1) << 24)), "null");
    EXPECT_EQ(printed(time_stamp::infinite(), 0, 14), "infinite-time");
    EXPECT_EQ(printed(time_stamp::infinite(), 0, 13), "null");
}

TEST(TimeDiff, ReadsAndPrintsSignedDurations) {
    EXPECT_EQ(printed(time_diff("-12:34:56")), "-12:34:56");
    EXPECT_EQ(printed(time_diff("-12:34:56"), 4), "-12.34.56h");
    EXPECT_EQ(printed(time_diff("12:34:56"), 4), "+12.34.56h");
    EXPECT_EQ(printed(time_diff("+100:00:00")), "100:00:00");
    EXPECT_EQ(printed(time_diff::from_ticks(-(3 << 23)), 5), "-000001");
    EXPECT_EQ(printed(time_diff::from_ticks(static_cast<std::int64_t>(0xC000000000000000)), 0, 13), "duration_min");
    EXPECT_EQ(printed(time_diff::minimal(), 0, 12), "null");
    EXPECT_EQ(printed(time_diff("76354974:09:03")), "76354974:09:03");
    EXPECT_EQ((refusal<time_diff, time_overflow_error>("76354974:09:04")),
              "Time overflow \"time_diff::time_diff( const char*)\": 274877906944");
}

TEST(TimeText, AnswersTheTerminatorAndKeepsTheHoursThatFit) {
    char text[16];
    EXPECT_EQ(impl::date2string(18336, text, 9, time_format_compact), text + 8);
    EXPECT_STREQ(text, "20200315");
    EXPECT_EQ(impl::date2string(time_date::max_days, text, sizeof(text), time_format_iso), nullptr);
    EXPECT_EQ(impl::time2string(12345 * 3600, text, 4, time_format_iso), nullptr);
    EXPECT_STREQ(text, "123");
}

}  // namespace
}  // namespace zemtc
