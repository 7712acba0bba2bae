#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"

namespace Corvane::SQLNumeric {

using Conversion::Magnitude;
using Conversion::MAX_PRECISION;

Corvane_Retcode numericToDecimal(Decimal& decimal, const SQL_NUMERIC_STRUCT& numeric, int scale) noexcept {
    constexpr Magnitude COEFFICIENT_LIMIT = Magnitude{1} << 113U;
    Magnitude coefficient = magnitude(numeric);
    if (coefficient >= COEFFICIENT_LIMIT) {
        return CORVANE_OVERFLOW;
    }
    std::int64_t exponent = -std::int64_t{scaleInForce(numeric, scale)};
    if (exponent < Decimal::MIN_EXPONENT) {
        coefficient =
            Conversion::scaleByPowerOfTen(coefficient, exponent - Decimal::MIN_EXPONENT, COEFFICIENT_LIMIT).value_or(0);
        exponent = Decimal::MIN_EXPONENT;
        if (coefficient == 0) {
            decimal = Decimal::fromParts(false, 0, 0);
            return CORVANE_OK;
        }
    }
    const auto exact = Decimal::exactly(isNegative(numeric), coefficient, exponent);
    if (!exact) {
        decimal = Decimal::infinity(isNegative(numeric));
        return CORVANE_OVERFLOW;
    }
    decimal = *exact;
    decimal.normalizeMantissa();
    return CORVANE_OK;
}

Corvane_Retcode decimalToNumeric(SQL_NUMERIC_STRUCT& numeric, const Decimal& decimal, int precision,
                                 int scale) noexcept {
    numeric.precision = static_cast<std::uint8_t>(std::min(precision, MAX_PRECISION));
    const int places = scale == OWN_SCALE ? -decimal.exponent() : scale;
    if (!decimal.isFinite() || !std::in_range<std::int8_t>(places)) {
        return CORVANE_OVERFLOW;
    }
    numeric.scale = static_cast<std::int8_t>(places);
    Decimal rounded = decimal;
    const Corvane_Retcode result = decimal.exponent() == -places ? CORVANE_OK : rounded.rescale(places);
    if (result != CORVANE_OVERFLOW) {
        store(numeric, rounded.isNegative(), rounded.coefficient());
    }
    return result;
}

Corvane_Retcode asciiStringToNumeric(SQL_NUMERIC_STRUCT& numeric, std::string_view text) noexcept {
    numeric = {.precision = MAX_PRECISION, .scale = 0, .sign = 1, .val = {}};
    text = text.substr(0, text.find('\0'));
    Conversion::ScannedNumber number = Conversion::scanNumber(text);
    if (number.endsBeforeNumber() || (!number.hasSeparator && number.rest.find('.') != std::string_view::npos)) {
        return CORVANE_NOT_OK;
    }
    number.exponent = 0;
    const Conversion::SignificantDigits digits(number);
    const std::int64_t integerDigits = std::max<std::int64_t>(digits.point(), 0);
    if (integerDigits > MAX_PRECISION) {
        return CORVANE_OVERFLOW;
    }
    if (!number.exponentText.empty() || !number.rest.empty()) {
        return CORVANE_NOT_OK;
    }
    const auto needed = static_cast<std::int64_t>(number.fractionDigits.find_last_not_of('0') + 1);
    numeric.scale = static_cast<std::int8_t>(std::min(needed, MAX_PRECISION - integerDigits));
    // A zero loses its sign only when the text ends with its integer digits.
    const bool bareZero = digits.count() == 0 && !number.hasSeparator && !number.trailingBlanks;
    store(numeric, number.negative && !bareZero, digits.scaled(numeric.scale).value_or(0));
    return CORVANE_OK;
}

}  // namespace Corvane::SQLNumeric
