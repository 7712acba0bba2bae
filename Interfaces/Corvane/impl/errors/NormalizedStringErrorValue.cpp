#include "Interfaces/Corvane/impl/errors/NormalizedStringErrorValue.hpp"

#include <algorithm>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"

namespace Corvane {
namespace {

constexpr std::size_t LONGEST_TEXT = 1024;
constexpr std::size_t KEPT_BYTES = 974;

/// A half character would make the formatter drop the whole value, so blanks take its place.
void truncate(char* text, std::size_t length) {
    std::fill(text + support::UC::startOfCharacter({text, length}, KEPT_BYTES), text + KEPT_BYTES, ' ');
    BasisClient::snprintf(text + KEPT_BYTES, LONGEST_TEXT - KEPT_BYTES, "      ***TRUNCATED(%zu bytes left)",
                          length - KEPT_BYTES);
}

}  // namespace

void Error::NormalizedStringErrorValue::normalizeString(const char* data, long long length, Encoding encoding,
                                                        zemtc::allocator& allocator) {
    // An encoded string refuses more; only the count of the bytes left suffers.
    const EncodedString value(data, std::min<long long>(length, EncodedString::MAX_BYTE_LENGTH), encoding, allocator);
    const long long cesu8Length = value.byteLengthInEncoding(Encoding::CESU8);
    const auto textLength = static_cast<std::size_t>(cesu8Length);
    InterfacesCommon::MemoryBuffer text(allocator, false);
    text.resize(textLength + 1);
    if (value.convert(text.data(), Encoding::CESU8, cesu8Length + 1, nullptr, true) != CORVANE_OK) {
        text.clear();
    } else if (textLength > LONGEST_TEXT) {
        truncate(text.data(), textLength);
    }
    m_text.swap(text);
}

}  // namespace Corvane
