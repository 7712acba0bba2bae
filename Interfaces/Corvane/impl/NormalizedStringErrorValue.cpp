#include "Interfaces/Corvane/impl/NormalizedStringErrorValue.hpp"

#include <algorithm>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "zemt/unicode.hpp"

namespace Corvane {
namespace {

namespace unicode = zemtc::UC::impl;

constexpr std::size_t longestText = 1024;
constexpr std::size_t keptBytes = 974;

/// Where the character begins to which the byte at `offset` belongs. In CESU-8 that may be a pair of surrogates.
std::size_t startOfCharacter(const std::uint8_t* text, std::size_t offset) noexcept {
    constexpr unsigned surrogateLength = 3;
    while (offset != 0 && unicode::isContinuation(text[offset])) {
        --offset;
    }
    const bool splitsPair =
        offset >= surrogateLength && unicode::isLowSurrogate(unicode::decodeUtf8(text + offset, surrogateLength)) &&
        unicode::isHighSurrogate(unicode::decodeUtf8(text + offset - surrogateLength, surrogateLength));
    return splitsPair ? offset - surrogateLength : offset;
}

/// A half character would make the formatter drop the whole value, so blanks take its place.
void truncate(char* text, std::size_t length) {
    std::fill(text + startOfCharacter(reinterpret_cast<const std::uint8_t*>(text), keptBytes), text + keptBytes, ' ');
    BasisClient::snprintf(text + keptBytes, longestText - keptBytes, "      ***TRUNCATED(%zu bytes left)",
                          length - keptBytes);
}

}  // namespace

void Error::NormalizedStringErrorValue::normalizeString(const char* data, long long length, Encoding encoding,
                                                        zemtc::allocator& allocator) {
    const EncodedString value(data, length, encoding, allocator);
    const long long cesu8Length = value.byteLengthInEncoding(Encoding::CESU8);
    const auto textLength = static_cast<std::size_t>(cesu8Length);
    InterfacesCommon::MemoryBuffer text(allocator, false);
    text.resize(textLength + 1);
    if (value.convert(text.data(), Encoding::CESU8, cesu8Length + 1, nullptr, true) != CORVANE_OK) {
        text.clear();
    } else if (textLength > longestText) {
        truncate(text.data(), textLength);
    }
    m_text.swap(text);
}

}  // namespace Corvane
