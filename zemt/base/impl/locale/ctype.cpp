#include "zemt/ctype.hpp"

#include <algorithm>
#include <cctype>
#include <cstdint>

#include "zemt/base/impl/locale/c_locale.hpp"

namespace zemtc {
namespace {

bool inTable(wchar_t c) {
    return static_cast<std::uint32_t>(c) < ctype<char>::table_size;
}

ctype_base::mask classesOf(wchar_t c) {
    return inTable(c) ? ctype<char>::classic_table()[c] : 0;
}

char narrowUpper(char c) {
    return static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
}

char narrowLower(char c) {
    return static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
}

wchar_t wideUpper(wchar_t c) {
    return inTable(c) ? static_cast<wchar_t>(std::toupper(static_cast<int>(c))) : c;
}

wchar_t wideLower(wchar_t c) {
    return inTable(c) ? static_cast<wchar_t>(std::tolower(static_cast<int>(c))) : c;
}

}  // namespace

ctype<char>::~ctype() {
    if (owner_ != nullptr) {
        owner_->deallocate(const_cast<mask*>(table_));
    }
}

const char* ctype<char>::is(const char* first, const char* last, mask* masks) const noexcept {
    std::transform(first, last, masks, [this](unsigned char c) { return table_[c]; });
    return last;
}

const ctype_base::mask* ctype<char>::classic_table() noexcept {
    return ZemtLocale_current_ctype_table();
}

char ctype<char>::do_toupper(char c) const {
    return narrowUpper(c);
}

char ctype<char>::do_tolower(char c) const {
    return narrowLower(c);
}

const char* ctype<char>::do_toupper(char* first, const char* last) const {
    return std::transform<const char*>(first, last, first, narrowUpper);
}

const char* ctype<char>::do_tolower(char* first, const char* last) const {
    return std::transform<const char*>(first, last, first, narrowLower);
}

bool ctype<wchar_t>::do_is(mask classes, wchar_t c) const {
    return (classesOf(c) & classes) != 0;
}

const wchar_t* ctype<wchar_t>::do_is(const wchar_t* first, const wchar_t* last, mask* masks) const {
    std::transform(first, last, masks, classesOf);
    return last;
}

const wchar_t* ctype<wchar_t>::do_scan_is(mask classes, const wchar_t* first, const wchar_t* last) const {
    return std::find_if(first, last, [classes](wchar_t c) { return (classesOf(c) & classes) != 0; });
}

const wchar_t* ctype<wchar_t>::do_scan_not(mask classes, const wchar_t* first, const wchar_t* last) const {
    return std::find_if(first, last, [classes](wchar_t c) { return (classesOf(c) & classes) == 0; });
}

wchar_t ctype<wchar_t>::do_toupper(wchar_t c) const {
    return wideUpper(c);
}

const wchar_t* ctype<wchar_t>::do_toupper(wchar_t* first, const wchar_t* last) const {
    return std::transform<const wchar_t*>(first, last, first, wideUpper);
}

wchar_t ctype<wchar_t>::do_tolower(wchar_t c) const {
    return wideLower(c);
}

const wchar_t* ctype<wchar_t>::do_tolower(wchar_t* first, const wchar_t* last) const {
    return std::transform<const wchar_t*>(first, last, first, wideLower);
}

}  // namespace zemtc
