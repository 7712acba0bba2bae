#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>

#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"
#include "Interfaces/Corvane/Conversion/Values/UnpackedDecimal.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/impl/cutting_writer.hpp"
#include "zemt/ostream.hpp"

// The variant of the decimal library that we link: values are passed by value, and nothing is global. Its headers
// come last, since they define many short macros.
#define DECIMAL_CALL_BY_REFERENCE 0
#define DECIMAL_GLOBAL_ROUNDING 0
#define DECIMAL_GLOBAL_EXCEPTION_FLAGS 0
#include <bid_conf.h>
#include <bid_functions.h>

namespace Corvane {
namespace {

using Conversion::digitCount;
using Conversion::DigitText;
using Conversion::Magnitude;
using Conversion::POWERS_OF_TEN;
using zemtc::impl::CuttingWriter;
using zemtc::impl::loadLittleEndian;
using zemtc::impl::storeLittleEndian;

constexpr Decimal ZERO = Decimal::fromParts(false, 0, 0);

BID_UINT128 toLibrary(const Decimal& decimal) noexcept {
    return std::bit_cast<BID_UINT128>(decimal);
}

Decimal fromLibrary(BID_UINT128 value) noexcept {
    return std::bit_cast<Decimal>(value);
}

/// Returns the binary encoding of 8 bytes, or nothing when the number is too large for it.
std::optional<BID_UINT64> narrow(const Decimal& decimal) noexcept {
    _IDEC_flags flags = 0;
    const BID_UINT64 narrowed = bid128_to_bid64(toLibrary(decimal), BID_ROUNDING_TO_NEAREST, &flags);
    return (flags & BID_OVERFLOW_EXCEPTION) != 0 ? std::nullopt : std::optional(narrowed);
}

Decimal widen(BID_UINT64 value) noexcept {
    _IDEC_flags flags = 0;
    return fromLibrary(bid64_to_bid128(value, &flags));
}

/// Lets `write` fill `buffer` and terminates the text.
template <class Write>
std::string_view terminated(std::span<char> buffer, Write write) noexcept {
    if (buffer.empty()) {
        return {};
    }
    CuttingWriter text(buffer.data(), buffer.size() - 1);
    write(text);
    *text.next() = '\0';
    return {buffer.data(), text.next()};
}

}  // namespace

Decimal::Decimal(double value, bool& failed) noexcept : Decimal(nearest(value)) {
    constexpr int DIGITS = 17;
    failed = !std::isfinite(value) || rescale(DIGITS - digitCount(coefficient()) - exponent()) == CORVANE_OVERFLOW;
}

Decimal::Decimal(float value, bool& failed) noexcept : Decimal(nearest(value)) {
    constexpr int PLACES = 7;
    failed = !std::isfinite(value) || rescale(PLACES) == CORVANE_OVERFLOW;
}

Decimal Decimal::nearest(double value) noexcept {
    _IDEC_flags flags = 0;
    return fromLibrary(binary64_to_bid128(value, BID_ROUNDING_TO_NEAREST, &flags));
}

std::optional<Decimal> Decimal::exactly(bool negative, Magnitude coefficient, std::int64_t exponent) noexcept {
    if (const int surplus = digitCount(coefficient) - MAX_DIGITS; surplus > 0) {
        const Magnitude divisor = POWERS_OF_TEN[static_cast<std::size_t>(surplus)];
        if (coefficient % divisor != 0) {
            return std::nullopt;
        }
        coefficient /= divisor;
        exponent += surplus;
    }
    if (exponent < MIN_EXPONENT || exponent > MAX_EXPONENT) {
        return std::nullopt;
    }
    return fromParts(negative, coefficient, static_cast<int>(exponent));
}

int Decimal::getDigitCount(std::uint64_t high, std::uint64_t low) noexcept {
    return digitCount(fromWords(high, low).coefficient());
}

void Decimal::normalizeMantissa() noexcept {
    Magnitude digits = coefficient();
    if (digits == 0) {
        return;
    }
    if (!isFinite()) {
        *this = infinity(isNegative());
        return;
    }
    int power = exponent();
    for (; power < MAX_EXPONENT && digits % 10 == 0; ++power) {
        digits /= 10;
    }
    *this = fromParts(isNegative(), digits, power);
}

Corvane_Retcode Decimal::rescale(int scale) noexcept {
    if (scale < -MAX_EXPONENT || scale > -MIN_EXPONENT) {
        return CORVANE_OVERFLOW;
    }
    _IDEC_flags flags = 0;
    const BID_UINT128 rounded =
        bid128_quantize(toLibrary(*this), toLibrary(fromParts(false, 1, -scale)), BID_ROUNDING_TO_NEAREST, &flags);
    if ((flags & BID_INVALID_EXCEPTION) != 0) {
        return CORVANE_OVERFLOW;
    }
    *this = fromLibrary(rounded);
    return (flags & BID_INEXACT_EXCEPTION) != 0 ? CORVANE_DATA_TRUNC : CORVANE_OK;
}

Corvane_Retcode Decimal::fromDPD128(const void* source) noexcept {
    *this = fromLibrary(bid_dpd_to_bid128(loadLittleEndian<BID_UINT128>(source)));
    return CORVANE_OK;
}

Corvane_Retcode Decimal::fromDPD64(const void* source) noexcept {
    *this = widen(bid_dpd_to_bid64(loadLittleEndian<BID_UINT64>(source)));
    return CORVANE_OK;
}

Corvane_Retcode Decimal::fromSmallDecimal(const void* source) noexcept {
    *this = widen(loadLittleEndian<BID_UINT64>(source));
    return CORVANE_OK;
}

Corvane_Retcode Decimal::toDPD128(void* target) const noexcept {
    storeLittleEndian(target, bid_to_dpd128(toLibrary(*this)));
    return CORVANE_OK;
}

Corvane_Retcode Decimal::toDPD64(void* target) const noexcept {
    const auto narrowed = narrow(*this);
    if (!narrowed) {
        return CORVANE_OVERFLOW;
    }
    storeLittleEndian(target, bid_to_dpd64(*narrowed));
    return CORVANE_OK;
}

Corvane_Retcode Decimal::toSmallDecimal(void* target) const noexcept {
    const auto narrowed = narrow(*this);
    if (!narrowed) {
        return CORVANE_OVERFLOW;
    }
    storeLittleEndian(target, *narrowed);
    return CORVANE_OK;
}

Corvane_Retcode Decimal::fromString(std::string_view text) noexcept {
    constexpr std::size_t LONGEST_DETACHED_EXPONENT = 39;
    const Conversion::ScannedNumber number = Conversion::scanNumber(text.substr(0, text.find('\0')));
    if ((!number.hasDigits() && !number.hasSeparator) || number.emptyExponent || !number.rest.empty()) {
        *this = notANumber();
        return CORVANE_NOT_OK;
    }
    if (number.blankBeforeExponent && number.exponentText.size() > LONGEST_DETACHED_EXPONENT) {
        *this = infinity(false);
        return CORVANE_OVERFLOW;
    }

    // The digits that count end with the 34th, and with that of the lowest exponent.
    const Conversion::SignificantDigits digits(number);
    const auto kept = std::min<std::int64_t>({digits.count(), MAX_DIGITS, digits.point() - MIN_EXPONENT});
    if (kept <= 0) {
        *this = ZERO;
        return CORVANE_OK;
    }
    // Above the highest exponent, zeros after the digits make up for it while there is room for them.
    const std::int64_t power = digits.point() - kept;
    const std::int64_t zeros = std::max<std::int64_t>(power - MAX_EXPONENT, 0);
    const auto padded = Conversion::scaleByPowerOfTen(digits.leading(kept), zeros, POWERS_OF_TEN[MAX_DIGITS]);
    if (!padded) {
        *this = infinity(number.negative);
        return CORVANE_OVERFLOW;
    }
    *this = fromParts(number.negative, *padded, static_cast<int>(power - zeros));
    return CORVANE_OK;
}

bool Decimal::fromPackedDecimal(const void* data, std::size_t length, int digitCount, int scale) noexcept {
    if (data == nullptr) {
        return false;
    }
    const auto packed = Conversion::unpackDecimal({static_cast<const std::uint8_t*>(data), length}, digitCount);
    if (!packed || !packed->exact) {
        return false;
    }
    const auto value =
        packed->cleared ? ZERO : exactly(packed->negative, packed->leadingDigits, packed->droppedDigits - scale);
    *this = value.value_or(*this);
    return value.has_value();
}

std::string_view Decimal::toUnusualString() const noexcept {
    if (isInfinity()) {
        return isNegative() && exponent() != MAX_EXPONENT + 1 ? "-inf" : "inf";
    }
    if (isNaN()) {
        return "NaN";
    }
    return isNull() ? "null" : "";
}

std::string_view Decimal::toSimpleString(std::span<char> buffer) const noexcept {
    return coefficient() == 0 ? toFixedString(buffer) : toTraceString(buffer);
}

std::string_view Decimal::toTraceString(std::span<char> buffer) const noexcept {
    return terminated(buffer, [this](CuttingWriter& text) {
        if (isUnusual()) {
            text.put(toUnusualString());
            return;
        }
        const int count = digitCount(coefficient());
        char power[8];
        text.put(isNegative() ? "-0." : "0.");
        text.putPadded(DigitText(coefficient()).view(), static_cast<std::size_t>(count));
        text.put("E");
        text.put({power, std::to_chars(power, std::end(power), exponent() + count).ptr});
    });
}

std::string_view Decimal::toFixedString(std::span<char> buffer) const noexcept {
    return terminated(buffer, [this](CuttingWriter& text) {
        if (isUnusual() || coefficient() == 0) {
            text.put(isUnusual() ? toUnusualString() : "0");
            return;
        }
        text.put(isNegative() ? "-" : "");
        text.putPositional(DigitText(coefficient()).view(), exponent());
    });
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Decimal& decimal) {
    char text[Decimal::SIMPLE_STRING_SIZE];
    decimal.toTraceString(text);
    return stream << text;
}

}  // namespace Corvane
