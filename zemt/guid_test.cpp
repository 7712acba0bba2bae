#include "zemt/guid.hpp"

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

#include "testing/expect_error.hpp"
#include "testing/scripted_streambuf.hpp"
#include "zemt/ostream.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

TEST(Guid, ReadsThirtySixCharactersInEitherCase) {
    for (const char* text : {"00112233-4455-6677-8899-AABBCCDDEEFF", "00112233-4455-6677-8899-aabbccddeeff and more"}) {
        EXPECT_EQ(guid(text), guid::from_words(0x0011223344556677, 0x8899AABBCCDDEEFF));
    }
}

TEST(Guid, NamesTheFirstBadSymbolDashesBeforeDigits) {
    const std::pair<std::string, std::string> cases[] = {
        {"00112233 4455-6677-8899-AABBCCDDEEFF", " "},
        {"{00112233-4455-6677-8899-AABBCCDDEEFF}", "3"},
        {"x0112233-4455-6677-8899+AABBCCDDEEFF", "+"},
        {"00112233--455-6677-8899-AABBCCDDEEFG", "-"},
        {"00112233-4455-6677-8899-AABBCCDDEEFG", "G"},
        {"00112233-4455-6677-8899-AABBCCDDEEF", ""},
        {"0011", ""},
    };
    for (const auto& [text, symbol] : cases) {
        const std::vector<char> exact(text.c_str(), text.c_str() + text.size() + 1);
        EXPECT_EQ(testing::messageOf<invalid_guid_symbol>([&] { guid{exact.data()}; }),
                  "Unexpected GUID symbol: " + symbol);
    }
}

TEST(Guid, PrintsAnEmbeddedTimeAndLeavesTheFormatAlone) {
    const auto withMillis = [](std::uint64_t millis) {
        return guid::from_words(0x0011223344550000 | millis >> 36, millis << 28 | 0xABCDEF1);
    };
    const std::pair<guid, std::string> cases[] = {
        {guid(), "00000000-0000-19700101-000000-0000000000"},
        {withMillis(1584275696789), "00112233-4455-20200315-123456-315ABCDEF1"},
        {withMillis(253402300799999), "00112233-4455-99991231-235959-3E7ABCDEF1"},
        {withMillis(253402300800000), "00112233-4455-0E67-7D21-FDC00ABCDEF1"},
        {guid::from_words(~0ULL, ~0ULL), "FFFFFFFF-FFFF-FFFF-FFFF-FFFFFFFFFFFF"},
    };
    for (const auto& [id, text] : cases) {
        testing::Sink sink;
        ostream stream(&sink);
        stream.flags(ios_base::hex);
        stream.width(4);
        stream << id << 255;
        EXPECT_EQ(sink.text, text + "  ff");
    }
}

TEST(Guid, IsDerivedFromTheBytesWhereverTheyLie) {
    const std::pair<std::size_t, guid> cases[] = {
        {0, guid()},
        {3, guid::from_words(0x020100, 0)},
        {16, guid::from_words(0x2636F714AC7C5545, 0x75D343C426CCE55C)},
        {29, guid::from_words(0x69ACFBB12FC1C9E2, 0x7C91EE945A771402)},
    };
    for (const auto& [size, expected] : cases) {
        for (std::size_t offset = 0; offset < 8; ++offset) {
            unsigned char bytes[40] = {};
            std::iota(bytes + offset, std::end(bytes), 0);
            guid id = guid::from_words(1, 2);
            id.guid_(bytes + offset, size, {});
            EXPECT_EQ(id, expected) << size << " bytes at " << offset;
        }
    }
}

}  // namespace
}  // namespace zemtc
