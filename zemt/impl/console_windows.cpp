#include <optional>
#include <utility>

#include "zemt/impl/console.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace zemtc::impl {
namespace {

HANDLE handleOf(int descriptor) {
    return ::GetStdHandle(descriptor == 0 ? STD_INPUT_HANDLE : descriptor == 1 ? STD_OUTPUT_HANDLE : STD_ERROR_HANDLE);
}

/// What was read to see whether a block's last carriage return ends a line, and is no line feed.
constinit std::optional<char> readAhead;

streamsize readBlock(HANDLE input, char* buffer, streamsize size) {
    if (readAhead) {
        *buffer = *std::exchange(readAhead, std::nullopt);
        return 1;
    }
    DWORD count = 0;
    return ::ReadFile(input, buffer, one_piece(static_cast<std::uint64_t>(size)), &count, nullptr) ? count : 0;
}

}  // namespace

streamsize writeChars(int descriptor, const char* first, const char* last) {
    const HANDLE output = handleOf(descriptor);
    const char* next = first;
    DWORD written = 0;
    while (next != last && write_piece(output, next, static_cast<std::uint64_t>(last - next), false, written) &&
           written != 0) {
        next += written;
    }
    if (::GetFileType(output) != FILE_TYPE_PIPE) {  // flushing a pipe would wait for its reader
        ::FlushFileBuffers(output);
    }
    return next - first;
}

streamsize readChars(int descriptor, char* buffer, streamsize size) {
    const HANDLE input = handleOf(descriptor);
    const char* const end = buffer + (size > 0 ? readBlock(input, buffer, size) : 0);
    char* kept = buffer;
    for (const char* next = buffer; next != end; ++next) {
        if (*next != '\r' || next + 1 == end || next[1] != '\n') {
            *kept++ = *next;
        }
    }
    if (char following = 0; kept != buffer && kept[-1] == '\r' && readBlock(input, &following, 1) == 1) {
        if (following == '\n') {
            kept[-1] = '\n';
        } else {
            readAhead = following;
        }
    }
    return kept - buffer;
}

}  // namespace zemtc::impl
