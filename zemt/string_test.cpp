#include "zemt/string.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <forward_list>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/process_end.hpp"
#include "zemt/impl/difference_picture.hpp"
#include "zemt/sstream.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::messageOf;

constexpr std::size_t npos = string::npos;
constexpr const char* long_text = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

class StringTest : public testing::Test {
protected:
    string text_of_length(std::size_t length) { return {std::string(length, 'x').c_str(), memory}; }

    template <class Text>
    std::string written(const Text& text) {
        ostringstream stream(memory);
        stream.width(30);
        stream << text;
        return std::string(stream.rdbuf()->str(memory).view());
    }

    testing::FailingAllocator memory;
    testing::FailingAllocator other_memory;
};

TEST_F(StringTest, FirstCapacityAndBlockSizeFollowTheLength) {
    struct Case {
        std::size_t length, capacity, block_bytes;
    };
    for (const Case c : {Case{39, 39, 0}, {40, 59, 72}, {58, 59, 72}, {59, 59, 72}, {60, 60, 72}, {64, 64, 80}}) {
        EXPECT_EQ(text_of_length(c.length).capacity(), c.capacity) << c.length;
        EXPECT_EQ(memory.lastSize(), c.block_bytes) << c.length;
    }
    const auto wideCases = sizeof(wchar_t) == 4
                               ? std::vector<Case>{{9, 9, 0}, {10, 14, 72}, {13, 14, 72}, {15, 15, 72}, {16, 16, 80}}
                               : std::vector<Case>{{19, 19, 0}, {20, 29, 72}, {30, 30, 72}, {32, 32, 80}};
    for (const Case c : wideCases) {
        EXPECT_EQ(wstring(std::wstring(c.length, L'x').c_str(), other_memory).capacity(), c.capacity) << c.length;
        EXPECT_EQ(other_memory.lastSize(), c.block_bytes) << c.length;
    }
}

TEST_F(StringTest, GrowsByHalfOrToTheNeededLength) {
    struct Case {
        std::size_t length, added, capacity;
    };
    for (const Case c : {Case{39, 1, 59}, {59, 1, 89}, {60, 30, 91}, {60, 31, 91}, {60, 32, 92}}) {
        EXPECT_EQ(text_of_length(c.length).append(c.added, 'y').capacity(), c.capacity) << c.length << '+' << c.added;
    }
    EXPECT_EQ(string(41, memory).capacity(), 41U);
}

TEST_F(StringTest, SharesLongTextsOnlyOnTheSameAllocator) {
    const string original = text_of_length(40);
    string assigned(long_text, memory);
    assigned = original;
    string appended(memory);
    appended.append(original);
    const string copy(original, memory);
    const string foreign(original, other_memory);

    EXPECT_EQ(original.use_count(), 4);
    EXPECT_EQ(memory.liveBlocks(), 1U);
    EXPECT_EQ(foreign.use_count(), 1);
    EXPECT_EQ(foreign, original);
}

TEST_F(StringTest, ChangingASharedTextTakesAnExactPrivateCopy) {
    struct Case {
        std::function<void(string&)> change;
        std::size_t length, capacity;
    };
    const Case cases[] = {
        {[](string& s) { s[0] = 'y'; }, 50, 50},
        {[](string& s) { s.push_back('y'); }, 51, 51},
        {[](string& s) { s.erase(45); }, 45, 45},
        {[](string& s) { s.erase(2, 3); }, 47, 47},
        {[](string& s) { s.erase(2, 30); }, 20, 39},
        {[](string& s) { s.clear(); }, 0, 39},
        {[](string& s) { s.assign("ab"); }, 2, 50},
        {[](string& s) { s.raw_resize(5); }, 5, 39},
        {[](string& s) { s.raw_resize(55, true); }, 55, 55},
        {[](string& s) { EXPECT_EQ(*s.insert(s.data() + 3, 'y'), 'y'); }, 51, 51},
        {[](string& s) { *s.erase(s.data(), s.data() + 1) = 'y'; }, 49, 49},
    };
    const string original(long_text, 50, memory);
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        string copy = original;
        c.change(copy);
        EXPECT_EQ(copy.size(), c.length);
        EXPECT_EQ(copy.capacity(), c.capacity);
        EXPECT_EQ(original.use_count(), 1);
        EXPECT_EQ(original, std::string_view(long_text, 50));
    }
}

