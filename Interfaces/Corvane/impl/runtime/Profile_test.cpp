#include "Interfaces/Corvane/impl/runtime/Profile.hpp"

#include <gtest/gtest.h>

#include "testing/threads.hpp"

namespace {

using namespace Corvane;

constexpr std::size_t REQUESTS = 6;

struct FakeConnection final : ProfileSource {
    void submitProfile(ProfileCounters& sums) override {
        counters.submitTo(sums);
        sums.add(ProfileCounters::CONNECTIONS);
    }

    ProfileCounters counters;
};

struct FakeEnvironment final : ProfileSource {
    void submitProfile(ProfileCounters& sums) override {
        profile.collectCounters();
        profile.submitCounters(sums);
    }

    EnvironmentProfile profile;
};

class Profiles : public testing::Test {
protected:
    Profiles() {
        environments.append(environment);
        environment.profile.attach(&connections);
        connections.append(first);
        connections.append(second);
    }

    std::pair<int, int> collected() {
        profile.collect();
        return {profile.getCounter(REQUESTS), profile.getCounter(ProfileCounters::CONNECTIONS)};
    }

    ProfileList<ProfileSource> environments;
    ProfileList<ProfileSource> connections;
    FakeEnvironment environment;
    FakeConnection first;
    FakeConnection second;
    Profile profile{environments};
};

TEST_F(Profiles, SumCountsOnceAndRestartTheGauges) {
    first.counters.add(REQUESTS, 3);
    second.counters.add(REQUESTS);
    EXPECT_EQ(collected(), std::pair(4, 2));
    EXPECT_EQ(collected(), std::pair(4, 2));

    second.counters.add(REQUESTS);
    connections.remove(first);
    profile.reset();
    EXPECT_EQ(collected(), std::pair(0, 1));

    environments.remove(environment);
    EXPECT_EQ(collected(), std::pair(0, 1));
    EXPECT_EQ(profile.getCounter(50), 0U);
}

TEST_F(Profiles, ConcurrentCountingAndCollectingLoseNothing) {
    testing::onThreads(4, [&](int index) {
        for (int round = 0; round < 2000; ++round) {
            if (index < 2) {
                first.counters.add(REQUESTS);
            } else {
                profile.collect();
            }
        }
    });
    EXPECT_EQ(collected(), std::pair(4000, 2));
}

}  // namespace
