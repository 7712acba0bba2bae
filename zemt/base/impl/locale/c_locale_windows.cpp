// A locale's name goes to the C library as it is given, for example "German_Germany.1252". An object holds a copy of
// what the C library says about it. The C libraries of older systems have no locale objects: there only "C" exists.
#include <locale.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <cwctype>
#include <memory>
#include <new>
#include <string_view>

#include "zemt/base/impl/locale/c_locale.hpp"
#include "zemt/ctype.hpp"
#include "zemt/impl/windows_handle.hpp"

struct ZemtLocale_ctype {
    char name[ZemtLocale_name_size] = {};
    bool classic = true;
    std::array<unsigned short, 256> classes{};
    std::array<unsigned char, 256> upper{};
    std::array<unsigned char, 256> lower{};
};

struct ZemtLocale_numeric {
    char name[ZemtLocale_name_size] = {};
    char point[8] = ".";
    char separator[8] = "";
    char grouping[16] = "";
    wchar_t widePoint = L'.';
    wchar_t wideSeparator = L'\0';
};

namespace {

using zemtc::ctype_base;
using NativeLocale = zemtc::impl::owned<_locale_t, ::_free_locale>;

constexpr wchar_t lastAscii = 0x7F;

bool isClassic(std::string_view name) {
    return name == "C" || name == "POSIX";
}

template <std::size_t Size>
void assign(char (&field)[Size], std::string_view text) {
    field[text.copy(field, Size - 1)] = '\0';
}

constexpr unsigned short classicClasses(unsigned code) {
    const bool upper = code >= 'A' && code <= 'Z';
    const bool lower = code >= 'a' && code <= 'z';
    const bool digit = code >= '0' && code <= '9';
    const bool print = code >= ' ' && code < lastAscii;
    const auto bit = [](bool belongs, ctype_base::mask mask) { return belongs ? mask : 0; };
    return bit(upper, ctype_base::upper) | bit(lower, ctype_base::lower) | bit(upper || lower, ctype_base::alpha) |
           bit(digit, ctype_base::digit) |
           bit(digit || ((code | 0x20) >= 'a' && (code | 0x20) <= 'f'), ctype_base::xdigit) |
           bit(code == ' ' || (code >= '\t' && code <= '\r'), ctype_base::space) | bit(print, ctype_base::print) |
           bit(code < ' ' || code == lastAscii, ctype_base::cntrl) |
           bit(print && code != ' ' && !upper && !lower && !digit, ctype_base::punct);
}

/// Turns the classes of Windows, which the C library uses too, into ours.
unsigned short toClasses(unsigned native) {
    constexpr std::pair<unsigned, ctype_base::mask> bits[] = {
        {C1_UPPER, ctype_base::upper},
        {C1_LOWER, ctype_base::lower},
        {C1_ALPHA, ctype_base::alpha},
        {C1_DIGIT, ctype_base::digit},
        {C1_XDIGIT, ctype_base::xdigit},
        {C1_SPACE, ctype_base::space},
        {C1_CNTRL, ctype_base::cntrl},
        {C1_PUNCT, ctype_base::punct},
        {C1_ALPHA | C1_DIGIT | C1_PUNCT | C1_BLANK, ctype_base::print},
    };
    unsigned short classes = 0;
    for (const auto& [theirs, ours] : bits) {
        classes |= (native & theirs) != 0 ? ours : 0;
    }
    return classes;
}

constexpr ZemtLocale_ctype classicCtype = [] {
    ZemtLocale_ctype object{"C"};
    for (unsigned code = 0; code < 256; ++code) {
        object.classes[code] = classicClasses(code);
        object.upper[code] = (object.classes[code] & ctype_base::lower) != 0 ? code - 0x20 : code;
        object.lower[code] = (object.classes[code] & ctype_base::upper) != 0 ? code + 0x20 : code;
    }
    return object;
}();

void describe(ZemtLocale_ctype& object, _locale_t locale) {
    object.classic = false;
    for (int code = lastAscii + 1; code < 256; ++code) {
        object.classes[code] = toClasses(locale->locinfo->pctype[code]);
        object.upper[code] = static_cast<unsigned char>(::_toupper_l(code, locale));
        object.lower[code] = static_cast<unsigned char>(::_tolower_l(code, locale));
    }
}

void describe(ZemtLocale_numeric& object, _locale_t locale) {
    const lconv& punctuation = *locale->locinfo->lconv;
    assign(object.point, punctuation.decimal_point);
    assign(object.separator, punctuation.thousands_sep);
    assign(object.grouping, punctuation.grouping);
    const auto firstCharacter = [&](const char* text) {
        wchar_t wide[8] = {};
        ::MultiByteToWideChar(locale->locinfo->lc_codepage, 0, text, -1, wide, std::size(wide));
        return wide[0];
    };
    object.widePoint = firstCharacter(object.point);
    object.wideSeparator = firstCharacter(object.separator);
}

template <class Object>
Object* create(const Object& classic, const char* name, int* error) {
    std::unique_ptr<Object> object(new (std::nothrow) Object(classic));
    *error = object ? ZemtLocale_unknown_name : ZemtLocale_no_memory;
    if (object && !isClassic(name)) {
        // All categories, for the code page of the punctuation is that of another one.
        const NativeLocale locale(::_create_locale(LC_ALL, name));
        if (!locale) {
            return nullptr;
        }
        assign(object->name, name);
        describe(*object, locale.get());
    }
    return object.release();
}

wchar_t changeCase(const ZemtLocale_ctype& object, wchar_t c, DWORD direction) {
    if (c <= lastAscii) {
        return direction == LCMAP_UPPERCASE ? object.upper[c] : object.lower[c];
    }
    wchar_t changed = c;
    return !object.classic && ::LCMapStringW(LOCALE_INVARIANT, direction, &c, 1, &changed, 1) == 1 ? changed : c;
}

}  // namespace

