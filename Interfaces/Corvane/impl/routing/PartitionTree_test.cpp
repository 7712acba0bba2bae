// From a bound value to its server: the hash, the canonical texts, the votes, and the tree that a server describes.
#include "Interfaces/Corvane/impl/routing/PartitionTree.hpp"

#include <gmock/gmock.h>

#include <cmath>

#include "Interfaces/Corvane/impl/routing/PartitionFixture.hpp"
#include "Interfaces/Corvane/impl/routing/TracePartitionParameter.hpp"
#include "Interfaces/Corvane/impl/routing/ValueHash.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/scripted_streambuf.hpp"
#include "testserver/partitions.hpp"

namespace {

using namespace testing;
using namespace std::string_literals;
using Corvane::Parameter;
using Corvane::ValueHash::getHash;
using testserver::hashPartitions;
using testserver::PartitionKey;
using testserver::PartitionMethod;
using testserver::RangePartition;
using testserver::rangePartitions;
using Comparison = PartitionKey::Comparison;
using Function = PartitionKey::Function;
using Type = PartitionKey::Type;

// ---- The hash

static_assert(Corvane::ValueHash::nullHash == 0xBD49D10D && getHash("") == 0xBD49D10D);

TEST(ValueHash, GivesTheKnownAnswers) {
    const std::pair<std::string, std::uint32_t> answers[] = {
        {"abc", 0x251E4793},
        {"hello world", 0x1AA919E6},
        {"hello world!", 0x1ECCB293},
        {"hello world!!", 0x448A230C},
        {std::string(13, '\xFF'), 0xEC211416},
        {"-42", 0xB0D26329},
        {"7.000", 0x80DB1ECC},
        {"2024-01-31", 0x1E9287BD},
        {"2024-01", 0x3AAE611A},
        {"Zo\xC3\xAB", 0x40756F53},
        {"\xE2\x82\xAC\xED\xA0\xBD\xED\xB8\x80", 0x3C12DAB4},
    };
    for (const auto& [bytes, hash] : answers) {
        EXPECT_EQ(getHash(bytes), hash) << bytes;
    }
}

TEST(ValueHash, AgreesWithDigestJHashAtEveryLength) {
    std::string text;
    std::uint32_t sum = 0;
    for (int length = 1; length <= 94; ++length) {
        text += static_cast<char>(32 + length * 37 % 95);
        sum = sum * 31 + getHash(text);
    }
    EXPECT_EQ(sum, 0x504911EAU);  // of the same loop in Perl
}

// ---- The values

/// A bound value, with the memory that it lies in.
struct Value {
    Parameter binding() {
        return {.hostType = hostType,
                .address = hasAddress ? bytes.data() : nullptr,
                .indicators = indicator ? &*indicator : nullptr,
                .length = static_cast<long long>(bytes.size())};
    }
    Value with(long long newIndicator) const { return {hostType, bytes, newIndicator, hasAddress}; }

