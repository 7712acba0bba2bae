// Text into numbers, dates and times. The rules are those of the C library in the "C" locale, whatever the
// application's locale is and however wide its `long`.
#include <array>
#include <charconv>
#include <cmath>

#include "Interfaces/Corvane/Conversion/Values/Calendar.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "Interfaces/Corvane/Conversion/impl/DateTimeOutput.hpp"
#include "Interfaces/Corvane/Conversion/impl/StringTypeCodeTraits.hpp"

namespace Corvane::Conversion {
namespace {

constexpr std::string_view WHITE_SPACE = " \t\n\v\f\r";
constexpr std::size_t MAX_LENGTH = 63;
constexpr std::size_t MAX_DECIMAL_LENGTH = 512;

/// Takes pieces off the front of a text.
class Scanner {
public:
    explicit Scanner(std::string_view text) noexcept : m_rest(text) {}

    std::string_view rest() const noexcept { return m_rest; }

    /// Returns whether the next character is one of these, and then takes it.
    bool take(std::string_view characters) noexcept {
        const bool isThere = !m_rest.empty() && characters.find(m_rest.front()) != std::string_view::npos;
        m_rest.remove_prefix(isThere ? 1 : 0);
        return isThere;
    }

    /// Takes a sign if there is one, and returns whether it is a minus.
    bool takeSign() noexcept { return !take("+") && take("-"); }

    std::string_view takeDigits(std::size_t most = std::string_view::npos) noexcept {
        const std::string_view digits = m_rest.substr(0, std::min(m_rest.find_first_not_of("0123456789"), most));
        m_rest.remove_prefix(digits.size());
        return digits;
    }

    void skipWhiteSpace() noexcept {
        m_rest.remove_prefix(std::min(m_rest.find_first_not_of(WHITE_SPACE), m_rest.size()));
    }

