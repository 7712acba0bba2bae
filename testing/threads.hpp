// Small steps of tests with several threads.
#pragma once

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <future>
#include <latch>
#include <thread>
#include <vector>

#include "testing/skip.hpp"

namespace testing {

/// The result of `action` on a thread of its own, which has ended on return.
template <class Action>
auto onAnotherThread(Action action) {
    std::packaged_task<decltype(action())()> task(action);
    auto result = task.get_future();
    std::thread(std::move(task)).join();
    return result.get();
}

/// The address sanitizer keeps the marks of the stack frames that a cancellation unwinds, and then trips over them.
#ifdef __SANITIZE_ADDRESS__
inline constexpr bool cancellationUpsetsSanitizer = true;
#else
inline constexpr bool cancellationUpsetsSanitizer = false;
#endif

/// Runs `work` on a thread that is cancelled at its first cancellation point; false when it meets none.
template <class Work>
bool endsByCancellation(Work work) {
    skipOnWindows("no cancellation of threads");
    const auto run = [](void* argument) -> void* {
        pthread_cancel(pthread_self());
        (*static_cast<Work*>(argument))();
        return nullptr;
    };
    pthread_t thread{};
    void* result = nullptr;
    return pthread_create(&thread, nullptr, run, &work) == 0 && pthread_join(thread, &result) == 0 &&
           result == PTHREAD_CANCELED;
}

#ifdef _WIN32
/// Without a futex, the waits of the C++ library's atomics, and so of `std::latch`, can miss their wake-up.
class Latch {
public:
    explicit Latch(std::ptrdiff_t count) : m_count(count) {}

    void count_down() { --m_count; }
    void wait() const {
        while (m_count > 0) {
            std::this_thread::yield();
        }
    }
    void arrive_and_wait() {
        count_down();
        wait();
    }

private:
    std::atomic<std::ptrdiff_t> m_count;
};
#else
using Latch = std::latch;

/// While it exists, the system refuses new threads: their stacks would be too large.
class RefusedThreads {
public:
    RefusedThreads() {
        pthread_attr_t absurd;
        pthread_getattr_default_np(&m_usual);
        pthread_attr_init(&absurd);
        pthread_attr_setstacksize(&absurd, std::size_t{1} << 60);
        pthread_setattr_default_np(&absurd);
    }
    RefusedThreads(const RefusedThreads&) = delete;
    RefusedThreads& operator=(const RefusedThreads&) = delete;
    ~RefusedThreads() { pthread_setattr_default_np(&m_usual); }

private:
    pthread_attr_t m_usual;
};
#endif

/// Runs `work(index)` on `count` threads that set off together, and waits for their end.
template <class Work>
void onThreads(int count, Work work) {
    Latch ready(count);
    std::vector<std::jthread> threads;
    for (int index = 0; index < count; ++index) {
        threads.emplace_back([&, index] {
            ready.arrive_and_wait();
            work(index);
        });
    }
}

/// Returns once another thread has made `condition` true.
template <class Condition>
void yieldUntil(Condition condition) {
    while (!condition()) {
        std::this_thread::yield();
    }
}

/// Whether `timedWait(microseconds)` reports a time-out, and no sooner than it should.
template <class TimedWait>
bool timesOut(TimedWait timedWait) {
    constexpr std::uint64_t microseconds = 5000;
    const auto start = std::chrono::steady_clock::now();
    // Windows counts in whole milliseconds, and rounds down.
    const std::chrono::microseconds least(microseconds - (onWindows ? 2000 : 0));
    return timedWait(microseconds) && std::chrono::steady_clock::now() - start >= least;
}

}  // namespace testing
