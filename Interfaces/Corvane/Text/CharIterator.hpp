// Walks a text character by character, in any of the seven encodings, and never reads beyond its end.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <type_traits>

#include "Interfaces/Corvane/Text/CharEncoding.hpp"
#include "zemt/impl/code_unit.hpp"
#include "zemt/unicode.hpp"

namespace support::UC {

/// Throws `invalid_character_encoding`. `file` is kept as a pointer: pass a literal.
[[noreturn]] void throwInvalidCharacterEncoding(const char* file, int line);

/// A forward iterator over the code points of a text in the encoding with the number N.
///
/// The end of the text, a character that the end cuts and a continuation byte in place of a lead byte all read as 0,
/// and stepping over them leads to the end. Continuation bytes are not checked. UCS-2 and UTF-8 yield surrogates one
/// by one; CESU-8 joins a pair, and *reading* a surrogate without its partner yields 0 and moves to the end.
template <int N>
class char_iterator {
    static_assert((N >= Ascii && N <= CESU8) || N == UCS4 || N == UCS4Swapped, "N is the number of an encoding");

public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = std::uint32_t;
    using difference_type = std::ptrdiff_t;
    using pointer = void;
    using reference = value_type;

    static constexpr char_encoding encoding = static_cast<char_encoding>(N);

    char_iterator() noexcept = default;

    /// At `position` of a text that ends at `limit`.
    char_iterator(const void* position, const void* limit) noexcept
        : m_position(static_cast<const std::uint8_t*>(position)), m_limit(static_cast<const std::uint8_t*>(limit)) {}

    const std::uint8_t* position() const noexcept { return m_position; }
    const std::uint8_t* limit() const noexcept { return m_limit; }
    bool atEnd() const noexcept { return m_position >= m_limit; }

    /// The iterator at the end of the same text.
    char_iterator end() const noexcept { return {m_limit, m_limit}; }

    value_type operator*() const noexcept {
        if (available() < Unit::size) {
            return 0;
        }
        const value_type unit = Unit::load(m_position);
        return IS_MULTI_BYTE && unit >= 0x80 ? readSequence() : unit;
    }

    char_iterator& operator++() noexcept {
        if (!atEnd()) {
            m_position += std::min(available(), IS_MULTI_BYTE && *m_position >= 0x80 ? sequenceStep() : Unit::size);
        }
        return *this;
    }

    char_iterator operator++(int) noexcept {
        const char_iterator before = *this;
        ++*this;
        return before;
    }

    /// Only the positions count.
    bool operator==(const char_iterator& other) const noexcept { return m_position == other.m_position; }

private:
    static constexpr bool IS_MULTI_BYTE = N == UTF8 || N == CESU8;

    using Unit = zemtc::UC::impl::CodeUnit<
        std::conditional_t<terminatorSize(encoding) == 1, std::uint8_t,
                           std::conditional_t<terminatorSize(encoding) == 2, std::uint16_t, std::uint32_t>>,
        N == UCS2 || N == UCS4 ? std::endian::big : std::endian::little>;

    std::size_t available() const noexcept { return atEnd() ? 0 : static_cast<std::size_t>(m_limit - m_position); }

    value_type readSequence() const noexcept {
        using namespace zemtc::UC::impl;
        const unsigned length = UTF8_element_size[*m_position];
        if (length == 0 || length > available()) {
            return 0;
        }
        const value_type value = decodeUtf8(m_position, length);
        if (N != CESU8 || !isSurrogate(value)) {
            return value;
        }
        if (isHighSurrogate(value)) {
            const std::size_t rest = available() - length;
            if (rest == 0) {
                return 0;
            }
            if (UTF8_element_size[m_position[length]] == 3) {
                if (rest < 3) {
                    return 0;
                }
                if (const value_type low = decodeUtf8(m_position + length, 3); isLowSurrogate(low)) {
                    return joinSurrogates(value, low);
                }
            }
        }
        m_position = m_limit;
        return 0;
    }

    /// May lead beyond the end.
    std::size_t sequenceStep() const noexcept {
        using namespace zemtc::UC::impl;
        const unsigned length = UTF8_element_size[*m_position];
        if (N == CESU8 && length == 3 && available() > 3 && isHighSurrogate(decodeUtf8(m_position, 3))) {
            return UTF8_element_size[m_position[3]] == 3 ? 6 : available();
        }
        return length != 0 ? length : available();
    }

    mutable const std::uint8_t* m_position = nullptr;
    const std::uint8_t* m_limit = nullptr;
};

/// How many steps `char_iterator<N>` takes over the given bytes.
template <int N>
std::size_t countCharacters(const char* text, std::size_t bytes) noexcept {
    const char_iterator<N> first(text, text + bytes);
    return static_cast<std::size_t>(std::distance(first, first.end()));
}

/// Returns `visit(first)`, where `first` is the `char_iterator` of `encoding` at the start of the given bytes.
/// Throws `invalid_character_encoding` for a number that is no encoding.
template <class Visitor>
decltype(auto) visitCharacters(char_encoding encoding, const void* text, std::size_t bytes, Visitor visit) {
    const void* const end = static_cast<const std::uint8_t*>(text) + bytes;
    switch (encoding) {
    case Ascii: return visit(char_iterator<Ascii>(text, end));
    case UCS2: return visit(char_iterator<UCS2>(text, end));
    case UCS2Swapped: return visit(char_iterator<UCS2Swapped>(text, end));
    case UTF8: return visit(char_iterator<UTF8>(text, end));
    case CESU8: return visit(char_iterator<CESU8>(text, end));
    case UCS4: return visit(char_iterator<UCS4>(text, end));
    case UCS4Swapped: return visit(char_iterator<UCS4Swapped>(text, end));
    }
    throwInvalidCharacterEncoding("Interfaces/Corvane/impl/support/stringinfo", __LINE__);
}

}  // namespace support::UC
