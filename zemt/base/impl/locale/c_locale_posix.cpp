#include <ctype.h>
#include <langinfo.h>
#include <locale.h>
#include <wctype.h>

#include <cstdint>
#include <cstring>

#include "zemt/base/impl/locale/c_locale.hpp"
#include "zemt/ctype.hpp"

namespace {

using zemtc::ctype_base;

// The C library's tables are handed out as they are.
static_assert(ctype_base::upper == _ISupper && ctype_base::lower == _ISlower && ctype_base::alpha == _ISalpha &&
              ctype_base::digit == _ISdigit && ctype_base::xdigit == _ISxdigit && ctype_base::space == _ISspace &&
              ctype_base::print == _ISprint && ctype_base::cntrl == _IScntrl && ctype_base::punct == _ISpunct);

struct WideClass {
    ctype_base::mask bit;
    int (*contains)(wint_t, locale_t);
};

// clang-format off
constexpr WideClass wide_classes[] = {
    {ctype_base::alpha,  iswalpha_l},
    {ctype_base::cntrl,  iswcntrl_l},
    {ctype_base::digit,  iswdigit_l},
    {ctype_base::print,  iswprint_l},
    {ctype_base::punct,  iswpunct_l},
    {ctype_base::space,  iswspace_l},
    {ctype_base::xdigit, iswxdigit_l},
    {ctype_base::upper,  iswupper_l},
    {ctype_base::lower,  iswlower_l},
};
// clang-format on

template <class Object>
locale_t native(Object* object) {
    return reinterpret_cast<locale_t>(object);
}

template <class Object>
Object* create(int categoryMask, const char* name, int* error) {
    *error = ZemtLocale_unknown_name;
    return reinterpret_cast<Object*>(newlocale(categoryMask, name, nullptr));
}

const char* item(ZemtLocale_numeric* object, nl_item which) {
    return nl_langinfo_l(which, native(object));
}

bool hasSeveralBytes(const char* text) {
    return text[0] != '\0' && text[1] != '\0';
}

char narrowCharacter(ZemtLocale_numeric* object, nl_item which, char substitute) {
    const char* text = item(object, which);
    return hasSeveralBytes(text) ? substitute : text[0];
}

/// An object of the numeric category alone has the character set ASCII and cannot decode its own items, so the code
/// of a longer one is taken from `codeItem`.
wchar_t wideCharacter(ZemtLocale_numeric* object, nl_item textItem, nl_item codeItem) {
    const char* text = item(object, textItem);
    if (!hasSeveralBytes(text)) {
        return static_cast<unsigned char>(text[0]);
    }
    // A numeric item shares its storage with the pointer that is returned.
    const char* overlay = item(object, codeItem);
    std::uint32_t code = 0;
    std::memcpy(&code, &overlay, sizeof code);
    return static_cast<wchar_t>(code);
}

const char* word(ZemtLocale_numeric* object, nl_item which, const char* substitute) {
    const char* text = item(object, which);
    return *text != '\0' ? text : substitute;
}

}  // namespace

ZemtLocale_ctype* ZemtLocale_ctype_create(const char* name, ZemtLocale_name_hint* /*hint*/, int* error) noexcept {
    return create<ZemtLocale_ctype>(LC_CTYPE_MASK, name, error);
}

ZemtLocale_numeric* ZemtLocale_numeric_create(const char* name, ZemtLocale_name_hint* /*hint*/, int* error) noexcept {
    return create<ZemtLocale_numeric>(LC_NUMERIC_MASK, name, error);
}

void ZemtLocale_ctype_destroy(ZemtLocale_ctype* object) noexcept {
    freelocale(native(object));
}

void ZemtLocale_numeric_destroy(ZemtLocale_numeric* object) noexcept {
    freelocale(native(object));
}

const char* ZemtLocale_ctype_name(ZemtLocale_ctype* object, char* /*buffer*/) noexcept {
    return nl_langinfo_l(_NL_LOCALE_NAME(LC_CTYPE), native(object));
}

const char* ZemtLocale_numeric_name(ZemtLocale_numeric* object, char* /*buffer*/) noexcept {
    return item(object, _NL_LOCALE_NAME(LC_NUMERIC));
}

const unsigned short* ZemtLocale_ctype_table(ZemtLocale_ctype* object) noexcept {
    return native(object)->__ctype_b;
}

const unsigned short* ZemtLocale_current_ctype_table() noexcept {
    return *__ctype_b_loc();
}

int ZemtLocale_toupper(ZemtLocale_ctype* object, int code) noexcept {
    return toupper_l(code, native(object));
}

int ZemtLocale_tolower(ZemtLocale_ctype* object, int code) noexcept {
    return tolower_l(code, native(object));
}

unsigned short ZemtWLocale_ctype(ZemtLocale_ctype* object, wchar_t c, unsigned short mask) noexcept {
    unsigned short classes = 0;
    for (const WideClass& wideClass : wide_classes) {
        if ((mask & wideClass.bit) != 0 && wideClass.contains(static_cast<wint_t>(c), native(object)) != 0) {
            classes |= wideClass.bit;
        }
    }
    return classes;
}

wchar_t ZemtWLocale_toupper(ZemtLocale_ctype* object, wchar_t c) noexcept {
    return static_cast<wchar_t>(towupper_l(static_cast<wint_t>(c), native(object)));
}

wchar_t ZemtWLocale_tolower(ZemtLocale_ctype* object, wchar_t c) noexcept {
    return static_cast<wchar_t>(towlower_l(static_cast<wint_t>(c), native(object)));
}

char ZemtLocale_decimal_point(ZemtLocale_numeric* object) noexcept {
    return narrowCharacter(object, RADIXCHAR, '.');
}

char ZemtLocale_thousands_sep(ZemtLocale_numeric* object) noexcept {
    return narrowCharacter(object, THOUSEP, '\0');
}

const char* ZemtLocale_grouping(ZemtLocale_numeric* object) noexcept {
    return ZemtLocale_thousands_sep(object) != '\0' ? item(object, GROUPING) : "";
}

wchar_t ZemtWLocale_decimal_point(ZemtLocale_numeric* object) noexcept {
    return wideCharacter(object, RADIXCHAR, _NL_NUMERIC_DECIMAL_POINT_WC);
}

wchar_t ZemtWLocale_thousands_sep(ZemtLocale_numeric* object) noexcept {
    return wideCharacter(object, THOUSEP, _NL_NUMERIC_THOUSANDS_SEP_WC);
}

const char* ZemtWLocale_grouping(ZemtLocale_numeric* object) noexcept {
    return *item(object, THOUSEP) != '\0' ? item(object, GROUPING) : "";
}

const char* ZemtLocale_true(ZemtLocale_numeric* object) noexcept {
    return word(object, YESSTR, "true");
}

const char* ZemtLocale_false(ZemtLocale_numeric* object) noexcept {
    return word(object, NOSTR, "false");
}
