// Putting the text of a number together from its digits, in a character array that may be too short.
#pragma once

#include <algorithm>
#include <cstddef>
#include <string_view>

#include "zemt/impl/write_integer.hpp"

namespace zemtc::impl {

/// Appends to a character range and drops what doesn't fit.
class CuttingWriter {
public:
    CuttingWriter(char* first, std::size_t room) noexcept : next_(first), room_(room) {}

    void put(std::string_view text) noexcept { advance(text.copy(next_, room_)); }

    /// Exactly `count` digits: those of `digits`, then zeros.
    void putPadded(std::string_view digits, std::size_t count) noexcept {
        put(digits.substr(0, count));
        const std::size_t zeros = std::min(count - std::min(count, digits.size()), room_);
        std::fill_n(next_, zeros, '0');
        advance(zeros);
    }

    /// `digits` times 10^`exponent` without an exponent: "15" becomes 150, 1.5 or 0.015.
    void putPositional(std::string_view digits, int exponent) noexcept {
        const std::ptrdiff_t point = std::ssize(digits) + exponent;
        const auto integerDigits = static_cast<std::size_t>(std::max<std::ptrdiff_t>(point, 0));
        putPadded(digits.substr(0, integerDigits), std::max<std::size_t>(integerDigits, 1));
        if (exponent < 0) {
            put(".");
            putPadded("", static_cast<std::size_t>(std::max<std::ptrdiff_t>(-point, 0)));
            put(digits.substr(integerDigits));
        }
    }

    char* next() const noexcept { return next_; }

private:
    void advance(std::size_t count) noexcept {
        next_ += count;
        room_ -= count;
    }

    char* next_;
    std::size_t room_;
};

/// Writes 0.`digits` times 10^`point` as "1.23e+8" or, when `point` is not above 0, as "0.123e-3", with `places` digits
/// after the point and a terminator, and returns `buffer`. A short buffer loses digits, never the exponent; returns
/// null when there is no room for that and one significant digit.
inline char* writeExponentForm(std::string_view sign, std::string_view digits, int point, std::size_t places,
                               char* buffer, std::size_t length) noexcept {
    char exponentText[2 + integer_text_size] = {'e', point > 0 ? '+' : '-'};
    const std::size_t exponentSize = 1 + write_integer(point > 0 ? point - 1 : -point, exponentText + 2, fmt_dec, 0);
    const std::size_t shortestMantissa = point > 0 ? 1 : 3;
    if (length <= sign.size() + shortestMantissa + exponentSize) {
        return nullptr;
    }
    CuttingWriter mantissa(buffer, length - 1 - exponentSize);
    mantissa.put(sign);
    mantissa.put(point > 0 ? digits.substr(0, 1) : "0");
    mantissa.put(".");
    mantissa.putPadded(digits.substr(point > 0 ? 1 : 0), places);
    std::copy_n(exponentText, exponentSize + 1, mantissa.next());
    return buffer;
}

}  // namespace zemtc::impl
