// The translators of character parameters.
#pragma once

#include <string_view>

#include "Interfaces/Corvane/Conversion/Translator.hpp"

namespace Corvane::Conversion {

/// Sends text as CESU-8, bytes as they are, and numbers and dates as their text; FLOAT and DOUBLE become text only for
/// an encrypted column. Only there is a value's length checked: otherwise the server decides.
///
/// The settings "chopBlanksInput" and "spaceOption" count as they are when the translator is made.
class StringTranslator : public Translator {
public:
    explicit StringTranslator(const ParameterSetup& setup);

    bool getChopBlanksOnInput() const noexcept override { return m_chopBlanksInput; }

    /// Whether bytes may be encrypted as a text: no sequence is cut off or stands for a zero character, and surrogates
    /// come in pairs.
    static bool binaryIsValid(const unsigned char* bytes, std::size_t length) noexcept;

protected:
    using Translator::appendInput;

    Corvane_Retcode translateText(const InputValue& input) const override;
    Corvane_Retcode translateBinaryInput(const InputValue& input) const override;
    Corvane_Retcode appendInput(const InputValue& input, long long& offset, WriteLOB* writeLOB) const override;

    // In StringTranslatorValues.cpp.
    Corvane_Retcode translateSigned(const InputValue& input, std::int64_t value) const override;
    Corvane_Retcode translateUnsigned(const InputValue& input, std::uint64_t value) const override;
    Corvane_Retcode translateFloating(const InputValue& input, double value) const override;
    Corvane_Retcode translateDateTime(const InputValue& input) const override;
    Corvane_Retcode translateDecimal(const InputValue& input) const override;

private:
    template <class Integer>
    Corvane_Retcode addInteger(const InputValue& input, Integer value) const;
    bool isSentAsItIs(const InputValue& input, const HostText& text) const noexcept;
    Corvane_Retcode addText(const InputValue& input, const HostText& text) const;
    Corvane_Retcode addEncryptedText(const InputValue& input, const HostText& text) const;
    Corvane_Retcode addDataToParametersPart(const InputValue& input, std::string_view text) const;

    bool m_chopBlanksInput;
    bool m_spaceOption;  ///< An empty text is sent as one blank.
};

/// For an ALPHANUM parameter that is also output, from data format 4 on. It sends the same bytes.
class AlphanumTranslator final : public StringTranslator {
public:
    using StringTranslator::StringTranslator;
};

}  // namespace Corvane::Conversion
