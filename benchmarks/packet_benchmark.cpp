// Links: talvo_protocol
//
// What framing costs: both sides copy the same 10,000 values one by one, and ours also writes or reads the packet
// around them.

#include <cstring>
#include <vector>

#include "benchmarks/comparison.hpp"
#include "protocol/Packet.hpp"
#include "protocol/ParametersPart.hpp"

namespace {

using namespace Communication::Protocol;
using Type = DataTypeCodeEnum;
using bench::require;

constexpr int ROWS = 1000;
constexpr std::uint32_t BUFFER_SIZE = 1 << 20;

struct Column {
    DataTypeCodeType type;
    std::uint32_t length;
};

/// Not constant, since a statement's types aren't known to the compiler either.
std::vector<Column> columns = {
    {Type::INT, 4},      {Type::BIGINT, 8},   {Type::STRING, 12}, {Type::DOUBLE, 8},     {Type::STRING, 40},
    {Type::DECIMAL, 16}, {Type::LONGDATE, 8}, {Type::INT, 4},     {Type::VARBINARY, 16}, {Type::STRING, 100},
};

using Buffer = std::vector<unsigned char>;

RawPacket* raw(Buffer& buffer) {
    return reinterpret_cast<RawPacket*>(buffer.data());
}

void copyValues(unsigned char* target, const unsigned char* values) {
    for (int row = 0; row < ROWS; ++row) {
        for (const Column column : columns) {
            std::memcpy(target, values, column.length);
            target += column.length;
            values += column.length;
        }
    }
}

void fillRequest(Buffer& buffer, const unsigned char* values) {
    RequestPacket request(raw(buffer));
    request.reset(BUFFER_SIZE);
    RequestSegment segment = request.addSegment(MessageTypeEnum::EXECUTE);
    require(segment.AddStatementIDPart({1, 2, 3, 4, 5, 6, 7, 8}) == PI_OK);
    ParametersPart part(segment.addParametersPart());
    for (int row = 0; row < ROWS; ++row) {
        for (const Column column : columns) {
            require(part.addParameter(column.type, column.length) == PI_OK);
            std::memcpy(part.valuePosition(), values, column.length);
            part.closeValue();
            values += column.length;
        }
        part.commitRow();
    }
    segment.ClosePart(part);
}

/// Answers the length of a reply that has every value as a variable-length field.
std::uint32_t buildReply(Buffer& buffer, const unsigned char* values) {
    ReplyPacket reply(raw(buffer), BUFFER_SIZE);
    ReplySegment segment = reply.AddSegment(false);
    segment.AddResultSetIDPart({1, 2, 3, 4, 5, 6, 7, 8});
    Part part = segment.addResultSetPart();
    for (int row = 0; row < ROWS; ++row) {
        for (const Column column : columns) {
            require(part.AddVariableFieldData(values, column.length) == PI_OK);
            values += column.length;
        }
    }
    part.setArgumentCount(ROWS);
    segment.ClosePart(part);
    return static_cast<std::uint32_t>(reply.getLength());
}

void walkReply(Buffer& buffer, std::uint32_t receivedLength, unsigned char* target) {
    ReplyPacket reply(raw(buffer));
    require(reply.validate(receivedLength));
    const Part part = reply.GetFirstSegment().FindPart(PartKindEnum::RESULTSET);
    std::uint32_t cursor = 0;
    for (std::size_t left = part.getArgumentCount() * columns.size(); left > 0; --left) {
        std::uint32_t length = 0;
        const unsigned char* const value = part.getNextVariableLengthString(cursor, length);
        require(value != nullptr);
        std::memcpy(target, value, length);
        target += length;
    }
}

}  // namespace

void bench::run() {
    Buffer values(BUFFER_SIZE, 'x');
    Buffer packet(BUFFER_SIZE);
    keep(columns);
    compare(
        {"fill a request, 1,000 rows of 10 parameters", "memcpy of the values", 0.5},
        [&] {
            fillRequest(packet, values.data());
            keep(packet[0]);
        },
        [&] {
            copyValues(packet.data(), values.data());
            keep(packet[0]);
        });

    const std::uint32_t length = buildReply(packet, values.data());
    compare(
        {"walk a reply, 1,000 rows of 10 columns", "memcpy of the values", 0.5},
        [&] {
            walkReply(packet, length, values.data());
            keep(values[0]);
        },
        [&] {
            copyValues(values.data(), packet.data());
            keep(values[0]);
        });
}
