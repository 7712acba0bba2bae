#include "Interfaces/node/src_napi/utils.hpp"

#include <algorithm>
#include <cstdlib>

#include "zemt/ext/ascii.hpp"

namespace orvik_talvo_client_2_28_20 {

bool compareString(std::string_view a, std::string_view b, bool caseSensitive) {
    return caseSensitive ? a == b : zemtc::ascii::equalIgnoringCase(a, b);
}

bool startWith(std::string_view text, std::string_view prefix, bool caseSensitive) {
    return compareString(text.substr(0, prefix.size()), prefix, caseSensitive);
}

bool goesOnAfterNul(std::string_view text) {
    return text.find_first_not_of('\0', text.find('\0')) != std::string_view::npos;
}

bool getLine(std::string& text, std::string& line, char delimiter) {
    if (text.empty()) {
        return false;
    }
    line = text.substr(0, text.find(delimiter));
    text.erase(0, line.size() + 1);
    return true;
}

std::string trimString(std::string_view text) {
    return std::string(zemtc::ascii::removeBlanks(text));
}

void toUpper(std::string& text) {
    std::ranges::transform(text, text.begin(), zemtc::ascii::toUpper);
}

bool isPasswordKey(std::string_view key) {
    return compareString(key, "password", false) || compareString(key, "pwd", false);
}

bool convertToBool(std::string_view text, bool& result) {
    const auto is = [text](std::string_view word) { return compareString(text, word, false); };
    const bool on = is("true") || is("on") || is("1");
    if (!on && !is("false") && !is("off") && !is("0")) {
        return false;
    }
    result = on;
    return true;
}

std::int32_t readDecimalPrefix(const char* text) {
    return static_cast<std::int32_t>(std::strtoll(text, nullptr, 10));
}

}  // namespace orvik_talvo_client_2_28_20
