#include "testserver/topology.hpp"

#include <algorithm>
#include <bit>

namespace testserver {

ReplyPart topology(const std::vector<Node>& nodes, std::int32_t ownPort) {
    std::vector<Options> lines;
    for (const Node& node : nodes) {
        Options& line = lines.emplace_back(Options{Option::integer(5, node.id.word()),
                                                   Option::string(1, node.host),
                                                   Option::integer(2, node.port),
                                                   Option::string(3, node.tenant),
                                                   {4, OptionType::Double, std::bit_cast<std::int64_t>(1.0), {}}});
        const auto addIfSet = [&line](const Option& option) {
            if (option.number != 0) {
                line.push_back(option);
            }
        };
        addIfSet(Option::boolean(6, node.isCoordinator));
        addIfSet(Option::boolean(10, node.isStandby));
        addIfSet(Option::boolean(7, node.port == ownPort));
        line.push_back(Option::integer(8, node.serviceType));
        addIfSet(Option::integer(13, static_cast<std::int32_t>(node.siteType)));
        addIfSet(Option::integer(14, static_cast<std::int32_t>(node.role)));
    }
    return ReplyPart::lines(PartKind::Topology, lines);
}

ReplyPart tableLocation(const std::vector<Volume>& volumes) {
    std::vector<std::int32_t> words(volumes.size());
    std::ranges::transform(volumes, words.begin(), &Volume::word);
    return ReplyPart::numbers(PartKind::TableLocation, words);
}

}  // namespace testserver
