// What the client makes of host lists and topologies, without a connection.
#include <gmock/gmock.h>

#include "Interfaces/Corvane/impl/connection/BackOffTimer.hpp"
#include "Interfaces/Corvane/impl/connection/RoutingInfo.hpp"
#include "Interfaces/Corvane/impl/connection/TopologyReader.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectProperties.hpp"
#include "Interfaces/Corvane/impl/transport/LocationManager.hpp"
#include "protocol/Packet.hpp"
#include "protocol/RoutingParts.hpp"
#include "testing/network_runtime.hpp"
#include "testing/printed.hpp"

namespace {

using namespace Corvane;
using namespace testing;
using Communication::Protocol::DistributionMode;
using Communication::Protocol::ServiceType;
using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;
using Record = TopologyUpdateRecord;

Record server(std::string_view host, std::uint32_t id, SiteType siteType = SiteType::NONE,
              SMVRRole role = SMVRRole::NONE) {
    Record record;
    record.hostName = host.data();
    record.hostNameLength = static_cast<std::uint32_t>(host.size());
    record.port = 1;
    record.siteReplicaVolumeID = ServerSiteReplicaVolumeID(id);
    record.siteType = siteType;
    record.smvrRole = role;
    return record;
}

Record with(bool Record::*flag, Record record) {
    record.*flag = true;
    return record;
}

std::string hostsOf(const LocationList& locations) {
    std::string hosts;
    for (const auto& location : locations) {
        hosts.append(hosts.empty() ? "" : " ").append(location->getHostNameUsedForConnect().view());
    }
    return hosts;
}

class TopologyTest : public Test {
protected:
    TopologyRecords recordsOf(const std::vector<Record>& records) {
        TopologyRecords result(allocator);
        for (const Record& record : records) {
            result.push_back(record);
        }
        return result;
    }

    /// Returns "changed", "same" or why the records are refused.
    std::string apply(const std::vector<Record>& records) {
        bool bad = false;
        bool report = false;
        const char* message = nullptr;
        const bool changed = system.addOrUpdateTopology(recordsOf(records), given, bad, report, message, nullptr);
        return bad ? message : changed ? "changed" : "same";
    }

    std::string connectList(const char* hosts, DistributionMode mode, bool zulm = false) {
        LocationList list(allocator);
        EXPECT_TRUE(manager.parseLocations(list, zemtc::string(hosts, allocator), nullptr));
        system.getLocations(list, mode, SiteType::NONE, zulm, nullptr);
        return hostsOf(list);
    }

