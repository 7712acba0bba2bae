#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <limits>
#include <string_view>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/settings/MalformedText.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/ostream.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::DistributionMode;
using enum Corvane_StringEncodingType::Encoding;

constexpr std::string_view SESSION_VARIABLE_PREFIX = "SESSIONVARIABLE:";

constexpr struct {
    const char* alias;
    const char* original;
} ALIASES[] = {
    {"proxyHostName", "proxy_host"},
    {"proxyPort", "proxy_port"},
    {"proxyUserName", "proxy_userId"},
    {"proxyPassword", "proxy_password"},
    {"proxyTvwAccount", "proxy_tvw_account"},
    {"staleParameterReexecute", "stale_parameter_reexecute"},
    {"cseKeyStorePassword", "clientside_encryption_keyStore_password"},
    {"cseKeyStoreFileName", "clientside_encryption_keyStore_fileName"},
    {"cseAlterTableBatchSize", "clientside_encryption_alter_table_batchSize"},
};

/// A mode is written with its first name.
constexpr struct {
    const char* name;
    DistributionMode mode;
} DISTRIBUTION_MODES[] = {
    {"CONNECTION", DistributionMode::CONNECTION},
    {"STATEMENT", DistributionMode::STATEMENT},
    {"STATEMENT_ONLY", DistributionMode::STATEMENT},
    {"ALL", DistributionMode::ALL},
};

bool isNullOrEmpty(const char* key) noexcept {
    return key == nullptr || *key == '\0';
}

/// Null for a property of which a part may be used.
const char* malformedMarkOf(const char* key) noexcept {
    const char* const original = ConnectProperties::findOriginalKeyFromAlias(key);
    for (const WholeProperty& each : WHOLE_PROPERTIES) {
        if (key != nullptr && BasisClient::strcasecmp(original != nullptr ? original : key, each.key) == 0) {
            return each.malformedMark;
        }
    }
    return nullptr;
}

}  // namespace

EncodedString ConnectProperties::storedKey(const char* key, bool raw) const {
    if (raw) {
        return {key, Ascii, getAllocator()};
    }
    std::size_t length = 0;
    findSessionVariable(key, length);
    zemtc::string normalised(key, getAllocator());
    char* const first = normalised.begin();
    std::transform(first, first + length, first, zemtc::ascii::toUpper);
    return {normalised, getAllocator()};
}

EncodedString ConnectProperties::storedValue(const char* key, const EncodedString& value, bool raw) const {
    EncodedString stored(getAllocator(), value.isSecure() || InterfacesCommon::isSecretProperty(key));
    const bool wide = support::UC::terminatorSize(value.encoding()) > 1;
    if (raw || !wide || value.isEmpty() || !value.convert(stored, UTF8)) {
        stored = value;
    }
    return stored;
}

void ConnectProperties::setProperty(const char* key, const EncodedString& value, bool raw) {
    if (key == nullptr) {
        return;
    }
    const char* const original = raw ? nullptr : findOriginalKeyFromAlias(key);
    const EncodedString stored = storedValue(key, value, raw);
    const auto [entry, isNew] = m_entries.insert(storedKey(original != nullptr ? original : key, raw), stored);
    if (isNew) {
        return;
    }
    if (stored.isNull()) {
        entry->second.clear(Ascii);
    } else {
        entry->second = stored;
    }
}

void ConnectProperties::setProperty(const char* key, const char* value, long long length, Encoding encoding, bool raw,
                                    bool eraseIfEmpty) {
    EncodedString text(getAllocator(), InterfacesCommon::isSecretProperty(key));
    if (value != nullptr) {
        text.set(value, length, encoding);
    }
    const char* const mark = raw ? nullptr : malformedMarkOf(key);
    if (eraseIfEmpty && text.isEmpty()) {
        erase(key);
    } else {
        setProperty(key, text, raw);
    }
    if (mark != nullptr) {
        isMalformed(value, length, encoding) ? put(mark, "1") : erase(mark);
    }
}

void ConnectProperties::setProperty(const char* key, const char* value, Encoding encoding, bool raw,
                                    bool eraseIfEmpty) {
    if (!isNullOrEmpty(key)) {
        setProperty(key, value, EncodedString::ZERO_TERMINATED, encoding, raw, eraseIfEmpty);
    }
}

