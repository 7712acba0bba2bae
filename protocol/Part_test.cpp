// The primitives under all typed parts: values, fields, option lists, and the names of the numbers.

#include "protocol/Part.hpp"

#include <gmock/gmock.h>

#include "protocol/OptionsPart.hpp"
#include "protocol/VarDataPart.hpp"
#include "testing/printed.hpp"
#include "testing/wire_bytes.hpp"

namespace {

using namespace Communication::Protocol;
using testing::ElementsAre;
using testing::fromHex;
using testing::PartBuffer;
using testing::printed;
using testing::WireBytes;

enum class Id : std::uint8_t {};
using Options = OptionsPart<Id>;
using Lines = MultiLineOptionsPart<Id>;

template <class List>
std::vector<int> idsOf(List& list) {
    std::vector<int> ids;
    for (bool more = list.firstOption(); more; more = list.nextOption() == PI_OK) {
        ids.push_back(static_cast<int>(list.getOptionID()));
    }
    return ids;
}

TEST(Part, WritesNumbersUnalignedUntilTheRoomEnds) {
    PartBuffer buffer(24);
    Part part = buffer.part();
    part.AddInt1(0xFE);
    part.AddInt2(-2);
    part.AddInt4(0x01020304);
    part.AddInt8(-3);
    part.AddDouble(1.5);
    EXPECT_EQ(part.AddInt2(1), PI_BUFFER_FULL);
    EXPECT_EQ(part.AddData("", UINT64_MAX), PI_BUFFER_FULL);
    EXPECT_EQ(buffer.data(), fromHex("fe feff 04030201 fdffffffffffffff 000000000000f83f"));
    EXPECT_EQ(part.getInt2(1), -2);
    EXPECT_EQ(part.getDouble(15), 1.5);
}

TEST(Part, ReadsNothingOutsideTheUsedLength) {
    PartBuffer buffer(0, "0102030405");
    const Part part = buffer.part();
    EXPECT_EQ(part.getInt4(1), 0x05040302);
    EXPECT_EQ(part.getInt4(2), 0);
    EXPECT_EQ(part.getInt8(0), 0);
    EXPECT_EQ(part.getInt1(-1), 0);
    EXPECT_EQ(part.getInt2(INT32_MAX), 0);
    EXPECT_NE(part.getReadData(5), nullptr);
    EXPECT_EQ(part.getReadData(6), nullptr);
    EXPECT_EQ(part.GetParameterData(2), part.getReadData(4));
    EXPECT_EQ(part.GetParameterData(3), nullptr);
    EXPECT_EQ(PartBuffer(0, "00ff00").part().GetParameterData(1), nullptr);

    char target[8];
    EXPECT_EQ(part.getData(target, 3, 2), PI_OK);
    EXPECT_EQ(part.getData(target, 3, 3), PI_NOT_OK);
    EXPECT_EQ(part.getData(target, 5, 0), PI_NOT_OK);
    EXPECT_EQ(part.getData(target, 3, 0xFFFFFFFE), PI_NOT_OK);
}

TEST(Part, MovesTheArgumentCountToTheWideField) {
    PartBuffer buffer(0);
    buffer.part().setArgumentCount(32766);
    EXPECT_EQ(buffer.countFields(), fromHex("fe7f 00000000"));
    buffer.part().incrementArgumentCount();
    EXPECT_EQ(buffer.countFields(), fromHex("ff7f 00000000"));
    buffer.part().incrementArgumentCount();
    EXPECT_EQ(buffer.countFields(), fromHex("ffff 00800000"));
    buffer.part().incrementArgumentCount();
    EXPECT_EQ(buffer.arguments(), 32769);
    buffer.part().setArgumentCount(32767);
    EXPECT_EQ(buffer.countFields(), fromHex("ffff ff7f0000"));
}

TEST(Part, CountsOnlyArgumentsThatFit) {
    PartBuffer buffer(4);
    EXPECT_EQ(buffer.part().AddArgument("12345", 5), PI_BUFFER_FULL);
    EXPECT_EQ(buffer.arguments(), 0);
    EXPECT_EQ(buffer.part().AddArgument(nullptr, 5), PI_OK);
    std::memcpy(buffer.part().addArgument(2), "ab", 2);
    EXPECT_EQ(buffer.arguments(), 2);
    EXPECT_EQ(buffer.data(), fromHex("6162"));
}

TEST(Part, ChangesItsLengthOnlyWithinItsRoom) {
    PartBuffer buffer(8);
    Part part = buffer.part();
    EXPECT_EQ(part.ExtendLength(9), PI_BUFFER_FULL);
    EXPECT_EQ(part.ExtendLength(-1), PI_BUFFER_FULL);
    EXPECT_EQ(part.ExtendLength(2, 3), PI_BUFFER_FULL);
    EXPECT_EQ(part.ExtendLength(10, 2), PI_OK);
    EXPECT_EQ(part.AddInt1(0), PI_BUFFER_FULL);
    part.ShrinkLength(4);
    EXPECT_EQ(part.getBufferLength(), 6U);
    part.ShrinkLength(7);
    EXPECT_EQ(part.getBufferLength(), 0U);
}

TEST(VariableField, TakesTheShortestIndicatorAndNeedsExactlyItsRoom) {
    const struct {
        std::uint32_t length;
        const char* indicator;
    } cases[] = {{0, "00"}, {245, "f5"}, {246, "f6 f600"}, {65535, "f6 ffff"}, {65536, "f7 00000100"}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.length);
        const std::string text(row.length, 'x');
        WireBytes field = fromHex(row.indicator);
        field.insert(field.end(), text.begin(), text.end());
        EXPECT_EQ(Part::getVariableFieldDataSize(row.length, false, false), field.size());

        PartBuffer tooSmall(field.size() - 1);
        EXPECT_EQ(tooSmall.part().AddVariableFieldData(text.data(), row.length), PI_NOT_OK);
        EXPECT_TRUE(tooSmall.data().empty());

        PartBuffer buffer(field.size());
        EXPECT_EQ(buffer.part().AddVariableFieldData(text.data(), row.length), PI_OK);
        EXPECT_EQ(buffer.data(), field);
        std::uint32_t cursor = 0;
        std::uint32_t length = 0;
        EXPECT_EQ(buffer.part().getNextVariableLengthString(cursor, length),
                  buffer.part().getReadData(field.size() - row.length));
        EXPECT_EQ(length, row.length);
        EXPECT_EQ(cursor, field.size());
    }
    EXPECT_EQ(PartBuffer(16).part().AddVariableField(0xFFFFFFFB, false), nullptr);
    EXPECT_EQ(Part::getVariableFieldDataSize(40000, false, true), 40005U);
}

