#include "Interfaces/Corvane/impl/settings/ConnectionURI.hpp"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>

#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "interfaces-common/PropertyText.hpp"
#include "zemt/exception.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane {
namespace {

constexpr const char* SOURCE_FILE = "Interfaces/Corvane/impl/ConnectionURI";
constexpr std::size_t NOT_FOUND = std::string_view::npos;
constexpr bool SECURE = true;
/// The encoding in which an `EncodedString` keeps any bytes as they are.
constexpr auto VERBATIM = Corvane_StringEncodingType::Ascii;

/// Takes the text up to the next `separator` from `start` on, and the separator, off the front of `rest`.
std::optional<std::string_view> takeUpTo(std::string_view& rest, char separator, std::size_t start = 0) noexcept {
    const std::size_t end = rest.find(separator, start);
    if (end == NOT_FOUND) {
        return std::nullopt;
    }
    const std::string_view taken = rest.substr(0, end);
    rest.remove_prefix(end + 1);
    return taken;
}

/// A slash between brackets belongs to the address.
std::optional<std::string_view> takeHostPart(std::string_view& rest) noexcept {
    if (!rest.starts_with("//")) {
        return std::nullopt;
    }
    rest.remove_prefix(2);
    return takeUpTo(rest, '/', rest.starts_with('[') ? rest.find(']') : 0);
}

}  // namespace

bool ConnectionURI::NameOrder::operator()(const zemtc::string& left, const zemtc::string& right) const noexcept {
    const auto rank = [](char c) { return static_cast<unsigned char>(zemtc::ascii::toUpper(c)); };
    return std::ranges::lexicographical_compare(left.view(), right.view(), {}, rank, rank);
}

ConnectionURI::ConnectionURI(zemtc::allocator& allocator)
    : m_fullText(allocator, SECURE),
      m_protocol(allocator),
      m_channel(allocator),
      m_hostPart(allocator),
      m_arguments(allocator) {}

ConnectionURI::ConnectionURI(const char* text, zemtc::allocator& allocator) : ConnectionURI(allocator) {
    parse(text);
}

ConnectionURI::ConnectionURI(const ConnectionURI& other, zemtc::allocator& allocator)
    : m_fullText(other.m_fullText, allocator),
      m_protocol(other.m_protocol, allocator),
      m_channel(other.m_channel, allocator),
      m_hostPart(other.m_hostPart, allocator),
      m_arguments(other.m_arguments, allocator) {}

void ConnectionURI::parse(const char* text) {
    if (text == nullptr) {
        throwInvalid("(null pointer)");
    }
    std::string_view rest = text;
    const auto required = [&](std::optional<std::string_view> part) {
        if (!part) {
            throwInvalid(text);
        }
        return *part;
    };
    m_protocol.append(required(takeUpTo(rest, ':')));
    m_channel.append(required(takeUpTo(rest, ':')));
    m_hostPart.assign(required(takeHostPart(rest)));
    parseArguments(rest);
    m_fullText.append(text, VERBATIM, EncodedString::ZERO_TERMINATED);
}

void ConnectionURI::parseArguments(std::string_view list) {
    while (!list.empty()) {
        std::string_view segment = list.substr(0, list.find('&'));
        list.remove_prefix(std::min(segment.size() + 1, list.size()));
        if (const std::optional<std::string_view> name = takeUpTo(segment, '=')) {
            storeArgument(*name, segment);
        } else {
            storeArgument(segment, "");
        }
    }
}

void ConnectionURI::setArgument(const char* name, const char* value) {
    storeArgument(name != nullptr ? name : "", value != nullptr ? value : "");
}

void ConnectionURI::storeArgument(std::string_view name, std::string_view value) {
    zemtc::allocator& allocator = m_arguments.get_allocator();
    zemtc::string key(name, allocator);
    std::ranges::transform(key, key.begin(), zemtc::ascii::toUpper);
    m_arguments[key] = EncodedString(value.data(), static_cast<long long>(value.size()), VERBATIM, allocator, SECURE);
}

void ConnectionURI::throwInvalid(const char* text) const {
    std::string_view rest = text;
    const std::optional<std::string_view> beforeValues = takeUpTo(rest, '=');
    zemtc::string shown(beforeValues.value_or(rest), m_arguments.get_allocator());
    if (beforeValues) {
        shown.append("=***");
    }
    zemtc::tThrow(zemtc::exception(SOURCE_FILE, __LINE__, CORVANE__ERR_CORVANE_INVALID_COMMUNICATIONURI())
                  << zemtc::msgarg_text("uri", shown.c_str()));
}

const char* ConnectionURI::getArgument(const char* name) const noexcept {
    const auto found = m_arguments.find(zemtc::string(zemtc::read_only_literal, name != nullptr ? name : ""));
    return found != m_arguments.end() ? found->second.buffer() : nullptr;
}

bool ConnectionURI::getBooleanArgument(const char* name, bool defaultValue) const noexcept {
    return InterfacesCommon::getBoolPropertyValue(getArgument(name), defaultValue);
}

bool ConnectionURI::getExplicitlyFalseBooleanArgument(const char* name) const noexcept {
    return name != nullptr && InterfacesCommon::isFalsePropertyValue(getArgument(name));
}

std::uint32_t ConnectionURI::getUIntArgument(const char* name, std::uint32_t defaultValue) const noexcept {
    return numberIn(getArgument(name), defaultValue);
}

std::uint32_t ConnectionURI::numberIn(const char* text, std::uint32_t defaultValue) noexcept {
    if (text == nullptr) {
        return defaultValue;
    }
    char* end = nullptr;
    const long long number = std::strtoll(text, &end, 10);
    if (end == text || number < 0) {
        return defaultValue;
    }
    return static_cast<std::uint32_t>(std::min<long long>(number, std::numeric_limits<std::uint32_t>::max()));
}

}  // namespace Corvane
