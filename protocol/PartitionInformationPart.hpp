// One node of a statement's partition tree, as the server describes it.
//
//     part        = method (1), unused (3), range count (4), parameter count (4), assignment count (4),
//                   descriptions, assignments or ranges
//     description = parameter index (4), function (1), type code (1), comparison (1), unused (1)
//     assignment  = partition number (4), locations, padding to 8
//     range       = locations, kind (1), lower bound, upper bound (variable-length fields), padding to 8
//     locations   = 0 (a further node)  |  server id (4)  |  0x80000000 + count (4), server ids (4 each)
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

// The bytes of the next four enumerations are the server's, and may have any value.

enum class PartingMethodEnum : std::uint8_t {
    NONE = 0,
    ROUND_ROBIN = 1,
    HASH = 2,
    RANGE = 3,
    HASH_WITHOUT_SPLIT = 4,
    RANGE_WITHOUT_SPLIT = 5,
};

enum class PartitionParameterFunctionEnum : std::uint8_t { NONE = 0, YEAR = 1, MONTH = 2 };

/// The server's internal type of a partitioning column.
enum class PartitionTypeEnum : std::uint8_t {
    LONGDATE = 64,
    ALPHANUM = 65,
    FIXED = 66,
    FIXEDSTRING = 67,
    DATE = 68,
    FLOAT = 70,
    INT = 73,
    SDFLOAT = 76,
    DECIMAL_FLOAT = 77,
    RAW = 82,
    STRING = 83,
    TEXT_OLD = 84,
    TEXT = 86,
    DOUBLE = 100,
    DAYDATE = 101,
    SECONDDATE = 115,
    TIME = 116,
    SECONDTIME = 117,
};

/// How the statement compares the column (left) with the parameter (right).
enum class PartitionComparisonEnum : std::uint8_t { GT = 0, GE = 1, EQ = 2, NE = 3, LE = 4, LT = 5, NONE = 6 };

/// Returns the name in traces; "UNKNOWN" for a byte that is no type.
const char* traceNameOf(PartitionTypeEnum type) noexcept;

struct PartitionParameterInfo {
    std::int32_t parameterIndex = 0;  ///< From 1.
    PartitionParameterFunctionEnum function = PartitionParameterFunctionEnum::NONE;
    PartitionTypeEnum typeCode = {};
    PartitionComparisonEnum comparison = PartitionComparisonEnum::NONE;
};

/// The counts are only claims. A reader returns nothing for what doesn't lie wholly in the part, its padding aside.
class PartitionInformationPart : public TypedPart {
public:
    /// The servers that hold a partition. It points into the part.
    struct ServerIDs {
        /// Whether a further node partitions it, in which case there is no id.
        bool hasSubNode() const noexcept { return count == 0; }
        std::uint32_t operator[](std::size_t index) const noexcept {
            return loadLittleEndian<std::uint32_t>(first + index * sizeof(std::uint32_t));
        }

        const unsigned char* first = nullptr;
        std::uint32_t count = 0;
    };

    struct Assignment {
        std::uint32_t partitionNumber = 0;
        ServerIDs servers;
    };

    struct Range {
        ServerIDs servers;
        bool isMultiValue = false;
        // Nothing stands for NULL.
        std::optional<std::string_view> lowerBound;
        std::optional<std::string_view> upperBound;
    };

    using TypedPart::TypedPart;

    // All four are 0 in a part that is shorter than its head.
    PartingMethodEnum getMethod() const noexcept { return static_cast<PartingMethodEnum>(headField(0) & 0xFF); }
    std::int32_t getRangeCount() const noexcept { return headField(4); }
    std::int32_t getParameterCount() const noexcept { return headField(8); }
    std::int32_t getAssignmentCount() const noexcept { return headField(12); }

    /// `index` counts from 0.
    std::optional<PartitionParameterInfo> getParameter(std::int32_t index) const noexcept;
    // A part has records of one kind, and the two share a position.
    std::optional<Assignment> getNextAssignmentInfo() noexcept;
    std::optional<Range> getNextPartitionRangeInfo() noexcept;

private:
    static constexpr std::uint64_t HEAD_SIZE = 16;
    static constexpr std::uint64_t DESCRIPTION_SIZE = 8;

    std::int32_t headField(std::int64_t offset) const noexcept { return holds(0, HEAD_SIZE) ? getInt4(offset) : 0; }
    std::uint64_t nextRecord() const noexcept;
    bool readServers(std::uint64_t& offset, ServerIDs& servers) const noexcept;
    bool readBound(std::uint64_t& offset, std::optional<std::string_view>& bound) const noexcept;

    std::uint64_t m_cursor = 0;  ///< 0 before the first record.
};

}  // namespace Communication::Protocol
