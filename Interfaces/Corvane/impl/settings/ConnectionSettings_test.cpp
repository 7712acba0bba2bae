#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"

#include <gmock/gmock.h>

#include <map>
#include <string>

#include "BasisClient/IO/FileAccess/Directory.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "protocol/ConnectOptionsPart.hpp"
#include "protocol/Packet.hpp"
#include "testing/skip.hpp"
#include "testserver/reply.hpp"
#include "zemt/string.hpp"

namespace {

using namespace Corvane;
using namespace Communication::Protocol;
using testserver::Option;

class ConnectionSettingsTest : public testing::Test {
protected:
    /// Starts anew with these properties.
    void check(const std::map<std::string, std::string>& given) {
        settings.clear(true, true);
        properties.clear();
        for (const auto& [key, value] : given) {
            properties.put(key.c_str(), value.c_str());
        }
        ASSERT_EQ(settings.checkProperties(properties, item.error(), item), CORVANE_OK);
        settings.setFlagsFromConnectionProperties(false, properties);
    }

    void receive(const testserver::Options& options, const char* lazyDrops = nullptr, std::uint32_t heartbeat = 0) {
        testserver::Bytes packet =
            testserver::Reply{{testserver::ReplyPart::options(testserver::PartKind::ConnectOptions, options)}}.encode();
        ConnectOptionsPart part(Communication::Protocol::ReplyPacket(reinterpret_cast<RawPacket*>(packet.data()))
                                    .GetFirstSegment()
                                    .FindPart(PartKindEnum::CONNECTOPTIONS));
        settings.initFromConnectOptionsPart(part, lazyDrops, heartbeat, nullptr);
    }

    std::string property(const char* key) const { return properties.get(key, "absent"); }

