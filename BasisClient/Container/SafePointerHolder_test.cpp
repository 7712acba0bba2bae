#include "BasisClient/Container/SafePointerHolder.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

namespace ContainerClient {
namespace {

// A user who saw an object may be counted only when that is gone, just while a further reset finds none.
TEST(SafePointerHolder, ConcurrentUsersNeverMeetAnObjectThatWasTakenOut) {
    SafePointerHolder<std::atomic<bool>> holder;
    std::atomic<bool> isInside = false;
    const auto use = [&holder](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            if (const auto object = holder.get()) {
                ASSERT_TRUE(*object);
            }
        }
    };
    std::jthread users[7];
    std::ranges::generate(users, [&] { return std::jthread(use); });
    for (int round = 0; round < 100'000; ++round) {
        isInside = true;
        ASSERT_EQ(holder.exchange(&isInside), nullptr);
        ASSERT_EQ(holder.reset(), &isInside);
        isInside = false;
        for (int again = 0; again < 5; ++again) {
            ASSERT_EQ(holder.reset(), nullptr);
        }
    }
}

}  // namespace
}  // namespace ContainerClient
