// Threads, contexts, once-only initialisation and sleeping.
#include "BasisClient/Execution/Thread.hpp"

#include <gmock/gmock.h>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <functional>
#include <latch>
#include <mutex>
#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <thread>

#include "BasisClient/ErrorCodes.hpp"
#include "BasisClient/Execution/RunOnce.hpp"
#include "testing/process_end.hpp"
#include "testing/process_resources.hpp"
#include "testing/recorded_topics.hpp"
#include "testing/skip.hpp"
#include "testing/threads.hpp"
#include "zemt/stdexcept.hpp"

namespace ExecutionClient {
namespace {

using testing::onAnotherThread;
using testing::onThreads;
using testing::yieldUntil;

/// Runs a function and counts how often it is told to destroy itself.
class TestThread : public Thread {
public:
    using Body = std::function<bool(void*& exitValue)>;

    TestThread(const char* name, Body body) : Thread(name), m_body(std::move(body)) {}
    explicit TestThread(std::function<void()> action = [] {})
        : TestThread("test", [action](void*&) { return action(), true; }) {}

    /// The exit value.
    void* finish() {
        void* exitValue = this;
        EXPECT_TRUE(join(exitValue));
        return exitValue;
    }

    void* runToTheEnd() {
        EXPECT_TRUE(start());
        return finish();
    }

    std::atomic<int> destroyed = 0;

private:
    bool run(void*& exitValue) override { return m_body(exitValue); }
    void destroyObject() override { ++destroyed; }

    Body m_body;
};

/// Frees itself, and then counts `living` down.
class SelfFreeingThread final : public Thread {
public:
    SelfFreeingThread(std::atomic<int>& living, std::function<void()> action)
        : Thread("self-freeing"), m_living(living), m_action(std::move(action)) {
        ++m_living;
    }

private:
    bool run(void*&) override { return m_action(), true; }

    void destroyObject() override {
        std::atomic<int>& living = m_living;
        delete this;
        --living;
    }

    std::atomic<int>& m_living;
    std::function<void()> m_action;
};

/// Calls `action` among the thread-specific destructors of each thread that calls `arm`, after the library's own.
class AtThreadEnd {
public:
    explicit AtThreadEnd(std::function<void()> action) : m_action(std::move(action)) {
        ::pthread_key_create(&m_key, [](void* self) { static_cast<AtThreadEnd*>(self)->m_action(); });
    }
    ~AtThreadEnd() { ::pthread_key_delete(m_key); }

    void arm() { ::pthread_setspecific(m_key, this); }

private:
    pthread_key_t m_key{};
    std::function<void()> m_action;
};

struct Attachment : ContextObject {
    explicit Attachment(std::function<void()> action) : atEnd(std::move(action)) {}
    ~Attachment() override { atEnd(); }

