// Locales for tests. Locales are never freed, by design: the ones made here are hidden from the leak checker.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "testing/skip.hpp"
#include "zemt/base/impl/locale/locale_impl.hpp"
#include "zemt/memory.hpp"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace testing {

/// What this thread allocates within the scope is not reported as a leak. Besides our locales, that serves the C
/// library, which loses its copy of LOCPATH with every locale that it looks up.
class UncheckedLeaks {
#ifdef __SANITIZE_ADDRESS__
    __lsan::ScopedDisabler disabler_;
#endif
public:
    UncheckedLeaks() {}  // NOLINT(modernize-use-equals-default): keeps a variable from counting as unused
};

/// The build provides de_DE.UTF-8, en_US.UTF-8 and fr_FR.UTF-8.
inline zemtc::locale namedLocale(const char* name) {
    if (name != nullptr && std::string_view(name).find(".UTF-8") != std::string_view::npos) {
        skipOnWindows("no UTF-8 locales");
    }
    const UncheckedLeaks unchecked;
    return zemtc::locale(name);
}

/// A nameless copy of the classic locale.
inline zemtc::locale classicCopy() {
    const UncheckedLeaks unchecked;
    return zemtc::locale(zemtc::locale::copyNameLessLocale_(zemtc::locale::classic().implementation()));
}

/// The classic locale without the facet of `missing`.
inline zemtc::locale localeWithout(const zemtc::locale::id& missing) {
    const UncheckedLeaks unchecked;
    const zemtc::locale copy = classicCopy();
    std::vector<zemtc::locale::facet*> facets(zemtc::locale::id::s_max_);
    for (std::size_t slot = 0; slot < facets.size(); ++slot) {
        facets[slot] = slot != missing.index() ? copy.getFacet_(zemtc::locale::id(slot)) : nullptr;
    }
    copy.implementation()->assign_facets(facets.data(), facets.data() + facets.size());
    return copy;
}

struct Punctuation {
    std::string grouping;
    char separator = ',';
    char point = '.';
    std::string trueName = "true";
    std::string falseName = "false";
};

template <class Char>
class PunctuationFacet : public zemtc::numpunct<Char> {
public:
    explicit PunctuationFacet(Punctuation values) : values_(std::move(values)) {}

private:
    template <class Target>
    static void assign(Target& target, const std::string& text) {
        target.assign(text.begin(), text.end());
    }

    Char do_decimal_point() const override { return values_.point; }
    Char do_thousands_sep() const override { return values_.separator; }
    void do_grouping(zemtc::string& sizes) const override { assign(sizes, values_.grouping); }
    void do_truename(zemtc::basic_string<Char>& name) const override { assign(name, values_.trueName); }
    void do_falsename(zemtc::basic_string<Char>& name) const override { assign(name, values_.falseName); }

    Punctuation values_;
};

/// The classic locale with other punctuation for both character types.
inline zemtc::locale punctuatedLocale(const Punctuation& values) {
    const UncheckedLeaks unchecked;
    zemtc::allocator& memory = zemtc::impl::Locale::locale_allocator();
    zemtc::locale copy = classicCopy();
    copy.insertFaset_(zemtc::make_auto<PunctuationFacet<char>>(memory, values).release(), zemtc::numpunct<char>::id);
    copy.insertFaset_(zemtc::make_auto<PunctuationFacet<wchar_t>>(memory, values).release(),
                      zemtc::numpunct<wchar_t>::id);
    return copy;
}

/// Makes a locale the global one; afterwards ours and the C library's are the classic ones again.
class GlobalLocaleScope {
public:
    explicit GlobalLocaleScope(const zemtc::locale& global) {
        const UncheckedLeaks unchecked;
        zemtc::locale::global(global);
    }
    GlobalLocaleScope(const GlobalLocaleScope&) = delete;
    GlobalLocaleScope& operator=(const GlobalLocaleScope&) = delete;
    ~GlobalLocaleScope() {
        const UncheckedLeaks unchecked;
        zemtc::locale::global(zemtc::locale::classic());
    }
};

}  // namespace testing