ZemtLocale_ctype* ZemtLocale_ctype_create(const char* name, ZemtLocale_name_hint* /*hint*/, int* error) noexcept {
    return create(classicCtype, name, error);
}

ZemtLocale_numeric* ZemtLocale_numeric_create(const char* name, ZemtLocale_name_hint* /*hint*/, int* error) noexcept {
    return create(ZemtLocale_numeric{"C"}, name, error);
}

void ZemtLocale_ctype_destroy(ZemtLocale_ctype* object) noexcept {
    const std::unique_ptr<ZemtLocale_ctype> last(object);
}

void ZemtLocale_numeric_destroy(ZemtLocale_numeric* object) noexcept {
    const std::unique_ptr<ZemtLocale_numeric> last(object);
}

const char* ZemtLocale_ctype_name(ZemtLocale_ctype* object, char* /*buffer*/) noexcept {
    return object->name;
}

const char* ZemtLocale_numeric_name(ZemtLocale_numeric* object, char* /*buffer*/) noexcept {
    return object->name;
}

const unsigned short* ZemtLocale_ctype_table(ZemtLocale_ctype* object) noexcept {
    return object->classes.data();
}

/// The C library's own tables have other masks: this is always the table of "C".
const unsigned short* ZemtLocale_current_ctype_table() noexcept {
    return classicCtype.classes.data();
}

int ZemtLocale_toupper(ZemtLocale_ctype* object, int code) noexcept {
    return code >= 0 && code < 256 ? object->upper[code] : code;
}

int ZemtLocale_tolower(ZemtLocale_ctype* object, int code) noexcept {
    return code >= 0 && code < 256 ? object->lower[code] : code;
}

unsigned short ZemtWLocale_ctype(ZemtLocale_ctype* object, wchar_t c, unsigned short mask) noexcept {
    if (c <= lastAscii) {
        return object->classes[c] & mask;
    }
    WORD native = 0;
    return !object->classic && ::GetStringTypeW(CT_CTYPE1, &c, 1, &native) ? toClasses(native) & mask : 0;
}

wchar_t ZemtWLocale_toupper(ZemtLocale_ctype* object, wchar_t c) noexcept {
    return changeCase(*object, c, LCMAP_UPPERCASE);
}

wchar_t ZemtWLocale_tolower(ZemtLocale_ctype* object, wchar_t c) noexcept {
    return changeCase(*object, c, LCMAP_LOWERCASE);
}

char ZemtLocale_decimal_point(ZemtLocale_numeric* object) noexcept {
    return std::strlen(object->point) == 1 ? object->point[0] : '.';
}

char ZemtLocale_thousands_sep(ZemtLocale_numeric* object) noexcept {
    return std::strlen(object->separator) == 1 ? object->separator[0] : '\0';
}

const char* ZemtLocale_grouping(ZemtLocale_numeric* object) noexcept {
    return ZemtLocale_thousands_sep(object) != '\0' ? object->grouping : "";
}

wchar_t ZemtWLocale_decimal_point(ZemtLocale_numeric* object) noexcept {
    return object->widePoint;
}

wchar_t ZemtWLocale_thousands_sep(ZemtLocale_numeric* object) noexcept {
    return object->wideSeparator;
}

const char* ZemtWLocale_grouping(ZemtLocale_numeric* object) noexcept {
    return object->wideSeparator != L'\0' ? object->grouping : "";
}

const char* ZemtLocale_true(ZemtLocale_numeric* /*object*/) noexcept {
    return "true";
}

const char* ZemtLocale_false(ZemtLocale_numeric* /*object*/) noexcept {
    return "false";
}
