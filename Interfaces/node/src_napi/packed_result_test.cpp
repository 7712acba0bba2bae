// The packer, its buffers and the row cache, as far as the embedded database can't reach or JavaScript can't see them.

#include "Interfaces/node/src_napi/packed_result.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "Interfaces/node/src_napi/cached_rows.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using Tag = InternalResultSetBuilder::InternalRSTypes;

template <class Number>
std::string bytesOf(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

std::string finished(InternalResultSetBuilder& builder) {
    std::size_t size = 0;
    const char* const bytes = builder.getBinaryResultSet(size);
    return bytes != nullptr ? std::string(bytes, size) : "error " + std::to_string(builder.error().code);
}

/// Plays a library whose result is one bound column with one value, and returns that value's item.
std::string packOne(dqapi_data_type type, dqapi_native_type nativeType, const std::string& bytes,
                    std::size_t maxSize = 8) {
    static dqapi_data_value binding;
    static const std::string* pending;
    pending = &bytes;
    g_api.vexel_affected_rows = [](dqapi_stmt*) { return 0; };
    g_api.vexel_fetched_rows = [](dqapi_stmt*) { return 1; };
    g_api.vexel_set_rowset_size = [](dqapi_stmt*, std::int32_t) { return 1; };
    g_api.vexel_bind_column = [](dqapi_stmt*, std::int32_t, const dqapi_data_value* record) {
        binding = *record;
        return 1;
    };
    g_api.vexel_fetch_next = [](dqapi_stmt*) {
        if (pending == nullptr) {
            return 0;
        }
        pending->copy(binding.buffer, binding.buffer_size);
        *binding.length = std::exchange(pending, nullptr)->size();
        return 1;
    };

    PackedResult result;
    ColumnInfo& column = result.columns.emplace_back();
    column.type = type;
    column.native_type = nativeType;
    column.max_size = maxSize;
    constexpr std::size_t kHeaderAndNames = 16 + 5 + 1;
    return fetchResultSet(nullptr, 1, false, result) ? finished(result.builder).substr(kHeaderAndNames)
                                                     : result.builder.error().message;
}

TEST(PackedResult, WritesEachNumberAsTheSmallestExactItem) {
    struct {
        dqapi_data_type type;
        std::string value;
        std::string item;
    } const cases[] = {
        {A_VAL8, "\xFF", "\3\xFF\0\0\0"s},
        {A_UVAL8, "\xFF", "\3\xFF\0\0\0"s},
        {A_VAL16, "\xFE\xFF", "\3\xFE\xFF\xFF\xFF"},
        {A_UVAL16, "\xFE\xFF", "\3\xFE\xFF\0\0"s},
        {A_UVAL32, bytesOf(2147483647U), "\3\xFF\xFF\xFF\x7F"},
        {A_UVAL32, bytesOf(2147483648U), "\4" + bytesOf(2147483648.0)},
        {A_VAL64, bytesOf(-2147483648LL), "\3\0\0\0\x80"s},
        {A_VAL64, bytesOf(-2147483649LL), "\4" + bytesOf(-2147483649.0)},
        {A_VAL64, bytesOf(-9007199254740991LL), "\4" + bytesOf(-9007199254740991.0)},
        {A_VAL64, bytesOf(-9007199254740992LL), "\5\21\0\0\0-9007199254740992"s},
        {A_VAL64, bytesOf(INT64_MIN), "\5\24\0\0\0-9223372036854775808"s},
        {A_UVAL64, bytesOf(5ULL), "\3\5\0\0\0"s},
        {A_UVAL64, bytesOf(9007199254740991ULL), "\4" + bytesOf(9007199254740991.0)},
        {A_UVAL64, bytesOf(UINT64_MAX), "\5\24\0\0\0"s + "18446744073709551615"},
        {A_FLOAT, bytesOf(0.1F), "\4" + bytesOf(double{0.1F})},
        {A_INVALID_TYPE, "", "Internal Error: invalid type while fetching result set"},
        {static_cast<dqapi_data_type>(99), "", "Internal Error: invalid type while fetching result set"},
    };
    for (const auto& [type, value, item] : cases) {
        EXPECT_EQ(packOne(type, NATIVE_INT, value), item) << "type " << int{type};
    }
}

TEST(PackedResult, MakesBooleansOfSingleBytesOnly) {
    EXPECT_EQ(packOne(A_UVAL8, NATIVE_BOOLEAN, "\xFF"), "\2\1");
    EXPECT_EQ(packOne(A_VAL8, NATIVE_BIT, "\0"s), "\2\0"s);
    EXPECT_EQ(packOne(A_VAL32, NATIVE_BOOLEAN, bytesOf(1)), "\3\1\0\0\0"s);
}

TEST(PackedResult, FillsAColumnsBufferButNeverCutsAValue) {
    struct {
        dqapi_native_type type;
        std::size_t maxSize;
        std::size_t bufferSize;
    } const cases[] = {
        {NATIVE_DECIMAL, 5, 128},  {NATIVE_VARCHAR, 10, 41},    {NATIVE_NCHAR, 10, 41},
        {NATIVE_CHAR_ALT, 10, 41}, {NATIVE_NVARCHAR, 0, 20001}, {NATIVE_DATE, 10, 10},
    };
    for (const auto& [type, maxSize, bufferSize] : cases) {
        const std::string text(bufferSize, 'x');
        EXPECT_EQ(packOne(A_STRING, type, text, maxSize), "\5" + bytesOf<std::int32_t>(bufferSize) + text);
        EXPECT_EQ(packOne(A_STRING, type, text + 'x', maxSize),
                  "Internal Error: failure retrieving data while fetching result set");
    }
    EXPECT_EQ(packOne(A_STRING, NATIVE_VARCHAR, "x", std::size_t{1} << 62), "Allocation Failed");
}

TEST(ResultBuilder, CountsAnArrayAsOneValue) {
    InternalResultSetBuilder builder;
    builder.appendColumnName("a", 1);
    builder.appendColumnTableName("t", 1);
    builder.appendArrayHeader(2);
    builder.appendNullValue();
    builder.appendStringOrBinaryValue(Tag::Binary, nullptr, 0);
    builder.endRow();
    builder.appendArrayHeader(0);
    builder.endRow();
    EXPECT_EQ(finished(builder),
              "\54\0\0\0\0\0\0\0\2\0\0\0\1\0\0\0"
              "\5\1\0\0\0a\5\1\0\0\0t"
              "\7\2\0\0\0\1\6\0\0\0\0"
              "\7\0\0\0\0"s);
}

TEST(ResultBuilder, GivesNoResultAfterMisuse) {
    void (*const misuses[])(InternalResultSetBuilder&) = {
        [](auto& builder) { builder.appendColumnName("b", 1); },
        [](auto& builder) { builder.appendColumnTableName(nullptr, 0); },
        [](auto& builder) { builder.appendNullValue(); },
        [](auto& builder) { builder.freeBuffer(); },
        [](auto& builder) { EXPECT_THROW(builder.appendArrayHeader(-1), std::bad_alloc); },
        [](auto& builder) {
            builder.appendArrayHeader(1);
            EXPECT_THROW(builder.appendArrayHeader(1), std::bad_alloc);
        },
    };
    for (const auto misuse : misuses) {
        InternalResultSetBuilder builder;
        builder.appendColumnName("a", 1);
        builder.appendNullValue();
        builder.endRow();
        misuse(builder);
        EXPECT_EQ(finished(builder), "error -20039");
    }
}

class ResultBuffers : public testing::Test {
protected:
    void SetUp() override {
        manager.setLimits(1, 64, 32768);
        manager.freeAllCachedBuffers();
    }

    /// Whether a result of just so many bytes could be written.
    static bool write(std::size_t size, std::int32_t limit = 0) {
        InternalResultSetBuilder builder;
        builder.setMemoryLimit(limit);
        const std::string name(size - 16 - 5, 'x');
        try {
            builder.appendColumnName(name.data(), name.size());
        } catch (const std::bad_alloc&) {
            EXPECT_EQ(finished(builder), "error -20024");
            return false;
        }
        return finished(builder).size() == size;
    }

    InternalResultSetBufferManager& manager = g_int_rs_buffer_manager();
};

TEST_F(ResultBuffers, GrowInStepsUpToTheLimit) {
    EXPECT_TRUE(write(65536));
    EXPECT_EQ(manager.snapshot().statistics.numReallocs, 0U);
    EXPECT_TRUE(write(300000));
    EXPECT_THAT(manager.snapshot().cachedCapacities, ElementsAre(524288));
    EXPECT_TRUE(write(600000, 700000));
    EXPECT_THAT(manager.snapshot().cachedCapacities, ElementsAre(700000));
    EXPECT_EQ(manager.snapshot().statistics.numReallocs, 2U);
}

TEST_F(ResultBuffers, KeepTheLimitAlsoWhenTheyAreLarger) {
    ASSERT_TRUE(write(300000));
    EXPECT_TRUE(write(1000, 1000));
    EXPECT_FALSE(write(1001, 1000));
    EXPECT_TRUE(write(65536, -1));
    EXPECT_FALSE(write(65537, -1));
    EXPECT_FALSE(write(21, 5));
    EXPECT_THAT(manager.snapshot().cachedCapacities, ElementsAre(524288));
    EXPECT_EQ(manager.snapshot().statistics.numFailedExec, 3U);
}

TEST_F(ResultBuffers, CountEveryConcurrentUse) {
    {
        std::jthread threads[4];
        for (std::jthread& thread : threads) {
            thread = std::jthread([] {
                for (int round = 0; round < 500; ++round) {
                    write(2048);
                }
            });
        }
    }
    const auto [settings, statistics, capacities] = manager.snapshot();
    EXPECT_EQ(statistics.numSuccessfulExec, 2000U);
    EXPECT_EQ(statistics.numCacheHits + statistics.numCacheMisses, 2000U);
    EXPECT_EQ(statistics.totalUsedKB, 4000U);
    EXPECT_EQ(capacities.size(), 1U);
}

TEST(RowCache, EstimatesARowByItsLengthsAndItsBuffers) {
    struct {
        dqapi_data_type type;
        std::size_t bufferSize;
        std::size_t length;
        std::int64_t estimate;
    } const cases[] = {
        {A_BINARY, 1024, 0, 256},  {A_BINARY, 1025, 0, 128}, {A_STRING, 99, 0, 6},        {A_STRING, 100, 0, 3},
        {A_STRING, 800, 100, 100}, {A_DOUBLE, 8, 8, 8},      {A_STRING, 8, SIZE_MAX, -1},
    };
    for (const auto& [type, bufferSize, length, estimate] : cases) {
        DataValueCollection values;
        ASSERT_TRUE(values.append(type, bufferSize, 1));
        *values[0].length = length;
        EXPECT_EQ(getPerRowDataEstimate(values), estimate) << bufferSize;
    }
}

TEST(RowCache, TakesAsManyRowsAsFit) {
    struct {
        std::int64_t estimate;
        std::int32_t maxRows;
        std::int32_t limit;
        std::size_t length;
        std::int32_t capacity;
        int copied;
    } const cases[] = {
        {300, 29, 131072, 300, 29, 29}, {300, 29, 1024, 300, 12, 2},     {300, 29, 1024, 0, 12, 12},
        {8, 2, 1024, 24, 2, 1},  // the first row ends the block: not even the table of the second fits
        {8, 2, 1024, 25, 2, 0},         {1009, 29, 1024, 0, 0, 0},       {0, 29, 79, 0, 0, 0},
        {-1, 29, 1024, 0, 0, 0},        {8, INT32_MAX, 1024, 8, 12, 12},
    };
    DataValueCollection values;
    ASSERT_TRUE(values.append(A_STRING, 300, 1));
    for (const auto& [estimate, maxRows, limit, length, capacity, copied] : cases) {
        CachedRows cache(values);
        cache.allocRows(estimate, maxRows, limit);
        *values[0].length = length;
        ErrorInfo error;
        bool full = false;
        int count = 0;
        while (cache.cacheFromBindColRow(error, full)) {
            ++count;
        }
        EXPECT_EQ(cache.capacity(), capacity) << estimate << " " << length;
        EXPECT_EQ(count, copied) << estimate << " " << length;
        EXPECT_EQ(full, capacity > 0);
        EXPECT_EQ(error.failed(), capacity == 0);
    }
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20
