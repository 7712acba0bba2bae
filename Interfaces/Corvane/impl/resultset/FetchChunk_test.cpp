// The pieces of a result set that need no server: the sizes of values, the walker, the chunk and the fetch size.
#include "Interfaces/Corvane/impl/resultset/FetchChunk.hpp"

#include <gtest/gtest.h>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchSize.hpp"
#include "Interfaces/Corvane/impl/resultset/RowsFixture.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/hex.hpp"

namespace Corvane {
namespace {

using Type = Communication::Protocol::DataTypeCodeEnum;
using Attribute = Communication::Protocol::PartAttributesEnum;
using testing::fromHex;

TEST(ValueForm, MeasuresByTypeFormatAndHeader) {
    const std::string descriptorMiddle(52, '0');
    const struct {
        Type type;
        int format;
        std::string bytes;
        std::uint64_t size;
    } cases[] = {
        {Type::TINYINT, 1, "01", 2},
        {Type::BIGINT, 1, "80", 9},
        {Type::BIGINT, 1, "00", 1},
        {Type::DECIMAL, 1, "00", 16},
        {Type::NVARCHAR, 1, "f5", 246},
        {Type::NVARCHAR, 1, "f61000", 19},
        {Type::NVARCHAR, 1, "f6ffff", 65538},
        {Type::NVARCHAR, 1, "f610", 3},
        {Type::VARBINARY, 1, "f7fcffffff", 0x1'0000'0001},
        {Type::VARBINARY, 1, "f7fcffff", 5},
        {Type::VARBINARY, 1, "fa", 1},
        {Type::VARBINARY, 1, "ff", 1},
        {Type::CLOB, 1, "02", 2},
        {Type::CLOB, 1, "0203", 2},
        {Type::CLOB, 1, "0204" + descriptorMiddle + "64000000", 32},
        {Type::CLOB, 1, "0202" + descriptorMiddle + "64000000", 132},
        {Type::CLOB, 1, "0202" + descriptorMiddle + "640000", 32},
        {Type::BOOLEAN, 2, "00", 0},
        {Type::BOOLEAN, 3, "00", 1},
        {Type::FIXED16, 7, "01", 0},
        {Type::FIXED16, 8, "01", 17},
        {Type::FIXED12, 10, "01", 13},
        {Type::FIXED8, 11, "01", 0},
        {Type::HALF_VECTOR, 8, "06", 7},
        {Type::ROWID, 8, "01", 0},
    };
    for (const auto& [type, format, text, size] : cases) {
        const std::vector<std::uint8_t> bytes = fromHex(text);
        const ValueForm form = valueFormsOf(format)[static_cast<std::size_t>(type)];
        EXPECT_EQ(form.measure(bytes.data(), bytes.size()), size) << static_cast<int>(type) << ' ' << text;
    }
}

class ChunkTest : public testing::Test {
protected:
    static constexpr Type TYPES[] = {Type::TINYINT, Type::NVARCHAR};

    static void load(FetchChunk& chunk, const char* bytes, std::int32_t rows,
                     std::initializer_list<Attribute> attributes = {}) {
        RowsFixture fixture(fromHex(bytes), rows);
        for (const Attribute attribute : attributes) {
            fixture.part().setAttributes(attribute);
        }
        chunk.load(fixture.part(), 1);
    }

    std::string valueAt(std::uint32_t column) {
        const Conversion::DatabaseValue value = chunk.part().getColumnData(column, item);
        return value.data != nullptr ? testing::toHex(value.data, value.size) : "none";
    }

