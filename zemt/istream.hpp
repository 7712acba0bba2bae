// The input stream, its readers of lines and words, and the stream for both directions.
#pragma once

#include <cstddef>

#include "zemt/ostream.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {

/// Reads from a stream buffer that it doesn't own. Exists for `char` and `wchar_t`; no lock. Exceptions from the
/// buffer are treated as `basic_ostream` treats them, except those that arise in `sentry`, which pass through.
template <class Char, class Traits>
class basic_istream : public virtual basic_ios<Char, Traits> {
public:
    using streambuf_type = basic_streambuf<Char, Traits>;
    using int_type = typename Traits::int_type;

    /// A bad stream, until `init` or `rdbuf` gives it a buffer.
    basic_istream();
    explicit basic_istream(streambuf_type* buffer, ios_base::iostate exceptionMask = ios_base::goodbit);
    ~basic_istream() override;

    /// How many characters the last `getline`, `ignore` or `read` extracted.
    streamsize gcount() const noexcept { return gcount_; }

    /// Reads at most `size - 1` characters and terminates them. The delimiter is extracted and counted, not stored.
    /// `failbit` when the line doesn't fit or nothing was extracted.
    basic_istream& getline(Char* line, streamsize size, Char delimiter = Char('\n'));

    /// Skips up to `count` characters; the largest `streamsize` means no limit. Sets `eofbit` when the input ends,
    /// and for a count above 1 also when it ends right after them.
    basic_istream& ignore(streamsize count = 1);
    /// The same, but stops after the delimiter, which is a character's unsigned value.
    basic_istream& ignore(streamsize count, int_type delimiter);

    /// Reads exactly `count` characters; fewer give `eofbit` and `failbit`.
    basic_istream& read(Char* destination, streamsize count);

    /// A number out of range gives `failbit` and leaves `value` alone.
    basic_istream& operator>>(int& value);
    basic_istream& operator>>(long& value);
    basic_istream& operator>>(unsigned long& value);
    basic_istream& operator>>(double& value);

    /// Prepares an input operation: flushes the tied stream, skips white space where both `noskipws` and the flags
    /// allow it, and tells whether the operation may go ahead.
    bool sentry(bool noskipws);

private:
    /// Whether a character that is no white space follows.
    bool skip_white_space_();
    template <class Value>
    void extract_number_(Value& value);

    streamsize gcount_ = 0;
};

/// Input and output over one buffer and one state.
template <class Char, class Traits>
class basic_iostream : public basic_istream<Char, Traits>, public basic_ostream<Char, Traits> {
public:
    using streambuf_type = basic_streambuf<Char, Traits>;
    using basic_istream<Char, Traits>::sentry;
    using basic_ostream<Char, Traits>::sentry;

    /// A bad stream, until `init` or `rdbuf` gives it a buffer.
    basic_iostream();
    explicit basic_iostream(streambuf_type* buffer, ios_base::iostate exceptionMask = ios_base::goodbit);
    ~basic_iostream() override;
};

extern template class basic_istream<char>;
extern template class basic_istream<wchar_t>;
extern template class basic_iostream<char>;
extern template class basic_iostream<wchar_t>;

/// Replaces `line` by the next line; the delimiter is extracted, not stored. `gcount` stays.
template <class Char, class Traits>
basic_istream<Char, Traits>& getline(basic_istream<Char, Traits>& stream, basic_string<Char, Traits>& line,
                                     Char delimiter = Char('\n'));

namespace impl {

/// `getstring` for an array of `size` characters, at least one.
istream& istreamGetWord(istream& stream, char* word, streamsize size);

inline istream& istreamRead(istream& stream, char* destination, streamsize count) {
    return stream.read(destination, count);
}

inline istream& istreamExtract(istream& stream, unsigned long& value) {
    return stream >> value;
}

}  // namespace impl

/// Reads the next word, up to what the global locale calls white space, and terminates it. A positive width limits
/// the array further, terminator included; it is reset.
template <std::size_t N>
istream& getstring(istream& stream, char (&word)[N]) {
    return impl::istreamGetWord(stream, word, static_cast<streamsize>(N));
}

/// Replaces `word` by the next word. A positive width limits its length; it is reset.
istream& getstring(istream& stream, basic_string<char, char_traits<char>>& word);

template <std::size_t N>
istream& operator>>(istream& stream, char (&word)[N]) {
    return getstring(stream, word);
}

inline istream& operator>>(istream& stream, basic_string<char, char_traits<char>>& word) {
    return getstring(stream, word);
}

}  // namespace zemtc
