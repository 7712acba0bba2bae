#include "Interfaces/Corvane/Conversion/Input/DecimalTranslator.hpp"

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/impl/runtime/DataTypes.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/impl/write_integer.hpp"

namespace Corvane::Conversion {
namespace {

constexpr HostTypeSet ONE_BYTE = {CORVANE_HOSTTYPE_INT1, CORVANE_HOSTTYPE_UINT1};

// clang-format off
constexpr HostGroup GROUPS[] = {
    {ONE_BYTE,                 "addInputData(INT|DECIMAL)", "convertDataToNaturalType(INTEGER)", "int_value"},
    {HostTypes::INTEGERS,      "addInputData(INT|DECIMAL)", "convertDataToNaturalType(INTEGER)", "value"},
    {HostTypes::FLOATING,      "addInputData(INT|DECIMAL)", "convertDataToNaturalType(FLOAT)",   "value"},
    {HostTypes::NARROW_TEXT,   "addInputData(ASCII)",       "convertDataToNaturalType(ASCII)",   "data"},
    {HostTypes::WIDE_TEXT,     "addInputData(UNICODE)",     "convertDataToNaturalType(UNICODE)", "data"},
    {HostTypes::NUMERIC,       "addInputData(INT|DECIMAL)", "convertDataToNaturalType(ODBCNUMERIC)"},
    {HostTypes::PACKED,        "addInputData(INT|DECIMAL)", "convertDataToNaturalType(DECIMAL)"},
    {HostTypes::DECIMAL_FLOAT, "addInputData(DECFLOAT)",    "convertDataToNaturalType(DECFLOAT)"},
};
// clang-format on

constexpr TranslatorFamily FAMILY = {
    .prefix = "DecimalTranslator::",
    .groups = GROUPS,
    .nullDataError = ErrorCode::ConversionBufferNull,
};

}  // namespace

DecimalTranslator::DecimalTranslator(const ParameterSetup& setup)
    : NumberTranslator(setup, FAMILY),
      m_separator(settings().decimalPointSeparator != '\0' ? settings().decimalPointSeparator : '.') {
    traceConstruction(setup, "DecimalTranslator::DecimalTranslator(ParameterMetaData)");
}

template <class Convert>
Corvane_Retcode DecimalTranslator::addInputData(const InputValue& input, const Convert& convert) const {
    Decimal value;
    return convertAndAdd(
        input, [&] { return convert(value); }, [&] { return addDecimalDataToParametersPart(input, value); });
}

Corvane_Retcode DecimalTranslator::addInteger(const InputValue& input, bool negative, std::uint64_t magnitude) const {
    return addInputData(input, [&](Decimal& decimal) {
        decimal = Decimal::fromParts(negative, magnitude, 0);
        return CORVANE_OK;
    });
}

Corvane_Retcode DecimalTranslator::translateSigned(const InputValue& input, std::int64_t value) const {
    return addInteger(input, value < 0, zemtc::impl::magnitudeOf(value));
}

Corvane_Retcode DecimalTranslator::translateUnsigned(const InputValue& input, std::uint64_t value) const {
    return addInteger(input, false, value);
}

Corvane_Retcode DecimalTranslator::translateFloating(const InputValue& input, double value) const {
    const bool isFloat = input.hostType == CORVANE_HOSTTYPE_FLOAT;
    if (!mustEncryptData()) {
        return isFloat ? addFixed(input, TypeCode::REAL, input.data, sizeof(float))
                       : addFixed(input, TypeCode::DOUBLE, input.data, sizeof(double));
    }
    return addInputData(input, [&](Decimal& decimal) {
        bool failed = false;
        decimal = isFloat ? Decimal(input.load<float>(), failed) : Decimal(value, failed);
        return failed ? setNumberOutOfRangeError(input, value) : CORVANE_OK;
    });
}

Corvane_Retcode DecimalTranslator::translateText(const InputValue& input) const {
    const std::optional<HostText> text =
        readHostText(input, TrailingBlanks::CutIfWide, mustEncryptData() ? TextUse::Parsed : TextUse::Sent);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    if (!mustEncryptData()) {
        const TranslatorCall call(input.item, FAMILY.prefix, groupOf(input.hostType).addInputData);
        return call.returns(withNarrowText(
            input, *text, [&](NarrowText& narrow) { return addStringDataToParametersPart(input, narrow); }));
    }
    return addInputData(input, [&](Decimal& decimal) {
        return parseText(input, *text, [&](std::string_view narrow) {
            return decimal.fromString(narrow) == CORVANE_OK ? CORVANE_OK : setInvalidNumericValueError(input);
        });
    });
}

Corvane_Retcode DecimalTranslator::translateDecimal(const InputValue& input) const {
    if (checkDecimalIndicator(input) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    return addInputData(input, [&](Decimal& decimal) {
        const Corvane_Retcode result = readDecimal(input, decimal);
        // The server can't refuse what it gets as ciphertext, and every later read would take such a value for NULL.
        const bool unreadable = result == CORVANE_OK && mustEncryptData() && !decimal.isFinite();
        return unreadable ? setInvalidNumericValueError(input) : result;
    });
}

Corvane_Retcode DecimalTranslator::addDecimalDataToParametersPart(const InputValue& input, Decimal value) const {
    const TranslatorCall call(input.item, "DecimalTranslator::addDecimalDataToParametersPart");
    if (mustEncryptData()) {
        value.normalizeMantissa();
    }
    return call.returns(addDataToParametersPart(input, TypeCode::DECIMAL, &value, sizeof value));
}

Corvane_Retcode DecimalTranslator::addStringDataToParametersPart(const InputValue& input, NarrowText& text) const {
    const TranslatorCall call(input.item, "StringTranslator::addStringDataToParametersPart");
    if (m_separator != '.') {
        text.replace(m_separator, '.');
    }
    return call.returns(addDataToParametersPart(input, TypeCode::STRING, text.view().data(), text.view().size()));
}

Corvane_Retcode DecimalTranslator::addDataToParametersPart(const InputValue& input, TypeCode type, const void* bytes,
                                                           std::size_t length) const {
    const TranslatorCall call(input.item, "StringTranslator::addDataToParametersPart");
    return call.returns(type == TypeCode::DECIMAL ? addFixed(input, type, bytes, length)
                                                  : addBytes(input, type, bytes, length));
}

Corvane_Retcode DecimalTranslator::setInvalidNumericValueError(const InputValue& input) const {
    return runtimeError(input.item, ErrorCode::InvalidNumericValue, hosttype_tostr(input.hostType), typeName());
}

}  // namespace Corvane::Conversion
