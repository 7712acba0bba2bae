// The partitions of a prepared statement's table, and the way from a row of bound values to the server that holds it.
#pragma once

#include <cstddef>

#include "Interfaces/Corvane/impl/routing/PartingNode.hpp"

namespace Corvane {

class ConnectionItem;

/// All that it knows is the server's word. A wrong route only costs the servers a hop, so what makes no sense leaves
/// rows without a route, and is reported to the distribution trace alone. Used under the lock of its connection.
class PartitionTree {
public:
    using Method = PartingNode::Method;
    using Target = SiteTypeReplicaRoleVolumeID;

    /// Takes the allocator and the tracer of `item`, which outlives it. For `chopBlanks` see `PartitionValue`.
    PartitionTree(const ConnectionItem& item, bool chopBlanks) noexcept;

    /// Adds the node of a PARTITION INFO part: first the root, then the sub-nodes in the order in which they were
    /// announced. Further parts are ignored. After an invalid node, or `zemtc::bad_alloc`, the tree is empty and
    /// ignores all parts until `clear`.
    void addPartingNode(const Communication::Protocol::Part& part, PartitionSetting& setting);
    void clear() noexcept;

    /// `NONE` for an empty tree.
    Method rootMethod() const noexcept { return m_nodes.empty() ? Method::NONE : m_nodes.front().partingMethod; }
    bool isComplete() const noexcept { return m_nodes.size() > m_expectedNodeCount; }

    /// Returns the server for a row, or null when there is no telling; the pointer is good until the tree changes. Of
    /// several servers that hold a partition each takes a few rows in its turn, so that a row is to be routed once.
    const Target* route(const BoundRow& row);
    /// Whether the last row that was routed is known to concern one server alone. It is for the trace.
    bool routingLocalOnly() const noexcept { return m_localOnly; }

    /// Writes all nodes, in whole lines.
    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const PartitionTree& tree);

private:
    /// Where a row is on its way down.
    struct Walk {
        PartingNode* next;  ///< Null at the end.
        const Target* target = nullptr;
        bool hasBrokenTie = false;  ///< In a node above the last.
    };

    void parting(PartingNode& node, const BoundRow& row, Walk& walk);
    void partingByHash(PartingNode& node, const BoundRow& row, Walk& walk);
    Corvane_Retcode partingByRange(PartingNode& node, const BoundRow& row, Walk& walk);
    Target chooseInLeaf(const PartingNode& node, PartingStep& leaf, Walk& walk) noexcept;

    const ConnectionItem& m_item;
    zemtc::vector<PartingNode> m_nodes;   ///< A sub-node comes after its parent.
    std::size_t m_expectedNodeCount = 0;  ///< The sub-nodes that were announced.
    bool m_hasDroppedNode = false;
    bool m_partitionInfoIgnored = false;  ///< A part has come for a tree that was complete.
    bool m_localOnly = false;

    PartitionValue m_renderer;
    VoteCenter m_votes;  ///< Has room for each range node.
};

}  // namespace Corvane
