// Texts travel in CESU-8, where a character above U+FFFF is a pair of 3-byte sequences; SQLite holds UTF-8.
#pragma once

#include "testserver/bytes.hpp"

namespace testserver {

/// Each returns `text` itself when nothing in it changes, else a view of `room`. Malformed bytes are kept.
ByteView toUtf8(ByteView text, Bytes& room);
ByteView toCesu8(ByteView text, Bytes& room);

constexpr bool continuesSequence(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}

/// The first `size` bytes, or fewer so that no sequence is cut.
constexpr ByteView firstSequences(ByteView text, std::size_t size) {
    while (size > 0 && size < text.size() && continuesSequence(text[size])) {
        --size;
    }
    return text.substr(0, size);
}

}  // namespace testserver