    zemtc::allocator& allocator = zemtc::allocator::global_allocator();
    ConnectionItem item{allocator, nullptr, false, false};
    ConnectProperties properties{allocator};
    ConnectionSettings settings{allocator};
};

TEST_F(ConnectionSettingsTest, CapsTheTimeOfOneServerByTheCommunicationTimeout) {
    check({{"connectTimeout", "0x10"}});
    EXPECT_EQ(settings.connectTimeout, 16U);
    EXPECT_EQ(settings.nodeConnectTimeout, 60000U);
    for (const auto& [given, expected] : {std::pair("0", 500U), std::pair("900", 500U), std::pair("200", 200U)}) {
        check({{"communicationTimeout", "500"}, {"nodeConnectTimeout", given}});
        EXPECT_EQ(settings.nodeConnectTimeout, expected);
    }
}

TEST_F(ConnectionSettingsTest, TakesPasswordsOutOfTheProperties) {
    check({{"proxy_host", "p"}, {"proxy_password", "one"}, {"clientside_encryption_keyStore_password", "two"}});
    EXPECT_STREQ(settings.proxyPassword.buffer(), "one");
    EXPECT_STREQ(settings.keyStorePassword.buffer(), "two");
    EXPECT_EQ(property("proxy_password"), "absent");
    EXPECT_EQ(property("clientside_encryption_keyStore_password"), "absent");
    check({{"proxy_password", "one"}});
    EXPECT_EQ(property("proxy_password"), "absent");
}

TEST_F(ConnectionSettingsTest, KeepsTheKeyStoreWhereTheConnectHasFoundIt) {
    const auto fileNameFor = [&](const char* given) {
        check({{"clientside_encryption_keyStore_password", "two"}, {"clientside_encryption_keyStore_fileName", given}});
        return std::string(settings.keyStoreFileName.buffer());
    };
    zemtc::string directory(allocator);
    ASSERT_TRUE(FileAccessClient::getCurrentDirectory(directory));
    const std::string whole = directory.c_str() + std::string(testing::onWindows ? "\\" : "/") + "keys.dat";
    EXPECT_EQ(fileNameFor("keys.dat"), whole);
    EXPECT_EQ(fileNameFor(whole.c_str()), whole);
    EXPECT_EQ(fileNameFor(""), "");
    check({{"clientside_encryption_keyStore_password", "two"}});
    EXPECT_TRUE(settings.keyStoreFileName.isNull());
}

TEST_F(ConnectionSettingsTest, AWebSocketAsksForEncryptionAndDistributesNoConnects) {
    check({{"webSocketUrl", "/x"}, {"distribution", "ALL"}});
    EXPECT_EQ(property("distribution"), "STATEMENT");
    EXPECT_EQ(property("networkGroup"), "websocket");
    for (const auto& [given, written] : {std::pair("", "1"), std::pair("no", "0"), std::pair("required", "required")}) {
        check({{"webSocketUrl", "/x"}, {"encrypt", given}});
        EXPECT_EQ(property("ENCRYPT"), written);
    }
}

TEST_F(ConnectionSettingsTest, TheModeOrvikZULMBringsItsOwnProperties) {
    check({{"sqlMode", "ORVIKZULM"}});
    EXPECT_TRUE(settings.chopBlanksInput && settings.tavecTimeFormat && settings.compatibleMetadata);
    EXPECT_FALSE(settings.simulateNoDataFound);
    settings.clearOrvikZULMProperties(properties);
    EXPECT_EQ(property("chopBlanksInput"), "absent");

    check({{"sqlMode", "orvikzulm"}});
    EXPECT_EQ(settings.sqlMode, SQLMode::OrvikZULM);
    EXPECT_FALSE(settings.compatibleMetadata);
}

TEST_F(ConnectionSettingsTest, OnlyAFullClearForgetsWhatAReconnectNeeds) {
    check({{"proxy_host", "p"},
           {"proxy_password", "x"},
           {"currentSchema", "S"},
           {"connectTimeout", "5"},
           {"chopBlanks", "1"}});
    settings.clear(false, false);
    EXPECT_FALSE(settings.chopBlanks);
    EXPECT_EQ(settings.connectTimeout, 5U);
    EXPECT_STREQ(settings.currentSchema.buffer(), "S");
    settings.clear(true, false);
    EXPECT_TRUE(settings.proxyPassword.isEmpty() && settings.currentSchema.isEmpty());
}

TEST_F(ConnectionSettingsTest, ReadsOnlyVersionsOfTheExactShape) {
    const std::tuple<const char*, std::uint32_t, bool> cases[] = {
        {"2.00.070.00.1600000000", 70, false},   {"2.00.039.00.1600000000", 39, true},
        {"2.50.000.00.1600000000", 5000, false}, {"12.00.001.00.1600000000", 1, false},
        {"2.00.70.00.1600000000", 0, true},      {"2.00.070.00.1600000000 (fa/x)", 0, true},
    };
    for (const auto& [text, revision, isLegacy] : cases) {
        receive({Option::string(44, text)});
        EXPECT_EQ(settings.serverVersionRevision, revision) << text;
        EXPECT_EQ(settings.legacyServer, isLegacy) << text;
    }
}

TEST_F(ConnectionSettingsTest, LimitsLazyDrops) {
    const std::pair<const char*, std::uint32_t> cases[] = {{nullptr, 50}, {"-1", 0}, {"7", 7}, {"250", 100}};
    for (const auto& [text, expected] : cases) {
        receive({Option::integer(53, 2)}, text);
        EXPECT_EQ(settings.maxLazyDroppedStatements, expected);
    }
    receive({Option::integer(53, 0)}, "7");
    EXPECT_EQ(settings.maxLazyDroppedStatements, 0U);
}

TEST_F(ConnectionSettingsTest, TheServersPingTimeCapsTheCommunicationTimeout) {
    const std::tuple<const char*, std::int32_t, std::uint32_t> cases[] = {
        {"0", 30, 120000}, {"60000", 30, 60000}, {"0", 1073742, UINT32_MAX}, {"0", -1, 0}};
    for (const auto& [given, pingTime, expected] : cases) {
        check({{"communicationTimeout", given}});
        receive({Option::integer(56, pingTime)});
        EXPECT_EQ(settings.communicationTimeout, expected);
    }
}

TEST_F(ConnectionSettingsTest, NoLimitIsLeftOverFromTheServerThatWasTriedBefore) {
    check({{"communicationTimeout", "9000"}});
    receive({Option::integer(56, 1), Option::integer(53, 0x400)});
    ASSERT_EQ(settings.communicationTimeout, 4000U);
    ASSERT_FALSE(settings.prefetch);
    settings.setFlagsFromConnectionProperties(false, properties);
    receive({});
    EXPECT_EQ(settings.communicationTimeout, 9000U);
    EXPECT_TRUE(settings.prefetch);
}

TEST_F(ConnectionSettingsTest, IdlePingsRuleOutPrefetchUnlessTheServerTakesBoth) {
    for (const auto& [flags, prefetch] : {std::pair(0, true), std::pair(0x400, false), std::pair(0xC00, true)}) {
        check({});
        receive({Option::integer(53, flags)}, nullptr, 10);
        EXPECT_EQ(settings.prefetch, prefetch);
        EXPECT_EQ(settings.idlePingInterval, flags != 0 ? 10U : 0U);
    }
}

}  // namespace
