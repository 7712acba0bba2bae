#include "zemt/locale.hpp"

#include <clocale>
#include <cstring>
#include <initializer_list>

#include "zemt/base/impl/locale/category_cache.hpp"
#include "zemt/base/impl/locale/locale_impl.hpp"
#include "zemt/memory.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

constexpr const char* nameless = "*";

impl::Locale* makeNamed(const char* name) {
    if (name == nullptr) {
        locale::throwOnNullName("zemt/base/impl/locale/locale", 152);
    }
    if (std::strcmp(name, "C") == 0) {
        return zemtGetCLocalePtr();
    }
    allocator& memory = impl::Locale::locale_allocator();
    auto table = make_auto<impl::Locale>(memory, locale::id::s_max_, name, memory);
    try {
        const char* ctypeName = name;
        const char* numericName = name;
        char ctypeBuffer[ZemtLocale_name_size];
        char numericBuffer[ZemtLocale_name_size];
        ZemtLocale_name_hint* hint = table->insert_ctype_facets(ctypeName, ctypeBuffer, nullptr);
        table->insert_numeric_facets(numericName, numericBuffer, hint);
        if (std::strcmp(ctypeName, numericName) == 0) {
            table->name.assign(ctypeName);
        }
    } catch (...) {
        table->destroy_named_facets_();
        throw;
    }
    return table.release();
}

const char* orSystem(const char* name) {
    return name != nullptr && *name != '\0' ? name : "system";
}

[[noreturn]] void throwLocaleError(const char* file, int line, std::initializer_list<const char*> pieces) {
    basic_string<char> description(impl::Locale::locale_allocator());
    for (const char* piece : pieces) {
        description.append(piece != nullptr ? piece : "");
    }
    tThrow(runtime_error(file, line, zemt__ERR_ZEMT_LOCALE_ERROR()) << msgarg_text("DESRC", description.c_str()));
}

}  // namespace

locale::locale(const char* name) : impl_(makeNamed(name)) {}

locale::facet* locale::getFacet_(const id& facetId) const noexcept {
    return impl_->find(facetId);
}

locale::facet* locale::useFacet_(const id& facetId) const {
    return &impl_->use(facetId);
}

const basic_string<char>& locale::name() const noexcept {
    return impl_->name;
}

void locale::get_name(basic_string<char>& target) const {
    target.assign(name());
}

bool locale::operator==(const locale& other) const {
    return impl_ == other.impl_ || (name().view() == other.name().view() && name().view() != nameless);
}

locale locale::global(const locale& replacement) {
    locale& current = impl::getGlobalLocale();
    const locale previous = current;
    if (replacement.impl_ != current.impl_) {
        current = replacement;
        if (replacement.name().view() != nameless) {
            std::setlocale(LC_ALL, replacement.name().c_str());
        }
    }
    return previous;
}

impl::Locale* locale::copyNameLessLocale_(const impl::Locale* source) {
    return impl::copy_nameless_Locale(source, impl::Locale::locale_allocator());
}

void locale::insertFaset_(facet* newFacet, id& facetId) {
    if (newFacet == nullptr) {
        return;
    }
    // Of two threads that insert the same class into their own tables, the first gives the number.
    if (std::uint64_t unassigned = 0; facetId.index() == unassigned) {
        facetId.index_.compare_exchange_strong(unassigned, zemtGetLocaleIndex());
    }
    impl_->insert(newFacet, facetId);
}

void locale::throwOnNullName(const char* file, int line) {
    tThrow(runtime_error(file, line, zemt__ERR_ZEMT_NULL_POINTER().value(), "Invalid null locale name"));
}

void locale::throwOnCombineError(const char* file, int line, const locale& searched) {
    throwLocaleError(file, line, {"Unable to find facet in ", orSystem(searched.name().c_str()), " locale"});
}

void locale::throwOnCreationFailure(const char* file, int line, int errorCode, const char* name,
                                    const char* facetName) {
    switch (errorCode) {
    case ZemtLocale_unsupported_category:
        throwLocaleError(file, line,
                         {"No platform localization support for ", facetName,
                          " facet category, unable to create facet for ", orSystem(name), " locale"});
    case ZemtLocale_no_platform_support:
        throwLocaleError(file, line,
                         {"No platform localization support, unable to create ", orSystem(name), " locale"});
    case ZemtLocale_no_memory: throw_zemt_bad_allocation(file, line);
    default: throwLocaleError(file, line, {"Unable to create facet ", facetName, " from name '", name, "'"});
    }
}

std::uint64_t zemtGetLocaleIndex() noexcept {
    static constinit std::atomic<std::uint64_t> lastIndex{locale::id::s_max_};
    return ++lastIndex;
}

void impl::throwCreationFailure(source_position where, int error, const char* name, const char* facetName) {
    locale::throwOnCreationFailure(where.file, where.line, error, name, facetName);
}

}  // namespace zemtc
