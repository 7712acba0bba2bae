#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/sstream.hpp"

namespace Network {
namespace {

using std::string_view;
using zemtc::ascii::isDigit;
using zemtc::ascii::toLower;

constexpr std::size_t NOT_FOUND = string_view::npos;
constexpr string_view WEB_SOCKET_PREFIX = "ws://";
constexpr std::size_t MAX_PORT_TEXT_LENGTH = 36;
constexpr int MAX_PORT = 65535;

// The character classes are those of ASCII, whatever the locale.

constexpr bool isSpace(char character) noexcept {
    return character == ' ' || (character >= '\t' && character <= '\r');
}

constexpr bool isDigitOrLetterUpTo(char lastLetter, char character) noexcept {
    return isDigit(character) || (toLower(character) >= 'a' && toLower(character) <= lastLetter);
}

/// `std::all_of` over a text.
bool consistsOf(string_view text, auto isAllowed) noexcept {
    return std::all_of(text.begin(), text.end(), isAllowed);
}

bool isAscii(string_view text) noexcept {
    return consistsOf(text, [](unsigned char byte) { return byte >= 1 && byte <= 127; });
}

string_view viewOf(const char* text, std::size_t length) noexcept {
    return text != nullptr ? string_view(text, length) : string_view();
}

string_view withoutLeadingSpace(string_view text) noexcept {
    while (!text.empty() && isSpace(text.front())) {
        text.remove_prefix(1);
    }
    return text;
}

string_view trimmed(string_view text) noexcept {
    while (!text.empty() && isSpace(text.back())) {
        text.remove_suffix(1);
    }
    return withoutLeadingSpace(text);
}

std::ptrdiff_t countOf(char character, string_view text) noexcept {
    return std::count(text.begin(), text.end(), character);
}

/// The address may be followed by a zone ("%eth0") and a prefix length ("/64"), in either order.
bool isIPv6Literal(string_view host) noexcept {
    const string_view address = host.substr(0, host.find_first_of("%/"));
    const string_view suffix = host.substr(address.size());
    return consistsOf(address, [](char c) { return isDigitOrLetterUpTo('f', c) || c == '.' || c == ':'; }) &&
           consistsOf(suffix, [](char c) { return isDigitOrLetterUpTo('z', c) || c == ':' || c == '%' || c == '/'; }) &&
           countOf('%', suffix) <= 1 && countOf('/', suffix) <= 1;
}

bool isHostName(string_view host) noexcept {
    return !host.empty() && consistsOf(host, [](char c) {
        return isDigitOrLetterUpTo('z', c) || c == '-' || c == '_' || c == '.' || c == ':';
    });
}

bool isValidHost(string_view host) noexcept {
    return countOf(':', host) >= 2 ? isIPv6Literal(host) : isHostName(host);
}

struct PortText {
    std::uint16_t port = 0;  ///< 0 without a number in range.
    bool wellFormed = false;
};

/// Reads the number as `strtol` would: after whitespace and a sign, up to the first other character.
PortText readPort(string_view text) noexcept {
    text = text.substr(0, MAX_PORT_TEXT_LENGTH);
    string_view rest = withoutLeadingSpace(text);
    const bool startsWithSpace = rest.size() != text.size();
    if (rest.starts_with('+')) {
        rest.remove_prefix(1);
    }
    int number = 0;
    for (; !rest.empty() && isDigit(rest.front()); rest.remove_prefix(1)) {
        number = number * 10 + (rest.front() - '0');
        if (number > MAX_PORT) {
            return {};
        }
    }
    return {static_cast<std::uint16_t>(number), number != 0 && !startsWithSpace && consistsOf(rest, isSpace)};
}

bool splitAddress(string_view text, string_view& host, std::uint16_t& port) noexcept {
    string_view rest;
    if (const std::size_t bracket = text.rfind(']'); text.starts_with('[') && bracket != NOT_FOUND) {
        host = text.substr(1, bracket - 1);
        rest = text.substr(bracket + 1);
    } else if (!text.empty()) {
        host = countOf(':', text) == 1 ? text.substr(0, text.find(':')) : text;
        rest = text.substr(host.size());
    }
    if (rest.empty()) {
        return isValidHost(host);
    }
    if (!rest.starts_with(':')) {
        return false;
    }
    const PortText portText = readPort(rest.substr(1));
    port = portText.port;
    return portText.wellFormed && isValidHost(host);
}

bool hasWebSocketPrefix(string_view text) noexcept {
    const string_view start = trimmed(text).substr(0, WEB_SOCKET_PREFIX.size());
    return isAscii(text) && std::equal(start.begin(), start.end(), WEB_SOCKET_PREFIX.begin(), WEB_SOCKET_PREFIX.end(),
                                       [](char given, char expected) { return toLower(given) == expected; });
}

/// `text` is what follows the prefix.
bool splitWebSocketAddress(string_view text, string_view& host, int& port, string_view& path) noexcept {
    const bool inBrackets = text.starts_with('[');
    if (inBrackets) {
        text.remove_prefix(1);
    }
    const std::size_t hostEnd = text.find(inBrackets ? ']' : ':');
    if (hostEnd == NOT_FOUND || hostEnd == 0) {
        return false;
    }
    host = text.substr(0, hostEnd);

    const string_view rest = text.substr(inBrackets ? hostEnd + 1 : hostEnd);
    const std::size_t slash = rest.find('/');
    if (!rest.starts_with(':') || slash == NOT_FOUND) {
        return false;
    }
    path = rest.substr(slash);

    const PortText portText = readPort(rest.substr(1, slash - 1));
    if (portText.wellFormed) {
        port = portText.port;
    }
    return portText.wellFormed;
}

void handOut(string_view view, const char*& text, std::uint32_t& length) noexcept {
    text = view.data();
    length = static_cast<std::uint32_t>(view.size());
}

}  // namespace

bool SplitAddressStr(const char* text, std::size_t length, const char*& host, std::uint32_t& hostLength,
                     std::uint16_t& port) noexcept {
    string_view hostView = "";
    port = 0;
    const bool wellFormed = splitAddress(trimmed(viewOf(text, length)), hostView, port);
    handOut(hostView, host, hostLength);
    return wellFormed;
}

bool SplitAddressStr(const char* text, std::size_t length, zemtc::string& host, std::uint16_t& port) {
    const char* hostText = nullptr;
    std::uint32_t hostLength = 0;
    const bool wellFormed = SplitAddressStr(text, length, hostText, hostLength, port);
    host.assign(hostText, hostLength);
    return wellFormed;
}

bool CombineAddressStrAndPort(const char* host, std::size_t length, int port, zemtc::ostream& stream) {
    const string_view name = trimmed(viewOf(host, length));
    if (name.empty()) {
        return false;
    }

    const bool needsBrackets = name.find(':') != NOT_FOUND && !name.starts_with('[');
    const string_view written = name.substr(0, name.find('\0'));
    if (needsBrackets) {
        stream << '[';
    }
    stream.write(written.data(), static_cast<zemtc::streamsize>(written.size()));
    if (needsBrackets) {
        stream << ']';
    }

    if (port < 0 || port > MAX_PORT) {
        return false;
    }
    if (port == 0) {
        return isAscii(name);
    }
    stream << ':' << port;
    return isAscii(name) && (!name.starts_with('[') || name.ends_with(']'));
}

bool CombineAddressStrAndPort(const char* host, std::size_t length, int port, zemtc::string& text) {
    zemtc::ostringstream stream(text.get_allocator());
    stream.exceptions(zemtc::ios_base::badbit);
    const bool wellFormed = CombineAddressStrAndPort(host, length, port, stream);
    text = stream.rdbuf()->str(text.get_allocator());
    return wellFormed;
}

bool isWebSocketAddressPrefix(const char* text, std::size_t length) noexcept {
    return hasWebSocketPrefix(viewOf(text, length));
}

bool SplitWebSocketAddressStr(const char* text, std::size_t length, const char*& host, std::uint32_t& hostLength,
                              int& port, const char*& path, std::uint32_t& pathLength) noexcept {
    const string_view address = trimmed(viewOf(text, length));
    string_view hostView = "";
    string_view pathView = "";
    port = 0;
    const bool wellFormed = hasWebSocketPrefix(address) &&
                            splitWebSocketAddress(address.substr(WEB_SOCKET_PREFIX.size()), hostView, port, pathView);
    handOut(hostView, host, hostLength);
    handOut(pathView, path, pathLength);
    return wellFormed;
}

bool getIPv6MappedStr(const char* address, zemtc::string& mapped, bool hasPort) {
    zemtc::string host(mapped.get_allocator());
    std::uint16_t port = 0;
    if (address == nullptr || !SplitAddressStr(address, std::strlen(address), host, port) || (port != 0) != hasPort) {
        return false;
    }

    addrinfo hints{};
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    char service[sizeof "65535"];
    BasisClient::snprintf(service, sizeof service, "%d", port);
    addrinfo* first = nullptr;
    if (::getaddrinfo(host.c_str(), service, &hints, &first) != 0) {
        return false;
    }
    const AddrInfoList owner(first);
    if (first == nullptr || first->ai_family != AF_INET) {
        return false;
    }

    sockaddr_in found{};
    std::memcpy(&found, first->ai_addr, sizeof found);
    char text[INET6_ADDRSTRLEN] = "::ffff:";
    ::inet_ntop(AF_INET, &found.sin_addr, text + std::strlen(text), INET_ADDRSTRLEN);
    return CombineAddressStrAndPort(text, std::strlen(text), port, mapped);
}

}  // namespace Network
