// What a server says about the hosts of its system.
#pragma once

#include "testserver/reply.hpp"

namespace testserver {

enum class SiteType { None, Primary, Secondary };
enum class ReplicaRole { None, Source, Replica };

/// Names a host. A site needs the connect option 41, and a replica `feature::replicaRouting`.
struct Volume {
    std::int32_t volume = 1;
    std::uint8_t site = 0;
    std::uint8_t replica = 0;

    std::int32_t word() const { return static_cast<std::int32_t>(std::uint32_t{site} << 24) | replica << 20 | volume; }
};

/// One line of a topology.
struct Node {
    Volume id;
    std::string host = "127.0.0.1";
    std::int32_t port = 0;
    bool isCoordinator = false;
    bool isStandby = false;
    SiteType siteType = SiteType::None;
    ReplicaRole role = ReplicaRole::None;
    std::int32_t serviceType = 3;  ///< An index server.
    std::string tenant = {};
};

/// A TOPOLOGY INFORMATION part in which the lines with `ownPort` are marked as the sender's.
ReplyPart topology(const std::vector<Node>& nodes, std::int32_t ownPort);

ReplyPart tableLocation(const std::vector<Volume>& volumes);

}  // namespace testserver
