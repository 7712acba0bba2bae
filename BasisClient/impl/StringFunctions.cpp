#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string_view>

#include <strings.h>

#include "BasisClient/StringUtil.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/import.hpp"

namespace BasisClient {
namespace {

[[noreturn]] void abortAt(int line, const char* message) {
    zemtc_extern::import::abort(__FILE__, line, message);
}

bool isSameText(std::string_view left, std::string_view right, bool ignoreCase) {
    return ignoreCase ? zemtc::ascii::equalIgnoringCase(left, right) : left == right;
}

}  // namespace

std::size_t vsnprintf(char* buffer, std::size_t size, const char* format, std::va_list arguments) {
    if (buffer == nullptr) {
        abortAt(__LINE__, "Basis::vsnprintf: invalid buffer");
    }
    if (size == 0) {
        abortAt(__LINE__, "Basis::vsnprintf: invalid buffer size");
    }
    if (format == nullptr) {
        abortAt(__LINE__, "Basis::vsnprintf: invalid format");
    }
    const int needed = std::vsnprintf(buffer, size, format, arguments);
    const std::size_t length = needed < 0 ? 0 : std::min(static_cast<std::size_t>(needed), size - 1);
    buffer[length] = '\0';
    return length;
}

std::size_t snprintf(char* buffer, std::size_t size, const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    const std::size_t length = BasisClient::vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return length;
}

std::size_t strncpy(char* destination, const char* source, std::size_t size) noexcept {
    if (size == 0) {
        return 0;
    }
    std::size_t length = 0;
    if (source != nullptr) {
        length = ::strnlen(source, size - 1);
        std::memmove(destination, source, length);
    }
    destination[length] = '\0';
    return length;
}

char* strncat(char* destination, const char* source, std::size_t destinationSize) {
    const std::size_t length = ::strnlen(destination, destinationSize);
    if (length == destinationSize) {
        abortAt(__LINE__, "Basis::strncat: invalid destSize");
    }
    strncpy(destination + length, source, destinationSize - length);
    destination[destinationSize - 1] = '\0';
    return destination;
}

int strcmp(const char* left, const char* right) noexcept {
    return std::strcmp(left, right);
}

int strncmp(const char* left, const char* right, std::size_t length) noexcept {
    return std::strncmp(left, right, length);
}

int strncasecmp(const char* left, const char* right, std::size_t length) noexcept {
    return ::strncasecmp(left, right, length);
}

bool listscan(const char* list, const char* text, int flags) noexcept {
    if (list == nullptr) {
        return false;
    }
    const bool ignoreCase = (flags & LISTSCAN_IGNORE_CASE) != 0;
    const bool patterns = (flags & LISTSCAN_PATTERNS) != 0;
    const std::string_view name = text;
    bool prefixMatched = false;
    for (const char* next = list;; ++next) {
        std::string_view entry(next, std::strcspn(next, ","));
        next += entry.size();

        const bool negated = patterns && entry.starts_with('!');
        entry.remove_prefix(negated ? 1 : 0);
        if (patterns && entry.ends_with('*')) {
            entry.remove_suffix(1);
            if (isSameText(entry, name.substr(0, entry.size()), ignoreCase)) {
                if (negated) {
                    return false;
                }
                prefixMatched = true;
            }
        } else if (isSameText(entry, name, ignoreCase)) {
            return !negated;
        }
        if (*next == '\0') {
            return prefixMatched;
        }
    }
}

}  // namespace BasisClient
