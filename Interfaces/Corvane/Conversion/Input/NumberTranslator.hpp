// What the translators of integer, floating-point, BOOLEAN, FIXED and DECIMAL parameters share.
#pragma once

#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/Conversion/Translator.hpp"

namespace Corvane::Conversion {

class NumberTranslator : public Translator {
protected:
    NumberTranslator(const ParameterSetup& setup, const TranslatorFamily& family) : Translator(setup, family) {}

    /// Returns `parse(view)` for `text` in 8-bit characters. Even an empty text must have an address.
    template <class Parse>
    Corvane_Retcode parseText(const InputValue& input, const HostText& text, const Parse& parse) const {
        if (input.data == nullptr) {
            return setBufferNullError(input);
        }
        if (!text.isWide()) {
            return parse(text.bytes());
        }
        return withNarrowText(input, text, [&](const NarrowText& narrow) { return parse(narrow.view()); });
    }

    /// Renders `text` for a message, unless the column is encrypted. Returns false when memory runs out.
    bool renderText(const InputValue& input, std::string_view text, Encoding encoding,
                    Error::NormalizedStringErrorValue& shown) const;

    // Record that the column's type can't hold the value, and return CORVANE_NOT_OK. A double shows six digits.
    [[gnu::cold]] Corvane_Retcode setNumberOutOfRangeError(const InputValue& input, std::string_view valueText) const;
    [[gnu::cold]] Corvane_Retcode setNumberOutOfRangeError(const InputValue& input, std::int64_t value) const;
    [[gnu::cold]] Corvane_Retcode setNumberOutOfRangeError(const InputValue& input, std::uint64_t value) const;
    [[gnu::cold]] Corvane_Retcode setNumberOutOfRangeError(const InputValue& input, double value) const;
    [[gnu::cold]] Corvane_Retcode setNumberOutOfRangeError(const InputValue& input, const Decimal& value) const;
};

/// The groups of the integer and floating-point types, and after them the one that only BOOLEAN has.
// clang-format off
inline constexpr HostGroup NUMBER_GROUPS[] = {
    {{CORVANE_HOSTTYPE_INT1},  "addInputData(INT)",           "convertDataToNaturalType(INT)",        "int_value"},
    {{CORVANE_HOSTTYPE_UINT1}, "addInputData(UINT)",          "convertDataToNaturalType(UINT)",       "int_value"},
    {HostTypes::SIGNED,        "addInputData(INT)",           "convertDataToNaturalType(INT)",        "value"},
    {HostTypes::UNSIGNED,      "addInputData(UINT)",          "convertDataToNaturalType(UINT)",       "value"},
    {HostTypes::FLOATING,      "addInputData(FLOAT|DECIMAL)", "convertDataToNaturalType(FLOAT)",      "value"},
    {HostTypes::NARROW_TEXT,   "addInputData(STRING)",        "convertDataToNaturalType(UTF8|CESU8)", "data"},
    {HostTypes::WIDE_TEXT,     "addInputData(STRING)",        "convertDataToNaturalType(UCS2|UCS4)",  "data"},
    {HostTypes::NUMERIC,       "addInputData(FLOAT|DECIMAL)", "convertDataToNaturalType(ODBCNUMERIC)"},
    {HostTypes::PACKED,        "addInputData(FLOAT|DECIMAL)", "convertDataToNaturalType(DECIMAL)"},
    {HostTypes::DECIMAL_FLOAT, "addInputData(DECFLOAT)",      "convertDataToNaturalType(DECFLOAT)"},
    {HostTypes::BINARY,        "addInputData(STRING)",        "convertDataToNaturalType(UTF8|CESU8)"},
};
// clang-format on

}  // namespace Corvane::Conversion
