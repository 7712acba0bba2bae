#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"

#include <gtest/gtest.h>

#include <string>

#include "Interfaces/Corvane/impl/settings/ClientInfo.hpp"
#include "protocol/Numbers.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/printed.hpp"
#include "zemt/string.hpp"

namespace Corvane {
namespace {

using enum Corvane_StringEncodingType::Encoding;
using testing::printed;

class ConnectPropertiesTest : public testing::Test {
protected:
    testing::FailingAllocator allocator;
    ConnectProperties properties{allocator};
};

TEST_F(ConnectPropertiesTest, AnAliasStandsForItsOriginalKey) {
    properties.put("proxyHostName", "h");
    for (const char* key : {"proxy_host", "PROXY_HOST", "proxyhostname"}) {
        EXPECT_STREQ(properties.get(key, nullptr), "h") << key;
    }
    EXPECT_STREQ(properties.getProperty("proxyHostName", "default", true), "default");
    EXPECT_FALSE(properties.containsProperty("proxyHostName", false));
    EXPECT_TRUE(properties.containsProperty("proxy_host", false));

    properties.setProperty("PROXYHOSTNAME", "raw", Ascii, true, false);
    EXPECT_STREQ(properties.get("proxyHostName", nullptr), "raw");
    properties.erase("proxyHostName");
    EXPECT_EQ(printed(properties), "  PROXY_HOST: h\n");
    properties.erase("proxyHostName");
    EXPECT_TRUE(properties.empty());
}

TEST_F(ConnectPropertiesTest, OrdersKeysByCodePointAndKeepsTheCaseOfSessionVariables) {
    for (const char* key : {"sessionVariable:x", "SESSIONVARIABLE:X", "a_b", "\xE4", "aZ", "sessionVariablex"}) {
        properties.put(key, "1");
    }
    properties.put("SessionVariable:x", "2");
    EXPECT_EQ(printed(properties),
              "  AZ: 1\n  A_B: 1\n  SESSIONVARIABLE:X: 1\n  SESSIONVARIABLE:x: 2\n  SESSIONVARIABLEX: 1\n  ä: 1\n");
}

TEST_F(ConnectPropertiesTest, AnEmptyValueErasesOrReadsAsNull) {
    for (const char* empty : {"", static_cast<const char*>(nullptr)}) {
        properties.put("k", "no");
        properties.setProperty("k", empty, Ascii, false, false);
        EXPECT_EQ(properties.get("k", "default"), nullptr);
        EXPECT_TRUE(properties.containsProperty("k", false));
        EXPECT_TRUE(properties.getBooleanProperty("k", true));
        EXPECT_FALSE(properties.isPropertySetExplicitlyFalse("k"));
        EXPECT_EQ(properties.begin()->second.isNull(), empty == nullptr);
        properties.put("k", empty);
        properties.put(empty, "an empty key");
        EXPECT_TRUE(properties.empty());
        EXPECT_STREQ(properties.get(empty, "default"), "default");
    }
}

TEST_F(ConnectPropertiesTest, ReadsNumbersAndBooleans) {
    const std::pair<const char*, std::uint32_t> numbers[] = {
        {"4294967297", 1}, {"-1", 4294967295}, {" 12kb", 12}, {"kb", 0}, {"", 7}};
    for (const auto& [text, number] : numbers) {
        properties.put("n", text);
        EXPECT_EQ(properties.getUInt4Property("n", 7), number) << text;
    }
    properties.setUIntProperty("n", UINT64_MAX);
    EXPECT_STREQ(properties.get("n", nullptr), "18446744073709551615");

    properties.put("b", "off");
    EXPECT_TRUE(properties.isPropertySetExplicitlyFalse("b"));
    EXPECT_FALSE(properties.getBooleanProperty("b", true));
    properties.put("b", "on");
    EXPECT_TRUE(properties.getBooleanProperty("b", false));
}

TEST_F(ConnectPropertiesTest, StoresWideTextsSoThatTheyReadAsCTexts) {
    const auto bytes = [](const auto* text) { return reinterpret_cast<const char*>(text); };
    properties.setProperty("encrypt", bytes(u"TRUE"), UCS2Swapped, false, true);
    EXPECT_TRUE(properties.getBooleanProperty("encrypt", false));
    properties.setProperty("two", bytes(u"ä😀"), UCS2Swapped, false, true);
    EXPECT_STREQ(properties.get("two", nullptr), "ä😀");
    properties.setProperty("four", bytes(U"ä😀"), UCS4Swapped, false, true);
    EXPECT_STREQ(properties.get("four", nullptr), "ä😀");

    properties.clear();
    properties.setProperty("half a pair", "\xD8\x3D", 2, UCS2, false, true);
    EXPECT_EQ(properties.begin()->second.encoding(), UCS2);
    EXPECT_EQ(properties.begin()->second.byteLength(), 2U);
}

TEST_F(ConnectPropertiesTest, SecretsStaySecureAndOutOfTheTrace) {
    properties.put("pwd", "secret");
    properties.setProperty("pwd", EncodedString("other secret", Ascii, allocator), false);
    properties.setProperty("password", EncodedString("secret", Ascii, allocator), false);
    properties.setProperty("proxyPassword", reinterpret_cast<const char*>(u"secret"), UCS2Swapped, false, true);
    const ConnectProperties copy(properties, zemtc::allocator::global_allocator());
    for (const auto& [key, value] : copy) {
        EXPECT_TRUE(value.isSecure()) << key.buffer();
    }
    EXPECT_STREQ(copy.get("pwd", nullptr), "other secret");
    EXPECT_EQ(printed(copy), "  PASSWORD: ***\n  PROXY_PASSWORD: ***\n  PWD: ***\n");
}

TEST_F(ConnectPropertiesTest, LackOfMemoryLeavesTheMapAsItWas) {
    const std::string value(100, 'v');
    properties.put("old", "1");
    for (const char* key : {"old", "new"}) {
        const std::string before = printed(properties);
        for (unsigned n = 1; properties.get(key, "") != value; ++n) {
            EXPECT_EQ(printed(properties), before);
            allocator.failFrom(n);
            try {
                properties.put(key, value.c_str());
            } catch (const std::bad_alloc&) {
            }
            allocator.stopFailing();
        }
    }
}

TEST(DistributionMode, IsReadInAnyCaseAndWrittenInCapitals) {
    const struct {
        const char* text;
        int code;
        const char* name;
    } cases[] = {{nullptr, 0, "OFF"},           {"none", 0, "OFF"}, {"Connection", 1, "CONNECTION"},
                 {"statement", 2, "STATEMENT"}, {"all", 3, "ALL"},  {"statement_only", 2, "STATEMENT"}};
    for (const auto& [text, code, name] : cases) {
        const auto mode = ConnectProperties::StringToDistributionMode(text);
        EXPECT_EQ(static_cast<int>(mode), code);
        EXPECT_STREQ(ConnectProperties::DistributionModeToString(mode), name);
    }
}

class ClientInfoTest : public testing::Test, ClientInfo::Owner {
    void signalChangeOfClientInfo() override { ++changes; }
    void forgetReportedVariable(const char* /*name*/) override {}
    bool isPassportSet() const override { return passportSet; }

protected:
    int changes = 0;
    bool passportSet = false;
    testing::FailingAllocator allocator;
    ClientInfo info{this, allocator};
    char buffer[8] = "unused";
    long long length = 0;
};

TEST_F(ClientInfoTest, CopiesValuesAndKeysOut) {
    info.setProperty("b", "\0\xE4\0x\0y", 4, UCS2);
    info.setProperty("B", nullptr, Ascii);
    info.setProperty("", "not stored", Ascii);
    EXPECT_EQ(changes, 3);
    EXPECT_EQ(info.getKeyCount(), 2);

    EXPECT_EQ(info.getProperty("B", buffer, &length, sizeof buffer, UTF8, true), CORVANE_OK);
    EXPECT_EQ(length, -1);
    EXPECT_STREQ(buffer, "unused");
    EXPECT_EQ(info.getProperty("b", buffer, &length, sizeof buffer, UTF8, true), CORVANE_OK);
    EXPECT_STREQ(buffer, "äx");
    EXPECT_EQ(info.getProperty("b", buffer, &length, 3, UTF8, true), CORVANE_DATA_TRUNC);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(info.getProperty("c", buffer, &length, sizeof buffer, UTF8, true), CORVANE_NO_DATA_FOUND);

    EXPECT_EQ(info.getKey(1, buffer, &length, sizeof buffer, Ascii, true), CORVANE_OK);
    EXPECT_STREQ(buffer, "b");
    EXPECT_EQ(info.getKey(-1, buffer, &length, sizeof buffer, Ascii, true), CORVANE_NO_DATA_FOUND);
    EXPECT_EQ(info.getKey(2, buffer, &length, sizeof buffer, Ascii, true), CORVANE_NO_DATA_FOUND);

    info.setProperty("", "stored", 6, Ascii);
    EXPECT_EQ(info.getKey(0, buffer, &length, sizeof buffer, Ascii, true), CORVANE_OK);
    EXPECT_EQ(length, -1);
}

TEST_F(ClientInfoTest, GivesAValueAsCesu8) {
    info.setProperty("utf8", "😀", UTF8);
    info.setProperty("ascii", "\xE4", Ascii);
    info.setProperty("empty", "", Ascii);
    EXPECT_STREQ(info.getCESU8Property("utf8").c_str(), "\xED\xA0\xBD\xED\xB8\x80");
    EXPECT_STREQ(info.getCESU8Property("ascii").c_str(), "\xE4");
    EXPECT_STREQ(info.getCESU8Property("empty").c_str(), "Unknown");
    EXPECT_STREQ(info.getCESU8Property("ASCII").c_str(), "Unknown");
}

TEST_F(ClientInfoTest, ReadsTheForcedSite) {
    const std::pair<std::string, int> cases[] = {
        {"0", 0},    {" \t0\n", 0}, {"254", 254}, {"7 up", 7}, {"4294967299", 3}, {"255", 255},
        {"00", 255}, {"0x1", 255},  {"-1", 255},  {"a", 255},  {"", 255},         {"1" + std::string(63, ' '), 255}};
    for (const auto& [text, site] : cases) {
        info.setProperty("FORCE_ROUTE_TO_SITE", "9", Ascii);
        info.setProperty("FORCE_ROUTE_TO_SITE", text.c_str(), Ascii);
        EXPECT_EQ(info.getForceRoutedSite(), site) << text;
        EXPECT_EQ(info.begin()->second.buffer(), text);
    }
    info.setProperty("FORCE_ROUTE_TO_SITE", reinterpret_cast<const char*>(u"123"), 4, UCS2Swapped);
    info.setAllocationFailed();
    info.clear();
    EXPECT_EQ(info.getForceRoutedSite(), 12);
    EXPECT_FALSE(info.hasAllocationFailed());
}

TEST_F(ClientInfoTest, TheSwitchToTestAllConnectionsIsNoEntry) {
    const char unterminated[] = {'Y', 'E', 'S'};
    info.setProperty("TEST_ALL_CORVANE_PCONN", unterminated, sizeof unterminated, Ascii);
    EXPECT_TRUE(info.getTestAllPhysicalConnections());
    EXPECT_EQ(info.getKeyCount() + changes, 0);

    info.setProperty("test_all_corvane_pconn", "NO", Ascii);
    EXPECT_TRUE(info.getTestAllPhysicalConnections());
    EXPECT_EQ(info.getKeyCount(), 1);
    info.setProperty("TEST_ALL_CORVANE_PCONN", nullptr, Ascii);
    EXPECT_FALSE(info.getTestAllPhysicalConnections());
}

TEST_F(ClientInfoTest, ProtectsThePassportOfThePassportInterface) {
    info.setProperty("ORVIK_PASSPORT", "application", Ascii);
    passportSet = true;
    info.setProperty("ORVIK_PASSPORT", "ignored", Ascii);
    info.setProperty("orvik_passport", "ignored", Ascii);
    EXPECT_EQ(printed(info), "  ORVIK_PASSPORT: application\n");
    EXPECT_EQ(changes, 1);

    info.setPassportOverlapCheck(false);
    info.setProperty("ORVIK_PASSPORT", "handler", Ascii);
    EXPECT_STREQ(info.getProperty("ORVIK_PASSPORT", nullptr, true), "handler");
}

}  // namespace
}  // namespace Corvane
