#include "BasisClient/Synchronization/SystemCondVariable.hpp"

#include <cerrno>

#include "BasisClient/Synchronization/impl/Deadline_posix.hpp"
#include "BasisClient/Synchronization/impl/Failure.hpp"
#include "zemt/raise.hpp"

namespace SynchronizationClient {

using namespace impl;

namespace {

/// Returns 0 or the system's error number.
int initializeOnMonotonicClock(NativeCondVariable& condition) noexcept {
    pthread_condattr_t attributes;
    int rc = ::pthread_condattr_init(&attributes);
    if (rc != 0) {
        return rc;
    }
    rc = ::pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
    if (rc == 0) {
        rc = ::pthread_cond_init(&condition, &attributes);
    }
    ::pthread_condattr_destroy(&attributes);
    return rc;
}

}  // namespace

/// Keeps the caller's owner and count out of the mutex while the native wait has it unlocked.
class SystemCondVariable::SuspendedHold {
public:
    explicit SuspendedHold(SystemMutex& mutex) noexcept
        : m_mutex(mutex), m_owner(mutex.owner()), m_lockCount(mutex.lockCount()) {
        if (m_lockCount == 0 || m_owner != currentThread()) {
            failAssertion(
                "mutex.m_lockCount != 0 && mutex.m_pOwner == (reinterpret_cast<void*>(size_t(pthread_self())))");
        }
        m_mutex.setHold(NO_OWNER, 0);
    }

    ~SuspendedHold() {
        if (m_mutex.lockCount() != 0 || m_mutex.owner() != NO_OWNER) {
            failAssertion("mutex.m_lockCount == 0 && mutex.m_pOwner == __null");
        }
        m_mutex.setHold(m_owner, m_lockCount);
    }

private:
    SystemMutex& m_mutex;
    Owner m_owner;
    std::int32_t m_lockCount;
};

SystemCondVariable::SystemCondVariable() {
    if (const int rc = initializeOnMonotonicClock(m_native); rc != 0) {
        // No assertion error, for that would end the process.
        const int savedError = errno;
        auto error = zemtc::make_error(Synchronization__ERR_SYS_CONDVAR_INIT());
        error << zemtc::msgarg_text("condition", "!rc") << zemtc::msgarg_sysrc(rc);
        errno = savedError;
        zemtc::tThrow(error);
    }
}

SystemCondVariable::~SystemCondVariable() {
    checkSystemCall(::pthread_cond_destroy(&m_native), Synchronization__ERR_SYS_CONDVAR_DESTROY, "!rc");
}

void SystemCondVariable::wait(SystemMutex& mutex) noexcept {
    const SuspendedHold suspended(mutex);
    checkSystemCall(::pthread_cond_wait(&m_native, &mutex.m_native), Synchronization__ERR_SYS_CONDVAR_WAIT, "!rc");
}

bool SystemCondVariable::timedWait(SystemMutex& mutex, std::uint64_t timeout) noexcept {
    if (timeout == 0) {
        wait(mutex);
        return false;
    }
    const SuspendedHold suspended(mutex);
    const timespec deadline = deadlineAfter(timeout, CLOCK_MONOTONIC);
    int rc = 0;
    do {
        rc = ::pthread_cond_timedwait(&m_native, &mutex.m_native, &deadline);
    } while (rc == EINTR);
    if (rc != ETIMEDOUT && rc != EAGAIN) {
        checkSystemCall(rc, Synchronization__ERR_SYS_CONDVAR_WAIT, "!rc");
    }
    return rc == ETIMEDOUT;
}

void SystemCondVariable::signal() noexcept {
    checkSystemCall(::pthread_cond_signal(&m_native), Synchronization__ERR_SYS_CONDVAR_SIGNAL, "!rc");
}

void SystemCondVariable::broadcast() noexcept {
    checkSystemCall(::pthread_cond_broadcast(&m_native), Synchronization__ERR_SYS_CONDVAR_SIGNAL, "!rc");
}

}  // namespace SynchronizationClient