TEST(VariableField, NullIsOneByte) {
    PartBuffer buffer(1);
    EXPECT_NE(buffer.part().AddVariableField(99, true), nullptr);
    EXPECT_EQ(buffer.part().AddVariableField(0, true), nullptr);
    EXPECT_EQ(buffer.data(), fromHex("ff"));
    std::uint32_t cursor = 0;
    std::uint32_t length = 0;
    EXPECT_EQ(buffer.part().getNextVariableLengthString(cursor, length), nullptr);
    EXPECT_EQ(length, NULL_LENGTH);
    EXPECT_EQ(cursor, 1U);
}

TEST(VariableField, ABrokenOneLeavesTheCursor) {
    for (const char* field : {"", "02 41", "f6 00", "f6 0200 41", "f7 000000", "f7 fbffffff 41", "fa 00000000"}) {
        PartBuffer buffer(0, std::string("00") + field);
        std::uint32_t cursor = 1;
        std::uint32_t length = 9;
        EXPECT_EQ(buffer.part().getNextVariableLengthString(cursor, length), nullptr) << field;
        EXPECT_EQ(cursor, 1U) << field;
        EXPECT_EQ(length, 0U) << field;
    }
}

TEST(Options, AreWrittenAndReadInEveryType) {
    PartBuffer buffer(64);
    Options options(buffer.part());
    options.addTinyIntOption(Id{1}, 200);
    options.addBoolOption(Id{2}, true);
    options.addIntOption(Id{3}, -2);
    options.addBigIntOption(Id{4}, -3);
    options.addDoubleOption(Id{5}, 1.5);
    options.addStringOption(Id{6}, nullptr, 0);
    options.addBinaryOption(Id{7}, "ab", 2);
    EXPECT_EQ(buffer.data(), fromHex("0101c8 021c01 0303feffffff 0404fdffffffffffffff 0507000000000000f83f 061d0000"
                                     "072102006162"));
    EXPECT_EQ(buffer.arguments(), 0);

    options.setArgumentCount(7);
    EXPECT_EQ(options.getOptionTinyIntValue(), 200);
    EXPECT_EQ(options.findOption(Id{5}), PI_OK);
    EXPECT_EQ(options.getOptionDoubleValue(), 1.5);
    std::uint32_t length = 9;
    EXPECT_EQ(options.getStringOption(Id{6}, length), nullptr);
    EXPECT_EQ(length, 0U);
    const char* const bytes = options.getStringOption(Id{7}, length);
    EXPECT_EQ(std::string(bytes, length), "ab");
}

