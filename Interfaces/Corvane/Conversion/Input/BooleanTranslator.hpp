// The translator of BOOLEAN parameters.
#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Input/NumberTranslator.hpp"

namespace Corvane::Conversion {

/// An integer, FLOAT or DOUBLE is FALSE when it is zero, a decimal when its integer part is; all others are TRUE. Text
/// and BINARY must be "1", "0", or a beginning of "TRUE", "FALSE" or "UNKNOWN" in any case.
class BooleanTranslator final : public NumberTranslator {
public:
    explicit BooleanTranslator(const ParameterSetup& setup);

private:
    /// The byte on the wire. `Unknown` is a value, and a NULL only in an encrypted column.
    enum class State : std::uint8_t { False = 0, Unknown = 1, True = 2 };

    Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const override;
    Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const override;
    Corvane_Retcode translateFloating(const InputValue& input, double value) const override;
    Corvane_Retcode translateText(const InputValue& input) const override;
    Corvane_Retcode translateBinaryInput(const InputValue& input) const override;
    Corvane_Retcode translateDecimal(const InputValue& input) const override;

    /// Lets `convert` set a state, and writes that.
    template <class Convert>
    Corvane_Retcode addInputData(const InputValue& input, const Convert& convert) const;
    Corvane_Retcode addTruthValue(const InputValue& input, bool truth) const;

    // These set `state`, or record an error.
    Corvane_Retcode convertCESU8StringValueToBoolean(const InputValue& input, std::string_view text,
                                                     State& state) const;
    Corvane_Retcode convertDecimal(const InputValue& input, const Decimal& decimal, State& state) const;
};

}  // namespace Corvane::Conversion
