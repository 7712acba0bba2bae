#pragma once

#include <algorithm>
#include <cstdint>

#include "BasisClient/Synchronization/impl/Failure.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace SynchronizationClient::impl {

/// Raises the error that `definition` returns, with the thread's last error, unless a call has `succeeded`.
template <class Definition>
void checkWindowsCall(bool succeeded, Definition definition, FailedCondition condition) {
    if (!succeeded) [[unlikely]] {
        const zemtc::msgarg_sysrc reason(static_cast<int>(::GetLastError()));
        failAssertion(condition, definition(), reason);
    }
}

/// The wait for a time-out in microseconds that isn't 0: whole milliseconds, at least one.
constexpr DWORD toWait(std::uint64_t timeout) noexcept {
    return zemtc::impl::limited_wait(std::max<std::uint64_t>(timeout / 1000, 1));
}

/// Waits for a semaphore or an event. Returns false when the time ran out.
template <class Definition>
bool acquireObject(HANDLE object, DWORD milliseconds, Definition definition, FailedCondition condition) {
    const DWORD rc = ::WaitForSingleObject(object, milliseconds);
    checkWindowsCall(rc == WAIT_OBJECT_0 || (rc == WAIT_TIMEOUT && milliseconds != INFINITE), definition, condition);
    return rc == WAIT_OBJECT_0;
}

}  // namespace SynchronizationClient::impl
