#include "BasisClient/Synchronization/SystemSemaphore.hpp"

#include "BasisClient/Synchronization/Countdown.hpp"
#include "BasisClient/Synchronization/impl/Wait_windows.hpp"

namespace SynchronizationClient {

using namespace impl;

namespace {

/// Windows refuses the -1 that stands for a count beyond its range.
LONG toUnits(std::uint64_t count) noexcept {
    return count <= MAXLONG ? static_cast<LONG>(count) : -1;
}

template <class Definition>
HANDLE checked(NativeSemaphore semaphore, Definition definition) noexcept {
    if (semaphore == nullptr) [[unlikely]] {
        failAssertion("m_pSem", definition(), zemtc::message_argument("rc", 0));
    }
    return semaphore;
}

bool takeUnit(NativeSemaphore semaphore, DWORD milliseconds) noexcept {
    return acquireObject(checked(semaphore, Synchronization__ERR_SYS_SEM_WAIT), milliseconds,
                         Synchronization__ERR_SYS_SEM_WAIT,
                         milliseconds == INFINITE ? "rc != WAIT_FAILED && rc != WAIT_TIMEOUT" : "rc != WAIT_FAILED");
}

}  // namespace

SemaphoreBase::SemaphoreBase(std::uint64_t initialCount) noexcept
    : m_native(::CreateSemaphoreA(nullptr, toUnits(initialCount), MAXLONG, nullptr)) {
    checkWindowsCall(m_native != nullptr, Synchronization__ERR_SYS_SEM_INIT, "0");
}

int SemaphoreBase::destroyNative() noexcept {
    if (m_native != nullptr) {
        ::CloseHandle(std::exchange(m_native, nullptr));
    }
    return 0;
}

void SemaphoreBase::wait() noexcept {
    takeUnit(m_native, INFINITE);
}

bool SemaphoreBase::tryWait() noexcept {
    return takeUnit(m_native, 0);
}

void SemaphoreBase::signal() noexcept {
    signal(1);
}

void SemaphoreBase::signal(std::uint64_t count) noexcept {
    ::ReleaseSemaphore(checked(m_native, Synchronization__ERR_SYS_SEM_SIGNAL), toUnits(count), nullptr);
}

bool SystemTimedSemaphore::timedWait(std::uint64_t timeout, std::uint64_t count) noexcept {
    const Countdown countdown(timeout);
    for (std::uint64_t taken = 0; taken < count; ++taken) {
        const std::optional<std::uint64_t> left = taken == 0 ? timeout : countdown.remaining();
        if (!left || !takeUnit(m_native, timeout != 0 ? toWait(*left) : INFINITE)) {
            signal(taken);
            return true;
        }
    }
    return false;
}

}  // namespace SynchronizationClient
