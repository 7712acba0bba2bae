#include "protocol/ByteOrder.hpp"

#include <algorithm>
#include <array>

#include "protocol/Part.hpp"

namespace Communication::Protocol::ByteOrder {
namespace {

template <class... Fields, class Raw>
void swapFields(Raw* raw) noexcept {
    (std::reverse(bytesOf(raw) + Fields::BEGIN, bytesOf(raw) + Fields::END), ...);
}

/// A place in a part's data. A step that would leave the data stops the cursor, and all later steps do nothing.
class Cursor {
public:
    Cursor(unsigned char* data, std::uint32_t length, Direction direction) noexcept
        : m_data(data), m_length(length), m_direction(direction) {}

    /// Whether there is anything left to convert.
    explicit operator bool() const noexcept { return m_position < m_length; }
    std::uint64_t remaining() const noexcept { return m_length - m_position; }

    void stop() noexcept { m_position = m_length; }
    void skip(std::uint64_t count) noexcept { m_position += std::min(count, remaining()); }
    void skipPadding() noexcept { skip(padded(m_position) - m_position); }

    /// Converts a number and steps over it. Returns its value for the host, or 0 when it isn't there.
    template <class Number>
    Number swap() noexcept {
        if (remaining() < sizeof(Number)) {
            stop();
            return 0;
        }
        unsigned char* const place = m_data + m_position;
        const auto before = loadLittleEndian<Number>(place);
        std::reverse(place, place + sizeof(Number));
        m_position += sizeof(Number);
        return m_direction == Direction::ToNative ? loadLittleEndian<Number>(place) : before;
    }

