#include "kernel/thr/thr.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "kernel/thr/thr_sync.h"
#include "testing/process_end.hpp"
#include "testing/skip.hpp"

namespace {

template <class Work>
void runOnThreads(int count, Work work) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < count; ++i) {
        threads.emplace_back(work, i);
    }
}

template <class Condition>
void awaitCondition(Condition holds) {
    while (!holds()) {
        std::this_thread::yield();
    }
}

void* giveBack(void* value) {
    return value;
}

void* awaitEvent(void* event) {
    ThrEvtWait(static_cast<ThrEvt*>(event), THR_INFINITE);
    return event;
}

TEST(Unthreaded, ThreadsAreRefusedAndNothingWaits) {
    ThrProcExit();
    ThrId id = 0;
    ThrMtx mutex;
    EXPECT_EQ(ThrCreate(giveBack, nullptr, &id), 8);
    EXPECT_EQ(id, THR_INVALID_ID);
    EXPECT_EQ(ThrMtxInit(&mutex), 0);
    EXPECT_EQ(ThrMtxDelete(&mutex), 8);
    ASSERT_EQ(ThrIProcInit(), 0);
    EXPECT_EQ(ThrMtxDelete(&mutex), 0);

    ThrCS section{};
    EXPECT_EQ(ThrCSUnlock(&section), 0);

    ThrSem semaphore;
    ASSERT_EQ(ThrSemInit(&semaphore, 1), 0);
    EXPECT_EQ(ThrSemDown(&semaphore, 2), 11);
    EXPECT_EQ(ThrSemDown(&semaphore, 1), 0);
    EXPECT_EQ(ThrSemDown(&semaphore, 1), 15);
    EXPECT_EQ(ThrSemDelete(&semaphore), 0);

    ThrRwl lock;
    ASSERT_EQ(ThrRwlInit(&lock), 0);
    EXPECT_EQ(ThrRwlSharedLock(&lock, THR_INFINITE), 0);
    EXPECT_EQ(ThrRwlExclusiveLock(&lock, THR_INFINITE), 15);
    EXPECT_EQ(ThrRwlUnlock(&lock), 0);
    EXPECT_EQ(ThrRwlUnlock(&lock), 9);
    EXPECT_EQ(ThrRwlDelete(&lock), 0);
    EXPECT_FALSE(ThrIsThreaded());
}

class Threaded : public testing::Test {
protected:
    Threaded() {
        ThrProcExit();
        ThrProcInit();
        ThrEvtInit(&event);
        ThrRwlInit(&lock);
    }
    ~Threaded() override {
        EXPECT_EQ(ThrEvtDelete(&event), 0);
        EXPECT_EQ(ThrRwlDelete(&lock), 0);
    }

    ThrEvt event;
    ThrRwl lock;
    ThrId id = THR_INVALID_ID;
    void* value = nullptr;
};

TEST_F(Threaded, UnlockingTooOftenEndsTheProcess) {
    testing::expectProcessEnds({
        {"mutex", "ThrRecMtxUnlock: PANIC: #unlock > #lock, tag: \"mine\"\n",
         [] {
             ThrRecMtx mutex;
             ThrRecMtxInit(&mutex, "mine");
             ThrRecMtxUnlock(&mutex);
         }},
        {"section", "ThrCSUnlock: PANIC: #unlock > #lock, tag: \"not set\"\n",
         [] {
             ThrCS section{};
             ThrCSLock(&section);
             ThrCSUnlock(&section);
             ThrCSUnlock(&section);
         }},
    });
}

