// The translators of FIXED8, FIXED12 and FIXED16 parameters.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/Input/NumberTranslator.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"

namespace Corvane::Conversion {

/// Takes integers, FLOAT and DOUBLE, the decimal host types and text. Each becomes a `Fixed16` at the column's scale,
/// of which the low bytes are sent as a `Value` under the type code `code`. Digits below the scale go without a
/// warning: FLOAT and DOUBLE are rounded half away from zero, all others are cut.
///
/// A number that is too large for a `Value` is an error; for a text the result is then CORVANE_OVERFLOW. The column's
/// precision is left to the server, unless that sees only ciphertext.
template <class Value, Translator::TypeCode code>
class FixedTypeTranslator : public NumberTranslator {
protected:
    /// `traceName` is that of the derived class's constructor.
    FixedTypeTranslator(const ParameterSetup& setup, const char* traceName);

private:
    // Flattened: a call costs about as much as one of these conversions.
    [[gnu::flatten]] Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const final;
    [[gnu::flatten]] Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const final;
    [[gnu::flatten]] Corvane_Retcode translateFloating(const InputValue& input, double value) const final;
    [[gnu::flatten]] Corvane_Retcode translateText(const InputValue& input) const final;
    Corvane_Retcode translateDecimal(const InputValue& input) const final;

    /// Lets `convert` set a `Fixed16` or record an error; then tests the width and writes the value.
    template <class Convert>
    Corvane_Retcode addInputData(const InputValue& input, const Convert& convert) const;
    Corvane_Retcode addInteger(const InputValue& input, bool negative, std::uint64_t magnitude) const;
    Corvane_Retcode addDataToParametersPart(const InputValue& input, const Fixed16& value) const;

    Corvane_Retcode convertDecimal(const InputValue& input, Fixed16& value) const;
    /// Records an error unless `value` fits a `Value`.
    Corvane_Retcode convertToReturnValue(const InputValue& input, const Fixed16& value) const;
    /// Records the error for a result of one of the conversions of `Fixed16`, if it is a failure.
    Corvane_Retcode checked(const InputValue& input, Corvane_Retcode result) const;

    int m_scale;       ///< The column's, and 0 when it has none.
    char m_separator;  ///< Accepted beside the full stop.
};

extern template class FixedTypeTranslator<Fixed8, Translator::TypeCode::FIXED8>;
extern template class FixedTypeTranslator<Fixed12, Translator::TypeCode::FIXED12>;
extern template class FixedTypeTranslator<Fixed16, Translator::TypeCode::FIXED16>;

class Fixed8Translator final : public FixedTypeTranslator<Fixed8, Translator::TypeCode::FIXED8> {
public:
    explicit Fixed8Translator(const ParameterSetup& setup)
        : FixedTypeTranslator(setup, "Fixed8Translator::Fixed8Translator(ParameterMetaData)") {}
};

class Fixed12Translator final : public FixedTypeTranslator<Fixed12, Translator::TypeCode::FIXED12> {
public:
    explicit Fixed12Translator(const ParameterSetup& setup)
        : FixedTypeTranslator(setup, "Fixed12Translator::Fixed12Translator(ParameterMetaData)") {}
};

class Fixed16Translator final : public FixedTypeTranslator<Fixed16, Translator::TypeCode::FIXED16> {
public:
    explicit Fixed16Translator(const ParameterSetup& setup)
        : FixedTypeTranslator(setup, "Fixed16Translator::Fixed16Translator(ParameterMetaData)") {}
};

}  // namespace Corvane::Conversion
