#include "BasisClient/Synchronization/SystemMutex.hpp"

#include "BasisClient/Synchronization/impl/Wait_windows.hpp"

extern "C" BOOLEAN NTAPI RtlDllShutdownInProgress();  // of ntdll; no header of MinGW declares it

namespace SynchronizationClient {

using namespace impl;

namespace {

static_assert(sizeof(SRWLOCK) == sizeof NativeMutex::slimLock);

SRWLOCK* slimLockOf(NativeMutex& mutex) noexcept {
    return reinterpret_cast<SRWLOCK*>(&mutex.slimLock);
}

HANDLE semaphoreOf(NativeMutex& mutex) noexcept {
    const std::atomic_ref<void*> place(mutex.semaphore);
    HANDLE semaphore = place.load();
    if (semaphore == nullptr) [[unlikely]] {
        zemtc::impl::owned_handle made(::CreateSemaphoreA(nullptr, 1, 1, nullptr));
        checkWindowsCall(made != nullptr, Synchronization__ERR_SYS_MTX_LOCK,
                         "m_MTXobj != NULL && rc != ERROR_ALREADY_EXISTS");
        if (place.compare_exchange_strong(semaphore, made.get())) {
            semaphore = made.release();
        }
    }
    return semaphore;
}

bool acquireTimed(NativeMutex& mutex, DWORD milliseconds) noexcept {
    return acquireObject(semaphoreOf(mutex), milliseconds, Synchronization__ERR_SYS_MTX_LOCK, "ret == WAIT_OBJECT_0");
}

}  // namespace

Owner impl::currentThread() noexcept {
    return ::GetCurrentThreadId();
}

int impl::lockNative(NativeMutex& mutex) noexcept {
    if (!::TryAcquireSRWLockExclusive(slimLockOf(mutex))) [[unlikely]] {
        // When a library's static objects are destroyed, all other threads have been ended, one perhaps with this lock.
        if (::RtlDllShutdownInProgress()) {
            return ERROR_POSSIBLE_DEADLOCK;
        }
        ::AcquireSRWLockExclusive(slimLockOf(mutex));
    }
    return 0;
}

int impl::unlockNative(NativeMutex& mutex) noexcept {
    if (mutex.semaphore == nullptr) {
        ::ReleaseSRWLockExclusive(slimLockOf(mutex));
    } else {
        checkWindowsCall(::ReleaseSemaphore(mutex.semaphore, 1, nullptr), Synchronization__ERR_SYS_MTX_LOCK,
                         "ret != FALSE");
    }
    return 0;
}

void ThreadOwnedMutex::initializeNative() noexcept {}

ThreadOwnedMutex::~ThreadOwnedMutex() {
    if (const HANDLE semaphore = std::exchange(m_native.semaphore, nullptr)) {
        checkWindowsCall(::CloseHandle(semaphore), Synchronization__ERR_SYS_MTX_LOCK, "ret != FALSE");
    }
}

bool SystemMutex::tryAcquire(Owner self) noexcept {
    if (!::TryAcquireSRWLockExclusive(slimLockOf(m_native))) {
        return false;
    }
    becomeOwner(self);
    return true;
}

void TimedSystemMutex::lock() noexcept {
    timedWaitLock(0);
}

bool TimedSystemMutex::tryLock() noexcept {
    const Owner self = currentThread();
    if (lockAgain(self)) {
        return true;
    }
    if (!acquireTimed(m_native, 0)) {
        return false;
    }
    setHold(self, 1);
    return true;
}

bool TimedSystemMutex::timedWaitLock(std::uint64_t timeout) noexcept {
    const Owner self = currentThread();
    if (lockAgain(self)) {
        return false;
    }
    if (!acquireTimed(m_native, timeout != 0 ? toWait(timeout) : INFINITE)) {
        return true;
    }
    setHold(self, 1);
    return false;
}

}  // namespace SynchronizationClient
