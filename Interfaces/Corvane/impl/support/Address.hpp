#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "zemt/list.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

struct addrinfo;
struct sockaddr;

namespace Corvane {
class TracerSource;
}

namespace Network {

/// The socket addresses of a host and port, in the order in which a connect tries them. One of them is always the
/// current one.
class Address {
public:
    /// Which of a host's addresses are tried, and which first: the connect property "resolveHostName".
    enum class Resolve : std::int32_t {
        FirstPreferIPv4 = 0,  ///< Only one: the first of that family, else the first of any.
        FirstPreferIPv6 = 1,
        All = 2,  ///< In the order of the look-up.
        IPv4First = 3,
        IPv6First = 4,
        IPv4Only = 5,
        IPv6Only = 6,
    };

    /// The bytes of a `sockaddr`, as the system gave them.
    using SockAddr = zemtc::vector<unsigned char>;

    /// Ignores case. An unknown text is `IPv4First`.
    static Resolve ResolveStringToEnum(const char* text) noexcept;
    static const char* EnumToResolveString(Resolve preference) noexcept;

    /// Looks the host up through the runtime's factory, and raises its errors. An IPv6 address may stand in brackets.
    /// `tracerSource` may be null.
    Address(const Corvane::RuntimeItem& item, Resolve preference, const char* host, std::uint16_t port,
            const Corvane::TracerSource* tracerSource);
    /// Copies one known address. Its count is 0.
    Address(const Corvane::RuntimeItem& item, const sockaddr* address, std::size_t length,
            const Corvane::TracerSource* tracerSource);

    /// Makes the next address the current one. False, and no change, when there is none.
    bool resolveNext();

    /// The number of addresses at the start, the current one included.
    std::uint32_t getAddressCount() const noexcept { return m_addressCount; }

    /// The name that was looked up, without brackets, or the numeric text of a known address.
    zemtc::string getHost() const { return m_host; }

    // Of the current address. Name and port are empty and 0 for a family other than IPv4 and IPv6.

    /// The numeric text, without brackets.
    zemtc::string getAddressName() const;
    std::uint16_t getAddressPort() const noexcept;
    std::uint16_t getPort() const noexcept { return getAddressPort(); }
    int getFamily() const noexcept;
    /// For system calls. To read its fields, copy it first.
    const sockaddr* getSockAddr() const noexcept { return reinterpret_cast<const sockaddr*>(m_current.data()); }
    std::uint32_t getSockAddrLength() const noexcept { return static_cast<std::uint32_t>(m_current.size()); }

private:
    void select(const zemtc::vector<addrinfo>& entries, int preferredFamily);
    void traceResolve(const addrinfo& entry) const;
    zemtc::ostream* debugTrace() const;

    Corvane::RuntimeItem m_runtimeItem;
    SockAddr m_current;
    zemtc::string m_host;
    zemtc::list<SockAddr> m_remaining;
    std::uint32_t m_addressCount = 0;
    const Corvane::TracerSource* m_tracerSource;
};

}  // namespace Network
