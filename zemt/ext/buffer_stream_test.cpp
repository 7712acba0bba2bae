#include "zemt/ext/buffer_stream.hpp"

#include <gtest/gtest.h>

#include "testing/scripted_streambuf.hpp"

namespace zemtc {
namespace {

TEST(BufferStream, GoesBadWithTheFirstCharacterThatDoesNotFit) {
    buffer_stream<6> text;
    text << "ab" << endl;
    EXPECT_STREQ(text.c_str(), "ab\n");
    EXPECT_TRUE((text << 12).good());
    EXPECT_EQ((text << 'x').rdstate(), ios::badbit);
    EXPECT_STREQ(text.c_str(), "ab\n12");
    EXPECT_EQ(text.size(), 5U);
}

TEST(BufferStream, ThrowsItsOwnFailureWhenAsked) {
    buffer_stream<4> text;
    text.stream().exceptions(ios::badbit);
    EXPECT_EQ(testing::streamFailureOf([&] { text << 123456; }), "zemt/ext/buffer_stream:142 buffer_stream::overflow");
    EXPECT_TRUE(text.stream().bad());
    EXPECT_STREQ(text.c_str(), "123");
}

TEST(BufferStream, LeavesATerminatedTextInsideACallersArray) {
    using namespace std::string_view_literals;
    for (const auto& [size, expected] :
         {std::pair{0U, "......"sv}, {1U, ".\0...."sv}, {3U, ".ab\0.."sv}, {5U, ".abc\0."sv}}) {
        char array[] = "......";
        {
            buffer_stream<1> text(array + 1, size);
            text << "abc";
            text.stream().flush();
        }
        EXPECT_EQ(std::string_view(array, 6), expected);
    }
    char array[] = "old";
    { const buffer_stream<1> unused(array, sizeof array); }
    EXPECT_STREQ(array, "");
}

}  // namespace
}  // namespace zemtc
