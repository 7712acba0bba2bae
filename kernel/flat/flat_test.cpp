#include <gtest/gtest.h>

#include <clocale>
#include <cstring>
#include <numeric>

#include "kernel/flat/mem_bytes.h"
#include "kernel/flat/str_ascii.h"
#include "kernel/flat/str_field.h"
#include "testing/skip.hpp"

namespace {

TEST(FixedField, ComparesItsValueWithAText) {
    const struct {
        const char* field;
        int length;
        const char* text;
        int order;
        int equal;
    } cases[] = {
        {"AB  ", 4, "AB", 0, 1},
        {"AB  ", 4, "ABC", -'C', 0},
        {"AB  ", 4, "AB ", -' ', 0},
        {"AB\xE4 ", 4, "AB", 0xE4, 0},
        {"AB", 2, "AB\xE4", -0xE4, 0},
        {"ABCD", 2, "AB", 0, 1},
        {nullptr, 4, "X", -'X', 0},
        {nullptr, 4, "", 0, 0},
        {"Y", 1, nullptr, 'Y', 0},
        {"Y", 0, nullptr, 0, 0},
        {nullptr, 1, nullptr, 0, 1},
        {"Y", -1, "Z", -'Z', 0},
        {"Y", 0, "", 0, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(strfcmp(c.field, c.text, c.length), c.order);
        EXPECT_EQ(strfeql(c.field, c.text, c.length), c.equal);
    }
    EXPECT_GT(strfcmp("\xE4", "a", 1), 0);
    EXPECT_LT(strfcmp("AB", "B", 2), 0);
}

TEST(FixedField, ComparesWithAnotherWhateverThePadding) {
    EXPECT_EQ(strffeql("A", 1, "A   ", 4), 1);
    EXPECT_EQ(strffeql("A", 1, "A  B", 4), 0);
    EXPECT_EQ(strffcmp("A ", 2, "A   ", 4), 0);
    EXPECT_EQ(strffcmp("A ", 2, "AX  ", 4), -'X');
    EXPECT_EQ(strffcmp("AX", 2, "A   ", 4), 'X');
}

TEST(FixedField, IsFilledByCuttingOrPadding) {
    char field[] = "....!";
    strfcpy(field, "ab", 4);
    EXPECT_STREQ(field, "ab  !");
    strfcpy(field, "abcdef", 4);
    EXPECT_STREQ(field, "abcd!");
    strffcpy(field, 4, "xyz", 1);
    EXPECT_STREQ(field, "x   !");
    EXPECT_EQ(strfchr(field, ' ', 4), field + 1);
    EXPECT_EQ(strfchr(field, '!', 4), nullptr);
    EXPECT_FALSE(strfempty(field, 4) || strfall(field, ' ', 4));
    strfcpy(field, nullptr, 4);
    EXPECT_TRUE(strfempty(field, 4) && strfallR(field, ' ', 4));
}

TEST(FixedField, BecomesAText) {
    char text[11];
    strzcpy(text, "a b  ", 5);
    EXPECT_STREQ(text, "a b");
    EXPECT_EQ(strz2cpy(text, "ab c", 4), 2);
    EXPECT_STREQ(text, "ab");
    EXPECT_EQ(strz2cpyR(text, "abcd", 3), 3);

    int complete = -1;
    strz3cpy(text, 10, "0123456789  ", 12, &complete);
    EXPECT_STREQ(text, "012345678");
    EXPECT_EQ(complete, 0);
    strz3cpy(text, 11, "0123456789  ", 12, &complete);
    EXPECT_STREQ(text, "0123456789");
    EXPECT_EQ(complete, 1);

    char name[] = "_a_b__";
    strct_(name);
    EXPECT_STREQ(name, "_a_b  ");
    strca_(name);
    EXPECT_STREQ(name, " a b  ");
}

TEST(SevenBit, OtherBytesAreReplacedOrReported) {
    char text[8];
    UcsToA7sSubst(text, "a\x80z\xFF", '?');
    EXPECT_STREQ(text, "a?z?");
    UcsToA7sSubst(text, "a\x80z", '\xE4');
    EXPECT_STREQ(text, "a#z");
    EXPECT_EQ(UcsToA7sCheck(text, "ab\xE4z"), 1);
    EXPECT_STREQ(text, "ab");
    EXPECT_EQ(UcnToA7nCheck(text, "xy\xE4", 2), 0);

    UcsToA7s_ErrReset();
    EXPECT_EQ(B8ToA7('\x7F'), '\x7F');
    EXPECT_EQ(UcToA7('\x80'), '#');
    EXPECT_EQ(UcsToA7s_ErrCnt(), 1);
}

TEST(Bytes, TranslationSparesTwoByteCharactersOfTheLocale) {
    testing::skipOnWindows("no UTF-8 locales");
    unsigned char next[256];
    std::iota(next, next + 256, 1);
    char text[] = "a\xC3\xA4z\xC3";

    ASSERT_NE(std::setlocale(LC_CTYPE, "C.UTF-8"), nullptr);
    memtr(text, 5, next);
    std::setlocale(LC_CTYPE, "C");
    EXPECT_STREQ(text, "b\xC3\xA4{\xC4");

    memtr(text, 5, next);
    EXPECT_STREQ(text, "c\xC4\xA5|\xC5");
}

TEST(Bytes, PatternsAreFoundFromBothEnds) {
    const char text[] = "abcabc";
    EXPECT_EQ(MemFindMem(text, 6, "bc", 2), text + 1);
    EXPECT_EQ(UcaFindUca(text, 6, "abcabc", 6), text);
    EXPECT_EQ(MemFindMem(text, 2, "abc", 3), nullptr);
    EXPECT_EQ(MemFindRevMem(text, 6, "bc", 2), text + 4);
    EXPECT_EQ(MemFindRevMem(text, 5, "abc", 3), text);
    EXPECT_EQ(UcsFindRevUcs(text, ""), text + 6);
    EXPECT_EQ(UcsFindRevUcs(text, "x"), nullptr);
}

}  // namespace
