#include "Interfaces/Corvane/Conversion/Input/FixedTypeTranslator.hpp"

#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {
namespace {

constexpr const char* ADD_INPUT_DATA = "addInputData(INT|STRING|DECIMAL)";

// clang-format off
constexpr HostGroup GROUPS[] = {
    {{CORVANE_HOSTTYPE_INT1, CORVANE_HOSTTYPE_UINT1}, ADD_INPUT_DATA, "convertDataToNaturalType(INTEGER)", "int_value"},
    {HostTypes::INTEGERS | HostTypes::FLOATING,       ADD_INPUT_DATA, "convertDataToNaturalType(INTEGER)", "value"},
    {HostTypes::TEXT,                                 ADD_INPUT_DATA, "convertDataToNaturalType(ASCII)",   "data"},
    {HostTypes::NUMERIC,                              ADD_INPUT_DATA, "convertDataToNaturalType(ODBCNUMERIC)"},
    {HostTypes::PACKED,                               ADD_INPUT_DATA, "convertDataToNaturalType(DECIMAL)"},
    {HostTypes::DECIMAL_FLOAT,              "addInputData(DECFLOAT)", "convertDataToNaturalType(DECFLOAT)"},
};
// clang-format on

constexpr TranslatorFamily FAMILY = {
    .prefix = "fixed_typeTranslator::",
    .groups = GROUPS,
    .openValueError = ErrorCode::ConversionToTypeFailed,
    .nullDataError = ErrorCode::ConversionBufferNull,
};

}  // namespace

template <class Value, Translator::TypeCode code>
FixedTypeTranslator<Value, code>::FixedTypeTranslator(const ParameterSetup& setup, const char* traceName)
    : NumberTranslator(setup, FAMILY),
      m_scale(getScale() == NO_SCALE ? 0 : getScale()),
      m_separator(settings().decimalPointSeparator) {
    traceConstruction(setup, traceName);
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::translateSigned(const InputValue& input, std::int64_t value) const {
    return addInteger(input, value < 0, zemtc::impl::magnitudeOf(value));
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::translateUnsigned(const InputValue& input,
                                                                    std::uint64_t value) const {
    return addInteger(input, false, value);
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::translateFloating(const InputValue& input, double value) const {
    return addInputData(input, [&](Fixed16& scaled) {
        return scaled.fromDouble(value, m_scale) == CORVANE_OK ? CORVANE_OK : setNumberOutOfRangeError(input, value);
    });
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::translateText(const InputValue& input) const {
    const std::optional<HostText> text = readHostText(input, TrailingBlanks::CutIfWide);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input, [&](Fixed16& scaled) {
        return parseText(input, *text, [&](std::string_view narrow) {
            Corvane_Retcode result = scaled.fromString(narrow, m_scale, m_separator);
            if (result == CORVANE_OK && !scaled.fitsWidth(sizeof(Value))) {
                result = CORVANE_OVERFLOW;
            }
            if (result != CORVANE_OK) {
                setInvalidNumericStringValueErrorMessage(result, input.hostType, text->data, text->length, input.item);
            }
            return result;
        });
    });
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::translateDecimal(const InputValue& input) const {
    if (checkDecimalIndicator(input) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input, [&](Fixed16& scaled) { return convertDecimal(input, scaled); });
}

template <class Value, Translator::TypeCode code>
template <class Convert>
Corvane_Retcode FixedTypeTranslator<Value, code>::addInputData(const InputValue& input, const Convert& convert) const {
    Fixed16 value;
    const auto convertAndNarrow = [&] {
        const Corvane_Retcode result = convert(value);
        return result == CORVANE_OK ? convertToReturnValue(input, value) : result;
    };
    return convertAndAdd(input, convertAndNarrow, [&] { return addDataToParametersPart(input, value); });
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::addInteger(const InputValue& input, bool negative,
                                                             std::uint64_t magnitude) const {
    return addInputData(
        input, [&](Fixed16& scaled) { return checked(input, scaled.fromInteger(negative, magnitude, m_scale)); });
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::addDataToParametersPart(const InputValue& input,
                                                                          const Fixed16& value) const {
    if (mustEncryptData() && value.hasMoreDigitThan(static_cast<unsigned>(getPrecision()))) {
        return setParameterSizeTooLargeError(ENCRYPTED_VALUE_TEXT, input.item);
    }
    return addFixed(input, code, &value, sizeof(Value));
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::convertDecimal(const InputValue& input, Fixed16& value) const {
    // NUMERIC and packed values don't go through a `Decimal`, which has four digits less.
    if (input.hostType == CORVANE_HOSTTYPE_NUMERIC) {
        return checked(input, value.fromODBCNumeric(input.load<SQL_NUMERIC_STRUCT>(), input.scale, m_scale));
    }
    if (HostTypes::PACKED.contains(input.hostType)) {
        HostPacked packed;
        if (readPacked(input, packed) != CORVANE_OK) {
            return CORVANE_NOT_OK;
        }
        return checked(input,
                       value.fromPackedDecimal(packed.data, packed.shape.precision, packed.shape.scale, m_scale));
    }
    Decimal decimal;
    if (readDecimal(input, decimal) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    return checked(input, value.fromBid(decimal, m_scale, false));
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::convertToReturnValue(const InputValue& input,
                                                                       const Fixed16& value) const {
    if (value.fitsWidth(sizeof(Value))) [[likely]] {
        return CORVANE_OK;
    }
    constexpr int SHOWN_PRECISION = code == TypeCode::FIXED8 ? 19 : 28;
    constexpr std::size_t SHOWN_CHARACTERS = 40;
    char text[SHOWN_CHARACTERS + 1] = "";  // and stays so for a scale above 38
    value.toString(text, nullptr, true, m_scale);
    return conversionError(input, ErrorCode::NumericOverflowWithPrecision, quoted(text), SHOWN_PRECISION, m_scale);
}

template <class Value, Translator::TypeCode code>
Corvane_Retcode FixedTypeTranslator<Value, code>::checked(const InputValue& input, Corvane_Retcode result) const {
    return result == CORVANE_OK ? result : setInvalidDecimalValueErrorMessage(result, input.hostType, input.item);
}

template class FixedTypeTranslator<Fixed8, Translator::TypeCode::FIXED8>;
template class FixedTypeTranslator<Fixed12, Translator::TypeCode::FIXED12>;
template class FixedTypeTranslator<Fixed16, Translator::TypeCode::FIXED16>;

}  // namespace Corvane::Conversion
