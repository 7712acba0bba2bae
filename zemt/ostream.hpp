// The output stream through which all traces and messages are written. Nearly every file includes this header, so
// the bodies stand in "zemt/impl/ostream.cpp".
#pragma once

#include <string_view>

#include "zemt/ios.hpp"
#include "zemt/streambuf.hpp"

namespace zemtc {

/// Formats values into a stream buffer that it doesn't own. Exists for `char` and `wchar_t`; no lock.
///
/// A stream that is not good writes nothing and gets `failbit`. Characters that the buffer refuses give `badbit`. So
/// does an exception from the buffer or a facet, which goes on to the caller only when the mask holds `badbit`;
/// `zemtc::bad_alloc` and a thread's cancellation always go on. The destructor doesn't flush.
template <class Char, class Traits>
class basic_ostream : public virtual basic_ios<Char, Traits> {
public:
    using streambuf_type = basic_streambuf<Char, Traits>;
    using num_put_type = typename basic_ios<Char, Traits>::num_put_type;

    /// A bad stream, until `init` or `rdbuf` gives it a buffer.
    basic_ostream();
    explicit basic_ostream(streambuf_type* buffer, ios_base::iostate exceptionMask = ios_base::goodbit);
    ~basic_ostream() override;

    // Numbers obey flags, precision, width and fill, and reset the width.
    basic_ostream& operator<<(bool value);
    basic_ostream& operator<<(short value);
    basic_ostream& operator<<(int value);
    basic_ostream& operator<<(long value);
    basic_ostream& operator<<(long long value);
    basic_ostream& operator<<(unsigned short value);
    basic_ostream& operator<<(unsigned int value);
    basic_ostream& operator<<(unsigned long value);
    basic_ostream& operator<<(unsigned long long value);
    basic_ostream& operator<<(float value);
    basic_ostream& operator<<(double value);
    basic_ostream& operator<<(long double value);
    basic_ostream& operator<<(const void* address);

    /// Copies until `source` ends or this stream's buffer refuses; `failbit` when not one character was copied.
    basic_ostream& operator<<(streambuf_type* source);
    basic_ostream& operator<<(basic_ostream& (*manipulator)(basic_ostream&)) { return manipulator(*this); }

    /// One character, unpadded.
    basic_ostream& put(Char c) {
        return Traits::to_int_type(c) != Traits::eof() && store_directly_(&c, 1) ? *this : put_(c);
    }
    /// The characters, unpadded; the width stays.
    basic_ostream& write(const Char* text, streamsize count);
    /// The characters, padded to the width, which is reset.
    basic_ostream& insert(const Char* text, streamsize count);

    /// Synchronises the buffer, also when the stream has failed.
    basic_ostream& flush();

    /// The put position; -1 when the stream has failed or can't tell.
    streampos tellp();
    basic_ostream& seekp(streampos position);
    basic_ostream& seekp(streamoff offset, ios_base::seekdir from);

    // Steps for those who write an inserter of their own.

    /// Prepares an output operation: flushes the tied stream and tells whether the operation may go ahead.
    bool sentry();
    /// Hands the characters to the buffer, without preparation and padding; false when it took fewer.
    bool do_write(const Char* text, streamsize count);
    /// Ends an output operation: synchronises the buffer when `unitbuf` is set.
    void unitsync();
    const num_put_type& get_num_type() const { return impl::checkFacet(this->cached_num_put()); }

private:
    /// The usual case of every operation: nothing to flush before or after, and room in the put area.
    bool store_directly_(const Char* text, streamsize count) noexcept {
        using Access = impl::StreambufAccess;
        streambuf_type* const buffer = this->rdbuf();
        if (!this->good() || this->tie() != nullptr || (this->flags() & ios_base::unitbuf) != 0 || count < 1 ||
            Access::room(*buffer) < count) {
            return false;
        }
        Char* const destination = Access::pptr(*buffer);
        Access::pbump(*buffer, count);
        Traits::copy(destination, text, static_cast<std::size_t>(count));
        return true;
    }

    basic_ostream& put_(Char c);
    basic_ostream& insert_padded_(const Char* text, streamsize count);
    template <class Value>
    basic_ostream& insert_number_(Value value);
    /// Whether negative numbers show their bit pattern.
    bool shows_bits_() const noexcept;
    /// Synchronises under `unitbuf` and returns the state bits that this earns.
    ios_base::iostate sync_unit_();
};

extern template class basic_ostream<char>;
extern template class basic_ostream<wchar_t>;

/// A terminated text, padded to the width. A null pointer makes the stream bad.
template <class Char, class Traits>
basic_ostream<Char, Traits>& operator<<(basic_ostream<Char, Traits>& stream, const Char* text) {
    if (text == nullptr) {
        stream.setstate(ios_base::badbit);
        return stream;
    }
    return stream.insert(text, static_cast<streamsize>(Traits::length(text)));
}

/// A counted text, padded to the width.
template <class Char, class Traits>
basic_ostream<Char, Traits>& operator<<(basic_ostream<Char, Traits>& stream, std::basic_string_view<Char> text) {
    return stream.insert(text.data(), static_cast<streamsize>(text.size()));
}

/// One character, padded to the width.
template <class Char, class Traits>
basic_ostream<Char, Traits>& operator<<(basic_ostream<Char, Traits>& stream, Char c) {
    return stream.insert(&c, 1);
}

template <class Traits>
basic_ostream<char, Traits>& operator<<(basic_ostream<char, Traits>& stream, signed char c) {
    return stream << static_cast<char>(c);
}

template <class Traits>
basic_ostream<char, Traits>& operator<<(basic_ostream<char, Traits>& stream, unsigned char c) {
    return stream << static_cast<char>(c);
}

template <class Traits>
basic_ostream<wchar_t, Traits>& operator<<(basic_ostream<wchar_t, Traits>& stream, char c) {
    return stream << stream.widen(c);
}

/// Ends the line and flushes.
template <class Char, class Traits>
basic_ostream<Char, Traits>& endl(basic_ostream<Char, Traits>& stream) {
    return stream.put(stream.widen('\n')).flush();
}

namespace impl {

template <class Char, class Traits>
basic_ostream<Char, Traits>& ostreamFlush(basic_ostream<Char, Traits>& stream) {
    return stream.flush();
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& ostreamPut(basic_ostream<Char, Traits>& stream, Char c) {
    return stream.put(c);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& ostreamWrite(basic_ostream<Char, Traits>& stream, const Char* text, streamsize count) {
    return stream.write(text, count);
}

template <class Char, class Traits>
basic_ostream<Char, Traits>& ostreamInsert(basic_ostream<Char, Traits>& stream, const Char* text, streamsize count) {
    return stream.insert(text, count);
}

/// Inserts a number, a `bool` or an address.
template <class Char, class Traits, class Value>
basic_ostream<Char, Traits>& ostreamInsert(basic_ostream<Char, Traits>& stream, Value value) {
    return stream.operator<<(value);
}

}  // namespace impl
}  // namespace zemtc
