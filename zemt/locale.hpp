// Locales: tables of the facets that classify characters and format and parse numbers.
//
// Streams carry no locale. They take their facets from the global locale when they are initialised, and the number
// facets take the punctuation from it at every call. So set the global locale only while no other thread creates
// streams, formats or parses; everything else here may be read by any number of threads.
#pragma once

#include <atomic>
#include <cstdint>

#include "zemt/allocator.hpp"
#include "zemt/string_fwd.hpp"

namespace zemtc {
namespace impl {
class Locale;
}

/// A handle, as cheap as a pointer, to a shared facet table. Tables and their facets live until the process ends.
class locale {
public:
    /// The base of all facets. A facet class also has a static `locale::id id`.
    class facet : public non_copyable {
    public:
        virtual ~facet() = default;

    protected:
        facet() noexcept = default;
    };

    /// The slot of a facet class in every table. The library's facets have 1 to 10; a class that starts with 0 gets
    /// its number, from 12 on, when it is first inserted.
    class id {
    public:
        static constexpr std::uint64_t s_max_ = 11;

        constexpr id() noexcept = default;
        constexpr explicit id(std::uint64_t index) noexcept : index_(index) {}

        std::uint64_t index() const noexcept { return index_.load(std::memory_order_relaxed); }

    private:
        friend class locale;

        std::atomic<std::uint64_t> index_{0};
    };

    using category = int;
    static constexpr category none = 0;
    static constexpr category ctype = 0x20;
    static constexpr category numeric = 0x100;
    static constexpr category all = 0x130;

    /// The present global locale.
    locale();

    explicit locale(impl::Locale* implementation) noexcept : impl_(implementation) {}

    /// The locale that the C library knows as `name`; "" asks the environment. Every name but "C" builds a new table
    /// that is never freed. Raises `runtime_error` for a null or unknown name.
    explicit locale(const char* name);

    /// The facet in the slot of `facetId`, or null.
    facet* getFacet_(const id& facetId) const noexcept;

    /// The same, but an absent facet raises `runtime_error` ("Bad cast").
    facet* useFacet_(const id& facetId) const;

    /// "C" for the classic locale, "*" for a nameless one.
    const basic_string<char>& name() const noexcept;
    void get_name(basic_string<char>& target) const;

    /// True for the same table, and for equal names other than "*".
    bool operator==(const locale& other) const;

    impl::Locale* implementation() const noexcept { return impl_; }

    static const locale& classic();

    /// Replaces the global locale and returns the previous one. A named locale becomes the C library's as well.
    static locale global(const locale& replacement);

    /// A copy of `source` named "*". To replace one facet of a locale, call `insertFaset_` on such a copy.
    static impl::Locale* copyNameLessLocale_(const impl::Locale* source);

    /// Puts `newFacet`, unless null, into this handle's table, which no other thread may be using yet. The caller
    /// keeps the facet alive.
    void insertFaset_(facet* newFacet, id& facetId);

    [[noreturn]] static void throwOnNullName(const char* file, int line);
    [[noreturn]] static void throwOnCombineError(const char* file, int line, const locale& searched);
    /// `errorCode` is a `ZemtLocale_error`.
    [[noreturn]] static void throwOnCreationFailure(const char* file, int line, int errorCode, const char* name,
                                                    const char* facetName);

private:
    impl::Locale* impl_;
};

/// The `Facet` of a locale; raises the error of `useFacet_` when it has none.
template <class Facet>
const Facet& use_facet(const locale& source) {
    return static_cast<const Facet&>(*source.useFacet_(Facet::id));
}

/// Facets have no reference count: these two do nothing.
inline void getZemtFacet(locale::facet* /*facet*/) noexcept {}
inline void releaseZemtFacet(locale::facet* /*facet*/) noexcept {}

/// The next free facet number.
std::uint64_t zemtGetLocaleIndex() noexcept;

/// The table of the classic locale, built on first use.
impl::Locale* zemtGetCLocalePtr();

namespace impl {

inline const locale& getClassicLocale() {
    static const locale classic(zemtGetCLocalePtr());
    return classic;
}

inline locale& getGlobalLocale() {
    static locale global(zemtGetCLocalePtr());
    return global;
}

}  // namespace impl

inline locale::locale() : impl_(impl::getGlobalLocale().impl_) {}

inline const locale& locale::classic() {
    return impl::getClassicLocale();
}

}  // namespace zemtc
