#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "zemt/memory.hpp"

namespace Corvane {

/// The ring from which an application reads the trace of a connection. It has no lock.
///
/// A chunk that doesn't fit is dropped whole, and so is all that follows, until a read leaves room for the line
/// "<skipped 3 lines>". Every read consumes what it returns, terminates it, and returns its length. It returns 0 and
/// leaves the caller's buffer alone when there is nothing to read, or that buffer is null or has the size 0.
class ReadBackBuffer {
public:
    /// Holds up to `size` - 2 bytes. Throws `zemtc::bad_alloc`.
    ReadBackBuffer(std::size_t size, zemtc::allocator& allocator);

    void add(std::string_view text) noexcept;

    /// Takes one line with its line end, or as much of it as fits.
    std::size_t readLine(char* buffer, std::size_t size) noexcept;
    /// With `byLines` takes a line as `readLine` does, and then the whole lines that still fit. Otherwise all that
    /// fits.
    std::size_t read(char* buffer, std::size_t size, bool byLines) noexcept;

    std::size_t bytesAvailable() const noexcept { return m_held; }

private:
    char at(std::size_t index) const noexcept { return m_ring[(m_start + index) % m_capacity]; }
    std::size_t firstLineWithin(std::size_t limit) const noexcept;
    std::size_t take(char* buffer, std::size_t length) noexcept;
    void store(std::string_view text) noexcept;

    std::size_t m_capacity;
    zemtc::auto_ptr<char> m_ring;
    std::size_t m_start = 0;
    std::size_t m_held = 0;
    std::uint64_t m_skippedLines = 0;
};

}  // namespace Corvane
