#include "zemt/base/impl/locale/locale_impl.hpp"

#include <cstring>
#include <utility>

#include "zemt/facets_byname.hpp"
#include "zemt/memory.hpp"
#include "zemt/num_get.hpp"
#include "zemt/num_put.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace impl {
namespace {

/// With the line numbers below, the positions by which error reports know the steps.
constexpr const char* source_file = "zemt/base/impl/locale/locale_impl";

template <class Char>
using char_codecvt = codecvt<Char, char, std::mbstate_t>;
template <class Char>
using char_codecvt_byname = codecvt_byname<Char, char, std::mbstate_t>;

bool isEmpty(const char* name) {
    return name == nullptr || *name == '\0';
}

bool namesClassic(const char* name) {
    return std::strcmp(name, "C") == 0;
}

/// Hands the facets over to `table`, which has their slots already.
template <class... Facets>
void install(Locale& table, auto_ptr<Facets>... facets) {
    (table.insert(facets.release(), Facets::id), ...);
}

Locale* makeClassic() {
    allocator& memory = Locale::locale_allocator();
    auto classic = make_auto<Locale>(memory, locale::id::s_max_ + 1, "C", memory);
    // clang-format off
    install(*classic,
            make_auto<ctype<char>>(memory),
            make_auto<char_codecvt<char>>(memory),
            make_auto<numpunct<char>>(memory),
            make_auto<num_get<char>>(memory, memory),
            make_auto<num_put<char>>(memory, memory),
            make_auto<ctype<wchar_t>>(memory),
            make_auto<char_codecvt<wchar_t>>(memory),
            make_auto<numpunct<wchar_t>>(memory),
            make_auto<num_get<wchar_t>>(memory, memory),
            make_auto<num_put<wchar_t>>(memory, memory));
    // clang-format on
    return classic.release();
}

/// Builds the classic and the global locale while the library is loaded, so that later uses allocate nothing.
const struct StartUp {
    StartUp() {
        getClassicLocale();
        getGlobalLocale();
    }
    ios_base::Init streams;
} start_up;

}  // namespace

Locale::Locale(const char* localeName, allocator& memory) : Locale(0, localeName, memory) {
    facets_.reserve(locale::id::s_max_);
}

Locale::Locale(std::size_t slotCount, const char* localeName, allocator& memory)
    : name(localeName != nullptr ? localeName : "", memory), facets_(memory) {
    facets_.resize(slotCount);
}

Locale::Locale(const Locale& other, allocator& memory) : name(other.name, memory), facets_(other.facets_, memory) {}

Locale::facet* Locale::insert(facet* newFacet, const locale::id& slot) {
    const std::size_t index = slot.index();
    if (newFacet == nullptr || index == 0) {
        return nullptr;
    }
    if (index >= facets_.size()) {
        facets_.resize(index + 1);
    }
    return facets_[index] = newFacet;
}

void Locale::insert(const Locale* source, const locale::id& slot) {
    insert(source->find(slot), slot);
}

template <class... Facets>
void Locale::share_classic_() {
    (insert(zemtGetCLocalePtr(), Facets::id), ...);
}

void Locale::provide_library_slots_() {
    if (facets_.size() < locale::id::s_max_) {
        facets_.resize(locale::id::s_max_);
    }
}

ZemtLocale_name_hint* Locale::insert_ctype_facets(const char*& localeName, char* buffer, ZemtLocale_name_hint* hint) {
    provide_library_slots_();
    if (isEmpty(localeName)) {
        localeName = ZemtLocale_ctype_default(buffer);
    }
    if (namesClassic(localeName)) {
        share_classic_<ctype<char>, char_codecvt<char>, ctype<wchar_t>, char_codecvt<wchar_t>>();
        return hint;
    }
    allocator& memory = name.get_allocator();

    ctype_use narrowObject(localeName, buffer, hint, "ctype", {source_file, 191});
    if (hint == nullptr) {
        hint = ZemtLocale_get_ctype_hint(narrowObject.get());
    }
    auto narrow = make_auto<ctype_byname<char>>(memory, std::move(narrowObject));
    auto narrowConversion = make_auto<char_codecvt_byname<char>>(memory, localeName);
    auto wide =
        make_auto<ctype_byname<wchar_t>>(memory, ctype_use(localeName, buffer, hint, "ctype", {source_file, 207}));

    // A locale without a wide conversion is no error: its slot stays empty.
    int error = 0;
    codecvt_use conversionObject(acquireCodecvt(localeName, buffer, hint, &error));
    auto_ptr<char_codecvt_byname<wchar_t>> wideConversion;
    if (conversionObject.get() != nullptr) {
        wideConversion = make_auto<char_codecvt_byname<wchar_t>>(memory, std::move(conversionObject));
    }

    install(*this, std::move(narrow), std::move(narrowConversion), std::move(wide), std::move(wideConversion));
    return hint;
}

ZemtLocale_name_hint* Locale::insert_numeric_facets(const char*& localeName, char* buffer, ZemtLocale_name_hint* hint) {
    provide_library_slots_();
    if (isEmpty(localeName)) {
        localeName = ZemtLocale_numeric_default(buffer);
    }
    share_classic_<num_get<char>, num_put<char>, num_get<wchar_t>, num_put<wchar_t>>();
    if (namesClassic(localeName)) {
        share_classic_<numpunct<char>, numpunct<wchar_t>>();
        return hint;
    }
    allocator& memory = name.get_allocator();

    numeric_use narrowObject(localeName, buffer, hint, "numpunct", {source_file, 269});
    if (hint == nullptr) {
        hint = ZemtLocale_get_numeric_hint(narrowObject.get());
    }
    auto narrow = make_auto<numpunct_byname<char>>(memory, std::move(narrowObject));
    auto wide = make_auto<numpunct_byname<wchar_t>>(
        memory, numeric_use(localeName, buffer, hint, "numpunct", {source_file, 284}));

    install(*this, std::move(narrow), std::move(wide));
    return hint;
}

void Locale::assign_facets(facet* const* first, facet* const* last) {
    vector<facet*> table(name.get_allocator());
    table.reserve(static_cast<std::size_t>(last - first));
    for (; first != last; ++first) {
        table.push_back(*first);
    }
    facets_.swap(table);
}

void Locale::destroy_named_facets_() noexcept {
    for (std::size_t index = 0; index < facets_.size(); ++index) {
        if (facets_[index] != zemtGetCLocalePtr()->find(locale::id(index))) {
            destroy(facets_[index], name.get_allocator());
        }
    }
}

void Locale::throwBadCast(const char* file, int line) {
    tThrow(runtime_error(file, line, zemt__ERR_ZEMT_LOCALE_ERROR().value(), "Bad cast"));
}

Locale* copy_nameless_Locale(const Locale* source, allocator& memory) {
    if (source == nullptr) {
        throwNullPointer(source_file, 407);
    }
    auto copy = make_auto<Locale>(memory, *source, memory);
    copy->name.assign("*");
    return copy.release();
}

}  // namespace impl

impl::Locale* zemtGetCLocalePtr() {
    static impl::Locale* const classic = impl::makeClassic();
    return classic;
}

}  // namespace zemtc
