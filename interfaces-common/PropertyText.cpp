#include "interfaces-common/PropertyText.hpp"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

#include "BasisClient/StringUtil.hpp"
#include "zemt/ext/ascii.hpp"

namespace InterfacesCommon {
namespace {

using zemtc::ascii::removeLeadingBlanks;
using zemtc::ascii::removeTrailingBlanks;

constexpr std::array TRUE_WORDS = {"1", "TRUE", "YES", "ON"};
constexpr std::array FALSE_WORDS = {"0", "FALSE", "NO", "OFF"};
constexpr std::size_t NOT_FOUND = std::string_view::npos;

bool isOneOf(const char* text, std::span<const char* const> words) {
    return text != nullptr &&
           std::ranges::any_of(words, [text](const char* word) { return BasisClient::strcasecmp(text, word) == 0; });
}

/// Whether two names have the same letters and digits, in any case.
bool isAlike(const char* left, const char* right) noexcept {
    const auto takeNext = [](const char*& text) {
        while (*text != '\0' && !zemtc::ascii::isLetterOrDigit(*text)) {
            ++text;
        }
        return zemtc::ascii::toUpper(*text != '\0' ? *text++ : *text);
    };
    char character = '\0';
    do {
        character = takeNext(left);
        if (character != takeNext(right)) {
            return false;
        }
    } while (character != '\0');
    return true;
}

void store(std::string_view text, char* buffer) {
    std::memcpy(buffer, text.data(), text.size());
    buffer[text.size()] = '\0';
}

/// Takes the value, with its braces, and the ";" after it off the front of `rest`.
std::optional<std::string_view> takeValue(std::string_view& rest) {
    std::size_t length = std::min(rest.find(';'), rest.size());
    if (length < rest.size() && rest.substr(0, length).find('{') != NOT_FOUND) {
        const std::size_t closingBrace = rest.find('}');
        if (closingBrace == NOT_FOUND) {
            return std::nullopt;
        }
        length = closingBrace + 1;
    }
    const std::string_view value = rest.substr(0, length);
    rest = removeLeadingBlanks(rest.substr(length));
    if (!rest.empty()) {
        if (rest.front() != ';') {
            return std::nullopt;
        }
        rest.remove_prefix(1);
    }
    return value;
}

/// The last character goes with an opening brace, whatever it is.
std::string_view removeBraces(std::string_view value) {
    if (value.starts_with('{')) {
        value.remove_prefix(1);
        value.remove_suffix(value.empty() ? 0 : 1);
    }
    return value;
}

}  // namespace

bool isSensitiveProperty(const char* name) noexcept {
    return isOneOf(name, SENSITIVE_PROPERTIES);
}

bool isSecretProperty(const char* name) noexcept {
    constexpr std::array OTHERS = {"password", "proxy_userId", "proxyUserName", "webSocketUrl"};
    const auto isMeant = [name](const char* secret) { return isAlike(name, secret); };
    return name != nullptr &&
           (std::ranges::any_of(SENSITIVE_PROPERTIES, isMeant) || std::ranges::any_of(OTHERS, isMeant));
}

bool getNextKeyValuePair(const char* text, std::size_t& consumed, char* keyBuffer, std::size_t keySize,
                         char* valueBuffer, std::size_t valueSize, bool* keyTooLong) noexcept {
    if (keyTooLong != nullptr) {
        *keyTooLong = false;
    }
    if (text == nullptr || keyBuffer == nullptr || valueBuffer == nullptr) {
        return false;
    }

    std::string_view rest = text + std::strspn(text, "; ");
    const std::size_t keyLength = rest.find('=');
    if (keyLength == NOT_FOUND) {
        return false;
    }
    if (keyLength >= keySize) {
        if (keyTooLong != nullptr) {
            *keyTooLong = true;
        }
        return false;
    }
    store(removeTrailingBlanks(rest.substr(0, keyLength)), keyBuffer);

    rest = removeLeadingBlanks(rest.substr(keyLength + 1));
    if (rest.empty()) {
        return false;
    }
    const std::optional<std::string_view> value = takeValue(rest);
    if (!value || value->size() >= valueSize) {
        return false;
    }
    store(removeBraces(removeTrailingBlanks(*value)), valueBuffer);
    consumed = static_cast<std::size_t>(rest.data() - text);
    return true;
}

bool validateBoolPropertySetting(const char* text) noexcept {
    return isOneOf(text, TRUE_WORDS) || isOneOf(text, FALSE_WORDS);
}

bool getBoolPropertyValue(const char* text, bool defaultValue) noexcept {
    return text == nullptr ? defaultValue : isOneOf(text, TRUE_WORDS);
}

bool isFalsePropertyValue(const char* text) noexcept {
    return isOneOf(text, FALSE_WORDS);
}

bool validateAndGetBoolPropertyValue(const char* text, bool& valid) noexcept {
    valid = validateBoolPropertySetting(text);
    return isOneOf(text, TRUE_WORDS);
}

}  // namespace InterfacesCommon
