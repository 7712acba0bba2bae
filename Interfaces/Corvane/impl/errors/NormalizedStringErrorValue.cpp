#include "Interfaces/Corvane/impl/errors/NormalizedStringErrorValue.hpp"

#include <algorithm>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "zemt/unicode.hpp"

namespace Corvane {
namespace {

namespace unicode = zemtc::UC::impl;

constexpr std::size_t LONGEST_TEXT = 1024;
constexpr std::size_t KEPT_BYTES = 974;

/// Where the character begins to which the byte at `offset` belongs. In CESU-8 that may be a pair of surrogates.
std::size_t startOfCharacter(const std::uint8_t* text, std::size_t offset) noexcept {
    constexpr unsigned SURROGATE_LENGTH = 3;
    while (offset != 0 && unicode::isContinuation(text[offset])) {
        --offset;
    }
    const bool splitsPair =
        offset >= SURROGATE_LENGTH && unicode::isLowSurrogate(unicode::decodeUtf8(text + offset, SURROGATE_LENGTH)) &&
        unicode::isHighSurrogate(unicode::decodeUtf8(text + offset - SURROGATE_LENGTH, SURROGATE_LENGTH));
    return splitsPair ? offset - SURROGATE_LENGTH : offset;
}

/// A half character would make the formatter drop the whole value, so blanks take its place.
void truncate(char* text, std::size_t length) {
    std::fill(text + startOfCharacter(reinterpret_cast<const std::uint8_t*>(text), KEPT_BYTES), text + KEPT_BYTES, ' ');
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
