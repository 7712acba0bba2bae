// The part of the layer that is the same on every system.
#include "zemt/base/impl/locale/c_locale.hpp"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

const char* defaultName(const char* categoryVariable) {
    for (const char* variable : {"LC_ALL", categoryVariable, "LANG"}) {
        const char* value = std::getenv(variable);
        if (value != nullptr && *value != '\0') {
            return value;
        }
    }
    return "C";
}

const char* extractName(const char* name, const char* pattern, char* buffer) {
    if (!std::string_view(name).starts_with("LC_")) {
        return name;
    }
    const char* part = std::strstr(name, pattern);
    if (part == nullptr) {
        return nullptr;
    }
    part += std::strlen(pattern);
    const std::size_t length = std::min(std::strcspn(part, ";"), ZemtLocale_name_size - 1);
    std::memmove(buffer, part, length);  // `name` may be an earlier result
    buffer[length] = '\0';
    return buffer;
}

const wchar_t* widen(std::string_view text, wchar_t* buffer, std::size_t capacity) {
    if (capacity != 0) {
        text = text.substr(0, capacity - 1);
        *std::transform(text.begin(), text.end(), buffer, [](unsigned char c) { return c; }) = L'\0';
    }
    return buffer;
}

}  // namespace

void ZemtLocale_init() noexcept {}

void ZemtLocale_final() noexcept {}

const char* ZemtLocale_ctype_default(char* /*buffer*/) noexcept {
    return defaultName("LC_CTYPE");
}

const char* ZemtLocale_numeric_default(char* /*buffer*/) noexcept {
    return defaultName("LC_NUMERIC");
}

const char* ZemtLocale_extract_ctype_name(const char* name, char* buffer, ZemtLocale_name_hint* /*hint*/,
                                          int* /*error*/) noexcept {
    return extractName(name, "LC_CTYPE=", buffer);
}

const char* ZemtLocale_extract_numeric_name(const char* name, char* buffer, ZemtLocale_name_hint* /*hint*/,
                                            int* /*error*/) noexcept {
    return extractName(name, "LC_NUMERIC=", buffer);
}

ZemtLocale_name_hint* ZemtLocale_get_ctype_hint(ZemtLocale_ctype* /*object*/) noexcept {
    return nullptr;
}

ZemtLocale_name_hint* ZemtLocale_get_numeric_hint(ZemtLocale_numeric* /*object*/) noexcept {
    return nullptr;
}

ZemtLocale_codecvt* ZemtLocale_codecvt_create(const char* name, ZemtLocale_name_hint* /*hint*/, int* error) noexcept {
    if (std::strcmp(name, "C") != 0) {
        *error = ZemtLocale_no_platform_support;
        return nullptr;
    }
    return reinterpret_cast<ZemtLocale_codecvt*>(std::uintptr_t{1});  // a marker, never dereferenced
}

void ZemtLocale_codecvt_destroy(ZemtLocale_codecvt* /*object*/) noexcept {}

const char* ZemtLocale_codecvt_name(ZemtLocale_codecvt* /*object*/, char* /*buffer*/) noexcept {
    return "C";
}

int ZemtWLocale_mb_cur_max(ZemtLocale_codecvt* /*object*/) noexcept {
    return 1;
}

int ZemtWLocale_mb_cur_min(ZemtLocale_codecvt* /*object*/) noexcept {
    return 1;
}

int ZemtWLocale_is_stateless(ZemtLocale_codecvt* /*object*/) noexcept {
    return 1;
}

std::ptrdiff_t ZemtWLocale_mbtowc(ZemtLocale_codecvt* /*object*/, wchar_t* to, const char* from, std::size_t /*length*/,
                                  std::mbstate_t* /*state*/) noexcept {
    *to = static_cast<unsigned char>(*from);
    return 1;
}

std::ptrdiff_t ZemtWLocale_wctomb(ZemtLocale_codecvt* /*object*/, char* to, std::size_t /*length*/, wchar_t c,
                                  std::mbstate_t* /*state*/) noexcept {
    *to = static_cast<char>(c);
    return 1;
}

std::ptrdiff_t ZemtWLocale_unshift(ZemtLocale_codecvt* /*object*/, std::mbstate_t* /*state*/, char* buffer,
                                   std::size_t /*length*/, char** next) noexcept {
    *next = buffer;
    return 0;
}

const wchar_t* ZemtWLocale_true(ZemtLocale_numeric* object, wchar_t* buffer, std::size_t capacity) noexcept {
    return widen(ZemtLocale_true(object), buffer, capacity);
}

const wchar_t* ZemtWLocale_false(ZemtLocale_numeric* object, wchar_t* buffer, std::size_t capacity) noexcept {
    return widen(ZemtLocale_false(object), buffer, capacity);
}
