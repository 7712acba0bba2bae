#include "testserver/decimal.hpp"

#include <charconv>
#include <cmath>

#include "embedded/sql/ascii.hpp"

namespace testserver {
namespace {

constexpr int kDigitsOfReal = 15;
constexpr std::uint32_t kLargestExponent = 1'000'000;

/// Takes a sign off the text, and returns whether it was a minus.
bool takeSign(std::string_view& text) {
    const bool isNegative = text.starts_with('-');
    text.remove_prefix(isNegative || text.starts_with('+') ? 1 : 0);
    return isNegative;
}

std::string_view takeDigits(std::string_view& text) {
    const std::string_view digits(text.begin(), std::ranges::find_if_not(text, embedded::isDigit));
    text.remove_prefix(digits.size());
    return digits;
}

}  // namespace

Decimal::Decimal(bool isNegative, Unsigned128 coefficient, int exponent)
    : m_isNegative(isNegative), m_exponent(exponent) {
    for (; coefficient > UINT64_MAX; coefficient /= 10) {
        m_digits += static_cast<char>('0' + static_cast<int>(coefficient % 10));
    }
    for (auto rest = static_cast<std::uint64_t>(coefficient); rest > 0; rest /= 10) {
        m_digits += static_cast<char>('0' + rest % 10);
    }
    std::ranges::reverse(m_digits);
    trim();
}

std::optional<Decimal> Decimal::parse(std::string_view text) {
    text = embedded::trimBlanks(text);
    Decimal number;
    number.m_isNegative = takeSign(text);
    number.m_digits = takeDigits(text);
    if (text.starts_with('.')) {
        text.remove_prefix(1);
        const std::string_view fraction = takeDigits(text);
        number.m_digits += fraction;
        number.m_exponent = -static_cast<int>(fraction.size());
    }
    if (text.starts_with('e') || text.starts_with('E')) {
        text.remove_prefix(1);
        const int sign = takeSign(text) ? -1 : 1;
        const std::string_view digits = takeDigits(text);
        std::uint32_t exponent = 0;
        if (std::from_chars(digits.data(), digits.data() + digits.size(), exponent).ec != std::errc() ||
            exponent > kLargestExponent) {
            return std::nullopt;
        }
        number.m_exponent += sign * static_cast<int>(exponent);
    }
    if (number.m_digits.empty() || !text.empty()) {
        return std::nullopt;
    }
    number.trim();
    return number;
}

std::optional<Decimal> Decimal::of(const Value& value) {
    if (value.kind == Value::Kind::Integer) {
        const auto bits = static_cast<std::uint64_t>(value.integer);
        return Decimal(value.integer < 0, value.integer < 0 ? 0 - bits : bits, 0);
    }
    if (value.kind == Value::Kind::Real) {
        char text[32];
        return parse(
            {text,
             std::to_chars(text, std::end(text), value.real, std::chars_format::scientific, kDigitsOfReal - 1).ptr});
    }
    return parse(value.bytes);
}

void Decimal::trim() {
    const std::size_t size = m_digits.find_last_not_of('0') + 1;
    m_exponent = size == 0 ? 0 : m_exponent + static_cast<int>(m_digits.size() - size);
    m_digits.resize(size);
    m_digits.erase(0, m_digits.find_first_not_of('0'));
}

void Decimal::roundToScale(int scale) {
    roundToDigits(magnitude() + scale);
}

void Decimal::roundToDigits(int count) {
    if (count >= digitCount()) {
        return;
    }
    const bool goesUp = count >= 0 && m_digits[count] >= '5';
    m_exponent = magnitude() - count;
    m_digits.resize(std::max(count, 0));
    if (goesUp) {
        for (; m_digits.ends_with('9'); ++m_exponent) {
            m_digits.pop_back();
        }
        if (m_digits.empty()) {
            m_digits = "0";
        }
        ++m_digits.back();
    }
    trim();
}

Unsigned128 Decimal::coefficient(int exponent) const {
    Unsigned128 number = 0;
    for (const char digit : m_digits) {
        number = number * 10 + static_cast<unsigned>(digit - '0');
    }
    for (; exponent < m_exponent; ++exponent) {
        number *= 10;
    }
    return number;
}

std::optional<std::int64_t> Decimal::toInteger() const {
    if (m_exponent < 0 || magnitude() > 19 || coefficient(0) > Unsigned128{INT64_MAX} + (m_isNegative ? 1 : 0)) {
        return std::nullopt;
    }
    const auto bits = static_cast<std::uint64_t>(coefficient(0));
    return static_cast<std::int64_t>(m_isNegative ? 0 - bits : bits);
}

double Decimal::toReal() const {
    const std::string text = "0" + m_digits + "e" + std::to_string(m_exponent);
    double real = magnitude() > 0 ? HUGE_VAL : 0;  // stays when the number is out of range
    std::from_chars(text.data(), text.data() + text.size(), real);
    return isNegative() ? -real : real;
}

void Decimal::writePlain(std::string& text) const {
    text = isNegative() ? "-" : "";
    if (m_digits.empty()) {
        text += '0';
    } else if (m_exponent >= 0) {
        text.append(m_digits).append(m_exponent, '0');
    } else if (magnitude() > 0) {
        text.append(m_digits, 0, magnitude()).append(1, '.').append(m_digits, magnitude());
    } else {
        text.append("0.").append(-magnitude(), '0').append(m_digits);
    }
}

}  // namespace testserver
