// The facet table behind a `locale`. Only the locale sources and the number facets need this header.
#pragma once

#include <cstddef>
#include <typeinfo>

#include "zemt/base/impl/locale/c_locale.hpp"
#include "zemt/locale.hpp"
#include "zemt/numpunct.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace zemtc::impl {

/// A name and facets by slot. It owns no facet, and has no lock: it is changed only before other threads see it.
class Locale {
public:
    using facet = locale::facet;

    /// No slots yet. A null name counts as empty.
    Locale(const char* localeName, allocator& memory);
    /// `slotCount` empty slots.
    Locale(std::size_t slotCount, const char* localeName, allocator& memory);
    Locale(const Locale& other, allocator& memory);

    std::size_t size() const noexcept { return facets_.size(); }

    /// The facet in a slot, or null.
    facet* find(const locale::id& slot) const noexcept {
        const std::size_t index = slot.index();
        return index < facets_.size() ? facets_[index] : nullptr;
    }

    /// The facet in a slot; raises the error of `throwBadCast` when there is none.
    facet& use(const locale::id& slot) const {
        facet* found = find(slot);
        if (found == nullptr) [[unlikely]] {
            throwBadCast("zemt/base/impl/locale/locale", 267);
        }
        return *found;
    }

    /// Stores `newFacet`, growing the table as needed, and returns it; does nothing and returns null for a null facet
    /// or the slot 0. A facet that was in the slot is left alone.
    facet* insert(facet* newFacet, const locale::id& slot);

    /// Copies one slot of `source`, unless that is empty.
    void insert(const Locale* source, const locale::id& slot);

    // These two fill one category from the locale `localeName`, which they replace by the name that was used; `buffer`
    // has `ZemtLocale_name_size` characters to hold it. They return the hint for the next category. The facets come
    // from this table's allocator; when a step throws, none of them is left.
    ZemtLocale_name_hint* insert_ctype_facets(const char*& localeName, char* buffer, ZemtLocale_name_hint* hint);
    ZemtLocale_name_hint* insert_numeric_facets(const char*& localeName, char* buffer, ZemtLocale_name_hint* hint);

    /// Replaces the whole table.
    void assign_facets(facet* const* first, facet* const* last);

    /// Undoes the two `insert_..._facets` of a table that nobody has seen: destroys every facet that isn't classic.
    void destroy_named_facets_() noexcept;

    /// Raises `runtime_error` with the text "Bad cast".
    [[noreturn]] static void throwBadCast(const char* file, int line);

    /// The allocator of all locales, facets and cache entries.
    static allocator& locale_allocator() noexcept { return zemtc_extern::getZemtMallocAllocator(); }

    basic_string<char> name;

private:
    template <class... Facets>
    void share_classic_();

    /// Makes sure that inserting the library's own facets allocates nothing.
    void provide_library_slots_();

    vector<facet*> facets_;
};

/// A copy of `source` on `memory`, named "*". Raises `null_pointer` for null.
Locale* copy_nameless_Locale(const Locale* source, allocator& memory);

/// `use_facet` of the global locale, inline for the number facets.
template <class Facet>
const Facet& useGlobalFacet() {
    return static_cast<const Facet&>(getGlobalLocale().implementation()->use(Facet::id));
}

/// Whether the values of `punctuation` are the classic ones, known without asking for them.
template <class Char>
bool isClassic(const numpunct<Char>& punctuation) noexcept {
    return typeid(punctuation) == typeid(numpunct<Char>);
}

/// The same for the global locale; false when that has no punctuation at all.
template <class Char>
bool hasClassicPunctuation() {
    const locale::facet* punctuation = getGlobalLocale().implementation()->find(numpunct<Char>::id);
    return punctuation != nullptr && isClassic(static_cast<const numpunct<Char>&>(*punctuation));
}

}  // namespace zemtc::impl