TEST_F(StringTest, KeepsAnUnsharedBlockUntilAskedToShrink) {
    string text(long_text, memory);
    text.assign("");
    text.assign("abcdef");
    text.raw_resize(4);
    EXPECT_EQ(text.capacity(), 62U);
    EXPECT_EQ(string(text).capacity(), 39U);

    text.raw_resize(3, true);
    EXPECT_STREQ(text.c_str(), "abc");
    EXPECT_EQ(memory.liveBlocks(), 0U);
}

TEST_F(StringTest, RawResizeTakesInWhatWasWrittenBehindTheEnd) {
    for (const std::size_t room : {10, 100}) {
        string text("ab", memory);
        std::copy_n("cdef", 4, text.grow_(room) + 2);
        text.raw_resize(5, true);
        EXPECT_STREQ(text.c_str(), "abcde") << room;
        EXPECT_EQ(memory.liveBlocks(), 0U);
    }
}

TEST_F(StringTest, LiteralIsSharedByCopiesButNeverTakenForABlock) {
    allocator& global = allocator::global_allocator();
    const string literal(read_only_literal, long_text);
    string assigned(global);
    assigned = literal;
    string swapped("abc", global);
    string copy = literal;
    swapped.swap(copy);

    EXPECT_EQ(swapped.c_str(), long_text);
    EXPECT_EQ(swapped.capacity(), npos);
    EXPECT_EQ(assigned.use_count(), 1);
    EXPECT_EQ(string(literal, global).use_count(), 1);
    EXPECT_STREQ(string(read_only_literal, nullptr).c_str(), "");

    swapped.assign_(string(read_only_literal, long_text + 1));
    EXPECT_EQ(swapped.c_str(), long_text + 1);
}

TEST_F(StringTest, LiteralRefusesEveryChange) {
    string ordinary(long_text, memory);
    const std::function<void(string&)> changes[] = {
        [](string& s) { s.assign(s); },    [&](string& s) { s.assign(ordinary, 99, 1); },
        [](string& s) { s = ""; },         [](string& s) { s = s + 'x'; },
        [](string& s) { s.append(""); },   [&](string& s) { s.append(ordinary); },
        [](string& s) { s += 'x'; },       [](string& s) { s.insert(99, "x"); },
        [](string& s) { s.erase(99, 0); }, [](string& s) { s.raw_resize(1, true); },
        [](string& s) { s.clear(); },      [](string& s) { s.begin(); },
        [](string& s) { s.grow_(1); },     [&](string& s) { ordinary.swap(s); },
        [](string& s) { s.assign_(s); },
    };
    for (const auto& change : changes) {
        string literal(read_only_literal, "fixed");
        EXPECT_EQ(messageOf<rvalue_error>([&] { change(literal); }), "RValue change: fixed") << &change - changes;
    }
    EXPECT_EQ(ordinary, long_text);
    EXPECT_EQ(messageOf<rvalue_error>([] { string(read_only_literal, std::string(200, 'x').c_str()).clear(); }),
              "RValue change: " + std::string(127, 'x'));
    EXPECT_EQ(messageOf<rvalue_error>([] { wstring(read_only_literal, L"a\u00e9\u0100").clear(); }),
              "RValue change: a\xe9?");
}

