// Links: talvo_client
//
// The fixed-point value, and the whole way of a bound array of numbers into a PARAMETERS part.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "Interfaces/Corvane/Conversion/TranslatorBench.hpp"
#include "Interfaces/Corvane/Conversion/Values/Fixed16.hpp"
#include "benchmarks/comparison.hpp"

namespace {

using bench::keep;
using Corvane::Fixed16;
using Type = Communication::Protocol::DataTypeCodeEnum;

constexpr int ROWS = 10000;

struct Text {
    char characters[24];
};

template <class Make>
auto rowsOf(Make make) {
    std::vector<decltype(make(0))> rows;
    rows.reserve(ROWS);
    for (int row = 0; row < ROWS; ++row) {
        rows.push_back(make(row));
    }
    return rows;
}

/// `format` has one "%04d".
std::vector<Text> textsOf(const char* format) {
    return rowsOf([format](int row) {
        Text text{};
        std::snprintf(text.characters, sizeof text.characters, format, row);
        return text;
    });
}

/// Times `translateInput` against `theirs(part, value)` over all rows.
template <class Value, class Theirs>
void compareRows(const bench::Goal& goal, const testing::Column& column, Corvane_HostType hostType,
                 std::vector<Value> rows, Theirs theirs) {
    testing::TranslatorBench context;
    context.setRoom(ROWS * 20);
    const auto translator = context.translatorFor(column);
    Corvane::Parameter binding;
    binding.hostType = hostType;
    binding.address = rows.data();
    binding.length = sizeof(Value);
    bench::compare(
        goal,
        [&] {
            context.part.discardRow();
            for (int row = 0; row < ROWS; ++row) {
                if (translator->translateInput(context.part, binding, context.item, row, 0, binding.scale) !=
                    CORVANE_OK) {
                    std::abort();
                }
            }
        },
        [&] {
            context.part.discardRow();
            for (const Value& value : rows) {
                theirs(context.part, value);
            }
        });
}

template <Type type>
constexpr auto store = [](auto& part, const auto& value) {
    if (part.addParameter(type, sizeof value) == Communication::Protocol::PI_OK) {
        std::memcpy(part.valuePosition(), &value, sizeof value);
        part.closeValue();
    }
};

void compareValues() {
    const char* text = "12345678.90";
    Fixed16 value;
    bench::compare(
        {"Fixed16::fromString of 12345678.90", "strtod", 1.5}, [&] { keep(text), keep(value.fromString(text, 2)); },
        [&] { keep(text), keep(std::strtod(text, nullptr)); });

    value.fromString("12345678901234567890123456789012345678", 0);
    std::uint8_t digits[Fixed16::MAX_DIGITS];
    bench::compare(
        {"Fixed16::getDigits of 38 digits", "128-bit division by 10", 3}, [&] { keep(value.getDigits(digits)); },
        [&] {
            keep(value);
            std::uint8_t* next = std::end(digits);
            for (Fixed16::Magnitude rest = value.magnitude(); rest != 0; rest /= 10) {
                *--next = static_cast<std::uint8_t>(rest % 10);
            }
            keep(digits);
        });
}

}  // namespace

void bench::run() {
    compareValues();

    const auto amounts = rowsOf([](int row) { return 1000 + row * 12.37; });
    const auto parseDouble = [](auto& /*part*/, const Text& text) { keep(std::strtod(text.characters, nullptr)); };
    compareRows({"10,000 INT4 into INTEGER", "a plain loop", 0.15}, {Type::INT}, CORVANE_HOSTTYPE_INT4,
                rowsOf([](int row) { return row; }), store<Type::INT>);
    compareRows({"10,000 DOUBLE into DOUBLE", "a plain loop", 0.15}, {Type::DOUBLE}, CORVANE_HOSTTYPE_DOUBLE, amounts,
                store<Type::DOUBLE>);
    compareRows({"10,000 texts of 10 digits into BIGINT", "strtoll", 1.5}, {Type::BIGINT}, CORVANE_HOSTTYPE_ASCII,
                textsOf("123456%04d"),
                [](auto& /*part*/, const Text& text) { keep(std::strtoll(text.characters, nullptr, 10)); });
    compareRows({"10,000 texts of 17 digits into DOUBLE", "strtod", 2}, {Type::DOUBLE}, CORVANE_HOSTTYPE_ASCII,
                textsOf("1234%04d.567890123"), parseDouble);
    compareRows({"10,000 INT8 into FIXED8", "a plain loop", 0.2}, {Type::FIXED8, 18, 2}, CORVANE_HOSTTYPE_INT8,
                rowsOf([](int row) { return std::int64_t{row}; }), store<Type::FIXED8>);
    compareRows({"10,000 texts like 12345678.90 into FIXED8", "strtod", 1.2}, {Type::FIXED8, 18, 2},
                CORVANE_HOSTTYPE_ASCII, textsOf("1234%04d.90"), parseDouble);
    compareRows({"10,000 DOUBLE into FIXED16", "snprintf", 1.5}, {Type::FIXED16, 38, 2}, CORVANE_HOSTTYPE_DOUBLE,
                amounts, [](auto& /*part*/, double value) {
                    char text[32];
                    keep(std::snprintf(text, sizeof text, "%.2f", value));
                });
}
