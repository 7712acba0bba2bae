#pragma once

#include <bitset>
#include <cstdint>

#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "Interfaces/Corvane/impl/transport/SystemInfo.hpp"

namespace Communication::Protocol {
class TopologyInformationPart;
}

namespace Corvane {

/// Turns a TOPOLOGY INFORMATION part, all of which is the server's word, into checked records or a reason to ignore it.
/// It reads one part.
class TopologyReader {
public:
    /// What a record has to agree with.
    struct Expectations {
        std::uint16_t sessionPort = 0;  ///< Of the session that received the part.
        bool webSocket = false;         ///< Hosts are "ws://host:port/path".
        bool qsrSupported = false;
        bool smvrSupported = false;
    };

    /// The tracer may be null.
    TopologyReader(const Expectations& expected, zemtc::allocator& allocator, Tracer* tracer) noexcept
        : m_expected(expected), m_tracer(tracer), m_records(allocator) {}

    /// Returns false at the first line that is unusable, or that the part counts but doesn't hold.
    bool read(Communication::Protocol::TopologyInformationPart& part);

    /// Splits the record's host text into host, port and path. Returns false when the record is unusable.
    bool validateAndUpdateTopologyRecord(TopologyUpdateRecord& record);

    /// Why one of the two has returned false.
    const char* reason() const noexcept { return m_reason; }
    IgnoreTopologyEnum ignoreMode() const noexcept { return m_ignoreMode; }

    /// They point into the part.
    const TopologyRecords& records() const noexcept { return m_records; }
    /// Of the last record that is marked as the session's own; not valid without one.
    ServerSiteReplicaVolumeID ownID() const noexcept { return m_ownID; }

    // Only name, index and compute servers with a valid id count for these.
    bool hasMultipleQSRSites() const noexcept { return m_sites.count() >= 2; }
    bool hasMultipleSMVRRoles() const noexcept { return m_hasReplica && m_nodes != 0; }
    /// Returns the servers for each site, without the replicas.
    int nodeCount() const noexcept {
        return hasMultipleQSRSites() ? m_nodes / static_cast<int>(m_sites.count()) : m_nodes;
    }

private:
    TopologyUpdateRecord readLine(Communication::Protocol::TopologyInformationPart& part) const;
    void count(const TopologyUpdateRecord& record) noexcept;
    bool usesOnlyAnnouncedFeatures(const TopologyUpdateRecord& record) const;
    bool refuse(const char* reason, IgnoreTopologyEnum mode);

    Expectations m_expected;
    Tracer* m_tracer;
    TopologyRecords m_records;
    ServerSiteReplicaVolumeID m_ownID;
    std::bitset<ServerSiteReplicaVolumeID::NO_SITE> m_sites;
    int m_nodes = 0;
    bool m_hasReplica = false;
    const char* m_reason = nullptr;
    IgnoreTopologyEnum m_ignoreMode = IgnoreTopologyEnum::No;
};

}  // namespace Corvane
