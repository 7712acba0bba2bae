// Declarations of the stream classes and of the facets that streams keep, with their default template arguments.
// Headers that only name a stream include this one.
#pragma once

#include <cstdint>
#include <cwchar>

#include "zemt/string_fwd.hpp"

namespace zemtc {

/// A count of characters; 64 bits on every platform.
using streamsize = std::int64_t;
/// A distance between two stream positions; 64 bits on every platform.
using streamoff = std::int64_t;

template <class State>
class fpos;
using streampos = fpos<std::mbstate_t>;

class ios_base;
class locale;

template <class Char, class Traits = char_traits<Char>>
class basic_ios;
template <class Char, class Traits = char_traits<Char>>
class basic_streambuf;
template <class Char, class Traits = char_traits<Char>>
class basic_ostream;
template <class Char, class Traits = char_traits<Char>>
class basic_istream;
template <class Char, class Traits = char_traits<Char>>
class basic_iostream;
template <class Char, class Traits = char_traits<Char>>
class basic_stringbuf;
template <class Char, class Traits = char_traits<Char>>
class basic_ostringstream;
template <class Char, class Traits = char_traits<Char>>
class basic_stringstream;
template <class Char, class Traits = char_traits<Char>>
class basic_filebuf;
template <class Char, class Traits = char_traits<Char>, class Buffer = basic_filebuf<Char, Traits>>
class basic_fstream;

template <class Char, class Traits = char_traits<Char>>
class istreambuf_iterator;
template <class Char, class Traits = char_traits<Char>>
class ostreambuf_iterator;

template <class Char>
class ctype;
template <class Internal, class External, class State>
class codecvt;
template <class Char, class OutputIterator = ostreambuf_iterator<Char>>
class num_put;
template <class Char, class InputIterator = istreambuf_iterator<Char>>
class num_get;

using ios = basic_ios<char>;
using streambuf = basic_streambuf<char>;
using ostream = basic_ostream<char>;
using istream = basic_istream<char>;
using iostream = basic_iostream<char>;
using stringbuf = basic_stringbuf<char>;
using ostringstream = basic_ostringstream<char>;
using stringstream = basic_stringstream<char>;
using filebuf = basic_filebuf<char>;
using fstream = basic_fstream<char>;

using wstreambuf = basic_streambuf<wchar_t>;
using wostream = basic_ostream<wchar_t>;
using wistream = basic_istream<wchar_t>;
using wiostream = basic_iostream<wchar_t>;

}  // namespace zemtc
