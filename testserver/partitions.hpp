// PARTITION INFO parts, each one node of a statement's partition tree:
//
//     server.always(When::sql(MessageType::Prepare, text), addsPart(hashPartitions({{1}}, {{{1}}, {{2}}})));
//
// A partition without volumes is partitioned again, by the next part that is not yet spoken for.
#pragma once

#include <optional>

#include "testserver/topology.hpp"

namespace testserver {

enum class PartitionMethod : std::uint8_t {
    RoundRobin = 1,
    Hash = 2,
    Range = 3,
    HashWithoutSplit = 4,
    RangeWithoutSplit = 5
};

/// A parameter that decides the partition.
struct PartitionKey {
    enum class Type : std::uint8_t {
        LongDate = 64,
        Alphanum = 65,
        Fixed = 66,
        FixedString = 67,
        Date = 68,
        Float = 70,
        Int = 73,
        SmallDecimalFloat = 76,
        DecimalFloat = 77,
        Raw = 82,
        String = 83,
        OldText = 84,
        Text = 86,
        Double = 100,
        DayDate = 101,
        SecondDate = 115,
        Time = 116,
        SecondTime = 117,
    };
    enum class Function : std::uint8_t { None, Year, Month };
    enum class Comparison : std::uint8_t { Greater, GreaterOrEqual, Equal, NotEqual, LessOrEqual, Less };

    std::int32_t parameter = 1;  ///< Counted from 1.
    Type type = Type::Int;
    Function function = Function::None;
    Comparison comparison = Comparison::Equal;
};

using Volumes = std::vector<Volume>;

/// With both bounds a range that includes the lower one, with only that a single value, with neither the rest.
struct RangePartition {
    Volumes volumes;
    std::optional<std::string> lower = {};
    std::optional<std::string> upper = {};
};

/// Also for round robin. The partitions get the numbers from `firstNumber` on.
ReplyPart hashPartitions(const std::vector<PartitionKey>& keys, const std::vector<Volumes>& partitions,
                         PartitionMethod method = PartitionMethod::Hash, std::int32_t firstNumber = 1);

ReplyPart rangePartitions(const std::vector<PartitionKey>& keys, const std::vector<RangePartition>& partitions,
                          PartitionMethod method = PartitionMethod::Range);

}  // namespace testserver