    Corvane_HostType hostType;
    std::string bytes;
    std::optional<long long> indicator = {};
    bool hasAddress = true;
};

template <class Number>
Value plain(Corvane_HostType hostType, Number number) {
    return {hostType, std::string(reinterpret_cast<const char*>(&number), sizeof number)};
}
Value int4(std::int32_t number) {
    return plain(CORVANE_HOSTTYPE_INT4, number);
}
Value real(double number) {
    return plain(CORVANE_HOSTTYPE_DOUBLE, number);
}
Value ascii(const std::string& text) {
    return {CORVANE_HOSTTYPE_ASCII, text};
}
Value ucs2(std::u16string_view text, Corvane_HostType hostType = CORVANE_HOSTTYPE_UCS2_BE) {
    Value value{hostType, ""};
    for (const char16_t unit : text) {
        const auto high = static_cast<char>(unit >> 8);
        const auto low = static_cast<char>(unit);
        value.bytes += hostType == CORVANE_HOSTTYPE_UCS2_BE ? std::string{high, low} : std::string{low, high};
    }
    return value;
}
Value packed(const std::string& bytes, int digits, int places) {
    return {CORVANE_HOSTTYPE_DECIMAL, bytes, 0x40000000 + digits * 256 + places};
}

constexpr std::nullopt_t NO = std::nullopt;

struct Rendering {
    Value value;
    Type type;
    std::optional<std::string> hashed;
    std::optional<std::string> normalized = hashed;
    Corvane::PartitionColumn column = {10, 0};
    Function function = Function::None;
};

void expectRenderings(std::vector<Rendering> cases, bool chopBlanks = false) {
    namespace Protocol = Communication::Protocol;
    Corvane::PartitionValue renderer(zemtc::allocator::global_allocator(), chopBlanks);
    for (Rendering& row : cases) {
        SCOPED_TRACE(Message() << "case " << &row - cases.data() << ": " << PrintToString(row.value.bytes));
        const Parameter binding = row.value.binding();
        const Corvane::PartitionParam param{{1, static_cast<Protocol::PartitionParameterFunctionEnum>(row.function),
                                             static_cast<Protocol::PartitionTypeEnum>(row.type)},
                                            row.column};
        EXPECT_EQ(renderer.normalize(param, {{&binding, 1}}), row.normalized);
        EXPECT_EQ(renderer.computeHash(param, {{&binding, 1}}), row.hashed ? std::optional(getHash(*row.hashed)) : NO);
    }
}

TEST(PartitionValue, RendersIntegersAndDoubles) {
    const Value seven = plain<std::uint16_t>(CORVANE_HOSTTYPE_UINT2, 7);
    expectRenderings({
        {int4(-42), Type::Int, "-42", ""},
        {{CORVANE_HOSTTYPE_INT1, "\xFB"}, Type::String, "-5", ""},
        {{CORVANE_HOSTTYPE_UINT1, "\xFB"}, Type::Float, "251"},
        {plain(CORVANE_HOSTTYPE_INT8, INT64_MIN), Type::Int, "-9223372036854775808", ""},
        {plain(CORVANE_HOSTTYPE_UINT8, UINT64_MAX), Type::Text, "18446744073709551615"},
        {plain<std::int64_t>(CORVANE_HOSTTYPE_INT8, 1), Type::Float, NO},
        {int4(1), Type::DayDate, NO},
        {seven, Type::Int, "7", "7", {10, 3}},
        {seven, Type::Fixed, "7.000", "7.000", {10, 3}},
        {seven, Type::Fixed, NO, NO, {10, 10}},
        {seven, Type::Fixed, "7", "7", {10, 32767}},
        {seven, Type::Fixed, "7." + std::string(34, '0'), "7." + std::string(34, '0'), {38, 37}},
        {real(3.0), Type::Int, "3"},
        {real(3.5), Type::Int, NO, "3"},
        {real(-3.0), Type::String, "-3", ""},
        {real(-0.0), Type::Fixed, "0"},
        {real(-2147483648.0), Type::Int, "-2147483648", ""},
        {real(2147483648.0), Type::Int, NO},
        {real(NAN), Type::Int, NO},
        {real(3.0), Type::Float, NO},
        {real(2.5), Type::Fixed, NO, "2.50", {10, 2}},
        {real(-2.5), Type::Fixed, NO, "", {10, 2}},
        {real(1e30), Type::Fixed, NO, NO, {38, 2}},
        {real(INFINITY), Type::Fixed, NO},
        {real(1.0), Type::Fixed, NO, NO, {34, 32767}},
    });
}

TEST(PartitionValue, KeepsNumberTextsAsTheyAreWritten) {
    const std::string zeros(400, '0');
    expectRenderings({
        {ascii(" \t+007\n "), Type::Int, "+007"},
        {{CORVANE_HOSTTYPE_CESU8, "12"}, Type::Int, "12"},
        {ucs2(u" -12 ", CORVANE_HOSTTYPE_UCS2_LE), Type::Int, "-12", ""},
        {ucs2(u"1\u0131"), Type::Int, NO},
        {ascii("12a"), Type::Int, NO},
        {ascii("12 3"), Type::Int, NO},
        {ascii("  "), Type::Int, NO},
        {ascii("12.5"), Type::Fixed, NO},
        {ascii("12.5"), Type::Fixed, "12.500", "12.500", {10, 3}},
        {ucs2(u" 12"), Type::Fixed, "12.000", "12.000", {10, 3}},
        {ascii("."), Type::Fixed, ".00", ".00", {10, 2}},
        {ascii("-0.00"), Type::Fixed, "-0.00", "", {10, 2}},
        {ascii("12.3456"), Type::Fixed, NO, NO, {10, 3}},
        {ascii("12"), Type::Fixed, NO, NO, {10, 32767}},
        {ucs2(std::u16string(400, u'0')), Type::Fixed, zeros + ".0", zeros + ".0", {10, 1}},
    });
}

TEST(PartitionValue, RendersPackedDecimals) {
    const Value number = packed("\x01\x23\x4C", 5, 2);
    expectRenderings({
        {number, Type::Fixed, "12.34", "12.34", {10, 2}},
        {number, Type::Fixed, "12.340", "12.340", {10, 3}},
        {number, Type::Fixed, NO, NO, {10, 1}},
        {number, Type::Fixed, NO, NO, {2, 3}},
        {number, Type::Int, NO},
        {packed("\x01\x23\x4C", 4, 0), Type::Int, "1234"},
        {packed("\x12\x0D", 3, 1), Type::Int, "-12", ""},
        {packed("\x00\x0D"s, 3, 1), Type::Int, "0", ""},
        {packed("\x00\x0B"s, 3, 1), Type::Fixed, "-0.0", "", {10, 1}},
        {packed("\x00\x0F"s, 3, 0), Type::Fixed, "0"},
        {packed("\x1A\x0C", 3, 0), Type::Int, NO},
        {packed("\x12\x34", 3, 0), Type::Int, NO},
        {packed("\x12\x3C", 3, 4), Type::Fixed, NO, NO, {10, 5}},
        {packed("\x12\x3C", 9, 0), Type::Int, NO},
        {number.with(3), Type::Fixed, NO, NO, {10, 2}},
    });
}

TEST(PartitionValue, RendersDates) {
    const Value date = plain(CORVANE_HOSTTYPE_DATE, Corvane::tagDATE_STRUCT{2024, 1, 31});
    const Value stamp = plain(CORVANE_HOSTTYPE_TIMESTAMP, Corvane::tagSQL_TIMESTAMP_STRUCT{987, 6, 5, 4, 3, 2, 1});
    expectRenderings({
        {date, Type::LongDate, "2024-01-31", "20240131"},
        {date, Type::LongDate, "2024-01", "202401", {}, Function::Month},
        {date, Type::LongDate, "2024", "2024", {}, Function::Year},
        {date, Type::LongDate, NO, NO, {}, Function{3}},
        {date, Type::Date, NO},
        {stamp, Type::SecondDate, "0987-06-05", "09870605"},
        {ascii(" 2024023199 "), Type::LongDate, "2024-02-31", "20240231"},
        {ascii("202401"), Type::LongDate, "2024-01-00", "20240100"},
        {ascii("2024013"), Type::LongDate, NO},
        {ascii("2024"), Type::LongDate, NO},
        {ucs2(u"2024/1/5 11:00 PM"), Type::LongDate, "2024-01-05", "20240105"},
        {ascii("2023-02-29"), Type::LongDate, NO},
    });
}

TEST(PartitionValue, GivesATextOneFormInEveryEncoding) {
    const std::string pair = "\xE2\x82\xAC\xED\xA0\xBD\xED\xB8\x80";
    const std::string longText(500, 'x');
    expectRenderings({
        {ascii("Zo\xEB"), Type::String, "Zo\xC3\xAB"},
        {{CORVANE_HOSTTYPE_UTF8, "Zo\xC3\xAB"}, Type::String, "Zo\xC3\xAB"},
        {ucs2(u"Zo\u00EB", CORVANE_HOSTTYPE_UCS2_LE), Type::Text, "Zo\xC3\xAB"},
        {{CORVANE_HOSTTYPE_UTF8, "\xE2\x82\xAC\xF0\x9F\x98\x80"}, Type::String, pair},
        {ucs2(u"\u20AC\U0001F600"), Type::String, pair},
        {ucs2(std::u16string(500, u'x')), Type::String, longText},
        {{CORVANE_HOSTTYPE_UTF8, "Zo\xC3"}, Type::String, NO},
        {{CORVANE_HOSTTYPE_CESU8, "abc"}, Type::String, NO},
        {ascii(" abc  "), Type::String, " abc  "},
        {ascii(" abc  "), Type::FixedString, " abc"},
        {ascii("ab\0c"s).with(CORVANE_NTS), Type::String, "ab"},
        {ascii("ab\0c"s).with(4), Type::String, "ab\0c"s},
        {{CORVANE_HOSTTYPE_BINARY, "\xFF  ", 2}, Type::Raw, "\xFF "},
        {{CORVANE_HOSTTYPE_BINARY, "ab"}, Type::Raw, NO},
        {{CORVANE_HOSTTYPE_BINARY, "ab", CORVANE_NTS}, Type::Raw, NO},
    });
    expectRenderings({{ucs2(u"abc  "), Type::String, "abc"}, {ascii("abc\t"), Type::Text, "abc\t"}}, true);
}

TEST(PartitionValue, ReadsNothingThatIsNotThereOrIsSecret) {
    expectRenderings({
        {int4(1).with(CORVANE_NULL_DATA), Type::Time, ""},
        {int4(1).with(CORVANE_DATA_AT_EXEC), Type::Int, NO},
        {int4(1).with(-5), Type::Int, NO},
        {{CORVANE_HOSTTYPE_INT4, "", NO, false}, Type::Int, NO},
        {{CORVANE_HOSTTYPE_ASCII, "", 3, false}, Type::String, NO},
        {{CORVANE_HOSTTYPE_ASCII, "", CORVANE_NTS, false}, Type::String, ""},
        {ucs2(u"ab").with(3), Type::String, NO},
        {ascii("1"), Type::Fixed, NO, NO, {32767, 32766}},
        {int4(1), Type::Fixed, NO, NO, {10, -1}},
        {int4(1), Type::Int, NO, NO, {.mayBeRead = false}},
        {int4(1).with(CORVANE_NULL_DATA), Type::Int, NO, NO, {.mayBeRead = false}},
    });
}

// ---- The tree

class PartitionTreeTest : public Test {
protected:
    void add(const testserver::ReplyPart& part) { fixture.add(part.data); }

