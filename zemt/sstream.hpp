// Streams over a string: the way to build a text of unknown length.
//
//     zemtc::ostringstream text(allocator);
//     text << "row " << number;
//     zemtc::string result = text.rdbuf()->str(allocator);  // moves the text out
#pragma once

#include "zemt/istream.hpp"
#include "zemt/string.hpp"

namespace zemtc {

/// Reads and writes the storage of a string, whose whole capacity is the put area. It grows to 512 characters first
/// and doubles from there. Exists for `char`; no lock.
template <class Char, class Traits>
class basic_stringbuf : public basic_streambuf<Char, Traits> {
public:
    using int_type = typename Traits::int_type;
    using string_type = basic_string<Char, Traits>;

    /// An empty buffer that allocates from `memory`. Of the mode, `in`, `out`, `app` and `ate` count.
    explicit basic_stringbuf(allocator& memory, ios_base::openmode mode = ios_base::in | ios_base::out);
    ~basic_stringbuf() override;

    /// Moves the text out and leaves the buffer empty. With the buffer's own allocator nothing is copied.
    string_type str(allocator& memory);

    /// Exchanges the text with `text`. Reading starts at the beginning, and so does writing unless the mode has `app`
    /// or `ate`.
    void swap(string_type& text);

    /// Writes the text, unpadded, and keeps it.
    basic_ostream<Char, Traits>& print(basic_ostream<Char, Traits>& stream) const;

protected:
    /// Empties the string and works on the caller's array, which never grows and which `str` and `swap` don't see.
    basic_streambuf<Char, Traits>* setbuf(Char* array, streamsize size) override;
    /// Seeks within what has been written. Both positions together can't be moved from `cur`.
    streampos seekoff(streamoff offset, ios_base::seekdir from, ios_base::openmode which) override;
    streampos seekpos(streampos position, ios_base::openmode which) override;
    streamsize showmanyc() override;
    int_type underflow() override;
    int_type pbackfail(int_type c) override;
    int_type overflow(int_type c) override;

    /// Lays both areas over the string, with the positions at these offsets.
    void sync_(std::size_t getOffset, std::size_t putOffset);

private:
    bool has_mode_(ios_base::openmode bits) const noexcept { return (mode_ & bits) != 0; }
    bool writes_into_text_() const noexcept;
    Char* high_water_mark_() const noexcept;
    void raise_high_water_mark_() noexcept;
    void update_length_();
    void restart_();
    void place_areas_(Char* text, std::size_t length, std::size_t capacity, std::size_t getOffset,
                      std::size_t putOffset) noexcept;

    /// Its length lags behind what has been written. Under `out` its storage is never shared and never a literal.
    string_type text_;
    ios_base::openmode mode_;
};

/// An output stream with a string buffer of its own.
template <class Char, class Traits>
class basic_ostringstream : public basic_ostream<Char, Traits> {
public:
    explicit basic_ostringstream(allocator& memory);
    ~basic_ostringstream() override;

    basic_stringbuf<Char, Traits>* rdbuf() noexcept { return &string_buffer_; }
    const basic_stringbuf<Char, Traits>* rdbuf() const noexcept { return &string_buffer_; }

private:
    basic_stringbuf<Char, Traits> string_buffer_;
};

/// An input and output stream with a string buffer of its own.
template <class Char, class Traits>
class basic_stringstream : public basic_iostream<Char, Traits> {
public:
    explicit basic_stringstream(allocator& memory);
    ~basic_stringstream() override;

    basic_stringbuf<Char, Traits>* rdbuf() noexcept { return &string_buffer_; }
    const basic_stringbuf<Char, Traits>* rdbuf() const noexcept { return &string_buffer_; }

private:
    basic_stringbuf<Char, Traits> string_buffer_;
};

extern template class basic_stringbuf<char>;
extern template class basic_ostringstream<char>;
extern template class basic_stringstream<char>;

}  // namespace zemtc
