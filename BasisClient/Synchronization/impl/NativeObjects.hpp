#pragma once

// The operating system's objects that the system locks hold by value. What is done with them is in *_posix.cpp,
// but for the few steps that every lock takes.

#include <pthread.h>
#include <semaphore.h>

#include <cstdint>

namespace SynchronizationClient::impl {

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

/// Who holds a lock: the identity of a thread, the address of an execution context, or one of the markers below.
using Owner = std::uintptr_t;
inline constexpr Owner NO_OWNER = 0;
inline constexpr Owner DETACHED_OWNER = ~Owner{0};   ///< held, but on its way from one owner to the next
inline constexpr Owner DESTROYED_OWNER = ~Owner{1};  ///< left behind by a destructor

inline Owner currentThread() noexcept {
    return static_cast<Owner>(::pthread_self());
}

}  // namespace SynchronizationClient::impl
