#include "protocol/ByteOrder.hpp"

#include <gmock/gmock.h>

#include <random>

#include "protocol/Packet.hpp"
#include "testing/wire_bytes.hpp"

namespace {

using namespace Communication::Protocol;
using ByteOrder::Direction;
using testing::fromHex;
using testing::WireBytes;

RawPacket* raw(WireBytes& bytes) {
    return reinterpret_cast<RawPacket*>(bytes.data());
}

TEST(ByteOrder, ConvertsTheDataOfEachKindOfPartBothWays) {
    struct Case {
        int kind;
        int arguments;
        std::string native;
        std::string other;
    };
    const std::string id = "0102030405060708";
    const std::string pattern(520, 'a');
    const Case cases[] = {
        {6, 2, "0a000000 02000000 06000000 01 4859303030 414243444546 00 00000000000000 0b000000 03000000 00000000",
         "0000000a 00000002 00000006 01 4859303030 414243444546 00 00000000000000 0000000b 00000003 00000000"},
        {11, 1, "f6 0200 4142", "f6 0002 4142"},
        {12, 2, "01000000 02000000 03000000", "00000001 00000002 03000000"},
        {16, 9, "01000000 020000", "00000001 020000"},
        {17, 2, id + "0100000000000000 02000000 01020304" + id + "0300000000000000 04000000 01020304",
         id + "0000000000000001 00000002 01020304" + id + "0000000000000003 00000004 01020304"},
        {18, 2, id + "06 02000000 010203 4142" + id + "06 01000000 010203 41",
         id + "06 00000002 010203 4142" + id + "06 00000001 010203 41"},
        {28, 2, id + "06 0500000000000000 01000000 41" + id + "06 0600000000000000 00000000",
         id + "06 0000000000000005 00000001 41" + id + "06 0000000000000006 00000000"},
        {45, 2, "01000000 02000000", "00000001 02000000"},
        {45, 0, "01000000", "01000000"},
        {47, 1, "01020304 05000000 0600 0700 0800 0900", "01020304 00000005 0006 0007 0008 0009"},
        {48, 1, "0102 0300 0400 0506 07000000 08000000 09000000 0a000000",
         "0102 0003 0004 0506 00000007 00000008 00000009 0000000a"},
        {49, 2, id + "0100000000000000 02000000" + pattern + id + "0300000000000000",
         id + "0000000000000001 00000002" + pattern + id + "0000000000000003"},
        {50, 1, id, "0807060504030201"},
        {76, 0, "01000000 02000000", "00000001 02000000"},
        {42, 5, "01 1c 01  02 03 01000000  03 02  04 1d 0200 4142  05 07" + id,
         "01 1c 01  02 03 00000001  03 02  04 1d 0002 4142  05 07 0807060504030201"},
        {42, 2, "01 1d feff  02 03 01000000", "01 1d fffe  02 03 01000000"},
        {15, 2, "0100 01 03 07000000  0200 01 01 05 02 03 08000000",
         "0001 01 03 00000007  0002 01 01 05 02 03 00000008"},
        {57, 2, "01 41 ff  f7 01000000 42 f6 0100 43", "01 41 ff  f7 00000001 42 f6 0001 43"},
        {40, 1,
         "01020304 00000000 01000000 02000000 05000000 01020304 01000000 03000080 07000000 08000000 09000000 01020304"
         "02000000 01000080",
         "01020304 00000000 00000001 00000002 00000005 01020304 00000001 80000003 00000007 00000008 00000009 01020304"
         "00000002 80000001"},
        {40, 1, "01020304 02000000 00000000 00000000 07000000 01 f6010041 ff 010203040506 08000000 01 00 00",
         "01020304 00000002 00000000 00000000 00000007 01 f6000141 ff 010203040506 00000008 01 00 00"},
        {32, 1, id, id},
    };
    for (const Case& row : cases) {
        testing::PartBuffer buffer(row.arguments, row.native);
        RawPart* const part = buffer.part().getRawPart();
        PartLayout::Kind::set(part, static_cast<PartKindEnum>(row.kind));

        ByteOrder::swapData(part, Direction::FromNative);
        EXPECT_EQ(buffer.data(), fromHex(row.other)) << row.kind;
        ByteOrder::swapData(part, Direction::ToNative);
        EXPECT_EQ(buffer.data(), fromHex(row.native)) << row.kind;
    }
}

// A request segment with a part, a reply segment and an error segment.
const char* const NATIVE =
    "0700000000000000 02000000 60000000 60000000 0300 04 01 09000000 01020304"
    "30000000 00000000 0100 0100 01 02 01 08 0102030405060708"
    "0c 01 0100 02000000 04000000 38000000 05000000 00000000"
    "18000000 30000000 0000 0200 02 01 0500 0000000000000000"
    "18000000 48000000 0000 0300 05 01 0600 0000000000000000";
const char* const OTHER =
    "0000000000000007 00000002 00000060 00000060 0003 04 01 00000009 01020304"
    "00000030 00000000 0001 0001 01 02 01 08 0102030405060708"
    "0c 01 0001 00000002 00000004 00000038 00000005 00000000"
    "00000018 00000030 0000 0002 02 01 0005 0000000000000000"
    "00000018 00000048 0000 0003 05 01 0006 0000000000000000";

TEST(ByteOrder, ConvertsWholePackets) {
    WireBytes bytes = fromHex(NATIVE);
    RequestPacket packet(raw(bytes));
    packet.swapFromNative();
    EXPECT_EQ(bytes, fromHex(OTHER));
    EXPECT_TRUE(packet.hasOtherByteOrder());
    packet.swapToNative();
    EXPECT_EQ(bytes, fromHex(NATIVE));
    EXPECT_FALSE(packet.hasOtherByteOrder());

    bytes = fromHex(OTHER);
    EXPECT_TRUE(RequestPacket(raw(bytes)).changeByteOrderAndValidate(bytes.size()));
    EXPECT_EQ(bytes, fromHex(NATIVE));

    bytes = fromHex(OTHER);
    ReplyPacket reply(raw(bytes), EndiannessEnum::BIG);
    EXPECT_TRUE(reply.validate(bytes.size()));
    EXPECT_EQ(bytes, fromHex(NATIVE));
    EXPECT_EQ(reply.getSessionID(), 7);
}

TEST(ByteOrder, ChecksALengthBeforeItConvertsTheData) {
    constexpr std::size_t PART = 56;
    constexpr std::size_t GUARD = 64;
    WireBytes hostile = fromHex(OTHER);
    const std::size_t size = hostile.size();
    std::ranges::copy(fromHex("0c 01 7fff 00000000 7fffffff"), &hostile[PART]);
    for (std::size_t index = 0; index < GUARD; ++index) {
        hostile.push_back(index);
    }
    const auto data = [&](const WireBytes& bytes) { return WireBytes(&bytes[PART + 16], &bytes[PART + 24]); };
    const auto guard = [&](const WireBytes& bytes) { return WireBytes(bytes.end() - GUARD, bytes.end()); };

    const std::function<void(WireBytes&)> conversions[] = {
        [&](WireBytes& bytes) { EXPECT_FALSE(RequestPacket(raw(bytes)).changeByteOrderAndValidate(size)); },
        [&](WireBytes& bytes) { EXPECT_FALSE(ReplyPacket(raw(bytes)).changeByteOrderAndValidate(size)); },
        [&](WireBytes& bytes) { ReplyPacket(raw(bytes), EndiannessEnum::BIG).swapToNative(); },
    };
    for (const auto& convert : conversions) {
        WireBytes bytes = hostile;
        convert(bytes);
        EXPECT_EQ(data(bytes), data(hostile));
        EXPECT_EQ(guard(bytes), guard(hostile));
    }
}

/// Under the address sanitizer this finds a step beyond the received bytes.
TEST(ByteOrder, StaysInsideDamagedPackets) {
    std::mt19937 random(1);  // NOLINT(cert-msc32-c,cert-msc51-cpp): the same cases in every run
    const WireBytes sound = fromHex(OTHER);
    for (int round = 0; round < 20'000; ++round) {
        WireBytes bytes(sound.begin(), sound.end() - (round % 4 == 0 ? random() % sound.size() : 0));
        for (int change = 0; change < 4; ++change) {
            bytes[random() % bytes.size()] = random() % 2 == 0 ? random() % 90 : random();
        }
        WireBytes copy = bytes;
        if (RequestPacket request(raw(bytes)); request.changeByteOrderAndValidate(bytes.size())) {
            EXPECT_TRUE(request.validate(bytes.size(), false));
        }
        if (ReplyPacket reply(raw(copy)); reply.changeByteOrderAndValidate(copy.size())) {
            EXPECT_TRUE(reply.validate(copy.size()));
        }
    }
}

}  // namespace
