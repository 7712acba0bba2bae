#include "zemt/strstream.hpp"

#include <gtest/gtest.h>

#include "testing/failing_allocator.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

class ArrayStream : public testing::Test {
protected:
    testing::FailingAllocator memory;
};

TEST_F(ArrayStream, AllocatesFromThe17thCharacterAndDoubles) {
    ostrstream stream(memory);
    stream << "0123456789abcdef";
    EXPECT_EQ(memory.allocations(), 0U);
    stream << 'g';
    EXPECT_EQ(memory.lastSize(), 32U);
    stream << "hijklmnopqrstuvwxyzABCD";
    EXPECT_EQ(memory.lastSize(), 64U);
    EXPECT_EQ(memory.liveBlocks(), 1U);
    EXPECT_EQ(stream.rdbuf()->view(), "0123456789abcdefghijklmnopqrstuvwxyzABCD");
}

TEST_F(ArrayStream, KeepsItsTextWhenItCannotGrow) {
    constexpr const char* text = "0123456789abcdefg";
    strstreambuf withoutAllocator(nullptr);
    EXPECT_EQ(withoutAllocator.sputn(text, 17), 16);

    strstreambuf frozen(memory);
    frozen.freeze();
    EXPECT_EQ(frozen.sputn(text, 17), 16);

    char array[3];
    strstreambuf borrowed(array, sizeof array);
    EXPECT_EQ(borrowed.sputn(text, 17), 3);
    EXPECT_EQ(borrowed.view().data(), array);

    strstreambuf starved(memory);
    memory.failAt(1);
    EXPECT_THROW(starved.sputn(text, 17), bad_alloc);
    EXPECT_EQ(starved.view(), "0123456789abcdef");
}

TEST_F(ArrayStream, ReadsWhatIsWrittenAcrossGrowth) {
    strstream stream(memory);
    char word[32];
    stream << "abc 0123";
    EXPECT_TRUE(stream >> word);
    EXPECT_STREQ(word, "abc");
    stream << "456789abcdefghij";
    EXPECT_EQ((stream >> word).rdstate(), ios::eofbit);
    EXPECT_STREQ(word, "0123456789abcdefghij");
}

TEST_F(ArrayStream, SeeksWithinItsWholeStorage) {
    strstreambuf buffer(memory);
    buffer.sputn("abcde", 5);
    EXPECT_EQ(buffer.pubseekoff(0, ios::cur, ios::out), 5);
    EXPECT_EQ(buffer.pubseekoff(1, ios::cur, ios::in | ios::out), 1) << "moves only the get position";
    EXPECT_EQ(buffer.in_avail(), 4);
    EXPECT_EQ(buffer.pubseekoff(2, ios::beg, ios::out), 2);
    buffer.sputc('X');
    EXPECT_EQ(buffer.view(), "abX");
    EXPECT_EQ(buffer.pubseekoff(-6, ios::end, ios::in), 10);
    EXPECT_EQ(buffer.in_avail(), 6);
    EXPECT_EQ(buffer.pubseekpos(17), -1);
}

TEST_F(ArrayStream, PutsBackAnotherCharacterUnlessItIsConstant) {
    struct Buffer : strstreambuf {
        using strstreambuf::make_constant;
        using strstreambuf::strstreambuf;
    } buffer(memory);
    buffer.sputn("ab", 2);
    buffer.sbumpc();
    EXPECT_EQ(buffer.sputbackc('X'), 'X');
    buffer.sbumpc();
    buffer.make_constant();
    EXPECT_EQ(buffer.sputbackc('Y'), -1);
    EXPECT_EQ(buffer.view(), "Xb");
}

}  // namespace
}  // namespace zemtc