void ConnectProperties::setUIntProperty(const char* key, std::uint64_t value) {
    char digits[std::numeric_limits<std::uint64_t>::digits10 + 2] = {};
    std::to_chars(digits, std::end(digits) - 1, value);
    put(key, digits);
}

void ConnectProperties::put(const char* key, const char* value) {
    setProperty(key, value, Ascii, false, true);
}

const EncodedString* ConnectProperties::findValue(const char* key, bool raw) const {
    if (key == nullptr) {
        return nullptr;
    }
    const auto found = m_entries.find(storedKey(key, raw));
    return found != m_entries.end() ? &found->second : nullptr;
}

const char* ConnectProperties::getProperty(const char* key, const char* defaultValue, bool raw) const {
    if (isNullOrEmpty(key)) {
        return defaultValue;
    }
    const EncodedString* value = findValue(key, raw);
    if (value == nullptr && !raw) {
        value = findValue(findOriginalKeyFromAlias(key), raw);
    }
    if (value == nullptr) {
        return defaultValue;
    }
    return value->isEmpty() ? nullptr : value->buffer();
}

const char* ConnectProperties::get(const char* key, const char* defaultValue) const {
    return getProperty(key, defaultValue, false);
}

bool ConnectProperties::getBooleanProperty(const char* key, bool defaultValue) const {
    return InterfacesCommon::getBoolPropertyValue(getProperty(key, nullptr, false), defaultValue);
}

std::uint32_t ConnectProperties::getUInt4Property(const char* key, std::uint32_t defaultValue) const {
    const char* const text = getProperty(key, nullptr, false);
    return text != nullptr ? static_cast<std::uint32_t>(std::strtoull(text, nullptr, 10)) : defaultValue;
}

bool ConnectProperties::isPropertySetExplicitlyFalse(const char* key) const {
    return InterfacesCommon::isFalsePropertyValue(getProperty(key, nullptr, false));
}

bool ConnectProperties::containsProperty(const char* key, bool raw) const {
    return !isNullOrEmpty(key) && findValue(key, raw) != nullptr;
}

void ConnectProperties::erase(const char* key) {
    if (const char* const mark = malformedMarkOf(key)) {
        m_entries.erase(storedKey(mark, false));
    }
    if (isNullOrEmpty(key) || m_entries.erase(storedKey(key, false)) != 0) {
        return;
    }
    if (const char* const original = findOriginalKeyFromAlias(key)) {
        m_entries.erase(storedKey(original, false));
    }
}

void ConnectProperties::eraseRaw(const char* key) {
    m_entries.erase(storedKey(key, true));
}

void ConnectProperties::clear() {
    m_entries.clear();
}

void ConnectProperties::trace(zemtc::ostream& stream) const {
    for (const auto& [key, value] : m_entries) {
        stream << "  " << key << ": ";
        if (InterfacesCommon::isSecretProperty(key.buffer())) {
            stream << "***";
        } else if (!value.isEmpty()) {
            stream << value;
        }
        stream << zemtc::endl;
    }
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const ConnectProperties& properties) {
    properties.trace(stream);
    return stream;
}

int ConnectProperties::findSessionVariable(const char* key, std::size_t& length) noexcept {
    const std::string_view text = key != nullptr ? key : "";
    const bool found = zemtc::ascii::startsWithIgnoringCase(text, SESSION_VARIABLE_PREFIX);
    length = found ? SESSION_VARIABLE_PREFIX.size() : text.size();
    return found ? 0 : 1;
}

const char* ConnectProperties::findOriginalKeyFromAlias(const char* key) noexcept {
    for (const auto& [alias, original] : ALIASES) {
        if (key != nullptr && BasisClient::strcasecmp(key, alias) == 0) {
            return original;
        }
    }
    return nullptr;
}

DistributionMode ConnectProperties::StringToDistributionMode(const char* text) noexcept {
    for (const auto& [name, mode] : DISTRIBUTION_MODES) {
        if (text != nullptr && BasisClient::strcasecmp(text, name) == 0) {
            return mode;
        }
    }
    return DistributionMode::OFF;
}

const char* ConnectProperties::DistributionModeToString(DistributionMode mode) noexcept {
    for (const auto& row : DISTRIBUTION_MODES) {
        if (row.mode == mode) {
            return row.name;
        }
    }
    return "OFF";
}

}  // namespace Corvane
