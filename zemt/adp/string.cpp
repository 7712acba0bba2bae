#include "zemt/adp/string.hpp"

#include <cstdint>

#include "zemt/throw.hpp"

namespace zemtc_adp {

template <class Char, class Traits, class Enabled>
basic_string<Char, Traits, Enabled>::basic_string(view_type a, view_type b, size_type counted) : core(default_()) {
    constexpr size_type spare = 4;
    this->reserve(counted + spare);
    core::append(a);
    core::append(b);
}

template <class Char, class Traits, class Enabled>
auto basic_string<Char, Traits, Enabled>::operator=(Char c) -> basic_string& {
    this->raw_resize(0, true);
    this->push_back(c);
    return *this;
}

template <class Char, class Traits, class Enabled>
auto basic_string<Char, Traits, Enabled>::erase(const_place where) -> iterator {
    const size_type pos = pos_(where);
    return erase(pos, 1).begin() + pos;
}

template <class Char, class Traits, class Enabled>
void basic_string<Char, Traits, Enabled>::pop_back() {
    erase(this->size() - 1, 1);
}

template <class Char, class Traits, class Enabled>
int basic_string<Char, Traits, Enabled>::compare(size_type pos, size_type count, const Char* text, size_type other_pos,
                                                 size_type other_count) const {
    const view_type other = core::view_of_(text);
    if (other_pos > other.size()) {
        zemtc::throwOutOfRange("zemt/adp/string", __LINE__, static_cast<std::int64_t>(other_pos), 0,
                               static_cast<std::int64_t>(other.size()));
    }
    return compare_part_(pos, count, other.substr(other_pos, other_count));
}

template class basic_string<char>;
template class basic_string<wchar_t>;

}  // namespace zemtc_adp
