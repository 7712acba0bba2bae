#pragma once

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/support/Location.hpp"

namespace Corvane {

class Tracer;

/// The addresses to which a connect has failed, in the order of their failures. An address stays until it is removed.
/// Safe from any thread; nothing is traced under its lock. Every tracer may be null.
class UnreachableHosts {
public:
    explicit UnreachableHosts(zemtc::allocator& allocator) noexcept : m_addresses(allocator) {}

    bool contains(const HostPort& address) const;
    /// Does nothing for an address that is there.
    void add(const HostPort& address, Tracer* tracer);
    void remove(const HostPort& address, Tracer* tracer);

    /// Writes one line, or nothing when all hosts are reachable.
    void trace(zemtc::ostream& stream) const;

private:
    mutable SynchronizationClient::SystemMutex m_lock;
    zemtc::vector<HostPort> m_addresses;
};

}  // namespace Corvane