TEST_F(Threaded, AThreadIsAliveUntilItEndsAndUnknownOnceJoined) {
    ASSERT_EQ(ThrCreate(awaitEvent, &event, &id), 0);
    EXPECT_EQ(ThrExitCode(id, &value), 1);
    EXPECT_EQ(ThrKill(id, 0), 0);
    EXPECT_EQ(ThrKill(id, -1), testing::onWindows ? 11 : 2);

    ThrEvtSet(&event);
    awaitCondition([&] { return ThrExitCode(id, &value) != 1; });
    EXPECT_EQ(value, &event);
    for (const int rc : {ThrExitCode(id, &value), ThrWait(id, &value), ThrKill(id, 0), ThrDetach(id), ThrCancel(id)}) {
        EXPECT_EQ(rc, 5);
    }
    EXPECT_EQ(ThrExitCode(ThrGetCurrentId(), &value), 1);
    EXPECT_EQ(ThrWait(ThrGetCurrentId(), &value), 13);
}

TEST_F(Threaded, NobodyWaitsForADetachedThread) {
    const ThrAttributes detached{THR_SCOPE_PROCESS, THR_DETACHED, 1};
    ASSERT_EQ(ThrCreate2(&detached, awaitEvent, &event, &id), 0);
    ThrId ended = 0;
    EXPECT_EQ(ThrWait(id, &value), 5);
    EXPECT_EQ(ThrWait(THR_INVALID_ID, &value), 0);
    EXPECT_EQ(ThrWaitAll(&ended, &value), 13);
    EXPECT_EQ(ended, THR_INVALID_ID);

    ThrEvtSet(&event);
    awaitCondition([&] { return ThrKill(id, 0) == 5; });
}

TEST_F(Threaded, ACancelledWaiterIsForgottenAndLeavesTheEventUsable) {
    testing::skipOnWindows("no cancellation of threads");
    static std::atomic<bool> ended;
    static ThrKey key = THR_INVALID_KEY;
    ASSERT_EQ(ThrKeyGet(&key, [](void*) { ended = true; }), 0);
    const ThrStart waiter = [](void* event) { return ThrKeyVarSet(&key, event) == 0 ? awaitEvent(event) : nullptr; };
    ASSERT_EQ(ThrCreate(waiter, &event, &id), 0);

    EXPECT_EQ(ThrCancel(id), 0);
    EXPECT_EQ(ThrWait(id, &value), 5);
    awaitCondition([] { return ended.exchange(false); });
    EXPECT_EQ(ThrEvtSet(&event), 0);
    ThrKeyDel(&key);
}

TEST_F(Threaded, WaitingForAnyGivesTheOneThatEnded) {
    ThrId quick;
    ASSERT_EQ(ThrCreate(awaitEvent, &event, nullptr), 0);
    ASSERT_EQ(ThrCreate(giveBack, &quick, &quick), 0);
    EXPECT_EQ(ThrWaitAll(&id, &value), 0);
    EXPECT_EQ(id, quick);
    EXPECT_EQ(value, &quick);

    ASSERT_EQ(ThrCreate([](void*) -> void* { ThrExit(nullptr); }, nullptr, nullptr), 0);
    ThrEvtSet(&event);
    EXPECT_EQ(ThrWait(THR_INVALID_ID, &value), 0);
    EXPECT_EQ(value, &event);
}

TEST_F(Threaded, OnlyOneThreadWaitsForAll) {
    ThrCleanup();
    ASSERT_EQ(ThrCreate(awaitEvent, &event, nullptr), 0);
    std::atomic<int> sum = 0;
    runOnThreads(2, [&](int) {
        sum += ThrWait(THR_INVALID_ID, nullptr);
        ThrEvtSet(&event);
    });
    EXPECT_EQ(sum, 13);
}

TEST_F(Threaded, AnEventStaysSetUntilItIsCleared) {
    EXPECT_EQ(ThrEvtWaitReset(&event, 0), 15);
    EXPECT_EQ(ThrEvtWait(&event, 5), 15);
    ThrEvtSet(&event);
    EXPECT_EQ(ThrEvtWait(&event, 0), 0);
    EXPECT_EQ(ThrEvtWaitReset(&event, THR_INFINITE), 0);
    EXPECT_EQ(ThrEvtWait(&event, 0), 15);
}

