#include "Interfaces/Corvane/impl/support/Address.hpp"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/runtime/Factory.hpp"
#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"
#include "Interfaces/Corvane/impl/support/AddrInfoList.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"

namespace Network {
namespace {

using InterfacesCommon::TracedCall;
using Resolve = Address::Resolve;

struct Preference {
    Resolve value;
    const char* name;
    int familyAskedFor;
    int familyFirst;
    bool onlyOne;
};

// clang-format off
constexpr Preference PREFERENCES[] = {
    {Resolve::FirstPreferIPv4, "FirstPreferIPv4", AF_UNSPEC, AF_INET,   true},
    {Resolve::FirstPreferIPv6, "FirstPreferIPv6", AF_UNSPEC, AF_INET6,  true},
    {Resolve::All,             "All",             AF_UNSPEC, AF_UNSPEC, false},
    {Resolve::IPv4First,       "IPv4First",       AF_UNSPEC, AF_INET,   false},
    {Resolve::IPv6First,       "IPv6First",       AF_UNSPEC, AF_INET6,  false},
    {Resolve::IPv4Only,        "IPv4Only",        AF_INET,   AF_UNSPEC, false},
    {Resolve::IPv6Only,        "IPv6Only",        AF_INET6,  AF_UNSPEC, false},
};
// clang-format on

Preference rowOf(Resolve value) noexcept {
    for (const Preference& row : PREFERENCES) {
        if (row.value == value) {
            return row;
        }
    }
    return {value, "Unknown resolveHostName", AF_UNSPEC, AF_UNSPEC, false};
}

Address::SockAddr bytesOf(const sockaddr* address, std::size_t length, zemtc::allocator& allocator) {
    const auto* const bytes = reinterpret_cast<const unsigned char*>(address);
    return {bytes, bytes + length, allocator};
}

/// An aligned copy of the start of an address; what is missing reads as 0.
template <class Layout>
Layout readAs(const void* address, std::size_t length) noexcept {
    Layout copy{};
    if (length != 0) {
        std::memcpy(&copy, address, std::min(length, sizeof copy));
    }
    return copy;
}

/// An IPv6 address may come in its brackets, as it is written in front of a port.
std::string_view withoutBrackets(const char* host) noexcept {
    std::string_view name = host != nullptr ? host : "";
    if (name.starts_with('[') && name.ends_with(']')) {
        name.remove_prefix(1);
        name.remove_suffix(1);
    }
    return name;
}

zemtc::string numericTextOf(const void* address, std::size_t length, zemtc::allocator& allocator) {
    char text[INET6_ADDRSTRLEN] = "";
    if (const int family = readAs<sockaddr>(address, length).sa_family; family == AF_INET) {
        const in_addr number = readAs<sockaddr_in>(address, length).sin_addr;
        ::inet_ntop(family, &number, text, sizeof text);
    } else if (family == AF_INET6) {
        const in6_addr number = readAs<sockaddr_in6>(address, length).sin6_addr;
        ::inet_ntop(family, &number, text, sizeof text);
    }
    return {text, allocator};
}

}  // namespace

Resolve Address::ResolveStringToEnum(const char* text) noexcept {
    for (const Preference& row : PREFERENCES) {
        if (text != nullptr && BasisClient::strcasecmp(text, row.name) == 0) {
            return row.value;
        }
    }
    return Resolve::IPv4First;
}

const char* Address::EnumToResolveString(Resolve preference) noexcept {
    return rowOf(preference).name;
}

Address::Address(const Corvane::RuntimeItem& item, Resolve preference, const char* host, std::uint16_t port,
                 const Corvane::TracerSource* tracerSource)
    : m_runtimeItem(item),
      m_current(item.getAllocator()),
      m_host(withoutBrackets(host), item.getAllocator()),
      m_remaining(item.getAllocator()),
      m_tracerSource(tracerSource) {
    const TracedCall call(streamerOf(m_tracerSource), "Address::Address", this);
    zemtc::allocator& allocator = item.getAllocator();
    const Preference rule = rowOf(preference);

    addrinfo hints{};
    hints.ai_family = rule.familyAskedFor;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    char service[sizeof "65535"];
    BasisClient::snprintf(service, sizeof service, "%d", port);

    const zemtc::auto_ptr<AddrInfoList> list(
        item.getRuntime().getFactory().createAddrInfoList(allocator, m_host.c_str(), service, &hints), allocator);
    zemtc::vector<addrinfo> entries(allocator);
    list->swap(entries);
    if (entries.empty()) {
        AddrInfoList::throwLookupError(m_host.c_str(), EAI_NONAME);
    }

    if (zemtc::ostream* trace = debugTrace()) {
        *trace << "OS RESOLVING HOST NAME: " << m_host << zemtc::endl;
    }
    for (const addrinfo& entry : entries) {
        traceResolve(entry);
    }
    if (zemtc::ostream* trace = debugTrace()) {
        *trace << "APPLYING resolveHostName PREFERENCE: " << rule.name << zemtc::endl;
    }

    select(entries, rule.familyFirst);
    resolveNext();
    if (rule.onlyOne) {
        m_remaining.clear();
        m_addressCount = 1;
    }
    if (zemtc::ostream* trace = debugTrace()) {
        *trace << "RESOLVED ADDRESS COUNT: " << m_addressCount << zemtc::endl;
    }
}

Address::Address(const Corvane::RuntimeItem& item, const sockaddr* address, std::size_t length,
                 const Corvane::TracerSource* tracerSource)
    : m_runtimeItem(item),
      m_current(bytesOf(address, length, item.getAllocator())),
      m_host(getAddressName()),
      m_remaining(item.getAllocator()),
      m_tracerSource(tracerSource) {}

void Address::select(const zemtc::vector<addrinfo>& entries, int preferredFamily) {
    for (const bool preferred : {true, false}) {
        for (const addrinfo& entry : entries) {
            if ((preferredFamily != AF_UNSPEC && entry.ai_family == preferredFamily) == preferred) {
                m_remaining.push_back(bytesOf(entry.ai_addr, entry.ai_addrlen, m_runtimeItem.getAllocator()));
                ++m_addressCount;
            }
        }
    }
}

bool Address::resolveNext() {
    const TracedCall call(streamerOf(m_tracerSource), "Address::resolveNext", this);
    if (m_remaining.empty()) {
        if (zemtc::ostream* trace = debugTrace()) {
            *trace << "NO ADDRESS SELECTED FOR " << m_host << zemtc::endl;
        }
        return false;
    }
    m_current = std::move(m_remaining.front());
    m_remaining.pop_front();
    if (zemtc::ostream* trace = debugTrace()) {
        *trace << "SELECTED ADDRESS FOR " << m_host << ": " << getAddressName() << zemtc::endl;
    }
    return true;
}

zemtc::string Address::getAddressName() const {
    return numericTextOf(m_current.data(), m_current.size(), m_runtimeItem.getAllocator());
}

std::uint16_t Address::getAddressPort() const noexcept {
    switch (getFamily()) {
    case AF_INET: return ntohs(readAs<sockaddr_in>(m_current.data(), m_current.size()).sin_port);
    case AF_INET6: return ntohs(readAs<sockaddr_in6>(m_current.data(), m_current.size()).sin6_port);
    default: return 0;
    }
}

int Address::getFamily() const noexcept {
    return readAs<sockaddr>(m_current.data(), m_current.size()).sa_family;
}

void Address::traceResolve(const addrinfo& entry) const {
    const TracedCall call(streamerOf(m_tracerSource), "Address::traceResolve", this);
    if (zemtc::ostream* trace = debugTrace()) {
        *trace << "getaddrinfo RESOLVED ADDRESS: "
               << numericTextOf(entry.ai_addr, entry.ai_addrlen, m_runtimeItem.getAllocator()) << zemtc::endl;
    }
}

zemtc::ostream* Address::debugTrace() const {
    return traceStream(m_tracerSource, Corvane::Channel::METHOD_INFO);
}

}  // namespace Network
