#pragma once

// The operating system's objects that the system locks hold by value. What is done with them is in *_posix.cpp and
// *_windows.cpp, but for the few steps that every lock takes.

#include <cstdint>

#ifndef _WIN32
#include <pthread.h>
#include <semaphore.h>
#endif

namespace SynchronizationClient::impl {

/// Who holds a lock: the identity of a thread, the address of an execution context, or one of the markers below.
using Owner = std::uintptr_t;
inline constexpr Owner NO_OWNER = 0;
inline constexpr Owner DETACHED_OWNER = ~Owner{0};   ///< held, but on its way from one owner to the next
inline constexpr Owner DESTROYED_OWNER = ~Owner{1};  ///< left behind by a destructor

#ifdef _WIN32

struct NativeMutex {
    void* slimLock = nullptr;   ///< an SRWLOCK
    void* semaphore = nullptr;  ///< A timed mutex uses this instead, and makes it when it is first locked.
};
using NativeCondVariable = void*;  ///< a CONDITION_VARIABLE
struct NativeReadWriteLock {
    void* event;        ///< signalled while there is no holder
    void* writerMutex;  ///< a semaphore of one unit, which every locker passes and a writer keeps
};
using NativeSemaphore = void*;

inline constexpr NativeMutex FREE_NATIVE_MUTEX{};

int lockNative(NativeMutex& mutex) noexcept;
int unlockNative(NativeMutex& mutex) noexcept;
Owner currentThread() noexcept;

#else

using NativeMutex = pthread_mutex_t;
using NativeCondVariable = pthread_cond_t;
using NativeReadWriteLock = pthread_rwlock_t;
using NativeSemaphore = sem_t;

inline constexpr NativeMutex FREE_NATIVE_MUTEX = PTHREAD_MUTEX_INITIALIZER;

/// Both return 0 or the system's error number.
inline int lockNative(NativeMutex& mutex) noexcept {
    return ::pthread_mutex_lock(&mutex);
}
inline int unlockNative(NativeMutex& mutex) noexcept {
    return ::pthread_mutex_unlock(&mutex);
}

inline Owner currentThread() noexcept {
    return static_cast<Owner>(::pthread_self());
}

#endif

}  // namespace SynchronizationClient::impl
