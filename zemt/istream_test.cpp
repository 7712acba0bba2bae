#include "zemt/istream.hpp"

#include <gtest/gtest.h>

#include <string>

#include "testing/failing_allocator.hpp"
#include "testing/scripted_streambuf.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace zemtc {
namespace {

using testing::Source;

constexpr ios::iostate good = ios::goodbit;
constexpr ios::iostate eof = ios::eofbit;
constexpr ios::iostate fail = ios::failbit;

/// The parameter is the size of the get areas, so that every run meets their borders.
class Istream : public testing::TestWithParam<std::size_t> {
protected:
    struct Input {
        explicit Input(std::string text) : source(std::move(text), GetParam()) {}

        Source source;
        istream stream{&source};
    };

    testing::FailingAllocator memory;
};

INSTANTIATE_TEST_SUITE_P(Areas, Istream, testing::Values(0, 1, 2, 3, 5, 1000));

TEST_P(Istream, ReadsALineIntoAnArray) {
    const struct {
        const char* input;
        streamsize size;
        const char* line;
        streamsize count;
        ios::iostate state;
        const char* rest;
    } cases[] = {
        {"abcde\nfghij", 6, "abcde", 6, good, "fghij"},
        {"fghij", 6, "fghij", 5, eof, ""},
        {"abcdefghij", 6, "abcde", 5, fail, "fghij"},
        {"abcde\n", 5, "abcd", 4, fail, "e\n"},
        {"\nab", 9, "", 1, good, "ab"},
        {"", 9, "", 0, eof | fail, ""},
        {"ab", 1, "", 0, fail, "ab"},
        {"ab", 0, "untouched", 0, fail, "ab"},
        {"\nab", 0, "untouched", 1, good, "ab"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.input);
        Input input(row.input);
        char line[] = "untouched";
        EXPECT_EQ(input.stream.getline(line, row.size).rdstate(), row.state);
        EXPECT_STREQ(line, row.line);
        EXPECT_EQ(input.stream.gcount(), row.count);
        EXPECT_EQ(input.source.rest(), row.rest);
    }
}

TEST_P(Istream, ReadsLinesIntoAString) {
    const std::string longLine(100, '\xFF');
    Input input(longLine + "\xE9\xE9last");
    string line("old", memory);
    EXPECT_EQ(getline(input.stream, line, '\xE9').rdstate(), good);
    EXPECT_EQ(line.view(), longLine);
    EXPECT_EQ(getline(input.stream, line, '\xE9').rdstate(), good);
    EXPECT_EQ(line.view(), "");
    EXPECT_EQ(getline(input.stream, line, '\xE9').rdstate(), eof);
    EXPECT_EQ(getline(input.stream, line, '\xE9').rdstate(), eof | fail);
    EXPECT_EQ(line.view(), "last");

    input.stream.clear();
    string literal(read_only_literal, "constant");
    EXPECT_THROW(getline(input.stream, literal), rvalue_error);
}

TEST_P(Istream, Skips) {
    const struct {
        const char* input;
        streamsize limit;
        int delimiter;
        streamsize count;
        ios::iostate state;
        const char* rest;
    } cases[] = {
        {"a", 1, -1, 1, good, ""},
        {"", 1, -1, 0, eof, ""},
        {"abc", 3, -1, 3, eof, ""},
        {"abcd", 3, -1, 3, good, "d"},
        {"ab\xFFz", INT64_MAX, -1, 4, eof, ""},
        {"abcdefg\nh", INT64_MAX, '\n', 8, good, "h"},
        {"abc\nh", 3, '\n', 3, good, "\nh"},
        {"abc\nh", 4, '\n', 4, good, "h"},
        {"a", 1, '\n', 1, eof, ""},
        {"abc\xE9wxyz", 6, 0xE9, 4, good, "wxyz"},
        {"abc\xE9wxyz", 6, -23, 6, good, "yz"},
        {"abc", -5, 'a', 0, good, "abc"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.input);
        Input input(row.input);
        EXPECT_EQ(input.stream.ignore(row.limit, row.delimiter).rdstate(), row.state);
        EXPECT_EQ(input.stream.gcount(), row.count);
        EXPECT_EQ(input.source.rest(), row.rest);
    }
}

TEST_P(Istream, ReadsBlocks) {
    Input input(" abcdef");
    char block[11] = {};
    EXPECT_EQ(input.stream.read(block, 3).read(block, 0).rdstate(), good);
    EXPECT_STREQ(block, " ab");
    EXPECT_EQ(input.stream.read(block, 10).rdstate(), eof | fail);
    EXPECT_EQ(input.stream.gcount(), 4);
    EXPECT_STREQ(block, "cdef");

    Input other("a");
    EXPECT_EQ(other.stream.read(block, -1).rdstate(), eof | fail);
}

TEST_P(Istream, ReadsAWordWithinWidthAndArray) {
    const struct {
        const char* input;
        streamsize width;
        const char* word;
        ios::iostate state;
        const char* rest;
    } cases[] = {
        {" \t\nab\xE9 c", 0, "ab\xE9", good, " c"},
        {"abcdef", 4, "abc", good, "def"},
        {"abc", 4, "abc", eof, ""},
        {"abc", 1, "", fail, "abc"},
        {"abcdefghij", 0, "abcdefg", good, "hij"},
        {"abcdefghij", 99, "abcdefg", good, "hij"},
        {"  ", 0, "old", eof | fail, ""},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.input);
        Input input(row.input);
        char word[8] = "old";
        input.stream.width(row.width);
        EXPECT_EQ((input.stream >> word).rdstate(), row.state);
        EXPECT_STREQ(word, row.word);
        EXPECT_EQ(input.stream.width(), 0);
        EXPECT_EQ(input.source.rest(), row.rest);
    }
}

