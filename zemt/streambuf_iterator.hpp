// Iterators over a stream buffer, through which the number facets write and read. The buffer must outlive them.
#pragma once

#include <cstddef>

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

    /// Consumes characters for as long as `accept` answers true for them, up to the end of the input. The same as a
    /// loop over the iterator, but it walks the get area directly. `accept` must not use the buffer.
    template <class Accept>
    void consume_while_(Accept accept) {
        using access = impl::StreambufAccess;
        while (buffer_ != nullptr) {
            const streamsize available = access::available(*buffer_);
            if (available <= 0) {
                if (atEnd() || !accept(**this)) {
                    return;
                }
                ++*this;
                continue;
            }
            const Char* const first = access::gptr(*buffer_);
            streamsize count = 0;
            while (count != available && accept(first[count])) {
                ++count;
            }
            access::gbump(*buffer_, count);
            cached_ = Traits::eof();
            if (count != available) {
                return;
            }
        }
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