TEST_F(StringTest, RefusesBadPositionsAndLengths) {
    string text("abc", memory);
    const char* const beyond_end = "Index 4 out of range [0, 3)";
    EXPECT_EQ(messageOf<out_of_range>([&] { text.erase(4, 0); }), beyond_end);
    EXPECT_EQ(messageOf<out_of_range>([&] { text.erase(text.data(), text.data() + 4); }), beyond_end);
    EXPECT_EQ(messageOf<out_of_range>([&] { text.insert(4, ""); }), beyond_end);
    EXPECT_EQ(messageOf<out_of_range>([&] { text.insert(text.data() + 4, 'x'); }), beyond_end);
    EXPECT_EQ(messageOf<out_of_range>([&] { string(memory).assign(text, 4, 1); }), beyond_end);

    constexpr std::size_t top_bit = std::size_t{1} << 63;
    const std::function<void()> negative_lengths[] = {
        [&] { string(top_bit, memory); },      [&] { text.raw_resize(top_bit); },
        [&] { text.append(top_bit, 'x'); },    [&] { text.append(npos, 'x'); },
        [&] { text.append(long_text, npos); }, [&] { text.append(top_bit - 1, 'x'); },
        [&] { text.insert(1, npos, 'x'); },    [&] { text.assign(long_text, npos); },
    };
    for (const auto& action : negative_lengths) {
        EXPECT_EQ(messageOf<underflow_error>(action), "zemt::string integer underflow") << &action - negative_lengths;
    }
    EXPECT_EQ(text, "abc");

    EXPECT_THROW(wstring(npos / sizeof(wchar_t) - 16 / sizeof(wchar_t), other_memory), bad_alloc);
    EXPECT_EQ(other_memory.lastSize(), 0U);
    EXPECT_THROW(wstring(npos / sizeof(wchar_t) - 16 / sizeof(wchar_t) - 1, other_memory), bad_alloc);
    EXPECT_TRUE(sizeof(wchar_t) == 2 || other_memory.lastSize() == npos - 7);
}

TEST_F(StringTest, NullIsAnEmptyText) {
    const char* null = nullptr;
    string text(null, 5, memory);
    text.append("ab").append(null).append(null, 5).insert(1, null);
    EXPECT_EQ(text, "ab");
    EXPECT_EQ(text.find(null, 1, 5), 1U);
    EXPECT_EQ(text.assign(null, 5), null);
}

TEST_F(StringTest, FindsAndOrdersBytes) {
    const string text("abcab\0d", 7, memory);
    struct Case {
        std::string_view needle;
        std::size_t pos, found;
    };
    for (const Case c : {Case{"", 7, 7},
                         {"", 8, npos},
                         {"ab", 1, 3},
                         {"d", 0, 6},
                         {"d", 7, npos},
                         {"abd", 0, npos},
                         {{"d\0", 2}, 0, npos},
                         {"a", npos, npos}}) {
        EXPECT_EQ(text.find(c.needle, c.pos), c.found) << c.needle << ' ' << c.pos;
    }
    EXPECT_TRUE(text > "abcab");
    EXPECT_TRUE(text < string("\x80", memory));
}

TEST_F(StringTest, FindsWhatTheStandardStringFindsInLongTexts) {
    std::mt19937 random(1);
    for (int round = 0; round < 2000; ++round) {
        std::string model(random() % 200, 'a');
        std::generate(model.begin(), model.end(), [&] { return "aaaaaaaaaaaaaaaaaaaaaaabbbbbbb\xE4"[random() % 31]; });
        const std::string needle = model.substr(random() % (model.size() + 1), random() % 40) + '\xE4';
        ASSERT_EQ(string(model, memory).find(needle), model.find(needle)) << needle << " in " << model;
    }
}

TEST_F(StringTest, TakesAnyForwardRangeWithOneAllocation) {
    const std::forward_list<unsigned> units(100, 0x141);
    string text(units.begin(), units.end(), memory);
    EXPECT_EQ(memory.allocations(), 1U);
    text.append(units.begin(), units.end());
    EXPECT_EQ(memory.allocations(), 2U);
    text.append(text.begin(), text.end());
    EXPECT_EQ(text, std::string(400, 'A'));
}

TEST_F(StringTest, SwapKeepsEachAllocator) {
    string a(long_text, memory);
    string b("short", other_memory);
    a.swap(b);
    EXPECT_EQ(a, "short");
    EXPECT_EQ(b, long_text);
    EXPECT_EQ(memory.liveBlocks(), 0U);
    EXPECT_EQ(other_memory.liveBlocks(), 1U);
}

