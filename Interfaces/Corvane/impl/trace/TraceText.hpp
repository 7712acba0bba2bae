#pragma once

#include <array>
#include <charconv>
#include <concepts>
#include <cstddef>
#include <string_view>

namespace Corvane {

/// Text that the trace writer composes itself. It needs neither memory nor a stream, and drops what doesn't fit.
class TraceText {
public:
    static constexpr std::size_t CAPACITY = 2047;

    TraceText() noexcept { m_text[0] = '\0'; }  // NOLINT(cppcoreguidelines-pro-type-member-init): filled as it grows

    TraceText& operator<<(std::string_view piece) noexcept {
        m_length += piece.copy(&m_text[m_length], CAPACITY - m_length);
        m_text[m_length] = '\0';
        return *this;
    }

    template <std::integral Number>
    TraceText& operator<<(Number number) noexcept {
        char digits[24];
        return *this << std::string_view(digits, std::to_chars(digits, std::end(digits), number).ptr);
    }

    /// A terminator follows the text.
    std::string_view view() const noexcept { return {m_text.data(), m_length}; }

private:
    std::array<char, CAPACITY + 1> m_text;
    std::size_t m_length = 0;
};

/// Where the parts of the trace writer put their text.
class TraceSink {
public:
    virtual void put(std::string_view text) = 0;

protected:
    ~TraceSink() = default;
};

}  // namespace Corvane
