#include "testserver/calendar.hpp"

#include "embedded/sql/ascii.hpp"

namespace testserver {
namespace {

// Julian day numbers. The formulas let the year begin in March, so that the leap day is its last.
constexpr int kFirstDay = 1721424;
constexpr int kFirstGregorianDay = 2299161;

/// Whether the text begins like the pattern, in which 9 stands for any digit.
bool beginsLike(std::string_view text, std::string_view pattern) {
    return std::ranges::equal(text.substr(0, pattern.size()), pattern, [](char found, char wanted) {
        return wanted == '9' ? embedded::isDigit(found) : found == wanted;
    });
}

int numberIn(std::string_view text, std::size_t position, std::size_t size) {
    int number = 0;
    for (const char digit : text.substr(position, size)) {
        number = number * 10 + (digit - '0');
    }
    return number;
}

void appendDigits(std::string& text, std::int64_t number, std::size_t size, char follower) {
    text.append(size + 1, follower);
    for (auto digit = text.rbegin() + 1; size-- > 0; ++digit, number /= 10) {
        *digit = static_cast<char>('0' + number % 10);
    }
}

std::optional<std::int64_t> parseTime(std::string_view text) {
    if (!beginsLike(text, "99:99:99") || text[3] > '5' || text[6] > '5' || (text.size() > 8 && text[8] != '.')) {
        return std::nullopt;
    }
    std::int64_t ticks = numberIn(text, 0, 2) * kTicksPerHour + numberIn(text, 3, 2) * kTicksPerMinute +
                         numberIn(text, 6, 2) * kTicksPerSecond;
    std::int64_t unit = kTicksPerSecond;
    for (const char digit : text.substr(std::min<std::size_t>(text.size(), 9))) {
        unit /= 10;
        if (!embedded::isDigit(digit) || (unit == 0 && digit != '0')) {
            return std::nullopt;
        }
        ticks += (digit - '0') * unit;
    }
    return ticks <= kTicksPerDay ? std::optional(ticks) : std::nullopt;
}

}  // namespace

Date Date::ofDayNumber(int number) {
    const int julianDay = number + kFirstDay;
    int centuries = 0;
    int days = julianDay + 32082;
    if (julianDay >= kFirstGregorianDay) {
        centuries = (4 * (julianDay + 32044) + 3) / 146097;
        days = julianDay + 32044 - 146097 * centuries / 4;
    }
    const int years = (4 * days + 3) / 1461;
    const int dayOfYear = days - 1461 * years / 4;
    const int months = (5 * dayOfYear + 2) / 153;
    return {100 * centuries + years - 4800 + months / 10, months + 3 - 12 * (months / 10),
            dayOfYear - (153 * months + 2) / 5 + 1};
}

int Date::dayNumber() const {
    const int years = year + 4800 - (month < 3 ? 1 : 0);
    const int days = day + (153 * ((month + 9) % 12) + 2) / 5 + 365 * years + years / 4;
    const int gregorian = days - years / 100 + years / 400 - 32045;
    return (gregorian >= kFirstGregorianDay ? gregorian : days - 32083) - kFirstDay;
}

bool Date::isValid() const {
    return year >= 1 && year <= 9999 && month >= 1 && month <= 12 && day >= 1 &&
           (day <= 28 || ofDayNumber(dayNumber()) == *this);
}

std::optional<Moment> Moment::parse(std::string_view text) {
    Moment moment;
    if (beginsLike(text, "9999-99-99")) {
        moment.date = Date{numberIn(text, 0, 4), numberIn(text, 5, 2), numberIn(text, 8, 2)};
        if (!moment.date->isValid() || (text.size() > 10 && text[10] != ' ')) {
            return std::nullopt;
        }
        if (text.size() == 10) {
            return moment;
        }
        text.remove_prefix(11);
    }
    moment.ticks = parseTime(text);
    return moment.ticks ? std::optional(moment) : std::nullopt;
}

void Moment::write(std::string& text) const {
    text.clear();
    if (date) {
        appendDigits(text, date->year, 4, '-');
        appendDigits(text, date->month, 2, '-');
        appendDigits(text, date->day, 2, ' ');
    }
    if (ticks) {
        appendDigits(text, *ticks / kTicksPerHour, 2, ':');
        appendDigits(text, *ticks / kTicksPerMinute % 60, 2, ':');
        appendDigits(text, *ticks / kTicksPerSecond % 60, 2, '.');
        appendDigits(text, *ticks % kTicksPerSecond, 7, '0');
        text.resize(text.find_last_not_of('0') + 1);
    }
    if (text.ends_with(' ') || text.ends_with('.')) {
        text.pop_back();
    }
}

}  // namespace testserver
