#include "Interfaces/Corvane/Conversion/Values/DoubleToString.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string_view>

#include "zemt/ext/float_text.hpp"
#include "zemt/impl/cutting_writer.hpp"

namespace support::UC {
namespace {

/// Writes `integerDigits` digits or a zero, the point, `zeros` zeros and the remaining digits: all of it, or nothing.
char* writePlain(std::string_view sign, std::string_view digits, std::size_t integerDigits, std::size_t zeros,
                 char* buffer, std::size_t size) noexcept {
    const std::string_view fraction = digits.substr(std::min(integerDigits, digits.size()));
    const std::size_t beforePoint = std::max<std::size_t>(integerDigits, 1);
    if (sign.size() + beforePoint + 1 + zeros + fraction.size() >= size) {
        return nullptr;
    }
    zemtc::impl::CuttingWriter text(buffer, size - 1);
    text.put(sign);
    text.putPadded(digits.substr(0, integerDigits), beforePoint);
    text.put(".");
    text.putPadded("", zeros);
    text.put(fraction);
    *text.next() = '\0';
    return buffer;
}

}  // namespace

char* doubleToString(double value, int digits, char* buffer, std::size_t size, double low, double high) noexcept {
    constexpr int AVAILABLE_DIGITS = 17;
    const double magnitude = std::fabs(value);
    char digitText[AVAILABLE_DIGITS + 1];
    int point = 0;
    int negative = 0;
    const int wanted = std::min(digits, AVAILABLE_DIGITS) + (magnitude < 1 ? 1 : 0);
    if (size <= 2 || digits <= 1 ||
        zemtc::ecvt_r(value, wanted, &point, &negative, digitText, sizeof digitText) == nullptr) {
        return nullptr;
    }
    const std::string_view all(digitText);
    const std::string_view sign = negative != 0 ? "-" : "";
    const auto count = static_cast<std::size_t>(digits);
    const auto distance = static_cast<std::size_t>(std::abs(point));

    if (point > 0) {
        return distance < std::min(count, size + 1 + sign.size())
                   ? writePlain(sign, all, distance, 0, buffer, size)
                   : zemtc::impl::writeExponentForm(sign, all, point, all.size() - 1, buffer, size);
    }
    if (low < magnitude && magnitude < high && size >= sign.size() + count + distance + 3) {
        return writePlain(sign, all.substr(0, count), 0, distance, buffer, size);
    }
    return point == 0 ? writePlain(sign, all, 0, 0, buffer, size)
                      : zemtc::impl::writeExponentForm(sign, all, point, count, buffer, size);
}

}  // namespace support::UC
