// Locales, their classification, conversion and punctuation facets, and the C-level objects behind them.
#include "zemt/locale.hpp"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "testing/environment.hpp"
#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/locales.hpp"
#include "zemt/facets_byname.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::namedLocale;
using testing::reportOf;
using testing::UncheckedLeaks;

using NarrowCodecvt = codecvt<char, char, std::mbstate_t>;
using WideCodecvt = codecvt<wchar_t, char, std::mbstate_t>;
using NarrowCodecvtByName = codecvt_byname<char, char, std::mbstate_t>;
using WideCodecvtByName = codecvt_byname<wchar_t, char, std::mbstate_t>;

constexpr const char* german = "de_DE.UTF-8";
constexpr const char* french = "fr_FR.UTF-8";
const std::string sources = "zemt/base/impl/locale/";

/// A character for each of the slots 0 to 12: '-' empty, 'c' the classic facet, 'n' another.
std::string slotsOf(const locale& examined) {
    std::string slots;
    for (std::uint64_t index = 0; index <= 12; ++index) {
        const locale::id slot(index);
        const locale::facet* facet = examined.getFacet_(slot);
        slots += facet == nullptr ? '-' : facet == locale::classic().getFacet_(slot) ? 'c' : 'n';
    }
    return slots;
}

std::uint64_t usesOf(const impl::category_cache& cache, const char* name) {
    if (!cache.map) {
        return 0;
    }
    const auto position = cache.map->find(string(name, allocator::global_allocator()));
    return position != cache.map->end() ? position->second.uses : 0;
}

/// A facet made from a name, of which the C library's own leak is excused.
template <class Facet>
std::unique_ptr<Facet> byName(const char* name) {
    const UncheckedLeaks unchecked;
    return std::make_unique<Facet>(name);
}

/// Sets the variables that name the default locale; null removes one.
void setEnvironment(const char* all, const char* ctype, const char* numeric, const char* language) {
    for (const auto& [name, value] :
         {std::pair{"LC_ALL", all}, {"LC_CTYPE", ctype}, {"LC_NUMERIC", numeric}, {"LANG", language}}) {
        testing::setVariable(name, value);
    }
}

TEST(Locale, StartsClassicWithTheLibrarysTenFacets) {
    EXPECT_EQ(locale().name().view(), "C");
    EXPECT_EQ(slotsOf(locale()), "-cccccccccc--");
    EXPECT_EQ(locale("C").implementation(), locale::classic().implementation());
    EXPECT_EQ(locale().getFacet_(locale::id(1000)), nullptr);
    EXPECT_EQ(reportOf([] { locale().useFacet_(locale::id(11)); }), sources + "locale:267 1000088 Bad cast");
}

TEST(Locale, ANameFillsEachCategoryFromItsPartOrTheEnvironment) {
    setEnvironment("", french, nullptr, "C");
    const struct {
        const char* given;
        const char* name;
        const char* slots;
    } rows[] = {
        {german, german, "-nnnccn-ncc--"},
        {"LC_CTYPE=de_DE.UTF-8;LC_NUMERIC=de_DE.UTF-8;LC_TIME=C", german, "-nnnccn-ncc--"},
        {"LC_NUMERIC=de_DE.UTF-8;LC_CTYPE=fr_FR.UTF-8", "LC_NUMERIC=de_DE.UTF-8;LC_CTYPE=fr_FR.UTF-8", "-nnnccn-ncc--"},
        {"", "", "-nncccn-ccc--"},
    };
    for (const auto& row : rows) {
        const locale made = namedLocale(row.given);
        EXPECT_EQ(made.name().view(), row.name);
        EXPECT_EQ(slotsOf(made), row.slots) << row.given;
    }
    setEnvironment(nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(slotsOf(namedLocale("")), "-cccccccccc--");
    EXPECT_EQ(namedLocale(""), locale::classic());
}

TEST(Locale, EqualNamesMakeEqualLocalesUnlessNameless) {
    EXPECT_EQ(namedLocale(german), namedLocale(german));
    EXPECT_NE(namedLocale(german), namedLocale(french));
    const locale nameless = testing::classicCopy();
    EXPECT_EQ(nameless.name().view(), "*");
    EXPECT_EQ(nameless, locale(nameless));
    EXPECT_NE(nameless, testing::classicCopy());
}

TEST(Locale, OnlyANewNamedGlobalLocaleReachesTheCLibrary) {
    const locale named = namedLocale(german);
    const testing::GlobalLocaleScope scope(named);
    EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), german);

    std::setlocale(LC_ALL, "C");
    EXPECT_EQ(locale::global(named), named);
    const locale nameless = testing::classicCopy();
    EXPECT_EQ(locale::global(nameless), named);
    EXPECT_EQ(locale(), nameless);
    EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), "C");
}

