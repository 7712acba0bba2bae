#include "protocol/Packet.hpp"

#include <gmock/gmock.h>

#include "protocol/ErrorPart.hpp"
#include "protocol/StatementParts.hpp"
#include "testing/wire_bytes.hpp"

namespace {

using namespace Communication::Protocol;
using testing::ElementsAre;
using testing::fromHex;
using testing::WireBytes;
using Kind = PartKindEnum;

constexpr Identifier ID = {1, 2, 3, 4, 5, 6, 7, 8};

RawPacket* raw(WireBytes& bytes) {
    return reinterpret_cast<RawPacket*>(bytes.data());
}

WireBytes sent(const Packet& packet) {
    const unsigned char* const start = bytesOf(packet.getRawPacket());
    return {start, start + packet.getLength()};
}

/// A request with one segment, in a used buffer that has `room` bytes after the segment's header.
struct Request {
    explicit Request(std::uint32_t room) : buffer(56 + room, 0xEE), packet(raw(buffer)) {
        packet.reset(buffer.size());
        segment = packet.addSegment(MessageTypeEnum::EXECUTEDIRECT);
    }

    WireBytes buffer;
    RequestPacket packet;
    RequestSegment segment;
};

struct Reply {
    explicit Reply(std::uint32_t room) : buffer(56 + room, 0xEE), packet(raw(buffer), buffer.size()) {
        segment = packet.AddSegment(true);
    }

