#include "Interfaces/node/src_napi/connection_string.hpp"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "Interfaces/node/src_napi/utils.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/impl/write_integer.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using zemtc::ascii::removeBlanks;
using zemtc::ascii::removeLeadingBlanks;

constexpr std::size_t npos = std::string_view::npos;

/// Without the first and the last character.
std::string_view inner(std::string_view text) {
    return text.size() < 2 ? std::string_view() : text.substr(1, text.size() - 2);
}

std::string_view removeCurlyBrackets(std::string_view text) {
    return text.starts_with('{') ? inner(text) : text;
}

bool startsWithQuote(std::string_view text) {
    return text.starts_with('"') || text.starts_with('\'');
}

/// Where the pair ends whose value begins at `start`: at its ";" or the end of the text. Nothing if it is malformed.
std::optional<std::size_t> findEndOfValue(std::string_view text, std::size_t start) {
    const std::string_view value = removeLeadingBlanks(text.substr(start));
    const std::size_t separator = value.find(';');
    std::size_t closing = 0;
    if (startsWithQuote(value)) {
        closing = value.find(value.front(), 1);
    } else if (separator == npos) {
        return text.size();
    } else if (value.substr(0, separator).find('{') == npos) {
        return text.size() - value.size() + separator;
    } else {
        closing = value.find('}');
    }
    if (closing == npos) {
        return std::nullopt;
    }
    const std::string_view rest = removeLeadingBlanks(value.substr(closing + 1));
    return rest.empty() || rest.front() == ';' ? std::optional(text.size() - rest.size()) : std::nullopt;
}

/// The value that a well-formed, trimmed text stands for.
std::string_view unquoted(std::string_view written) {
    return removeCurlyBrackets(startsWithQuote(written) ? removeBlanks(inner(written)) : written);
}

bool readsBackAsItself(std::string_view value) {
    return value.find_first_of(";{") == npos && !startsWithQuote(value) && removeBlanks(value).size() == value.size();
}

bool isUnreserved(char character) {
    return zemtc::ascii::isLetterOrDigit(character) || std::string_view("-._~").find(character) != npos;
}

template <class Predicate>
std::string percentEncode(std::string_view text, Predicate isCopied) {
    constexpr const char* kDigits = zemtc::impl::hexCharTableLO();
    std::string encoded;
    for (const char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        if (isCopied(character)) {
            encoded += character;
        } else {
            encoded += {'%', kDigits[byte / 16], kDigits[byte % 16]};
        }
    }
    return encoded;
}

}  // namespace

bool searchAttribute(std::string_view& text, Attribute& attribute, ErrorInfo& error) {
    const std::size_t equals = text.find('=');
    if (text.find_first_not_of("; ") == npos || (equals != npos && !checkKeyLength(text.substr(0, equals), error))) {
        return false;
    }
    const std::size_t start = equals + 1;
    const std::optional<std::size_t> end = equals != npos ? findEndOfValue(text, start) : std::nullopt;
    if (!end) {
        getErrorMsgInvalidConnectionString(error);
        return false;
    }
    if (removeLeadingBlanks(text.substr(start)).empty()) {
        return false;
    }
    attribute.key = removeBlanks(text.substr(0, equals));
    attribute.written = removeBlanks(text.substr(start, *end - start));
    attribute.value = unquoted(attribute.written);
    text.remove_prefix(std::min(*end + 1, text.size()));
    return true;
}

bool checkConnectionString(std::string_view text, ErrorInfo& error) {
    for (Attribute attribute; searchAttribute(text, attribute, error);) {
    }
    return !error.failed();
}

void getErrorMsgInvalidConnectionString(ErrorInfo& error) {
    getErrorMsg(AddonError::InvalidConnectionString, "Invalid connection string.", error);
}

bool checkKeyLength(std::string_view key, ErrorInfo& error) {
    if (key.size() > kLongestConnectionKey) {
        getErrorMsgInvalidConnectionString(error);
        return false;
    }
    return true;
}

std::vector<std::string_view> splitPairs(std::string_view text) {
    std::vector<std::string_view> pairs;
    while (true) {
        std::size_t end = text.find_first_of("=;");
        if (end != npos && text[end] == '=') {
            end = findEndOfValue(text, end + 1).value_or(npos);
        }
        pairs.push_back(text.substr(0, end));
        if (end >= text.size()) {
            return pairs;
        }
        text.remove_prefix(end + 1);
    }
}

bool isSessionVariable(std::string_view key) {
    return startWith(key, "SESSIONVARIABLE:", false);
}

void ConnectionStringWriter::addPair(std::string_view pair) {
    m_text.append(m_first ? "" : ";").append(pair);
    m_first = false;
}

void ConnectionStringWriter::addAttribute(const Attribute& attribute) {
    add(attribute.key, readsBackAsItself(attribute.value) ? attribute.value : attribute.written);
}

void ConnectionStringWriter::addProperty(std::string_view key, std::string_view value) {
    const std::string safeKey = percentEncode(key, [](char character) { return character != ';' && character != '='; });
    if (isPasswordKey(key)) {
        add(safeKey, urlEncode(value));
    } else if (readsBackAsItself(value)) {
        add(safeKey, value);
    } else {
        add(safeKey, '{' + (value.find('}') == npos ? std::string(value) : urlEncode(value)) + '}');
    }
}

void ConnectionStringWriter::add(std::string_view key, std::string_view value) {
    addPair(key);
    m_text.append("=").append(value);
}

std::string urlEncode(std::string_view text) {
    return percentEncode(text, isUnreserved);
}

std::string urlDecode(std::string_view text) {
    std::string decoded;
    for (std::size_t index = 0; index < text.size(); ++index) {
        if (text[index] == '%' && index + 2 < text.size()) {
            const char digits[] = {text[index + 1], text[index + 2], '\0'};
            decoded += static_cast<char>(std::strtol(digits, nullptr, 16));
            index += 2;
        } else {
            decoded += text[index];
        }
    }
    return decoded;
}

bool isConnPropPairUidOrPwd(std::string_view pair, std::string& uid, std::string& pwd) {
    const std::size_t equals = pair.find('=');
    const std::string_view key = removeBlanks(keyOfPair(pair));
    const bool isUid = compareString(key, "uid", false);
    if (equals == npos || (!isUid && !compareString(key, "pwd", false))) {
        return false;
    }
    std::string_view value = removeBlanks(pair.substr(equals + 1));
    if (findEndOfValue(pair, equals + 1)) {
        value = unquoted(value);
    }
    if (isUid) {
        uid = value;
    } else {
        pwd = urlDecode(value);
    }
    return true;
}

std::string removeUidPwdFromConnString(std::string_view text, std::string& uid, std::string& pwd) {
    const std::vector<std::string_view> pairs = splitPairs(text);
    if (pairs.size() == 1) {
        return std::string(text);
    }
    ConnectionStringWriter others;
    for (const std::string_view pair : pairs) {
        if (!isConnPropPairUidOrPwd(pair, uid, pwd)) {
            others.addPair(pair);
        }
    }
    return others.text();
}

}  // namespace orvik_talvo_client_2_28_20
