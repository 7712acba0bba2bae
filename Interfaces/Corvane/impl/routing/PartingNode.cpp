#include "Interfaces/Corvane/impl/routing/PartingNode.hpp"

#include <algorithm>
#include <utility>

#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "Interfaces/Corvane/impl/routing/TracePartitionParameter.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/map.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using InterfacesCommon::TracedCall;
using Method = PartingNode::Method;
using Protocol::PartitionInformationPart;
using Target = PartingNode::Target;

/// Fills one node. A step that returns false has found the node invalid.
class NodeReader {
public:
    NodeReader(PartingNode& node, const Protocol::Part& part, PartitionSetting& setting, std::size_t& expectedNodeCount,
               zemtc::allocator& allocator, Tracer* tracer) noexcept
        : m_node(node),
          m_part(part),
          m_setting(setting),
          m_expectedNodeCount(expectedNodeCount),
          m_allocator(allocator),
          m_tracer(tracer) {}

    /// Returns what is wrong with the node, or null.
    const char* read() {
        if (!prepareParam()) {
            return "INVALID PARAMETER";
        }
        m_node.partingMethod = m_part.getMethod();
        switch (m_node.partingMethod) {
        case Method::ROUND_ROBIN: return prepareRoundRobin() ? nullptr : "INVALID ROUNDROBIN INFO";
        case Method::HASH:
        case Method::HASH_WITHOUT_SPLIT: return prepareHash() ? nullptr : "INVALID HASH INFO";
        case Method::RANGE:
        case Method::RANGE_WITHOUT_SPLIT: return prepareRange() ? nullptr : "INVALID RANGE INFO";
        default: return "UNKNOWN PARTING METHOD";
        }
    }

private:
    bool prepareParam() {
        const TracedCall call(streamerOf(m_tracer), "PartingNode::prepareParam");
        const std::int32_t count = m_part.getParameterCount();
        for (std::int32_t index = 0; index < count; ++index) {
            const std::optional<Protocol::PartitionParameterInfo> info = m_part.getParameter(index);
            const std::optional<PartitionColumn> column =
                info ? m_setting.describeParameter(info->parameterIndex) : std::nullopt;
            if (!column) {
                TRACE_LINE(m_tracer, DISTRIBUTION_ERROR,
                           "*** INVALID PARAMETER INDEX FOUND: " << (info ? info->parameterIndex : 0));
                m_setting.clearLocations();
                return false;
            }
            m_node.params.push_back({*info, *column});
        }
        return count >= 0;
    }

    bool prepareHash() {
        const TracedCall call(streamerOf(m_tracer), "PartingNode::prepareHash");
        zemtc::map<std::uint32_t, PartingStep> byNumber(m_allocator);
        for (std::int32_t left = m_part.getAssignmentCount(); left != 0; --left) {
            const auto record = left > 0 ? m_part.getNextAssignmentInfo() : std::nullopt;
            PartingStep step;
            if (!record || !readStep(record->servers, step)) {
                return false;
            }
            step.partitionNumber = record->partitionNumber;
            byNumber.insert({step.partitionNumber, step});  // the first of a number counts
        }
        for (const auto& entry : byNumber) {
            m_node.steps.push_back(entry.second);
        }
        TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "HASH PARTITIONING");
        return true;
    }

    bool prepareRange() {
        const TracedCall call(streamerOf(m_tracer), "PartingNode::prepareRange");
        using Kind = RangeStep::Kind;
        const std::int32_t scale = fixedScale();
        for (std::int32_t left = m_part.getRangeCount(); left != 0; --left) {
            const auto record = left > 0 ? m_part.getNextPartitionRangeInfo() : std::nullopt;
            PartingStep step;
            if (!record || !readStep(record->servers, step)) {
                return false;
            }
            const Kind kind = !record->isMultiValue ? Kind::SingleValue
                              : record->lowerBound  ? Kind::MultiValue
                                                    : Kind::Rest;
            const auto bound = [&](std::optional<std::string_view> text) {
                return workaroundBug106021Scale(text.value_or(""), step.hasSubNode() ? 0 : scale);
            };
            m_node.rangeSteps.push_back(
                {kind, bound(record->lowerBound), bound(kind == Kind::MultiValue ? record->upperBound : std::nullopt)});
            m_node.steps.push_back(step);
        }
        TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "RANGE PARTITIONING");
        return true;
    }

    bool prepareRoundRobin() {
        const TracedCall call(streamerOf(m_tracer), "PartingNode::prepareRoundRobin");
        constexpr std::uint32_t REPLICA_BITS = ServerSiteReplicaVolumeID::NO_REPLICA << 20;
        TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "PARTITIONS (" << m_part.getAssignmentCount() << "): ");
        for (std::int32_t left = m_part.getAssignmentCount(); left != 0; --left) {
            const auto record = left > 0 ? m_part.getNextAssignmentInfo() : std::nullopt;
            if (!record || record->servers.hasSubNode()) {
                return false;
            }
            const ServerSiteReplicaVolumeID id(record->servers[0] & ~REPLICA_BITS);
            TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "  PARTITION: " << record->partitionNumber << ' ' << id);
            m_setting.addLocation(m_setting.targetOf(id));
        }
        TRACE_LINE(m_tracer, DISTRIBUTION_DEBUG, "ROUNDROBIN PARTITIONING");
        return true;
    }

    /// The known servers of a list reach the statement's locations even when another is unknown.
    bool readStep(const PartitionInformationPart::ServerIDs& servers, PartingStep& step) {
        step.subNode = servers.hasSubNode() ? ++m_expectedNodeCount : 0;
        step.firstLocation = m_node.locations.size();
        bool isUsable = true;
        for (std::uint32_t index = 0; index < servers.count; ++index) {
            const Target target = m_setting.targetOf(ServerSiteReplicaVolumeID(servers[index]));
            const bool isKnown = m_setting.isKnown(target);
            if (isKnown) {
                randomAdd(target, step);
                m_setting.addLocation(target);
            }
            isUsable = isUsable && isKnown && target.isValid();
        }
        return isUsable;
    }

    /// Leaves every order of a step's locations equally likely, so that clients spread over them.
    void randomAdd(const Target& target, PartingStep& step) {
        m_node.locations.push_back(target);
        if (++step.locationCount > 1) {
            const std::size_t position = step.firstLocation + m_setting.randomIndex(step.locationCount);
            std::swap(m_node.locations[position], m_node.locations.back());
        }
    }

    /// Returns the scale of the first FIXED parameter; 0 when there is none, or it has none that makes sense.
    std::int32_t fixedScale() const noexcept {
        for (const PartitionParam& param : m_node.params) {
            if (param.info.typeCode == Protocol::PartitionTypeEnum::FIXED) {
                return Fixed16::isValidScale(param.column.scale) ? param.column.scale : 0;
            }
        }
        return 0;
    }

    /// Servers send a bound with any number of places, but it is compared as a text. Returns it with exactly `scale`,
    /// unless that is 0.
    zemtc::string workaroundBug106021Scale(std::string_view text, std::int32_t scale) const {
        zemtc::string bound(m_allocator);
        if (scale == 0 || text.empty()) {
            bound.append(text.data(), text.size());
            return bound;
        }
        const std::size_t point = std::min(text.find('.'), text.size());
        const std::size_t length = point + 1 + static_cast<std::size_t>(scale);
        bound.append(text.data(), std::min(text.size(), length));
        if (point == text.size()) {
            bound.append(1, '.');
        }
        bound.append(length - bound.size(), '0');
        return bound;
    }

    PartingNode& m_node;
    PartitionInformationPart m_part;
    PartitionSetting& m_setting;
    std::size_t& m_expectedNodeCount;
    zemtc::allocator& m_allocator;
    Tracer* m_tracer;
};

