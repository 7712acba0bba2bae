// Reading decimal numbers from text, whatever the locale. Text is a view: it needs no terminator and is never changed.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Values/Magnitude.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/impl/byte_order.hpp"

namespace Corvane::Conversion {

/// The pieces of a text of the form
///
///     [blanks] [sign] [digits] [separator [digits]] [blanks] [E [sign] [digits]] [blanks] [rest]
///
/// Every text has this form; each reader decides by its own grammar which of the oddities it accepts. Blanks are the
/// bytes 9 to 13 and 32. The views point into the text.
struct ScannedNumber {
    std::string_view integerDigits;  ///< With their leading zeros.
    std::string_view fractionDigits;
    std::string_view exponentText;  ///< From the "E" or "e" to the exponent's last digit; empty without the letter.
    std::string_view rest;          ///< From the first character that fits nowhere.
    std::int64_t exponent = 0;      ///< Saturated far beyond the length of any text.
    bool negative = false;
    bool hasSeparator = false;
    bool blankBeforeExponent = false;
    bool emptyExponent = false;   ///< The letter has no digits after it.
    bool trailingBlanks = false;  ///< Blanks follow the last piece. The leading ones don't count.

    bool hasDigits() const noexcept { return !integerDigits.empty() || !fractionDigits.empty(); }

    /// Returns whether the text is a number without any oddity, between optional blanks.
    bool isWellFormed() const noexcept { return hasDigits() && !blankBeforeExponent && !emptyExponent && rest.empty(); }

    /// Returns whether the text has nothing but blanks, or ends right behind its sign.
    bool endsBeforeNumber() const noexcept {
        return !hasDigits() && !hasSeparator && exponentText.empty() && rest.empty() && !trailingBlanks;
    }
};

/// Takes `text` apart. The decimal separator is the full stop or `otherSeparator`.
inline ScannedNumber scanNumber(std::string_view text, char otherSeparator = '.') noexcept;

/// Returns whether `text` is a well-formed number with "." or "," as its separator.
bool isValidDecimalNumberString(std::string_view text) noexcept;

/// The digits of a number from the first that isn't zero. Its magnitude is 0.DIGITS times 10^`point()`.
class SignificantDigits {
public:
    explicit SignificantDigits(const ScannedNumber& number) noexcept;

    /// Returns the number of digits, trailing zeros included; 0 for the number zero.
    std::int64_t count() const noexcept { return static_cast<std::int64_t>(m_head.size() + m_tail.size()); }
    std::int64_t point() const noexcept { return m_point; }

    /// Returns the first `count` digits as an integer; `count` is at most `count()` and at most 38.
    Magnitude leading(std::int64_t count) const noexcept;

    /// Returns the magnitude times 10^`scale` without its fraction, or nothing when that has more than 38 digits.
    std::optional<Magnitude> scaled(int scale) const noexcept;

    /// Returns the `float` or `double` nearest to the magnitude, in one rounding: infinity when it is too large, zero
    /// when it is too small.
    template <std::floating_point Float>
    Float nearest() const noexcept;

private:
    std::string_view m_head;  ///< The digits on either side of the separator.
    std::string_view m_tail;
    std::int64_t m_point;
};

/// Returns the `double` nearest to `magnitude` times 10^`exponent`, infinity and zero included.
double nearestDouble(Magnitude magnitude, int exponent) noexcept;

// ---- Inline, so that the pieces of a number stay in registers on their way from the text to its value.

namespace NumberScan {

inline constexpr std::int64_t EXPONENT_LIMIT = std::int64_t{1} << 56U;

/// Takes pieces off the front of a text.
class Cursor {
public:
    explicit Cursor(std::string_view text) noexcept : m_next(text.data()), m_end(text.data() + text.size()) {}

    const char* position() const noexcept { return m_next; }
    std::string_view rest() const noexcept { return {m_next, m_end}; }

    bool take(char one, char other) noexcept {
        const bool found = m_next != m_end && (*m_next == one || *m_next == other);
        m_next += found ? 1 : 0;
        return found;
    }

    bool takeBlanks() noexcept {
        return !takeWhile([](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }).empty();
    }

    std::string_view takeDigits() noexcept {
        return takeWhile([](char c) { return zemtc::ascii::isDigit(c); });
    }

    /// Returns the sign that was taken, or 0.
    char takeSign() noexcept { return take('+', '-') ? m_next[-1] : '\0'; }

private:
    template <class Predicate>
    std::string_view takeWhile(Predicate belongs) noexcept {
        const char* first = m_next;
        while (m_next != m_end && belongs(*m_next)) {
            ++m_next;
        }
        return {first, m_next};
    }

