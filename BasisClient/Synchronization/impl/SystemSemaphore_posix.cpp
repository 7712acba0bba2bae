#include "BasisClient/Synchronization/SystemSemaphore.hpp"

#include <cerrno>
#include <climits>

#include "BasisClient/Synchronization/impl/Deadline_posix.hpp"
#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;

namespace {

/// Makes a call that returns 0 or -1 until no signal interrupts it. Returns 0 or the error number.
template <class Call>
int uninterrupted(Call call) noexcept {
    while (call() != 0) {
        if (errno != EINTR) {
            return errno;
        }
    }
    return 0;
}

}  // namespace

SemaphoreBase::SemaphoreBase(std::uint64_t initialCount) noexcept {
    const int rc = initialCount > UINT_MAX
                       ? EINVAL
                       : uninterrupted([&] { return ::sem_init(&m_native, 0, static_cast<unsigned>(initialCount)); });
    checkSystemCall(rc, Synchronization__ERR_SYS_SEM_INIT, "false");
}

int SemaphoreBase::destroyNative() noexcept {
    if (::sem_destroy(&m_native) == 0) {
        return 0;
    }
    // A system that still has a waiter on the semaphore gets the chance to let it go.
    const bool destroyed = errno == EBUSY && ::sem_post(&m_native) == 0 && ::sem_destroy(&m_native) == 0;
    return destroyed ? 0 : errno;
}

void SemaphoreBase::wait() noexcept {
    checkSystemCall(uninterrupted([&] { return ::sem_wait(&m_native); }), Synchronization__ERR_SYS_SEM_WAIT, "false");
}

bool SemaphoreBase::tryWait() noexcept {
    const int rc = uninterrupted([&] { return ::sem_trywait(&m_native); });
    if (rc == EAGAIN) {
        return false;
    }
    checkSystemCall(rc, Synchronization__ERR_SYS_SEM_WAIT, "false");
    return true;
}

void SemaphoreBase::signal() noexcept {
    checkSystemCall(::sem_post(&m_native) == 0 ? 0 : errno, Synchronization__ERR_SYS_SEM_SIGNAL, "false");
}

void SemaphoreBase::signal(std::uint64_t count) noexcept {
    for (; count > 0; --count) {
        signal();
    }
}

bool SystemTimedSemaphore::timedWait(std::uint64_t timeout, std::uint64_t count) noexcept {
    if (timeout == 0) {
        for (; count > 0; --count) {
            wait();
        }
        return false;
    }
    const timespec deadline = deadlineAfter(timeout, CLOCK_REALTIME);
    for (std::uint64_t taken = 0; taken < count; ++taken) {
        const int rc = uninterrupted([&] { return ::sem_timedwait(&m_native, &deadline); });
        if (rc == ETIMEDOUT) {
            signal(taken);
            return true;
        }
        checkSystemCall(rc, Synchronization__ERR_SYS_SEM_WAIT, "false");
    }
    return false;
}

}  // namespace SynchronizationClient
