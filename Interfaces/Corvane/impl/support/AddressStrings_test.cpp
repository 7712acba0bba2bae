#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "testing/failing_allocator.hpp"
#include "zemt/string.hpp"

namespace Network {
namespace {

using namespace std::string_literals;

/// A text without a terminator, in a block of exactly its size, so that the sanitizer sees a read beyond it.
std::vector<char> unterminated(const std::string& text) {
    return {text.begin(), text.end()};
}

TEST(AddressStrings, SplitsAsFarAsItCanAndJudges) {
    struct Case {
        std::string text;
        std::string host;
        int port;
        bool wellFormed;
    };
    const Case cases[] = {
        {"myhost:30015", "myhost", 30015, true},
        {" \tmy_host-1.example:1\r\n", "my_host-1.example", 1, true},
        {"myhost", "myhost", 0, true},
        {"myhost:65535", "myhost", 65535, true},
        {"myhost:+5", "myhost", 5, true},
        {"", "", 0, false},
        {" \t", "", 0, false},
        {":30015", "", 30015, false},
        {"my host:1", "my host", 1, false},
        {"host!", "host!", 0, false},
        {"h\xC3\xB6st:1", "h\xC3\xB6st", 1, false},
        {"myhost:", "myhost", 0, false},
        {"myhost:0", "myhost", 0, false},
        {"myhost:-5", "myhost", 0, false},
        {"myhost:65536", "myhost", 0, false},
        {"myhost:99999999999999999999999", "myhost", 0, false},
        {"myhost:30015x", "myhost", 30015, false},
        {"myhost: 30015", "myhost", 30015, false},
        {"myhost:" + std::string(35, '0') + "7x", "myhost", 7, true},
        {"myhost:" + std::string(36, '0') + "7", "myhost", 0, false},
        {"[fe80::1%eth0]:30015", "fe80::1%eth0", 30015, true},
        {"[::1]", "::1", 0, true},
        {"[myhost]:1", "myhost", 1, true},
        {"[a:b]", "a:b", 0, true},
        {"[]", "", 0, false},
        {"[::1]:", "::1", 0, false},
        {"[::1]x30015", "::1", 0, false},
        {"[::1", "[::1", 0, false},
        {"::1:30015", "::1:30015", 0, true},
        {"::FFFF:1.2.3.4/64%eth0", "::FFFF:1.2.3.4/64%eth0", 0, true},
        {"g:h:i", "g:h:i", 0, false},
        {"fe80::1%et%h0", "fe80::1%et%h0", 0, false},
        {"fe80::1/6/4", "fe80::1/6/4", 0, false},
        {"fe80::1%eth.0", "fe80::1%eth.0", 0, false},
    };
    testing::FailingAllocator allocator;
    for (const Case& row : cases) {
        SCOPED_TRACE(row.text);
        const auto text = unterminated(row.text);
        zemtc::string host("old", allocator);
        std::uint16_t port = 9;
        EXPECT_EQ(SplitAddressStr(text.data(), text.size(), host, port), row.wellFormed);
        EXPECT_EQ(host.view(), row.host);
        EXPECT_EQ(port, row.port);
    }
}

TEST(AddressStrings, Joins) {
    struct Case {
        std::string host;
        int port;
        std::string joined;
        bool wellFormed;
    };
    const Case cases[] = {
        {" myhost ", 30015, "myhost:30015", true},
        {"myhost", 0, "myhost", true},
        {"fe80::1", 30015, "[fe80::1]:30015", true},
        {"[::1]", 1, "[::1]:1", true},
        {"[::1", 1, "[::1:1", false},
        {"[::1", 0, "[::1", true},
        {"myhost", 70000, "myhost", false},
        {"myhost", -1, "myhost", false},
        {"h\xC3\xB6st", 1, "h\xC3\xB6st:1", false},
        {"::1\0x"s, 1, "[::1]:1", false},
        {"", 1, "", false},
        {"  ", 1, "", false},
    };
    testing::FailingAllocator allocator;
    for (const Case& row : cases) {
        SCOPED_TRACE(row.host);
        const auto host = unterminated(row.host);
        zemtc::string joined("old", allocator);
        EXPECT_EQ(CombineAddressStrAndPort(host.data(), host.size(), row.port, joined), row.wellFormed);
        EXPECT_EQ(joined.view(), row.joined);
    }
}

TEST(AddressStrings, AJoinWithoutMemoryRaisesInsteadOfCuttingTheText) {
    const std::string host(600, 'h');
    testing::failEachAllocation([&](zemtc::allocator& allocator) {
        zemtc::string joined(allocator);
        EXPECT_TRUE(CombineAddressStrAndPort(host.data(), host.size(), 1, joined));
        EXPECT_EQ(joined.view(), host + ":1");
    });
}

TEST(AddressStrings, SplitsWebSocketAddresses) {
    struct Case {
        std::string text;
        bool hasPrefix;
        std::string parts;  ///< Empty when the text is malformed.
    };
    const Case cases[] = {
        {" WS://Host:80/sql/a:b ", true, "Host 80 /sql/a:b"},
        {"ws://[::1]:80/p", true, "::1 80 /p"},
        {"ws://host:80 /", true, "host 80 /"},
        {"ws://host:80", true, ""},
        {"ws://host/sql", true, ""},
        {"ws://host:", true, ""},
        {"ws://host:/p", true, ""},
        {"ws://host: 80/p", true, ""},
        {"ws://host:80x/p", true, ""},
        {"ws://host:65536/p", true, ""},
        {"ws://:80/p", true, ""},
        {"ws://[]:80/p", true, ""},
        {"ws://[::1]", true, ""},
        {"ws://[::1]80/p", true, ""},
        {"ws://[::1:80/p", true, ""},
        {"ws://", true, ""},
        {"ws:/", false, ""},
        {"wss://host:80/p", false, ""},
        {"ws://h\xC3\xB6st:80/p", false, ""},
        {"", false, ""},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(row.text);
        const auto text = unterminated(row.text);
        EXPECT_EQ(isWebSocketAddressPrefix(text.data(), text.size()), row.hasPrefix);

        const char* host = nullptr;
        const char* path = nullptr;
        std::uint32_t hostLength = 9;
        std::uint32_t pathLength = 9;
        int port = 9;
        if (SplitWebSocketAddressStr(text.data(), text.size(), host, hostLength, port, path, pathLength)) {
            EXPECT_EQ(std::string(host, hostLength) + ' ' + std::to_string(port) + ' ' + std::string(path, pathLength),
                      row.parts);
        } else {
            EXPECT_EQ(row.parts, "");
            EXPECT_EQ(port, 0);
        }
    }
}

TEST(AddressStrings, MapsAnIPv4AddressIntoIPv6) {
    struct Case {
        const char* address;
        bool hasPort;
        std::string mapped;
    };
    const Case cases[] = {
        {"192.168.200.255:30015", true, "[::ffff:192.168.200.255]:30015"},
        {"127.0.0.1", false, "[::ffff:127.0.0.1]"},
        {"127.0.0.1", true, "old"},
        {"127.0.0.1:1", false, "old"},
        {"[::2]:1", true, "old"},
        {nullptr, false, "old"},
    };
    testing::FailingAllocator allocator;
    for (const Case& row : cases) {
        zemtc::string mapped("old", allocator);
        EXPECT_EQ(getIPv6MappedStr(row.address, mapped, row.hasPort), row.mapped != "old");
        EXPECT_EQ(mapped.view(), row.mapped);
    }
}

}  // namespace
}  // namespace Network