    const char* m_next;
    const char* m_end;
};

/// Removes the leading zeros and returns how many there were.
inline std::int64_t skipZeros(std::string_view& digits) noexcept {
    const std::size_t zeros = std::min(digits.find_first_not_of('0'), digits.size());
    digits.remove_prefix(zeros);
    return static_cast<std::int64_t>(zeros);
}

// Eight characters are read at once, the first into the lowest byte of a word. Digits become the bytes 0 to 9.

inline constexpr std::size_t BLOCK = 8;
inline constexpr std::uint64_t BLOCK_LIMIT = 100'000'000;
inline constexpr std::uint64_t EACH_BYTE = 0x0101010101010101;

inline std::uint64_t loadBlock(const char* text) noexcept {
    return zemtc::impl::loadLittleEndian<std::uint64_t>(text) ^ '0' * EACH_BYTE;
}

constexpr bool hasOnlyDigits(std::uint64_t block) noexcept {
    constexpr std::uint64_t MAKES_TEN_SET_THE_TOP_BIT = (0x80 - 10) * EACH_BYTE;
    return ((block | (block + MAKES_TEN_SET_THE_TOP_BIT)) & 0x80 * EACH_BYTE) == 0;
}

/// Returns the number that eight digits make. Neighbours are joined to two digits, to four and to eight.
constexpr std::uint64_t joinDigits(std::uint64_t block) noexcept {
    const std::uint64_t pairs = (block * 10 + (block >> 8U)) & 0x00FF00FF00FF00FF;
    const std::uint64_t fours = (pairs * 100 + (pairs >> 16U)) & 0x0000FFFF0000FFFF;
    return (fours * 10000 + (fours >> 32U)) & 0xFFFFFFFF;
}

template <class Integer>
Integer appendDigits(Integer value, std::string_view digits) noexcept {
    for (; digits.size() >= BLOCK; digits.remove_prefix(BLOCK)) {
        value = value * BLOCK_LIMIT + joinDigits(loadBlock(digits.data()));
    }
    for (const char digit : digits) {
        value = value * 10 + static_cast<unsigned>(digit - '0');
    }
    return value;
}

}  // namespace NumberScan

inline ScannedNumber scanNumber(std::string_view text, char otherSeparator) noexcept {
    ScannedNumber number;
    NumberScan::Cursor cursor(text);
    cursor.takeBlanks();
    number.negative = cursor.takeSign() == '-';
    number.integerDigits = cursor.takeDigits();
    number.hasSeparator = cursor.take('.', otherSeparator);
    number.fractionDigits = cursor.takeDigits();
    number.trailingBlanks = cursor.takeBlanks();
    if (const char* letter = cursor.position(); cursor.take('E', 'e')) {
        const bool negativeExponent = cursor.takeSign() == '-';
        const std::string_view digits = cursor.takeDigits();
        for (const char digit : digits) {
            number.exponent = std::min(number.exponent * 10 + (digit - '0'), NumberScan::EXPONENT_LIMIT);
        }
        number.exponent = negativeExponent ? -number.exponent : number.exponent;
        number.exponentText = {letter, cursor.position()};
        number.emptyExponent = digits.empty();
        number.blankBeforeExponent = number.trailingBlanks;
        number.trailingBlanks = cursor.takeBlanks();
    }
    number.rest = cursor.rest();
    return number;
}

inline SignificantDigits::SignificantDigits(const ScannedNumber& number) noexcept
    : m_head(number.integerDigits), m_tail(number.fractionDigits), m_point(number.exponent) {
    NumberScan::skipZeros(m_head);
    m_point += m_head.empty() ? -NumberScan::skipZeros(m_tail) : static_cast<std::int64_t>(m_head.size());
}

inline Magnitude SignificantDigits::leading(std::int64_t count) const noexcept {
    const std::string_view head = m_head.substr(0, static_cast<std::size_t>(count));
    const std::string_view tail = m_tail.substr(0, static_cast<std::size_t>(count) - head.size());
    if (count <= std::numeric_limits<std::uint64_t>::digits10) {
        return NumberScan::appendDigits(NumberScan::appendDigits(std::uint64_t{0}, head), tail);
    }
    return NumberScan::appendDigits(NumberScan::appendDigits(Magnitude{0}, head), tail);
}

inline std::optional<Magnitude> SignificantDigits::scaled(int scale) const noexcept {
    const std::int64_t integerDigits = m_point + scale;
    if (count() == 0 || integerDigits <= 0) {
        return 0;
    }
    if (integerDigits > MAX_PRECISION) {
        return std::nullopt;
    }
    const std::int64_t written = std::min(integerDigits, count());
    return leading(written) * POWERS_OF_TEN[static_cast<std::size_t>(integerDigits - written)];
}

}  // namespace Corvane::Conversion
