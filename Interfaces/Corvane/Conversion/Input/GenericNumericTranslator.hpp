// The translators of TINYINT, SMALLINT, INTEGER, BIGINT, REAL and DOUBLE parameters.
#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Input/NumberTranslator.hpp"

namespace Corvane::Conversion {

/// Takes integers, FLOAT and DOUBLE, the decimal host types and text, and sends a `T` under the type code `code`. What
/// doesn't fit is an error (see NumberRules.hpp); a fraction is dropped without a warning. Text may have "." or "," as
/// its separator, whatever the locale and the connection's settings are.
template <class T, Translator::TypeCode code>
class GenericNumericTranslator : public NumberTranslator {
protected:
    /// `traceName` is that of the derived class's constructor.
    GenericNumericTranslator(const ParameterSetup& setup, const char* traceName);

private:
    // Flattened: a call costs about as much as one of these conversions.
    [[gnu::flatten]] Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const final;
    [[gnu::flatten]] Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const final;
    [[gnu::flatten]] Corvane_Retcode translateFloating(const InputValue& input, double value) const final;
    [[gnu::flatten]] Corvane_Retcode translateText(const InputValue& input) const final;
    Corvane_Retcode translateDecimal(const InputValue& input) const final;

    template <class Source>
    Corvane_Retcode addInputData(const InputValue& input, Source source) const;

    // These set `value`, or record an error.
    template <class Source>
    Corvane_Retcode convertNumber(const InputValue& input, Source source, T& value) const;
    Corvane_Retcode convertDecimal(const InputValue& input, const Decimal& decimal, T& value) const;
    Corvane_Retcode convertStringAndReturnNumber(const InputValue& input, std::string_view text, T& value,
                                                 bool& isNull) const;

    [[gnu::cold, gnu::noinline]] Corvane_Retcode setInvalidNumberArgumentError(const InputValue& input,
                                                                               std::string_view text) const;
};

extern template class GenericNumericTranslator<std::uint8_t, Translator::TypeCode::TINYINT>;
extern template class GenericNumericTranslator<std::int16_t, Translator::TypeCode::SMALLINT>;
extern template class GenericNumericTranslator<std::int32_t, Translator::TypeCode::INT>;
extern template class GenericNumericTranslator<std::int64_t, Translator::TypeCode::BIGINT>;
extern template class GenericNumericTranslator<float, Translator::TypeCode::REAL>;
extern template class GenericNumericTranslator<double, Translator::TypeCode::DOUBLE>;

/// Up to data format 6, which has no BOOLEAN, it also takes the texts "TRUE", "FALSE" and "UNKNOWN" (as NULL).
class TinyIntTranslator final : public GenericNumericTranslator<std::uint8_t, Translator::TypeCode::TINYINT> {
public:
    explicit TinyIntTranslator(const ParameterSetup& setup)
        : GenericNumericTranslator(setup, "TinyIntTranslator::TinyIntTranslator(ParameterMetaData)") {}
};

class SmallIntTranslator final : public GenericNumericTranslator<std::int16_t, Translator::TypeCode::SMALLINT> {
public:
    explicit SmallIntTranslator(const ParameterSetup& setup)
        : GenericNumericTranslator(setup, "SmallIntTranslator::SmallIntTranslator(ParameterMetaData)") {}
};

class IntTranslator final : public GenericNumericTranslator<std::int32_t, Translator::TypeCode::INT> {
public:
    explicit IntTranslator(const ParameterSetup& setup)
        : GenericNumericTranslator(setup, "IntTranslator::IntTranslator(ParameterMetaData)") {}
};

class BigIntTranslator final : public GenericNumericTranslator<std::int64_t, Translator::TypeCode::BIGINT> {
public:
    explicit BigIntTranslator(const ParameterSetup& setup)
        : GenericNumericTranslator(setup, "BigIntTranslator::BigIntTranslator(ParameterMetaData)") {}
};

class RealTranslator final : public GenericNumericTranslator<float, Translator::TypeCode::REAL> {
public:
    explicit RealTranslator(const ParameterSetup& setup)
        : GenericNumericTranslator(setup, "RealTranslator::RealTranslator(ParameterMetaData)") {}
};

class DoubleTranslator final : public GenericNumericTranslator<double, Translator::TypeCode::DOUBLE> {
public:
    explicit DoubleTranslator(const ParameterSetup& setup)
        : GenericNumericTranslator(setup, "DoubleTranslator::DoubleTranslator(ParameterMetaData)") {}
};

}  // namespace Corvane::Conversion
