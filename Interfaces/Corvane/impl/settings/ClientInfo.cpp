#include "Interfaces/Corvane/impl/settings/ClientInfo.hpp"

#include <array>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string_view>

#include "BasisClient/StringUtil.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "zemt/string.hpp"
#include "zemt/throw.hpp"

namespace Corvane {
namespace {

using enum Corvane_StringEncodingType::Encoding;

constexpr std::string_view TEST_ALL_KEY = "TEST_ALL_CORVANE_PCONN";
constexpr std::string_view FORCED_SITE_KEY = "FORCE_ROUTE_TO_SITE";
constexpr long long NULL_DATA = -1;

/// The value of a setting as a terminated ASCII text; empty when it can't be converted or is too long.
std::array<char, 64> settingText(const EncodedString& value) {
    std::array<char, 64> text = {};
    if (value.convert(text.data(), Ascii, text.size(), nullptr, true) != CORVANE_OK) {
        text.front() = '\0';
    }
    return text;
}

/// Whether the first word of `text` is "0". That tells the site 0 from a text without a number.
bool isPlainZero(const char* text) noexcept {
    constexpr const char* BLANKS = " \t\n\v\f\r";
    const char* const word = text + std::strspn(text, BLANKS);
    return *word == '0' && std::strcspn(word, BLANKS) == 1;
}

Corvane_Retcode copyOut(const EncodedString& text, char* buffer, long long* length, long long size,
                        Corvane_StringEncodingType::Encoding encoding, bool terminate) {
    if (!text.isEmpty()) {
        return text.convert(buffer, encoding, size, length, terminate);
    }
    if (length != nullptr) {
        *length = NULL_DATA;
    }
    return CORVANE_OK;
}

}  // namespace

void ClientInfo::setProperty(const char* key, const char* value, Encoding encoding) {
    applyEntry(key, value, EncodedString::ZERO_TERMINATED, encoding, key != nullptr && *key != '\0');
}

void ClientInfo::setProperty(const char* key, const char* value, long long length, Encoding encoding) {
    applyEntry(key, value, length, encoding, true);
}

void ClientInfo::applyEntry(const char* key, const char* value, long long length, Encoding encoding, bool store) {
    if (key == nullptr || isOverlappingSetPassport(key)) {
        return;
    }
    if (key == TEST_ALL_KEY) {
        const auto text = settingText(EncodedString(value, length, encoding, getAllocator()));
        m_testAllPhysicalConnections = InterfacesCommon::getBoolPropertyValue(text.data(), false);
        return;
    }
    if (key == FORCED_SITE_KEY) {
        setForceRoutedSite(value, length, encoding);
    }
    if (store) {
        if (m_owner != nullptr) {
            m_owner->forgetReportedVariable(key);
        }
        ConnectProperties::setProperty(key, value, length, encoding, true, false);
    }
    if (m_owner != nullptr) {
        m_owner->signalChangeOfClientInfo();
    }
}

Corvane_Retcode ClientInfo::getProperty(const char* key, char* buffer, long long* length, long long size,
                                        Encoding encoding, bool terminate) const {
    const EncodedString* const value = findValue(key, true);
    return value != nullptr ? copyOut(*value, buffer, length, size, encoding, terminate) : CORVANE_NO_DATA_FOUND;
}

Corvane_Retcode ClientInfo::getKey(int index, char* buffer, long long* length, long long size, Encoding encoding,
                                   bool terminate) const {
    if (index < 0 || index >= getKeyCount()) {
        return CORVANE_NO_DATA_FOUND;
    }
    return copyOut(std::next(begin(), index)->first, buffer, length, size, encoding, terminate);
}

zemtc::string ClientInfo::getCESU8Property(const char* key) const {
    zemtc::string text(getAllocator());
    const EncodedString* const value = findValue(key, true);
    if (value == nullptr || value->isEmpty()) {
        text.assign("Unknown");
    } else if (value->encoding() == Ascii) {
        text.assign(value->buffer());
    } else {
        value->convert(text, CESU8);
    }
    return text;
}

void ClientInfo::clear() {
    ConnectProperties::clear();
    m_allocationFailed = false;
}

void ClientInfo::setForceRoutedSite(const char* value, long long length, Encoding encoding) {
    m_forcedRouteSite = NO_FORCED_SITE;
    const auto text = settingText(EncodedString(value, length, encoding, getAllocator()));
    const auto site = static_cast<std::uint32_t>(std::strtoll(text.data(), nullptr, 10));
    if (site == 0 ? isPlainZero(text.data()) : site < NO_FORCED_SITE) {
        m_forcedRouteSite = static_cast<std::uint8_t>(site);
    }
}

void ClientInfo::requireAllEntries() const {
    if (m_allocationFailed) {
        throw_zemt_bad_allocation(__FILE__, __LINE__);
    }
}

bool ClientInfo::isOverlappingSetPassport(const char* key) const {
    return m_passportOverlapCheck && key != nullptr && BasisClient::strcasecmp(key, PASSPORT_KEY) == 0 &&
           m_owner != nullptr && m_owner->isPassportSet();
}

}  // namespace Corvane
