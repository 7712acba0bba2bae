#include "testserver/partitions.hpp"

namespace testserver {
namespace {

constexpr std::uint32_t kListFollows = 0x80000000;

Bytes headOf(PartitionMethod method, const std::vector<PartitionKey>& keys, std::size_t ranges,
             std::size_t assignments) {
    Bytes data;
    append<std::uint32_t>(data, static_cast<std::uint8_t>(method));
    append<std::uint32_t>(data, ranges);
    append<std::uint32_t>(data, keys.size());
    append<std::uint32_t>(data, assignments);
    for (const PartitionKey& key : keys) {
        append<std::int32_t>(data, key.parameter);
        append<PartitionKey::Function>(data, key.function);
        append<PartitionKey::Type>(data, key.type);
        append<PartitionKey::Comparison>(data, key.comparison);
        append<std::uint8_t>(data, 0);
    }
    return data;
}

void appendVolumes(Bytes& data, const Volumes& volumes) {
    if (volumes.size() != 1) {
        append<std::uint32_t>(data, volumes.empty() ? 0 : kListFollows | volumes.size());
    }
    for (const Volume& volume : volumes) {
        append<std::int32_t>(data, volume.word());
    }
}

void appendBound(Bytes& data, const std::optional<std::string>& bound) {
    if (bound) {
        appendWithLength(data, *bound);
    } else {
        append<std::uint8_t>(data, kNullLength);
    }
}

}  // namespace

ReplyPart hashPartitions(const std::vector<PartitionKey>& keys, const std::vector<Volumes>& partitions,
                         PartitionMethod method, std::int32_t firstNumber) {
    Bytes data = headOf(method, keys, 0, partitions.size());
    for (const Volumes& volumes : partitions) {
        append<std::int32_t>(data, firstNumber++);
        appendVolumes(data, volumes);
        data.resize(padded(data.size()));
    }
    return {PartKind::PartitionInfo, 1, data};
}

ReplyPart rangePartitions(const std::vector<PartitionKey>& keys, const std::vector<RangePartition>& partitions,
                          PartitionMethod method) {
    Bytes data = headOf(method, keys, partitions.size(), 0);
    for (const RangePartition& partition : partitions) {
        appendVolumes(data, partition.volumes);
        append<bool>(data, !partition.lower || partition.upper);  // many values
        appendBound(data, partition.lower);
        appendBound(data, partition.upper);
        data.resize(padded(data.size()));
    }
    return {PartKind::PartitionInfo, 1, data};
}

}  // namespace testserver
