// Condition variables, events, semaphores and barriers.
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <csignal>
#include <cstdint>
#include <memory>
#include <thread>

#include "BasisClient/Container/FastRegistryLock.hpp"
#include "BasisClient/Synchronization/Barrier.hpp"
#include "BasisClient/Synchronization/CondVariable.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/Semaphore.hpp"
#include "BasisClient/Synchronization/impl/Deadline_posix.hpp"
#include "testing/process_end.hpp"
#include "testing/threads.hpp"

namespace SynchronizationClient {
namespace {

using ContainerClient::impl::FastRegistryLockEvent;
using testing::onAnotherThread;
using testing::onThreads;
using testing::timesOut;
using testing::yieldUntil;

constexpr bool AUTO_RESET = true;
constexpr bool MANUAL_RESET = false;

/// An action that calls `operations` in turn on a new barrier.
template <class... Operations>
auto onABarrier(Operations... operations) {
    return [=] {
        Barrier barrier;
        (operations(barrier), ...);
    };
}

TEST(WaitingDeathTest, MisuseEndsTheProcess) {
    const auto signal = [](Barrier& barrier) { barrier.signal(); };
    const auto wait = [](Barrier& barrier) { barrier.wait(); };
    const auto reset = [](Barrier& barrier) { barrier.resetForReuse(); };
    const auto waitElsewhere = [](Barrier& barrier) {
        std::thread([&] { barrier.wait(); }).detach();
        yieldUntil([&] { return barrier.isInUse(); });
    };
    testing::expectProcessEnds({
        {"wait without the system mutex", "mutex.m_lockCount != 0 && mutex.m_pOwner == ",
         [] {
             SystemMutex mutex;
             SystemCondVariable().timedWait(mutex, 1);
         }},
        {"wait without the mutex", " not locked but expected with 0x",
         [] {
             Mutex mutex;
             CondVariable().wait(mutex);
         }},
        {"destroyed with a waiter", "1 waiters left on the condvar 0x",
         [] {
             Mutex mutex;
             CondVariable condition;
             std::atomic<bool> locked = false;
             std::thread([&] {
                 for (mutex.lock(), locked = true;;) {
                     condition.wait(mutex);
                 }
             }).detach();
             yieldUntil([&] { return locked.load(); });
             mutex.lock();
         }},
        {"signal no units", "count > 0", [] { Semaphore().signal(0); }},
        {"more units than the system counts",
         "Error in SystemSemaphore init: rc=" +
             std::string(testing::onWindows ? "87: Invalid parameter" : "22: Invalid argument"),
         [] { const SystemSemaphore semaphore(std::uint64_t{1} << 32); }},
        {"barrier signalled twice",
         "Invalid use of barrier: signaled twice, context 0x0000000000000001 (<signal_before_wait>)",
         onABarrier(signal, signal)},
        {"barrier waited for twice", "already waited, context 0x0000000000000002 (<signal_and_waited>)",
         onABarrier(signal, wait, wait)},
        {"barrier reset under its waiter", "(<SYSTEM>)", onABarrier(waitElsewhere, reset)},
        {"barrier reset with its signal", "cannot be reset while being used", onABarrier(signal, reset)},
        {"registry event set twice", " state, expected unset or set barrier, found cleaned barrier",
         [] {
             FastRegistryLockEvent event;
             event.setBarrier();
             event.setBarrier();
         }},
    });
}

TEST(Deadline, CarriesIntoTheSecondsAndTakesAnyTimeOut) {
    struct {
        long nanoseconds;
        std::uint64_t timeout;
        timespec expected;
    } const cases[] = {
        {800'000'000, 1'500'000, {102, 300'000'000}},
        {999'999'000, 1, {101, 0}},
        {999'998'999, 1, {100, 999'999'999}},
        {999'999'999, UINT64_MAX, {18'446'744'073'810, 551'614'999}},
    };
    for (const auto& [nanoseconds, timeout, expected] : cases) {
        const timespec deadline = impl::addMicroseconds({100, nanoseconds}, timeout);
        EXPECT_EQ(deadline.tv_sec, expected.tv_sec) << timeout;
        EXPECT_EQ(deadline.tv_nsec, expected.tv_nsec) << timeout;
    }
}

template <class Pair>
struct Condition : testing::Test {
    typename Pair::first_type mutex;
    typename Pair::second_type changed;
};
using Conditions = testing::Types<std::pair<SystemMutex, SystemCondVariable>, std::pair<Mutex, CondVariable>>;
TYPED_TEST_SUITE(Condition, Conditions);

TYPED_TEST(Condition, AWaiterGivesUpTheMutexAndGetsItBackAtItsDepth) {
    auto& mutex = this->mutex;
    auto& changed = this->changed;
    mutex.lock();
    mutex.lock();
    changed.signal();
    EXPECT_TRUE(timesOut([&](auto timeout) { return changed.timedWait(mutex, timeout); }));

    for (const std::uint64_t timeout : {std::uint64_t{0}, UINT64_MAX}) {
        bool done = false;
        const std::jthread signaller([&] {
            const LockedScope scope(mutex);
            done = true;
            changed.signal();
        });
        while (!done) {
            EXPECT_FALSE(changed.timedWait(mutex, timeout));
        }
    }
    mutex.unlock();
    EXPECT_FALSE(onAnotherThread([&] { return mutex.tryLock(); }));
    mutex.unlock();
}

TYPED_TEST(Condition, ConcurrentWaitersMissNoTurn) {
    constexpr int THREADS = 4;
    int turn = 0;
    onThreads(THREADS, [&](int index) {
        for (int round = 0; round < 100; ++round) {
            const LockedScope scope(this->mutex);
            while (turn % THREADS != index) {
                this->changed.wait(this->mutex);
            }
            ++turn;
            this->changed.broadcast();
        }
    });
    EXPECT_EQ(turn, THREADS * 100);
}

TEST(CondVariable, AWaiterThatWakesWhileTheMutexIsDetachedWaitsForIt) {
    Mutex mutex;
    CondVariable changed;
    std::atomic<bool> locked = false;
    bool done = false;
    const std::jthread waiter([&] {
        const LockedScope scope(mutex);
        locked = true;
        while (!done) {
            changed.timedWait(mutex, 1);
        }
    });
    yieldUntil([&] { return locked.load(); });

    for (int round = 0; round < 10; ++round) {
        const LockedScope scope(mutex);
        mutex.detachFromCurrentContext();
        SystemEvent(AUTO_RESET, false).timedWait(1000);  // the waiter's time runs out meanwhile
        mutex.attachToCurrentContext();
    }
    const LockedScope scope(mutex);
    done = true;
}

TEST(SystemEvent, TellsWhetherItChangedAndResetsAsItsKindSays) {
    SystemEvent manual(MANUAL_RESET, false);
    EXPECT_FALSE(manual.reset());
    EXPECT_TRUE(timesOut([&](auto timeout) { return manual.timedWait(timeout); }));
    EXPECT_TRUE(manual.set());
    EXPECT_FALSE(manual.set());
    manual.wait();
    EXPECT_TRUE(manual.reset());
    manual.set();
    manual.waitReset();
    EXPECT_FALSE(manual.isSet());

    SystemEvent automatic(AUTO_RESET, true);
    EXPECT_FALSE(automatic.timedWait(1));
    EXPECT_FALSE(automatic.isSet());
}

TEST(SystemEvent, ReleasesAllConcurrentWaitersOrOneForEachSet) {
    SystemEvent all(MANUAL_RESET, false);
    SystemEvent one(AUTO_RESET, false);
    Semaphore passed;
    const auto wait = [&](std::uint64_t timeout) {
        EXPECT_FALSE(all.timedWait(timeout));
        passed.signal();
        EXPECT_FALSE(one.timedWait(timeout));
        passed.signal();
    };
    const std::jthread withoutLimit(wait, 0);
    const std::jthread withTheLargestLimit(wait, UINT64_MAX);
    const auto nobodyPasses = [&] { return passed.timedWait(1, 5000); };

    EXPECT_TRUE(nobodyPasses());
    all.set();
    passed.wait(2);
    for (int waiter = 0; waiter < 2; ++waiter) {
        EXPECT_TRUE(nobodyPasses());
        one.set();
        passed.wait();
    }
}

TEST(Semaphores, TakeAllUnitsOrNone) {
    SystemTimedSemaphore system(2);
    EXPECT_FALSE(system.tryWait(3));
    EXPECT_TRUE(timesOut([&](auto timeout) { return system.timedWait(timeout, 3); }));
    EXPECT_FALSE(system.isInUse());
    EXPECT_TRUE(system.tryWait(2));
    EXPECT_TRUE(system.isInUse());

    Semaphore named(Semaphore::StatsSpec(), 2);
    EXPECT_TRUE(timesOut([&](auto timeout) { return named.timedWait(3, timeout); }));
    named.signal(2);
    EXPECT_FALSE(named.timedWait(4, 1));
    EXPECT_FALSE(named.tryWait());
}

#ifndef _WIN32
TEST(Semaphores, WaitOnAfterASignalHandlerHasRun) {
    struct sigaction interrupting {};
    struct sigaction previous {};
    interrupting.sa_handler = [](int) {};
    ::sigaction(SIGUSR1, &interrupting, &previous);

    SystemTimedSemaphore semaphore;
    std::atomic<bool> timedOut = false;
    std::thread waiter([&] {
        EXPECT_TRUE(timesOut([&](auto timeout) { return semaphore.timedWait(timeout); }));
        timedOut = true;
        semaphore.wait();
    });
    for (int sinceTimeOut = 0; sinceTimeOut < 20; sinceTimeOut += timedOut ? 1 : 0) {
        ::pthread_kill(waiter.native_handle(), SIGUSR1);
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    semaphore.signal();
    waiter.join();
    EXPECT_FALSE(semaphore.tryWait());
    ::sigaction(SIGUSR1, &previous, nullptr);
}
#endif

TEST(Semaphores, LoseNoUnitToConcurrentTimeOuts) {
    SystemTimedSemaphore semaphore(3);
    std::atomic<int> inUse = 0;
    onThreads(4, [&](int index) {
        const int units = 1 + index % 2;
        for (int round = 0; round < 1000; ++round) {
            if (round % 2 == 0 ? semaphore.tryWait(units) : !semaphore.timedWait(20, units)) {
                EXPECT_LE(inUse += units, 3);
                inUse -= units;
                semaphore.signal(units);
            }
        }
    });
    EXPECT_TRUE(semaphore.tryWait(3));
    EXPECT_FALSE(semaphore.tryWait());
}

TEST(BinarySemaphore, ClosesOnlyBehindThoseWhoReset) {
    BinarySemaphore gate(BinarySemaphore::StatsSpec(), true);
    gate.wait();
    EXPECT_TRUE(gate.tryWait());
    EXPECT_TRUE(gate.tryWaitReset());
    EXPECT_FALSE(gate.tryWaitReset());
    EXPECT_TRUE(timesOut([&](auto timeout) { return gate.timedWait(timeout); }));
    EXPECT_TRUE(timesOut([&](auto timeout) { return gate.timedWaitReset(timeout); }));

    const std::jthread opener([&] { gate.open(); });
    gate.waitReset();
    EXPECT_FALSE(gate.tryWait());
}

TEST(Barriers, CanBeUsedAgainAfterASignalThatCameFirst) {
    Barrier barrier;
    FastRegistryLockEvent event;
    for (int round = 0; round < 2; ++round) {
        barrier.signal();
        barrier.wait();
        barrier.resetForReuse();
        event.setBarrier();
        event.waitOnBarrier();
    }
    EXPECT_EQ(barrier.getCurrentContextPtr(), nullptr);
}

/// A waiter frees a new `Signal` as soon as it has passed, while the other thread may still be inside `signal`.
template <class Signal>
void freeRightAfterWaiting(auto make, auto signal, auto wait) {
    constexpr int ROUNDS = 500;
    std::atomic<Signal*> offered = nullptr;
    int message = 0;
    const std::jthread signaller([&] {
        for (int round = 1; round <= ROUNDS; ++round) {
            yieldUntil([&] { return offered != nullptr; });
            message = round;
            signal(*offered.exchange(nullptr));
        }
    });
    for (int round = 1; round <= ROUNDS; ++round) {
        const std::unique_ptr<Signal> object = make();
        offered = object.get();
        wait(*object);
        EXPECT_EQ(message, round);
    }
}

TEST(HandOffs, AConcurrentSignallerTouchesNothingAfterTheWakeUp) {
    freeRightAfterWaiting<SimpleSystemEvent>([] { return std::make_unique<SimpleSystemEvent>(MANUAL_RESET, false); },
                                             [](auto& event) { event.set(); }, [](auto& event) { event.wait(); });
    freeRightAfterWaiting<Barrier>([] { return std::make_unique<Barrier>(); }, [](auto& barrier) { barrier.signal(); },
                                   [](auto& barrier) { barrier.wait(); });
    freeRightAfterWaiting<FastRegistryLockEvent>([] { return std::make_unique<FastRegistryLockEvent>(); },
                                                 [](auto& event) { event.setBarrier(); },
                                                 [](auto& event) { event.waitOnBarrier(); });
}

}  // namespace
}  // namespace SynchronizationClient
