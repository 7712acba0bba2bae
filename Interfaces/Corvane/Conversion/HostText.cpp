#include "Interfaces/Corvane/Conversion/HostText.hpp"

#include <algorithm>
#include <bit>
#include <limits>

#include "Interfaces/Corvane/Conversion/HostUnits.hpp"
#include "Interfaces/Corvane/Text/HostDataLength.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/impl/transcoder.hpp"

namespace Corvane::Conversion {
namespace {

using namespace zemtc::UC::impl;
using zemtc::UC::conversion_result;

constexpr std::uint64_t TOP_BITS = 0x8080808080808080;
constexpr std::size_t WORD = sizeof(TOP_BITS);
constexpr std::size_t BLOCK = 64;
constexpr unsigned SURROGATE_LENGTH = 3;

/// Returns the first byte that has its top bit set, or `end`.
inline const std::uint8_t* skipSevenBit(const std::uint8_t* at, const std::uint8_t* end) noexcept {
    const auto left = [&] { return static_cast<std::size_t>(end - at); };
    // Accented letters tend to come close together: whole blocks are tried only after a long run without one.
    for (std::size_t words = 1; left() >= WORD; ++words) {
        if (const std::uint64_t top = zemtc::impl::loadLittleEndian<std::uint64_t>(at) & TOP_BITS; top != 0) {
            return at + std::countr_zero(top) / 8;
        }
        at += WORD;
        while (words == BLOCK / WORD && left() >= BLOCK && (bitsSetIn<BLOCK>(at) & TOP_BITS) == 0) {
            at += BLOCK;
        }
    }
    while (at != end && *at < 0x80) {
        ++at;
    }
    return at;
}

/// The bytes of a code point in CESU-8 beyond the first.
template <class Word>
constexpr Word furtherBytes(Word code) noexcept {
    const auto has = [code](unsigned bits) { return static_cast<Word>(static_cast<Word>(code >> bits) != 0); };
    return static_cast<Word>(has(7) + has(11) + has(16) * SURROGATE_LENGTH);
}

constexpr std::size_t cesu8Length(std::uint32_t code) noexcept {
    return 1 + furtherBytes(code);
}

/// The CESU-8 length of a text in which every unit is a code point.
template <class Unit>
std::size_t measureUnits(const std::uint8_t* at, std::size_t count) noexcept {
    using Word = typename Unit::word;
    constexpr std::size_t UNITS = 128;
    constexpr std::uint64_t HIGH_BITS =
        ~std::uint64_t{0} / std::numeric_limits<Word>::max() * Unit::reorder(std::numeric_limits<Word>::max() ^ 0x7F);
    std::size_t size = 0;
    for (; count >= UNITS; count -= UNITS, at += UNITS * Unit::size) {
        size += UNITS;
        if ((bitsSetIn<UNITS * Unit::size>(at) & HIGH_BITS) == 0) {
            continue;
        }
        // A fixed number of units, and nothing wider than they are, make a loop of vector instructions.
        Word further = 0;
        for (std::size_t i = 0; i < UNITS; ++i) {
            further = static_cast<Word>(further + furtherBytes(static_cast<Word>(Unit::load(at + i * Unit::size))));
        }
        size += further;
    }
    for (std::size_t i = 0; i < count; ++i) {
        size += cesu8Length(Unit::load(at + i * Unit::size));
    }
    return size;
}

/// Returns the length of the sequence at `at`, or 0 unless it is complete and has continuation bytes after its lead.
inline unsigned sequenceLength(const std::uint8_t* at, const std::uint8_t* end) noexcept {
    if (at == end) {
        return 0;
    }
    const unsigned length = UTF8_element_size[*at];
    const bool isWhole = length != 0 && length <= static_cast<std::size_t>(end - at);
    return isWhole && std::all_of(at + 1, at + length, isContinuation) ? length : 0;
}

struct Utf8Measure {
    std::size_t size;
    bool sevenBit = true;
    bool unchanged = true;
};

std::optional<Utf8Measure> measureUtf8(const HostText& text) noexcept {
    const bool needsPairs = text.encoding == support::UC::CESU8;
    const std::uint8_t* const end = text.data + text.length;
    Utf8Measure measure{text.length};
    for (const std::uint8_t* at = text.data; (at = skipSevenBit(at, end)) != end;) {
        if (*at >= 0xC2 && *at < 0xE0 && end - at >= 2 && isContinuation(at[1])) {
            measure.sevenBit = false;
            at += 2;
            continue;
        }
        const unsigned length = sequenceLength(at, end);
        if (length == 0) {
            return std::nullopt;
        }
        const std::uint32_t code = decodeUtf8(at, length);
        at += length;
        if (needsPairs && length == SURROGATE_LENGTH && isSurrogate(code)) {
            if (!isHighSurrogate(code) || sequenceLength(at, end) != length ||
                !isLowSurrogate(decodeUtf8(at, length))) {
                return std::nullopt;
            }
            at += length;
        }
        measure.size = measure.size - length + cesu8Length(code);
        measure.sevenBit &= code < 0x80;
        measure.unchanged &= length <= SURROGATE_LENGTH && length == cesu8Length(code);
    }
    return measure;
}

conversion_result putCesu8(Transcoder& at, std::uint32_t code, std::size_t consumed) noexcept {
    constexpr std::uint32_t PAIR_BITS = 0xFFFFF;
    if (code < 0x80) {
        return at.putUnit<Byte>(code, consumed);
    }
    if (code < first_supplementary) {
        return at.putUtf8(code, consumed);
    }
    return at.putCesu8Pair(first_supplementary + ((code - first_supplementary) & PAIR_BITS), consumed);
}

bool isUtf8OrCesu8(const HostText& text) noexcept {
    return text.encoding == support::UC::UTF8 || text.encoding == support::UC::CESU8;
}

bool dataLength(const BoundValue& value, const HostText& text, long long& length) noexcept {
    const long long* const indicator = value.indicatorPointer();
    switch (text.unitSize()) {
    case 2: return ucs2_datalength(value.data, indicator, value.byteLength, length, value.terminate, false, false);
    case 4: return ucs4_datalength(value.data, indicator, value.byteLength, length, value.terminate, false, false);
    default: return ascii_datalength(value.data, indicator, value.byteLength, length, value.terminate, false);
    }
}

}  // namespace

HostText HostText::withoutTrailingBlanks() const noexcept {
    const auto whole = static_cast<long long>(length);
    const bool littleEndian = encoding == support::UC::UCS2Swapped || encoding == support::UC::UCS4Swapped;
    const long long kept = unitSize() == 1   ? ascii_padlength(data, whole, BLANK)
                           : unitSize() == 2 ? ucs2_padlength(data, whole, BLANK, littleEndian)
                                             : ucs4_padlength(data, whole, BLANK, littleEndian);
    return {data, static_cast<std::size_t>(kept), encoding};
}

LengthResult searchHostText(const BoundValue& value, TrailingBlanks blanks, HostText& text) noexcept {
    text = {value.data, 0, value.info().encoding};
    long long length = value.indicator.value_or(value.byteLength);
    const bool isSearched = value.indicator ? length == CORVANE_NTS : value.terminate;
    if (isSearched && value.hostType != CORVANE_HOSTTYPE_BINARY) {
        dataLength(value, text, length);
        // A search of wide text gives up there, at a length that is no whole number of units.
        if (text.isWide() && length == static_cast<long long>(MAX_VALUE_LENGTH)) {
            return LengthResult::TooLong;
        }
    }
    if (length < 0 || (length > 0 && value.data == nullptr)) {
        return LengthResult::Invalid;
    }
    if (length > static_cast<long long>(MAX_VALUE_LENGTH)) {
        return LengthResult::TooLong;
    }
    text.length = static_cast<std::size_t>(length);
    if (blanks == TrailingBlanks::Cut || (blanks == TrailingBlanks::CutIfWide && text.isWide())) {
        text.length = text.withoutTrailingBlanks().length;  // a copy of the whole would wait for the stores
    }
    return LengthResult::Valid;
}

bool isSevenBit(const unsigned char* bytes, std::size_t count) noexcept {
    if (count < WORD || count > BLOCK) {
        return skipSevenBit(bytes, bytes + count) == bytes + count;
    }
    std::uint64_t seen = bitsSetIn<WORD>(bytes + count - WORD);
    for (std::size_t at = 0; at + WORD < count; at += WORD) {
        seen |= bitsSetIn<WORD>(bytes + at);
    }
    return (seen & TOP_BITS) == 0;
}

std::size_t countCharacters(const unsigned char* bytes, std::size_t count, bool joinsPairs) noexcept {
    std::size_t characters = 0;
    for (std::size_t at = 0; at < count;) {
        ++characters;
        const std::size_t length = UTF8_element_size[bytes[at]];
        if (length == 0 || length >= count - at) {
            break;
        }
        const bool beginsPair =
            joinsPairs && length == SURROGATE_LENGTH && isHighSurrogate(decodeUtf8(bytes + at, SURROGATE_LENGTH));
        if (beginsPair && UTF8_element_size[bytes[at + length]] != SURROGATE_LENGTH) {
            break;
        }
        at += beginsPair ? 2 * length : length;
    }
    return characters;
}

std::optional<Cesu8Text> Cesu8Text::measure(const HostText& text) noexcept {
    if (isUtf8OrCesu8(text)) {
        const std::optional<Utf8Measure> found = measureUtf8(text);
        return found ? std::optional(Cesu8Text(text, found->size, found->sevenBit, found->unchanged)) : std::nullopt;
    }
    return withUnitOf(text.encoding, [&text]<class Unit>(Unit) {
        const std::size_t count = text.length / Unit::size;
        const std::size_t size = measureUnits<Unit>(text.data, count);
        return Cesu8Text(text, size, size == count, size == count && Unit::size == 1);
    });
}

void Cesu8Text::convertTo(unsigned char* target) const noexcept {
    Transcoder transcoder{m_text.data, m_text.data + m_text.length, target, target + m_size};
    if (isUtf8OrCesu8(m_text)) {
        transcoder.run<Byte, Byte>([](Transcoder& at) {
            return at.readUtf8([&at](std::uint32_t code, unsigned length) { return putCesu8(at, code, length); });
        });
    } else {
        withUnitOf(m_text.encoding, [&transcoder]<class Unit>(Unit) {
            if constexpr (Unit::size == 4) {
                transcoder.run<Unit, Byte>([](Transcoder& at) { return putCesu8(at, Unit::load(at.source), 4); });
            } else {
                unitsToUtf8<Unit>(transcoder);
            }
        });
    }
    // Room is left only when the text has changed since it was measured. What the target held before mustn't be sent.
    std::fill(transcoder.target, transcoder.targetEnd, BLANK);
}

void NarrowText::convert(const HostText& text) {
    // Numbers and dates are short and ASCII, and need neither a search for their end nor measuring.
    const bool isDone = withUnitOf(text.encoding, [&]<class Unit>(Unit) {
        const std::size_t count = text.length / Unit::size;
        if (count > sizeof(m_local)) {
            return false;
        }
        char* const copy = reserve(count);
        std::uint32_t seen = 0;
        for (std::size_t i = 0; i < count; ++i) {
            const std::uint32_t unit = Unit::load(text.data + i * Unit::size);
            seen |= unit | (unit - 1);  // a zero sets all bits
            copy[i] = static_cast<char>(unit);
        }
        return seen < 0x80;
    });
    if (isDone) {
        return;
    }
    const auto bufferLength = static_cast<long long>(text.length);
    long long length = 0;
    if (bufferLength != 0) {
        dataLength({.data = text.data, .indicator = CORVANE_NTS, .byteLength = bufferLength}, text, length);
    }
    const HostText terminated = {text.data, static_cast<std::size_t>(length), text.encoding};
    // Wide text is never malformed.
    const Cesu8Text converted = Cesu8Text::measure(terminated).value_or(Cesu8Text::unchanged({}));
    converted.writeTo(reinterpret_cast<unsigned char*>(reserve(converted.size())));
}

void NarrowText::replace(char from, char to) {
    const std::string_view original = m_view;
    if (m_copy == nullptr) {
        std::copy(original.begin(), original.end(), reserve(original.size()));
    }
    std::replace(m_copy, m_copy + original.size(), from, to);
}

char* NarrowText::reserve(std::size_t size) {
    if (size > sizeof(m_local)) {
        m_heap.resize(size);
    }
    m_copy = size > sizeof(m_local) ? m_heap.data() : m_local;
    m_view = {m_copy, size};
    return m_copy;
}

}  // namespace Corvane::Conversion
