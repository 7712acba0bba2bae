#include "Interfaces/Corvane/impl/routing/PartitionTree.hpp"

#include <utility>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

using InterfacesCommon::TracedCall;

/// A range search compares each parameter with each step. Beyond this it would cost more than the hop that it saves,
/// and a small reply could make each row take minutes.
constexpr std::uint64_t MAX_COMPARISONS = 1 << 20;

}  // namespace

PartitionTree::PartitionTree(const ConnectionItem& item, bool chopBlanks) noexcept
    : m_item(item),
      m_nodes(item.getAllocator()),
      m_renderer(item.getAllocator(), chopBlanks),
      m_votes(item.getAllocator()) {}

// ---- Building

void PartitionTree::addPartingNode(const Communication::Protocol::Part& part, PartitionSetting& setting) {
    const TracedCall call(streamerOf(m_item), "ParseInfo::addPartingNode", this);
    if (zemtc::ostream* const stream = traceStream(m_item, Channel::DISTRIBUTION_DEBUG)) {
        *stream << "ADD PARTITION INFORMATION - ";
    }
    if (isComplete() || m_hasDroppedNode) {
        TRACE_LINE(m_item, DISTRIBUTION_DEBUG, "IGNORING EXCESSIVE PARTITIONING INFORMATION");
        m_partitionInfoIgnored = true;
        return;
    }

    // The nodes are out of the tree until the new one is among them: after a gap, each would stand in another's place.
    zemtc::vector<PartingNode> nodes(m_item.getAllocator());
    nodes.swap(m_nodes);
    m_hasDroppedNode = true;
    std::optional<PartingNode> node =
        PartingNode::read(part, setting, m_expectedNodeCount, m_item.getAllocator(), m_item.getTracer());
    if (!node) {
        return;
    }
    m_votes.reserve(node->rangeSteps.size());
    nodes.push_back(std::move(*node));
    nodes.swap(m_nodes);
    m_hasDroppedNode = false;

    TRACE_LINE(m_item, DISTRIBUTION_DEBUG, "ADDED PARTING TREE NODE[" << m_nodes.size() - 1 << ']');
    if (isComplete()) {
        TRACE_LINE(m_item, DISTRIBUTION_DEBUG, "PARTING TREE COMPLETED");
    }
}

void PartitionTree::clear() noexcept {
    m_nodes.clear();
    m_expectedNodeCount = 0;
    m_hasDroppedNode = false;
    m_partitionInfoIgnored = false;
}

// ---- Routing

const PartitionTree::Target* PartitionTree::route(const BoundRow& row) {
    m_localOnly = false;
    Walk walk{isComplete() ? &m_nodes.front() : nullptr};
    while (walk.next != nullptr) {
        parting(*std::exchange(walk.next, nullptr), row, walk);
    }
    if (walk.hasBrokenTie && std::exchange(m_localOnly, false)) {
        TRACE_LINE(m_item, DISTRIBUTION_DEBUG, "UNSET LOCAL ONLY DUE TO RANGE TIE BREAK AT INTERNAL LEVEL");
    }
    return walk.target;
}

void PartitionTree::parting(PartingNode& node, const BoundRow& row, Walk& walk) {
    const TracedCall call(streamerOf(m_item), "PartingNode::parting", &node);
    if (node.params.empty() || node.steps.empty()) {
        return;
    }
    if (node.isRange()) {
        partingByRange(node, row, walk);
    } else {
        partingByHash(node, row, walk);
    }
}

void PartitionTree::partingByHash(PartingNode& node, const BoundRow& row, Walk& walk) {
    const TracedCall call(streamerOf(m_item), "PartingNode::partingByHash", &node);
    const auto count = static_cast<std::uint32_t>(node.steps.size());  // below 2^31, so that two remainders add up
    std::uint32_t sum = 0;
    for (const PartitionParam& param : node.params) {
        const std::optional<std::uint32_t> hash = m_renderer.computeHash(param, row);
        if (!hash) {
            TRACE_LINE(m_item, DISTRIBUTION_ERROR, "PARTITION NOT COMPUTABLE");
            return;
        }
        sum += *hash % count;
        sum -= sum >= count ? count : 0;
    }

    PartingStep* const step = node.findPartition(sum + 1);
    if (step != nullptr && step->hasSubNode()) {
        TRACE_LINE(m_item, DISTRIBUTION_DEBUG,
                   "SUB PARTING HASH PART[" << sum + 1 << "] TO TREE NODE[" << step->subNode << ']');
        walk.next = &m_nodes[step->subNode];
        return;
    }
    m_localOnly = false;
    const Target target = step != nullptr ? chooseInLeaf(node, *step, walk) : Target();
    TRACE_LINE(m_item, DISTRIBUTION_DEBUG, "SITE TYPE/VOLUME ID(DECIDED):" << target << ", LOCAL ONLY:" << m_localOnly);
}

Corvane_Retcode PartitionTree::partingByRange(PartingNode& node, const BoundRow& row, Walk& walk) {
    const TracedCall call(streamerOf(m_item), "PartingNode::partingByRange", &node);
    if (std::uint64_t{node.params.size()} * node.steps.size() > MAX_COMPARISONS) {
        return call.returns(CORVANE_NOT_OK);
    }
    RangeSearch search({node.rangeSteps.data(), node.rangeSteps.size()}, m_votes, m_item.getTracer());
    for (const PartitionParam& param : node.params) {
        if (!search.voteFor(param, row, m_renderer)) {
            return call.returns(CORVANE_NOT_OK);
        }
    }

    const std::size_t leader = m_votes.leader();
    PartingStep& step = node.steps[leader];
    if (step.hasSubNode()) {
        TRACE_LINE(m_item, DISTRIBUTION_DEBUG,
                   "SUB PARTING RANGE PART[" << leader << "] TO TREE NODE[" << step.subNode << ']');
        if (m_votes.isAmbiguous()) {
            m_localOnly = walk.hasBrokenTie = true;
        }
        walk.next = &m_nodes[step.subNode];
        return call.returns(CORVANE_OK);
    }
    const Target target = chooseInLeaf(node, step, walk);
    TRACE_LINE(m_item, DISTRIBUTION_DEBUG,
               "SITE TYPE/VOLUME ID(DECIDED):" << target << " CONTAINING RANGE[" << leader + 1
                                               << "], LOCAL ONLY:" << m_localOnly);
    return call.returns(walk.target != nullptr ? CORVANE_OK : CORVANE_NOT_OK);
}

// Returns the location, also one that is of no use.
PartitionTree::Target PartitionTree::chooseInLeaf(const PartingNode& node, PartingStep& leaf, Walk& walk) noexcept {
    const Target& target = node.nextLocation(leaf);
    m_localOnly = leaf.locationCount == 1 && !m_partitionInfoIgnored;
    walk.target = target.volumeID != 0 ? &target : nullptr;
    return target;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const PartitionTree& tree) {
    for (std::size_t index = 0; index < tree.m_nodes.size(); ++index) {
        stream << "PARTITIONING AT TREE NODE[" << index << ']' << zemtc::endl << tree.m_nodes[index];
    }
    return stream;
}

}  // namespace Corvane
