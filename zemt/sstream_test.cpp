#include "zemt/sstream.hpp"

#include <gtest/gtest.h>

#include <string>

#include "testing/failing_allocator.hpp"
#include "testing/scripted_streambuf.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

class StringStream : public testing::Test {
protected:
    static std::string printed(const stringbuf& buffer) {
        testing::Sink sink;
        ostream stream(&sink);
        buffer.print(stream);
        return sink.text;
    }

    void load(stringbuf& buffer, const char* text) {
        string incoming(text, memory);
        buffer.swap(incoming);
    }

    testing::FailingAllocator memory;
};

TEST_F(StringStream, PrintsIntoItself) {
    ostringstream stream(memory);
    const std::string text(100, 'x');
    stream << text.c_str();
    stream.rdbuf()->print(stream);
    EXPECT_EQ(printed(*stream.rdbuf()), text + text);
}

TEST_F(StringStream, DoublesFrom512AndHandsItsBlockOver) {
    for (const auto& [length, capacity] : {std::pair{1U, 512U}, {512U, 512U}, {513U, 1024U}, {3000U, 4096U}}) {
        ostringstream stream(memory);
        std::string expected;
        for (unsigned int i = 0; i < length; ++i) {
            expected += static_cast<char>(i % 251);
            stream << expected.back();
        }
        const std::size_t allocations = memory.allocations();
        const string text = stream.rdbuf()->str(memory);
        EXPECT_EQ(text.view(), expected);
        EXPECT_EQ(text.c_str()[length], '\0');
        EXPECT_EQ(text.capacity(), capacity);
        EXPECT_EQ(memory.allocations(), allocations);
    }
}

TEST_F(StringStream, IsEmptyOnceTheTextIsTakenOut) {
    testing::FailingAllocator other;
    for (allocator* const target : {&memory, &other}) {
        ostringstream stream(memory);
        EXPECT_EQ(stream.rdbuf()->str(*target).view(), "");
        for (const std::string& text : {std::string(600, 'a'), std::string("b"), std::string(40, 'c'), std::string()}) {
            stream << text.c_str();
            EXPECT_EQ(printed(*stream.rdbuf()), text);
            const string result = stream.rdbuf()->str(*target);
            EXPECT_EQ(result.view(), text);
            EXPECT_EQ(&result.get_allocator(), target);
        }
    }
}

TEST_F(StringStream, KeepsItsTextWhenGrowingFails) {
    ostringstream stream(memory);
    const std::string full(512, 'a');
    stream << full.c_str();
    memory.failAt(1);
    EXPECT_THROW(stream << 'b', bad_alloc);
    EXPECT_TRUE(stream.bad());
    EXPECT_EQ(stream.rdbuf()->str(memory).view(), full);
}

TEST_F(StringStream, ReadsWhatIsWrittenAcrossGrowth) {
    stringstream stream(memory);
    for (int i = 0; i < 1000; ++i) {
        int read = -1;
        stream << i << ' ';
        ASSERT_TRUE(stream >> read);
        ASSERT_EQ(read, i);
    }
}

TEST_F(StringStream, OverwritesASwappedInTextUnlessItAppends) {
    const std::pair<ios::openmode, const char*> cases[] = {
        {ios::in | ios::out, "Xbc"},   {ios::out, "Xbc"}, {ios::out | ios::app, "abcX"},
        {ios::out | ios::ate, "abcX"}, {ios::in, "abc"},
    };
    for (const auto& [mode, expected] : cases) {
        stringbuf buffer(memory, mode);
        load(buffer, "abc");
        EXPECT_EQ(buffer.sgetc(), (mode & ios::in) != 0 ? 'a' : -1);
        buffer.sputc('X');
        string outgoing(memory);
        buffer.swap(outgoing);
        EXPECT_STREQ(outgoing.c_str(), expected);
    }
}

TEST_F(StringStream, NeverWritesIntoSharedOrConstantText) {
    const string original(100, 'a', memory);
    string copy(original);
    stringbuf buffer(memory);
    memory.failAt(1);
    EXPECT_THROW(buffer.swap(copy), bad_alloc);
    EXPECT_EQ(copy, original);
    buffer.swap(copy);
    buffer.sputc('X');
    EXPECT_EQ(original.view(), std::string(100, 'a'));

    string literal(read_only_literal, "constant");
    stringbuf sameAllocator(literal.get_allocator());
    sameAllocator.swap(literal);
    sameAllocator.sputc('X');
    EXPECT_EQ(printed(sameAllocator), "Xonstant");
}

TEST_F(StringStream, SeeksWithinWhatWasWritten) {
    constexpr ios::openmode both = ios::in | ios::out;
    const struct {
        ios::openmode mode;
        streamoff offset;
        ios::seekdir from;
        ios::openmode which;
        streamoff position;
        const char* afterWriting;
    } cases[] = {
        {ios::out, 0, ios::cur, ios::out, 5, "abcdeX"},  {ios::out, 1, ios::beg, ios::out, 1, "aXcde"},
        {ios::out, -1, ios::end, ios::out, 4, "abcdX"},  {ios::out, 6, ios::beg, ios::out, -1, "abcdeX"},
        {ios::out, 0, ios::beg, both, -1, "abcdeX"},     {both, 2, ios::beg, both, 2, "abXde"},
        {both, 0, ios::cur, both, -1, "abcdeX"},         {both, 2, ios::cur, ios::in, 2, "abcdeX"},
        {both, INT64_MAX, ios::end, both, -1, "abcdeX"},
    };
    for (const auto& row : cases) {
        stringbuf buffer(memory, row.mode);
        buffer.sputn("abcde", 5);
        EXPECT_EQ(buffer.pubseekoff(row.offset, row.from, row.which), row.position);
        buffer.sputc('X');
        EXPECT_STREQ(buffer.str(memory).c_str(), row.afterWriting);
    }

    stringbuf fresh(memory, ios::out);
    EXPECT_EQ(fresh.pubseekpos(0, both), 0);
    EXPECT_EQ(fresh.pubseekpos(1, both), -1);
    EXPECT_EQ(fresh.pubseekpos(0, ios::in), -1);
}

TEST_F(StringStream, PutsBackAnotherCharacterOnlyWhenWritable) {
    for (const ios::openmode mode : {ios::in, ios::in | ios::out}) {
        stringbuf buffer(memory, mode);
        load(buffer, "ab");
        EXPECT_EQ(buffer.sungetc(), -1);
        buffer.sbumpc();
        EXPECT_EQ(buffer.sputbackc('X'), mode == ios::in ? -1 : 'X');
        EXPECT_EQ(printed(buffer), mode == ios::in ? "ab" : "Xb");
    }
}

TEST_F(StringStream, StaysInsideACallersArray) {
    std::string array(101, '.');
    ostringstream stream(memory);
    stream << "forgotten";
    stream.rdbuf()->pubsetbuf(array.data(), 100);
    const std::string full(100, 'a');
    EXPECT_TRUE((stream << full.c_str()).good());
    EXPECT_TRUE((stream << 'b').bad());
    EXPECT_EQ(printed(*stream.rdbuf()), full);
    EXPECT_EQ(stream.rdbuf()->str(memory).view(), "");
    EXPECT_EQ(array, full + '.');
}

}  // namespace
}  // namespace zemtc
