// Iterators over a stream buffer, through which the number facets write and read. The buffer must outlive them.
#pragma once

#include <cstddef>
#include <string_view>

#include "zemt/streambuf.hpp"

namespace zemtc {

/// Writes into a stream buffer. Once the buffer has refused a character, the iterator has failed and drops all others.
template <class Char, class Traits>
class ostreambuf_iterator {
public:
    using char_type = Char;
    using traits_type = Traits;
    using streambuf_type = basic_streambuf<Char, Traits>;

    /// Has failed from the start when `buffer` is null.
    ostreambuf_iterator(streambuf_type* buffer) noexcept : buffer_(buffer), failed_(buffer == nullptr) {}

    ostreambuf_iterator& operator=(Char c) {
        failed_ = failed_ || buffer_->sputc(c) == Traits::eof();
        return *this;
    }

    ostreambuf_iterator& operator*() noexcept { return *this; }
    ostreambuf_iterator& operator++() noexcept { return *this; }
    ostreambuf_iterator& operator++(int) noexcept { return *this; }

    bool failed() const noexcept { return failed_; }

    /// Takes the next `count` places of the put area, which the caller must fill at once. Null, and nothing is taken,
    /// when there are fewer or the iterator has failed.
    Char* claim_(std::size_t count) noexcept {
        using access = impl::StreambufAccess;
        if (failed_ || access::room(*buffer_) < static_cast<streamsize>(count)) {
            return nullptr;
        }
        Char* const places = access::pptr(*buffer_);
        access::pbump(*buffer_, static_cast<streamsize>(count));
        return places;
    }

private:
    streambuf_type* buffer_;
    bool failed_;
};

/// Reads from a stream buffer. Looking at a character doesn't consume it; only the increment does.
/// Two iterators are equal when both are at the end or neither is.
template <class Char, class Traits>
class istreambuf_iterator {
public:
    using char_type = Char;
    using traits_type = Traits;
    using int_type = typename Traits::int_type;
    using streambuf_type = basic_streambuf<Char, Traits>;

    /// The end of every input.
    istreambuf_iterator() noexcept = default;
    istreambuf_iterator(streambuf_type* buffer) noexcept : buffer_(buffer) {}

    Char operator*() const { return static_cast<Char>(peek()); }

    istreambuf_iterator& operator++() {
        if (buffer_ != nullptr) {
            buffer_->stossc();
        }
        cached_ = Traits::eof();
        return *this;
    }

    bool equal(const istreambuf_iterator& other) const { return atEnd() == other.atEnd(); }
    friend bool operator==(const istreambuf_iterator& a, const istreambuf_iterator& b) { return a.equal(b); }

    /// The characters from the current one on that can be had without asking the buffer for more; may be empty.
    std::basic_string_view<Char> buffered_() const noexcept {
        using access = impl::StreambufAccess;
        if (buffer_ == nullptr || access::available(*buffer_) <= 0) {
            return {};
        }
        return {access::gptr(*buffer_), static_cast<std::size_t>(access::available(*buffer_))};
    }

    /// Consumes the first `count` characters of a `buffered_()` that isn't empty.
    void consume_(std::size_t count) noexcept {
        impl::StreambufAccess::gbump(*buffer_, static_cast<streamsize>(count));
        cached_ = Traits::eof();
    }

private:
    int_type peek() const {
        if (cached_ == Traits::eof() && buffer_ != nullptr) {
            cached_ = buffer_->sgetc();
            if (cached_ == Traits::eof()) {
                buffer_ = nullptr;
            }
        }
        return cached_;
    }

    bool atEnd() const { return peek() == Traits::eof(); }

    mutable streambuf_type* buffer_ = nullptr;  ///< null once the end has been seen
    mutable int_type cached_ = Traits::eof();   ///< the current character, if it has been looked at
};

}  // namespace zemtc