TEST_F(Threaded, ConcurrentThreadsShareAZeroedSectionACounterAndAKey) {
    ThrCS section{};
    EXPECT_EQ(ThrCSUnlock(&section), 8);
    ThrKey key = THR_INVALID_KEY;
    int guarded = 0;
    int64_t counter = 0;
    runOnThreads(4, [&](int own) {
        EXPECT_EQ(ThrKeyVarSet(&key, &own), 0);
        for (int i = 0; i < 1000; ++i) {
            ThrCSLock(&section);
            ThrCSLock(&section);
            ThrCSUnlock(&section);
            ++guarded;
            ThrCSUnlock(&section);
            ThrVarIncrement(&counter);
        }
        EXPECT_EQ(ThrKeyVarGet(&key), &own);
    });
    EXPECT_EQ(guarded, 4000);
    EXPECT_EQ(ThrVarDecrement(&counter), 3999);
    EXPECT_EQ(ThrCSInit2(&section, "again"), 3);
    EXPECT_EQ(ThrCSDelete(&section), 0);
    EXPECT_EQ(ThrKeyGet(&key, nullptr), 3);
    EXPECT_EQ(ThrKeyDel(&key), 0);
    EXPECT_EQ(ThrKeyDel(&key), 2);
}

TEST_F(Threaded, ConcurrentWaitersLoseNoUnitOfASemaphore) {
    ThrSem semaphore;
    ThrSemInit(&semaphore, 0);
    runOnThreads(5, [&](int own) {
        for (int i = 0; i < 500; ++i) {
            EXPECT_EQ(own == 4 ? ThrSemUp(&semaphore, 4) : ThrSemDown(&semaphore, 1), 0);
        }
    });
    EXPECT_EQ(semaphore.count, 0);
    ThrSemDelete(&semaphore);
}

TEST_F(Threaded, ConcurrentReadersNeverSeeAWriterAtWork) {
    int first = 0;
    int second = 0;
    runOnThreads(6, [&](int own) {
        for (int i = 0; i < 500; ++i) {
            const bool writes = own < 2;
            ASSERT_EQ((writes ? ThrRwlExclusiveLock : ThrRwlSharedLock)(&lock, THR_INFINITE), 0);
            EXPECT_EQ(first, second);
            if (writes) {
                second = ++first;
            }
            ThrRwlUnlock(&lock);
        }
    });
    EXPECT_EQ(first, 1000);
}

TEST_F(Threaded, ReadersWaitBehindAWriterUntilItGivesUp) {
    ASSERT_EQ(ThrRwlSharedLock(&lock, 0), 0);
    std::atomic<bool> heldBack = false;
    std::jthread writer([&] {
        while (!heldBack) {
            EXPECT_EQ(ThrRwlExclusiveLock(&lock, 50), 15);
        }
    });
    while (ThrRwlSharedLock(&lock, 0) == 0) {
        ThrRwlUnlock(&lock);
    }
    heldBack = true;
    EXPECT_EQ(ThrRwlSharedLock(&lock, THR_INFINITE), 0);
}

TEST(Registry, ForgetsAForeignThreadThatInitialisedItAndHasEnded) {
    ThrProcExit();
    ThrId gone = THR_INVALID_ID;
    std::jthread([&] {
        ThrProcInit();
        gone = ThrGetCurrentId();
    }).join();
    EXPECT_EQ(ThrKill(gone, 0), 5);
    EXPECT_EQ(ThrWaitAll(nullptr, nullptr), 13);
}

TEST(Texts, TellWhatWentWrong) {
    EXPECT_STREQ(ThrErrToStr(15), "Operation timed out.");
    EXPECT_STREQ(ThrErrToStr(16), "Error code not defined by the thread library.");
    EXPECT_STREQ(ThrErrToStr(-1), ThrErrToStr(16));

    char text[30];
    EXPECT_STREQ(ThrStrError(ENOENT, text, sizeof text), "No such file or directory");
    EXPECT_STREQ(ThrStrError(EAGAIN, text, sizeof text), "(11) - error text too long");
    EXPECT_STREQ(ThrStrError(9999, text, sizeof text), "(9999) - illegal errno");
}

}  // namespace
