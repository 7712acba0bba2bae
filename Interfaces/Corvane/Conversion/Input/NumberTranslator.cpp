#include "Interfaces/Corvane/Conversion/Input/NumberTranslator.hpp"

#include <charconv>
#include <iterator>

#include "Interfaces/Corvane/Conversion/Values/Decimal.hpp"
#include "Interfaces/Corvane/impl/errors/ErrorMessage.hpp"
#include "Interfaces/Corvane/impl/errors/NormalizedStringErrorValue.hpp"
#include "zemt/impl/cutting_writer.hpp"

namespace Corvane::Conversion {
namespace {

/// The text of `std::to_chars` for a 64-bit integer, or for a double of a few digits.
class PrintedNumber {
public:
    template <class... Arguments>
    explicit PrintedNumber(Arguments... arguments) noexcept
        : m_end(std::to_chars(m_text, std::end(m_text), arguments...).ptr) {}

    std::string_view view() const noexcept { return {m_text, m_end}; }

private:
    char m_text[24];
    const char* m_end;
};

}  // namespace

bool NumberTranslator::renderText(const InputValue& input, std::string_view text, Encoding encoding,
                                  Error::NormalizedStringErrorValue& shown) const {
    try {
        if (!dataIsEncrypted()) {
            shown.normalizeString(text.data(), std::ssize(text), encoding, input.item.getAllocator());
        }
        return true;
    } catch (const zemtc::bad_alloc& error) {
        error.mark_processed();
        return false;
    }
}

Corvane_Retcode NumberTranslator::setNumberOutOfRangeError(const InputValue& input, std::string_view valueText) const {
    const TranslatorCall call(input.item, "Translator::setOutOfRangeError");
    char reason[ErrorMessage::BUFFER_SIZE];  // no message has room for more
    zemtc::impl::CuttingWriter text(reason, sizeof reason - 1);
    text.put("provided number of out range '");
    text.put(dataIsEncrypted() ? ENCRYPTED_VALUE_TEXT : valueText);
    text.put("'");
    *text.next() = '\0';
    return conversionError(input, ErrorCode::ConversionFailedWithReason, reason);
}

Corvane_Retcode NumberTranslator::setNumberOutOfRangeError(const InputValue& input, std::int64_t value) const {
    return setNumberOutOfRangeError(input, PrintedNumber(value).view());
}

Corvane_Retcode NumberTranslator::setNumberOutOfRangeError(const InputValue& input, std::uint64_t value) const {
    return setNumberOutOfRangeError(input, PrintedNumber(value).view());
}

Corvane_Retcode NumberTranslator::setNumberOutOfRangeError(const InputValue& input, double value) const {
    return setNumberOutOfRangeError(input, PrintedNumber(value, std::chars_format::general, 6).view());
}

Corvane_Retcode NumberTranslator::setNumberOutOfRangeError(const InputValue& input, const Decimal& value) const {
    char text[Decimal::SIMPLE_STRING_SIZE];
    return setNumberOutOfRangeError(input, value.toTraceString(text));
}

}  // namespace Corvane::Conversion
