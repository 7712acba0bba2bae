// REAL and DOUBLE. All texts are those of the "C" locale, whatever the application's is.
#include <array>
#include <bit>
#include <cfloat>
#include <charconv>
#include <cmath>

#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/Values/DoubleToString.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "Interfaces/Corvane/Conversion/impl/UsualPair.hpp"

namespace Corvane::Conversion {
namespace {

using Text = std::array<char, 128>;

constexpr int SHORT_DIGITS = 6;
constexpr int DOUBLE_DIGITS = 15;
constexpr int ALL_DIGITS = 17;

/// Returns what `std::to_chars` writes with these arguments.
template <class... Arguments>
std::string_view print(Text& text, Arguments... arguments) noexcept {
    return {text.data(), std::to_chars(text.data(), text.data() + text.size(), arguments...).ptr};
}

/// As the format "%.*G".
std::string_view printGeneral(Text& text, double number, int digits) noexcept {
    const std::string_view printed = print(text, number, std::chars_format::general, digits);
    std::transform(printed.begin(), printed.end(), text.begin(),
                   [](char c) { return c >= 'a' ? static_cast<char>(c - 'a' + 'A') : c; });
    return printed;
}

[[noreturn, gnu::cold, gnu::noinline]] void overflow(GenericOutputConverter out, double number) {
    Text text{};
    out.overflow(printGeneral(text, number, SHORT_DIGITS));
}

Corvane_Retcode writeText(const GenericOutputConverter& out, double number, bool isReal) {
    constexpr double LOW = 1e-15;
    constexpr double HIGH = 1e15;
    Text text;  // NOLINT(*-member-init): filled next
    if (!(std::fabs(number) > LOW && std::fabs(number) < HIGH)) {
        return out.writeText(printGeneral(text, number, isReal ? SHORT_DIGITS : DOUBLE_DIGITS));
    }
    std::string_view plain = support::UC::doubleToString(number, ALL_DIGITS, text.data(), text.size(), LOW, HIGH);
    if (plain.find('.') != std::string_view::npos) {
        plain = plain.substr(0, plain.find_last_not_of('0') + 1);
        plain.remove_suffix(plain.back() == '.' ? 1 : 0);
    }
    return out.writeText(plain);
}

Corvane_Retcode writeInteger(const GenericOutputConverter& out, double number, bool isReal) {
    if (std::isnan(number)) {
        out.overflow("NAN");
    }
    // The highest value of a 64-bit host becomes the next power of two here, which doesn't fit either.
    const auto highest = static_cast<double>(out.highest());
    const bool isJustAbove = out.info().size == 8 && number == highest;
    if (isJustAbove && !isReal) {
        overflow(out, number);
    }
    if (isJustAbove || number > highest || number < -static_cast<double>(out.lowestMagnitude())) {
        Text text{};
        out.overflow(print(text, number, std::chars_format::general, SHORT_DIGITS));
    }
    out.tryInteger(number < 0, static_cast<std::uint64_t>(std::fabs(number)));
    return CORVANE_OK;
}

Corvane_Retcode writeFloat(const GenericOutputConverter& out, double number) {
    if (std::fabs(number) > FLT_MAX) {
        overflow(out, number);
    }
    if (number != 0 && std::fabs(number) < FLT_MIN) {
        out.store(0.0F);
        return CORVANE_DATA_TRUNC;
    }
    return out.store(static_cast<float>(number));
}

/// The number is finite.
Decimal toDecimal(double number, bool isReal) noexcept {
    bool failed = false;
    Decimal decimal = isReal ? Decimal(static_cast<float>(number), failed) : Decimal(number, failed);
    if (failed || (number != 0 && decimal.coefficient() == 0)) {
        // Seven places are too few for a tiny REAL, and too many for a huge one.
        Text text{};
        decimal.fromString(print(text, static_cast<float>(number), std::chars_format::scientific));
    }
    return decimal;
}

/// Takes the digits out of "d.ddde+xx", which is at the start of `text`.
Digits digitsOf(Text& text, std::string_view printed, bool negative) noexcept {
    const std::size_t mark = printed.find('e');
    int exponent = 0;
    std::from_chars(printed.data() + mark + (printed[mark + 1] == '+' ? 2 : 1), printed.data() + printed.size(),
                    exponent);
    char* const end = std::remove(text.data(), text.data() + mark, '.');
    return {negative, {text.data(), end}, exponent + 1};
}

Corvane_Retcode writePacked(const GenericOutputConverter& out, double number) {
    constexpr double EXACT_INTEGERS_END = 0x1p53;
    const PackedTarget target = out.checkIndicatorAndLength(/*checksPackedLength=*/false);
    const double magnitude = std::fabs(number);
    Text text{};
    const auto allDigits = [&] {
        return digitsOf(text, print(text, magnitude, std::chars_format::scientific, ALL_DIGITS - 1), number < 0);
    };

    // Digits are cut, so 19.99 must not read 19.989999999999998: the shortest form that reads back is the one meant.
    const Digits digits = magnitude < EXACT_INTEGERS_END
                              ? digitsOf(text, print(text, magnitude, std::chars_format::scientific), number < 0)
                              : allDigits();
    if (!target.holds(digits)) {
        out.overflow(allDigits(), target);
    }
    return out.translateDecimalOutputData(digits, target, /*ignoresDroppedDigits=*/true);
}

Corvane_Retcode writeAsDecimal(const GenericOutputConverter& out, double number, bool isReal) {
    const bool isDecimalFloat = HostTypes::DECIMAL_FLOAT.contains(out.hostType());
    if (!std::isfinite(number) && (!isDecimalFloat || out.hasDecimalFloatLength())) {
        out.fail(ErrorCode::InvalidNumericValue);
    }
    if (isDecimalFloat) {
        return out.writeDecimalFloat(toDecimal(number, isReal));
    }
    if (out.hostType() != CORVANE_HOSTTYPE_NUMERIC) {
        return writePacked(out, number);
    }
    SQL_NUMERIC_STRUCT numeric{};
    if (SQLNumeric::decimalToNumeric(numeric, toDecimal(number, isReal), out.column().length, out.column().fraction) ==
        CORVANE_OVERFLOW) {
        overflow(out, number);
    }
    return out.store(numeric);
}

}  // namespace

Corvane_Retcode convertFloating(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                                const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    const bool isReal = type == TypeCode::REAL;
    if (isReal ? out.read<std::uint32_t>(value) == REAL_NullValue
               : out.read<std::uint64_t>(value) == DOUBLE_NullValue) {
        return out.writeNull();
    }
    const double number = isReal ? std::bit_cast<float>(out.read<std::uint32_t>(value))
                                 : std::bit_cast<double>(out.read<std::uint64_t>(value));
    switch (out.kind()) {
    case HostKind::Floating: return hostType == CORVANE_HOSTTYPE_DOUBLE ? out.store(number) : writeFloat(out, number);
    case HostKind::Text: return writeText(out, number, isReal);
    case HostKind::Signed:
    case HostKind::Unsigned: return writeInteger(out, number, isReal);
    default: return writeAsDecimal(out, number, isReal);
    }
}

template ConverterFunction convertPair<convertFloating, TypeCode::REAL, CORVANE_HOSTTYPE_FLOAT>;
template ConverterFunction convertPair<convertFloating, TypeCode::DOUBLE, CORVANE_HOSTTYPE_DOUBLE>;

}  // namespace Corvane::Conversion
