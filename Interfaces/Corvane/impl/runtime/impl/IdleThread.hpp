// The background thread of an environment, which runs work items when they fall due.
#pragma once

#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "zemt/memory.hpp"
#include "zemt/shared_ptr.hpp"

/// Only the idle thread calls an item, and it may be the one to destroy it.
class Work {
public:
    virtual ~Work() = default;

    /// An exception is dropped.
    virtual void run() = 0;
    /// Returns whether the item can be removed.
    virtual bool done() = 0;
    /// Returns the microseconds until the item is due; 0 for now.
    virtual std::uint32_t delay() = 0;
};

class WorkerThread {
public:
    virtual ~WorkerThread() = default;
    virtual void addWork(const zemtc::shared_ptr<Work>& work) = 0;
};

/// Starts its thread with the first item, and sleeps until the earliest is due.
class IdleThread : public WorkerThread {
public:
    explicit IdleThread(zemtc::allocator& allocator) noexcept;
    /// Waits for a running item, and releases all.
    ~IdleThread() override;

    /// From any thread. When the thread can't be started, the item waits for the next call. A forked child starts a
    /// thread of its own, and leaves the parent's items alone. Throws `zemtc::bad_alloc`.
    void addWork(const zemtc::shared_ptr<Work>& work) override;

    bool isStarted() const noexcept;

private:
    class Loop;

    void abandonLoopOfParent() noexcept;

    zemtc::allocator& m_allocator;
    mutable SynchronizationClient::SystemMutex m_mutex;  ///< Guards the pointer and the start of its thread.
    zemtc::auto_ptr<Loop> m_loop;
};
