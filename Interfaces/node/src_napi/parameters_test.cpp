// Binding for statements that the embedded database doesn't have: with an output parameter in front of an input, and
// with input/output parameters.

#include "Interfaces/node/src_napi/parameters.hpp"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "Interfaces/node/src_napi/batch_parameters.hpp"
#include "Interfaces/node/src_napi/dqapi_interface.hpp"
#include "Interfaces/node/src_napi/dqapi_types.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

/// A parameter of the statement, and what was bound to it.
struct Slot {
    dqapi_data_direction direction;
    dqapi_data_type type;
    dqapi_native_type nativeType;
    std::size_t maxSize;
    dqapi_data_value bound{};

    std::string text(std::size_t row = 0) const { return {bound.buffer + row * bound.buffer_size, bound.length[row]}; }
};

std::vector<Slot> g_slots;

/// Plays a library whose one statement has these parameters.
void prepare(std::vector<Slot> slots) {
    g_slots = std::move(slots);
    g_api.vexel_num_params = [](dqapi_stmt*) { return static_cast<std::int32_t>(g_slots.size()); };
    g_api.vexel_describe_bind_param = [](dqapi_stmt*, std::int32_t index, dqapi_bind_data* description) {
        description->direction = g_slots.at(index).direction;
        description->value.type = g_slots.at(index).type;
        return 1;
    };
    g_api.vexel_get_bind_param_info = [](dqapi_stmt*, std::int32_t index, dqapi_bind_param_info* info) {
        info->native_type = g_slots.at(index).nativeType;
        info->max_size = g_slots.at(index).maxSize;
        return 1;
    };
    g_api.vexel_bind_param = [](dqapi_stmt*, std::int32_t index, const dqapi_bind_data* binding) {
        g_slots.at(index).bound = binding->value;
        return 1;
    };
}

Parameter textValue(const std::string& text) {
    Parameter value;
    value.type = A_STRING;
    setParamStringValue(value, text);
    return value;
}

/// Returns the error's text.
std::string bindTexts(ExecutionParameters& parameters, const std::vector<std::string>& texts) {
    for (const std::string& text : texts) {
        parameters.inputs.push_back(textValue(text));
    }
    ErrorInfo error;
    parameters.bind(nullptr, nullptr, nullptr, error);
    return error.message;
}

TEST(Parameters, OutputsGetRoomAndKeepTheirInput) {
    const std::string longText(100, 'x');
    prepare({
        {DIRECTION_OUTPUT, A_BINARY, NATIVE_BINARY, 10},
        {DIRECTION_OUTPUT, A_STRING, NATIVE_VARCHAR, 10},
        {DIRECTION_OUTPUT, A_STRING, NATIVE_LONG_VARCHAR, 1000},
        {DIRECTION_INPUT_OUTPUT, A_STRING, NATIVE_VARCHAR, 20},
        {DIRECTION_INPUT_OUTPUT, A_STRING, NATIVE_VARCHAR, 20},
        {DIRECTION_INPUT_OUTPUT, A_STRING, NATIVE_LONG_NVARCHAR, 1000},
    });
    ExecutionParameters parameters;
    ASSERT_EQ(bindTexts(parameters, {"short", longText, "lob"}), "");

    const std::pair<std::size_t, std::string> expected[] = {{11, ""},      {41, ""},        {0, ""},
                                                            {81, "short"}, {101, longText}, {4, "lob"}};
    for (std::size_t index = 0; index < g_slots.size(); ++index) {
        EXPECT_EQ(std::pair(g_slots[index].bound.buffer_size, g_slots[index].text()), expected[index]) << index;
    }
}

TEST(Parameters, AnUnreadableIntegerIsNamedByItsPlaceInTheStatement) {
    prepare({{DIRECTION_OUTPUT, A_VAL32, NATIVE_INT, 4}, {DIRECTION_INPUT, A_VAL32, NATIVE_INT, 4}});
    ExecutionParameters parameters;
    EXPECT_EQ(bindTexts(parameters, {"4x"}), "Invalid argument(1).");
}

TEST(Parameters, ACopyHasTheNumberThatWasWrittenWithoutALength) {
    prepare({{DIRECTION_OUTPUT, A_DOUBLE, NATIVE_DOUBLE, 8}});
    ExecutionParameters parameters;
    ASSERT_EQ(bindTexts(parameters, {}), "");
    const double written = 0.1;
    std::memcpy(g_slots[0].bound.buffer, &written, sizeof written);
    EXPECT_EQ(loadNumber<double>(parameters.bound[0].copy().buffer()), written);
}

TEST(BatchParameters, ColumnsGoToTheInputParameters) {
    prepare({
        {DIRECTION_OUTPUT, A_STRING, NATIVE_VARCHAR, 10},
        {DIRECTION_INPUT, A_STRING, NATIVE_VARCHAR, 10},
        {DIRECTION_INPUT_OUTPUT, A_STRING, NATIVE_VARCHAR, 10},
    });
    BatchParameters batch;
    batch.rowCount = batch.valuesPerRow = 2;
    for (const std::string name : {"a", "b"}) {
        BatchColumn& column = batch.inputs.emplace_back(batch.rowCount);
        column.append(textValue(name));
        column.append(textValue(name + " again"));
    }
    ErrorInfo error;
    ASSERT_TRUE(batch.describe(nullptr, nullptr, error) && batch.bind(nullptr, nullptr, error));

    EXPECT_EQ(g_slots[0].bound.buffer_size, 0U);
    EXPECT_EQ(g_slots[1].text(0) + ", " + g_slots[1].text(1), "a, a again");
    EXPECT_EQ(g_slots[2].text(0) + ", " + g_slots[2].text(1), "b, b again");
}

}  // namespace
}  // namespace orvik_talvo_client_2_28_20
