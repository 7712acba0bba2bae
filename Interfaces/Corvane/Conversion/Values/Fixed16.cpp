#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "Interfaces/Corvane/Conversion/Values/UnpackedDecimal.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/impl/cutting_writer.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

using Conversion::DigitText;
using Conversion::MAX_PRECISION;
using Conversion::POWERS_OF_TEN;
using Conversion::PRECISION_LIMIT;
using Conversion::Rounding;
using Conversion::scaleByPowerOfTen;
using Conversion::SIGNED_LIMIT;
using zemtc::impl::loadLittleEndian;
using zemtc::impl::storeLittleEndian;

/// Converts to a `Decimal` and lets its member `encode` write that.
Corvane_Retcode writeEncoded(const Fixed16& value, int scale, void* target,
                             Corvane_Retcode (Decimal::*encode)(void*) const noexcept) noexcept {
    Decimal decimal;
    const Corvane_Retcode result = value.to(decimal, scale);
    return result == CORVANE_OK ? (decimal.*encode)(target) : result;
}

}  // namespace

bool Fixed8::hasMoreDigitThan(unsigned count) const noexcept {
    return Fixed16(value).hasMoreDigitThan(count);
}

void Fixed16::fromFixed12(const Fixed12& narrow) noexcept {
    const Integer high = loadLittleEndian<std::int32_t>(&narrow.bytes[8]);
    m_value = high * (Integer{1} << 64U) + loadLittleEndian<std::uint64_t>(narrow.bytes.data());
}

Corvane_Retcode Fixed16::fromDigits(const std::uint8_t* digits, int count, int exponent, bool round) noexcept {
    m_value = 0;
    if (count < 0) {
        return CORVANE_NOT_OK;
    }
    const std::int64_t kept = std::int64_t{count} + std::min(exponent, 0);
    Magnitude whole = 0;
    for (std::int64_t place = 0; place < kept; ++place) {
        if (whole >= PRECISION_LIMIT / 10) {
            return CORVANE_OVERFLOW;
        }
        whole = whole * 10 + digits[place];
    }
    if (round && kept >= 0 && kept < count && digits[kept] >= 5) {
        ++whole;
    }
    return assign(false, scaleByPowerOfTen(whole, std::max(exponent, 0), PRECISION_LIMIT));
}

Corvane_Retcode Fixed16::fromBid(const Decimal& decimal, int scale, bool round) noexcept {
    if (!isValidScale(scale)) {
        return CORVANE_NOT_OK;
    }
    if (decimal.isUnusual()) {
        return CORVANE_OVERFLOW;
    }
    return assign(decimal.isNegative(), scaleByPowerOfTen(decimal.coefficient(), decimal.exponent() + scale,
                                                          PRECISION_LIMIT, round ? Rounding::HALF_UP : Rounding::CUT));
}

Corvane_Retcode Fixed16::fromDouble(double value, int scale) noexcept {
    return fromBid(Decimal::nearest(value), scale, true);
}

Corvane_Retcode Fixed16::fromPackedDecimal(const void* data, int digitCount, int sourceScale,
                                           int targetScale) noexcept {
    if (digitCount < 0) {
        m_value = 0;
        return digitCount < -3 ? CORVANE_NOT_OK : CORVANE_OK;
    }
    const std::size_t length = static_cast<std::size_t>(digitCount) / 2 + 1;
    const auto packed = Conversion::unpackDecimal({static_cast<const std::uint8_t*>(data), length}, digitCount);
    if (!packed) {
        return CORVANE_NOT_OK;
    }
    const std::int64_t exponent = packed->droppedDigits + targetScale - sourceScale;
    return assign(packed->negative, scaleByPowerOfTen(packed->leadingDigits, exponent, PRECISION_LIMIT));
}

Corvane_Retcode Fixed16::fromODBCNumeric(const SQL_NUMERIC_STRUCT& numeric, int sourceScale, int targetScale) noexcept {
    if (!isValidScale(targetScale)) {
        return CORVANE_NOT_OK;
    }
    const Magnitude source = SQLNumeric::magnitude(numeric);
    if (source >= SIGNED_LIMIT) {
        return CORVANE_OVERFLOW;
    }
    const std::int64_t exponent = std::int64_t{targetScale} - SQLNumeric::scaleInForce(numeric, sourceScale);
    return assign(SQLNumeric::isNegative(numeric), scaleByPowerOfTen(source, exponent, SIGNED_LIMIT));
}

[[gnu::flatten]] Corvane_Retcode Fixed16::fromString(std::string_view text, int scale, char separator) noexcept {
    constexpr std::int64_t LARGEST_EXPONENT = 32767;
    const auto isForeign = [](char c) { return static_cast<unsigned char>(c) > 126; };
    const bool usable = separator != '\0' && !isForeign(separator);
    Conversion::ScannedNumber number = Conversion::scanNumber(text, usable ? separator : '.');
    number.rest = number.rest.substr(0, number.rest.find('\0'));

    if (!isValidScale(scale) || number.endsBeforeNumber() || (number.emptyExponent && !number.trailingBlanks) ||
        std::ranges::any_of(number.rest, isForeign)) {
        return CORVANE_NOT_OK;
    }
    if (std::abs(number.exponent) > LARGEST_EXPONENT) {
        return CORVANE_OVERFLOW;
    }
    if (!number.rest.empty()) {
        return CORVANE_NOT_OK;
    }
    return assign(number.negative, Conversion::SignificantDigits(number).scaled(scale));
}

