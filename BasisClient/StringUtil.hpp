// Bounded string functions for use in place of the C library's. All are re-entrant.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstring>

// Without optimisation MinGW makes macros of these two.
#undef strcasecmp
#undef strncasecmp

namespace BasisClient {

/// Formats into `buffer` and always terminates the text. Returns the length of the text that is in the buffer, not the
/// length that the whole text would need. A null buffer, a size of 0 or a null format ends the process.
[[gnu::format(__printf__, 3, 0)]] std::size_t vsnprintf(char* buffer, std::size_t size, const char* format,
                                                        std::va_list arguments);
[[gnu::format(__printf__, 3, 4)]] std::size_t snprintf(char* buffer, std::size_t size, const char* format, ...);

/// Copies at most `size` - 1 characters, terminates them and returns their number. A null source is an empty text; a
/// size of 0 changes nothing.
std::size_t strncpy(char* destination, const char* source, std::size_t size) noexcept;

/// Appends as much of `source` as fits a buffer of `destinationSize` bytes and returns `destination`. Ends the process
/// when the text in `destination` already exceeds the buffer.
char* strncat(char* destination, const char* source, std::size_t destinationSize);

/// The C library's comparisons. Null pointers are not allowed.
int strcmp(const char* left, const char* right) noexcept;
int strncmp(const char* left, const char* right, std::size_t length) noexcept;
int strncasecmp(const char* left, const char* right, std::size_t length) noexcept;

/// Compares without regard to the case of ASCII letters, whatever the locale. Only 0 or not 0 has a meaning: the end
/// of a text and everything below 'A' sort after the letters.
constexpr int strcasecmp(const char* left, const char* right) noexcept {
    const auto key = [](char character) {
        const int code = static_cast<unsigned char>(character);
        return static_cast<unsigned char>((code >= 'A' && code <= 'Z' ? code | 0x20 : code) - 'A');
    };
    for (;; ++left, ++right) {
        if (*left == *right) {
            if (*left == '\0') {
                return 0;
            }
        } else if (const int difference = key(*left) - key(*right); difference != 0) {
            return difference;
        }
    }
}

/// The flags of `listscan`.
inline constexpr int LISTSCAN_IGNORE_CASE = 1;
inline constexpr int LISTSCAN_PATTERNS = 2;  ///< A leading "!" negates an entry, a trailing "*" makes it a prefix.

/// Whether the comma-separated `list` (null: no entries) names `text`. The first entry that equals the text decides. A
/// matching prefix counts unless a later negated entry matches as well.
bool listscan(const char* list, const char* text, int flags) noexcept;

}  // namespace BasisClient
