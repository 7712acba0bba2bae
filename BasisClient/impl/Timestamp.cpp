// The two operations of `Timer` that turn time stamps into text and back.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/StringUtil.hpp"
#include "BasisClient/System/SystemTime.hpp"
#include "BasisClient/Timer.hpp"
#include "zemt/exception.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/ext/itoa.hpp"
#include "zemt/ext/time.hpp"
#include "zemt/raise.hpp"

namespace BasisClient {
namespace {

using zemtc::ascii::isDigit;

constexpr std::int64_t MICROS_PER_SECOND = 1'000'000;
constexpr std::int64_t MICROS_PER_MINUTE = 60 * MICROS_PER_SECOND;
constexpr std::int64_t MICROS_PER_HOUR = 60 * MICROS_PER_MINUTE;
constexpr std::int64_t MICROS_PER_DAY = 24 * MICROS_PER_HOUR;

// The three groups of a `Timer::Format`.
constexpr int CLOCK_BITS = 0x00F;
constexpr int STYLE_BITS = 0x0F0;
constexpr int FRACTION_BITS = 0xF00;

/// Reads one time stamp from left to right. Each `read` step returns its share in microseconds.
class TimestampParser {
public:
    explicit TimestampParser(const char* text) : m_text(text), m_next(text) {}

    std::uint64_t parse() {
        std::int64_t micros = readDate();
        if (!atEnd()) {
            require(skipOneOf("T "));
            micros += readTimeOfDay();
            micros += readFraction();
            micros -= readZone();
            require(atEnd() && micros >= 0);
        }
        return static_cast<std::uint64_t>(micros);
    }

private:
    struct Number {
        std::uint64_t value;
        std::ptrdiff_t width;  ///< In characters.
    };

    std::int64_t readDate() {
        const Number first = readNumber<std::uint64_t>();
        if (*m_next == 'T') {
            require(first.width == 6);  // YYMMDD, of the years from 1900 to 1999
            return midnight(first.value / 10000, first.value / 100 % 100, first.value % 100);
        }
        require(skipOneOf("-:"));
        const std::uint64_t month = readField();
        require(skipOneOf("-:"));
        return midnight(first.value, month, readField());
    }

    std::int64_t readTimeOfDay() {
        const Number first = readNumber<std::uint64_t>();
        if (nextIsOneOf("Z+-,.")) {
            require(first.width == 2 || first.width == 4 || first.width == 6);
            const std::uint64_t hhmmss = first.value * (first.width == 2 ? 10000 : first.width == 4 ? 100 : 1);
            return duration(hhmmss / 10000, hhmmss / 100 % 100, hhmmss % 100);
        }
        const std::uint64_t minutes = skipOneOf(":") ? readField() : 0;
        const std::uint64_t seconds = skipOneOf(":") ? readField() : 0;
        return duration(first.value, minutes, seconds);
    }

    std::int64_t readFraction() {
        std::int64_t micros = 0;
        if (skipOneOf(".,")) {
            for (std::int64_t weight = MICROS_PER_SECOND / 10; isDigit(*m_next); weight /= 10) {
                require(weight != 0);
                micros += weight * (*m_next++ - '0');
            }
        }
        return micros;
    }

    std::int64_t readZone() {
        const std::int64_t sign = *m_next == '-' ? -1 : 1;
        if (!skipOneOf("+-")) {
            skipOneOf("Z");
            return 0;
        }
        const Number first = readNumber<std::uint16_t>();
        if (skipOneOf(":")) {
            const std::uint64_t minutes = readField();
            skipOneOf("Z");
            return sign * duration(first.value, minutes, 0);
        }
        require(first.width == 2 || first.width == 4);
        return sign *
               (first.width == 2 ? duration(first.value, 0, 0) : duration(first.value / 100, first.value % 100, 0));
    }

    static std::int64_t midnight(std::uint64_t year, std::uint64_t month, std::uint64_t day) {
        // An absurd year must reach the date's own range check as an absurd one.
        year = std::min<std::uint64_t>(year, std::numeric_limits<std::int32_t>::max());
        const zemtc::time_date date(static_cast<std::int32_t>(year), static_cast<std::int32_t>(month),
                                    static_cast<std::int32_t>(day));
        return date.days() * MICROS_PER_DAY;
    }

    /// The fields have 16 bits and no other limit.
    static std::int64_t duration(std::uint64_t hours, std::uint64_t minutes, std::uint64_t seconds) {
        return static_cast<std::uint16_t>(hours) * MICROS_PER_HOUR +
               static_cast<std::uint16_t>(minutes) * MICROS_PER_MINUTE +
               static_cast<std::uint16_t>(seconds) * MICROS_PER_SECOND;
    }

    template <class Value>
    Number readNumber() {
        const char* const start = m_next;
        const auto value = zemtc::strtoint<Value>(start, &m_next, 10);
        require(m_next != start && isDigit(m_next[-1]));
        return {value, m_next - start};
    }

    std::uint64_t readField() { return readNumber<std::uint16_t>().value; }

    bool atEnd() const { return *m_next == '\0'; }
    bool nextIsOneOf(const char* characters) const { return !atEnd() && std::strchr(characters, *m_next) != nullptr; }

    bool skipOneOf(const char* characters) {
        const bool found = nextIsOneOf(characters);
        m_next += found ? 1 : 0;
        return found;
    }

    void require(bool wellFormed) const {
        if (!wellFormed) {
            zemtc::raise(Basis__ERR_BASE_TIMESTAMP(), zemtc::msgarg_text("timestamp", m_text));
        }
    }

    const char* m_text;
    const char* m_next;
};

}  // namespace

char* Timer::formatTimestamp(std::uint64_t micros, char* buffer, std::size_t length, int format) {
    if (micros == 0) {
        strncpy(buffer, "<none>", length);
        return buffer;
    }
    const auto seconds = static_cast<std::int64_t>(micros / MICROS_PER_SECOND);
    const auto fraction = static_cast<int>(micros % MICROS_PER_SECOND);
    const int clock = format & CLOCK_BITS;
    const int style = format & STYLE_BITS;
    const bool withZone = style == WithZone || style == Iso8601;
    const auto time =
        clock == LocalTime ? SystemClient::DateTime::local(seconds) : SystemClient::DateTime::universal(seconds);

    char text[48];
    std::size_t used = snprintf(text, sizeof text, "%04d-%02d-%02d%c%02d:%02d:%02d", time.year, time.month, time.day,
                                style == Iso8601 ? 'T' : ' ', time.hour, time.minute, time.second);
    if ((format & FRACTION_BITS) == Microseconds) {
        used += snprintf(text + used, sizeof text - used, ".%06d", fraction);
    } else if ((format & FRACTION_BITS) == Milliseconds) {
        used += snprintf(text + used, sizeof text - used, ".%03d", fraction / 1000);
    }
    if (withZone && clock == LocalTime) {
        // The offset of that date, not today's: daylight saving may differ.
        const int minutes = SystemClient::timeZoneOffsetAt(seconds) / 60;
        snprintf(text + used, sizeof text - used, "%c%02d:%02d", minutes < 0 ? '-' : '+', std::abs(minutes) / 60,
                 std::abs(minutes) % 60);
    } else if (withZone || clock == UtcTime) {
        strncat(text, "Z", sizeof text);
    }
    strncpy(buffer, text, length);
    return buffer;
}

std::uint64_t Timer::parseTimestamp(const char* text) {
    return TimestampParser(text).parse();
}

}  // namespace BasisClient
