// The translator of DECIMAL parameters.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/Conversion/Input/NumberTranslator.hpp"

namespace Corvane::Conversion {

/// Neither scales a value nor tests it against the column's precision. What is sent:
///
///     source           plain column                         encrypted column (always without trailing zeros)
///     integers         decimal128 with the exponent 0       the same
///     text             STRING, unread but for its separator `Decimal::fromString`
///     FLOAT, DOUBLE    REAL, DOUBLE, bit for bit            7 places, 17 digits
///     decimal types    decimal128                           the same, but only a finite one
///
/// The bytes of an encrypted value are stored, and deterministic encryption compares them: they must never change.
class DecimalTranslator final : public NumberTranslator {
public:
    explicit DecimalTranslator(const ParameterSetup& setup);

private:
    Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const override;
    Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const override;
    Corvane_Retcode translateFloating(const InputValue& input, double value) const override;
    Corvane_Retcode translateText(const InputValue& input) const override;
    Corvane_Retcode translateDecimal(const InputValue& input) const override;

    /// Lets `convert` set a `Decimal` or record an error, and writes the value.
    template <class Convert>
    Corvane_Retcode addInputData(const InputValue& input, const Convert& convert) const;
    Corvane_Retcode addInteger(const InputValue& input, bool negative, std::uint64_t magnitude) const;

    Corvane_Retcode addDecimalDataToParametersPart(const InputValue& input, Decimal value) const;
    Corvane_Retcode addStringDataToParametersPart(const InputValue& input, NarrowText& text) const;
    /// For DECIMAL and STRING.
    Corvane_Retcode addDataToParametersPart(const InputValue& input, TypeCode type, const void* bytes,
                                            std::size_t length) const;

    Corvane_Retcode setInvalidNumericValueError(const InputValue& input) const;

    char m_separator;  ///< What the application writes for the full stop; never 0.
};

}  // namespace Corvane::Conversion
