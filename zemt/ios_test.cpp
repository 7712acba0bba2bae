#include "zemt/ios.hpp"

#include <gtest/gtest.h>

#include <climits>

#include "testing/scripted_streambuf.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::Sink;
using testing::stateFailure;
using testing::streamFailureOf;

TEST(Ios, HandsOutWordIndexesFromFive) {
    EXPECT_EQ(ios_base::xalloc(), 5);
    EXPECT_EQ(ios_base::xalloc(), 6);
}

TEST(Ios, IsBadWithoutABuffer) {
    ios stream(nullptr);
    EXPECT_EQ(stream.rdstate(), ios::badbit);
    EXPECT_FALSE(stream);
    stream.clear();
    EXPECT_EQ(stream.rdstate(), ios::badbit);
    EXPECT_EQ(streamFailureOf([] { ios(nullptr, ios::eofbit); }),
              "zemt/ios:645 zemt::basic_ios<Char,Traits>::init invalid buffer");
}

TEST(Ios, StoresTheStateBeforeItThrows) {
    Sink sink;
    ios stream(&sink);
    stream.setstate(ios::eofbit);
    EXPECT_TRUE(stream);
    stream.setstate(ios::failbit);
    EXPECT_EQ(streamFailureOf([&] { stream.exceptions(ios::failbit | ios::badbit); }), stateFailure);
    EXPECT_EQ(stream.exceptions(), ios::failbit | ios::badbit);

    EXPECT_EQ(streamFailureOf([&] { stream.rdbuf(nullptr); }), stateFailure);
    EXPECT_EQ(stream.rdstate(), ios::badbit);
    EXPECT_EQ(stream.rdbuf(&sink), nullptr);
    EXPECT_TRUE(stream.good());
}

TEST(Ios, NarrowsOnlyCodesBelow256) {
    basic_ios<wchar_t> stream(nullptr);
    EXPECT_EQ(stream.narrow(0xE9, '?'), '\xE9');
    EXPECT_EQ(stream.narrow(0x263A, '?'), '?');
    EXPECT_EQ(stream.narrow(static_cast<wchar_t>(-5), '?'), '?');
    EXPECT_EQ(stream.widen('\xE9'), L'\xE9');
    EXPECT_EQ(stream.fill(L'*'), L' ');
    EXPECT_EQ(stream.fill(), L'*');
}

TEST(Ios, NeedsTheClassificationFacetForItsFill) {
    const ios uninitialised{};
    try {
        uninitialised.fill();
        ADD_FAILURE();
    } catch (const null_pointer& error) {
        EXPECT_STREQ(error.file(), "zemt/ios");
        EXPECT_EQ(error.line(), 81);
    }
}

TEST(Ios, KeepsItsWordsWhenTheyGrow) {
    Sink sink;
    ios stream(&sink);
    stream.iword(3) = 33;
    stream.pword(8) = &sink;
    stream.iword(20) = 2020;
    EXPECT_EQ(stream.grow_words_(3, true).long_word, 33);
    EXPECT_EQ(stream.pword(8), &sink);
    EXPECT_EQ(stream.iword(19), 0);
    EXPECT_EQ(stream.iword(20), 2020);
    EXPECT_TRUE(stream.good());
}

TEST(Ios, HandsOutASpareWordForAnImpossibleIndex) {
    Sink sink;
    ios stream(&sink);
    stream.iword(INT_MAX) = 7;
    EXPECT_EQ(stream.iword(INT_MAX), 0);
    EXPECT_TRUE(stream.bad());

    ios throwing(&sink, ios::badbit);
    EXPECT_EQ(streamFailureOf([&] { throwing.pword(INT_MAX); }),
              "zemt/base/impl/ios_base:162 zemt::ios_base::grow_words_ is not valid");
}

TEST(Ios, CopiesAndSwapsInlineAndHeapWords) {
    Sink sink;
    for (const int first : {7, 30}) {
        for (const int second : {6, 12}) {
            ios a(&sink);
            ios b(nullptr);
            a.iword(first) = 1;
            a.width(9);
            a.fill('*');
            b.iword(second) = 2;

            a.swap_(b);
            EXPECT_EQ(a.iword(second), 2);
            EXPECT_EQ(b.iword(first), 1);
            EXPECT_EQ(b.width(), 9);
            EXPECT_EQ(b.fill(), '*');
            EXPECT_TRUE(a.good() && b.bad() && a.rdbuf() == &sink);

            a.copyfmt(b);
            b.iword(first) = 3;
            EXPECT_EQ(a.iword(first), 1);
            EXPECT_EQ(a.iword(second), 0);
            EXPECT_EQ(a.width(), 9);
            EXPECT_EQ(a.fill(), ' ') << "a fill that was never set stays a space";
        }
    }
}

TEST(Ios, ExchangesWordsWithAStreamThatNeverUsedOne) {
    for (const int index : {2, 12}) {
        ios used(nullptr);
        ios fresh(nullptr);
        used.iword(index) = 1;
        used.swap_(fresh);
        EXPECT_EQ(used.iword(index), 0);
        EXPECT_EQ(fresh.iword(index), 1);
        fresh.copyfmt(ios(nullptr));
        EXPECT_EQ(fresh.iword(index), 0);
    }
}

TEST(Ios, CopiesAnUnsetFillAsASpace) {
    const ios source(nullptr);
    ios target(nullptr);
    target.fill('*');
    target.copyfmt(source);
    EXPECT_EQ(target.fill(), ' ');
}

TEST(Ios, CopiesNothingButTheMaskWhenThatThrows) {
    Sink sink;
    ios source(&sink, ios::badbit);
    source.iword(9) = 1;
    source.precision(2);
    ios target(nullptr);
    target.iword(1) = 5;
    EXPECT_EQ(streamFailureOf([&] { target.copyfmt(source); }), stateFailure);
    EXPECT_EQ(target.precision(), 6);
    EXPECT_EQ(target.iword(1), 5);
}

TEST(Ios, GuardRestoresFormatAndMaskWithoutThrowing) {
    Sink sink;
    ios stream(&sink, ios::failbit);
    {
        const ios::stream_guard guard(stream, ios::goodbit);
        stream.setf(ios::hex, ios::basefield);
        stream.fill('0');
        stream.width(4);
        stream.precision(1);
        stream.setstate(ios::failbit);
    }
    EXPECT_EQ(stream.flags(), ios::skipws | ios::dec);
    EXPECT_EQ(stream.fill(), ' ');
    EXPECT_EQ(stream.width(), 0);
    EXPECT_EQ(stream.precision(), 6);
    EXPECT_EQ(stream.exceptions(), ios::failbit);
}

}  // namespace
}  // namespace zemtc