    /// As the format "%2hd": white space, then a number of at most `width` characters, its sign among them. Returns -1
    /// when there is none, and for one below 0.
    int takeField(std::size_t width) noexcept {
        skipWhiteSpace();
        const std::size_t before = m_rest.size();
        const bool negative = takeSign();
        const std::string_view digits = takeDigits(width - (before - m_rest.size()));
        int field = -1;
        std::from_chars(digits.data(), digits.data() + digits.size(), field);
        return negative && field != 0 ? -1 : field;
    }

private:
    std::string_view m_rest;
};

/// Returns the value of digits, 0 without any, and nothing beyond 64 bits.
std::optional<std::uint64_t> valueOf(std::string_view digits) noexcept {
    std::uint64_t value = 0;
    const bool fits =
        std::from_chars(digits.data(), digits.data() + digits.size(), value).ec != std::errc::result_out_of_range;
    return fits ? std::optional(value) : std::nullopt;
}

// ---- Numbers. The empty text is 0.

Corvane_Retcode writeInteger(const GenericOutputConverter& out, std::string_view text) {
    Scanner scanner(text);
    const bool negative = scanner.takeSign();
    const std::string_view digits = scanner.takeDigits();
    const std::optional<std::uint64_t> magnitude = valueOf(digits);
    const bool refusesMinus = out.kind() == HostKind::Unsigned && out.info().size >= 4;
    if ((negative && refusesMinus) || !magnitude || *magnitude > (negative ? out.lowestMagnitude() : out.highest())) {
        out.overflow(text);
    }
    if (!text.empty() && (digits.empty() || !scanner.rest().empty())) {
        out.fail(ErrorCode::InvalidNumericValue);
    }
    out.tryInteger(negative, *magnitude);
    return CORVANE_OK;
}

template <class Float>
Corvane_Retcode writeFloating(const GenericOutputConverter& out, std::string_view text) {
    if (text.empty()) {
        return out.store(Float{0});
    }
    Scanner scanner(text);
    const bool negative = scanner.takeSign();
    Scanner hexadecimal = scanner;
    const bool hasPrefix = hexadecimal.take("0") && hexadecimal.take("xX");
    const bool isHexadecimal = hasPrefix && Scanner(hexadecimal).take(".0123456789abcdefABCDEF");
    const std::string_view number = isHexadecimal ? hexadecimal.rest() : scanner.rest();

    Float magnitude = 0;
    const auto [end, error] = std::from_chars(number.data(), number.data() + number.size(), magnitude,
                                              isHexadecimal ? std::chars_format::hex : std::chars_format::general);
    if (number.starts_with('-')) {
        out.fail(ErrorCode::InvalidNumericValue);
    }
    if (error == std::errc::result_out_of_range || std::fpclassify(magnitude) == FP_SUBNORMAL) {
        out.overflow(text);
    }
    if (error != std::errc() || end != number.data() + number.size()) {
        out.fail(ErrorCode::InvalidNumericValue);
    }
    return out.store(negative ? -magnitude : magnitude);
}

/// Fails unless one of the readers of the number values has succeeded.
void requireNumber(const GenericOutputConverter& out, std::string_view text, Corvane_Retcode result) {
    if (result == CORVANE_OVERFLOW) {
        out.overflow(text);
    }
    if (result == CORVANE_NOT_OK) {
        out.fail(ErrorCode::InvalidNumericValue);
    }
}

Corvane_Retcode writeNumeric(const GenericOutputConverter& out, std::string_view text) {
    SQL_NUMERIC_STRUCT numeric{};
    requireNumber(out, text, SQLNumeric::asciiStringToNumeric(numeric, text.empty() ? "0" : text));
    return out.store(numeric);
}

Corvane_Retcode writeDecimalFloat(const GenericOutputConverter& out, std::string_view text) {
    Decimal decimal;
    requireNumber(out, text, text.empty() ? CORVANE_NOT_OK : decimal.fromString(text));
    if (!out.tryDecimalFloat(decimal)) {
        out.raise(ErrorCode::NumericOverflowWithValue, static_cast<const char*>(nullptr), true);
    }
    return CORVANE_OK;
}

/// Every piece of the number may be missing: "." and "E" are 0.
Corvane_Retcode writePacked(const GenericOutputConverter& out, std::string_view text, const PackedTarget& target) {
    Scanner scanner(text);
    const bool negative = scanner.takeSign();
    const std::string_view whole = scanner.takeDigits();
    const std::string_view fraction = scanner.take(".") ? scanner.takeDigits() : std::string_view();
    std::int64_t exponent = 0;
    if (scanner.take("eE")) {
        const bool isBelowZero = scanner.takeSign();
        exponent = static_cast<std::int64_t>(
            std::min<std::uint64_t>(valueOf(scanner.takeDigits()).value_or(INT32_MAX), INT32_MAX));
        exponent = isBelowZero ? -exponent : exponent;
    }
    if (!scanner.rest().empty()) {
        out.fail(ErrorCode::InvalidNumericValue);
    }

    std::array<char, MAX_DECIMAL_LENGTH> joined;  // NOLINT(*-member-init): filled next
    const std::string_view all(joined.data(), std::copy(fraction.begin(), fraction.end(),
                                                        std::copy(whole.begin(), whole.end(), joined.data())));
    const std::string_view significant = all.substr(std::min(all.find_first_not_of('0'), all.size()));
    const std::int64_t point = significant.empty() ? 0 : std::ssize(significant) - std::ssize(fraction) + exponent;
    return out.translateDecimalOutputData({negative, significant, point}, target);
}

// ---- Dates and times. What follows the last field is ignored.

bool takeDate(Scanner& scanner, Timestamp& fields) noexcept {
    const int year = scanner.takeField(4);
    const int month = year >= 0 && scanner.take("-") ? scanner.takeField(2) : -1;
    const int day = month >= 1 && month <= 12 && scanner.take("-") ? scanner.takeField(2) : -1;
    fields.year = static_cast<std::int16_t>(year);
    fields.month = static_cast<std::uint16_t>(month);
    fields.day = static_cast<std::uint16_t>(day);
    return day >= 1 && day <= daysInMonth(year, month);
}

bool takeTime(Scanner& scanner, Timestamp& fields, bool allowsEndOfDay) noexcept {
    const int hour = scanner.takeField(2);
    const int minute = hour >= 0 && scanner.take(":") ? scanner.takeField(2) : -1;
    const int second = minute >= 0 && scanner.take(":") ? scanner.takeField(2) : -1;
    fields.hour = static_cast<std::uint16_t>(hour);
    fields.minute = static_cast<std::uint16_t>(minute);
    fields.second = static_cast<std::uint16_t>(second);
    if (hour == 24) {
        return allowsEndOfDay && minute == 0 && second == 0;
    }
    return second >= 0 && hour <= 23 && minute <= 59 && second <= (hour == 23 && minute == 59 ? 60 : 59);
}

/// Each character is a place, also a blank or a sign before the digits.
bool readFraction(std::string_view text, Timestamp& fields) noexcept {
    constexpr Magnitude BILLION = 1'000'000'000;
    Scanner scanner(text);
    scanner.skipWhiteSpace();
    const bool negative = scanner.takeSign();
    const std::string_view digits = scanner.takeDigits();
    const std::uint64_t value = valueOf(digits).value_or(UINT64_MAX);
    if ((digits.empty() && !text.empty()) || !scanner.rest().empty() || value >= BILLION || (negative && value != 0)) {
        return false;
    }
    fields.fraction = static_cast<std::uint32_t>(scaleByPowerOfTen(value, 9 - std::ssize(text), BILLION).value_or(0));
    return true;
}

Corvane_Retcode writeDateTime(const GenericOutputConverter& out, std::string_view text) {
    Timestamp fields{};
    if (out.hostType() == CORVANE_HOSTTYPE_DATE) {
        if (Scanner scanner(text); !takeDate(scanner, fields)) {
            out.failForColumn(ErrorCode::IllegalDate);
        }
    } else if (out.hostType() == CORVANE_HOSTTYPE_TIME) {
        if (Scanner scanner(text); !takeTime(scanner, fields, /*allowsEndOfDay=*/true)) {
            out.failForColumn(ErrorCode::IllegalTime);
        }
    } else {
        const std::size_t point = text.find('.');
        Scanner scanner(text.substr(0, point));
        if (!takeDate(scanner, fields) || !takeTime(scanner, fields, /*allowsEndOfDay=*/false) ||
            (point != std::string_view::npos && !readFraction(text.substr(point + 1), fields))) {
            out.failForColumn(ErrorCode::IllegalTimestamp);
        }
    }
    return storeFields(out, fields);
}

}  // namespace

Corvane_Retcode writeParsed(const GenericOutputConverter& out, std::string_view text) {
    text = text.substr(0, text.find_last_not_of(WHITE_SPACE) + 1);
    text.remove_prefix(std::min(text.find_first_not_of(WHITE_SPACE), text.size()));
    const bool isPacked = out.hostType() == CORVANE_HOSTTYPE_DECIMAL;
    const bool isTooLong = text.size() > (isPacked ? MAX_DECIMAL_LENGTH : MAX_LENGTH) && text.front() != '\0';
    text = text.substr(0, text.find('\0'));

    if (out.kind() == HostKind::DateTime) {
        return writeDateTime(out, isTooLong ? "" : text);
    }
    const PackedTarget target = isPacked ? out.checkIndicatorAndLength(/*checksPackedLength=*/false) : PackedTarget{};
    if (isTooLong) {
        out.fail(ErrorCode::InvalidNumericValue);
    }
    switch (out.hostType()) {
    case CORVANE_HOSTTYPE_DOUBLE: return writeFloating<double>(out, text);
    case CORVANE_HOSTTYPE_FLOAT: return writeFloating<float>(out, text);
    case CORVANE_HOSTTYPE_NUMERIC: return writeNumeric(out, text);
    case CORVANE_HOSTTYPE_DECIMAL: return writePacked(out, text, target);
    case CORVANE_HOSTTYPE_DECFLOAT_IBM:
    case CORVANE_HOSTTYPE_DECFLOAT_INTEL: return writeDecimalFloat(out, text);
    default: return writeInteger(out, text);
    }
}

}  // namespace Corvane::Conversion