int Fixed16::getDigits(std::span<std::uint8_t, MAX_DIGITS> digits) const noexcept {
    const DigitText text(magnitude());
    std::ranges::transform(text.view(), digits.begin(),
                           [](char digit) { return static_cast<std::uint8_t>(digit - '0'); });
    return static_cast<int>(text.view().size());
}

bool Fixed16::hasMoreDigitThan(unsigned count) const noexcept {
    return count == 0 || (count <= MAX_PRECISION && magnitude() >= POWERS_OF_TEN[count]);
}

int Fixed16::roundToNearest34Digits() noexcept {
    constexpr Magnitude LIMIT = POWERS_OF_TEN[Decimal::MAX_DIGITS];
    const int dropped = std::max(Conversion::digitCount(magnitude()) - Decimal::MAX_DIGITS, 0);
    assign(isNegative(), scaleByPowerOfTen(magnitude(), -dropped, LIMIT, Rounding::HALF_UP).value_or(LIMIT - 1));
    return dropped;
}

Corvane_Retcode Fixed16::to(Decimal& decimal, int scale) const noexcept {
    if (!isValidScale(scale)) {
        return CORVANE_NOT_OK;
    }
    Fixed16 rounded = *this;
    const int dropped = rounded.roundToNearest34Digits();
    decimal = Decimal::fromParts(isNegative(), rounded.magnitude(), dropped - scale);
    decimal.normalizeMantissa();
    return CORVANE_OK;
}

Corvane_Retcode Fixed16::toBID(void* target, int scale) const noexcept {
    Decimal decimal;
    const Corvane_Retcode result = to(decimal, scale);
    if (result == CORVANE_OK) {
        storeLittleEndian(target, decimal);
    }
    return result;
}

Corvane_Retcode Fixed16::toDPD128(void* target, int scale) const noexcept {
    return writeEncoded(*this, scale, target, &Decimal::toDPD128);
}

Corvane_Retcode Fixed16::toDPD64(void* target, int scale) const noexcept {
    return writeEncoded(*this, scale, target, &Decimal::toDPD64);
}

Corvane_Retcode Fixed16::toSmallDecimal(void* target, int scale) const noexcept {
    return writeEncoded(*this, scale, target, &Decimal::toSmallDecimal);
}

Corvane_Retcode Fixed16::to(SQL_NUMERIC_STRUCT& numeric, int scale) const noexcept {
    if (!isValidScale(scale)) {
        return CORVANE_NOT_OK;
    }
    const auto scaled =
        numeric.scale == scale ? magnitude() : scaleByPowerOfTen(magnitude(), numeric.scale - scale, SIGNED_LIMIT);
    if (!scaled) {
        return CORVANE_OVERFLOW;
    }
    numeric.precision = MAX_PRECISION;
    SQLNumeric::store(numeric, isNegative(), *scaled);
    return CORVANE_OK;
}

Corvane_Retcode Fixed16::to(double& value, int scale) const noexcept {
    if (!isValidScale(scale)) {
        return CORVANE_NOT_OK;
    }
    const double size = Conversion::nearestDouble(magnitude(), -scale);
    value = isNegative() ? -size : size;
    return CORVANE_OK;
}

Corvane_Retcode Fixed16::to(float& value, int scale) const noexcept {
    double wide = 0;
    if (const Corvane_Retcode result = to(wide, scale); result != CORVANE_OK) {
        return result;
    }
    const double size = std::fabs(wide);
    if (size >= std::numeric_limits<float>::max() || (size != 0 && size <= std::numeric_limits<float>::min())) {
        return CORVANE_OVERFLOW;
    }
    value = static_cast<float>(wide);
    return CORVANE_OK;
}

Corvane_Retcode Fixed16::toString(std::span<char> buffer, std::int64_t* fullLength, bool terminate,
                                  int scale) const noexcept {
    if (!isValidScale(scale)) {
        return CORVANE_NOT_OK;
    }
    char whole[STRING_SIZE];
    zemtc::impl::CuttingWriter writer(whole, sizeof whole);
    writer.put(isNegative() ? "-" : "");
    writer.putPositional(DigitText(magnitude()).view(), -scale);
    const std::string_view text(whole, writer.next());
    if (fullLength != nullptr) {
        *fullLength = static_cast<std::int64_t>(text.size());
    }
    const std::size_t written = text.copy(buffer.data(), buffer.size() - (terminate && !buffer.empty() ? 1 : 0));
    if (written < buffer.size()) {
        buffer[written] = '\0';
    }
    return written < text.size() ? CORVANE_DATA_TRUNC : CORVANE_OK;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Fixed16& value) {
    char text[Fixed16::STRING_SIZE];
    value.toString(text, nullptr, true, 0);
    return stream << text;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Fixed12& value) {
    Fixed16 wide;
    wide.fromFixed12(value);
    return stream << wide;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Fixed8& value) {
    return stream << Fixed16(value.value);
}

}  // namespace Corvane
