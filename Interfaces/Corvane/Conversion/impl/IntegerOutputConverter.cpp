// Integers and BOOLEAN. An integer is a byte that is 0 for NULL, and after any other its value.
#include "Interfaces/Corvane/Conversion/GenericOutputConverter.hpp"
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/Values/SQLNumeric.hpp"
#include "Interfaces/Corvane/Conversion/impl/UsualPair.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {
namespace {

constexpr std::uint8_t TINYINT_DIGITS = 3;

Corvane_Retcode writeAsDecimal(const GenericOutputConverter& out, std::int64_t number, std::uint8_t precision) {
    const std::uint64_t magnitude = zemtc::impl::magnitudeOf(number);
    if (out.hostType() == CORVANE_HOSTTYPE_NUMERIC) {
        SQL_NUMERIC_STRUCT numeric{.precision = precision, .scale = 0, .sign = 0, .val = {}};
        SQLNumeric::store(numeric, number < 0, magnitude);
        return out.store(numeric);
    }
    if (HostTypes::DECIMAL_FLOAT.contains(out.hostType())) {
        return out.writeDecimalFloat(Decimal::fromParts(number < 0, magnitude, 0));
    }
    const DigitText digits(magnitude);
    return out.translateDecimalOutputData({number < 0, digits.view(), std::ssize(digits.view())},
                                          out.checkIndicatorAndLength(/*checksPackedLength=*/true));
}

Corvane_Retcode writeText(const GenericOutputConverter& out, std::int64_t number) {
    using namespace zemtc::impl;
    return out.writePrinted<integer_text_size>(integerTextLength(number, fmt_dec),
                                               [number](char* end) { write_integer_backward(number, end, fmt_dec); });
}

/// `precision` is the number of digits that the column's type has.
inline Corvane_Retcode write(const GenericOutputConverter& out, std::int64_t number, std::uint8_t precision) {
    switch (out.kind()) {
    case HostKind::Signed:
    case HostKind::Unsigned: return out.writeInteger(number);
    case HostKind::Text: return writeText(out, number);
    case HostKind::Floating: {
        const auto wide = static_cast<double>(number);
        return out.hostType() == CORVANE_HOSTTYPE_DOUBLE ? out.store(wide) : out.store(static_cast<float>(wide));
    }
    default: return writeAsDecimal(out, number, precision);
    }
}

}  // namespace

Corvane_Retcode convertInteger(TypeCode type, const DatabaseValue& value, Corvane_HostType hostType, HostValue& host,
                               const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    if (out.read<std::uint8_t>(value) == MARKER_NullValue) {
        return out.writeNull();
    }
    switch (type) {
    case TypeCode::TINYINT: return write(out, out.read<std::uint8_t>(value, 1), TINYINT_DIGITS);
    case TypeCode::SMALLINT: return write(out, out.read<std::int16_t>(value, 1), 5);
    case TypeCode::INT: return write(out, out.read<std::int32_t>(value, 1), 10);
    default: return write(out, out.read<std::int64_t>(value, 1), 19);
    }
}

Corvane_Retcode convertBoolean(TypeCode /*type*/, const DatabaseValue& value, Corvane_HostType hostType,
                               HostValue& host, const ConversionOptions& options) {
    const GenericOutputConverter out(hostType, host, options);
    switch (out.read<std::uint8_t>(value)) {
    case BOOLEAN_NullValue: return out.writeNull();
    case 0: return write(out, 0, TINYINT_DIGITS);
    case 2: return write(out, 1, TINYINT_DIGITS);
    default: return write(out, 2, TINYINT_DIGITS);
    }
}

template ConverterFunction convertPair<convertInteger, TypeCode::TINYINT, CORVANE_HOSTTYPE_UINT1>;
template ConverterFunction convertPair<convertInteger, TypeCode::SMALLINT, CORVANE_HOSTTYPE_INT2>;
template ConverterFunction convertPair<convertInteger, TypeCode::INT, CORVANE_HOSTTYPE_INT4>;
template ConverterFunction convertPair<convertInteger, TypeCode::BIGINT, CORVANE_HOSTTYPE_INT8>;

}  // namespace Corvane::Conversion