TEST(Options, AreWrittenWholeOrNotAtAll) {
    const std::string text(65541, 'x');
    PartBuffer large(70000);
    EXPECT_EQ(Options(large.part()).addCountedOption(Id{1}, OptionValue::String(text.c_str())), PI_NOT_OK);
    EXPECT_EQ(Options(large.part()).addBinaryOption(Id{1}, text.data(), 32768), PI_NOT_OK);
    EXPECT_EQ(Options(large.part()).addCountedOption(Id{1}, OptionValue::String(text.data(), 32767)), PI_OK);
    EXPECT_EQ(large.data().size(), 32771U);
    EXPECT_EQ(large.arguments(), 1);

    PartBuffer small(8);
    EXPECT_EQ(
        Options(small.part())
            .addCountedOptions(
                {{Id{1}, OptionValue::Bool(false)}, {Id{2}, OptionValue::Int(1)}, {Id{3}, OptionValue::Bool(true)}}),
        PI_BUFFER_FULL);
    EXPECT_EQ(small.data(), fromHex("011c00"));
    EXPECT_EQ(small.arguments(), 1);
}

TEST(Options, TheWalkEndsAtTheCountTheDataOrABrokenOption) {
    const struct {
        std::int32_t count;
        const char* data;
        std::vector<int> ids;
        PI_Retcode end;
    } cases[] = {
        {3, "011c01 021e010041 030100", {1, 2, 3}, PI_NO_DATA_FOUND},
        {1, "011c01 021c01", {1}, PI_NO_DATA_FOUND},
        {0, "011c01", {1}, PI_NO_DATA_FOUND},
        {1, "", {}, PI_NO_DATA_FOUND},
        {9, "011c01 02", {1, 2}, PI_NO_DATA_FOUND},
        {9, "010000 021c01", {1}, PI_NO_DATA_FOUND},
        {9, "011dffff 021c01", {1}, PI_NO_DATA_FOUND},
        {9, "011d0900 021c01", {1}, PI_NO_DATA_FOUND},
        {9, "011d01", {1}, PI_NO_DATA_FOUND},
        {9, "01020000 021c01", {1}, PI_NOT_OK},
    };
    for (const auto& row : cases) {
        PartBuffer buffer(row.count, row.data);
        Options options(buffer.part());
        EXPECT_EQ(idsOf(options), row.ids) << row.data;
        EXPECT_EQ(options.nextOption(), row.end) << row.data;
        EXPECT_EQ(options.getOptionID(), Id(row.ids.empty() ? 0 : row.ids.back())) << row.data;
    }
    EXPECT_EQ(Options(PartBuffer(1, "").part()).findOption(Id{0}), PI_NO_DATA_FOUND);
}

TEST(Lines, AreCountedInThePartAndWrittenWholeOrNotAtAll) {
    PartBuffer buffer(20);
    const Lines::Option two[] = {{Id{2}, OptionValue::Bool(true)}, {Id{3}, OptionValue::Int(4)}};
    EXPECT_EQ(Lines(buffer.part()).appendLine(Id{1}, OptionValue::Bool(false)), PI_OK);
    EXPECT_EQ(Lines(buffer.part()).appendLine(Id{1}, OptionValue::Bool(true)), PI_OK);
    EXPECT_EQ(Lines(buffer.part()).appendLine(two), PI_BUFFER_FULL);
    EXPECT_EQ(buffer.data(), fromHex("0100 011c00 0100 011c01"));
    EXPECT_EQ(buffer.arguments(), 2);
}

