#include "zemt/num_put.hpp"

#include <gtest/gtest.h>

#include <cfloat>
#include <climits>
#include <cmath>
#include <cstdio>
#include <string>

#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/locales.hpp"
#include "testing/scripted_streambuf.hpp"
#include "zemt/ctype.hpp"

namespace zemtc {
namespace {

using testing::GlobalLocaleScope;
using testing::punctuatedLocale;
using B = ios_base;

struct Format {
    B::fmtflags flags = B::dec;
    streamsize width = 0;
    streamsize precision = 6;
};

class Stream : public ios_base {
public:
    explicit Stream(const Format& format) {
        flags(format.flags);
        width(format.width);
        precision(format.precision);
    }
};

/// A sink whose first `areaSize` characters go into a put area.
template <class Char>
class AreaSink : public testing::BasicSink<Char> {
public:
    explicit AreaSink(std::size_t areaSize) : area_(areaSize, '#') {
        this->setp(area_.data(), area_.data() + areaSize);
    }

    std::basic_string<Char> written() const {
        return std::basic_string<Char>(this->pbase(), this->pptr()) + this->text;
    }

private:
    std::basic_string<Char> area_;
};

template <class Char, class Value>
std::basic_string<Char> formattedAs(Value value, const Format& format = {}, std::size_t areaSize = 100) {
    AreaSink<Char> sink(areaSize);
    Stream stream(format);
    EXPECT_FALSE(use_facet<num_put<Char>>(locale()).put(&sink, stream, '*', value).failed());
    EXPECT_EQ(stream.width(), 0);
    EXPECT_EQ(stream.flags(), format.flags);
    return sink.written();
}

/// The text, which must be the same when it is wide and when it overflows the put area.
template <class Value>
std::string formatted(Value value, const Format& format = {}) {
    std::string text = formattedAs<char>(value, format);
    EXPECT_EQ(formattedAs<char>(value, format, 2), text);
    EXPECT_EQ(formattedAs<wchar_t>(value, format), std::wstring(text.begin(), text.end()));
    return text;
}

template <class Value>
struct Row {
    Value value;
    Format format;
    std::string expected;
};

template <class Value>
void expectRows(std::initializer_list<Row<Value>> rows) {
    for (const Row<Value>& row : rows) {
        EXPECT_EQ(formatted(row.value, row.format), row.expected);
    }
}

TEST(NumPut, IntegersFollowBaseSignAndPrefixFlags) {
    expectRows<long long>({
        {LLONG_MIN, {}, "-9223372036854775808"},
        {255, {B::hex | B::showbase | B::uppercase}, "0XFF"},
        {-1, {B::hex | B::showpos}, "ffffffffffffffff"},
        {-2, {B::hex | B::uppercase}, "FFFFFFFFFFFFFFFE"},
        {64, {B::oct}, "100"},
        {255, {B::hex | B::oct}, "255"},
        {8, {B::oct | B::showbase}, "010"},
        {-1, {B::oct | B::showbase}, "01777777777777777777777"},
        {255, {B::hex | B::dec | B::showbase | B::showpos}, "+255"},
        {0, {B::hex | B::showbase}, "0x0"},
        {0, {B::basefield | B::showbase | B::uppercase}, "0X0"},
        {0, {B::oct | B::dec | B::showbase}, "00"},
        {0, {B::oct | B::dec | B::showpos}, "0"},
        {0, {B::dec | B::showpos | B::showbase}, "+0"},
    });
    EXPECT_EQ(formatted(ULLONG_MAX, {B::showpos}), "+18446744073709551615");
    EXPECT_EQ(formatted(-7L), "-7");
    EXPECT_EQ(formatted(7UL), "7");
}

TEST(NumPut, FillGoesWhereTheAdjustmentSays) {
    expectRows<long>({
        {-42, {B::internal, 6}, "-***42"},
        {-42, {B::left, 6}, "-42***"},
        {-42, {B::right, 6}, "***-42"},
        {-42, {B::left | B::internal, 6}, "***-42"},
        {-42, {B::left, 2}, "-42"},
        {-42, {B::left, -9}, "-42"},
        {42, {B::internal, 4}, "**42"},
        {0x1F, {B::hex | B::showbase | B::internal, 8}, "0x****1f"},
        {8, {B::oct | B::showbase | B::internal, 5}, "**010"},
    });
    expectRows<double>({
        {-1.5, {B::internal, 6}, "-**1.5"},
        {12.5, {B::internal | B::hex | B::showbase, 6}, "**12.5"},
        {1.5, {B::left, 6}, "1.5***"},
    });
    expectRows<bool>({
        {true, {B::showpos | B::internal, 4}, "+**1"},
        {true, {B::boolalpha | B::internal, 6}, "**true"},
        {false, {B::boolalpha | B::left, 6}, "false*"},
    });
}

TEST(NumPut, PointersHaveSixteenDigitsWhateverTheFormatAndLocale) {
    const GlobalLocaleScope scope(punctuatedLocale({"\3"}));
    expectRows<const void*>({
        {nullptr, {}, "0x0000000000000000"},
        {reinterpret_cast<const void*>(0xABCDEF12), {B::left | B::oct | B::showpos, 30}, "0x00000000abcdef12"},
        {reinterpret_cast<const void*>(0xABCDEF12), {B::uppercase}, "0X00000000ABCDEF12"},
    });
}

TEST(NumPut, GroupsDigitsButNotSignsOrPrefixes) {
    const std::pair<std::string, Row<long long>> rows[] = {
        {"\3", {1234567, {}, "1,234,567"}},
        {"\3", {-123456, {B::internal, 10}, "-**123,456"}},
        {"\3\2", {1234567, {}, "12,34,567"}},
        {"\2\xFF", {1234567, {}, "12345,67"}},
        {{"\2\0", 2}, {1234567, {}, "12345,67"}},
        {"\2", {0xABCD, {B::hex | B::showbase}, "0xab,cd"}},
        {"\2", {01234, {B::oct | B::showbase}, "012,34"}},
        {"\1", {-1, {B::oct | B::showbase}, "01,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7,7"}},
    };
    for (const auto& [grouping, row] : rows) {
        const GlobalLocaleScope scope(punctuatedLocale({grouping}));
        expectRows({row});
    }
}

TEST(NumPut, NamedLocalesPunctuate) {
    {
        const GlobalLocaleScope scope(testing::namedLocale("de_DE.UTF-8"));
        EXPECT_EQ(formatted(-1234567.891, {B::fixed, 0, 2}), "-1.234.567,89");
        EXPECT_EQ(formatted(123456.5L, {B::fixed, 0, 1}), "123.456,5");
        EXPECT_EQ(formatted(1.5e10L), "1,5e+10");
        EXPECT_EQ(formatted(1200.0), "1.200");
        EXPECT_EQ(formatted(-HUGE_VAL), "-inf");
        EXPECT_EQ(formatted(true, {B::boolalpha}), "true");
    }
    const GlobalLocaleScope scope(testing::namedLocale("fr_FR.UTF-8"));
    EXPECT_EQ(formattedAs<char>(1234567L), "1234567");
    EXPECT_EQ(formattedAs<wchar_t>(1234567L), L"1\u202F234\u202F567");
}

TEST(NumPut, GeneralNotationCutsDigitsAndDropsZeros) {
    expectRows<double>({
        {1.5, {}, "1.5"},
        {2.01, {}, "2.01"},
        {-100, {}, "-100"},
        {2.0 / 3, {}, "0.666666"},
        {999999.9, {}, "999999"},
        {1234567, {}, "1.23456e+06"},
        {1e23, {}, "1e+23"},
        {0.0001220703125, {}, "0.00012207"},
        {-0.00001, {}, "-1e-05"},
        {0.00000095367431640625, {B::floatfield}, "9.53674e-07"},
        {0.0, {}, "0"},
        {-0.0, {}, "0"},
        {1234567, {B::dec, 0, 0}, "1.23456e+06"},
        {1234567, {B::dec, 0, (1LL << 32) + 3}, "1.23e+06"},
        {0.1, {B::dec, 0, INT_MAX}, "0.1"},
        {1e19, {B::dec, 0, 30}, "10000000000000000000"},
        {1.5, {B::showpoint}, "1.50000"},
        {0.0, {B::showpoint}, "0.00000"},
        {1e10, {B::showpoint}, "1.00000e+10"},
        {0.5, {B::showpoint, 0, 20}, "0.50000000000000000000"},
        {5, {B::showpoint, 0, 0}, "5."},
        {50, {B::showpoint, 0, 0}, "5.e+01"},
        {0.0, {B::showpoint, 0, 0}, "0."},
    });
}

TEST(NumPut, FixedNotationRounds) {
    expectRows<double>({
        {3.14159, {B::fixed, 0, 2}, "3.14"},
        {9.996, {B::fixed, 0, 2}, "10.00"},
        {-0.006, {B::fixed, 0, 2}, "-0.01"},
        {-0.0001, {B::fixed, 0, 2}, "0.00"},
        {-0.0001, {B::fixed | B::showpos, 0, 2}, "+0.00"},
        {-0.4, {B::fixed, 0, 0}, "0"},
        {-0.6, {B::fixed, 0, 0}, "-1"},
        {-0.0, {B::fixed}, "-0.000000"},
        {3, {B::fixed, 0, 0}, "3"},
        {3, {B::fixed | B::showpoint, 0, 0}, "3."},
        {3, {B::fixed, 0, -1}, "3.000000"},
        {1.5e-18, {B::fixed, 0, 20}, "0.00000000000000000150"},
        {0.1, {B::fixed, 0, 20}, "0.10000000000000000555"},
        {1.1, {B::fixed, 0, 20}, "1.10000000000000009000"},
        {DBL_TRUE_MIN, {B::fixed, 0, 326}, "0." + std::string(323, '0') + "500"},
    });
}

TEST(NumPut, FixedNotationHoldsTheLargestValues) {
    char expected[5000];
    std::snprintf(expected, sizeof expected, "%.17f", -DBL_MAX);
    EXPECT_EQ(formatted(-DBL_MAX, {B::fixed, 0, 17}), expected);
    std::snprintf(expected, sizeof expected, "%.20Lf", LDBL_MAX);
    EXPECT_EQ(formatted(LDBL_MAX, {B::fixed, 0, 20}), expected);
    std::snprintf(expected, sizeof expected, "%.4951Lf", LDBL_MIN);
    EXPECT_EQ(formatted(LDBL_MIN, {B::fixed, 0, 4951}), expected);
}

TEST(NumPut, ScientificNotationAndNonFiniteValues) {
    expectRows<double>({
        {1.5, {B::scientific | B::uppercase, 0, 3}, "1.500E+00"},
        {0.0, {B::scientific, 0, 3}, "0.000e+00"},
        {-0.0, {B::scientific, 0, 1}, "-0.0e+00"},
        {1.5, {B::scientific, 0, 0}, "1e+00"},
        {0.25, {B::scientific | B::showpos, 0, 20}, "+2.50000000000000000000e-01"},
        {1e100, {B::scientific, 0, 1}, "1.0e+100"},
        {HUGE_VAL, {B::showpos}, "+inf"},
        {HUGE_VAL, {B::showpos | B::uppercase}, "+Inf"},
        {std::copysign(NAN, -1.0), {B::fixed}, "-nan"},
        {std::copysign(NAN, 1.0), {B::uppercase}, "NaN"},
    });
    expectRows<long double>({
        {2.0L / 3, {}, "0.666667"},
        {9.9999996L, {}, "10"},
        {-1e-4000L, {}, "-1e-4000"},
        {1e4000L, {B::scientific, 0, 0}, "1e+4000"},
        {0.0L, {}, "0"},
        {-HUGE_VALL, {}, "-inf"},
    });
}

TEST(NumPut, ARefusedCharacterEndsTheOutput) {
    AreaSink<char> sink(2);
    sink.capacity = 1;
    int overflows = 0;
    sink.beforeWrite = [&] { ++overflows; };
    Stream stream({B::left, LLONG_MAX});
    EXPECT_TRUE(use_facet<num_put<char>>(locale()).put(&sink, stream, '*', 12345L).failed());
    EXPECT_EQ(sink.written(), "123");
    EXPECT_EQ(overflows, 2);
    EXPECT_EQ(stream.width(), 0);
}

TEST(NumPut, MissingFacetsRaiseBadCast) {
    const std::string badCast = "zemt/base/impl/locale/locale:267 1000088 Bad cast";
    {
        const GlobalLocaleScope scope(testing::localeWithout(numpunct<char>::id));
        EXPECT_EQ(testing::reportOf([] { formattedAs<char>(1L); }), badCast);
        EXPECT_EQ(testing::reportOf([] { formattedAs<char>(1.0); }), badCast);
    }
    const GlobalLocaleScope scope(testing::localeWithout(ctype<wchar_t>::id));
    EXPECT_EQ(testing::reportOf([] { formattedAs<wchar_t>(1L); }), badCast);
    EXPECT_EQ(formattedAs<char>(1L), "1");
}

TEST(NumPut, LongTextsUseTheFacetsAllocatorAndLeakNothing) {
    const GlobalLocaleScope scope(punctuatedLocale({"\3"}));
    EXPECT_GT(testing::failEachAllocation([](allocator& memory) {
                  testing::Sink sink;
                  Stream stream({B::fixed});
                  num_put<char>(memory).put(&sink, stream, ' ', 1e100);
              }),
              1U);
}

}  // namespace
}  // namespace zemtc
