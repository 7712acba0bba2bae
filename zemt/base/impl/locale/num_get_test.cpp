#include "zemt/num_get.hpp"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>
#include <string>

#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/locales.hpp"
#include "testing/scripted_streambuf.hpp"

namespace zemtc {
namespace {

using testing::GlobalLocaleScope;
using testing::punctuatedLocale;
using B = ios_base;

constexpr B::iostate good = B::goodbit;
constexpr B::iostate fail = B::failbit;
constexpr B::iostate eof = B::eofbit;
constexpr B::fmtflags any_base{};

/// What a value holds before the parse.
constexpr int unchanged = 77;

class Stream : public ios_base {
public:
    explicit Stream(fmtflags all) { flags(all); }
};

template <class Value, class Text = std::string>
struct Row {
    Text text;
    Value value;
    B::iostate state;
    Text rest = {};
};

template <class Char, class Value, class Text>
void expectRow(B::fmtflags flags, const Row<Value, Text>& row, Value initial) {
    for (const std::size_t areaSize : {0, 1, 3, 1000}) {
        SCOPED_TRACE(testing::PrintToString(row.text) + " in areas of " + std::to_string(areaSize));
        testing::BasicSource<Char> source({row.text.begin(), row.text.end()}, areaSize);
        Stream stream(flags);
        B::iostate state = B::badbit;
        Value value = initial;
        const auto stop = use_facet<num_get<Char>>(locale()).get(&source, {}, stream, state, value);
        EXPECT_EQ(value, row.value);
        EXPECT_EQ(state, row.state);
        EXPECT_EQ(source.rest(), std::basic_string<Char>(row.rest.begin(), row.rest.end()));
        EXPECT_EQ(stop == istreambuf_iterator<Char>(), row.rest.empty());
    }
}

template <class Value>
void expectRows(B::fmtflags flags, std::initializer_list<Row<Value>> rows, Value initial = unchanged) {
    for (const Row<Value>& row : rows) {
        expectRow<char>(flags, row, initial);
        expectRow<wchar_t>(flags, row, initial);
    }
}

TEST(NumGet, DecimalIntegersStopAtTheFirstOtherCharacter) {
    expectRows<long>(B::dec, {
                                 {"012", 12, eof},
                                 {"+5 ", 5, good, " "},
                                 {"-12345-", -12345, good, "-"},
                                 {"1,234", 1, good, ",234"},
                                 {"7\xB1", 7, good, "\xB1"},
                                 {"", unchanged, fail | eof},
                                 {"-", unchanged, fail | eof},
                                 {" 5", unchanged, fail, " 5"},
                                 {"+-5", unchanged, fail, "-5"},
                                 {"-+5", unchanged, fail, "+5"},
                                 {"abc", unchanged, fail, "abc"},
                             });
    expectRow<wchar_t>(B::dec, Row<long, std::wstring>{L"\uFF11", unchanged, fail, L"\uFF11"}, long{unchanged});
    expectRow<wchar_t>(B::dec, Row<long, std::wstring>{L"1\u0131", 1, good, L"\u0131"}, long{unchanged});
}

TEST(NumGet, PrefixesDependOnTheBaseFlags) {
    for (const B::fmtflags flags : {any_base, B::dec | B::hex}) {
        expectRows<long>(flags, {
                                    {"0x1A", 26, eof},
                                    {"-0X10", -16, eof},
                                    {"017", 15, eof},
                                    {"19a", 19, good, "a"},
                                    {"09", 0, good, "9"},
                                    {"-0", 0, eof},
                                    {"0x", unchanged, fail | eof},
                                    {"0xg", unchanged, fail, "g"},
                                });
    }
    expectRows<long>(B::hex, {{"1a", 26, eof}, {"0X1a", 26, eof}, {"01F", 31, eof}, {"0g", 0, good, "g"}});
    expectRows<long>(B::oct, {{"0x7", 0, good, "x7"}, {"178", 15, good, "8"}});
}

TEST(NumGet, OverflowConsumesAllDigitsAndStoresALimit) {
    expectRows<long long>(B::dec, {
                                      {"9223372036854775807", LLONG_MAX, eof},
                                      {"-9223372036854775808", LLONG_MIN, eof},
                                      {"9223372036854775808", LLONG_MAX, fail | eof},
                                      {"-9223372036854775809", LLONG_MIN, fail | eof},
                                      {"99999999999999999999x", LLONG_MAX, fail, "x"},
                                      {"-9223372036854775809 ", LLONG_MIN, fail, " "},
                                      {"184467440737095516160", LLONG_MAX, fail | eof},
                                  });
    expectRows<unsigned long long>(any_base, {
                                                 {"18446744073709551615", ULLONG_MAX, eof},
                                                 {"18446744073709551616", ULLONG_MAX, fail | eof},
                                                 {"0xfffffffffffffffe", ULLONG_MAX - 1, eof},
                                                 {"0x10000000000000000", ULLONG_MAX, fail | eof},
                                             });
    expectRows<unsigned short>(B::dec, {
                                           {"65535", 65535, eof},
                                           {"65536", 65535, fail | eof},
                                           {"-2", 65534, eof},
                                           {"-65536", 65535, fail | eof},
                                       });
    expectRows<unsigned>(B::dec, {{"4294967296", UINT_MAX, fail | eof}});
    expectRows<unsigned long>(B::dec, {{"-1", ULONG_MAX, eof}});
}

std::string repeated(const std::string& piece, int count) {
    std::string text;
    for (; count > 0; --count) {
        text += piece;
    }
    return text;
}

TEST(NumGet, MisplacedSeparatorsFailButStoreTheValue) {
    {
        const GlobalLocaleScope scope(punctuatedLocale({"\3"}));
        expectRows<long>(B::dec, {
                                     {"1,234,567 ", 1234567, good, " "},
                                     {"1234", 1234, eof},
                                     {",123", 123, eof},
                                     {"12,34", 1234, fail | eof},
                                     {"1234,567", 1234567, fail | eof},
                                     {"123,", 123, fail | eof},
                                     {"1,,234", 1234, fail | eof},
                                     {",", unchanged, fail | eof},
                                     {"0" + repeated(",000", 63) + ",001", 1, eof},
                                     {"0" + repeated(",000", 64) + ",001 ", 1, fail, " "},
                                     {"0," + repeated("0", 258) + "1", 1, eof},  // a group's count wraps at 256
                                 });
    }
    {
        const GlobalLocaleScope scope(punctuatedLocale({"\3\2"}));
        expectRows<long>(B::dec, {{"1,00,00,000", 10000000, eof}, {"100,000", 100000, fail | eof}});
    }
    const GlobalLocaleScope scope(punctuatedLocale({"\1\xFF"}));
    expectRows<long>(B::dec, {{"1234,5", 12345, eof}, {"1,234,5", 12345, fail | eof}});
}

TEST(NumGet, BooleansAreZeroOrOneOrTheirNames) {
    for (const bool initial : {false, true}) {
        expectRows<bool>(B::dec,
                         {{"01", true, eof}, {"0", false, eof}, {"2 ", initial, fail, " "}, {"", initial, fail | eof}},
                         initial);
        expectRows<bool>(B::boolalpha,
                         {
                             {"truex", true, good, "x"},
                             {"false", false, eof},
                             {"tru", initial, fail | eof},
                             {"trux!", initial, fail, "!"},
                             {"True", initial, fail, "rue"},
                             {"", initial, fail | eof},
                         },
                         initial);
    }
    const GlobalLocaleScope scope(punctuatedLocale({.grouping = "", .trueName = "abc", .falseName = "ab"}));
    expectRows<bool>(B::boolalpha, {{"abc", false, good, "c"}}, true);
}

TEST(NumGet, PointersAreReadInTheStreamsBase) {
    int object = 0;
    expectRows<void*>(B::dec, {{"0x1f", nullptr, good, "x1f"}}, &object);
    expectRows<void*>(B::hex, {{"0x1f", reinterpret_cast<void*>(31), eof}, {repeated("f", 17), &object, fail | eof}},
                      &object);
}

TEST(NumGet, FloatingPointNeedsDigitsInMantissaAndExponent) {
    expectRows<double>(B::hex, {
                                   {"3.25", 3.25, eof},
                                   {"+.5", 0.5, eof},
                                   {"-1.", -1, eof},
                                   {"1.5E+3x", 1500, good, "x"},
                                   {"25e-2", 0.25, eof},
                                   {"0.30000000000000004", 0.1 + 0.2, eof},
                                   {"1e999", HUGE_VAL, eof},
                                   {"0x1p3", 0, good, "x1p3"},
                                   {"1,234.5", 1, good, ",234.5"},
                                   {"1e+", unchanged, fail | eof},
                                   {"1e 5", unchanged, fail, " 5"},
                                   {"-.e5", unchanged, fail, "e5"},
                                   {"inf", unchanged, fail, "inf"},
                               });
    expectRows<float>(B::dec, {{"0.1", 0.1F, eof}});
    expectRows<long double>(B::dec, {{"0.1", 0.1L, eof}});

    const GlobalLocaleScope scope(testing::namedLocale("de_DE.UTF-8"));
    expectRows<double>(B::dec,
                       {{"-1.234,5e-1", -123.45, eof}, {"1,5.0", 1.5, good, ".0"}, {".", unchanged, fail | eof}});
    expectRows<long double>(B::dec, {{"2,5", 2.5L, eof}});
}

TEST(NumGet, AnExceptionLeavesStateAndValueAlone) {
    Stream stream(B::dec);
    B::iostate state = B::badbit;
    double value = unchanged;
    testing::FailingAllocator memory;
    memory.failFrom(1);
    testing::Source digits(repeated("1", 100), 7);
    EXPECT_THROW(num_get<char>(memory).get(&digits, {}, stream, state, value), std::bad_alloc);

    const GlobalLocaleScope scope(testing::localeWithout(numpunct<char>::id));
    EXPECT_EQ(testing::reportOf([&] { num_get<char>(memory).get(&digits, {}, stream, state, value); }),
              "zemt/base/impl/locale/locale:267 1000088 Bad cast");
    EXPECT_EQ(state, B::badbit);
    EXPECT_EQ(value, unchanged);
}

}  // namespace
}  // namespace zemtc
