// Numbers to and from text in a caller's buffer, against `std::to_chars` and the C library.

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "benchmarks/comparison.hpp"
#include "zemt/ext/float_text.hpp"
#include "zemt/ext/itoa.hpp"

namespace bench {
namespace {

constexpr std::size_t value_count = 1000;

/// Both sides convert the same 1,000 values.
template <class Value, class Ours, class Theirs>
void compareOver(const Goal& goal, const std::vector<Value>& values, Ours ours, Theirs theirs) {
    auto overAll = [&values](auto convert) {
        return [&values, convert] {
            for (const Value& value : values) {
                keep(convert(value));
            }
        };
    };
    compare(goal, overAll(ours), overAll(theirs));
}

/// Values of all lengths and both signs.
template <class Integer>
void compareIntegers(const std::string& kind) {
    std::mt19937_64 random(1);
    std::vector<Integer> values(value_count);
    for (Integer& value : values) {
        value = static_cast<Integer>(random()) >> (random() % (8 * sizeof(Integer)));
    }
    char text[32];
    auto standard = [&](Integer value) { return std::to_chars(text, std::end(text), value).ptr; };
    compareOver(
        {"1,000 " + kind + " to text, write_integer", "std::to_chars", 0.8}, values,
        [&](Integer value) { return text + zemtc::impl::write_integer(value, text, zemtc::impl::fmt_dec, 0); },
        standard);
    compareOver(
        {"1,000 " + kind + " to text, itoa", "std::to_chars", 0.8}, values,
        [&](Integer value) {
            zemtc::array<char> window(text);
            zemtc::itoa(value, window);
            return window.end();
        },
        standard);
    compareOver(
        {"1,000 " + kind + " to text, iToA", "std::to_chars", 0.8}, values,
        [&](Integer value) { return zemtc::impl::iToA(value, text, sizeof text, 10, 0); }, standard);
}

/// `layout` makes the texts that are read.
template <class Draw>
void compareDoubles(const std::string& kind, const char* layout, Draw draw) {
    std::mt19937_64 random(1);
    std::vector<double> values;
    std::vector<std::string> texts;
    char text[32];
    while (values.size() < value_count) {
        values.push_back(draw(random));
        std::snprintf(text, sizeof text, layout, values.back());
        texts.emplace_back(text);
    }
    auto standard = [&](double value) { return text + std::snprintf(text, sizeof text, "%.17g", value); };
    compareOver(
        {"1,000 " + kind + " to digits, ecvt_r", "snprintf %.17g", 3}, values,
        [&](double value) {
            int point = 0;
            int sign = 0;
            return zemtc::ecvt_r(value, 17, &point, &sign, text, sizeof text);
        },
        standard);
    compareOver(
        {"1,000 " + kind + " to text, dtoa", "snprintf %.17g", 3}, values,
        [&](double value) { return zemtc::dtoa(value, 17, text, sizeof text); }, standard);
    compareOver(
        {"1,000 " + kind + " from text", "strtod", 3}, texts,
        [](const std::string& number) { return zemtc::strtod(number.c_str()); },
        [](const std::string& number) { return std::strtod(number.c_str(), nullptr); });
}

}  // namespace

void run() {
    compareIntegers<std::int32_t>("32-bit integers");
    compareIntegers<std::int64_t>("64-bit integers");
    compareDoubles("amounts", "%.2f", [](auto& random) { return static_cast<double>(random() % 10'000'000) / 100; });
    compareDoubles("full doubles", "%.17g",
                   [](auto& random) { return std::pow(10, std::uniform_real_distribution<>(-30, 30)(random)); });
}

}  // namespace bench
