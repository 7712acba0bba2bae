#include "zemt/adp/string.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "testing/expect_error.hpp"
#include "testing/failing_allocator.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc_adp {
namespace {

using testing::messageOf;

constexpr const char* long_text = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

TEST(AdapterString, NeverTakesOverTheAllocatorOfItsSource) {
    testing::FailingAllocator memory;
    const string source(long_text, memory);
    const zemtc::basic_string_retval<char> carrier = source;
    for (const string& made : {string(source), string(carrier), source.substr(0), string(source, "")}) {
        EXPECT_EQ(&made.get_allocator(), &zemtc::allocator::adaptor_allocator());
        EXPECT_EQ(made, long_text);
    }
    EXPECT_EQ(memory.allocations(), 1U);

    string out(memory);
    EXPECT_EQ(source.substr(out, 10, 3), "abc");
    EXPECT_EQ(&out.get_allocator(), &memory);
}

TEST(AdapterString, ConstructorsBuildTheirTexts) {
    const string ab("ab");
    char buffer[] = "xyz";
    const std::pair<string, const char*> cases[] = {
        {string(ab, ab), "abab"}, {string("x", ab), "xab"},           {string(ab, buffer), "abxyz"},
        {string('x', ab), "xab"}, {string(ab, 'x'), "abx"},           {string(2, 'x'), "xx"},
        {string(buffer, 0), ""},  {string(buffer, buffer + 2), "xy"}, {string(ab, 1, string::npos), "b"},
        {string(nullptr), ""},
    };
    for (const auto& [made, expected] : cases) {
        EXPECT_STREQ(made.c_str(), expected);
    }
    EXPECT_EQ(string(string(long_text), 'x').capacity(), 62U + 4);
    EXPECT_EQ(wstring(L"0123456789", wstring(L"abcde")).capacity(), 15U + 4);
}

TEST(AdapterString, ModifiersTakePositionsIteratorsAndTheirOwnText) {
    const std::pair<std::function<void(string&)>, const char*> cases[] = {
        {[](string& s) { s.assign(s.begin() + 1, s.end()); }, "bcd"},
        {[](string& s) { s.append(s, 2, string::npos); }, "abcdcd"},
        {[](string& s) { s = string().append(s, 2, string::npos); }, "cd"},
        {[](string& s) { s.insert(2, s); }, "ababcdcd"},
        {[](string& s) { s.insert(0, s, 3, 9); }, "dabcd"},
        {[](string& s) { s.insert(0, 2, 'x'); }, "xxabcd"},
        {[](string& s) { s.insert(s.end(), 2, 'x'); }, "abcdxx"},
        {[](string& s) { *s.insert(s.begin() + 1) += 'x'; }, "axbcd"},
        {[](string& s) { *s.erase(s.begin() + 1) = 'x'; }, "axd"},
        {[](string& s) { s.erase(s.end()); }, "abcd"},
        {[](string& s) { s.pop_back(); }, "abc"},
        {[](string& s) { s.replace(s.begin(), s.begin() + 1, s.begin() + 1, s.end()); }, "bcdbcd"},
        {[](string& s) { s.replace(s.begin(), s.begin() + 3, s.end(), s.end()); }, "d"},
        {[](string& s) { s.replace(s.begin() + 1, s.end(), "xyz", 2); }, "axy"},
        {[](string& s) { s.substr(s, 1, 2); }, "bc"},
    };
    for (const auto& [change, expected] : cases) {
        string text("abcd");
        change(text);
        EXPECT_STREQ(text.c_str(), expected);
    }
}

TEST(AdapterString, ConvertedCoreStringIsChangedInPlace) {
    testing::FailingAllocator memory;
    zemtc::string core(long_text, memory);
    string::convert(core) = 'x';
    EXPECT_EQ(core, "x");
    EXPECT_EQ(memory.liveBlocks(), 0U);

    zemtc::string literal(zemtc::read_only_literal, "");
    EXPECT_THROW(string::convert(literal).pop_back(), zemtc::rvalue_error);
}

TEST(AdapterString, ComparesParts) {
    const string text("abcd");
    EXPECT_EQ(text.compare(nullptr), 1);
    EXPECT_EQ(text.compare(1, 2, "bcd"), -1);
    EXPECT_EQ(text.compare(1, 2, "bcd", 2), 0);
    EXPECT_EQ(text.compare(1, 9, "xxbcd", 2, 9), 0);
    EXPECT_LT(text.compare(0, 2, text, 2, 1), 0);
}

TEST(AdapterString, ChecksPositionsInOrder) {
    string text("ab");
    const string other("abc");
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[] { string().pop_back(); }, "Index -1 out of range [0, 0)"},
        {[&] { text.compare(3, 1, "abc", 4, 1); }, "Index 4 out of range [0, 3)"},
        {[&] { text.compare(3, 1, other, 4, 1); }, "Index 4 out of range [0, 3)"},
        {[&] { text.insert(3, other, 4, 1); }, "Index 3 out of range [0, 2)"},
        {[&] { text.replace(2, 1, other, 4, 1); }, "Index 4 out of range [0, 3)"},
        {[&] { text.substr(3); }, "Index 3 out of range [0, 2)"},
    };
    for (const auto& [action, message] : cases) {
        EXPECT_EQ(messageOf<zemtc::out_of_range>(action), message);
    }
    EXPECT_THROW(text.append(other, 4, std::size_t{1} << 63), zemtc::underflow_error);
    EXPECT_EQ(text, "ab");
}

}  // namespace
}  // namespace zemtc_adp