TEST_P(Istream, ReadsWordsIntoAString) {
    Input input(" abcdef gh");
    string word(memory);
    input.stream.width(1);
    EXPECT_TRUE(input.stream >> word);
    EXPECT_EQ(word.view(), "a");
    EXPECT_TRUE(input.stream >> word);
    EXPECT_EQ(word.view(), "bcdef");
    input.stream.unsetf(ios::skipws);
    EXPECT_EQ((input.stream >> word).rdstate(), fail);
}

TEST_P(Istream, ReadsNumbers) {
    const std::string text = "-2147483648 " + std::to_string(~0UL) + "\n-7 2.5 3000000000";
    Input input(text.c_str());
    int small = 0;
    unsigned long large = 0;
    long negative = 0;
    double real = 0;
    EXPECT_TRUE(input.stream >> small >> large >> negative >> real);
    EXPECT_EQ(large, ~0UL);
    EXPECT_EQ(negative, -7);
    EXPECT_EQ(real, 2.5);
    EXPECT_EQ((input.stream >> small).rdstate(), eof | fail);
    EXPECT_EQ(small, INT32_MIN);
}

TEST_P(Istream, KeepsWhatItHadWhenTheBufferThrows) {
    Input input("abc");
    input.source.atEnd = [] { tThrow(null_pointer(__FILE__, __LINE__)); };
    char line[] = "untouched";
    EXPECT_EQ(input.stream.getline(line, sizeof line).rdstate(), ios::badbit);
    EXPECT_STREQ(line, "abc");

    input.stream.clear();
    input.stream.exceptions(ios::badbit);
    EXPECT_THROW(input.stream.read(line, 1), null_pointer);
    EXPECT_EQ(input.stream.rdstate(), ios::badbit);
}

TEST_P(Istream, ThrowsItsOwnFailureWithoutGoingBad) {
    Input input("x");
    testing::Sink sink;
    ostream tied(&sink);
    input.stream.tie(&tied);
    input.stream.exceptions(fail);
    int number = 0;
    EXPECT_EQ(testing::streamFailureOf([&] { input.stream >> number; }), testing::stateFailure);
    EXPECT_EQ(input.stream.rdstate(), fail);
    EXPECT_EQ(sink.syncs, 1);
}

TEST_P(Istream, ComparesWideCharactersWhole) {
    testing::BasicSource<wchar_t> source(
        L"a\x010A"
        L"b\ncd\x263A"
        L"ef",
        GetParam());
    wistream stream(&source);
    wstring line(memory);
    EXPECT_TRUE(getline(stream, line));
    EXPECT_EQ(line.view(),
              L"a\x010A"
              L"b");
    EXPECT_EQ(stream.ignore(9, 0x263A).gcount(), 3);
    EXPECT_EQ(source.rest(), L"ef");
}

}  // namespace
}  // namespace zemtc
