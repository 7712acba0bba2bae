#pragma once

#include <cstddef>
#include <type_traits>

#include "zemt/locale.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {

/// The punctuation of numbers, for `char` and `wchar_t`; immutable. This class has the classic values: '.', ',', no
/// grouping, "true" and "false". Texts are assigned to a string of the caller's, which keeps its allocator.
template <class Char>
class numpunct : public locale::facet {
public:
    using char_type = Char;
    using string_type = basic_string<Char>;

    static inline constinit locale::id id{std::is_same_v<Char, char> ? 3 : 8};

    explicit numpunct(std::size_t /*references*/ = 0) noexcept {}

    Char decimal_point() const { return do_decimal_point(); }
    Char thousands_sep() const { return do_thousands_sep(); }

    /// One group size to a byte, from the least significant group on; the last size repeats.
    void grouping(basic_string<char>& sizes) const { do_grouping(sizes); }

    void truename(string_type& name) const { do_truename(name); }
    void falsename(string_type& name) const { do_falsename(name); }

protected:
    virtual Char do_decimal_point() const { return '.'; }
    virtual Char do_thousands_sep() const { return ','; }
    virtual void do_grouping(basic_string<char>& sizes) const;
    virtual void do_truename(string_type& name) const;
    virtual void do_falsename(string_type& name) const;
};

extern template class numpunct<char>;
extern template class numpunct<wchar_t>;

}  // namespace zemtc
