// All that the locale classes need from the C library's locale support, as plain functions over opaque objects.
// The functions keep no state and never throw; an object is immutable and may be used by several threads.
#pragma once

#include <cstddef>
#include <cwchar>

extern "C" {

struct ZemtLocale_ctype;
struct ZemtLocale_numeric;
/// The conversion of one byte to one wide character; exists for the name "C" alone.
struct ZemtLocale_codecvt;
/// Passed from the creation of one category to the next. This platform has none: always null.
struct ZemtLocale_name_hint;

/// Why a creation function answered null.
enum ZemtLocale_error : int {
    ZemtLocale_unsupported_category = 1,
    ZemtLocale_unknown_name = 2,
    ZemtLocale_no_platform_support = 3,
    ZemtLocale_no_memory = 4,
};

/// The size of every name `buffer` below.
inline constexpr std::size_t ZemtLocale_name_size = 256;

void ZemtLocale_init() noexcept;
void ZemtLocale_final() noexcept;

// The first of LC_ALL, the category's own variable and LANG that is set and not empty; else "C".
const char* ZemtLocale_ctype_default(char* buffer) noexcept;
const char* ZemtLocale_numeric_default(char* buffer) noexcept;

// The category's part of a name like "LC_CTYPE=de_DE.UTF-8;LC_NUMERIC=C", cut to fit `buffer`; null when it has none.
// A name that doesn't begin with "LC_" is returned as it is.
const char* ZemtLocale_extract_ctype_name(const char* name, char* buffer, ZemtLocale_name_hint* hint,
                                          int* error) noexcept;
const char* ZemtLocale_extract_numeric_name(const char* name, char* buffer, ZemtLocale_name_hint* hint,
                                            int* error) noexcept;

ZemtLocale_name_hint* ZemtLocale_get_ctype_hint(ZemtLocale_ctype* object) noexcept;
ZemtLocale_name_hint* ZemtLocale_get_numeric_hint(ZemtLocale_numeric* object) noexcept;

// `*error` has a meaning only when the result is null.
ZemtLocale_ctype* ZemtLocale_ctype_create(const char* name, ZemtLocale_name_hint* hint, int* error) noexcept;
ZemtLocale_numeric* ZemtLocale_numeric_create(const char* name, ZemtLocale_name_hint* hint, int* error) noexcept;
ZemtLocale_codecvt* ZemtLocale_codecvt_create(const char* name, ZemtLocale_name_hint* hint, int* error) noexcept;

void ZemtLocale_ctype_destroy(ZemtLocale_ctype* object) noexcept;
void ZemtLocale_numeric_destroy(ZemtLocale_numeric* object) noexcept;
void ZemtLocale_codecvt_destroy(ZemtLocale_codecvt* object) noexcept;

// The name as the C library keeps it, which need not be the one asked for: "POSIX" makes an object named "C".
const char* ZemtLocale_ctype_name(ZemtLocale_ctype* object, char* buffer) noexcept;
const char* ZemtLocale_numeric_name(ZemtLocale_numeric* object, char* buffer) noexcept;
const char* ZemtLocale_codecvt_name(ZemtLocale_codecvt* object, char* buffer) noexcept;

// Classification (the masks of `zemtc::ctype_base`) and case of the codes 0 to 255.
const unsigned short* ZemtLocale_ctype_table(ZemtLocale_ctype* object) noexcept;
/// The table of the calling thread's current C locale.
const unsigned short* ZemtLocale_current_ctype_table() noexcept;
int ZemtLocale_toupper(ZemtLocale_ctype* object, int code) noexcept;
int ZemtLocale_tolower(ZemtLocale_ctype* object, int code) noexcept;

/// Those of the nine classes in `mask` to which `c` belongs.
unsigned short ZemtWLocale_ctype(ZemtLocale_ctype* object, wchar_t c, unsigned short mask) noexcept;
wchar_t ZemtWLocale_toupper(ZemtLocale_ctype* object, wchar_t c) noexcept;
wchar_t ZemtWLocale_tolower(ZemtLocale_ctype* object, wchar_t c) noexcept;

int ZemtWLocale_mb_cur_max(ZemtLocale_codecvt* object) noexcept;
int ZemtWLocale_mb_cur_min(ZemtLocale_codecvt* object) noexcept;
int ZemtWLocale_is_stateless(ZemtLocale_codecvt* object) noexcept;

// These three answer the number of bytes read or written; -1 would be an invalid sequence, -2 an incomplete one.
std::ptrdiff_t ZemtWLocale_mbtowc(ZemtLocale_codecvt* object, wchar_t* to, const char* from, std::size_t length,
                                  std::mbstate_t* state) noexcept;
std::ptrdiff_t ZemtWLocale_wctomb(ZemtLocale_codecvt* object, char* to, std::size_t length, wchar_t c,
                                  std::mbstate_t* state) noexcept;
std::ptrdiff_t ZemtWLocale_unshift(ZemtLocale_codecvt* object, std::mbstate_t* state, char* buffer, std::size_t length,
                                   char** next) noexcept;

// Narrow punctuation. A `char` can't hold a character of several bytes: such a point becomes '.', and such a separator
// counts as none. Without a separator the result is 0 and the grouping is empty.
char ZemtLocale_decimal_point(ZemtLocale_numeric* object) noexcept;
char ZemtLocale_thousands_sep(ZemtLocale_numeric* object) noexcept;
const char* ZemtLocale_grouping(ZemtLocale_numeric* object) noexcept;

// Wide punctuation: the locale's real characters.
wchar_t ZemtWLocale_decimal_point(ZemtLocale_numeric* object) noexcept;
wchar_t ZemtWLocale_thousands_sep(ZemtLocale_numeric* object) noexcept;
const char* ZemtWLocale_grouping(ZemtLocale_numeric* object) noexcept;

// The object's words for yes and no; "true" and "false" where it has none.
const char* ZemtLocale_true(ZemtLocale_numeric* object) noexcept;
const char* ZemtLocale_false(ZemtLocale_numeric* object) noexcept;

// The same, widened byte by byte, cut to `capacity` - 1 characters and terminated. They return `buffer`.
const wchar_t* ZemtWLocale_true(ZemtLocale_numeric* object, wchar_t* buffer, std::size_t capacity) noexcept;
const wchar_t* ZemtWLocale_false(ZemtLocale_numeric* object, wchar_t* buffer, std::size_t capacity) noexcept;
}
