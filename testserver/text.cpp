#include "testserver/text.hpp"

#include <algorithm>

namespace testserver {
namespace {

constexpr char32_t kHighSurrogate = 0xD800;
constexpr char32_t kLowSurrogate = 0xDC00;
constexpr char32_t kFirstPaired = 0x10000;
constexpr char32_t kLastCharacter = 0x10FFFF;

constexpr unsigned leadOf(std::size_t size) {
    return size == 3 ? 0xE0 : 0xF0;
}

/// The value of the sequence of 3 or 4 bytes at `position`; 0 when none is there.
char32_t sequenceAt(ByteView text, std::size_t position, std::size_t size) {
    if (position + size > text.size()) {
        return 0;
    }
    char32_t value = static_cast<unsigned char>(text[position]) ^ leadOf(size);
    if (value > (size == 3 ? 15U : 7U)) {
        return 0;
    }
    for (const char byte : text.substr(position + 1, size - 1)) {
        if (!continuesSequence(byte)) {
            return 0;
        }
        value = value << 6 | (static_cast<unsigned char>(byte) & 0x3FU);
    }
    return value;
}

void appendSequence(Bytes& text, char32_t value, std::size_t size) {
    for (std::size_t rest = size; rest-- > 0;) {
        text += static_cast<char>((rest + 1 == size ? leadOf(size) : 0x80) | (value >> 6 * rest & 0x3F));
    }
}

}  // namespace

ByteView toUtf8(ByteView text, Bytes& room) {
    if (text.find('\xED') == ByteView::npos) {
        return text;
    }
    room.clear();
    for (std::size_t position = 0; position < text.size();) {
        const char32_t high = sequenceAt(text, position, 3) - kHighSurrogate;
        const char32_t low = sequenceAt(text, position + 3, 3) - kLowSurrogate;
        if (high < 0x400 && low < 0x400) {
            appendSequence(room, kFirstPaired + (high << 10 | low), 4);
            position += 6;
        } else {
            room += text[position++];
        }
    }
    return room;
}

ByteView toCesu8(ByteView text, Bytes& room) {
    if (std::ranges::none_of(text, [](unsigned char byte) { return byte >= 0xF0; })) {
        return text;
    }
    room.clear();
    for (std::size_t position = 0; position < text.size();) {
        const char32_t value = sequenceAt(text, position, 4);
        if (value >= kFirstPaired && value <= kLastCharacter) {
            appendSequence(room, kHighSurrogate + ((value - kFirstPaired) >> 10), 3);
            appendSequence(room, kLowSurrogate + (value & 0x3FF), 3);
            position += 4;
        } else {
            room += text[position++];
        }
    }
    return room;
}

}  // namespace testserver
