#include "Interfaces/node/src_napi/dqapi_trace.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "testing/printed.hpp"

namespace {

using namespace std::string_literals;
using testing::printed;

TEST(DqapiTrace, PrintsAValueByItsTypeAndLength) {
    struct Row {
        dqapi_data_type type;
        std::string bytes;
        std::string expected;
    };
    const Row rows[] = {
        {A_BINARY, "\x0A\xFF\x00"s, "[A_BINARY] 0x0AFF00"},
        {A_BINARY, std::string(51, '\x11'), "[A_BINARY] 0x" + std::string(100, '1') + "... [51]"},
        {A_STRING, std::string(120, 'x'), "[A_STRING] " + std::string(100, 'x') + "... [120]"},
        {A_STRING, "ab\0cd"s, "[A_STRING] ab"},
        {A_STRING, "", "[A_STRING] BufferSize: 256"},
        {A_VAL32, "\xFE\xFF", "[A_VAL32] -2"},
        {A_UVAL8, "\xFE", "[A_UVAL8] 254"},
        {A_VAL64, "\x01\x01\x01", "[A_VAL64] 65793"},
        {A_FLOAT, "\x00\x00\xC0\x3F"s, "[A_FLOAT] 1.5"},
        {A_INVALID_TYPE, "x", "[A_INVALID_TYPE] <unknown>"},
    };
    for (const Row& row : rows) {
        std::vector<char> exact(row.bytes.begin(), row.bytes.end());
        std::size_t length = exact.size();
        EXPECT_EQ(printed(dqapi_data_value{exact.data(), 256, &length, row.type, nullptr, 0}), row.expected);
    }
}

TEST(DqapiTrace, PrintsNoBytesOfAValueWithoutABuffer) {
    std::size_t length = DQAPI_STREAMED_LENGTH;
    EXPECT_EQ(printed(dqapi_data_value{nullptr, 0, &length, A_BINARY, nullptr, 0}), "[A_BINARY] <LOB>");
    EXPECT_EQ(printed(dqapi_data_value{nullptr, 0, nullptr, dqapi_data_type{13}, nullptr, 0}), "[] ");
}

TEST(DqapiTrace, PrintsParametersWithDirectionAndName) {
    dqapi_bool isNull = 1;
    EXPECT_EQ(printed(dqapi_bind_data{DIRECTION_INPUT_OUTPUT, {nullptr, 0, nullptr, A_STRING, &isNull, 1}, "id"}),
              "[In/Out] Name: id, [A_STRING] [is address] NULL");
    EXPECT_EQ(printed(dqapi_bind_param_info{"", DIRECTION_INVALID, {}, {}, NATIVE_DECIMAL, 10, 2, 12}),
              "Type: , Scale: 2, Precision: 10, MaxSize: 12");
}

TEST(DqapiTrace, HasOneTracerThatTracesNothing) {
    using orvik_talvo_client_2_28_20::createGlobalDQAPITracer;
    zemtc::allocator& allocator = zemtc::allocator::internal_global_allocator();
    auto* const tracer = createGlobalDQAPITracer(allocator);
    EXPECT_EQ(createGlobalDQAPITracer(allocator), tracer);
    EXPECT_EQ(tracer->getTraceStreamer().getFlags(), 0U);
}

}  // namespace
