#include "Interfaces/Corvane/Text/TraceStringbuffer.hpp"

#include <gtest/gtest.h>

#include <optional>

#include "testing/printed.hpp"

namespace {

TEST(TraceStringbuffer, MeasuresTheBoundTextAsItsIndicatorSays) {
    using enum Corvane_StringEncodingType::Encoding;
    struct Case {
        Corvane_StringEncodingType::Encoding encoding;
        const char* buffer;
        long long bufferLength;
        std::optional<long long> indicator;
        const char* printed;
    };
    const Case cases[] = {
        {Ascii, "abc\0efghij", 10, -3, "abc"},
        {UTF8, "abcdef", 4, -3, "abcd"},
        {CESU8, "abcdef", 0, -3, "abcdef"},
        {Ascii, "abcdef", 6, 2, "ab"},
        {Ascii, "abcdef", 3, {}, "abc"},
        {UCS2, "\0a\0b\0\0\0c", 8, -3, "ab"},
        {UCS2Swapped, "a\0b\0c", 5, -3, "ab"},
        {UCS4, "\0\0\0A\0\0\0B\0\0\0\0", 0, -3, "AB"},
        {Ascii, nullptr, 0, -3, "(null)"},
        {Ascii, "abc", 3, -1, "<string could not be printed>"},
        {Corvane_StringEncodingType::Encoding{6}, "abc", 3, 3, "<string could not be printed>"},
    };
    for (const Case& row : cases) {
        const long long* const indicator = row.indicator ? &*row.indicator : nullptr;
        EXPECT_EQ(testing::printed(Corvane::TraceStringbuffer{row.encoding, row.buffer, row.bufferLength, indicator}),
                  row.printed);
    }
}

}  // namespace
