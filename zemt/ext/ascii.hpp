// Character classes, case and blanks as ASCII has them, whatever the locale. Other bytes are in no class and stay as
// they are.
#pragma once

#include <string_view>

namespace zemtc::ascii {

constexpr bool isDigit(char c) noexcept {
    return c >= '0' && c <= '9';
}

constexpr bool isLetter(char c) noexcept {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

constexpr bool isLetterOrDigit(char c) noexcept {
    return isLetter(c) || isDigit(c);
}

constexpr char toUpper(char c) noexcept {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

constexpr char toLower(char c) noexcept {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

constexpr bool equalIgnoringCase(std::string_view left, std::string_view right) noexcept {
    bool equal = left.size() == right.size();
    for (std::size_t i = 0; equal && i < left.size(); ++i) {
        equal = toUpper(left[i]) == toUpper(right[i]);
    }
    return equal;
}

constexpr bool startsWithIgnoringCase(std::string_view text, std::string_view prefix) noexcept {
    return equalIgnoringCase(text.substr(0, prefix.size()), prefix);
}

// A blank is the code 32 alone.

constexpr std::string_view removeLeadingBlanks(std::string_view text) noexcept {
    const std::size_t first = text.find_first_not_of(' ');
    return text.substr(first != std::string_view::npos ? first : text.size());
}

constexpr std::string_view removeTrailingBlanks(std::string_view text) noexcept {
    return text.substr(0, text.find_last_not_of(' ') + 1);
}

constexpr std::string_view removeBlanks(std::string_view text) noexcept {
    return removeTrailingBlanks(removeLeadingBlanks(text));
}

}  // namespace zemtc::ascii
