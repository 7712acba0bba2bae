#include "zemt/ostream.hpp"

#include <gtest/gtest.h>
#include <pthread.h>

#include <new>

#include "testing/locales.hpp"
#include "testing/recording_hooks.hpp"
#include "testing/scripted_streambuf.hpp"
#include "testing/threads.hpp"
#include "zemt/ctype.hpp"
#include "zemt/num_put.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

using testing::Sink;
using testing::Source;
using testing::stateFailure;
using testing::streamFailureOf;

class Ostream : public testing::Test {
protected:
    Sink sink;
    ostream stream{&sink};
};

TEST_F(Ostream, PadsTextsAndResetsTheWidth) {
    const struct {
        ios::fmtflags adjustment;
        streamsize width;
        const char* expected;
    } cases[] = {
        {{}, 5, "***ab"},     {ios::left, 5, "ab***"}, {ios::internal, 5, "***ab"}, {ios::left | ios::right, 3, "*ab"},
        {ios::left, 1, "ab"}, {{}, INT64_MIN, "ab"},
    };
    stream.fill('*');
    for (const auto& row : cases) {
        sink.text.clear();
        stream.setf(row.adjustment, ios::adjustfield);
        stream.width(row.width);
        stream << "ab";
        EXPECT_EQ(sink.text, row.expected);
        EXPECT_EQ(stream.width(), 0);
    }
}

TEST_F(Ostream, LeavesTheWidthToThePaddedInsertions) {
    stream.width(3);
    stream.write("ab", 2).put('c') << 'd' << static_cast<unsigned char>('e');
    EXPECT_EQ(sink.text, "abc  de");
}

TEST_F(Ostream, ShowsNegativeNumbersAtTheirOwnWidth) {
    stream << -1 << ' ' << short{-1} << ' ' << 0.1F << ' ' << true << ' ';
    stream.setf(ios::hex, ios::basefield);
    stream << -1 << ' ' << -1LL << ' ';
    stream.setf(ios::oct, ios::basefield);
    stream << short{-1} << endl;
    EXPECT_EQ(sink.text, "-1 -1 0.1 1 ffffffff ffffffffffffffff 177777\n");
    EXPECT_EQ(sink.syncs, 1);
}

TEST_F(Ostream, WritesNothingUnlessItIsGoodButStillFlushes) {
    stream.setstate(ios::eofbit);
    stream << "a" << 1;
    stream.put('b').flush();
    EXPECT_EQ(sink.text, "");
    EXPECT_EQ(sink.syncs, 1);
    EXPECT_EQ(stream.rdstate(), ios::eofbit | ios::failbit);
}

TEST_F(Ostream, FlushesItsTieBeforeAndItsUnitsAfter) {
    struct Buffered : Sink {
        Buffered() { setp(area, area + sizeof area); }
        char area[16] = {};
    } buffered;
    ostream tying(&buffered);
    tying.tie(&stream);
    tying.put('a') << "b" << 1;
    EXPECT_EQ(sink.syncs, 3);

    tying.tie(nullptr);
    tying.setf(ios::unitbuf);
    tying.put('a').write("b", 1) << "c" << 1;
    EXPECT_EQ(buffered.syncs, 4);
    buffered.syncResult = -1;
    EXPECT_TRUE((tying << "d").bad());
}

TEST(OstreamFailure, RefusedCharactersMakeItBad) {
    void (*const writes[])(ostream&) = {
        [](ostream& stream) { stream << "abcdef"; },
        [](ostream& stream) { stream << 123456; },
        [](ostream& stream) { stream.write("abcdef", 6); },
        [](ostream& stream) { stream.put('a').put('b').put('c').put('d'); },
        [](ostream& stream) { stream.width(9), stream << "a"; },
        [](ostream& stream) { stream << "abc" << static_cast<const char*>(nullptr); },
    };
    for (const auto write : writes) {
        for (const ios::iostate mask : {ios::failbit, ios::badbit}) {
            Sink sink;
            sink.capacity = 3;
            ostream stream(&sink, mask);
            EXPECT_EQ(streamFailureOf([&] { write(stream); }), mask == ios::badbit ? stateFailure : "");
            EXPECT_EQ(stream.rdstate(), ios::badbit);
            EXPECT_EQ(stream.width(), 0);
            EXPECT_EQ(sink.text.size(), 3U);
        }
    }
}

