// DECIMAL: a decimal floating-point number of 16 bytes.
#include <cfloat>

#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/Conversion/Values/NumberText.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "Interfaces/Corvane/Conversion/impl/OutputConverters.hpp"

namespace Corvane::Conversion {
namespace {

/// With these bits of its last byte a value is NULL. The infinities and NaNs have them too.
constexpr std::uint8_t NULL_BITS = 0x70;

/// Reads the form of a sign byte and a coefficient of as many bytes as the column's digits need.
Decimal decimalDigitArrayToDecimalFloat(const GenericOutputConverter& out, const DatabaseValue& value) {
    constexpr std::uint8_t BYTES_FOR_DIGITS[] = {0,  1,  1,  2,  2,  3,  3,  3,  4,  4,  5,  5,  5,
                                                 6,  6,  7,  7,  8,  8,  8,  9,  9,  10, 10, 10, 11,
                                                 11, 12, 12, 13, 13, 13, 14, 14, 15, 15, 15, 16, 16};
    const ColumnInfo column = out.column();
    if (column.length < 0 || column.length > MAX_PRECISION) {
        out.fail(ErrorCode::ConversionFailed);
    }
    const std::size_t size = BYTES_FOR_DIGITS[column.length];
    Magnitude coefficient = 0;
    std::memcpy(&coefficient, out.bytesOf(value, 1, size), size);
    if (coefficient >> 113U != 0) {  // it would run into the exponent
        out.fail(ErrorCode::ConversionFailed);
    }
    const int scale = column.fraction == NO_SCALE ? 0 : column.fraction;
    if (scale < 0 || scale > Decimal::EXPONENT_BIAS) {
        out.fail(ErrorCode::ConversionFailed);
    }
    return Decimal::fromParts((value.data[0] & 0x80U) != 0 && coefficient != 0, coefficient, -scale);
}

/// The digits of the coefficient; none for zero.
class DecimalDigits : public Digits {
public:
    explicit DecimalDigits(const Decimal& decimal) noexcept
        : Digits{decimal.isNegative(), {}, 0}, m_digits(decimal.coefficient()) {
        text = decimal.coefficient() != 0 ? m_digits.view() : std::string_view();
        point = count() + decimal.exponent();
    }
    DecimalDigits(const DecimalDigits&) = delete;
    DecimalDigits& operator=(const DecimalDigits&) = delete;

    std::int64_t count() const noexcept { return std::ssize(text); }
    std::string_view sign() const noexcept { return negative && !text.empty() ? "-" : ""; }

