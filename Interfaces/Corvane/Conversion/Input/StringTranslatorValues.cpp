// Numbers and dates into a character parameter. Their texts are made on the stack.
#include <double-conversion/double-to-string.h>

#include <array>
#include <charconv>

#include "Interfaces/Corvane/Conversion/HostDateTime.hpp"
#include "Interfaces/Corvane/Conversion/Input/StringTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"

namespace Corvane::Conversion {
namespace {

/// A decimal whose digits and zeros would be more than this is written with an exponent. A packed one never is.
constexpr int MAX_POSITIONAL_LENGTH = 512;

int positionalLength(const Decimal& value) noexcept {
    const int digits = Decimal::getDigitCount(value.high(), value.low());
    const int exponent = value.exponent();
    const int length = exponent >= 0 ? digits + exponent : digits > -exponent ? digits + 1 : 2 - exponent;
    return length + (value.isNegative() ? 1 : 0);
}

std::string_view decimalText(const Decimal& value, std::span<char> buffer) noexcept {
    const bool needsExponent =
        !value.isUnusual() && value.coefficient() != 0 && positionalLength(value) > MAX_POSITIONAL_LENGTH;
    return needsExponent ? value.toSimpleString(buffer) : value.toFixedString(buffer);
}

/// The shortest text that reads back as the same number, with an exponent below 1e-17 and from 1e18 on.
std::string_view shortestText(double value, bool isSingle, std::span<char> buffer) {
    using double_conversion::DoubleToStringConverter;
    const DoubleToStringConverter converter(
        DoubleToStringConverter::EMIT_POSITIVE_EXPONENT_SIGN | DoubleToStringConverter::UNIQUE_ZERO, "inf", "nan", 'e',
        -17, 18, 0, 0);
    double_conversion::StringBuilder text(buffer.data(), static_cast<int>(buffer.size()));
    if (isSingle) {
        converter.ToShortestSingle(static_cast<float>(value), &text);
    } else {
        converter.ToShortest(value, &text);
    }
    return text.Finalize();
}

}  // namespace

template <class Integer>
Corvane_Retcode StringTranslator::addInteger(const InputValue& input, Integer value) const {
    std::array<char, 20> buffer;
    std::string_view text;
    const auto convert = [&] {
        text = {buffer.data(), std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr};
        return CORVANE_OK;
    };
    return convertAndAdd(input, convert, [&] { return addDataToParametersPart(input, text); });
}

Corvane_Retcode StringTranslator::translateSigned(const InputValue& input, std::int64_t value) const {
    return addInteger(input, value);
}

Corvane_Retcode StringTranslator::translateUnsigned(const InputValue& input, std::uint64_t value) const {
    return addInteger(input, value);
}

Corvane_Retcode StringTranslator::translateFloating(const InputValue& input, double value) const {
    const bool isSingle = input.hostType == CORVANE_HOSTTYPE_FLOAT;
    if (!mustEncryptData()) {
        const TranslatorCall call(input.item, family().prefix, "addInputData");
        const TranslatorCall writeCall(input.item, family().prefix, "addDataToParametersPart");
        return call.returns(writeCall.returns(isSingle
                                                  ? addFixed(input, TypeCode::REAL, input.data, sizeof(float))
                                                  : addFixed(input, TypeCode::DOUBLE, input.data, sizeof(double))));
    }
    std::array<char, 48> buffer;
    std::string_view text;
    const auto convert = [&] {
        text = shortestText(value, isSingle, buffer);
        return CORVANE_OK;
    };
    return convertAndAdd(input, convert, [&] { return addDataToParametersPart(input, text); });
}

Corvane_Retcode StringTranslator::translateDateTime(const InputValue& input) const {
    const DateTimeText text(input, DateTimeText::Fields::Signed);
    const TranslatorCall call(input.item, family().prefix, "addInputData");
    return call.returns(addDataToParametersPart(input, text.view()));
}

Corvane_Retcode StringTranslator::translateDecimal(const InputValue& input) const {
    if (checkDecimalIndicator(input) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    std::array<char, MAX_POSITIONAL_LENGTH + 1> buffer;
    std::string_view text;
    const auto convert = [&] {
        Decimal value;
        const Corvane_Retcode result = readDecimal(input, value, ShownLength::Bound);
        if (result == CORVANE_OK) {
            text = decimalText(value, buffer);
        }
        return result;
    };
    return convertAndAdd(input, convert, [&] { return addDataToParametersPart(input, text); });
}

}  // namespace Corvane::Conversion