TEST(OstreamFailure, SortsExceptionsOfTheBufferByType) {
    const struct {
        void (*raise)();
        bool alwaysPasses;
        ios::iostate state;
    } cases[] = {
        {[] { tThrow(bad_alloc(__FILE__, __LINE__, true)); }, true, ios::badbit},
        {[] { tThrow(null_pointer(__FILE__, __LINE__)); }, false, ios::badbit},
        {[] { throw std::bad_alloc(); }, false, ios::badbit},
        {[] { throw 5; }, true, ios::goodbit},
    };
    for (const auto& row : cases) {
        for (const ios::iostate mask : {ios::goodbit, ios::badbit}) {
            Sink sink;
            sink.beforeWrite = row.raise;
            ostream stream(&sink, mask);
            if (row.alwaysPasses || mask == ios::badbit) {
                EXPECT_ANY_THROW(stream << 1);
            } else {
                EXPECT_NO_THROW(stream << 1);
            }
            EXPECT_EQ(stream.rdstate(), row.state);
        }
    }
}

TEST_F(Ostream, ReportsAMissingFacetToTheHookUnlessItEndsALine) {
    testing::RecordingHooks hooks;
    stream.cache_locale_(testing::localeWithout(num_put<char>::id));
    EXPECT_EQ((stream << "a" << 1).rdstate(), ios::badbit);

    stream.clear();
    stream.cache_locale_(testing::localeWithout(ctype<char>::id));
    EXPECT_THROW(stream << endl, null_pointer);
    stream.width(2);
    EXPECT_EQ((stream << "b").rdstate(), ios::badbit);
    EXPECT_EQ(sink.text, "a");
    EXPECT_EQ(hooks.caughtErrors, (std::vector{1000021, 1000021}));
}

TEST_F(Ostream, LetsACancelledThreadEnd) {
    sink.beforeWrite = pthread_testcancel;
    EXPECT_TRUE(testing::endsByCancellation([&] { stream << "text"; }));
    EXPECT_TRUE(stream.bad());
}

TEST_F(Ostream, AFailedSeekIsAFailureAndNothingWorse) {
    EXPECT_EQ(stream.tellp(), -1);
    EXPECT_TRUE(stream.good());
    stream.exceptions(ios::failbit);
    EXPECT_EQ(streamFailureOf([&] { stream.seekp(1, ios::beg); }), stateFailure);
    EXPECT_EQ(stream.rdstate(), ios::failbit);
}

TEST_F(Ostream, CopiesAnotherBufferAsFarAsItCan) {
    Source source("abcde", 2);
    sink.capacity = 3;
    EXPECT_TRUE((stream << &source).good());
    EXPECT_EQ(sink.text, "abc");
    EXPECT_EQ(source.rest(), "de");
    EXPECT_EQ((stream << &source).rdstate(), ios::failbit);

    Source empty("");
    stream.clear();
    EXPECT_EQ((stream << &empty).rdstate(), ios::failbit);
    stream.clear();
    EXPECT_EQ((stream << static_cast<streambuf*>(nullptr)).rdstate(), ios::badbit);
}

TEST(WideOstream, WritesWideTextButNotTheEndOfFileCode) {
    struct Buffered : wstreambuf {
        Buffered() { setp(area, area + 9); }
        wchar_t area[10] = {};
    } buffer;
    wostream stream(&buffer);
    stream << L"\x263A" << ' ' << 42 << L'!';
    EXPECT_STREQ(buffer.area, L"\x263A 42!");
    EXPECT_TRUE(stream.put(static_cast<wchar_t>(-1)).bad());
}

}  // namespace
}  // namespace zemtc