    testing::FailingAllocator allocator;
    ConnectionItem item{allocator, nullptr, false, false};
    FetchChunk chunk{item, {.columnTypes = TYPES}};
};

TEST_F(ChunkTest, FindsValuesInAnyOrder) {
    load(chunk, "0107 0161  00 00  0109 026263", 3);

    ASSERT_TRUE(chunk.setRow(3));
    EXPECT_EQ(valueAt(2), "02 62 63");
    EXPECT_EQ(valueAt(2), "02 62 63");
    EXPECT_EQ(valueAt(1), "01 09");
    for (const std::uint32_t column : {0U, 3U, 0xFFFFFFFFU}) {
        EXPECT_EQ(valueAt(column), "none");
    }
    ASSERT_TRUE(chunk.setRow(1));
    EXPECT_EQ(valueAt(2), "01 61");
    EXPECT_FALSE(chunk.setRow(4));
    EXPECT_EQ(chunk.getCurrentRow(), 1);
    EXPECT_EQ(item.error().recordCount(), 0U);
}

TEST_F(ChunkTest, RefusesAValueThatEndsBehindTheData) {
    load(chunk, "01070261", 2);

    EXPECT_EQ(valueAt(2), "none");
    EXPECT_STREQ(item.error().getErrorText(),
                 "Internal error: protocol error reading result set data, position 5 is past the block size 4");
    EXPECT_EQ(item.error().getFieldIndex(), 1);

    item.error().clear();
    EXPECT_FALSE(chunk.setRow(2));
    EXPECT_EQ(item.error().recordCount(), 1U);
    EXPECT_EQ(item.error().getErrorCode(), -10514);
}

TEST_F(ChunkTest, TellsItsPlaceInTheResult) {
    FetchChunk limited(item, {.columnTypes = TYPES, .maxRows = 25, .closeOnLast = true});
    load(limited, "", 20);
    EXPECT_FALSE(limited.isLast());

    load(limited, "", 10);
    EXPECT_EQ(limited.getStartRow(), 21);
    EXPECT_EQ(limited.getEndRow(), 25);
    EXPECT_TRUE(limited.isLast());
    EXPECT_FALSE(limited.isClosed()) << "the server knows nothing of the limit";

    load(chunk, "", 1, {Attribute::LAST_PACKET});
    EXPECT_TRUE(chunk.isLast());
    EXPECT_FALSE(chunk.isClosed());
}

TEST_F(ChunkTest, UsesItsBufferAgainAndKeepsItsRowsWithoutMemory) {
    load(chunk, "01070161", 1);
    allocator.failFrom(1);
    load(chunk, "010800", 1);

    EXPECT_THROW(load(chunk, "0109026263", 1), std::bad_alloc);
    EXPECT_EQ(chunk.getCurrentRow(), 2);
    EXPECT_EQ(valueAt(1), "01 08");
}

TEST_F(ChunkTest, FetchSizeFillsAPacket) {
    const struct {
        FetchSize::Inputs inputs;
        std::int64_t rows;
    } cases[] = {
        {{.packetSize = 1048576, .estimatedRowSize = 100, .hasChunk = true, .averageRowSize = 100}, 10485},
        {{.packetSize = 1048576, .estimatedRowSize = 10, .hasChunk = true, .averageRowSize = 10}, 32767},
        {{.allowsLargeSizes = true, .packetSize = 1048576, .estimatedRowSize = 10, .hasChunk = true}, 104857},
        {{.packetSize = 65536, .estimatedRowSize = 70000, .hasChunk = true, .averageRowSize = 70000}, 1},
        {{.packetSize = 255000, .estimatedRowSize = 300, .hasChunk = true, .averageRowSize = 200}, 1000},
        {{.packetSize = 65536, .hasChunk = true, .averageRowSize = 1}, 1},
        {{.packetSize = 65536, .estimatedRowSize = 100}, 32767},
    };
    for (const auto& [inputs, rows] : cases) {
        FetchSize size(item, 0);
        size.updateDynamicFetchSize(inputs);
        EXPECT_EQ(size.rows(), rows);
    }
}

TEST_F(ChunkTest, FetchSizeIsFixedUntilItIsSetToZero) {
    FetchSize::Inputs inputs{.packetSize = 1000, .estimatedRowSize = 10, .hasChunk = true, .averageRowSize = 10};
    FetchSize size(item, 0);

    size.set(40000, inputs);
    EXPECT_EQ(size.rows(), 32767);
    EXPECT_FALSE(size.isDynamic());
    size.set(0, inputs);
    EXPECT_EQ(size.rows(), 100);
    inputs.setting = 7;
    size.set(0, inputs);
    EXPECT_EQ(size.rows(), 7);
    EXPECT_FALSE(size.isDynamic());
}

}  // namespace
}  // namespace Corvane
