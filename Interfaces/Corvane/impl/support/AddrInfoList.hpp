#pragma once

#include "zemt/memory.hpp"
#include "zemt/vector.hpp"

struct addrinfo;

namespace Network {

/// Owns the result of a name look-up. The client gets its lists from the runtime's factory.
class AddrInfoList {
public:
    /// Asks the operating system, without a time limit. Raises as `throwLookupError`.
    static zemtc::auto_ptr<AddrInfoList> lookUp(zemtc::allocator& allocator, const char* host, const char* service,
                                                const addrinfo* hints);

    /// Raises ERR_NETWORK_HOSTNAME_LOOKUP_ERROR for a result of `getaddrinfo`; for `EAI_SYSTEM` it is
    /// ERR_NETWORK_HOSTNAME_LOOKUP_SYSTEM_ERROR, with `systemError`.
    [[noreturn]] static void throwLookupError(const char* host, int result, int systemError = 0);

    /// Takes over what `getaddrinfo` gave; null is the empty list.
    explicit AddrInfoList(addrinfo* head = nullptr) noexcept : m_head(head) {}
    AddrInfoList(const AddrInfoList&) = delete;
    AddrInfoList& operator=(const AddrInfoList&) = delete;
    virtual ~AddrInfoList();

    /// Replaces the contents of `entries` by copies of the list's, which point into the list: it must outlive them.
    virtual void swap(zemtc::vector<addrinfo>& entries);

private:
    addrinfo* m_head;
};

}  // namespace Network
