#include "BasisClient/Synchronization/CondVariable.hpp"

#include <utility>

#include "BasisClient/Diagnose/AssertError.hpp"

namespace SynchronizationClient {

CondVariable::~CondVariable() {
    if (m_WaiterCount != 0 || hasWaiters()) {
        DiagnoseClient::failAssertion(
            "m_WaiterCount == 0 && m_pWaiterMutex == NULL", "$count$ waiters left on the condvar $mtx$",
            zemtc::message_argument("count", m_WaiterCount), zemtc::msgarg_ptr("mtx", m_pWaiterMutex.load()));
    }
}

bool CondVariable::timedWait(Mutex& mutex, std::uint64_t timeout, ExecutionClient::Context& context) noexcept {
    mutex.setOwnerPtr(impl::NO_OWNER, impl::ownerOf(context), context);
    const std::int32_t lockCount = std::exchange(mutex.m_LockCount, 0);
    if (m_WaiterCount++ == 0) {
        m_pWaiterMutex.store(&mutex, std::memory_order_relaxed);
    }

    const bool timedOut = m_condition.timedWait(mutex.m_systemMutex, timeout);

    mutex.resumeAfterWait(context, lockCount);
    if (--m_WaiterCount == 0) {
        m_pWaiterMutex.store(nullptr, std::memory_order_relaxed);
    }
    return timedOut;
}

}  // namespace SynchronizationClient
