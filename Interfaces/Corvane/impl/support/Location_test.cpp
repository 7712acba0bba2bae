#include "Interfaces/Corvane/impl/support/Location.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "testing/failing_allocator.hpp"
#include "testing/printed.hpp"

namespace Corvane {
namespace {

using Communication::Protocol::ServiceType;
using Communication::Protocol::SiteType;
using Communication::Protocol::SMVRRole;
using testing::printed;
using Record = TopologyUpdateRecord;
using Target = SiteTypeReplicaRoleVolumeID;

Record recordOf(std::string_view host, std::int32_t port) {
    Record record;
    record.hostName = host.data();
    record.hostNameLength = static_cast<std::uint32_t>(host.size());
    record.port = port;
    return record;
}

class LocationTest : public testing::Test {
protected:
    testing::FailingAllocator allocator;
};

TEST_F(LocationTest, IsKnownByItsOwnNameAndByTheOneItWasReachedUnder) {
    Location location("DB1.\xC4I", 30015, allocator);
    EXPECT_EQ(location.getHostNameUsedForConnect().view(), "db1.\xC4i");
    EXPECT_TRUE(location.isReachable());
    EXPECT_FALSE(location.siteReplicaVolumeID().isValid());

    location.setNetworkHostName("::1");
    EncodedString text(allocator);
    EXPECT_TRUE(location.getHostPortUsedForConnect(text));
    EXPECT_STREQ(text.buffer(), "[::1]:30015");
    EXPECT_FALSE(location.getTopologyHostPort(text));
    EXPECT_STREQ(text.buffer(), "db1.\xC4i:30015");

    EXPECT_TRUE(location.isSameTarget({"::1", 30015, allocator}));
    EXPECT_TRUE(location.isSameTarget({"db1.\xC4i", 30015, allocator}));
    EXPECT_FALSE(location.isSameTarget({"DB1.\xC4I", 30015, allocator}));
    EXPECT_FALSE(location.isSameTarget({"::1", 30016, allocator}));
}

TEST_F(LocationTest, TakesOverOnlyARecordThatDiffersInWhatCounts) {
    struct Case {
        std::function<void(Record&)> change;
        bool changed;
        const char* afterwards;
    };
    const Case cases[] = {
        {[](Record&) {}, false, "db:1 [alias]"},
        {[](Record& r) { r.isCoordinator = true; }, true, "db:1 [alias]"},
        {[](Record& r) { r.loadFactor = 0.5; }, true, "db:1 [alias]"},
        {[](Record& r) { r.tenantName = "T1", r.tenantNameLength = 1; }, true, "db:1 [alias]"},
        {[](Record& r) { r.webSocketURLPath = "/pq", r.webSocketURLPathLength = 2; }, true, "ws://db:1/p [alias]"},
        {[](Record& r) { r.hostName = "DB"; }, true, "db:1 [alias]"},
        {[](Record& r) { r.hostName = "XY"; }, true, "xy:1"},
        {[](Record& r) { r.port = 2; }, true, "db:2"},
        {[](Record& r) { r.port = 0x10001; }, true, "db:1"},
    };
    for (const Case& row : cases) {
        SCOPED_TRACE(&row - cases);
        Record record = recordOf("db", 1);
        Location location(record, allocator);
        location.setNetworkHostName("alias");
        record.isStandby = true;
        record.serviceType = ServiceType::COMPUTE;
        record.siteType = SiteType::SECONDARY;
        row.change(record);

        EXPECT_EQ(location.update(record), row.changed);
        EXPECT_EQ(printed(location), row.afterwards);
        EXPECT_EQ(location.isStandby(), row.changed);
        EXPECT_EQ(location.serviceType() == ServiceType::COMPUTE, row.changed);
        EXPECT_EQ(location.isCoordinator(), record.isCoordinator);
        EXPECT_EQ(location.loadFactor(), record.loadFactor);
        EXPECT_EQ(location.tenantName().size(), record.tenantNameLength);
        EXPECT_EQ(location.siteType(), SiteType::NONE);
    }
}

TEST_F(LocationTest, ConcurrentReadersSeeHostAndPortOfOneUpdate) {
    const std::string hosts[] = {std::string(100, 'a'), std::string(200, 'b')};
    Location location(hosts[0], 1, allocator);
    const std::jthread writer([&] {
        for (int round = 0; round < 5000; ++round) {
            location.update(recordOf(hosts[round % 2], 1 + round % 2));
        }
    });
    for (int round = 0; round < 2000; ++round) {
        const std::string text = printed(location);
        ASSERT_TRUE(text == hosts[0] + ":1" || text == hosts[1] + ":2") << text;
    }
}

TEST_F(LocationTest, HostPortsAreOrderedByPortFirst) {
    const HostPort ascending[] = {
        {"z", 1, allocator}, {"a", 40000, allocator}, {"ab", 40000, allocator}, {"\xC4", 40000, allocator}};
    for (const HostPort& left : ascending) {
        for (const HostPort& right : ascending) {
            EXPECT_EQ(zemtc::less<HostPort>()(left, right), &left < &right);
            EXPECT_EQ(left == right, &left == &right);
        }
    }
}

TEST_F(LocationTest, TargetsAreOneForEachRoutingKey) {
    zemtc::set<Target> targets(allocator);
    targets.insert({3, SiteType::SECONDARY, SMVRRole::REPLICA, true});
    targets.insert({7, SiteType::NONE, SMVRRole::NONE});
    targets.insert({7, SiteType::PRIMARY, SMVRRole::SOURCE, true});
    targets.insert({4, SiteType::PRIMARY, SMVRRole::REPLICA});
    targets.insert({8, SiteType{9}, SMVRRole{9}});
    targets.insert({});
    EXPECT_EQ(printed(targets),
              "[NO SITE] VOLUME:7, SITE_TYPE:[UNKNOWN] SMVR_ROLE:[UNKNOWN] VOLUME:8, [NOT VALID], "
              "SITE_TYPE:PRIMARY SMVR_ROLE:REPLICA VOLUME:4, "
              "SITE_TYPE:SECONDARY SMVR_ROLE:REPLICA VOLUME:3 [SITE OR ROLE WAS NOT FOUND IN TOPOLOGY]");

    Record record = recordOf("db", 1);
    record.siteReplicaVolumeID = ServerSiteReplicaVolumeID(0x02300005);
    record.siteType = SiteType::SECONDARY;
    record.smvrRole = SMVRRole::REPLICA;
    EXPECT_EQ(Location(record, allocator).routingKey(), 0x10100005U);
}

TEST_F(LocationTest, Prints) {
    EXPECT_EQ(printed(ServerSiteReplicaVolumeID(0x02100005)), "SITE:2 REPLICA:1 VOLUME:5");
    EXPECT_EQ(printed(ServerSiteReplicaVolumeID(0x01000005)), "SITE:1 VOLUME:5");
    for (const std::uint32_t word : {0xFF000001U, 0x00F00001U, 0x000FFFFFU}) {
        EXPECT_EQ(printed(ServerSiteReplicaVolumeID(word)), "[NOT VALID]");
    }
    EXPECT_EQ(printed(HostPort("[::1", 1, allocator)), "");

    const zemtc::vector<zemtc::smart_ptr<Location>> list(
        {zemtc::make_smart<Location>(allocator, "::1", 2, allocator), nullptr}, allocator);
    EXPECT_EQ(printed(list), "[::1]:2, NULL");

    Record record = recordOf(std::string_view("DB1x", 3), -1);
    record.isStandby = true;
    EXPECT_EQ(
        printed(record),
        "TOPOLOGY UPDATE RECORD\n  HOST: DB1\n  PORT: -1\n  ID: [NOT VALID]\n"
        "  SITE TYPE: [NO SITE] SMVR ROLE: [NO SMVR ROLE]\n  COORDINATOR: FALSE\n  STANDBY: TRUE\n  OWN: FALSE\n");
}

}  // namespace
}  // namespace Corvane
