#include "Interfaces/Corvane/impl/trace/ReadBackBuffer.hpp"

#include <algorithm>
#include <cstring>

#include "Interfaces/Corvane/impl/trace/TraceText.hpp"

namespace Corvane {
namespace {

/// The line ends before the last byte, and at least 1.
std::uint64_t countLines(std::string_view text) noexcept {
    return std::max<std::uint64_t>(static_cast<std::uint64_t>(std::count(text.begin(), text.end() - 1, '\n')), 1);
}

}  // namespace

ReadBackBuffer::ReadBackBuffer(std::size_t size, zemtc::allocator& allocator)
    : m_capacity(size > 2 ? size - 2 : 0), m_ring(zemtc::make_buffer(allocator, std::max<std::size_t>(size, 1))) {}

void ReadBackBuffer::add(std::string_view text) noexcept {
    if (text.empty()) {
        return;
    }
    if (m_skippedLines != 0 || text.size() > m_capacity - m_held) {
        m_skippedLines += countLines(text);
    } else {
        store(text);
    }
}

std::size_t ReadBackBuffer::readLine(char* buffer, std::size_t size) noexcept {
    if (buffer == nullptr || size == 0) {
        return 0;
    }
    return take(buffer, firstLineWithin(std::min(m_held, size - 1)));
}

std::size_t ReadBackBuffer::read(char* buffer, std::size_t size, bool byLines) noexcept {
    if (buffer == nullptr || size == 0) {
        return 0;
    }
    std::size_t length = std::min(m_held, size - 1);
    if (byLines && length < m_held) {
        const std::size_t firstLine = firstLineWithin(length);
        while (length > firstLine && at(length - 1) != '\n') {
            --length;
        }
    }
    return take(buffer, length);
}

/// Returns the length of the first line with its line end, and at most `limit`.
std::size_t ReadBackBuffer::firstLineWithin(std::size_t limit) const noexcept {
    for (std::size_t index = 0; index < limit; ++index) {
        if (at(index) == '\n') {
            return index + 1;
        }
    }
    return limit;
}

std::size_t ReadBackBuffer::take(char* buffer, std::size_t length) noexcept {
    if (m_held != 0) {
        const std::size_t beforeEnd = std::min(length, m_capacity - m_start);
        std::memcpy(buffer, m_ring.get() + m_start, beforeEnd);
        std::memcpy(buffer + beforeEnd, m_ring.get(), length - beforeEnd);
        buffer[length] = '\0';
        m_start = (m_start + length) % m_capacity;
        m_held -= length;
    }
    if (m_skippedLines != 0) {
        TraceText message;
        message << "<skipped " << m_skippedLines << (m_skippedLines == 1 ? " line>\n" : " lines>\n");
        if (message.view().size() <= m_capacity - m_held) {
            m_skippedLines = 0;
            store(message.view());
        }
    }
    return length;
}

/// The text must fit, and not be empty.
void ReadBackBuffer::store(std::string_view text) noexcept {
    const std::size_t end = (m_start + m_held) % m_capacity;
    const std::size_t beforeEnd = text.copy(m_ring.get() + end, m_capacity - end);
    text.copy(m_ring.get(), text.size() - beforeEnd, beforeEnd);
    m_held += text.size();
}

}  // namespace Corvane
