#include "protocol/PacketTrace.hpp"

#include <gmock/gmock.h>

#include "testing/printed.hpp"
#include "testing/wire_bytes.hpp"

namespace {

using namespace Communication::Protocol;
using testing::fromHex;
using testing::HasSubstr;
using testing::printed;
using testing::WireBytes;

RawPacket* raw(WireBytes& bytes) {
    return reinterpret_cast<RawPacket*>(bytes.data());
}

/// Without the first line, which has the time.
template <class Value>
std::string body(const Value& value) {
    const std::string text = printed(value);
    return text.substr(text.find('\n') + 1);
}

/// EXECUTEDIRECT with an SQL text of 20 bytes and a statement id.
WireBytes request() {
    return fromHex(
        "0700000000000000 02000000 58000000 00010000 0100 04 00 1c000000 00000000"
        "58000000 00000000 0200 0200 01 02 01 08 0000000000000000"
        "03 00 0100 00000000 14000000 d8000000 53454c454354201f7f8031323334353637383930 00000000"
        "0a 01 ffff 00000100 08000000 b0000000 0102030405060708");
}

TEST(PacketTrace, ShowsARequestInFullInEitherByteOrder) {
    WireBytes bytes = request();
    RequestPacket packet(raw(bytes));
    const std::string expected = R"(  SUPPORTS REATTACH
  SESSION ID: 7 PACKET COUNT: 2
  VARPART LENGTH: 88 VARPART SIZE: 256
  COMPRESSED VARPART LENGTH: 28 (COMPRESSION RATE: 2.00)
  NO OF SEGMENTS: 1
    SEGMENT 1 OF 1 MESSAGE TYPE: EXECUTEDIRECT
      LENGTH: 88 OFFSET: 0
      NO OF PARTS: 2 NUMBER: 2(!)
      KIND: CMD AUTOCOMMIT: 1
      OPTIONS: )" + printed(CommandOptions(8)) +
                                 R"(
      PART 1 COMMAND
        LENGTH: 20 SIZE: 216
        ARGUMENTS: 1
        ATTRIBUTES: ()
        DATA:
      0|53 45 4C 45 43 54 20 1F 7F 80 31 32 33 34 35 36|SELECT .)"
                                 "\x7F"
                                 R"(.123456|
     10|37 38 39 30                                    |7890            |
      PART 2 STATEMENTID
        LENGTH: 8 SIZE: 176
        ARGUMENTS: 65536
        ATTRIBUTES: (LAST_PACKET)
        DATA:
      0|01 02 03 04 05 06 07 08                        |........        |
</REQUEST>
)";

    EXPECT_THAT(printed(packet), testing::ContainsRegex("^<REQUEST>    [-0-9]{10} [:.0-9]{15}\n"));
    EXPECT_EQ(body(packet), expected);
    packet.swapFromNative();
    EXPECT_EQ(body(packet), expected);
}

TEST(PacketTrace, HoldsDataBackByMaskAndLimit) {
    WireBytes bytes = request();
    const RequestPacket packet(raw(bytes));

    EXPECT_THAT(body(TraceRequestPacket{packet, true}), HasSubstr("DATA:\n        [MASKED]\n      PART 2"));
    EXPECT_THAT(body(TraceRequestPacket{packet, false, 16}),
                HasSubstr("123456|\n      <Remaining part data suppressed due to trace packet size limit of = 16>\n"));
    EXPECT_EQ(body(TraceRequestPacket{packet, false, 20}), body(packet));
    EXPECT_EQ(body(TraceRequestPacket{packet, false, std::int64_t{1} << 32}), body(packet));
    EXPECT_EQ(body(TraceRequestPacket{packet, false, 0}),
              "  MESSAGE TYPE: EXECUTEDIRECT, AUTOCOMMIT: 1, OPTIONS: " + printed(CommandOptions(8)) + R"(
    PART 1 COMMAND, LENGTH: 20
    PART 2 STATEMENTID, LENGTH: 8, ARGUMENTS: 65536, ATTRIBUTES: (LAST_PACKET)
      0|01 02 03 04 05 06 07 08                        |........        |
</REQUEST>
)");
}

TEST(PacketTrace, NeverShowsCredentials) {
    const std::pair<int, const char*> cases[] = {{33, "[AUTHENTICATION INFORMATION]"},
                                                 {80, "[AUTHENTICATION INFORMATION]"},
                                                 {81, "[AUTHENTICATION INFORMATION]"},
                                                 {56, "skip tracing of compressed itab result chunk"}};
    for (const auto& [kind, remark] : cases) {
        testing::PartBuffer buffer(1, "414243");
        PartLayout::Kind::set(buffer.part().getRawPart(), static_cast<PartKindEnum>(kind));
        EXPECT_THAT(printed(buffer.part()), testing::EndsWith(std::string("DATA:\n        ") + remark + "\n"));
    }
}

TEST(PacketTrace, ShowsRepliesAsFarAsTheyCanBeWalked) {
    WireBytes bytes = fromHex(
        "0700000000000000 02000000 30000000 30000000 0300 04 00 00000000 00000000"
        "18000000 00000000 0100 0100 05 00 0500 0000000000000000"
        "18000000 18000000 0000 0200 01 00 0000 0000000000000000");
    const ReplyPacket reply(raw(bytes));
    const std::string rest = "        PART ***INVALID ***\n    SEGMENT 2      KIND: CMD\n    SEGMENT 3 OF 3 INVALID\n";

    EXPECT_THAT(printed(reply), testing::StartsWith("<REPLY>      2"));
    EXPECT_EQ(body(reply), R"(  SERVER ASKING FOR REATTACH
  SESSION ID: 7 PACKET COUNT: 2
  VARPART LENGTH: 48 VARPART SIZE: 48
  NO OF SEGMENTS: 3
    SEGMENT 1
      LENGTH: 24 OFFSET: 0
      NO OF PARTS: 1 NUMBER: 1
      KIND: ERROR
      FUNCTION CODE: 5
)" + rest);
    EXPECT_EQ(body(TraceReplyPacket{reply, 0}), "  KIND: ERROR\n  FUNCTION CODE: 5\n" + rest);
    EXPECT_EQ(printed(ReplyPacket()), "<REPLY>\n  ***INVALID***\n</REPLY>\n");
}

}  // namespace