TEST(Locale, OwnFacetClassesAreNumberedFromTwelve) {
    struct Own : locale::facet {};
    static Own facet;
    static locale::id first;
    static locale::id second;
    const UncheckedLeaks unchecked;
    locale copy = testing::classicCopy();
    copy.insertFaset_(nullptr, second);
    copy.insertFaset_(&facet, first);
    copy.insertFaset_(&facet, second);
    copy.insertFaset_(&facet, first);
    EXPECT_EQ(first.index(), 12U);
    EXPECT_EQ(second.index(), 13U);
    EXPECT_EQ(copy.useFacet_(second), &facet);
    EXPECT_EQ(slotsOf(copy), "-cccccccccc-n");
    EXPECT_EQ(locale::classic().getFacet_(first), nullptr);
}

TEST(Locale, ABadNameRaisesAndLeavesNoObjectBehind) {
    const std::uint64_t uses = usesOf(impl::ctypeHash(), german);
    const std::string unable = " 1000088 Locale error: Unable to create facet ";
    const std::pair<const char*, std::string> rows[] = {
        {nullptr, "locale:152 1000021 Invalid null locale name"},
        {"$no$", "locale_impl:191" + unable + "ctype from name '$no$'"},
        {"LC_NUMERIC=C", "locale_impl:191" + unable + "ctype from name 'LC_NUMERIC=C'"},
        {"LC_CTYPE=de_DE.UTF-8;LC_NUMERIC=xx", "locale_impl:269" + unable + "numpunct from name 'xx'"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(reportOf([&] { namedLocale(row.first); }), sources + row.second);
    }
    EXPECT_EQ(usesOf(impl::ctypeHash(), german), uses);
    EXPECT_EQ(usesOf(impl::ctypeHash(), "$no$"), 0U);
}

TEST(Locale, ErrorsSayWhatWasAskedFor) {
    const auto failure = [](int code, const char* name) {
        return reportOf([&] { locale::throwOnCreationFailure("f", 7, code, name, "ctype"); });
    };
    const std::string head = "f:7 1000088 Locale error: ";
    EXPECT_EQ(
        failure(1, ""),
        head + "No platform localization support for ctype facet category, unable to create facet for system locale");
    EXPECT_EQ(failure(3, "xx"), head + "No platform localization support, unable to create xx locale");
    EXPECT_THROW(locale::throwOnCreationFailure("f", 7, 4, "xx", "ctype"), bad_alloc);
    EXPECT_EQ(reportOf([] { locale::throwOnCombineError("f", 7, locale()); }),
              head + "Unable to find facet in C locale");
    EXPECT_EQ(reportOf([] { locale::copyNameLessLocale_(nullptr); }),
              sources + "locale_impl:407 1000021 Null pointer dereference");
}

TEST(Locale, AFailedAllocationLeavesNoFacetAndNoUseBehind) {
    testing::skipOnWindows("no UTF-8 locales");
    const std::uint64_t uses = usesOf(impl::numericHash(), german);
    const auto build = [](allocator& memory) {
        const UncheckedLeaks unchecked;  // the allocator counts its blocks itself
        impl::Locale table("half built", memory);
        const char* ctypeName = "LC_CTYPE=C";  // the one way to a locale with all six facets of its own
        const char* numericName = german;
        char buffer[ZemtLocale_name_size];
        table.insert_ctype_facets(ctypeName, buffer, nullptr);
        EXPECT_EQ(slotsOf(locale(&table)), "-nn---nn-----");
        table.destroy_named_facets_();
        table.insert_numeric_facets(numericName, buffer, nullptr);
        table.destroy_named_facets_();
    };
    EXPECT_GE(testing::failEachAllocation(build), 6U);
    EXPECT_EQ(usesOf(impl::ctypeHash(), "C"), 0U);
    EXPECT_EQ(usesOf(impl::codecvtHash(), "C"), 0U);
    EXPECT_EQ(usesOf(impl::numericHash(), german), uses);
}

TEST(CategoryCache, CountsUsesByTheNameAskedFor) {
    // The C library calls both objects "C".
    const auto classic = byName<numpunct_byname<char>>("C");
    auto first = byName<numpunct_byname<char>>("POSIX");
    auto second = byName<numpunct_byname<wchar_t>>("POSIX");
    EXPECT_EQ(usesOf(impl::numericHash(), "POSIX"), 2U);
    first.reset();
    EXPECT_EQ(second->decimal_point(), L'.');
    second.reset();
    EXPECT_EQ(usesOf(impl::numericHash(), "POSIX"), 0U);
    EXPECT_EQ(usesOf(impl::numericHash(), "C"), 1U);
}

TEST(CategoryCache, GivesLockAndMapBackHoweverTheLastUseEnds) {
    impl::category_cache& cache = impl::codecvtHash();
    const auto acquireAndRelease = [&](allocator& memory) {
        ASSERT_EQ(cache.lock, 0);
        ASSERT_FALSE(cache.map);
        cache.map = make_auto<impl::category_cache::map_type>(memory, memory);
        const WideCodecvtByName facet("C");
    };
    EXPECT_GE(testing::failEachAllocation(acquireAndRelease), 2U);
    EXPECT_FALSE(cache.map);
}

TEST(CategoryCache, ConcurrentUsersShareAndFreeObjects) {
    const char* const names[] = {"C", "POSIX"};
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number) {
        threads.emplace_back([name = names[number % 2]] {
            for (int round = 0; round < 300; ++round) {
                EXPECT_EQ(byName<ctype_byname<char>>(name)->toupper('a'), 'A');
                EXPECT_EQ(WideCodecvtByName("C").max_length(), 1);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(usesOf(impl::ctypeHash(), "POSIX"), 0U);
    EXPECT_FALSE(impl::codecvtHash().map);
}

TEST(CLocale, DefaultNamesComeFromTheFirstVariableThatHasOne) {
    const auto defaults = [] {
        return std::string(ZemtLocale_ctype_default(nullptr)) + ' ' + ZemtLocale_numeric_default(nullptr);
    };
    setEnvironment("all", "ctype", "numeric", "lang");
    EXPECT_EQ(defaults(), "all all");
    setEnvironment("", "", "numeric", "lang");
    EXPECT_EQ(defaults(), "lang numeric");
    setEnvironment(nullptr, "ctype", nullptr, "");
    EXPECT_EQ(defaults(), "ctype C");
}

TEST(CLocale, LongTextsAreCutToTheirBuffers) {
    char buffer[ZemtLocale_name_size];
    const std::string composite = "LC_TIME=C;LC_CTYPE=" + std::string(300, 'x');
    EXPECT_EQ(ZemtLocale_extract_ctype_name(composite.c_str(), buffer, nullptr, nullptr), std::string(255, 'x'));

    int error = 0;
    ZemtLocale_numeric* object = ZemtLocale_numeric_create("C", nullptr, &error);
    EXPECT_STREQ(ZemtLocale_numeric_name(object, buffer), "C");
    wchar_t word[3];
    EXPECT_STREQ(ZemtWLocale_false(object, word, 3), L"fa");
    EXPECT_STREQ(ZemtWLocale_true(object, word, 1), L"");
    ZemtLocale_numeric_destroy(object);
}

TEST(ByNameFacets, RaiseForNullAndUnknownNames) {
    const auto expectErrors = []<class Facet>(Facet* /*type*/, int nullLine, const std::string& unknown) {
        const std::string file = sources + "facets_byname:";
        EXPECT_EQ(reportOf([] { byName<Facet>(nullptr); }),
                  file + std::to_string(nullLine) + " 1000021 Invalid null locale name");
        EXPECT_EQ(reportOf([] { byName<Facet>("xx"); }),
                  unknown.empty() ? "nothing was thrown"
                                  : file + std::to_string(nullLine + 6) + " 1000088 Locale error: " + unknown);
    };
    const std::string noCtype = "Unable to create facet ctype from name 'xx'";
    const std::string noNumpunct = "Unable to create facet numpunct from name 'xx'";
    expectErrors(static_cast<ctype_byname<char>*>(nullptr), 25, noCtype);
    expectErrors(static_cast<ctype_byname<wchar_t>*>(nullptr), 105, noCtype);
    expectErrors(static_cast<NarrowCodecvtByName*>(nullptr), 181, "");
    expectErrors(static_cast<WideCodecvtByName*>(nullptr), 194,
                 "No platform localization support, unable to create xx locale");
    expectErrors(static_cast<numpunct_byname<char>*>(nullptr), 340, noNumpunct);
    expectErrors(static_cast<numpunct_byname<wchar_t>*>(nullptr), 393, noNumpunct);
}

TEST(Ctype, NarrowFacetsIndexTheirTablesByUnsignedBytes) {
    for (const locale& source : {locale::classic(), namedLocale(german)}) {
        const auto& facet = use_facet<ctype<char>>(source);
        char text[] = "aB1 \xE9\xFF";
        char* const end = text + 6;
        EXPECT_EQ(facet.scan_is(ctype_base::space | ctype_base::cntrl, text, end), text + 3);
        EXPECT_EQ(facet.scan_not(ctype_base::alpha, text, end), text + 2);
        EXPECT_EQ(facet.scan_is(0xFFFF, text + 4, end), end);
        EXPECT_EQ(facet.toupper(text, end), end);
        EXPECT_STREQ(text, "AB1 \xE9\xFF");
        EXPECT_EQ(facet.tolower(text, end), end);
        EXPECT_STREQ(text, "ab1 \xE9\xFF");
    }
}

TEST(Ctype, AGivenTableIsUsedAndGoesBackToItsAllocator) {
    testing::FailingAllocator memory;
    auto* table = static_cast<ctype_base::mask*>(memory.allocate(256 * sizeof(ctype_base::mask)));
    std::fill_n(table, 256, 0);
    table[0xA0] = ctype_base::space;
    const ctype<char> facet(table, 0, memory);
    EXPECT_TRUE(facet.is(ctype_base::space, '\xA0'));
    EXPECT_FALSE(facet.is(ctype_base::space, ' '));
}

TEST(Ctype, OnlyANamedWideFacetKnowsCharactersAbove255) {
    const std::wstring text = {L'a', L'\u0141', L' ', static_cast<wchar_t>(-2)};
    const struct {
        locale source;
        std::vector<ctype_base::mask> masks;
        std::ptrdiff_t letters;
        std::wstring lower;
    } rows[] = {
        {locale::classic(), {0xD608, 0, 0x6001, 0}, 1, L"a\u0141"},
        {namedLocale(german), {0x5600, 0x4500, 0x6000, 0}, 2, L"a\u0142"},
    };
    for (const auto& row : rows) {
        const auto& facet = use_facet<ctype<wchar_t>>(row.source);
        const wchar_t* const first = text.data();
        std::vector<ctype_base::mask> masks(4);
        EXPECT_EQ(facet.is(first, first + 4, masks.data()), first + 4);
        EXPECT_EQ(masks, row.masks);
        EXPECT_EQ(facet.scan_not(ctype_base::alpha, first, first + 4), first + row.letters);
        EXPECT_EQ(facet.scan_is(ctype_base::space, first, first + 4), first + 2);

        std::wstring mapped = text.substr(0, 2);
        facet.toupper(mapped.data(), mapped.data() + 2);
        EXPECT_EQ(mapped, L"A\u0141");
        facet.tolower(mapped.data(), mapped.data() + 2);
        EXPECT_EQ(mapped, row.lower);
    }
}

TEST(Codecvt, NarrowCharactersAreNotConverted) {
    const auto& facet = use_facet<NarrowCodecvt>(locale());
    std::mbstate_t state{};
    const char from[] = "ab";
    char to[] = "##";
    const char* fromNext = nullptr;
    char* toNext = nullptr;
    EXPECT_EQ(facet.out(state, from, from + 2, fromNext, to, to + 2, toNext), codecvt_base::noconv);
    EXPECT_EQ(fromNext, from);
    EXPECT_EQ(toNext, to);
    EXPECT_STREQ(to, "##");
}

TEST(Codecvt, WideCharactersKeepTheirLowByteAsFarAsThereIsRoom) {
    const WideCodecvtByName named("C");
    for (const WideCodecvt* facet : {&use_facet<WideCodecvt>(locale()), static_cast<const WideCodecvt*>(&named)}) {
        std::mbstate_t state{};
        const wchar_t from[] = L"\u0141\u20AC\u00E9de";
        const wchar_t* fromNext = nullptr;
        char bytes[4] = "";
        char* bytesEnd = nullptr;
        EXPECT_EQ(facet->out(state, from, from + 5, fromNext, bytes, bytes + 3, bytesEnd), codecvt_base::ok);
        EXPECT_EQ(fromNext, from + 3);
        EXPECT_EQ(std::string(bytes, bytesEnd), "\x41\xAC\xE9");

        const char* bytesNext = nullptr;
        wchar_t back[5];
        wchar_t* backEnd = nullptr;
        EXPECT_EQ(facet->in(state, bytes, bytesEnd, bytesNext, back, back + 5, backEnd), codecvt_base::ok);
        EXPECT_EQ(bytesNext, bytesEnd);
        EXPECT_EQ(std::wstring(back, backEnd), L"A\u00AC\u00E9");

        EXPECT_EQ(facet->length(state, bytes, bytes + 3, 2), 2);
        EXPECT_EQ(facet->length(state, bytes, bytes + 3, SIZE_MAX), 3);
        EXPECT_EQ(facet->unshift(state, bytes, bytes + 3, bytesEnd), codecvt_base::noconv);
        EXPECT_EQ(bytesEnd, bytes);
        EXPECT_EQ(facet->encoding(), 1);
        EXPECT_EQ(facet->always_noconv(), facet != &named);
    }
}

/// The point, the separator if there is a grouping, the group sizes as digits, and the two names.
template <class Char>
std::basic_string<Char> punctuationOf(const char* name) {
    const auto& facet = use_facet<numpunct<Char>>(namedLocale(name));
    string sizes("stale", allocator::global_allocator());
    facet.grouping(sizes);
    std::basic_string<Char> text(1, facet.decimal_point());
    text.append(sizes.empty() ? 0 : 1, facet.thousands_sep());
    for (const char size : sizes) {
        text += static_cast<Char>('0' + size);
    }
    basic_string<Char> word(allocator::global_allocator());
    facet.truename(word);
    text += word.view();
    facet.falsename(word);
    return text += word.view();
}

TEST(Numpunct, ASeparatorOfSeveralBytesGroupsWideTextOnly) {
    const struct {
        const char* name;
        std::string narrow;
        std::wstring wide;
    } rows[] = {
        {"C", ".truefalse", L".truefalse"},
        {"C.UTF-8", ".truefalse", L".truefalse"},
        {"en_US.UTF-8", ".,33truefalse", L".,33truefalse"},
        {german, ",.33truefalse", L",.33truefalse"},
        {french, ",truefalse", L",\u202F3truefalse"},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(punctuationOf<char>(row.name), row.narrow);
        EXPECT_EQ(punctuationOf<wchar_t>(row.name), row.wide);
    }
}

}  // namespace
}  // namespace zemtc
