#include "zemt/facets_byname.hpp"

#include <algorithm>
#include <climits>

#include "zemt/string.hpp"

namespace zemtc {
namespace {

/// With the line numbers below, the positions by which error reports know the constructors.
constexpr const char* source_file = "zemt/base/impl/locale/facets_byname";

/// Room for the wide names of true and false.
constexpr std::size_t wide_name_size = 16;

using wide_codecvt_byname = codecvt_byname<wchar_t, char, std::mbstate_t>;

template <class Use>
Use acquireByName(const char* name, const char* facetName, int nullNameLine, int failureLine) {
    if (name == nullptr) {
        locale::throwOnNullName(source_file, nullNameLine);
    }
    char buffer[ZemtLocale_name_size];
    return Use(name, buffer, nullptr, facetName, {source_file, failureLine});
}

/// The meaning of a negative byte count.
codecvt_base::result failureOf(std::ptrdiff_t count) {
    return count == -1 ? codecvt_base::error : codecvt_base::partial;
}

template <class T>
std::size_t distance(const T* first, const T* last) {
    return static_cast<std::size_t>(last - first);
}

}  // namespace

ctype_byname<char>::ctype_byname(const char* name, std::size_t /*references*/)
    : ctype_byname(acquireByName<impl::ctype_use>(name, "ctype", 25, 31)) {}

ctype_byname<char>::ctype_byname(impl::ctype_use object) noexcept : object_(std::move(object)) {
    init_();
}

void ctype_byname<char>::init_() noexcept {
    std::copy_n(ZemtLocale_ctype_table(object_.get()), table_size, masks_);
    borrow_table_(masks_);
}

char ctype_byname<char>::do_toupper(char c) const {
    return static_cast<char>(ZemtLocale_toupper(object_.get(), static_cast<unsigned char>(c)));
}

char ctype_byname<char>::do_tolower(char c) const {
    return static_cast<char>(ZemtLocale_tolower(object_.get(), static_cast<unsigned char>(c)));
}

const char* ctype_byname<char>::do_toupper(char* first, const char* last) const {
    return std::transform<const char*>(first, last, first, [this](char c) { return ctype_byname::do_toupper(c); });
}

const char* ctype_byname<char>::do_tolower(char* first, const char* last) const {
    return std::transform<const char*>(first, last, first, [this](char c) { return ctype_byname::do_tolower(c); });
}

ctype_byname<wchar_t>::ctype_byname(const char* name, std::size_t /*references*/)
    : ctype_byname(acquireByName<impl::ctype_use>(name, "ctype", 105, 111)) {}

bool ctype_byname<wchar_t>::do_is(mask classes, wchar_t c) const {
    return ZemtWLocale_ctype(object_.get(), c, classes) != 0;
}

const wchar_t* ctype_byname<wchar_t>::do_is(const wchar_t* first, const wchar_t* last, mask* masks) const {
    constexpr mask allClasses = upper | lower | alpha | digit | xdigit | space | print | cntrl | punct;
    std::transform(first, last, masks, [this](wchar_t c) { return ZemtWLocale_ctype(object_.get(), c, allClasses); });
    return last;
}

const wchar_t* ctype_byname<wchar_t>::do_scan_is(mask classes, const wchar_t* first, const wchar_t* last) const {
    return std::find_if(first, last, [&](wchar_t c) { return ctype_byname::do_is(classes, c); });
}

const wchar_t* ctype_byname<wchar_t>::do_scan_not(mask classes, const wchar_t* first, const wchar_t* last) const {
    return std::find_if_not(first, last, [&](wchar_t c) { return ctype_byname::do_is(classes, c); });
}

wchar_t ctype_byname<wchar_t>::do_toupper(wchar_t c) const {
    return ZemtWLocale_toupper(object_.get(), c);
}

const wchar_t* ctype_byname<wchar_t>::do_toupper(wchar_t* first, const wchar_t* last) const {
    return std::transform<const wchar_t*>(first, last, first,
                                          [this](wchar_t c) { return ctype_byname::do_toupper(c); });
}

wchar_t ctype_byname<wchar_t>::do_tolower(wchar_t c) const {
    return ZemtWLocale_tolower(object_.get(), c);
}

const wchar_t* ctype_byname<wchar_t>::do_tolower(wchar_t* first, const wchar_t* last) const {
    return std::transform<const wchar_t*>(first, last, first,
                                          [this](wchar_t c) { return ctype_byname::do_tolower(c); });
}

codecvt_byname<char, char, std::mbstate_t>::codecvt_byname(const char* name, std::size_t /*references*/) {
    if (name == nullptr) {
        locale::throwOnNullName(source_file, 181);
    }
}

wide_codecvt_byname::codecvt_byname(const char* name, std::size_t /*references*/)
    : codecvt_byname(acquireByName<impl::codecvt_use>(name, "ctype", 194, 200)) {}

codecvt_base::result wide_codecvt_byname::do_out(state_type& state, const wchar_t* from, const wchar_t* fromEnd,
                                                 const wchar_t*& fromNext, char* to, char* toEnd, char*& toNext) const {
    for (fromNext = from, toNext = to; fromNext != fromEnd && toNext != toEnd; ++fromNext) {
        const std::ptrdiff_t count =
            ZemtWLocale_wctomb(object_.get(), toNext, distance(toNext, toEnd), *fromNext, &state);
        if (count < 0) {
            return failureOf(count);
        }
        toNext += count;
    }
    return ok;
}

codecvt_base::result wide_codecvt_byname::do_in(state_type& state, const char* from, const char* fromEnd,
                                                const char*& fromNext, wchar_t* to, wchar_t* toEnd,
                                                wchar_t*& toNext) const {
    for (fromNext = from, toNext = to; fromNext != fromEnd && toNext != toEnd; ++toNext) {
        const std::ptrdiff_t count =
            ZemtWLocale_mbtowc(object_.get(), toNext, fromNext, distance(fromNext, fromEnd), &state);
        if (count < 0) {
            return failureOf(count);
        }
        fromNext += count;
    }
    return ok;
}

codecvt_base::result wide_codecvt_byname::do_unshift(state_type& state, char* to, char* toEnd, char*& toNext) const {
    const std::ptrdiff_t count = ZemtWLocale_unshift(object_.get(), &state, to, distance(to, toEnd), &toNext);
    if (count < 0) {
        return failureOf(count);
    }
    return toNext == to ? noconv : ok;
}

int wide_codecvt_byname::do_encoding() const noexcept {
    if (ZemtWLocale_is_stateless(object_.get()) == 0) {
        return -1;
    }
    const int longest = ZemtWLocale_mb_cur_max(object_.get());
    return longest == ZemtWLocale_mb_cur_min(object_.get()) ? longest : 0;
}

int wide_codecvt_byname::do_length(state_type& state, const char* from, const char* fromEnd,
                                   std::size_t maximum) const {
    const char* next = from;
    for (; next != fromEnd && maximum != 0; --maximum) {
        wchar_t scratch = 0;
        const std::ptrdiff_t count = ZemtWLocale_mbtowc(object_.get(), &scratch, next, distance(next, fromEnd), &state);
        if (count < 0) {
            break;
        }
        next += count;
    }
    return static_cast<int>(next - from);
}

int wide_codecvt_byname::do_max_length() const noexcept {
    return ZemtWLocale_mb_cur_max(object_.get());
}

template <class Char>
numpunct_byname<Char>::numpunct_byname(const char* name, std::size_t /*references*/)
    : numpunct_byname(
          acquireByName<impl::numeric_use>(name, "numpunct", is_narrow ? 340 : 393, is_narrow ? 346 : 399)) {}

template <class Char>
Char numpunct_byname<Char>::do_decimal_point() const {
    if constexpr (is_narrow) {
        return ZemtLocale_decimal_point(object_.get());
    } else {
        return ZemtWLocale_decimal_point(object_.get());
    }
}

template <class Char>
Char numpunct_byname<Char>::do_thousands_sep() const {
    if constexpr (is_narrow) {
        return ZemtLocale_thousands_sep(object_.get());
    } else {
        return ZemtWLocale_thousands_sep(object_.get());
    }
}

template <class Char>
void numpunct_byname<Char>::do_grouping(basic_string<char>& sizes) const {
    const char* item = is_narrow ? ZemtLocale_grouping(object_.get()) : ZemtWLocale_grouping(object_.get());
    // The C library marks "no further grouping" with 255 or, where `char` is signed, with 127.
    const unsigned first = static_cast<unsigned char>(*item);
    sizes.assign(first == UCHAR_MAX || *item == CHAR_MAX ? "" : item);
}

template <class Char>
void numpunct_byname<Char>::do_truename(basic_string<Char>& name) const {
    if constexpr (is_narrow) {
        name.assign(ZemtLocale_true(object_.get()));
    } else {
        wchar_t buffer[wide_name_size];
        name.assign(ZemtWLocale_true(object_.get(), buffer, wide_name_size));
    }
}

template <class Char>
void numpunct_byname<Char>::do_falsename(basic_string<Char>& name) const {
    if constexpr (is_narrow) {
        name.assign(ZemtLocale_false(object_.get()));
    } else {
        wchar_t buffer[wide_name_size];
        name.assign(ZemtWLocale_false(object_.get(), buffer, wide_name_size));
    }
}

template class numpunct_byname<char>;
template class numpunct_byname<wchar_t>;

}  // namespace zemtc
