#include "zemt/numpunct.hpp"

#include "zemt/string.hpp"

namespace zemtc {

template <class Char>
void numpunct<Char>::do_grouping(basic_string<char>& sizes) const {
    sizes.assign("");
}

template <class Char>
void numpunct<Char>::do_truename(string_type& name) const {
    static constexpr Char word[] = {'t', 'r', 'u', 'e', 0};
    name.assign(word);
}

template <class Char>
void numpunct<Char>::do_falsename(string_type& name) const {
    static constexpr Char word[] = {'f', 'a', 'l', 's', 'e', 0};
    name.assign(word);
}

template class numpunct<char>;
template class numpunct<wchar_t>;

}  // namespace zemtc
