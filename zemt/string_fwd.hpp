// The names of the string classes, for headers that only pass strings by reference.
#pragma once

namespace zemtc {

template <class Char>
struct char_traits;

template <class Char, class Traits = char_traits<Char>>
class string_base;

template <class Char, class Traits = char_traits<Char>>
class basic_string;

using string = basic_string<char>;
using wstring = basic_string<wchar_t>;

}  // namespace zemtc