    std::function<void()> atEnd;
};

std::string nameInProcessList(const Thread& thread) {
    return testing::nameOfThread(thread.getContextID());
}

void blockForever() {
    std::latch(1).wait();
}

std::function<void()> onAThread(std::function<void()> action) {
    return [action] { TestThread(action).runToTheEnd(); };
}

TEST(ThreadDeathTest, MisuseAndEscapingExceptionsEndTheProcess) {
    testing::expectProcessEnds({
        {"join itself", "Thread join error: possible deadlock; getCurrentThreadID() != m_threadID",
         onAThread([] { static_cast<TestThread*>(Thread::selfPtr())->finish(); })},
        {"join when detached", "Thread join error: thread is detached; m_detached == 0",
         [] {
             TestThread thread(blockForever);
             thread.start(Thread::Detached);
             thread.finish();
         }},
        {"destroyed without a join", "Thread handle is not null ",
         [] {
             TestThread thread;
             thread.start();
             yieldUntil([&] { return !thread.isAlive(); });
         }},
        {"started again", "Context state should be initialized or terminated but is Terminated.",
         [] {
             TestThread thread;
             thread.runToTheEnd();
             thread.start();
         }},
        {"the state of another context", "context.isCurrentExecutionContext()",
         [] {
             TestThread thread;
             const ContextStateScope scope(thread, ContextState::NetworkRead);
         }},
        {"a context used in its destruction", "accessing a destroyed Execution::Context",
         [] {
             TestThread thread;
             thread.objectSlot(0).emplace<Attachment>([] { Context::self(); });
             thread.setState(ContextState::Starting);
             thread.initContext();
         }},
        {"lack of memory", "Reason: Unhandled bad_alloc",
         onAThread([] { throw zemtc::bad_alloc(__FILE__, __LINE__); })},
        {"an error of ours", "Generic file error",
         onAThread([] { throw zemtc::exception(__FILE__, __LINE__, FileAccess__ERR_FILE_GENERIC_ERROR()); })},
        {"a standard exception", "the disk is gone", onAThread([] { throw std::runtime_error("the disk is gone"); })},
        {"anything else", "Unhandled unknown exception", onAThread([] { throw 42; })},
        {"an exception leaves a checked initialiser", "ABORT[",
         [] {
             bool done = false;
             runOnce([](void*) { throw 42; }, nullptr, done);
         }},
    });
}

TEST(Thread, IsItsOwnContextUnderItsName) {
    const std::string name = "0123456789abcdefghijklmnopqrstuvwxyz";
    TestThread thread(name.c_str(), [&](void*&) {
        EXPECT_EQ(nameInProcessList(thread), name.substr(0, testing::onWindows ? 31 : 15));
        EXPECT_EQ(Thread::selfPtr(), &thread);
        EXPECT_EQ(Thread::selfFast(), &thread);
        EXPECT_EQ(thread.getContextID(), Thread::getCurrentThreadID());
        EXPECT_STREQ(thread.getState().getName(), "Running");
        return true;
    });
    EXPECT_EQ(thread.getExecutionContextName(), name.substr(0, 31));
    EXPECT_STREQ(thread.getState().getName(), "Initialized");
    thread.runToTheEnd();
    EXPECT_STREQ(thread.getState().getName(), "Terminated");
    EXPECT_STREQ(TestThread(nullptr, {}).getExecutionContextName(), "unnamed-Thread");
}

TEST(Thread, JoinDeliversTheExitValueAndDestroysOnce) {
    int stored = 0;
    struct {
        TestThread::Body body;
        void* expected;
    } const cases[] = {
        {[&](void*& exitValue) { return exitValue = &stored, true; }, nullptr},
        {[&](void*& exitValue) { return exitValue = &stored, false; }, &stored},
        {[&](void*&) { return false; }, reinterpret_cast<void*>(-1)},
#ifndef _WIN32
        {[&](void*&) -> bool { ::pthread_exit(&stored); }, &stored},
#endif
    };
    for (const auto& [body, expected] : cases) {
        TestThread thread("test", body);
        EXPECT_EQ(thread.runToTheEnd(), expected);
        EXPECT_EQ(thread.destroyed, 1);
        EXPECT_STREQ(thread.getState().getName(), "Terminated");
    }

    TestThread neverStarted;
    EXPECT_EQ(neverStarted.finish(), nullptr);
    EXPECT_EQ(neverStarted.destroyed, 1);
}

TEST(Thread, StartedSuspendedRunsOnlyWhenResumedAndStillStarting) {
    for (const bool stillStarting : {true, false}) {
        bool resumed = false;
        bool ran = false;
        TestThread thread([&] {
            EXPECT_TRUE(resumed);
            ran = true;
        });
        ASSERT_TRUE(thread.start(Thread::StartSuspended));
        EXPECT_TRUE(thread.isAlive());
        if (!stillStarting) {
            yieldUntil([&] { return nameInProcessList(thread) == "test"; });
            thread.setState(ContextState::Suspended);
        }
        resumed = true;
        thread.resumeForSynchronization(Context::self());
        thread.finish();
        EXPECT_EQ(ran, stillStarting);
        EXPECT_FALSE(thread.isAlive());
    }
}

#ifndef _WIN32
TEST(Thread, SaysInTheTraceWhyItDidNotStart) {
    testing::RecordedTopics trace{&DiagnoseClient::TRACE_BASIS};

    TestThread running;
    ASSERT_TRUE(running.start(Thread::ProcessScope));
    EXPECT_FALSE(running.start());
    running.finish();

    TestThread suspended;
    suspended.setState(ContextState::Suspended);
    EXPECT_FALSE(suspended.start());

    TestThread refused;
    {
        const testing::RefusedThreads refusal;
        EXPECT_FALSE(refused.start());
    }
    EXPECT_STREQ(refused.getState().getName(), "Terminated");

    EXPECT_THAT(trace.take(),
                testing::StartsWith("Thread: test pthread_attr_setscope error: 95 (Operation not supported)\n"
                                    "Thread 'test' already running\n"
                                    "Thread: test thread creation error: "));
}
#endif

#ifndef _WIN32
TEST(Thread, LeavesTheApplicationsSignalsToTheApplicationsThreads) {
    const auto isBlocked = [](int signal) {
        sigset_t mask;
        ::pthread_sigmask(SIG_BLOCK, nullptr, &mask);
        return ::sigismember(&mask, signal) == 1;
    };
    TestThread([&] {
        EXPECT_TRUE(isBlocked(SIGTERM) && isBlocked(SIGCHLD) && isBlocked(SIGRTMIN));
        EXPECT_FALSE(isBlocked(SIGSEGV) || isBlocked(SIGPROF));
    }).runToTheEnd();
    EXPECT_FALSE(isBlocked(SIGTERM));
}
#endif

TEST(Thread, ForgottenIsDestroyedAtItsEndOrAtOnce) {
    testing::Latch mayEnd(1);
    TestThread running([&] { mayEnd.wait(); });
    running.start();
    running.forget();
    running.forget();
    EXPECT_EQ(running.destroyed, 0);
    mayEnd.count_down();
    yieldUntil([&] { return running.destroyed == 1; });

    TestThread ended;
    ended.start();
    yieldUntil([&] { return !ended.isAlive(); });
    ended.forget();
    EXPECT_EQ(ended.destroyed, 1);
}

TEST(Thread, ConcurrentStartsJoinsAndDetachmentsFreeEachObjectOnce) {
    constexpr int STARTERS = 3;
    constexpr int ROUNDS = 60;
    std::atomic<int> living = 0;
    std::atomic<int> ended = 0;
    AtThreadEnd atEnd([&] {
        EXPECT_EQ(Thread::selfPtr(), nullptr) << "the thread's object may be gone by now";
        ++ended;
    });
    onThreads(STARTERS, [&](int) {
        for (int round = 0; round < ROUNDS; ++round) {
            auto* const thread = new SelfFreeingThread(living, [&, exits = round % 5 == 0 && !testing::onWindows] {
                atEnd.arm();
                if (exits) {
                    ::pthread_exit(nullptr);
                }
            });
            if (round % 3 == 0) {
                ASSERT_TRUE(thread->start(Thread::Detached));
                continue;
            }
            ASSERT_TRUE(thread->start());
            thread->setExecutionContextName("renamed");
            if (round % 3 == 1) {
                void* exitValue = nullptr;
                EXPECT_TRUE(thread->join(exitValue));
            } else {
                thread->forget();
            }
        }
    });
    yieldUntil([&] { return ended == STARTERS * ROUNDS; });
    EXPECT_EQ(living, 0);
}

TEST(Context, AForeignThreadBorrowsOneWhenItFirstNeedsIt) {
    onAnotherThread([] {
        EXPECT_EQ(Thread::selfFast(), nullptr);
        EXPECT_EQ(Context::selfIfAny(), nullptr);
        Context& context = Context::self();
        EXPECT_STREQ(context.getExecutionContextName(), "<SYSTEM>");
        {
            const ContextStateScope reading(context, ContextState::NetworkRead);
            const ContextStateScope inactive(context, ContextState::NetworkWrite, false);
            EXPECT_STREQ(context.getState().getName(), "Network Read");
        }
        EXPECT_STREQ(context.getState().getName(), "Running");

        context.resumeForSynchronization(context);
        Context* borrowed = &context;
        Context::recycleSystemContext(borrowed);
        EXPECT_EQ(borrowed, nullptr);
        EXPECT_TRUE(Context::self().timedSuspendForSynchronization(1, true)) << "a wake-up outlived its thread";
    });
}

TEST(Context, ConcurrentThreadsNeverShareOneAndEndedOnesPassTheirsOn) {
    constexpr int THREADS = 8;  // more than there are in static storage
    std::mutex mutex;
    std::set<Context*> inUse;
    std::set<Context*> everUsed;
    const auto use = [&](auto meanwhile) {
        Context* const context = &Context::self();
        std::unique_lock scope(mutex);
        EXPECT_TRUE(inUse.insert(context).second);
        everUsed.insert(context);
        scope.unlock();
        meanwhile();
        EXPECT_STREQ(context->getState().getName(), "Running");
        scope.lock();
        inUse.erase(context);
    };
    AtThreadEnd atEnd([&] { use(yield); });
    for (int round = 0; round < 10; ++round) {
        testing::Latch allHaveOne(THREADS);
        onThreads(THREADS, [&](int) {
            // Windows calls our handler only once, so a context that a later handler takes is not passed on.
            if (round == 0 || !testing::onWindows) {
                atEnd.arm();
            }
            use([&] { allHaveOne.arrive_and_wait(); });
        });
    }
    EXPECT_LT(everUsed.size(), 3U * THREADS);
}

TEST(Context, ItsEndWaitsForTheUsersOfItsAttachmentsAndThenDestroysThemLastFirst) {
    std::string events;
    ContextObject shared;
    testing::Latch inUse(1);
    std::optional<TestThread> context(std::in_place);
    context->objectSlot(0).emplace<Attachment>([&] { events += " first"; });
    context->objectSlot(4).emplace<Attachment>([&] { events += " last"; });
    Context::PointerHolder& holder = context->pointerHolder(2);
    holder.exchange(&shared);

    const std::jthread user([&] {
        const auto reference = holder.get();
        inUse.count_down();
        yieldUntil([&] { return !holder.get(); });
        events += "used";
    });
    inUse.wait();
    onAnotherThread([&] {
        context->setState(ContextState::Starting);
        context->initContext();
        context.reset();
        EXPECT_EQ(Thread::selfPtr(), nullptr);
    });
    EXPECT_EQ(events, "used last first");
}

TEST(RunOnce, ConcurrentCallersSeeOneRunAlsoOfNestedInitialisers) {
    struct State {
        bool outerDone = false;
        bool innerDone = false;
        int outerRuns = 0;
        int innerRuns = 0;
    };
    static constexpr auto inner = [](void* state) { ++static_cast<State*>(state)->innerRuns; };
    static constexpr auto outer = [](void* argument) {
        auto& state = *static_cast<State*>(argument);
        runOnce(inner, &state, state.innerDone);
        ++state.outerRuns;
    };
    State states[200];
    onThreads(4, [&](int index) {
        for (State& state : states) {
            if (index % 2 == 0) {
                runOnceUnchecked(inner, &state, state.innerDone);
            }
            runOnce(outer, &state, state.outerDone);
            EXPECT_EQ(state.outerRuns, 1);
            EXPECT_EQ(state.innerRuns, 1);
        }
    });
}

TEST(RunOnce, AnUncheckedInitialiserThatThrowsIsTriedAgain) {
    bool done = false;
    EXPECT_THROW(runOnceUnchecked([](void*) { throw 42; }, nullptr, done), int);
    EXPECT_FALSE(done);
    onAnotherThread([&] { runOnceUnchecked(Initializer::dummy, nullptr, done); });
    EXPECT_TRUE(done);
}

#ifndef _WIN32
TEST(Sleep, LastsItsWholeTimeUnderSignals) {
    struct sigaction interrupting {};
    struct sigaction previous {};
    interrupting.sa_handler = [](int) {};
    ::sigaction(SIGUSR1, &interrupting, &previous);
    {
        const std::jthread interrupter([sleeper = ::pthread_self()](std::stop_token stop) {
            while (!stop.stop_requested()) {
                ::pthread_kill(sleeper, SIGUSR1);
                milliSleep(2);
            }
        });
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(milliSleep(30), 0);
        EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(30));
    }
    ::sigaction(SIGUSR1, &previous, nullptr);
}
#endif

}  // namespace
}  // namespace ExecutionClient