void writeRange(zemtc::ostream& stream, std::size_t number, const RangeStep& range) {
    stream << "  RANGE[" << number;
    switch (range.kind) {
    case RangeStep::Kind::SingleValue: stream << "] SINGLE-VALUE {" << range.lowerBound << "}:"; break;
    case RangeStep::Kind::MultiValue:
        stream << "] MULTI-VALUE [" << range.lowerBound << ", " << range.upperBound << "):";
        break;
    case RangeStep::Kind::Rest: stream << "] REST:"; break;
    }
}

void writeStep(zemtc::ostream& stream, const PartingNode& node, const PartingStep& step) {
    if (step.hasSubNode()) {
        stream << "    SUB-PARTING AT TREE NODE[" << step.subNode << ']';
    }
    for (std::uint32_t index = 0; index < step.locationCount; ++index) {
        stream << (index == 0 ? "    " : ", ") << node.locations[step.firstLocation + index];
    }
    if (step.locationCount > 1) {
        stream << " with affinity count " << PartingStep::AFFINITY_LIMIT;
    }
    stream << zemtc::endl;
}

}  // namespace

std::optional<PartingNode> PartingNode::read(const Protocol::Part& part, PartitionSetting& setting,
                                             std::size_t& expectedNodeCount, zemtc::allocator& allocator,
                                             Tracer* tracer) {
    const TracedCall call(streamerOf(tracer), "PartingNode::PartingNode");
    PartingNode node(allocator);
    if (const char* const fault = NodeReader(node, part, setting, expectedNodeCount, allocator, tracer).read()) {
        TRACE_LINE(tracer, DISTRIBUTION_WARNING, "*** ABORT ADDING PARTING NODE WITH " << fault);
        return std::nullopt;
    }
    return node;
}

PartingStep* PartingNode::searchPartition(std::uint32_t number) noexcept {
    const auto found = std::partition_point(
        steps.begin(), steps.end(), [number](const PartingStep& step) { return step.partitionNumber < number; });
    return found != steps.end() && found->partitionNumber == number ? &*found : nullptr;
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const PartingNode& node) {
    stream << "  PARTITION PARAMETER INFORMATION:" << zemtc::endl;
    for (const PartitionParam& param : node.params) {
        stream << "    " << param.info << zemtc::endl;
    }
    if (node.partingMethod == Method::ROUND_ROBIN) {
        return stream << "  ROUNDROBIN PARTITIONING" << zemtc::endl;
    }
    const bool splits = node.partingMethod == Method::HASH || node.partingMethod == Method::RANGE;
    stream << (node.isRange() ? "  RANGE PARTITIONING" : "  HASH PARTITIONING")
           << (splits ? "" : " WITHOUT SPLITTING BATCH") << zemtc::endl;
    if (!node.isRange()) {
        stream << "  PART#      LOCATION" << zemtc::endl;
    }
    for (std::size_t index = 0; index < node.steps.size(); ++index) {
        if (node.isRange()) {
            writeRange(stream, index + 1, node.rangeSteps[index]);
        } else {
            stream << "  " << node.steps[index].partitionNumber;
        }
        writeStep(stream, node, node.steps[index]);
    }
    return stream;
}

}  // namespace Corvane
