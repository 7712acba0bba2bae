// The facets of named locales. Each holds one use of a C-level locale object and is immutable.
//
// The constructors from a name raise the errors of `locale::throwOnNullName` and `locale::throwOnCreationFailure`.
#pragma once

#include <cstddef>
#include <cwchar>

#include "zemt/base/impl/locale/category_cache.hpp"
#include "zemt/codecvt.hpp"
#include "zemt/ctype.hpp"
#include "zemt/numpunct.hpp"

namespace zemtc {

template <class Char>
class ctype_byname;

template <>
class ctype_byname<char> : public ctype<char> {
public:
    explicit ctype_byname(const char* name, std::size_t references = 0);
    explicit ctype_byname(impl::ctype_use object) noexcept;

protected:
    char do_toupper(char c) const override;
    char do_tolower(char c) const override;
    const char* do_toupper(char* first, const char* last) const override;
    const char* do_tolower(char* first, const char* last) const override;

private:
    void init_() noexcept;

    mask masks_[table_size] = {};
    impl::ctype_use object_;
};

/// Knows all wide characters, but only the nine classes of `ctype_base`.
template <>
class ctype_byname<wchar_t> : public ctype<wchar_t> {
public:
    explicit ctype_byname(const char* name, std::size_t references = 0);
    explicit ctype_byname(impl::ctype_use object) noexcept : object_(std::move(object)) {}

protected:
    bool do_is(mask classes, wchar_t c) const override;
    const wchar_t* do_is(const wchar_t* first, const wchar_t* last, mask* masks) const override;
    const wchar_t* do_scan_is(mask classes, const wchar_t* first, const wchar_t* last) const override;
    const wchar_t* do_scan_not(mask classes, const wchar_t* first, const wchar_t* last) const override;
    wchar_t do_toupper(wchar_t c) const override;
    const wchar_t* do_toupper(wchar_t* first, const wchar_t* last) const override;
    wchar_t do_tolower(wchar_t c) const override;
    const wchar_t* do_tolower(wchar_t* first, const wchar_t* last) const override;

private:
    impl::ctype_use object_;
};

template <class Internal, class External, class State>
class codecvt_byname;

/// Converts nothing, whatever the name.
template <>
class codecvt_byname<char, char, std::mbstate_t> : public codecvt<char, char, std::mbstate_t> {
public:
    explicit codecvt_byname(const char* name, std::size_t references = 0);
};

/// Can be made for the name "C" only.
template <>
class codecvt_byname<wchar_t, char, std::mbstate_t> : public codecvt<wchar_t, char, std::mbstate_t> {
public:
    explicit codecvt_byname(const char* name, std::size_t references = 0);
    explicit codecvt_byname(impl::codecvt_use object) noexcept : object_(std::move(object)) {}

protected:
    result do_out(state_type& state, const wchar_t* from, const wchar_t* fromEnd, const wchar_t*& fromNext, char* to,
                  char* toEnd, char*& toNext) const override;
    result do_in(state_type& state, const char* from, const char* fromEnd, const char*& fromNext, wchar_t* to,
                 wchar_t* toEnd, wchar_t*& toNext) const override;
    result do_unshift(state_type& state, char* to, char* toEnd, char*& toNext) const override;
    int do_encoding() const noexcept override;
    bool do_always_noconv() const noexcept override { return false; }
    int do_length(state_type& state, const char* from, const char* fromEnd, std::size_t maximum) const override;
    int do_max_length() const noexcept override;

private:
    impl::codecvt_use object_;
};

/// Where the locale's separator or point takes several bytes, the `char` facet has no grouping or the point '.'.
template <class Char>
class numpunct_byname : public numpunct<Char> {
public:
    explicit numpunct_byname(const char* name, std::size_t references = 0);
    explicit numpunct_byname(impl::numeric_use object) noexcept : object_(std::move(object)) {}

protected:
    Char do_decimal_point() const override;
    Char do_thousands_sep() const override;
    void do_grouping(basic_string<char>& sizes) const override;
    void do_truename(basic_string<Char>& name) const override;
    void do_falsename(basic_string<Char>& name) const override;

private:
    static constexpr bool is_narrow = std::is_same_v<Char, char>;

    impl::numeric_use object_;
};

extern template class numpunct_byname<char>;
extern template class numpunct_byname<wchar_t>;

}  // namespace zemtc
