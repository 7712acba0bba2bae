#include "BasisClient/StringUtil.hpp"

#include <gtest/gtest.h>

#include "testing/process_end.hpp"
#include "testing/skip.hpp"

namespace BasisClient {
namespace {

TEST(StringUtil, TellsTheLengthThatIsInTheBuffer) {
    char buffer[6] = "";
    EXPECT_EQ(snprintf(buffer, 4, "%s", "abcdef"), 3U);
    EXPECT_STREQ(buffer, "abc");
    EXPECT_EQ(snprintf(buffer, 6, "%d", 12345), 5U);
    if (!testing::onWindows) {  // whose C library leaves such a character out
        EXPECT_EQ(snprintf(buffer, 6, "a%ls", L"\xD800"), 0U) << "cannot be encoded";
        EXPECT_STREQ(buffer, "");
    }

    EXPECT_EQ(strncpy(buffer, "abcdef", 3), 2U);
    EXPECT_EQ(strncpy(buffer, "x", 0), 0U);
    EXPECT_STREQ(strncat(buffer, "cdefgh", 6), "abcde");
    EXPECT_EQ(strncpy(buffer, nullptr, 6), 0U);
    EXPECT_STREQ(buffer, "");
}

TEST(StringUtil, IgnoresTheCaseOfAsciiLettersOnly) {
    EXPECT_EQ(strcasecmp("abcZ", "ABCz"), 0);
    EXPECT_NE(strcasecmp("a[", "A{"), 0);
    EXPECT_NE(strcasecmp("\xC4", "\xE4"), 0);
    EXPECT_NE(strcasecmp("a", "a "), 0);
}

TEST(StringUtil, ScansLists) {
    struct Case {
        const char* list;
        const char* text;
        int flags;
        bool found;
    };
    for (const Case& expected : std::initializer_list<Case>{
             {nullptr, "", 3, false},
             {"x,abc,y", "abc", 0, true},
             {"abc", "abcd", 0, false},
             {"abc", "ABC", 0, false},
             {"abc", "ABC", 1, true},
             {"abc*,!x", "abcd", 0, false},
             {"!x", "!x", 0, true},
             {"abc*", "ABCX", 3, true},
             {"abc*", "ab", 2, false},
             {"abc*,!abcd", "abcd", 2, false},
             {"*,!ab*,abc", "abc", 2, false},
             {"abc,!ab*", "abc", 2, true},
             {"a,,b", "", 2, true},
             {"*,!", "", 2, false},
         }) {
        EXPECT_EQ(listscan(expected.list, expected.text, expected.flags), expected.found)
            << expected.list << " for " << expected.text;
    }
}

TEST(StringUtil, EndsTheProcessOverABadBuffer) {
    char buffer[4] = "abc";
    testing::expectProcessEnds({
        {"no buffer", "Basis::vsnprintf: invalid buffer", [] { snprintf(nullptr, 4, "a"); }},
        {"no size", "Basis::vsnprintf: invalid buffer size", [&] { snprintf(buffer, 0, "a"); }},
        {"overfull", "Basis::strncat: invalid destSize", [&] { strncat(buffer, "d", 3); }},
    });
}

}  // namespace
}  // namespace BasisClient