TEST(Lines, AreWalkedUntilOneIsBroken) {
    const struct {
        std::int32_t count;
        const char* data;
        std::vector<std::vector<int>> lines;
    } cases[] = {
        {3, "0200 011c01 021d0000 0000 0100 031c01", {{1, 2}, {}, {3}}},
        {1, "0100 011c01 0100 021c01", {{1}}},
        {0, "0100 011c01", {}},
        {9, "0100 011c01 01", {{1}}},
        {9, "0200 01020000 021c01 0100 031c01", {{1}}},
        {9, "0100 011d0900 0100 031c01", {{1}}},
        {9, "ffff 0100 011c01", {}},
    };
    for (const auto& row : cases) {
        PartBuffer buffer(row.count, row.data);
        Lines reader(buffer.part());
        Lines skipper(buffer.part());
        EXPECT_FALSE(reader.hasOption());
        std::vector<std::vector<int>> lines;
        while (reader.nextLine() == PI_OK) {
            lines.push_back(idsOf(reader));
            EXPECT_EQ(skipper.nextLine(), PI_OK) << row.data;
        }
        EXPECT_EQ(lines, row.lines) << row.data;
        EXPECT_EQ(skipper.nextLine(), PI_NO_DATA_FOUND) << row.data;
    }
}

TEST(VarDataPart, ReadsRowsAndStopsAtTheEndOfTheData) {
    PartBuffer buffer(0, "0300 0141 fe ff02004243  0200 00 0144  0100 0545");
    VarDataPart rows(buffer.part());
    char* field = nullptr;
    std::uint32_t lengths[3];
    ASSERT_EQ(rows.nextRow(), PI_OK);
    for (std::uint32_t& length : lengths) {
        EXPECT_EQ(rows.nextField(field, length), PI_OK);
    }
    EXPECT_THAT(lengths, ElementsAre(1, NULL_LENGTH, 2));
    EXPECT_EQ(*field, 'B');
    EXPECT_EQ(rows.nextRow(), PI_OK);
    EXPECT_EQ(rows.nextRow(), PI_OK);
    EXPECT_EQ(rows.nextField(field, lengths[0]), PI_NOT_OK);
    EXPECT_EQ(rows.nextRow(), PI_NOT_OK);
    EXPECT_EQ(VarDataPart(PartBuffer(0, "01").part()).nextRow(), PI_NO_DATA_FOUND);
}

TEST(Numbers, PrintTheirNamesOrTheirOwnKindOfFallback) {
    const auto type = [](int code) { return printed(static_cast<DataTypeCodeEnum>(code)); };
    const std::pair<std::string, const char*> cases[] = {
        {printed(PartKind(PartKindEnum{25})), "Tavec INPUT STREAM"},
        {printed(PartKindEnum{65}), "INVALID(65)"},
        {printed(PartKindEnum{83}), "INVALID(83)"},
        {printed(MessageType(MessageTypeEnum{94})), "CLIENT PING"},
        {printed(MessageTypeEnum{18}), "INVALID(18)"},
        {printed(FunctionCodeEnum{30}), "CLIENT PING REQUESTED"},
        {printed(FunctionCode(FunctionCodeEnum{-1})), "INVALID(-1)"},
        {printed(SegmentKindEnum{1}), "CMD"},
        {printed(SegmentKindEnum{6}), "INVALID"},
        {printed(ServiceType{7}), "COMPILE"},
        {printed(ServiceType{6}), "6"},
        {printed(PartitionMethodEnum{3}), "UNKNOWN(3)"},
        {printed(RedirectionTypeEnum{5}), "UNKNOWN(5)"},
        {type(8), "CHAR"},
        {type(128), "NULL_NULL"},
        {type(143), "TIME_NULL"},
        {type(163), "VARCHAR2_NULL"},
        {type(225), "HALF_VECTOR_NULL"},
        {type(48), "INVALID(48)"},
        {type(189), "INVALID(189)"},
        {printed(PartAttributes(0)), "()"},
        {printed(PartAttributes(32)), "()"},
        {printed(PartAttributes(0xFF)), "(FIRST_PACKET|NEXT_PACKET|LAST_PACKET|RESULTSET_CLOSED|ROW_NOT_FOUND)"},
        {printed(PartAttributes(4 | 8)), "(FIRST_PACKET|ROW_NOT_FOUND)"},
        {printed(CommandOptions(1 | 8 | 16)), "(SELFETCH_OFF|HOLD_OVER_COMMIT|EXECUTE_LOCALLY)"},
        {printed(CommandOptions(4 | 32 | 64)), "(SCROLLABLE_CURSOR|HOLD_OVER_ROLLBACK|NO_RESULTSET_CLOSE)"},
    };
    for (const auto& [text, expected] : cases) {
        EXPECT_EQ(text, expected);
    }
}

}  // namespace
