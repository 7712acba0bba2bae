// The endpoints of a database system, as a connect string or the server's topology names them.
#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

class EncodedString;

/// Compared byte for byte.
struct HostPort {
    explicit HostPort(zemtc::allocator& allocator) noexcept : hostName(allocator) {}
    HostPort(std::string_view host, std::uint16_t portNumber, zemtc::allocator& allocator)
        : hostName(host, allocator), port(portNumber) {}

    /// Changes A to Z only, whatever the locale.
    void lowerHostName();

    friend bool operator==(const HostPort& left, const HostPort& right) noexcept {
        return left.port == right.port && left.hostName.view() == right.hostName.view();
    }

    zemtc::string hostName;
    std::uint16_t port = 0;
};

/// One host line of a topology reply. Its texts point into the reply, so it must not outlive that.
struct TopologyUpdateRecord {
    ServerSiteReplicaVolumeID siteReplicaVolumeID;
    Communication::Protocol::SiteType siteType = Communication::Protocol::SiteType::NONE;
    Communication::Protocol::SMVRRole smvrRole = Communication::Protocol::SMVRRole::NONE;
    const char* hostName = nullptr;
    std::uint32_t hostNameLength = 0;
    std::int32_t port = 0;
    const char* tenantName = nullptr;
    std::uint32_t tenantNameLength = 0;
    bool isCoordinator = false;
    bool isStandby = false;
    double loadFactor = 1.0;
    Communication::Protocol::ServiceType serviceType = Communication::Protocol::ServiceType::INDEX;
    bool isOwn = false;  ///< The line describes the server of the session that received it.
    const char* webSocketURLPath = nullptr;
    std::uint32_t webSocketURLPathLength = 0;
};

/// One server endpoint. It lives in a `zemtc::smart_ptr` and is shared by the connections of an environment, who all
/// see a change: identity matters, so it is changed in place and never copied. Safe from any thread; texts are read as
/// copies.
class Location {
public:
    /// For an address of the connect string or of a redirect, about which nothing else is known.
    Location(std::string_view hostName, std::uint16_t port, zemtc::allocator& allocator);
    Location(const TopologyUpdateRecord& record, zemtc::allocator& allocator);

    Location(const Location&) = delete;
    Location& operator=(const Location&) = delete;

    /// Takes over a newer record of the same server and tells whether it differed. A record that differs only in
    /// standby flag or service type is ignored; id, site type and role never change.
    bool update(const TopologyUpdateRecord& record);

    /// The address by which the topology or the connect string knows the server, with the host in lower case.
    HostPort hostPort() const;
    zemtc::string tenantName() const;
    /// Empty for plain TCP.
    zemtc::string webSocketURLPath() const;

    /// The name under which the client reached the server, where that differs from the topology's; else empty.
    zemtc::string networkHostName() const;
    void setNetworkHostName(std::string_view name);

    /// The network host name where there is one, else the topology's.
    zemtc::string getHostNameUsedForConnect() const { return getHostPortUsedForConnect().hostName; }
    HostPort getHostPortUsedForConnect() const;

    /// Set `text` to "host:port"; false when that is not well formed.
    bool getHostPortUsedForConnect(EncodedString& text) const;
    bool getTopologyHostPort(EncodedString& text) const;

    /// Whether `address` has this port and either of the two host names.
    bool isSameTarget(const HostPort& address) const;

    bool isReachable() const noexcept { return m_isReachable.load(std::memory_order_relaxed); }
    void setReachable(bool reachable) noexcept { m_isReachable.store(reachable, std::memory_order_relaxed); }

    bool isCoordinator() const noexcept { return m_isCoordinator.load(std::memory_order_relaxed); }
    bool isStandby() const noexcept { return m_isStandby.load(std::memory_order_relaxed); }
    double loadFactor() const noexcept { return m_loadFactor.load(std::memory_order_relaxed); }
    Communication::Protocol::ServiceType serviceType() const noexcept {
        return m_serviceType.load(std::memory_order_relaxed);
    }
    void setServiceType(Communication::Protocol::ServiceType service) noexcept {
        m_serviceType.store(service, std::memory_order_relaxed);
    }

    ServerSiteReplicaVolumeID siteReplicaVolumeID() const noexcept { return m_siteReplicaVolumeID; }
    Communication::Protocol::SiteType siteType() const noexcept { return m_siteType; }
    Communication::Protocol::SMVRRole smvrRole() const noexcept { return m_smvrRole; }

    SiteTypeReplicaRoleVolumeID routingTarget() const noexcept {
        return {m_siteReplicaVolumeID.volume(), m_siteType, m_smvrRole, false};
    }
    std::uint32_t routingKey() const noexcept { return routingTarget().routingKey(); }

    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const Location& location);

private:
    struct Names {
        zemtc::string tenantName;
        HostPort hostPort;
        zemtc::string networkHostName;
        zemtc::string webSocketURLPath;
    };

    static Names namesOf(const TopologyUpdateRecord& record, zemtc::allocator& allocator);
    Names copyNames() const;

    const ServerSiteReplicaVolumeID m_siteReplicaVolumeID;
    const Communication::Protocol::SiteType m_siteType;
    const Communication::Protocol::SMVRRole m_smvrRole;

    std::atomic<bool> m_isReachable = true;
    std::atomic<bool> m_isCoordinator;
    std::atomic<bool> m_isStandby;
    std::atomic<double> m_loadFactor;
    std::atomic<Communication::Protocol::ServiceType> m_serviceType;

    zemtc::allocator& m_allocator;
    /// Held only to compare, copy or assign: never while tracing or calling out.
    mutable SynchronizationClient::SystemMutex m_namesLock;
    Names m_names;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, const HostPort& address);
zemtc::ostream& operator<<(zemtc::ostream& stream, const Location& location);
zemtc::ostream& operator<<(zemtc::ostream& stream, const zemtc::vector<zemtc::smart_ptr<Location>>& locations);
zemtc::ostream& operator<<(zemtc::ostream& stream, const TopologyUpdateRecord& record);

}  // namespace Corvane

/// By port, then by host name.
template <>
struct zemtc::less<Corvane::HostPort> {
    bool operator()(const Corvane::HostPort& left, const Corvane::HostPort& right) const noexcept {
        return left.port != right.port ? left.port < right.port : left.hostName.view() < right.hostName.view();
    }
};