    NetworkRuntime runtime;
    zemtc::allocator& allocator = runtime.allocator;
    LocationManager manager{runtime};
    SystemInfo system{&manager, allocator};
    const zemtc::smart_ptr<Location> given = zemtc::make_smart<Location>(allocator, "given", 1, allocator);
};

TEST_F(TopologyTest, ParsesHostLists) {
    const std::pair<const char*, const char*> cases[] = {
        {"A:1;b:2", "a b"},  {"a:1, \tb:2,", "a b"}, {"a:1,x,[::1]:2", "a ::1"}, {"a:1;db", "refused"},
        {"/a:1", "refused"}, {"", "refused"},        {"a:65536", "refused"},
    };
    for (const auto& [text, hosts] : cases) {
        LocationList list(allocator);
        EXPECT_EQ(manager.parseLocations(list, zemtc::string(text, allocator), nullptr) ? hostsOf(list) : "refused",
                  hosts)
            << text;
    }
}

TEST_F(TopologyTest, RefusesRecordsThatContradictEachOther) {
    const auto replica = [](std::uint32_t number, SMVRRole role) {
        return server("a", number << 20 | 5, SiteType::NONE, role);
    };
    const std::pair<std::vector<Record>, const char*> cases[] = {
        {{with(&Record::isOwn, server("a", 1)), with(&Record::isOwn, server("b", 2))}, "multiple own records"},
        {{server("a", 0xFFFFF)}, "invalid SiteReplicaVolumeID"},
        {{server("a", 5), server("b", 5)}, "duplicate SiteReplicaVolumeID"},
        {{server("a", 0), server("b", 0)}, "changed"},
        {{server("a", 1, SiteType::PRIMARY), server("b", 2, SiteType::SECONDARY)}, "multiple siteTypes"},
        {{}, "1 or 2 unique site ids"},
        {{server("a", 0x01000001), server("b", 0x02000001, SiteType::SECONDARY)}, "NOT Primary and Secondary"},
        {{replica(0, SMVRRole::SOURCE), replica(1, SMVRRole::REPLICA), replica(2, SMVRRole::REPLICA)}, "more than two"},
        {{replica(0, SMVRRole::SOURCE), replica(1, SMVRRole::SOURCE)}, "not Source and Replica"},
        {{replica(0, SMVRRole::SOURCE), replica(1, SMVRRole::REPLICA)}, "changed"},
    };
    for (const auto& [records, verdict] : cases) {
        EXPECT_THAT(apply(records), HasSubstr(verdict));
    }
}

TEST_F(TopologyTest, KeepsLivingServersAndTheNameUnderWhichItReachedItsOwn) {
    Record own = with(&Record::isOwn, server("a", 0x01000001, SiteType::PRIMARY));
    Record other = server("b", 0x02000001, SiteType::SECONDARY);
    EXPECT_EQ(apply({own, other, server("c", 0x01000002, SiteType::PRIMARY)}), "changed");
    EXPECT_EQ(apply({own, other}), "changed");
    EXPECT_EQ(apply({own, other}), "same");
    own.serviceType = ServiceType::NAME;
    EXPECT_EQ(apply({own, other}), "changed");
    EXPECT_EQ(hostsOf(system.locations()), "given b");

    std::swap(own.siteType, other.siteType);
    EXPECT_EQ(apply({own, other}), "changed");
    EXPECT_EQ(hostsOf(system.locations()), "given b");
    EXPECT_THAT(printed(system), ContainsRegex("\n  S    1    N   0         1           1    NAME a\\(given\\) 0x"));
}

TEST_F(TopologyTest, OrdersTheServersOfAConnect) {
    apply({server("a", 1), with(&Record::isStandby, server("s", 0)), with(&Record::isCoordinator, server("c", 2)),
           server("d", 3)});
    EXPECT_EQ(connectList("d:1", DistributionMode::OFF), "d");
    EXPECT_EQ(connectList("d:1", DistributionMode::OFF, /*zulm=*/true), "c d s");
    for (const char* const hosts : {"d a c s", "a c s d", "c s d a", "d a c s", "a c s d"}) {
        EXPECT_EQ(connectList("d:1", DistributionMode::CONNECTION), hosts);
    }
    manager.addUnreachable({"x", 1, allocator}, nullptr);
    EXPECT_EQ(connectList("s:1,x:1,d:1", DistributionMode::OFF), "d x s");
}

TEST_F(TopologyTest, KnowsASystemOnceAndForgetsItsServersWhenAnotherDatabaseAnswers) {
    const std::uint32_t index = manager.addSystem(given, nullptr);
    EXPECT_EQ(manager.addSystem(given, nullptr), index);
    const auto hostsAfter = [&](const char* sid, const char* host) {
        const EncodedString name(sid, Corvane_StringEncodingType::Ascii, allocator);
        bool bad = false;
        bool report = false;
        const char* message = nullptr;
        manager.addOrUpdateTopology(index, recordsOf({server(host, 1)}), given, &name, bad, report, message, nullptr);
        LocationList locations(allocator);
        manager.getAllLocations(index, locations);
        return hostsOf(locations);
    };
    EXPECT_EQ(hostsAfter("ONE", "a"), "a");
    EXPECT_EQ(hostsAfter("TWO", "b"), "");
    EXPECT_EQ(hostsAfter("TWO", "b"), "b");
}

TEST_F(TopologyTest, TakesOnlyAddressesThatCanChangeNothingElse) {
    const std::pair<const char*, bool> cases[] = {
        {"ws://h:1/p", true},      {"ws://h/encrypt=false&x=:1/p", false},
        {"ws://h:1/p q", false},   {"ws://h:1/p\r\nA:", false},
        {"ws://h\r\n:1/p", false}, {"h:1", false},
    };
    for (const auto& [address, usable] : cases) {
        Record record = server(address, 1);
        EXPECT_EQ(TopologyReader({.webSocket = true}, allocator, nullptr).validateAndUpdateTopologyRecord(record),
                  usable)
            << address;
    }
}

TEST_F(TopologyTest, RemarksAreFewAndForgottenWhenTheyDoNotFit) {
    namespace Protocol = Communication::Protocol;
    RoutingInfo remarks(allocator, nullptr);
    for (const char letter : std::string_view("aabcdef")) {
        remarks.add(RoutingInfo::Type::GENERAL_ROUTING_REASON, std::string(100, letter).c_str(), false);
    }
    const auto sendIn = [&](std::uint32_t size) {
        std::vector<std::uint64_t> buffer(size / sizeof(std::uint64_t));
        Protocol::RequestPacket packet(reinterpret_cast<Protocol::RawPacket*>(buffer.data()));
        packet.reset(size);
        Protocol::RequestSegment segment = packet.addSegment(Protocol::MessageTypeEnum::EXECUTE);
        return remarks.addRoutingInfoPart(segment, remarks, remarks.diagnostics());
    };
    EXPECT_EQ(sendIn(4096), CORVANE_OK);
    ASSERT_EQ(remarks.list().size(), 5U);
    EXPECT_EQ(remarks.list().back().text.view(), std::string(100, 'e'));
    EXPECT_EQ(sendIn(256), CORVANE_BUFFER_FULL);
    EXPECT_EQ(sendIn(256), CORVANE_OK);
}

TEST_F(TopologyTest, ThePauseAfterAFailureDoublesUpToItsLimit) {
    ConnectProperties properties(allocator);
    properties.put("statementRoutingBackoffMin", "4");  // too short, so both limits are the defaults
    properties.put("statementRoutingBackoffMax", "100");
    BackOffTimer timer(properties, BackOffTimer::RoutingType::Statement);
    EXPECT_TRUE(timer.isRetryOk(1));
    for (const std::uint64_t seconds : {60, 120, 240, 480, 960, 1920, 3600, 3600}) {
        timer.backOff(1);
        EXPECT_FALSE(timer.isRetryOk(1 + seconds * 1000));
        EXPECT_TRUE(timer.isRetryOk(2 + seconds * 1000));
    }
    timer.reset();
    timer.backOff(1);
    EXPECT_TRUE(timer.isRetryOk(60'002));
}

}  // namespace
