// A partition tree without a statement or a server, for its tests, its fuzz target and its benchmark.
#pragma once

#include <set>
#include <string_view>
#include <vector>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/routing/PartitionTree.hpp"
#include "testing/wire_bytes.hpp"

namespace testing {

/// The statement has the parameters `columns`, and the topology knows the volumes below 10.
class PartitionFixture final : public Corvane::PartitionSetting {
public:
    explicit PartitionFixture(zemtc::allocator& allocator = zemtc::allocator::global_allocator(),
                              Corvane::Tracer* tracer = nullptr)
        : m_item(allocator, tracer, false, false) {}

    /// Adds a part with this data.
    void add(std::string_view data) {
        PartBuffer buffer(static_cast<std::uint32_t>(data.size()));
        buffer.part().AddData(data.data(), data.size());
        tree.addPartingNode(buffer.part(), *this);
    }

    /// Returns the volume for a row, or 0.
    std::uint32_t route(std::span<const Corvane::Parameter> bindings, long long row = 0) {
        const Target* const target = tree.route({bindings, row});
        return target != nullptr ? target->volumeID : 0;
    }

    std::optional<Corvane::PartitionColumn> describeParameter(std::int32_t index) const override {
        const std::size_t position = static_cast<std::size_t>(index) - 1;
        return position < columns.size() ? std::optional(columns[position]) : std::nullopt;
    }
    Target targetOf(Corvane::ServerSiteReplicaVolumeID id) const override { return {id.volume()}; }
    bool isKnown(const Target& target) const override { return target.volumeID < 10; }
    /// Puts each new location in front.
    std::uint32_t randomIndex(std::size_t /*count*/) override { return 0; }
    void addLocation(const Target& target) override { locations.insert(target.volumeID); }
    void clearLocations() override { locations.clear(); }

private:
    Corvane::ConnectionItem m_item;

public:
    std::vector<Corvane::PartitionColumn> columns{{10, 0}, {10, 0}};
    std::set<std::uint32_t> locations;
    Corvane::PartitionTree tree{m_item, /*chopBlanks=*/false};
};

}  // namespace testing
