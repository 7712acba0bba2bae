#include "zemt/message.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "testing/failing_allocator.hpp"
#include "testing/recording_hooks.hpp"
#include "zemt/ext/buffer_stream.hpp"
#include "zemt/sstream.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

struct Parameter {
    const char* name;
    const char* value;
    bool replace = false;
};

class Message : public testing::Test {
protected:
    const message_node& make(const char* text, const std::vector<Parameter>& parameters = {}) {
        list.new_message(text);
        for (const auto& [name, value, replace] : parameters) {
            list.new_param(name, value, replace);
        }
        return list.first()->message;
    }

    static std::string intoBuffer(const message_node& message) {
        char buffer[200];
        const std::size_t length = message.expand(buffer, sizeof buffer);
        EXPECT_EQ(buffer[length], '\0');
        return {buffer, length};
    }

    static std::string intoStream(const message_node& message) {
        buffer_stream<200> text;
        message.expand(text.stream());
        return text.c_str();
    }

    testing::FailingAllocator heap;
    message_list list{heap};
};

TEST_F(Message, ExpandsAlikeIntoBufferAndStreamAndEveryTime) {
    const struct {
        const char* text;
        std::vector<Parameter> parameters;
        const char* expected;
    } cases[] = {
        {"$I$ in [$B$, $E$)", {{"E", "3"}, {"B", "0"}, {"I", "5"}}, "5 in [0, 3)"},
        {"$I$ in [$B$, $E$)", {}, "$I$ in [$B$, $E$)"},
        {"x $A$ y", {{"B", "2"}, {"A", "1"}, {"AB", "3"}}, "x 1 y; $B$=2; $AB$=3"},
        {R"(\$A\$ \\ \n\)", {}, R"($A$ \ n)"},
        {"a $$ b", {{"A", "1"}}, "a ; $A$=1"},
        {"a $b", {{"b", "1"}}, "a ; $b$=1"},
        {"a $", {}, "a "},
        {"$A$ $A$", {{"A", "1"}}, "1 $A$"},
        {"$A$ $A$", {{"A", "1"}, {"A", "2"}}, "1 2"},
        {"$A$", {{"A", "1"}, {"B", "x"}, {"A", "2", true}}, "2; $B$=x"},
        {"$A$", {{"A", "2", true}, {"A", "1"}}, "2; $A$=1"},
        {"$A$", {{"A", "$A$ \\"}}, "$A$ \\"},
        {"text", {{"", "more"}}, "text. more"},
    };
    for (const auto& [text, parameters, expected] : cases) {
        const message_node& message = make(text, parameters);
        EXPECT_EQ(intoBuffer(message), expected);
        EXPECT_EQ(intoStream(message), expected);
    }
}

TEST_F(Message, TakesMoreParametersAfterAnExpansionMovedTheLastOne) {
    const message_node& message = make("$B$", {{"A", "1"}, {"B", "2"}});
    EXPECT_EQ(intoBuffer(message), "2; $A$=1");
    list.new_param("C", "3");
    EXPECT_EQ(intoBuffer(message), "2; $A$=1; $C$=3");
}

TEST_F(Message, OnlyAStreamSetsOffValuesOfSeveralLines) {
    const message_node& message = make("m", {{"A", "1\r\n"}, {"B", "2 "}, {"C", " "}, {"", "x\ny"}, {"", "z"}});
    EXPECT_EQ(intoStream(message), "m\n$A$=\n1\n$B$=2; $C$=\nx\ny\n. z");
    EXPECT_EQ(intoBuffer(message), "m; $A$=1\r\n; $B$=2 ; $C$= . x\ny. z");
}

TEST_F(Message, AShortBufferCutsTheTemplateButNeverAValue) {
    const struct {
        const char* text;
        std::vector<Parameter> parameters;
        std::size_t size;
        const char* expected;
        std::size_t answer;
    } cases[] = {
        {"abcdef", {}, 4, "abc", 4},
        {"abc", {}, 4, "abc", 3},
        {"a$V$b", {{"V", "123456"}}, 6, "a", 1},
        {"a$unfilled$", {}, 4, "a$u", 4},
        {"a", {{"V", "123"}}, 8, "a; $V$=", 7},
        {"a", {}, 0, "untouched", 0},
    };
    for (const auto& [text, parameters, size, expected, answer] : cases) {
        char buffer[] = "untouched";
        EXPECT_EQ(make(text, parameters).expand(buffer, size), answer) << text;
        EXPECT_STREQ(buffer, expected);
    }
}

TEST_F(Message, AFailedStreamStillGetsTheTextAndKeepsItsMask) {
    buffer_stream<4> text;
    text.stream().exceptions(ios_base::badbit);
    text.stream().setstate(ios_base::failbit);
    make("abcdef").expand(text.stream());
    EXPECT_STREQ(text.c_str(), "abc");
    EXPECT_TRUE(text.stream().bad());
    EXPECT_EQ(text.stream().exceptions(), ios_base::badbit);
}

TEST_F(Message, AStreamWithoutMemoryGoesBadInsteadOfEndingTheProcess) {
    const message_node& message = make(std::string(5000, 'x').c_str());
    ostringstream stream(heap);
    const testing::RecordingHooks hooks;
    heap.failFrom(1);
    message.expand(stream);
    EXPECT_TRUE(stream.bad());
    EXPECT_EQ(hooks.caughtErrors, std::vector{1000002});
}

TEST_F(Message, AStreamWhoseBufferThrowsAForeignTypeGoesBad) {
    struct ThrowingBuffer : basic_streambuf<char> {
        int overflow(int) override { throw 1; }
    } buffer;
    ostream stream(&buffer);
    make("text").expand(stream);
    EXPECT_TRUE(stream.bad());
}

TEST_F(Message, TheListThrowsWhenItCannotStore) {
    list.new_message("");
    list.new_message(nullptr);
    EXPECT_THROW(list.new_param("A", "1"), null_pointer);
    list.new_message("m");
    heap.failFrom(1);
    EXPECT_THROW(list.new_param("A", "1"), bad_alloc);
    EXPECT_THROW(list.new_message("n"), bad_alloc);
    EXPECT_EQ(intoBuffer(list.first()->message), "m");
}

}  // namespace
}  // namespace zemtc
