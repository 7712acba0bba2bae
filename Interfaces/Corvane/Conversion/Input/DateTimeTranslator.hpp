// The translators of the seven date and time types. All behaviour is in their base, and each type a row of a table.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Translator.hpp"

namespace Corvane::Conversion {

class DigitText;
struct DateTimeColumn;

/// Takes the three structures, text, and in SQL mode 6 a DECIMAL with the digits YYYYMMDDHHMMSS. The four types that
/// count days, seconds or ticks also take their wire value as an integer, unchecked.
class AbstractDateTimeTranslator : public Translator {
protected:
    AbstractDateTimeTranslator(const ParameterSetup& setup, const DateTimeColumn& column);

private:
    Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const override;
    Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const override;
    Corvane_Retcode translateText(const InputValue& input) const override;
    Corvane_Retcode translateDateTime(const InputValue& input) const override;
    Corvane_Retcode translateDecimal(const InputValue& input) const override;

    /// Lets `convert` set the wire value, and writes that.
    template <class Convert>
    Corvane_Retcode addInputData(const InputValue& input, const Convert& convert) const;
    template <class Integer>
    Corvane_Retcode addInteger(const InputValue& input, Integer value) const;

    // These set `encoded`, or record an error.
    Corvane_Retcode convertStruct(const InputValue& input, std::uint64_t& encoded) const;
    Corvane_Retcode convertString(const InputValue& input, std::string_view text, std::uint64_t& encoded) const;
    Corvane_Retcode convertDecimal(const InputValue& input, std::uint64_t& encoded) const;

    /// Returns the 14 digits of a DECIMAL, whatever its sign and scale, or records an error.
    std::optional<DigitText> getDecimalDigits(const InputValue& input) const;

    /// Records that the column can't hold `value`, which is shown unless the column is encrypted.
    [[gnu::cold]] Corvane_Retcode setInvalidArgumentError(const InputValue& input, std::string_view value) const;

    const DateTimeColumn& m_column;
    bool m_takesDecimal;
};

class DateTranslator final : public AbstractDateTimeTranslator {
public:
    explicit DateTranslator(const ParameterSetup& setup);
};

class TimeTranslator final : public AbstractDateTimeTranslator {
public:
    explicit TimeTranslator(const ParameterSetup& setup);
};

class TimestampTranslator final : public AbstractDateTimeTranslator {
public:
    explicit TimestampTranslator(const ParameterSetup& setup);
};

class DaydateTranslator final : public AbstractDateTimeTranslator {
public:
    explicit DaydateTranslator(const ParameterSetup& setup);
};

class SecondtimeTranslator final : public AbstractDateTimeTranslator {
public:
    explicit SecondtimeTranslator(const ParameterSetup& setup);
};

class SeconddateTranslator final : public AbstractDateTimeTranslator {
public:
    explicit SeconddateTranslator(const ParameterSetup& setup);
};

class LongdateTranslator final : public AbstractDateTimeTranslator {
public:
    explicit LongdateTranslator(const ParameterSetup& setup);
};

}  // namespace Corvane::Conversion
