#include "zemt/streambuf.hpp"

#include <gtest/gtest.h>

#include "testing/scripted_streambuf.hpp"

namespace zemtc {
namespace {

TEST(Streambuf, IsEmptyUnwritableAndUnseekableByDefault) {
    streambuf buffer;
    char text[5] = {};
    EXPECT_EQ(buffer.sgetc(), -1);
    EXPECT_EQ(buffer.sbumpc(), -1);
    EXPECT_EQ(buffer.sungetc(), -1);
    EXPECT_EQ(buffer.sputc('a'), -1);
    EXPECT_EQ(buffer.sgetn(text, 5), 0);
    EXPECT_EQ(buffer.sputn(text, 5), 0);
    EXPECT_EQ(buffer.in_avail(), 0);
    EXPECT_EQ(buffer.pubseekoff(0, ios_base::cur), -1);
    EXPECT_EQ(buffer.pubseekpos(0), -1);
    EXPECT_EQ(buffer.pubsync(), 0);
    EXPECT_EQ(buffer.pubsetbuf(text, 5), &buffer);
}

TEST(Streambuf, NeverTakesAByteForTheEnd) {
    testing::Source source("\xFF\xFF\xFF\xFF", 2);
    EXPECT_EQ(source.sgetc(), 255);
    EXPECT_EQ(source.snextc(), 255);
    EXPECT_EQ(source.sputbackc('x'), -1);
    EXPECT_EQ(source.sputbackc('\xFF'), 255);
    char text[6] = {};
    EXPECT_EQ(source.sgetn(text, -1), 0);
    EXPECT_EQ(source.sgetn(text, 5), 4);
    EXPECT_STREQ(text, "\xFF\xFF\xFF\xFF");
}

TEST(Streambuf, CountsWhatOverflowAccepts) {
    struct Buffer : testing::Sink {
        Buffer() { setp(area, area + 3); }
        char area[4] = {};
    } buffer;
    buffer.capacity = 1;
    EXPECT_EQ(buffer.sputn("abcde", 5), 4);
    EXPECT_STREQ(buffer.area, "abc");
    EXPECT_EQ(buffer.text, "d");
}

}  // namespace
}  // namespace zemtc
