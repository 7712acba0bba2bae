// Text of the application in any of the seven encodings: how long it is, and what it is in CESU-8. Nothing here
// records an error, so that routing can hash exactly what a translator will send.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string_view>

#include "Interfaces/Corvane/Conversion/BoundValue.hpp"
#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "interfaces-common/MemoryBuffer.hpp"

namespace Corvane::Conversion {

/// The most bytes that a value may have, in the application and on the wire.
inline constexpr std::size_t MAX_VALUE_LENGTH = 0x7FFFFFFF;

/// A view of the application's bytes, which may be unaligned. `data` is null only when `length` is 0.
struct HostText {
    std::size_t unitSize() const noexcept { return support::UC::terminatorSize(encoding); }
    bool isWide() const noexcept { return unitSize() != 1; }
    /// A unit that the end cuts off doesn't count.
    bool isEmpty() const noexcept { return length < unitSize(); }
    bool endsInsideUnit() const noexcept { return length % unitSize() != 0; }
    std::string_view bytes() const noexcept { return {reinterpret_cast<const char*>(data), length}; }

    /// Returns the text up to its last whole unit that is no blank.
    HostText withoutTrailingBlanks() const noexcept;

    const unsigned char* data = nullptr;
    std::size_t length = 0;
    Corvane_StringEncodingType::Encoding encoding = support::UC::Ascii;
};

/// What is sent in place of an empty text where that mustn't be empty.
inline constexpr unsigned char BLANK = ' ';
inline constexpr HostText STAND_IN_BLANK = {&BLANK, 1, support::UC::Ascii};

enum class TrailingBlanks { Keep, Cut, CutIfWide };
enum class LengthResult { Valid, Invalid, TooLong };

/// `findHostText` for all but a plain length and 8-bit text that ends within its buffer.
LengthResult searchHostText(const BoundValue& value, TrailingBlanks blanks, HostText& text) noexcept;

/// Finds the bytes of a value of a text type or of BINARY. An indicator of 0 or more is the length, even beyond the
/// buffer. With CORVANE_NTS, or with `terminate` and no indicator, a text ends at its first zero unit or else with a
/// buffer of known length. Otherwise the value fills the buffer.
///
/// Any other negative length is `Invalid`, as is a null address with a length. Above `MAX_VALUE_LENGTH` it is
/// `TooLong`.
inline LengthResult findHostText(const BoundValue& value, TrailingBlanks blanks, HostText& text) noexcept {
    const bool isNarrow = HostTypes::NARROW_TEXT.contains(value.hostType);
    if (value.data == nullptr || (blanks != TrailingBlanks::Keep && !isNarrow)) {
        return searchHostText(value, blanks, text);
    }
    auto length = static_cast<std::uint64_t>(value.indicator.value_or(-1));
    if (length > MAX_VALUE_LENGTH) {
        const auto room = static_cast<std::uint64_t>(value.byteLength);
        const bool isSearched = value.indicator ? *value.indicator == CORVANE_NTS : value.terminate;
        if (!isSearched || room == 0 || room > MAX_VALUE_LENGTH || !isNarrow) {
            return searchHostText(value, blanks, text);
        }
        length = ::strnlen(reinterpret_cast<const char*>(value.data), room);
    }
    while (blanks == TrailingBlanks::Cut && length != 0 && value.data[length - 1] == BLANK) {
        --length;
    }
    text = {value.data, length, value.info().encoding};
    return LengthResult::Valid;
}

/// Whether no byte has its top bit set.
bool isSevenBit(const unsigned char* bytes, std::size_t count) noexcept;

/// Counts the characters of UTF-8, or with `joinsPairs` of CESU-8, by their first bytes. A stray continuation byte and
/// a high surrogate without a sequence of three bytes after it are counted, and end the count.
std::size_t countCharacters(const unsigned char* bytes, std::size_t count, bool joinsPairs) noexcept;

/// A text that was measured and can be written as CESU-8. ASCII is read as Latin-1, UCS-2 unit by unit; a last unit
/// that is cut off is dropped. Overlong forms become the short ones, and code points above U+10FFFF wrap.
class Cesu8Text {
public:
    /// Returns nothing for UTF-8 or CESU-8 with a stray continuation byte or an incomplete sequence, and for CESU-8
    /// with half a surrogate pair.
    static std::optional<Cesu8Text> measure(const HostText& text) noexcept;
    /// For bytes that are taken as they are.
    static Cesu8Text unchanged(const HostText& text, bool sevenBit = false) noexcept {
        return {text, text.length, sevenBit, true};
    }

    std::size_t size() const noexcept { return m_size; }
    /// Whether it is known to have no character from U+0080 on.
    bool isSevenBit() const noexcept { return m_sevenBit; }

    /// Writes exactly `size()` bytes, whatever the application's buffer holds by now.
    void writeTo(unsigned char* target) const noexcept {
        if (m_unchanged) {
            std::copy_n(m_text.data, m_size, target);
        } else {
            convertTo(target);
        }
    }

private:
    // Member by member: a copy of the whole would wait for the stores that have just made it.
    Cesu8Text(const HostText& text, std::size_t size, bool sevenBit, bool unchanged) noexcept
        : m_text{text.data, text.length, text.encoding}, m_size(size), m_sevenBit(sevenBit), m_unchanged(unchanged) {}

    void convertTo(unsigned char* target) const noexcept;

    HostText m_text;
    std::size_t m_size;
    bool m_sevenBit;
    bool m_unchanged;  ///< The text is its own CESU-8.
};

/// A text as 8-bit characters, for a parser: ASCII, UTF-8 and CESU-8 in place, zero bytes and all; UCS-2 and UCS-4 as
/// CESU-8 up to the first zero character. Allocates only for a copy of more than 256 bytes.
class NarrowText {
public:
    /// Throws `zemtc::bad_alloc`.
    NarrowText(const HostText& text, zemtc::allocator& allocator) : m_view(text.bytes()), m_heap(allocator, true) {
        if (text.isWide()) {
            convert(text);
        }
    }
    NarrowText(const NarrowText&) = delete;
    NarrowText& operator=(const NarrowText&) = delete;
    ~NarrowText() = default;

    /// Has no terminator.
    std::string_view view() const noexcept { return m_view; }

    /// Replaces every `from` by `to`, in a copy. Throws `zemtc::bad_alloc`.
    void replace(char from, char to);

private:
    void convert(const HostText& text);
    char* reserve(std::size_t size);

    std::string_view m_view;
    char* m_copy = nullptr;  ///< Where `m_view` lies, unless it is the application's text.
    InterfacesCommon::MemoryBuffer m_heap;
    char m_local[256];
};

}  // namespace Corvane::Conversion
