// How a text that was changed behind a string's back is shown.
#pragma once

#include <cstddef>
#include <string_view>

#include "zemt/impl/write_integer.hpp"

namespace zemtc::impl {

/// Two texts side by side. "..." stands for equal characters that are left out, and "@x" starts the hexadecimal form,
/// which is used from the first character beyond ASCII on.
class DifferencePicture {
public:
    /// Shows the start of `count` characters of both texts and, from their first difference on, as much as fits.
    DifferencePicture(const char* expected, const char* current, std::size_t count) noexcept {
        for (std::size_t i = 0; i < count; ++i) {
            if (!add(expected[i], current[i])) {
                break;
            }
        }
    }

    const char* expected() const noexcept { return expected_; }
    const char* current() const noexcept { return current_; }

private:
    /// Shows the next pair of characters; false when the picture is complete.
    bool add(char expected, char current) noexcept {
        const bool equal = expected == current;
        if (equal && (expected == '\0' || (!has_difference_ && position_ >= common_start))) {
            return true;
        }
        if (!hexadecimal_ && ((expected | current) & 0x80) != 0) {
            if (position_ > last_marker_position) {
                put('!', equal ? '!' : '?');
                return false;
            }
            put_both("@x");
            hexadecimal_ = true;
        }
        if (hexadecimal_) {
            put(digit(expected >> 4), digit(current >> 4));
            put(digit(expected), digit(current));
        } else {
            put(expected != '\0' ? expected : ' ', current != '\0' ? current : ' ');
        }
        has_difference_ = has_difference_ || !equal;
        if (!has_difference_ && position_ >= common_start) {
            put_both("...");
        }
        return position_ < capacity;
    }

    static constexpr std::size_t capacity = 255;
    /// How much is shown of the equal characters before the first difference.
    static constexpr std::size_t common_start = 12;
    static constexpr std::size_t last_marker_position = 251;

    static char digit(int bits) noexcept { return hexCharTable(true)[bits & 0xF]; }

    void put(char expected, char current) noexcept {
        if (position_ < capacity) {
            expected_[position_] = expected;
            current_[position_] = current;
            ++position_;
        }
    }

    void put_both(std::string_view text) noexcept {
        for (const char c : text) {
            put(c, c);
        }
    }

    char expected_[capacity + 1] = {};
    char current_[capacity + 1] = {};
    std::size_t position_ = 0;
    bool has_difference_ = false;
    bool hexadecimal_ = false;
};

}  // namespace zemtc::impl
