#include "BasisClient/Synchronization/SystemCondVariable.hpp"

#include "BasisClient/Synchronization/impl/Wait_windows.hpp"

namespace SynchronizationClient {

using namespace impl;

namespace {

static_assert(sizeof(CONDITION_VARIABLE) == sizeof(NativeCondVariable));

CONDITION_VARIABLE* variableOf(NativeCondVariable& native) noexcept {
    return reinterpret_cast<CONDITION_VARIABLE*>(&native);
}

}  // namespace

SystemCondVariable::SystemCondVariable() {
    ::InitializeConditionVariable(variableOf(m_native));
}

SystemCondVariable::~SystemCondVariable() = default;

void SystemCondVariable::wait(SystemMutex& mutex) noexcept {
    timedWait(mutex, 0);
}

bool SystemCondVariable::timedWait(SystemMutex& mutex, std::uint64_t timeout) noexcept {
    const Owner self = currentThread();
    const std::int32_t lockCount = mutex.lockCount();
    if (lockCount == 0 || mutex.owner() != self) {
        failAssertion(
            "mutex.m_lockCount != 0 && mutex.m_pOwner == (reinterpret_cast<void*>(size_t(GetCurrentThreadId())))");
    }

    mutex.setHold(NO_OWNER, 0);
    const BOOL woken =
        ::SleepConditionVariableSRW(variableOf(m_native), reinterpret_cast<SRWLOCK*>(&mutex.m_native.slimLock),
                                    timeout != 0 ? zemtc::impl::limited_wait(timeout / 1000) : INFINITE, 0);
    if (mutex.lockCount() != 0 || mutex.owner() != NO_OWNER) {
        failAssertion("mutex.m_lockCount == 0 && mutex.m_pOwner == 0");
    }
    mutex.setHold(self, lockCount);

    if (woken || timeout == 0) {
        return false;
    }
    // A sleep that has run out reports ERROR_TIMEOUT, which is another number.
    checkWindowsCall(::GetLastError() != WAIT_TIMEOUT, Synchronization__ERR_SYS_CONDVAR_WAIT, "rc != WAIT_TIMEOUT");
    return true;
}

void SystemCondVariable::signal() noexcept {
    ::WakeConditionVariable(variableOf(m_native));
}

void SystemCondVariable::broadcast() noexcept {
    ::WakeAllConditionVariable(variableOf(m_native));
}

}  // namespace SynchronizationClient
