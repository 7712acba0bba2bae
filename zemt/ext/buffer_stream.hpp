// Formatting into a fixed array, for places where an allocation is unwanted or impossible.
//
//     zemtc::buffer_stream<64> text;
//     text << "port " << port;
//     use(text.c_str());
#pragma once

#include <cstddef>
#include <string_view>

#include "zemt/ostream.hpp"

namespace zemtc {
namespace impl {

/// All of `buffer_stream` that doesn't depend on the size of its array.
class FixedBufferStream : public basic_streambuf<char> {
public:
    /// The stream that writes into the array: the place for format flags, state and exception mask.
    ostream& stream() noexcept { return stream_; }
    operator ostream&() noexcept { return stream_; }  // NOLINT(google-explicit-constructor)

    template <class Value>
    ostream& operator<<(const Value& value) {
        return stream_ << value;
    }
    ostream& operator<<(ostream& (*manipulator)(ostream&)) { return stream_ << manipulator; }

    /// The number of characters stored so far.
    std::size_t size() const noexcept { return static_cast<std::size_t>(pptr() - pbase()); }
    std::string_view view() const noexcept { return {pbase(), size()}; }
    /// Terminates the text and returns it; writing may go on.
    const char* c_str() const noexcept {
        terminate_();
        return size_ != 0 ? buffer_ : "";
    }

protected:
    FixedBufferStream(char* array, std::size_t size);

    void terminate_() const noexcept {
        if (size_ != 0) {
            *pptr() = '\0';
        }
    }

    /// Terminates the text.
    int sync() override;
    /// Drops the character and makes the stream bad. It reports success all the same, so that the only exception is
    /// the one that it throws itself when the stream's mask holds `badbit`.
    int overflow(int c) override;

private:
    char* buffer_;
    std::size_t size_;  ///< Of the array, the terminator's place included.
    ostream stream_;
};

}  // namespace impl

/// Writes at most `size - 1` characters into an array and leaves a terminated text there. What doesn't fit is dropped
/// and makes the stream bad. Never allocates; no lock.
template <std::size_t N>
class buffer_stream : public impl::FixedBufferStream {
public:
    /// Writes into `N` characters inside the object.
    buffer_stream() : FixedBufferStream(own_array_, N) {}
    /// Writes into the caller's array, which must outlive the object; used with `N` = 1.
    buffer_stream(char* array, std::size_t size) : FixedBufferStream(array, size) {}
    ~buffer_stream() override { terminate_(); }

private:
    char own_array_[N];
};

}  // namespace zemtc
