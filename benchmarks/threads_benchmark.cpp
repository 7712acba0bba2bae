// Locks, events, semaphores and threads against those of the standard library and the system.

#include <semaphore.h>

#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <thread>
#include <utility>

#include "BasisClient/Execution/Thread.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/Mutex.hpp"
#include "BasisClient/Synchronization/ReadWriteLock.hpp"
#include "BasisClient/Synchronization/Semaphore.hpp"
#include "BasisClient/Synchronization/SystemEvent.hpp"
#include "benchmarks/comparison.hpp"

namespace {

using namespace bench;
using namespace SynchronizationClient;

/// Makes `size` repetitions count as one, so that the start of the threads doesn't weigh even on a busy machine.
Repeater inBatches(std::uint64_t size, Repeater work) {
    return [size, work = std::move(work)](std::uint64_t times) { work(times * size); };
}

Repeater contended(int threads, Repeater work) {
    return inBatches(100'000, onThreads(threads, std::move(work)));
}

/// A lock and what it guards, laid out alike on both sides.
template <class Lock>
struct alignas(128) Guarded {
    Lock lock;
    alignas(128) long count = 0;
};

template <class Scope, class Lock>
void increment(Guarded<Lock>& guarded) {
    const Scope scope(guarded.lock);
    keep(++guarded.count);
}

template <class OurMutex>
void compareMutex(const std::string& name) {
    Guarded<OurMutex> ours;
    Guarded<std::recursive_mutex> recursive;
    Guarded<std::mutex> plain;
    const auto withOurs = [&] { increment<LockedScope<OurMutex>>(ours); };
    const auto withRecursive = [&] { increment<std::lock_guard<std::recursive_mutex>>(recursive); };
    const auto withPlain = [&] { increment<std::lock_guard<std::mutex>>(plain); };

    compare({name + ", free", "std::recursive_mutex", 0.9}, withOurs, withRecursive);
    {
        const LockedScope ourHold(ours.lock);
        const std::lock_guard theirHold(recursive.lock);
        compare({name + ", taken again by its owner", "std::recursive_mutex", 0.9}, withOurs, withRecursive);
    }
    for (const int threads : {2, 8, 16}) {
        compareRepeated({name + ", " + std::to_string(threads) + " threads, 100,000 holds each", "std::mutex", 0.7},
                        contended(threads, repeated(withOurs)), contended(threads, repeated(withPlain)));
    }
}

/// Every twentieth hold is exclusive.
template <class SharedScope, class ExclusiveScope, class Lock>
Repeater mostlyReading(Guarded<Lock>& guarded) {
    return contended(8, [&guarded](std::uint64_t times) {
        for (; times > 0; --times) {
            if (times % 20 == 0) {
                increment<ExclusiveScope>(guarded);
            } else {
                const SharedScope scope(guarded.lock);
                keep(long{guarded.count});
            }
        }
    });
}

void compareReadWriteLock() {
    Guarded<ReadWriteLock> ours;
    Guarded<std::shared_mutex> theirs;
    compareRepeated({"read-write lock, 95 % shared, 8 threads, 100,000 each", "std::shared_mutex", 0.5},
                    mostlyReading<LockedScope<SharedLock>, LockedScope<ExclusiveLock>>(ours),
                    mostlyReading<std::shared_lock<std::shared_mutex>, std::lock_guard<std::shared_mutex>>(theirs));
}

class OurEvent {
public:
    void signal() { m_event.set(); }
    void wait() { m_event.wait(); }

private:
    SystemEvent m_event{true, false};
};

/// Like our event, it wakes inside the mutex, so that the waiter may destroy it.
class StandardEvent {
public:
    void signal() {
        const std::lock_guard scope(m_mutex);
        m_isSet = true;
        m_changed.notify_one();
    }

    void wait() {
        std::unique_lock scope(m_mutex);
        m_changed.wait(scope, [&] { return m_isSet; });
        m_isSet = false;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_isSet = false;
};

class PosixSemaphore {
public:
    PosixSemaphore() { ::sem_init(&m_native, 0, 0); }
    PosixSemaphore(const PosixSemaphore&) = delete;
    PosixSemaphore& operator=(const PosixSemaphore&) = delete;
    ~PosixSemaphore() { ::sem_destroy(&m_native); }

    void signal() { ::sem_post(&m_native); }
    void wait() { ::sem_wait(&m_native); }

private:
    sem_t m_native{};
};

template <class Signal>
void pingPong(std::uint64_t times) {
    alignas(128) Signal ping;
    alignas(128) Signal pong;
    const std::jthread partner([&] {
        for (std::uint64_t round = 0; round < times; ++round) {
            ping.wait();
            pong.signal();
        }
    });
    for (std::uint64_t round = 0; round < times; ++round) {
        ping.signal();
        pong.wait();
    }
}

class EmptyThread final : public ExecutionClient::Thread {
public:
    EmptyThread() : Thread("EmptyThread") {}

private:
    bool run(void*& /*exitValue*/) override { return true; }
};

void startAndJoin() {
    EmptyThread thread;
    void* exitValue = nullptr;
    if (!thread.start() || !thread.join(exitValue)) {
        std::abort();
    }
}

}  // namespace

void bench::run() {
    // First, because the C library leaves out the atomic instructions of its locks until a process has had a thread.
    std::thread([] {}).join();

    compareMutex<SystemMutex>("SystemMutex");
    compareMutex<Mutex>("Mutex");
    compareRepeated({"event ping-pong, 1000 times", "std::condition_variable", 0.9},
                    inBatches(1000, pingPong<OurEvent>), inBatches(1000, pingPong<StandardEvent>));
    compareRepeated({"semaphore ping-pong, 1000 times", "POSIX semaphore", 0.9}, inBatches(1000, pingPong<Semaphore>),
                    inBatches(1000, pingPong<PosixSemaphore>));
    compareReadWriteLock();
    compare({"thread start and join", "std::thread", 0.7}, startAndJoin, [] { std::thread([] {}).join(); });
}
