// What strings and streams need to know about a character type.
#pragma once

#include <cstddef>
#include <cstring>
#include <cwchar>
#include <type_traits>

#include "zemt/iosfwd.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {

/// Operations on characters and runs of characters, for `char` and `wchar_t`. With a count of 0 every pointer may
/// be null.
template <class Char>
struct char_traits {
private:
    static constexpr bool is_narrow = std::is_same_v<Char, char>;
    static_assert(is_narrow || std::is_same_v<Char, wchar_t>);

public:
    using char_type = Char;
    /// Holds every character and `eof()`.
    using int_type = std::conditional_t<is_narrow, int, std::wint_t>;
    using off_type = streamoff;
    using pos_type = streampos;
    using state_type = std::mbstate_t;

    static constexpr int_type eof() noexcept { return static_cast<int_type>(-1); }
    static constexpr int_type not_eof(int_type value) noexcept { return value == eof() ? 0 : value; }
    static constexpr bool eq_int_type(int_type a, int_type b) noexcept { return a == b; }
    static constexpr Char to_char_type(int_type value) noexcept { return static_cast<Char>(value); }
    static constexpr int_type to_int_type(Char c) noexcept { return static_cast<std::make_unsigned_t<Char>>(c); }
    static constexpr bool eq(Char a, Char b) noexcept { return a == b; }

    /// The length of a terminated text; null counts as empty.
    static std::size_t length(const Char* text) noexcept {
        if (text == nullptr) {
            return 0;
        }
        if constexpr (is_narrow) {
            return std::strlen(text);
        } else {
            return std::wcslen(text);
        }
    }

    static int compare(const Char* a, const Char* b, std::size_t count) noexcept {
        if (count == 0) {
            return 0;
        }
        if constexpr (is_narrow) {
            return std::memcmp(a, b, count);
        } else {
            return std::wmemcmp(a, b, count);
        }
    }

    /// The first `c` among `count` characters, or null.
    static const Char* find(const Char* text, std::size_t count, Char c) noexcept {
        if (count == 0) {
            return nullptr;
        }
        if constexpr (is_narrow) {
            return static_cast<const char*>(std::memchr(text, c, count));
        } else {
            return std::wmemchr(text, c, count);
        }
    }

    /// Copies between runs that don't overlap.
    static Char* copy(Char* target, const Char* source, std::size_t count) noexcept {
        if (count != 0) {
            std::memcpy(target, source, count * sizeof(Char));
        }
        return target;
    }

    /// Copies between runs that may overlap.
    static Char* move(Char* target, const Char* source, std::size_t count) noexcept {
        if (count != 0) {
            std::memmove(target, source, count * sizeof(Char));
        }
        return target;
    }

    /// Fills a run with `c`.
    static Char* assign(Char* target, std::size_t count, Char c) noexcept {
        if (count == 0) {
            return target;
        }
        if constexpr (is_narrow) {
            return static_cast<char*>(std::memset(target, c, count));
        } else {
            return std::wmemset(target, c, count);
        }
    }
};

}  // namespace zemtc
