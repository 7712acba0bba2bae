#include "protocol/RequestPacketValidator.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using namespace Communication::Protocol;

struct Request {
    MessageTypeEnum type = MessageTypeEnum::PREPARE;
    std::string data = "SELECT 1";
    PartKindEnum kind = PartKindEnum::COMMAND;
    int packetCount = 1;
    int sessionId = 1;
    int countedSegments = 1;

    RequestPacket buildIn(std::vector<unsigned char>& bytes) const {
        RequestPacket packet(reinterpret_cast<RawPacket*>(bytes.data()));
        packet.reset(bytes.size());
        packet.setPacketCount(packetCount);
        packet.setSessionID(sessionId);
        RequestSegment segment = packet.addSegment(type);
        segment.AddStatementIDPart({1, 2, 3});
        Part part = segment.AddPart(kind);
        part.AddData(data.data(), data.size());
        segment.ClosePart(part);
        packet.setNumberOfSegments(countedSegments);
        return packet;
    }
};

TEST(RequestPacketValidator, ComparesStructureAndSqlTextOnly) {
    using enum MessageTypeEnum;
    struct Case {
        Request generated;
        Request captured;
        bool isValid;
    };
    const Case cases[] = {
        {{}, {.sessionId = 2}, true},
        {{}, {.packetCount = 2}, false},
        {{}, {.type = EXECUTEDIRECT}, false},
        {{}, {.data = "SELECT 2"}, false},
        {{.type = EXECUTEDIRECT}, {.type = EXECUTEDIRECT, .data = "SELECT 12"}, false},
        {{EXECUTE, "a", PartKindEnum::PARAMETERS}, {EXECUTE, "bc", PartKindEnum::PARAMETERS}, true},
        {{.kind = PartKindEnum::PARAMETERS}, {.kind = PartKindEnum::PARAMETERS}, false},
        {{}, {.countedSegments = 2}, false},
        {{.countedSegments = 2}, {.countedSegments = 2}, true},
    };
    std::vector<unsigned char> first(256);
    std::vector<unsigned char> second(256);
    for (const Case& row : cases) {
        EXPECT_EQ(validPacket(row.generated.buildIn(first), row.captured.buildIn(second)), row.isValid) << &row - cases;
    }
}

}  // namespace