    /// The digits at the places from `first` up to before `last`, counted from the first digit; zeros after the last.
    TextRun run(std::int64_t first, std::int64_t last) const noexcept {
        const std::int64_t start = std::clamp<std::int64_t>(first, 0, count());
        const std::int64_t end = std::clamp<std::int64_t>(last, start, count());
        return {text.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(end - start)),
                std::max<std::int64_t>(last - std::max(first, count()), 0)};
    }

private:
    DigitText m_digits;
};

/// An encrypted value has all the digits that it was written with, since no server has fitted it to its column: a
/// DOUBLE of 19.99 is stored as 19.989999999999998. Returns it rounded to the column's places, half away from zero.
Decimal fittedToColumn(const GenericOutputConverter& out, const Decimal& decimal) {
    const ColumnInfo column = out.column();
    const std::int32_t scale = std::max(column.fraction, 0);
    if (!column.encrypted || column.fraction == NO_SCALE || decimal.exponent() >= -scale) {
        return decimal;
    }
    const Magnitude digits =
        scaleByPowerOfTen(decimal.coefficient(), decimal.exponent() + scale, SIGNED_LIMIT, Rounding::HALF_UP)
            .value_or(0);
    Decimal fitted = Decimal::fromParts(decimal.isNegative() && digits != 0, digits, -scale);
    fitted.normalizeMantissa();  // as all encrypted values are, so that a whole number is no cut one
    return fitted;
}

/// Exactly `scale` places, and never an exponent.
Corvane_Retcode writeFixedScale(const GenericOutputConverter& out, const DecimalDigits& digits, std::int64_t scale) {
    const std::int64_t point = digits.count() != 0 ? digits.point : 0;
    const TextRun whole = point > 0 ? digits.run(0, point) : TextRun{"0"};
    const TextRun separator{scale > 0 ? "." : "", std::clamp<std::int64_t>(-point, 0, scale)};
    const Corvane_Retcode result =
        out.writeText({{digits.sign()}, whole, separator, digits.run(point, point + scale)}, /*zeroIfRoom=*/true);
    return scale > 0 && digits.count() > point + scale ? CORVANE_DATA_TRUNC : result;
}

/// All digits: plain while that stays within a budget of characters, else with an exponent.
Corvane_Retcode decimalFloatToString(const GenericOutputConverter& out, const DecimalDigits& digits) {
    const std::int64_t count = digits.count();
    const std::int64_t point = digits.point;
    if (count == 0) {
        return out.writeText("0");
    }
    const bool limited = out.options().decFloatStrLimited;
    const bool normalized = out.options().decFloatStrNormalized;
    const std::int64_t budget = limited ? (out.column().length < 17 ? 19 : 38) + (normalized ? 3 : 4) : 64;
    const TextRun sign{digits.sign()};

    if (point >= count && point <= budget) {
        return out.writeText({sign, digits.run(0, point)});
    }
    if (point > 0 && point < count) {
        return out.writeText({sign, digits.run(0, point), {"."}, digits.run(point, count)});
    }
    if (point <= 0 && count - point + (limited ? 2 : 0) <= budget) {
        return out.writeText({sign, {"0.", -point}, {digits.text}});
    }
    if (point <= 0 && !normalized) {
        return out.writeText({sign, {"0."}, {digits.text}, {"E"}, {IntegerText(point).view()}});
    }
    return out.writeText(
        {sign, digits.run(0, 1), {count > 1 ? "." : ""}, digits.run(1, count), {"E"}, {IntegerText(point - 1).view()}});
}

Corvane_Retcode translateToString(const GenericOutputConverter& out, const Decimal& decimal) {
    if (out.column().fraction == NO_SCALE) {
        return decimalFloatToString(out, DecimalDigits(decimal));
    }
    const std::int32_t scale = std::max(out.column().fraction, 0);
    // Most values have the scale of their column.
    if (decimal.exponent() == -scale && decimal.coefficient() <= INT64_MAX && Fixed16::isValidScale(scale)) {
        const auto unscaled = static_cast<std::int64_t>(decimal.coefficient());
        return writeFixedPoint(out, decimal.isNegative() ? -unscaled : unscaled, static_cast<std::size_t>(scale));
    }
    return writeFixedScale(out, DecimalDigits(decimal), scale);
}

Corvane_Retcode writeInteger(const GenericOutputConverter& out, const Decimal& decimal) {
    if (decimal.coefficient() == 0) {
        return out.writeInteger(0);
    }
    const std::optional<Magnitude> whole =
        scaleByPowerOfTen(decimal.coefficient(), decimal.exponent(), Magnitude{1} << 64U);
    if ((decimal.isNegative() && out.kind() == HostKind::Unsigned) || !whole ||
        !out.tryInteger(decimal.isNegative(), static_cast<std::uint64_t>(*whole))) {
        out.overflow(decimal);
    }
    return decimal.exponent() < 0 ? CORVANE_DATA_TRUNC : CORVANE_OK;
}

Corvane_Retcode writeFloating(const GenericOutputConverter& out, const Decimal& decimal) {
    const bool isZero = decimal.coefficient() == 0;
    const double magnitude = isZero ? 0.0 : nearestDouble(decimal.coefficient(), decimal.exponent());
    const double number = decimal.isNegative() && !isZero ? -magnitude : magnitude;
    if (out.hostType() == CORVANE_HOSTTYPE_DOUBLE) {
        return out.store(number);
    }
    if (magnitude >= FLT_MAX || (magnitude != 0 && magnitude <= FLT_MIN)) {
        out.overflow(decimal);
    }
    return out.store(static_cast<float>(number));
}

Corvane_Retcode writeNumeric(const GenericOutputConverter& out, const Decimal& decimal) {
    ColumnInfo shape = out.column();
    if (PackedDescriptor::isCode(out.indicator())) {
        const PackedDescriptor asked = PackedDescriptor::of(out.indicator());
        shape = {asked.precision, static_cast<std::int8_t>(asked.scale)};
    }
    SQL_NUMERIC_STRUCT numeric{};
    const Corvane_Retcode result = SQLNumeric::decimalToNumeric(numeric, decimal, shape.length, shape.fraction);
    if (result == CORVANE_OVERFLOW) {
        std::array<char, Decimal::SIMPLE_STRING_SIZE> text{};
        out.raise(ErrorCode::NumericOverflowWithPrecision, decimal.toSimpleString(text).data(), shape.length,
                  shape.fraction, true);
    }
    out.store(numeric);
    return result;
}

}  // namespace

Corvane_Retcode convertDecimal(TypeCode /*type*/, const DatabaseValue& value, Corvane_HostType hostType,
                               HostValue& host, const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    const bool isDigitArray = options.decimalAsDigitArray && out.kind() == HostKind::Text;
    if ((!isDigitArray || value.size >= sizeof(Decimal)) &&
        (out.read<std::uint8_t>(value, 15) & NULL_BITS) == NULL_BITS) {
        return out.writeNull();
    }
    if (isDigitArray) {
        return decimalFloatToString(out, DecimalDigits(decimalDigitArrayToDecimalFloat(out, value)));
    }

    const Decimal decimal = Decimal::fromWords(out.read<std::uint64_t>(value, 8), out.read<std::uint64_t>(value));
    if (HostTypes::DECIMAL_FLOAT.contains(hostType)) {
        if (hostType == CORVANE_HOSTTYPE_DECFLOAT_IBM && host.length == 8) {
            out.indicator() = 8;  // even if it overflows
        }
        return out.writeDecimalFloat(decimal);
    }
    if (decimal.isInfinity()) {
        out.overflow(decimal);
    }
    if (out.kind() == HostKind::Floating) {
        return writeFloating(out, decimal);
    }
    const Decimal fitted = fittedToColumn(out, decimal);
    switch (out.kind()) {
    case HostKind::Text: return translateToString(out, fitted);
    case HostKind::Signed:
    case HostKind::Unsigned: return writeInteger(out, fitted);
    default:
        return hostType == CORVANE_HOSTTYPE_NUMERIC
                   ? writeNumeric(out, fitted)
                   : out.translateDecimalOutputData(DecimalDigits(fitted),
                                                    out.checkIndicatorAndLength(/*checksPackedLength=*/false));
    }
}

}  // namespace Corvane::Conversion
