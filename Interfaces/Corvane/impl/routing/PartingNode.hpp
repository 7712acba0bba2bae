// One node of a partition tree, and how it is read from a PARTITION INFO part.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/routing/RangeSearch.hpp"
#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"

namespace Corvane {

/// What the reading of a node needs of its statement and of the connection.
class PartitionSetting {
public:
    using Target = SiteTypeReplicaRoleVolumeID;

    /// Returns nothing when the statement has no parameter of this index (from 1).
    virtual std::optional<PartitionColumn> describeParameter(std::int32_t index) const = 0;
    /// These two ask the topology.
    virtual Target targetOf(ServerSiteReplicaVolumeID id) const = 0;
    virtual bool isKnown(const Target& target) const = 0;
    /// Returns a random number below `count`.
    virtual std::uint32_t randomIndex(std::size_t count) = 0;

    /// Keep the set of all places where the statement's tables lie.
    virtual void addLocation(const Target& target) = 0;
    virtual void clearLocations() = 0;

protected:
    ~PartitionSetting() = default;
};

/// One partition: a leaf with the servers that hold it, or the way to the node that partitions it further.
struct PartingStep {
    /// So many rows in a row go to one of a leaf's servers.
    static constexpr std::uint32_t AFFINITY_LIMIT = 5;

    bool hasSubNode() const noexcept { return subNode != 0; }

    std::uint32_t partitionNumber = 0;  ///< Only in a hash node.
    std::size_t subNode = 0;            ///< An index into the tree's nodes.
    std::size_t firstLocation = 0;      ///< An index into the node's locations.
    std::uint32_t locationCount = 0;
    std::uint32_t affinityIndex = 0;  ///< The location in use, below `locationCount`.
    std::uint32_t affinityCount = 0;  ///< The rows that it has got in its turn.
};

/// A round-robin node has no steps: it only adds to the statement's locations.
struct PartingNode {
    using Method = Communication::Protocol::PartingMethodEnum;
    using Target = SiteTypeReplicaRoleVolumeID;

    explicit PartingNode(zemtc::allocator& allocator) noexcept
        : params(allocator), steps(allocator), rangeSteps(allocator), locations(allocator) {}

    /// Returns nothing, with the reason in the trace, for a part that makes no sense or names an unknown server. Each
    /// step with a sub-node raises `expectedNodeCount`, and takes that as its index. The tracer may be null. Throws
    /// `zemtc::bad_alloc`.
    static std::optional<PartingNode> read(const Communication::Protocol::Part& part, PartitionSetting& setting,
                                           std::size_t& expectedNodeCount, zemtc::allocator& allocator, Tracer* tracer);

    bool isRange() const noexcept {
        return partingMethod == Method::RANGE || partingMethod == Method::RANGE_WITHOUT_SPLIT;
    }

    /// Returns the step of a hash node with this number, or null.
    PartingStep* findPartition(std::uint32_t number) noexcept {
        if (number - 1 < steps.size() && steps[number - 1].partitionNumber == number) [[likely]] {
            return &steps[number - 1];
        }
        return searchPartition(number);
    }

    /// Returns the server for the next row of a leaf.
    const Target& nextLocation(PartingStep& leaf) const noexcept {
        if (leaf.locationCount > 1 && ++leaf.affinityCount > PartingStep::AFFINITY_LIMIT) {
            leaf.affinityCount = 1;
            leaf.affinityIndex = (leaf.affinityIndex + 1) % leaf.locationCount;
        }
        return locations[leaf.firstLocation + leaf.affinityIndex];
    }

    Method partingMethod = Method::NONE;
    zemtc::vector<PartitionParam> params;
    zemtc::vector<PartingStep> steps;     ///< Hash: by their numbers, each once. Range: in the order of the part.
    zemtc::vector<RangeStep> rangeSteps;  ///< Range: one for each of `steps`.
    zemtc::vector<Target> locations;      ///< Leaf after leaf; those of one leaf in random order.

private:
    PartingStep* searchPartition(std::uint32_t number) noexcept;
};

/// Writes the parameters and the steps, in whole lines.
zemtc::ostream& operator<<(zemtc::ostream& stream, const PartingNode& node);

}  // namespace Corvane
