#include "Interfaces/Corvane/Text/TraceEncodedString.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Text/CharIterator.hpp"
#include "Interfaces/Corvane/Text/Legacy/Encoding.hpp"
#include "zemt/ostream.hpp"

namespace Corvane {
namespace {

using namespace support::UC;
namespace unicode = zemtc::UC::impl;

constexpr std::size_t LONGEST_SEQUENCE = 6;

/// Writes a code point as UTF-8 and returns its length.
std::size_t putUtf8(std::uint32_t codePoint, std::uint8_t* out) noexcept {
    constexpr std::uint32_t LARGEST_CODE_POINT = 0x7FFFFFFF;
    if (codePoint == LARGEST_CODE_POINT) {
        out[0] = 0xFF;
        out[1] = 0xBF;
        return 2;
    }
    const std::uint32_t value = codePoint < LARGEST_CODE_POINT ? codePoint : unicode::replacement_character;
    const unsigned length = unicode::utf8Length(value);
    unicode::encodeUtf8(value, length, out);
    return length;
}

template <int N>
void copyToStream(zemtc::ostream& stream, char_iterator<N> at, std::size_t characterLimit) {
    std::uint8_t chunk[128]{};
    std::size_t used = 0;
    const auto flush = [&] {
        stream.write(reinterpret_cast<const char*>(chunk), static_cast<zemtc::streamsize>(used));
        used = 0;
    };
    for (std::size_t count = 0; !at.atEnd() && (characterLimit == 0 || count < characterLimit); ++at, ++count) {
        if (sizeof(chunk) - used < LONGEST_SEQUENCE) {
            flush();
        }
        used += putUtf8(*at, chunk + used);
    }
    flush();
    if (!at.atEnd()) {
        stream << "...";
    }
}

/// Unlike `stringInfo`, doesn't stop at a malformed character.
std::size_t bytesBeforeTerminator(const void* text, std::size_t unitSize) noexcept {
    const auto* const first = static_cast<const char*>(text);
    const char* unit = first;
    while (std::any_of(unit, unit + unitSize, [](char byte) { return byte != 0; })) {
        unit += unitSize;
    }
    return static_cast<std::size_t>(unit - first);
}

template <long long Terminated>
zemtc::ostream& print(zemtc::ostream& stream, const TracedText<Terminated>& text) {
    if (text.data == nullptr) {
        return stream << "(null)";
    }
    if (support::legacy::get_legacy_encoding(text.encoding) == nullptr) {
        return stream << "*** UNSUPPORTED ENCODING(" << text.encoding << ") ***";
    }
    const std::size_t unitSize = terminatorSize(text.encoding);
    std::size_t bytes = text.length == Terminated ? bytesBeforeTerminator(text.data, unitSize)
                                                  : static_cast<std::size_t>(std::max(text.length, 0LL));
    if (unitSize == 2) {
        bytes -= bytes % 2;
    }
    visitCharacters(text.encoding, text.data, bytes,
                    [&](auto first) { copyToStream(stream, first, text.characterLimit); });
    return stream;
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, const traceencodedstring& text) {
    return print(stream, text);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const corvane_traceencodedstring& text) {
    return print(stream, text);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const EncodedString& text) {
    if (text.isSecure()) {
        return stream << "***";
    }
    return stream << traceencodedstring{text.encoding(), text.buffer(), static_cast<long long>(text.byteLength())};
}

zemtc::ostream& operator<<(zemtc::ostream& stream, Corvane_StringEncodingType::Encoding encoding) {
    switch (encoding) {
    case Ascii: return stream << "ASCII";
    case UCS2: return stream << "UCS2 (BE)";
    case UCS2Swapped: return stream << "UCS2 (LE) (native)";
    case UTF8: return stream << "UTF8";
    case CESU8: return stream << "CESU8";
    case UCS4: return stream << "UCS4 (BE)";
    case UCS4Swapped: return stream << "UCS4 (LE) (native)";
    }
    return stream << "(unknown " << static_cast<int>(encoding) << ")";
}

}  // namespace Corvane