/// Edits whose sources lie in the string itself, in all storage states and with allocations failing now and then.
template <class Char>
void compare_random_edits_with_standard_string() {
    using Text = basic_string<Char>;
    testing::FailingAllocator memory;
    std::mt19937 random(1);
    const auto up_to = [&](std::size_t most) { return random() % (most + 1); };
    Text text(memory);
    std::basic_string<Char> model;
    for (int step = 0; step < 20000; ++step) {
        const Text sharer = up_to(1) != 0 ? text : Text(memory);
        const std::basic_string<Char> shared_before(sharer.view());
        const std::basic_string<Char> before = model;
        const std::size_t pos = up_to(model.size());
        const std::size_t count = up_to(30);
        const std::size_t from = up_to(model.size());
        const std::size_t taken = up_to(model.size() - from);
        const auto c = static_cast<Char>('a' + up_to(25));
        const auto edit = [&, kind = model.size() > 120 ? 0 : up_to(8)](auto& target, const auto& source) {
            switch (kind) {
            case 0: target.assign(source.data() + from, taken); break;
            case 1: target.assign(source, from, count); break;
            case 2: target.append(source); break;
            case 3: target.append(source.data() + from, taken); break;
            case 4: target.insert(pos, source.data() + from, taken); break;
            case 5: target.replace(pos, count, source, from, taken + 3); break;
            case 6: target.replace(pos, count / 4, count, c); break;
            case 7: target.erase(pos, count); break;
            default: target.resize(pos + count, c); break;
            }
        };
        memory.failFrom(up_to(9) == 0 ? 1 : 0);
        try {
            edit(text, text);
            edit(model, before);
        } catch (const bad_alloc&) {
            ASSERT_TRUE(memory.hasMalfunctioned());
        }
        ASSERT_TRUE(text == model) << "step " << step;
        ASSERT_EQ(text.c_str()[text.size()], Char());
        ASSERT_TRUE(sharer == shared_before) << "step " << step;
    }
}

TEST_F(StringTest, RandomEditsAgreeWithTheStandardString) {
    compare_random_edits_with_standard_string<char>();
    compare_random_edits_with_standard_string<wchar_t>();
}

TEST_F(StringTest, ConcurrentOwnersOfOneBlockDontDisturbEachOther) {
    std::vector<std::jthread> threads;
    const string original(long_text, memory);
    for (char mark = 'a'; mark < 'e'; ++mark) {
        threads.emplace_back([mark, own = original]() mutable {
            for (int i = 0; i < 2000; ++i) {
                string copy = own;
                copy[0] = mark;
                EXPECT_EQ(own, long_text);
            }
            own[1] = mark;
        });
    }
}

TEST_F(StringTest, ConcurrentLastOwnersFreeTheirBlock) {
    constexpr std::size_t count = 20000;
    std::vector<string> mine;
    for (std::size_t i = 0; i < count; ++i) {
        mine.emplace_back(long_text, memory);
    }
    std::vector<string> theirs = mine;
    std::atomic<std::size_t> arrivals = 0;
    const auto dropInStep = [&arrivals](std::vector<string>& texts) {
        for (std::size_t round = 1; !texts.empty(); ++round) {
            ++arrivals;
            for (int spins = 0; arrivals < 2 * round && spins < 1000; ++spins) {
            }
            texts.pop_back();
        }
    };
    std::thread other([&] { dropInStep(theirs); });
    dropInStep(mine);
    other.join();
    EXPECT_EQ(memory.liveBlocks(), 0U);
}

TEST_F(StringTest, ItsOwnTerminatorIsASourceOfNoCharacters) {
    string text(long_text, memory);
    text.append(text.c_str() + text.size(), 1);
    text.replace(0, 0, text.c_str() + text.size(), 1);
    EXPECT_EQ(text, long_text);
    text.assign(text.c_str() + text.size(), 1);
    EXPECT_TRUE(text.empty());
}

TEST_F(StringTest, ConcatenationAllocatesAtMostOnceAndMayContainItsTarget) {
    string text("ab", memory);
    const char* null = nullptr;
    text = '<' + text + null + "-" + text + '>';
    EXPECT_EQ(text, "<ab-ab>");
    EXPECT_EQ(memory.allocations(), 0U);

    text = long_text + (text + text) + ('.' + (text + long_text));
    EXPECT_EQ(text, long_text + std::string("<ab-ab><ab-ab>.<ab-ab>") + long_text);
    EXPECT_EQ(memory.allocations(), 1U);

    memory.failFrom(1);
    EXPECT_THROW(text = text + 'x', bad_alloc);
    EXPECT_EQ(text.size(), 146U);
}

