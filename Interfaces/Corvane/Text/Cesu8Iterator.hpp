// Yields a text of any encoding as CESU-8, the encoding of the wire, byte by byte.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

#include "Interfaces/Corvane/Text/CharIterator.hpp"

namespace support::UC {

/// Bytes that a code point takes in CESU-8: 1, 2, 3 or 6.
constexpr unsigned cesu8_character_length(std::uint32_t codePoint) noexcept {
    return codePoint < zemtc::UC::impl::first_supplementary ? zemtc::UC::impl::utf8Length(codePoint) : 6;
}

/// A forward iterator over the CESU-8 bytes of the characters that `char_iterator<N>` reads: what that can't decode
/// gives one zero byte, and values above U+10FFFF wrap.
template <int N>
class cesu8_iterator {
public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = unsigned char;
    using difference_type = std::ptrdiff_t;
    using pointer = void;
    using reference = value_type;

    cesu8_iterator() noexcept = default;

    /// At the first byte of the characters from `current` to `end`; `cesu8_iterator(end, end)` is their end.
    cesu8_iterator(const char_iterator<N>& current, const char_iterator<N>& end) noexcept
        : m_current(current), m_end(end) {
        convert_current();
    }

    /// The iterator at the end of the same characters.
    cesu8_iterator end() const noexcept { return {m_end, m_end}; }

    value_type operator*() const noexcept { return m_bytes[m_index]; }

    cesu8_iterator& operator++() noexcept {
        if (++m_index >= m_count) {
            m_current = m_next;
            convert_current();
        }
        return *this;
    }

    cesu8_iterator operator++(int) noexcept {
        const cesu8_iterator before = *this;
        ++*this;
        return before;
    }

    bool operator==(const cesu8_iterator& other) const noexcept {
        return m_current == other.m_current && m_index == other.m_index;
    }

private:
    void convert_current() noexcept {
        using namespace zemtc::UC::impl;
        m_index = 0;
        if (m_current.position() >= m_end.position()) {
            m_current = m_next = m_end;
            m_bytes[0] = 0;
            m_count = 0;
            return;
        }
        // Reading may move an iterator to its end; `m_current` has to stay until its zero byte has been taken.
        m_next = m_current;
        const std::uint32_t codePoint = *m_next;
        ++m_next;
        m_count = cesu8_character_length(codePoint);
        if (codePoint < first_supplementary) {
            encodeUtf8(codePoint, m_count, m_bytes);
        } else {
            encodeUtf8(highSurrogateOf(codePoint), 3, m_bytes);
            encodeUtf8(lowSurrogateOf(codePoint), 3, m_bytes + 3);
        }
    }

    char_iterator<N> m_current;
    char_iterator<N> m_end;
    char_iterator<N> m_next;  ///< After the current character.
    std::uint8_t m_bytes[6]{};
    unsigned m_count = 0;  ///< Bytes of the current character; 0 at the end.
    unsigned m_index = 0;
};

}  // namespace support::UC