    /// Returns the volume for a row of these values, or 0.
    std::uint32_t route(std::vector<Value> values) {
        std::vector<Parameter> bindings;
        for (Value& value : values) {
            bindings.push_back(value.binding());
        }
        return fixture.route(bindings);
    }

    std::vector<std::uint32_t> routeEach(const std::vector<std::int32_t>& keys) {
        std::vector<std::uint32_t> volumes;
        for (const std::int32_t key : keys) {
            volumes.push_back(route({int4(key)}));
        }
        return volumes;
    }

    FailingAllocator allocator;
    PartitionFixture fixture{allocator};
    const testserver::ReplyPart fourHashes = hashPartitions({{1}}, {{{1}}, {{2}}, {{3}}, {{4}}});
};

TEST_F(PartitionTreeTest, HashesWithoutAllocating) {
    add(fourHashes);
    const std::size_t allocations = allocator.allocations();
    EXPECT_THAT(routeEach({1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}), ElementsAre(1, 4, 4, 4, 2, 4, 3, 2, 4, 3, 2, 4));
    EXPECT_TRUE(fixture.tree.routingLocalOnly());
    EXPECT_EQ(route({int4(1).with(CORVANE_NULL_DATA)}), 0xBD49D10D % 4 + 1);
    EXPECT_EQ(route({}), 0U);
    EXPECT_EQ(allocator.allocations(), allocations);
}

TEST_F(PartitionTreeTest, AddsTheRemaindersOfSeveralParameters) {
    add(hashPartitions({{1, Type::String}, {2, Type::String}}, {{{1}}, {{2}}, {{3}}}));
    EXPECT_EQ(route({ascii("-42"), ascii("7.000")}), (0xB0D26329 % 3 + 0x80DB1ECC % 3) % 3 + 1);
}

TEST_F(PartitionTreeTest, CountsDifferentPartitionNumbersAndKeepsTheFirstOfEach) {
    testserver::ReplyPart part = hashPartitions({{1}}, {{{1}}, {{2}}, {{3}}, {{4}}, {{5}}});
    const std::uint32_t numbers[] = {4, 0x7FFFFFFF, 4, 2, 0};
    for (std::size_t index = 0; index < 5; ++index) {
        testserver::store<std::uint32_t>(part.data, 24 + 8 * index, numbers[index]);
    }
    add(part);
    EXPECT_THAT(routeEach({1, 5, 7, 2}), ElementsAre(0, 4, 0, 1));  // the partitions 1 to 4
}

TEST_F(PartitionTreeTest, GivesEachServerOfAPartitionFiveRowsInTurn) {
    add(hashPartitions({{1}}, {{{1}, {2}}}));
    EXPECT_THAT(routeEach(std::vector(12, 1)), ElementsAre(2, 2, 2, 2, 2, 1, 1, 1, 1, 1, 2, 2));
    EXPECT_FALSE(fixture.tree.routingLocalOnly());
}

TEST_F(PartitionTreeTest, RoutesOnceAllSubNodesHaveComeAndIgnoresMore) {
    add(hashPartitions({{1}}, {{}, {{5}}, {{6}}, {}}));
    add(rangePartitions({{2}}, {{{{1}}, "0", "10"}, {{{2}}}}));
    EXPECT_EQ(route({int4(5), int4(0)}), 0U);
    add(hashPartitions({}, {{{3}}}, PartitionMethod::RoundRobin));
    add(hashPartitions({{1}}, {{{9}}}));
    EXPECT_EQ(route({int4(5), int4(0)}), 5U);
    EXPECT_FALSE(fixture.tree.routingLocalOnly());
    EXPECT_EQ(route({int4(1), int4(9)}), 1U);
    EXPECT_EQ(route({int4(1), int4(10)}), 2U);
    EXPECT_EQ(route({int4(2), int4(10)}), 0U);
    EXPECT_THAT(fixture.locations, ElementsAre(1, 2, 3, 5, 6));
}

TEST_F(PartitionTreeTest, WalksALongChainOfNodes) {
    const testserver::ReplyPart link = hashPartitions({{1}}, {{}});
    for (int count = 0; count < 30'000; ++count) {
        add(link);
    }
    add(fourHashes);
    EXPECT_EQ(route({int4(7)}), 3U);
}

TEST_F(PartitionTreeTest, RoutesNothingAfterAnInvalidNode) {
    const auto edited = [](testserver::ReplyPart part, std::size_t offset, std::uint32_t word) {
        testserver::store<std::uint32_t>(part.data, offset, word);
        return part.data;
    };
    const testserver::ReplyPart ranges = rangePartitions({{1}}, {{{{1}}, "0", "9"}});
    const std::string faults[] = {
        "",
        edited(fourHashes, 0, 6),            // the method
        edited(fourHashes, 8, 0xFFFFFFFF),   // the counts
        edited(fourHashes, 8, 0x7FFFFFFF),   //
        edited(fourHashes, 12, 0x80000000),  //
        edited(fourHashes, 12, 5),           //
        edited(ranges, 4, 0x7FFFFFFF),       //
        edited(fourHashes, 16, 3),           // the parameter's index
        edited(fourHashes, 28, 0xC0000000),  // a list whose bytes wrap
        edited(ranges, 28, 0x0000F001),      // a bound's length
        ranges.data.substr(0, 32),
        hashPartitions({{1}}, {{{1}, {10}, {2}}}).data,
        hashPartitions({}, {{{1}}, {}}, PartitionMethod::RoundRobin).data,
    };
    for (const std::string& fault : faults) {
        SCOPED_TRACE(&fault - faults);
        fixture.tree.clear();
        fixture.add(fault);
        add(fourHashes);
        EXPECT_EQ(fixture.tree.rootMethod(), Corvane::PartitionTree::Method::NONE);
        EXPECT_EQ(route({int4(1)}), 0U);
    }
    EXPECT_THAT(fixture.locations, IsSupersetOf({1, 2}));

    fixture.tree.clear();
    fixture.add(ranges.data.substr(0, 33));  // lacks only its padding
    EXPECT_EQ(route({int4(1)}), 1U);
}

TEST(PartitionTree, IsEmptyAfterAFailedAllocation) {
    failEachAllocation([](zemtc::allocator& allocator) {
        PartitionFixture fixture(allocator);
        try {
            fixture.add(hashPartitions({{1}}, {{{1}}, {}}).data);
            fixture.add(rangePartitions({{1}}, {{{{1}}, "0", std::string(99, '9')}}).data);
        } catch (const std::bad_alloc&) {
            EXPECT_EQ(fixture.tree.rootMethod(), Corvane::PartitionTree::Method::NONE);
            throw;
        }
    });
}

// ---- Ranges

TEST_F(PartitionTreeTest, FindsTheFirstRangeThatMayHoldAMatch) {
    const auto two = [](const char* first, const char* second, const char* third) {
        return std::vector<RangePartition>{{{{1}}, first, second}, {{{2}}, second, third}, {{{3}}}};
    };
    const auto numbers = two("1", "10", "100");
    const auto days = [&](const char* bound) { return two("20000101", bound, "29990101"); };
    const std::vector<RangePartition> singles = {{{{1}}, "5"}, {{{2}}, "7"}};
    const PartitionKey afterDay{1, Type::LongDate, Function::None, Comparison::Greater};
    const auto key = [](Comparison comparison, Type type = Type::Int) {
        return PartitionKey{1, type, Function::None, comparison};
    };
    const struct {
        std::vector<RangePartition> ranges;
        PartitionKey key;
        Value value;
        std::uint32_t volume;
        std::int32_t scale = 0;
    } cases[] = {
        {numbers, {}, int4(9), 1},
        {numbers, {}, int4(10), 2},
        {numbers, {}, int4(5000), 3},
        {numbers, {}, int4(-5), 3},
        {numbers, {}, int4(5).with(CORVANE_NULL_DATA), 3},
        {numbers, {}, real(NAN), 0},
        {numbers, {1, Type::String}, int4(9), 3},
        {numbers, key(Comparison::Greater), int4(8), 1},
        {numbers, key(Comparison::Greater), int4(9), 2},
        {numbers, key(Comparison::Greater), int4(-1), 1},
        {two("1", "2147483647", "99999999999"), key(Comparison::Greater), int4(INT32_MAX), 3},
        {numbers, key(Comparison::GreaterOrEqual), int4(9), 1},
        {numbers, key(Comparison::GreaterOrEqual), int4(10), 2},
        {numbers, key(Comparison::Less), int4(1), 3},
        {numbers, key(Comparison::LessOrEqual), int4(1), 1},
        {singles, {}, int4(7), 2},
        {singles, {}, int4(8), 1},
        {singles, key(Comparison::NotEqual), int4(5), 2},
        {singles, key(Comparison::NotEqual), int4(7), 1},
        {singles, key(Comparison::Greater), int4(5), 2},
        {days("20240301"), afterDay, ascii("20240228"), 1},
        {days("20240301"), afterDay, ascii("20240229"), 2},
        {days("21000301"), afterDay, ascii("21000228"), 2},
        {days("20240501"), afterDay, ascii("20240430"), 2},
        {days("20240801"), afterDay, ascii("20240730"), 1},
        {days("20240801"), afterDay, ascii("20240731"), 2},
        {days("20250101"), afterDay, ascii("20241231"), 2},
        {two("200001", "202501", "299901"),
         {1, Type::LongDate, Function::Month, Comparison::Greater},
         ascii("202412"),
         2},
        {two("1", "100", "200.567"), {1, Type::Fixed}, ascii("99.99"), 1, 2},
        {two("1", "100", "200.567"), {1, Type::Fixed}, ascii("100"), 2, 2},
        {two("1", "100", "200.567"), {1, Type::Fixed}, ascii("200.56"), 3, 2},
        {two("1", "12.5", "99"), key(Comparison::Greater, Type::Fixed), ascii("12.48"), 1, 2},
        {two("1", "12.5", "99"), key(Comparison::Greater, Type::Fixed), ascii("12.49"), 2, 2},
    };
    for (const auto& row : cases) {
        fixture.tree.clear();
        fixture.columns[0].scale = row.scale;
        add(rangePartitions({row.key}, row.ranges));
        EXPECT_EQ(route({row.value}), row.volume) << "case " << &row - cases;
    }
}

TEST_F(PartitionTreeTest, TakesTheRangeOnWhichTheParametersAgree) {
    add(rangePartitions({{1, Type::Int, {}, Comparison::Less}, {2, Type::Int, {}, Comparison::GreaterOrEqual}},
                        {{{{1}}, "1", "10"}, {{{2}}, "10", "100"}, {{{3}}, "100", "999"}}));
    EXPECT_EQ(route({int4(50), int4(20)}), 2U);
    EXPECT_EQ(route({int4(500), int4(200)}), 3U);
}

TEST_F(PartitionTreeTest, IsNotLocalBelowATie) {
    add(rangePartitions({{1, Type::Int, {}, Comparison::GreaterOrEqual}}, {{{}, "1", "10"}, {{}, "10", "100"}}));
    add(fourHashes);
    add(fourHashes);
    EXPECT_EQ(route({int4(5)}), 2U);
    EXPECT_FALSE(fixture.tree.routingLocalOnly());
    EXPECT_EQ(route({int4(10)}), 3U);
    EXPECT_TRUE(fixture.tree.routingLocalOnly());
}

TEST(PartitionParameter, ShowsFunctionTypeAndComparisonInATrace) {
    namespace Protocol = Communication::Protocol;
    const auto traced = [](int function, char type, int comparison) {
        testing::Sink sink;
        zemtc::ostream stream(&sink);
        Corvane::operator<<(stream,
                            Protocol::PartitionParameterInfo{2, Protocol::PartitionParameterFunctionEnum(function),
                                                             Protocol::PartitionTypeEnum(type),
                                                             Protocol::PartitionComparisonEnum(comparison)});
        return sink.text;
    };
    EXPECT_EQ(traced(1, 'D', 2), "2: YEAR(DATE) EQ");
    EXPECT_EQ(traced(3, 'z', 6), "2: INVALID(122)");
}

}  // namespace
