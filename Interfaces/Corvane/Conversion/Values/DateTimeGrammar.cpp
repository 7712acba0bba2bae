#include "Interfaces/Corvane/Conversion/Values/DateTimeGrammar.hpp"

#include <algorithm>
#include <cstdint>

#include "Interfaces/Corvane/Conversion/Values/Calendar.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane::Conversion {
namespace {

using zemtc::ascii::isDigit;

constexpr tagSQL_TIMESTAMP_STRUCT FIRST_OF_JANUARY = {0, 1, 1, 0, 0, 0, 0};

constexpr bool isBlank(char c) noexcept {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

/// A position in a text. What doesn't match isn't taken.
class Cursor {
public:
    explicit Cursor(std::string_view text) noexcept : m_next(text.data()), m_end(text.data() + text.size()) {}

    bool atEnd() const noexcept { return m_next == m_end; }
    /// 0 at the end.
    char peek() const noexcept { return atEnd() ? '\0' : *m_next; }
    /// Whether digits were taken, all of them 0.
    bool sawOnlyZeros() const noexcept { return m_digitBits == '0'; }

    bool take(char c) noexcept { return advanceIf(peek() == c); }
    bool take(std::string_view word) noexcept {
        return std::all_of(word.begin(), word.end(), [this](char c) { return take(c); });
    }
    bool takeLetter(char capital) noexcept { return advanceIf(zemtc::ascii::toUpper(peek()) == capital); }
    bool takeBlank() noexcept { return advanceIf(isBlank(peek())); }
    bool takeDateSeparator() noexcept { return advanceIf(peek() == '-' || peek() == '/' || peek() == '.'); }

    /// Takes up to `most` digits and returns their number. `field` changes only when there is one.
    template <class Field>
    int takeDigits(int most, Field& field) noexcept {
        std::uint32_t value = 0;
        int count = 0;
        for (; count < most && isDigit(peek()); ++count) {
            m_digitBits |= static_cast<unsigned char>(*m_next);
            value = value * 10 + static_cast<std::uint32_t>(*m_next++ - '0');
        }
        if (count != 0) {
            field = static_cast<Field>(value);
        }
        return count;
    }
    bool takeOneOrTwoDigits(std::uint16_t& field) noexcept { return takeDigits(2, field) != 0; }
    bool takeTwoDigits(std::uint16_t& field) noexcept { return takeDigits(2, field) == 2; }

    /// Takes all digits, and returns the first nine as nanoseconds.
    std::uint32_t takeFraction() noexcept {
        std::uint32_t fraction = 0;
        for (int places = takeDigits(9, fraction); places < 9; ++places) {
            fraction *= 10;
        }
        for (; isDigit(peek()); ++m_next) {
            m_digitBits |= static_cast<unsigned char>(*m_next);
        }
        return fraction;
    }

    Cursor& skipBlanks() noexcept {
        m_next = std::find_if_not(m_next, m_end, isBlank);
        return *this;
    }

private:
    bool advanceIf(bool matches) noexcept {
        m_next += matches ? 1 : 0;
        return matches;
    }

    const char* m_next;
    const char* m_end;
    unsigned m_digitBits = 0;  ///< All digits taken, ORed: '0' as long as each is that.
};

// ---- What both grammars share

enum class TimeConventionEnum { None, AM, PM };

TimeConventionEnum getTimeConvention(Cursor& text) noexcept {
    Cursor ahead = text;
    const bool isAM = ahead.skipBlanks().takeLetter('A');
    if (!(isAM || ahead.takeLetter('P')) || !ahead.takeLetter('M')) {
        return TimeConventionEnum::None;
    }
    text = ahead;
    return isAM ? TimeConventionEnum::AM : TimeConventionEnum::PM;
}

/// Takes AM or PM if it is there. Returns false when the hour can't have one.
bool applyTimeConvention(Cursor& text, std::uint16_t& hour) noexcept {
    const TimeConventionEnum convention = getTimeConvention(text);
    if (convention == TimeConventionEnum::None) {
        return true;
    }
    if (hour > 12) {
        return false;
    }
    hour = static_cast<std::uint16_t>(hour % 12 + (convention == TimeConventionEnum::PM ? 12 : 0));
    return true;
}

bool isQuoted(const Cursor& text) noexcept {
    return text.peek() == '\'' || text.peek() == '{';
}

/// Takes all of `'value'` or `{keyword 'value'}`, where `takeValue()` takes the value.
template <class TakeValue>
bool takeQuoted(Cursor& text, std::string_view keyword, const TakeValue& takeValue) noexcept {
    const bool isEscape = text.take('{');
    if ((isEscape && !text.take(keyword)) || !text.skipBlanks().take('\'')) {
        return false;
    }
    text.skipBlanks();
    return takeValue() && text.skipBlanks().take('\'') && (!isEscape || text.skipBlanks().take('}')) &&
           text.skipBlanks().atEnd();
}

/// Takes the ":MM:SS" of a quoted form.
template <class Structure>
bool takeMinuteAndSecond(Cursor& text, Structure& time) noexcept {
    return text.take(':') && text.takeTwoDigits(time.minute) && text.take(':') && text.takeTwoDigits(time.second);
}

// ---- Times

bool parse_time_quotedFormat(Cursor& text, tagSQL_TIME_STRUCT& time) noexcept {
    return takeQuoted(text, "t", [&] { return text.takeTwoDigits(time.hour) && takeMinuteAndSecond(text, time); }) &&
           isWithinDay(time.hour, time.minute, time.second);
}

/// Takes the minute or the second. A single digit needs a colon before it if it ends the text.
int takeClockField(Cursor& text, std::uint16_t& field) noexcept {
    const bool hasColon = text.take(':');
    const int digits = text.takeDigits(2, field);
    return digits == 1 && !hasColon && text.atEnd() ? 0 : digits;
}

bool takeTime(Cursor& text, tagSQL_TIME_STRUCT& time) noexcept {
    if (!text.takeOneOrTwoDigits(time.hour)) {
        return false;
    }
    for (std::uint16_t* const field : {&time.minute, &time.second}) {
        if (text.atEnd()) {
            return true;
        }
        if (takeClockField(text, *field) == 0) {
            return false;
        }
    }
    if (text.take('.')) {
        text.takeFraction();
    }
    return applyTimeConvention(text, time.hour) && text.skipBlanks().atEnd();
}

// ---- Timestamps

class TimestampParser {
public:
    TimestampParser(tagSQL_TIMESTAMP_STRUCT& stamp, std::string_view text) noexcept : m_text(text), m_stamp(stamp) {}

    bool parse() noexcept {
        m_stamp = FIRST_OF_JANUARY;
        if (isQuoted(m_text.skipBlanks())) {
            return takeQuoted(m_text, "ts", [this] { return parse_timestamp_quotedFormat(); });
        }
        return takeDate() && (m_text.atEnd() || takeRest()) && timestamp_valid(m_stamp);
    }

    bool isDateOnly() const noexcept { return !m_hasHour; }
    bool isZero() const noexcept { return m_mayBeZero && m_text.sawOnlyZeros(); }

private:
    bool parse_timestamp_quotedFormat() noexcept {
        if (m_text.takeDigits(4, m_stamp.year) != 4 || !m_text.takeDateSeparator() ||
            (m_text.peek() != '0' && m_text.peek() != '1') || !m_text.takeTwoDigits(m_stamp.month) ||
            !m_text.takeDateSeparator() || !m_text.takeTwoDigits(m_stamp.day)) {
            return false;
        }
        if (m_text.takeBlank()) {
            m_hasHour = m_text.takeTwoDigits(m_stamp.hour);
            if (!m_hasHour || !takeMinuteAndSecond(m_text, m_stamp)) {
                return false;
            }
            if (m_text.take('.')) {
                m_mayBeZero = false;
                m_stamp.fraction = m_text.takeFraction();
            }
        }
        return timestamp_valid(m_stamp);
    }

    bool takeDate() noexcept {
        if (m_text.takeDigits(4, m_stamp.year) == 0 || isDigit(m_text.peek())) {
            return false;
        }
        if (!m_text.takeDateSeparator()) {
            return true;
        }
        return m_text.takeOneOrTwoDigits(m_stamp.month) &&
               (!m_text.takeDateSeparator() || m_text.takeOneOrTwoDigits(m_stamp.day));
    }

    /// Takes all that follows the date.
    bool takeRest() noexcept {
        const bool hasBlank = m_text.takeBlank();
        if (hasBlank && m_text.atEnd()) {
            return true;
        }
        const bool isDivided = hasBlank || m_text.take('T');
        m_hasHour = m_text.takeOneOrTwoDigits(m_stamp.hour);
        // Without a divider the hour may be the rest of a year, as in 15.03.2023 and 15.03.2023:10:30.
        const bool isSurelyHour = isDivided || (m_text.peek() == ':' && m_stamp.year > 99);
        if (!m_hasHour || !isSurelyHour || !takeRestOfClock()) {
            return false;
        }
        return m_text.atEnd() ||
               (applyTimeConvention(m_text, m_stamp.hour) && takeTimeZone() && m_text.skipBlanks().atEnd());
    }

    bool takeRestOfClock() noexcept {
        if ((m_text.take(':') && !m_text.takeOneOrTwoDigits(m_stamp.minute)) ||
            (m_text.take(':') && !m_text.takeOneOrTwoDigits(m_stamp.second))) {
            return false;
        }
        if (!m_text.take('.')) {
            return true;
        }
        const bool hasDigit = isDigit(m_text.peek());
        m_stamp.fraction = m_text.takeFraction();
        return hasDigit;
    }

    /// Takes Z, +05, -0530 or +05:30 if one begins here. Returns false when it is malformed.
    bool takeTimeZone() noexcept {
        const bool isUniversal = m_text.take('Z');
        if (!isUniversal && !m_text.take('+') && !m_text.take('-')) {
            return true;
        }
        m_mayBeZero = false;
        return isUniversal || takeOffset();
    }

    bool takeOffset() noexcept {
        std::uint16_t hours = 0;
        std::uint16_t minutes = 0;
        if (!m_text.takeTwoDigits(hours)) {
            return false;
        }
        const bool hasMinutes = m_text.take(':') || isDigit(m_text.peek());
        return (!hasMinutes || m_text.takeTwoDigits(minutes)) && isValidClock(hours, minutes, 0);
    }

    Cursor m_text;
    tagSQL_TIMESTAMP_STRUCT& m_stamp;
    bool m_hasHour = false;
    bool m_mayBeZero = true;
};

// ---- Digits alone

/// Whether so many digits mean something. They always fill the fields from the left.
bool isDigitCountOf(DateTimeKind kind, std::size_t count) noexcept {
    constexpr auto SET_OF = [](auto... each) { return ((1U << each) | ...); };
    constexpr std::uint32_t COUNTS[] = {
        SET_OF(1, 2, 3, 4, 6, 8, 14),              // YYYY, YYYYMM, YYYYMMDD, or a timestamp
        SET_OF(1, 2, 4, 6, 14),                    // HH, HHMM, HHMMSS, or a timestamp
        SET_OF(1, 2, 3, 4, 6, 8, 10, 12, 14, 20),  // up to YYYYMMDDHHMMSS and microseconds
    };
    return count <= 20 && (COUNTS[static_cast<int>(kind)] >> count & 1U) != 0;
}

}  // namespace

bool parse_time(tagSQL_TIME_STRUCT& time, std::string_view text) noexcept {
    time = {};
    Cursor cursor(text);
    if (isQuoted(cursor.skipBlanks())) {
        return parse_time_quotedFormat(cursor, time);
    }
    return takeTime(cursor, time) && time_valid(time);
}

// Flattened, so that the cursor stays in registers.
[[gnu::flatten]] bool parse_timestamp(tagSQL_TIMESTAMP_STRUCT& stamp, std::string_view text, bool& dateOnly,
                                      bool& zero) noexcept {
    TimestampParser parser(stamp, text);
    const bool isValid = parser.parse();
    dateOnly = parser.isDateOnly();
    zero = parser.isZero();
    return isValid;
}

std::optional<tagSQL_TIMESTAMP_STRUCT> readDigitString(std::string_view digits, DateTimeKind kind) noexcept {
    if (!isDigitCountOf(kind, digits.size())) {
        return std::nullopt;
    }
    constexpr std::size_t DATE_DIGITS = 8;
    Cursor text(kind == DateTimeKind::Date ? digits.substr(0, DATE_DIGITS) : digits);
    tagSQL_TIMESTAMP_STRUCT stamp = FIRST_OF_JANUARY;
    if (kind != DateTimeKind::Time || digits.size() > DATE_DIGITS) {
        text.takeDigits(4, stamp.year);
        text.takeDigits(2, stamp.month);
        text.takeDigits(2, stamp.day);
    }
    text.takeDigits(2, stamp.hour);
    text.takeDigits(2, stamp.minute);
    text.takeDigits(2, stamp.second);
    stamp.fraction = text.takeFraction();
    return text.sawOnlyZeros() ? tagSQL_TIMESTAMP_STRUCT{} : stamp;
}

std::string_view trimDateTimeBlanks(std::string_view text) noexcept {
    while (!text.empty() && isBlank(text.front())) {
        text.remove_prefix(1);
    }
    while (!text.empty() && isBlank(text.back())) {
        text.remove_suffix(1);
    }
    return text;
}

}  // namespace Corvane::Conversion
