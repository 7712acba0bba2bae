// The clocks, the time zone and time stamps as text.
#include "BasisClient/Timer.hpp"

#include <gtest/gtest.h>

#include <chrono>
#include <string>

#include "BasisClient/System/SystemTime.hpp"
#include "testing/expect_error.hpp"
#include "testing/printed.hpp"
#include "testing/skip.hpp"
#include "testing/time_zone.hpp"
#include "zemt/stdexcept.hpp"

namespace BasisClient {
namespace {

constexpr std::uint64_t SECOND = 1'000'000;
constexpr std::uint64_t MINUTE = 60 * SECOND;
constexpr std::uint64_t HOUR = 60 * MINUTE;
constexpr std::uint64_t JANUARY_31 = 1706659200 * SECOND;  ///< Of 2024, at midnight UTC.
constexpr std::uint64_t SAMPLE = JANUARY_31 + 12 * HOUR + 34 * MINUTE + 56 * SECOND + 123456;

std::string formatted(std::uint64_t micros, int format, std::size_t length = 64) {
    char buffer[64];
    return Timer::formatTimestamp(micros, buffer, length, format);
}

std::uint64_t wallClock() {
    return std::chrono::system_clock::now().time_since_epoch() / std::chrono::microseconds(1);
}

TEST(Timer, BothClocksInstallThemselvesAndShowTheWallClock) {
    const std::uint64_t before = wallClock();
    const std::uint64_t ticks = Timer::s_fHiPerfTimer();
    const std::uint64_t counter = Timer::s_fHiPerfTimerConvert(ticks);
    const std::uint64_t micros = Timer::s_fMicroTimer();
    if (testing::onWindows) {  // the counter starts with the machine, and the other clock is set by it only once
        EXPECT_LE(counter, Timer::s_fHiPerfTimerConvert(Timer::s_fHiPerfTimer()));
        EXPECT_LE(before, micros + SECOND);
        EXPECT_LE(micros, wallClock() + SECOND);
        return;
    }
    EXPECT_LE(before, counter);
    EXPECT_LE(counter, micros);
    EXPECT_LE(micros, wallClock());
    EXPECT_EQ(+Timer::s_fHiPerfTimer, +Timer::s_fMicroTimer);
}

TEST(Timer, KnowsTheOffsetOfTheZone) {
    // At any hour one of the far zones is on another day than UTC.
    for (const auto& [rule, minutes] : std::initializer_list<std::pair<const char*, std::int64_t>>{
             {"XXX0", 0}, {"XXX-1", 60}, {"XXX3:30", -210}, {"XXX-14", 840}, {"XXX12", -720}}) {
        const testing::TimeZone zone(rule);
        EXPECT_EQ(Timer::initializeTimezone(), minutes * 60'000'000) << rule;
        EXPECT_EQ(Timer::s_TimeZone, minutes * 60'000'000) << rule;

        const std::uint64_t before = Timer::getTimer() * 1000;
        const std::uint64_t local = SystemClient::getSystemMilliTimeLocal() - minutes * 60'000;
        EXPECT_LE(before, local) << rule;
        EXPECT_LE(local, SystemClient::getSystemMilliTimeUTC()) << rule;
    }
}

TEST(Timer, FormatsTimeStamps) {
    const testing::TimeZone zone("XXX-1");
    for (const auto& [format, text] : std::initializer_list<std::pair<int, const char*>>{
             {0x000, "2024-01-31 13:34:56.123456"},
             {0x001, "2024-01-31 12:34:56.123456Z"},
             {0x002, "2024-01-31 12:34:56.123456"},
             {0x012, "2024-01-31 12:34:56.123456Z"},
             {0x020, "2024-01-31T13:34:56.123456+01:00"},
             {0x121, "2024-01-31T12:34:56.123Z"},
             {0x211, "2024-01-31 12:34:56Z"},
         }) {
        EXPECT_EQ(formatted(SAMPLE, format), text);
    }
    EXPECT_EQ(formatted(0, 0), "<none>");
    EXPECT_EQ(formatted(SAMPLE, 0, 5), "2024");
    EXPECT_EQ(formatted(SAMPLE, 0, 1), "");
}

TEST(Timer, WritesTheOffsetThatHeldAtTheDate) {
    const testing::TimeZone zone("XXX3:30YYY,J90,J300");
    const std::uint64_t summer = SAMPLE + 182 * 24 * HOUR;
    EXPECT_EQ(formatted(SAMPLE, 0x220), "2024-01-31T09:04:56-03:30");
    EXPECT_EQ(formatted(summer, 0x220), "2024-07-31T10:04:56-02:30");
    EXPECT_EQ(Timer::parseTimestamp(formatted(summer, 0x020).c_str()), summer);
}

TEST(Timer, ParsesTimeStamps) {
    for (const auto& [text, micros] : std::initializer_list<std::pair<const char*, std::uint64_t>>{
             {"2024-01-31", JANUARY_31},
             {"2024:1-31 7", JANUARY_31 + 7 * HOUR},
             {"2024-01-31T12:34", JANUARY_31 + 12 * HOUR + 34 * MINUTE},
             {"2024-01-31T12:34:56.123456", SAMPLE},
             {"2024-01-31T123456,123456Z", SAMPLE},
             {"2024-01-31T12:00:00.5Z", JANUARY_31 + 12 * HOUR + 500000},
             {"2024-01-31 12:00:00+01:30", JANUARY_31 + 10 * HOUR + 30 * MINUTE},
             {"2024-01-31 12:00:00-01:30Z", JANUARY_31 + 13 * HOUR + 30 * MINUTE},
             {"2024-01-31T12-0130", JANUARY_31 + 13 * HOUR + 30 * MINUTE},
             {"2024-01-31T1200+02", JANUARY_31 + 10 * HOUR},
             {"2024-01-31T25:61", JANUARY_31 + 26 * HOUR + MINUTE},
             {"990131T1200Z", 917784000 * SECOND},
         }) {
        EXPECT_EQ(Timer::parseTimestamp(text), micros) << text;
    }
}

TEST(Timer, RefusesOtherTexts) {
    for (const std::string text :
         {"", "x", "2024", "2024-01", "2024-01-", "2024/01/31", "20240131T12Z", "2024-01-31X", "2024-01-31T",
          "2024-01-31T123Z", "2024-01-31T12:", "2024-01-31T12:00:00.1234567", "2024-01-31T12Zx", "2024-01-31T12+1",
          "2024-01-31T12+01:", "2024-01-31T12+01Z", "1970-01-01T00:00:00+01:00"}) {
        EXPECT_EQ(testing::messageOf<zemtc::exception>([&] { Timer::parseTimestamp(text.c_str()); }),
                  "Invaild or unknown timestamp format: " + text);
    }
    for (const char* const text : {"240131T1200Z", "2024-13-01", "4294969320-01-31"}) {
        EXPECT_NE(testing::messageOf<zemtc::overflow_error>([&] { Timer::parseTimestamp(text); }), "nothing was thrown")
            << text;
    }
}

TEST(DateTime, PrintsPaddedAndLeavesTheStreamAsItWas) {
    SystemClient::DateTime time = SystemClient::DateTime::universal(SAMPLE / SECOND - 30 * 24 * 3600 - 10 * 3600);
    time.milliseconds = 7;
    testing::Sink sink;
    zemtc::ostream stream(&sink);
    stream << time;
    stream.width(3);
    stream << 1;
    EXPECT_EQ(sink.text, "01.01.2024 02:34:56 007 Mon  1");
}

}  // namespace
}  // namespace BasisClient
