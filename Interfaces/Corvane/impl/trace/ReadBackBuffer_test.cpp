#include "Interfaces/Corvane/impl/trace/ReadBackBuffer.hpp"

#include <gtest/gtest.h>

namespace {

using Corvane::ReadBackBuffer;

enum class Way { Line, Lines, Raw };

std::string read(ReadBackBuffer& buffer, Way way, std::size_t size) {
    std::vector<char> text(size, '?');
    const std::size_t length =
        way == Way::Line ? buffer.readLine(text.data(), size) : buffer.read(text.data(), size, way == Way::Lines);
    EXPECT_TRUE(length == 0 || text[length] == '\0');
    return {text.data(), length};
}

TEST(ReadBackBuffer, ReadsByLineOrBlockAcrossItsEnd) {
    const std::tuple<Way, std::size_t, const char*> cases[] = {
        {Way::Line, 99, "one\n"},
        {Way::Line, 4, "one"},
        {Way::Line, 1, ""},
        {Way::Lines, 3, "on"},
        {Way::Lines, 8, "one\n"},
        {Way::Lines, 9, "one\ntwo\n"},
        {Way::Lines, 11, "one\ntwo\n"},
        {Way::Lines, 12, "one\ntwo\nend"},
        {Way::Raw, 7, "one\ntw"},
        {Way::Raw, 0, ""},
    };
    for (const auto& [way, size, text] : cases) {
        ReadBackBuffer buffer(16, zemtc::allocator::global_allocator());
        buffer.add("12345678");
        read(buffer, Way::Raw, 99);
        buffer.add("one\ntwo\nend");

        EXPECT_EQ(read(buffer, way, size), text);
        EXPECT_EQ(text + read(buffer, Way::Raw, 99), "one\ntwo\nend");
        EXPECT_EQ(buffer.bytesAvailable(), 0U);
    }
}

TEST(ReadBackBuffer, CountsWhatItDropsUntilAReadMakesRoom) {
    ReadBackBuffer buffer(32, zemtc::allocator::global_allocator());
    buffer.add(std::string(30, 'x'));
    buffer.add("a\n");
    EXPECT_EQ(read(buffer, Way::Raw, 11).size(), 10U);
    buffer.add("b\nc\nd\n");
    EXPECT_EQ(read(buffer, Way::Raw, 99), std::string(20, 'x'));
    buffer.add("e\n");
    EXPECT_EQ(read(buffer, Way::Lines, 99), "<skipped 3 lines>\ne\n");

    buffer.add(std::string(31, 'x'));
    EXPECT_EQ(read(buffer, Way::Line, 99), "");
    EXPECT_EQ(read(buffer, Way::Line, 99), "<skipped 1 line>\n");

    ReadBackBuffer tiny(1, zemtc::allocator::global_allocator());
    tiny.add("a");
    EXPECT_EQ(read(tiny, Way::Raw, 99), "");
}

}  // namespace