    WireBytes buffer;
    ReplyPacket packet;
    ReplySegment segment;
};

/// What the headers of a received segment claim, and the bytes that it really takes.
struct Claims {
    std::int32_t length;
    std::int16_t partCount;
    std::vector<std::int32_t> partLengths;
    std::size_t bytes;
};

/// Lays out a packet without the code under test. The parts get the kinds 1, 2, ...
WireBytes receive(const std::vector<Claims>& segments) {
    WireBytes bytes(32);
    const auto put = [&](std::size_t offset, auto value) { std::memcpy(&bytes[offset], &value, sizeof value); };
    for (const Claims& segment : segments) {
        const std::size_t start = bytes.size();
        bytes.resize(start + 1024);
        put(start, segment.length);
        put(start + 8, segment.partCount);
        std::size_t part = start + 24;
        std::uint8_t kind = 0;
        for (const std::int32_t length : segment.partLengths) {
            put(part, ++kind);
            put(part + 8, length);
            part += 16 + (length + 7) / 8 * 8;
        }
        bytes.resize(start + segment.bytes);
    }
    put(12, static_cast<std::int32_t>(bytes.size() - 32));
    put(16, static_cast<std::int32_t>(bytes.size() - 32));
    put(20, static_cast<std::uint16_t>(segments.size()));
    return {bytes.begin(), bytes.end()};
}

std::vector<int> kindsOf(const Segment& segment, bool otherByteOrder = false) {
    std::vector<int> kinds;
    for (Part part; (part = segment.GetNextPart(part, otherByteOrder)).isValid();) {
        kinds.push_back(static_cast<int>(part.getPartKind()));
    }
    return kinds;
}

TEST(RequestPacket, IsLaidOutToTheByteOverWhatTheBufferHeld) {
    Request request(203);
    request.packet.setSessionID(0x1122334455667788);
    request.packet.setPacketCount(5);
    request.packet.setPacketOption(PacketOptionEnum::REATTACH);
    request.segment.setCommit(true);
    request.segment.addCommandOption(CommandOptionEnum::HOLD_OVER_COMMIT);
    request.segment.addCommandOption(CommandOptionEnum::SCROLLABLE_CURSOR);
    Part command = request.segment.AddPart(Kind::COMMAND);
    command.AddArgument("hello", 5);
    request.segment.ClosePart(command);
    EXPECT_EQ(request.segment.AddStatementIDPart(ID), PI_OK);
    RequestSegment second = request.packet.addSegment(MessageTypeEnum::FETCHNEXT);
    EXPECT_EQ(second.AddResultSetIDPart(ID), PI_OK);
    EXPECT_EQ(second.addFetchSize(300), PI_OK);
    EXPECT_EQ(second.addFetchOffset(-2), PI_OK);

    EXPECT_EQ(sent(request.packet), fromHex("8877665544332211 05000000 b0000000 e3000000 0200 04 00 00000000 00000000"
                                            "48000000 00000000 0200 0100 01 02 01 28 0000000000000000"
                                            "03 00 0100 00000000 05000000 b8000000 68656c6c6f000000"
                                            "0a 00 0100 00000000 08000000 a0000000 0102030405060708"
                                            "68000000 48000000 0300 0200 01 47 00 00 0000000000000000"
                                            "0d 00 0100 00000000 08000000 70000000 0102030405060708"
                                            "2d 00 0100 00000000 04000000 58000000 2c01000000000000"
                                            "2c 00 0100 00000000 0a000000 40000000 0104feffffffffffffff 000000000000"));
    EXPECT_EQ(request.packet.GetNextSegment(request.segment).getRawSegment(), second.getRawSegment());
    EXPECT_FALSE(request.packet.GetNextSegment(second).isValid());
    EXPECT_TRUE(request.packet.validate(request.packet.getLength(), false));

    request.packet.reset(0);
    EXPECT_EQ(sent(request.packet), fromHex("0000000000000000 00000000 00000000 e3000000 0000 0000 0000000000000000"));
    EXPECT_FALSE(request.packet.getFirstSegment().isValid());
}

TEST(RequestPacket, RefusesWhatHasNoRoomAndStaysAsItWas) {
    EXPECT_TRUE(Request(32).segment.AddPart(Kind::COMMAND, 9).isValid());
    EXPECT_FALSE(Request(31).segment.AddPart(Kind::COMMAND, 9).isValid());
    EXPECT_TRUE(Request(24).packet.addSegment(MessageTypeEnum::PING).isValid());

    Request request(23);
    const WireBytes before = request.buffer;
    EXPECT_FALSE(request.packet.addSegment(MessageTypeEnum::PING).isValid());
    EXPECT_FALSE(request.segment.AddPart(Kind::COMMAND, 0xFFFFFFF0).isValid());
    EXPECT_FALSE(request.segment.AddPart(Kind::COMMAND, UINT64_MAX).isValid());
    EXPECT_FALSE(request.segment.addTableParameterPart(1).isValid());
    EXPECT_EQ(request.segment.AddStatementIDPart(ID), PI_BUFFER_FULL);
    EXPECT_EQ(request.segment.addFetchSize(1), PI_NOT_OK);
    EXPECT_EQ(request.segment.ExtendLength(24), PI_BUFFER_FULL);
    EXPECT_EQ(request.buffer, before);
    EXPECT_EQ(request.segment.addFetchOffset(1), PI_BUFFER_FULL);
}

TEST(RequestPacket, EndsAtTheLimitsOfItsCountFields) {
    Request request(65536 * 24 + 32768 * 16);
    for (int i = 0; i < 32767; ++i) {
        request.segment.AddPart(Kind::COMMAND);
    }
    EXPECT_EQ(request.segment.AddResultSetIDPart(ID), PI_TOO_MANY_PARTS);
    EXPECT_EQ(request.segment.addStreamResult(1), PI_TOO_MANY_PARTS);
    EXPECT_EQ(request.segment.getNumberOfParts(), 32767);

    while (request.packet.addSegment(MessageTypeEnum::PING).isValid()) {
    }
    EXPECT_EQ(request.packet.getNumberOfSegments(), 65535);
}

TEST(RequestPacket, AnOpenPartGoesOnInALargerBuffer) {
    Request request(48);
    request.segment.AddStatementIDPart(ID);
    Part part = request.segment.addParametersPart();
    ASSERT_EQ(part.AddInt8(-1), PI_OK);
    ASSERT_EQ(part.AddInt1(7), PI_BUFFER_FULL);

    WireBytes larger = request.buffer;
    larger.resize(larger.size() + 16);
    request.packet.ReplaceRawPacketPointer(raw(larger), larger.size());
    request.packet.UpdateSegmentPointer(request.segment, 1);
    part = request.segment.FindPart(Kind::PARAMETERS);

    EXPECT_EQ(part.freeBytes(), 16U);
    EXPECT_EQ(part.AddInt1(7), PI_OK);
    request.segment.ClosePart(part);
    EXPECT_EQ(request.segment.getRemainingBytes(), 8U);
    EXPECT_EQ(part.getInt8(0), -1);
    EXPECT_TRUE(request.packet.validate(request.packet.getLength(), false));

    request.packet.UpdateSegmentPointer(request.segment, 2);
    EXPECT_FALSE(request.segment.isValid());
}

TEST(RequestPacket, SetLengthCarriesThePacketAlong) {
    Request request(64);
    request.segment.SetLength(41);
    EXPECT_EQ(request.packet.getVarpartLength(), 48U);
    request.segment.SetLength(24);
    EXPECT_EQ(request.packet.getVarpartLength(), 24U);
}

TEST(RequestPacket, OverwritesTheStatementID) {
    Request request(64);
    const Identifier other = {9, 9, 9, 9, 9, 9, 9, 9};
    EXPECT_EQ(request.packet.setStatementID(other), PI_NOT_OK);
    request.segment.addFetchSize(1);
    request.segment.AddStatementIDPart(ID);
    EXPECT_EQ(request.packet.setStatementID(other), PI_OK);
    EXPECT_EQ(request.segment.FindPart(Kind::STATEMENTID).getInt8(0), 0x0909090909090909);
}

TEST(RequestPacket, StampsTheProfile) {
    const struct {
        const char* before;
        PI_Retcode result;
        const char* after;
    } cases[] = {
        {"0104 ffffffffffffffff 0004 ffffffffffffffff", PI_OK, "0104 0800000000000000 0004 0700000000000000"},
        {"0003 ffffffff 0104 ffffffffffffffff", PI_NOT_OK, "0003 ffffffff 0104 ffffffffffffffff"},
        {"0004 ffffffffffffffff", PI_NO_DATA_FOUND, "0004 0700000000000000"},
        {"0004 ffffffffffffffff 0104 ffff", PI_NO_DATA_FOUND, "0004 0700000000000000 0104 ffff"},
        {"0502 ffff 0004 ffffffffffffffff", PI_NOT_OK, "0502 ffff 0004 ffffffffffffffff"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.before);
        Request request(64);
        Part part = request.segment.AddPart(Kind::PROFILE);
        const WireBytes options = fromHex(row.before);
        part.AddData(options.data(), options.size());
        part.setArgumentCount(2);
        request.segment.ClosePart(part);
        EXPECT_EQ(request.packet.storeProfile(7, 8), row.result);
        EXPECT_EQ(WireBytes(part.getReadData(), part.getReadData(options.size())), fromHex(row.after));
    }
    EXPECT_EQ(Request(64).packet.storeProfile(7, 8), PI_NOT_OK);
}

TEST(Packet, KeepsBothLengthsAroundCompression) {
    Request request(0);
    request.packet.setPacketOption(PacketOptionEnum::REATTACH);
    request.packet.setVarpartLength(0x1000);
    Packet::adjustHeaderAfterCompress(raw(request.buffer), 0x50);
    EXPECT_EQ(WireBytes(&request.buffer[12], &request.buffer[28]), fromHex("50000000 18000000 0100 06 00 00100000"));
    Packet::adjustHeaderAfterDecompress(raw(request.buffer));
    EXPECT_EQ(WireBytes(&request.buffer[12], &request.buffer[28]), fromHex("00100000 18000000 0100 04 00 50000000"));
}

TEST(Packet, IsWalkedInTheOtherByteOrder) {
    WireBytes bytes = fromHex(
        "0000000000000007 00000002 00000058 00000058 0002 00 00 00000000 00000000"
        "00000040 00000000 0002 0001 01 02 00 00 0000000000000000"
        "03 00 0001 00000000 00000001 00000001 4100000000000000"
        "0a 00 0000 00000000 00000000 00000000"
        "00000018 00000040 0000 0002 01 19 00 00 0000000000000000");
    const RequestPacket packet(raw(bytes), EndiannessEnum::BIG);
    EXPECT_EQ(packet.getSessionID(), 7);
    EXPECT_THAT(kindsOf(packet.getFirstSegment(), true), ElementsAre(3, 10));
    EXPECT_EQ(packet.GetNextSegment(packet.getFirstSegment()).getMessageType(), MessageTypeEnum::PING);
}

TEST(Packet, NullViewsAcceptEveryOperation) {
    RequestPacket request;
    request.reset(100);
    request.ReplaceRawPacketPointer(nullptr, 100);
    RequestSegment segment = request.addSegment(MessageTypeEnum::PING);
    Part part = segment.AddPart(Kind::COMMAND);
    segment.ClosePart(part);
    segment.SetLength(8);
    EXPECT_EQ(part.AddData("", 0), PI_BUFFER_FULL);
    EXPECT_EQ(part.getReadData(), nullptr);
    EXPECT_EQ(segment.ExtendLength(0), PI_NOT_OK);
    EXPECT_EQ(segment.AddStatementIDPart(ID), PI_NOT_OK);
    EXPECT_EQ(segment.getRemainingBytes(), 0U);
    EXPECT_FALSE(request.GetNextSegment(segment).isValid());
    EXPECT_FALSE(request.validate(100, false));

    ReplyPacket reply;
    EXPECT_FALSE(reply.validate(100));
    EXPECT_FALSE(reply.Init(request));
    EXPECT_FALSE(reply.GetFirstSegment().FindPart(Kind::NIL).isValid());
    EXPECT_EQ(reply.AddSegment(false).addRowsAffectedPart(1), PI_TOO_MANY_PARTS);
    EXPECT_EQ(ReplySegment().addErrorPart(1, 0, 0, ErrorLevelEnum::ERROR, "HY000", ""), PI_BUFFER_FULL);
}

TEST(Validation, AcceptsOnlyWhatLiesInTheReceivedBytes) {
    const struct {
        const char* what;
        std::vector<Claims> segments;
        bool asReply;
        bool asRequest;
    } cases[] = {
        {"no segments", {}, true, true},
        {"two whole segments", {{64, 2, {5, 0}, 64}, {24, 0, {}, 24}}, true, true},
        {"a segment header cut short", {{24, 0, {}, 23}}, false, false},
        {"a segment shorter than its header", {{23, 0, {}, 24}}, false, false},
        {"a negative number of parts", {{24, -1, {}, 24}}, false, false},
        {"a counted part that isn't there", {{40, 2, {0}, 48}}, false, false},
        {"7 bytes of padding missing", {{48, 1, {1}, 41}}, true, false},
        {"8 bytes missing", {{48, 1, {0}, 40}}, false, false},
        {"a byte of data missing", {{48, 1, {8}, 47}}, false, false},
        {"padding missing before a further part", {{41, 2, {1}, 41}}, false, false},
        {"a negative part length", {{48, 1, {-8}, 48}}, false, false},
        {"a negative length of the last segment", {{-8, 0, {}, 24}}, false, false},
        {"a negative length of the first segment", {{-8, 0, {}, 24}, {24, 0, {}, 24}}, false, false},
        {"a first segment far beyond the end", {{4096, 0, {}, 24}, {24, 0, {}, 24}}, false, false},
        {"a first segment that swallows the second", {{32, 0, {}, 24}, {24, 0, {}, 24}}, false, false},
        {"spare bytes in the first segment", {{64, 0, {}, 64}, {48, 1, {8}, 48}}, true, true},
        {"spare bytes don't count for the next", {{64, 0, {}, 64}, {48, 1, {40}, 48}}, false, false},
        {"a segment shorter than its parts", {{24, 1, {8}, 48}, {24, 0, {}, 24}}, true, false},
    };
    for (const auto& row : cases) {
        WireBytes bytes = receive(row.segments);
        const WireBytes received = bytes;
        EXPECT_EQ(RequestPacket(raw(bytes)).validate(bytes.size(), false), row.asRequest) << row.what;
        EXPECT_EQ(bytes, received) << row.what;
        EXPECT_EQ(ReplyPacket(raw(bytes)).validate(bytes.size()), row.asReply) << row.what;
    }
}

TEST(Validation, HoldsThePacketHeaderAgainstTheReceivedLength) {
    WireBytes bytes = receive({{24, 0, {}, 24}});
    ReplyPacket reply(raw(bytes));
    for (const std::uint32_t length : {0U, 31U, 55U, 0x80000000U}) {
        EXPECT_FALSE(reply.validate(length)) << length;
    }
    reply.setVarpartLength(0xFFFFFFFF);
    EXPECT_FALSE(reply.validate(56));

    reply.setVarpartLength(24);
    reply.setVarpartSize(8);
    EXPECT_FALSE(RequestPacket(raw(bytes)).validate(56, false));
    EXPECT_TRUE(reply.validate(56));
    EXPECT_EQ(reply.getVarpartSize(), 24U);
}

TEST(Validation, RepairsTheLengthsAndSizesOfAReply) {
    WireBytes bytes = receive({{24, 2, {8, 3}, 72}, {48, 1, {1}, 41}});
    ReplyPacket reply(raw(bytes));
    ASSERT_TRUE(reply.validate(bytes.size()));

    const ReplySegment first = reply.GetFirstSegment();
    const ReplySegment last = reply.GetNextSegment(first);
    EXPECT_EQ(first.getLength(), 72U);
    EXPECT_EQ(first.getFirstPart().getBufferSize(), 73U);
    EXPECT_THAT(kindsOf(first), ElementsAre(1, 2));
    EXPECT_EQ(last.getLength(), 41U);
    EXPECT_EQ(last.getFirstPart().getBufferSize(), 1U);
}

TEST(Validation, ASegmentGrownOverMissingPaddingYieldsNothingBehindItsData) {
    WireBytes bytes = receive({{24, 2, {0, 1}, 57}});
    ReplyPacket reply(raw(bytes));
    ASSERT_TRUE(reply.validate(bytes.size()));

    EXPECT_EQ(reply.GetFirstSegment().getLength(), 64U);
    EXPECT_THAT(kindsOf(reply.GetFirstSegment()), ElementsAre(1, 2));
}

TEST(ReplyWalk, GoesByTheLengthButYieldsNoPartThatLeavesTheSegment) {
    const struct {
        Claims segment;
        std::vector<int> kinds;
    } cases[] = {
        {{56, 1, {0, 0}, 56}, {1}},                // no next part in a segment of one
        {{72, 2, {0, 0, 0}, 72}, {1, 2, 3}},       // an uncounted part inside the segment
        {{72, 2, {0, 0, 1}, 80}, {1, 2}},          // its data lies outside
        {{80, 2, {0, 0, INT32_MIN}, 80}, {1, 2}},  // it claims 2 GB
        {{71, 2, {0, 0, 0}, 71}, {1, 2}},          // its header is cut short
        {{40, 0, {0}, 40}, {}},
    };
    for (const auto& row : cases) {
        WireBytes bytes = receive({row.segment});
        bytes[44] = 1;  // the peer calls it a request segment
        ReplyPacket reply(raw(bytes));
        ASSERT_TRUE(reply.validate(bytes.size()));
        EXPECT_EQ(kindsOf(reply.GetFirstSegment()), row.kinds);
    }
}

TEST(ReplyWalk, VisitsOnlyTheCountedSegments) {
    WireBytes bytes = receive({{24, 0, {}, 24}, {4096, 9, {}, 24}});
    ReplyPacket reply(raw(bytes));
    reply.setNumberOfSegments(1);
    ASSERT_TRUE(reply.validate(bytes.size()));
    EXPECT_FALSE(reply.GetNextSegment(reply.GetFirstSegment()).isValid());

    reply.setNumberOfSegments(0);
    EXPECT_FALSE(reply.GetFirstSegment().isValid());
}

TEST(ReplyWalk, DoesNotFollowTheOffsetThatASegmentClaims) {
    WireBytes bytes = receive({{24, 0, {}, 24}});
    bytes[39] = 0x70;
    ReplyPacket reply(raw(bytes));
    ASSERT_TRUE(reply.validate(bytes.size()));
    EXPECT_EQ(reply.GetFirstSegment().getSize(), 24U);
}

TEST(ReplyPacket, IsLaidOutToTheByte) {
    Reply reply(200);
    Request request(0);
    request.packet.setSessionID(9);
    request.packet.setPacketCount(3);
    ASSERT_TRUE(reply.packet.Init(request.packet));
    ReplySegment segment = reply.packet.AddSegment(true);
    segment.setFunctionCode(FunctionCodeEnum::UPDATE);
    EXPECT_EQ(segment.addRowsAffectedPart(-2), PI_OK);
    EXPECT_EQ(segment.addTavecIStreamPart(6, "ab", 2, 32767), PI_OK);
    EXPECT_EQ(segment.addErrorPart(257, 4, 3, ErrorLevelEnum::ERROR, "HY000", "bad"), PI_OK);

    EXPECT_EQ(sent(reply.packet),
              fromHex("0900000000000000 03000000 70000000 e0000000 0100 00 00 00000000 00000000"
                      "70000000 00000000 0300 0100 05 01 0300 0000000000000000"
                      "0c 00 0100 00000000 04000000 b8000000 feffffff00000000"
                      "19 00 ff7f 00000000 06000000 a0000000 0600000061620000"
                      "06 00 0100 00000000 16000000 88000000 01010000 04000000 03000000 01 4859303030 626164 000000"));
}

TEST(ReplyPacket, RefusesWhatHasNoRoom) {
    EXPECT_FALSE(Reply(24).packet.AddSegment(false).isValid());
    EXPECT_TRUE(Reply(25).packet.AddSegment(false).isValid());
    EXPECT_FALSE(Reply(63).segment.addResultSetMetaDataPart(2).isValid());
    EXPECT_EQ(Reply(64).segment.addResultSetMetaDataPart(2).getArgumentCount(), 2);
    EXPECT_EQ(Reply(40).segment.addErrorPart(1, 0, 5, ErrorLevelEnum::ERROR, "HY000", "12345"), PI_BUFFER_FULL);
    EXPECT_EQ(Reply(41).segment.addErrorPart(1, 0, 5, ErrorLevelEnum::ERROR, "HY000", "12345"), PI_OK);
    EXPECT_EQ(Reply(24).segment.addTavecOStreamPart(1, "12345", 5), PI_NOT_OK);
}

TEST(ReplySegment, FindsTheFirstPartOfAKindOrTheLastOfSeveralKinds) {
    Reply reply(200);
    reply.segment.addErrorPart(1, 0, 0, ErrorLevelEnum::WARNING, "01000", "");
    reply.segment.addRowsAffectedPart(1);
    reply.segment.addErrorPart(2, 0, 0, ErrorLevelEnum::ERROR, "HY000", "");

    const PartKind kinds[] = {Kind::RESULTSET, Kind::ERROR};
    Part parts[] = {reply.segment.getFirstPart(), Part()};
    EXPECT_EQ(reply.segment.FindParts(2, kinds, parts), 2);
    EXPECT_FALSE(parts[0].isValid());
    EXPECT_EQ(parts[1].getInt4(0), 2);
    EXPECT_EQ(reply.segment.FindPart(Kind::ERROR).getInt4(0), 1);
    EXPECT_FALSE(reply.segment.FindPart(Kind::RESULTSET).isValid());
}

}  // namespace
