#include "zemt/ext/itoa.hpp"

#include <algorithm>
#include <cstring>

#include "zemt/throw.hpp"

namespace zemtc::impl {
namespace {

constexpr const char* source_file = "zemt/ext/itoa";

/// Writes `text` padded with zeros to `width`, as far as `size` allows.
void storePadded(std::string_view text, char* buffer, std::size_t size, std::size_t width) {
    const std::size_t zeros = std::min(width - text.size(), size);
    std::memset(buffer, '0', zeros);
    text.copy(buffer + zeros, size - zeros);
}

}  // namespace

char* integer_text::writeBackward(char* end, std::uint64_t magnitude, bool negative, int base) noexcept {
    const auto radix = static_cast<unsigned>(base);
    do {
        *--end = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[magnitude % radix];
        magnitude /= radix;
    } while (magnitude != 0);
    if (negative) {
        *--end = '-';
    }
    return end;
}

bool storeIntegerText(std::string_view text, char* buffer, std::size_t size, int base, std::size_t width) noexcept {
    if (width == 0) {
        buffer[text.copy(buffer, size - 1)] = '\0';
        return text.size() < size;
    }
    if (text.size() > width) {
        // `write_integer` keeps the last digits, the other bases keep the first.
        text.copy(buffer, std::min(size, width), isCommonBase(base) ? text.size() - width : 0);
        return false;
    }
    storePadded(text, buffer, size, width);
    return width <= size;
}

std::size_t storeIntegerTextOrThrow(std::string_view text, char* buffer, std::size_t size, std::size_t width) {
    if (width == 0) {
        if (size <= text.size()) {
            throwItoaOutOfRange(size < text.size() ? text.size() : text.size() + 1, 0, size);
        }
        buffer[text.copy(buffer, size)] = '\0';
        return text.size() + 1;
    }
    if (text.size() <= width && size < width - text.size()) {
        throwItoaOutOfRange(width - text.size(), 0, size);
    }
    if (size < width) {
        throwItoaOutOfRange(width, 0, size);
    }
    if (text.size() > width) {
        throwItoaBadData(static_cast<int>(width));
    }
    storePadded(text, buffer, size, width);
    return width;
}

void throwItoaOutOfRange(std::size_t index, std::size_t begin, std::size_t end) {
    zemtc::throwOutOfRange(source_file, __LINE__, static_cast<std::int64_t>(index), static_cast<std::int64_t>(begin),
                           static_cast<std::int64_t>(end));
}

void throwItoaBadData(int value) {
    throwBadData(source_file, __LINE__, value);
}

}  // namespace zemtc::impl