TEST_F(StringTest, ConcatenatesOperandsOfEveryLength) {
    for (std::size_t length = 0; length <= 40; ++length) {
        const std::string model(long_text, length);
        const string part(model, memory);
        string text(memory);
        text = text + part + '-' + model.c_str();
        EXPECT_EQ(text, model + '-' + model);

        string appended("x", memory);
        impl::StringAdd<char>::Argument(part + '-' + model.c_str()).concatenate(appended);
        EXPECT_EQ(appended, 'x' + model + '-' + model);

        const std::wstring wide_model(model.begin(), model.end());
        EXPECT_TRUE(wstring(wstring(wide_model, memory) + L'-', memory) == wide_model + L'-') << length;
    }
}

TEST_F(StringTest, FailedAllocationLeavesTheTextsAsTheyWere) {
    const string foreign(long_text + 1, other_memory);
    const std::function<void(string&)> changes[] = {
        [&](string& s) { s = foreign; },
        [&](string& s) { s = s + foreign; },
        [&](string& s) { s.append(foreign); },
        [](string& s) { s.assign(70, 'x'); },
        [](string& s) { s.raw_resize(70); },
        [](string& s) { s.append(const_cast<char*>(long_text), const_cast<char*>(long_text) + 50); },
        [&](string& s) { string(foreign).swap(s); },
    };
    for (const auto& change : changes) {
        for (const char* before : {"", "short", long_text}) {
            SCOPED_TRACE(testing::Message() << &change - changes << ' ' << before);
            const unsigned failures = testing::failEachAllocation([&](allocator& failing) {
                const string sharer(before, failing);
                string text = sharer;
                try {
                    change(text);
                } catch (const bad_alloc&) {
                    EXPECT_STREQ(text.c_str(), before);
                    throw;
                }
                EXPECT_STREQ(sharer.c_str(), before);
            });
            EXPECT_GT(failures, 0U);
        }
    }
}

TEST_F(StringTest, IsWrittenWholeUnpaddedAndAsUtf8) {
    const string narrow("a\0b", 3, memory);
    EXPECT_EQ(written(narrow + 'c'), std::string("a\0bc", 4));

    struct Case {
        std::uint32_t value;
        const char* bytes;
    };
    for (const Case c : {Case{0xE9, "\xC3\xA9"},
                         {0xD800, "@D8 00@"},
                         {0xDC00, "\xED\xB0\x80"},
                         {0x1F600, "\xF0\x9F\x98\x80"},
                         {0x110000, "\xEF\xBF\xBD"},
                         {0xFFFFFFFF, "\xEF\xBF\xBD"}}) {
        if (c.value > WCHAR_MAX && sizeof(wchar_t) == 2) {
            continue;
        }
        const wstring wide(1, static_cast<wchar_t>(c.value), memory);
        ostringstream stream(memory);
        stream << L'a' + wide;
        EXPECT_EQ(stream.rdbuf()->str(memory).view(), std::string("a") + c.bytes);
    }
    ostringstream pair(memory);  // two surrogates where wchar_t has 16 bits
    pair << wstring(L"\U0001F600", memory);
    EXPECT_EQ(pair.rdbuf()->str(memory).view(), "\xF0\x9F\x98\x80");
}

TEST(CopyOnWriteProblem, PicturesTheDifferenceAndEndsTheProcess) {
    const std::string a(251, 'a');
    const std::string b(251, 'b');
    struct Case {
        std::string expected, current, shown_expected, shown_current;
    };
    const Case cases[] = {
        {"0123456789abcdefXz", "0123456789abcdefYz", "0123456789ab...Xz", "0123456789ab...Yz"},
        {{"a\0\0b", 4}, {"a\0xb", 4}, "a b", "axb"},
        {"a\xE4z", "aAz", "a@xE47A", "a@x417A"},
        {a + "a\x80", b + "b\x81", a + "a!", b + "b?"},
        {a.substr(1) + "\x80\xF1z", b.substr(1) + "\x80\xE1z", a.substr(1) + "@x80F", b.substr(1) + "@x80E"},
    };
    for (const Case& c : cases) {
        const impl::DifferencePicture picture(c.expected.data(), c.current.data(), c.expected.size());
        EXPECT_EQ(picture.expected(), c.shown_expected);
        EXPECT_EQ(picture.current(), c.shown_current);
    }
    EXPECT_EQ(testing::runInChildProcess([] { impl::reportCopyOnWriteProblem("a", "b", 1); }).signal, SIGABRT);
}

}  // namespace
}  // namespace zemtc
