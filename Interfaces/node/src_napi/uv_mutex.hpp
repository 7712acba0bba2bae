// The add-on's plain locks, over the host's libuv. They don't recurse.
#pragma once

#include <uv.h>

#include "Interfaces/node/src_napi/error_info.hpp"
#include "interfaces-common/MutexScopedLock.hpp"

#ifndef _WIN32
// A C++ program that links the library has no libuv, and calls nothing that needs it.
#pragma weak uv_cond_broadcast
#pragma weak uv_cond_destroy
#pragma weak uv_cond_init
#pragma weak uv_cond_timedwait
#pragma weak uv_mutex_destroy
#pragma weak uv_mutex_init
#pragma weak uv_mutex_unlock
#endif

namespace orvik_talvo_client_2_28_20 {

/// A mutex that is usable once `mutexInit` has succeeded. Until then locking it fails.
class UVMutex {
public:
    UVMutex() = default;
    UVMutex(const UVMutex&) = delete;
    UVMutex& operator=(const UVMutex&) = delete;
    ~UVMutex();

    /// Returns 0 or an error number.
    int lock();
    void unlock() { uv_mutex_unlock(&m_mutex); }

private:
    friend bool mutexInit(UVMutex& mutex, ErrorInfo* error);
    friend class UVCondition;

    uv_mutex_t m_mutex{};
    bool m_initialized = false;
};

/// A condition variable that is usable once `condInit` has succeeded. Waiters may wake without cause.
class UVCondition {
public:
    UVCondition() = default;
    UVCondition(const UVCondition&) = delete;
    UVCondition& operator=(const UVCondition&) = delete;
    ~UVCondition();

    /// Waits, with `mutex` locked, until `isDone()` is true. Returns false when the worker pool has been stopped
    /// instead: the work that was waited for may have been dropped.
    template <class Predicate>
    bool waitUnlessStopped(UVMutex& mutex, Predicate isDone) {
        while (!isDone()) {
            if (!waitOneSlice(mutex)) {
                return false;
            }
        }
        return true;
    }

    void broadcast() { uv_cond_broadcast(&m_condition); }

private:
    friend bool condInit(UVCondition& condition, ErrorInfo* error);

    bool waitOneSlice(UVMutex& mutex);

    uv_cond_t m_condition{};
    bool m_initialized = false;
};

class ScopedLock : public InterfacesCommon::MutexScopedLock<UVMutex> {
public:
    using MutexScopedLock::MutexScopedLock;

    /// Lets an empty scope lock `mutex`, or says in `error` why it can't. Empties the record's texts first.
    bool mutexLock(UVMutex& mutex, ErrorInfo& error);
};

/// Each returns whether it succeeded, and otherwise says why in `error`, which may be null.
bool mutexInit(UVMutex& mutex, ErrorInfo* error);
bool condInit(UVCondition& condition, ErrorInfo* error);

}  // namespace orvik_talvo_client_2_28_20