    std::uint8_t byte() noexcept { return swap<std::uint8_t>(); }
    std::uint32_t word() noexcept { return swap<std::uint32_t>(); }

private:
    unsigned char* m_data;
    std::uint64_t m_length;
    std::uint64_t m_position = 0;
    Direction m_direction;
};

/// Runs `swapEntry(cursor)` for each of `count` entries, as far as the data goes.
template <class SwapEntry>
void forEntries(Cursor& cursor, std::int64_t count, SwapEntry swapEntry) noexcept {
    for (; count > 0 && cursor; --count) {
        swapEntry(cursor);
    }
}

// ---- Entries of a fixed size

struct FixedLayout {
    PartKindEnum kind;
    /// The entry from its start: a positive number is the size of a field to convert, a negative one of bytes to leave.
    std::array<int, 8> fields;
};

constexpr FixedLayout FIXED_LAYOUTS[] = {
    {PartKindEnum::ROWSAFFECTED, {4}},
    {PartKindEnum::TABLE_LOCATION, {4}},
    {PartKindEnum::ITAB_PARAMETER, {4}},
    {PartKindEnum::INCOMPLETE_PARAMETER, {4}},
    {PartKindEnum::READLOB_REQUEST, {-8, 8, 4, -4}},
    {PartKindEnum::PARAMETERMETADATA, {-4, 4, 2, 2, 2, 2}},
    {PartKindEnum::ROWSLOTIMAGE_PARAMETERMETADATA, {-4, 4, 2, 2, 2, 2}},
    {PartKindEnum::RESULTSETMETADATA, {-2, 2, 2, -2, 4, 4, 4, 4}},
    {PartKindEnum::FINDLOB_REQUEST, {-8, 8, 4, -260}},
    {PartKindEnum::FINDLOB_REPLY, {8}},
};

void swapFixedEntry(Cursor& cursor, const FixedLayout& layout) noexcept {
    for (const int field : layout.fields) {
        switch (field) {
        case 2: cursor.swap<std::uint16_t>(); break;
        case 4: cursor.swap<std::uint32_t>(); break;
        case 8: cursor.swap<std::uint64_t>(); break;
        default: cursor.skip(static_cast<std::uint64_t>(-field)); break;
        }
    }
}

// ---- Entries that tell their own size

void swapVariableField(Cursor& cursor) noexcept {
    const std::uint8_t indicator = cursor.byte();
    if (indicator <= LengthIndicator::MAX_SHORT) {
        cursor.skip(indicator);
    } else if (indicator == LengthIndicator::TWO_BYTES) {
        cursor.skip(cursor.swap<std::uint16_t>());
    } else if (indicator == LengthIndicator::FOUR_BYTES) {
        cursor.skip(cursor.word());
    } else if (indicator != LengthIndicator::NULL_VALUE) {
        cursor.stop();
    }
}

void swapFieldPair(Cursor& cursor) noexcept {
    swapVariableField(cursor);
    swapVariableField(cursor);
}

void swapError(Cursor& cursor) noexcept {
    constexpr std::uint64_t LEVEL_AND_STATE = 6;
    constexpr std::uint64_t LEAST_PADDING = 1;
    cursor.word();  // the code
    cursor.word();  // the position
    cursor.skip(LEVEL_AND_STATE + cursor.word() + LEAST_PADDING);
    cursor.skipPadding();
}

constexpr std::uint64_t LOCATOR_AND_OPTIONS = 9;

void swapReadLOBReply(Cursor& cursor) noexcept {
    constexpr std::uint64_t FILLER = 3;
    cursor.skip(LOCATOR_AND_OPTIONS);
    cursor.skip(FILLER + cursor.word());
}

void swapWriteLOBRequest(Cursor& cursor) noexcept {
    cursor.skip(LOCATOR_AND_OPTIONS);
    cursor.swap<std::uint64_t>();  // the offset
    cursor.skip(cursor.word());
}

void swapOption(Cursor& cursor) noexcept {
    cursor.skip(1);  // the id
    switch (static_cast<DataTypeCodeEnum>(cursor.byte())) {
    case DataTypeCodeEnum::TINYINT:
    case DataTypeCodeEnum::BOOLEAN: cursor.skip(1); break;
    case DataTypeCodeEnum::INT: cursor.word(); break;
    case DataTypeCodeEnum::BIGINT:
    case DataTypeCodeEnum::DOUBLE: cursor.swap<std::uint64_t>(); break;
    case DataTypeCodeEnum::STRING:
    case DataTypeCodeEnum::NSTRING:
    case DataTypeCodeEnum::BSTRING:
        // A negative length becomes one that leaves the data.
        cursor.skip(static_cast<std::uint64_t>(cursor.swap<std::int16_t>()));
        break;
    default: break;
    }
}

void swapOptionLine(Cursor& cursor) noexcept {
    forEntries(cursor, cursor.swap<std::int16_t>(), swapOption);
}

/// The id of a server, or 0x80000000 and the number of ids that follow. A list of fewer than two is itself an id.
void swapPartitionTargets(Cursor& cursor) noexcept {
    constexpr std::uint32_t IS_COUNT = 0x80000000;
    const std::uint32_t word = cursor.word();
    if (word >= IS_COUNT + 2) {
        forEntries(cursor, word - IS_COUNT, [](Cursor& target) { target.word(); });
    }
}

void swapPartitionInfo(Cursor& cursor) noexcept {
    cursor.skip(4);
    const std::uint32_t rangeCount = cursor.word();
    const std::uint32_t parameterCount = cursor.word();
    const std::uint32_t partitionCount = cursor.word();
    forEntries(cursor, parameterCount, [](Cursor& parameter) {
        parameter.word();
        parameter.skip(4);
    });

    // A part has either list; both begin here.
    Cursor ranges = cursor;
    forEntries(cursor, partitionCount, [](Cursor& partition) {
        partition.word();
        swapPartitionTargets(partition);
        partition.skipPadding();
    });
    forEntries(ranges, rangeCount, [](Cursor& range) {
        swapPartitionTargets(range);
        range.skip(1);
        swapFieldPair(range);
        range.skipPadding();
    });
}

/// Converts the parts that lie in the first `length` bytes of the segment, whose header is in the host's order.
void swapParts(RawSegment* segment, std::uint64_t length, Direction direction) noexcept {
    std::uint64_t offset = SEGMENT_HEADER_SIZE;
    for (int left = SegmentLayout::NumberOfParts::get(segment); left > 0 && offset + PART_HEADER_SIZE <= length;
         --left) {
        auto* const part = reinterpret_cast<RawPart*>(bytesOf(segment) + offset);
        if (direction == Direction::ToNative) {
            swapHeader(part);
        }
        const std::uint32_t dataLength = PartLayout::BufferLength::get(part);
        if (offset + PART_HEADER_SIZE + dataLength <= length) {
            swapData(part, direction);
        }
        if (direction == Direction::FromNative) {
            swapHeader(part);
        }
        offset += PART_HEADER_SIZE + padded(dataLength);
    }
}

}  // namespace

void swapHeader(RawPacket* packet) noexcept {
    using Layout = PacketLayout;
    swapFields<Layout::SessionID, Layout::PacketCount, Layout::VarpartLength, Layout::VarpartSize,
               Layout::NumberOfSegments, Layout::CompressedVarpartLength>(packet);
}

void swapHeader(RawSegment* segment) noexcept {
    using Layout = SegmentLayout;
    swapFields<Layout::Length, Layout::Offset, Layout::NumberOfParts, Layout::Number>(segment);
    const SegmentKindEnum kind = Layout::Kind::get(segment);
    if (kind == SegmentKindEnum::RETURN || kind == SegmentKindEnum::ERROR) {
        swapFields<Layout::Function>(segment);
    }
}

void swapHeader(RawPart* part) noexcept {
    using Layout = PartLayout;
    swapFields<Layout::ArgumentCount, Layout::BigArgumentCount, Layout::BufferLength, Layout::BufferSize>(part);
}

void swapData(RawPart* raw, Direction direction) noexcept {
    const Part part(raw);
    if (!part.isValid()) {
        return;
    }
    const std::int32_t count = part.getArgumentCount();
    Cursor cursor(bytesOf(raw) + PART_HEADER_SIZE, part.getBufferLength(), direction);

    switch (part.getPartKind()) {
    case PartKindEnum::ERROR: forEntries(cursor, count, swapError); break;
    case PartKindEnum::TRANSACTION_ID: swapVariableField(cursor); break;
    case PartKindEnum::READLOB_REPLY: forEntries(cursor, count, swapReadLOBReply); break;
    case PartKindEnum::WRITELOB_REQUEST: forEntries(cursor, count, swapWriteLOBRequest); break;
    case PartKindEnum::PARTITION_INFO: swapPartitionInfo(cursor); break;
    case PartKindEnum::CLIENT_INFO: forEntries(cursor, count, swapFieldPair); break;
    case PartKindEnum::TABLE_PARAMETER: cursor.word(); break;
    case PartKindEnum::FETCHSIZE:
        if (count != 0) {
            cursor.word();
        }
        break;

    case PartKindEnum::COMMANDINFO:
    case PartKindEnum::CLIENT_CONTEXT:
    case PartKindEnum::SESSION_CONTEXT:
    case PartKindEnum::PROFILE:
    case PartKindEnum::STATEMENT_CONTEXT:
    case PartKindEnum::CONNECTOPTIONS:
    case PartKindEnum::COMMITOPTIONS:
    case PartKindEnum::FETCHOPTIONS:
    case PartKindEnum::TRANSACTION_FLAGS:
    case PartKindEnum::DBCONNECTINFO:
    case PartKindEnum::LOB_FLAGS:
    case PartKindEnum::RESULTSETOPTIONS:
    case PartKindEnum::XA_TRANSACTION_INFO:
    case PartKindEnum::CLEAN_POOLED_CONN_OPTIONS:
    case PartKindEnum::SESSION_COOKIE:
    case PartKindEnum::SESSION_REATTACH: forEntries(cursor, count, swapOption); break;

    case PartKindEnum::TOPOLOGY_INFORMATION:
    case PartKindEnum::WORKLOAD_REPLAY_CONTEXT:
    case PartKindEnum::SQL_REPLY_OPTIONS:
    case PartKindEnum::SQL_PRINT_OPTIONS:
    case PartKindEnum::CLIENT_ROUTING_INFO: forEntries(cursor, count, swapOptionLine); break;

    default:
        for (const FixedLayout& layout : FIXED_LAYOUTS) {
            if (layout.kind == part.getPartKind()) {
                forEntries(cursor, count, [&](Cursor& entry) { swapFixedEntry(entry, layout); });
            }
        }
        break;
    }
}

void swapPacket(RawPacket* packet, Direction direction) noexcept {
    const bool isForeign = direction == Direction::ToNative;
    const std::uint64_t varpartLength = PacketLayout::VarpartLength::get(packet, isForeign);
    int left = PacketLayout::NumberOfSegments::get(packet, isForeign);
    swapHeader(packet);

    for (std::uint64_t offset = 0; left > 0 && offset + SEGMENT_HEADER_SIZE <= varpartLength; --left) {
        auto* const segment = reinterpret_cast<RawSegment*>(bytesOf(packet) + PACKET_HEADER_SIZE + offset);
        if (isForeign) {
            swapHeader(segment);
        }
        const std::uint64_t length = SegmentLayout::Length::get(segment);
        swapParts(segment, std::min(length, varpartLength - offset), direction);
        if (!isForeign) {
            swapHeader(segment);
        }
        if (length < SEGMENT_HEADER_SIZE) {
            return;
        }
        offset += length;
    }
}

}  // namespace Communication::Protocol::ByteOrder
