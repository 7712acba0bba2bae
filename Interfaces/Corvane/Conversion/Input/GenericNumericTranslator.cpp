#include "Interfaces/Corvane/Conversion/Input/GenericNumericTranslator.hpp"

#include <cmath>
#include <concepts>
#include <iterator>

#include "Interfaces/Corvane/Conversion/Input/NumberRules.hpp"
#include "Interfaces/Corvane/impl/errors/NormalizedStringErrorValue.hpp"
#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane::Conversion {
namespace {

template <class T>
constexpr TranslatorFamily FAMILY = {
    .prefix = "GenericNumericTranslator::",
    .groups = {NUMBER_GROUPS, std::size(NUMBER_GROUPS) - 1},
    .openValueError = ErrorCode::ConversionToTypeFailed,
    .nullDataError = ErrorCode::ConversionBufferNull,
};

/// Returns whether `text` is one of the three truth values, and sets `value` or `isNull` if so.
bool readTruthValue(std::string_view text, std::uint8_t& value, bool& isNull) noexcept {
    using zemtc::ascii::equalIgnoringCase;
    value = equalIgnoringCase(text, "TRUE") ? 1 : 0;
    isNull = equalIgnoringCase(text, "UNKNOWN");
    return value == 1 || isNull || equalIgnoringCase(text, "FALSE");
}

}  // namespace

template <class T, Translator::TypeCode code>
GenericNumericTranslator<T, code>::GenericNumericTranslator(const ParameterSetup& setup, const char* traceName)
    : NumberTranslator(setup, FAMILY<T>) {
    traceConstruction(setup, "GenericNumericTranslator::GenericNumericTranslator(ParameterMetaData)");
    traceConstruction(setup, traceName);
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::translateSigned(const InputValue& input, std::int64_t value) const {
    return addInputData(input, value);
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::translateUnsigned(const InputValue& input,
                                                                     std::uint64_t value) const {
    return addInputData(input, value);
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::translateFloating(const InputValue& input, double value) const {
    return addInputData(input, value);
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::translateText(const InputValue& input) const {
    const std::optional<HostText> text = readHostText(input, TrailingBlanks::CutIfWide);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    T value = 0;
    bool isNull = false;
    const auto parse = [&](std::string_view narrow) {
        return convertStringAndReturnNumber(input, narrow, value, isNull);
    };
    return convertAndAdd(
        input, [&] { return parseText(input, *text, parse); },
        [&] { return isNull ? addNull(input, code) : addFixed(input, code, value); });
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::translateDecimal(const InputValue& input) const {
    if (checkDecimalIndicator(input) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    T value = 0;
    const auto convert = [&] {
        Decimal decimal;
        const Corvane_Retcode result = readDecimal(input, decimal);
        return result == CORVANE_OK ? convertDecimal(input, decimal, value) : result;
    };
    return convertAndAdd(input, convert, [&] { return addFixed(input, code, value); });
}

template <class T, Translator::TypeCode code>
template <class Source>
Corvane_Retcode GenericNumericTranslator<T, code>::addInputData(const InputValue& input, Source source) const {
    T value = 0;
    return convertAndAdd(
        input, [&] { return convertNumber(input, source, value); }, [&] { return addFixed(input, code, value); });
}

template <class T, Translator::TypeCode code>
template <class Source>
Corvane_Retcode GenericNumericTranslator<T, code>::convertNumber(const InputValue& input, Source source,
                                                                 T& value) const {
    const std::optional<T> narrowed = narrowNumber<T>(source);
    if (!narrowed) {
        return setNumberOutOfRangeError(input, source);
    }
    value = *narrowed;
    return CORVANE_OK;
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::convertDecimal(const InputValue& input, const Decimal& decimal,
                                                                  T& value) const {
    if (decimal.isUnusual()) {
        return setNumberOutOfRangeError(input, decimal);
    }
    if constexpr (std::floating_point<T>) {
        value = nearestNumber<T>(decimal);
        return std::isinf(value) ? setNumberOutOfRangeError(input, double{value}) : CORVANE_OK;
    } else {
        const std::optional<std::int64_t> whole = integerPart(decimal);
        // Unlike a text, a decimal between -1 and 0 is no TINYINT.
        const bool belowZero = decimal.isNegative() && decimal.coefficient() != 0;
        if (!whole || !std::in_range<T>(*whole) || (std::unsigned_integral<T> && belowZero)) {
            return setNumberOutOfRangeError(input, decimal);
        }
        value = static_cast<T>(*whole);
        return CORVANE_OK;
    }
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::convertStringAndReturnNumber(const InputValue& input,
                                                                                std::string_view text, T& value,
                                                                                [[maybe_unused]] bool& isNull) const {
    if constexpr (code == TypeCode::TINYINT) {
        if (settings().dataFormatVersion <= Communication::Protocol::DATA_FORMAT_6 &&
            readTruthValue(text, value, isNull)) {
            return CORVANE_OK;
        }
    }
    if constexpr (std::floating_point<T>) {
        if (const std::optional<T> usual = usualFloating<T>(text)) [[likely]] {
            value = *usual;
            return CORVANE_OK;
        }
    } else if (const std::optional<std::int64_t> usual = usualInteger(text)) [[likely]] {
        return convertNumber(input, *usual, value);
    }
    const ScannedNumber number = scanNumber(text, ',');
    if (!number.isWellFormed()) {
        return setInvalidNumberArgumentError(input, text);
    }
    if constexpr (std::floating_point<T>) {
        value = nearestNumber<T>(number);
        return std::isinf(value) ? setNumberOutOfRangeError(input, text) : CORVANE_OK;
    } else {
        const std::optional<std::int64_t> whole = integerPart(number);
        return whole ? convertNumber(input, *whole, value) : setNumberOutOfRangeError(input, text);
    }
}

template <class T, Translator::TypeCode code>
Corvane_Retcode GenericNumericTranslator<T, code>::setInvalidNumberArgumentError(const InputValue& input,
                                                                                 std::string_view text) const {
    const TranslatorCall call(input.item, family().prefix, "setInvalidNumberArgumentError");
    const char* const source = hosttype_tostr(input.hostType);
    Error::NormalizedStringErrorValue shown;
    if (!renderText(input, text, Encoding::Ascii, shown)) {
        return runtimeError(input.item, ErrorCode::InvalidNumberString, source, typeName());
    }
    return runtimeError(input.item, ErrorCode::InvalidNumberStringWithValue, source, typeName(), quoted(shown.c_str()));
}

template class GenericNumericTranslator<std::uint8_t, Translator::TypeCode::TINYINT>;
template class GenericNumericTranslator<std::int16_t, Translator::TypeCode::SMALLINT>;
template class GenericNumericTranslator<std::int32_t, Translator::TypeCode::INT>;
template class GenericNumericTranslator<std::int64_t, Translator::TypeCode::BIGINT>;
template class GenericNumericTranslator<float, Translator::TypeCode::REAL>;
template class GenericNumericTranslator<double, Translator::TypeCode::DOUBLE>;

}  // namespace Corvane::Conversion
