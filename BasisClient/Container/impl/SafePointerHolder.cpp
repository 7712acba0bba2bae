#include "BasisClient/Container/SafePointerHolder.hpp"

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/Synchronization/Barrier.hpp"

namespace ContainerClient::impl {
namespace {

using DiagnoseClient::failAssertion;
using SynchronizationClient::Barrier;

constexpr std::int64_t RESET_BIT = 0x80000000;
/// The count of a holder that has been destroyed.
constexpr std::int64_t INVALID_PATTERN = 0xd00fbeef;
constexpr const char* ALREADY_DESTROYED = "trying to access already destroyed SafePointerHolder";

/// In `m_barrier`: the last user left before the reset began to wait.
Barrier* usersGone() {
    return reinterpret_cast<Barrier*>(1);
}

}  // namespace

SafePointerHolderBase::~SafePointerHolderBase() {
    reset();
    std::int64_t oldRefCount = 0;
    if (!m_RefCount.compare_exchange_strong(oldRefCount, INVALID_PATTERN)) {
        failAssertion("oldRefCount == 0", "destroying SafePointerHolder, but reference counter is non-zero: ",
                      zemtc::message_argument("ref_count", oldRefCount));
    }
}

void* SafePointerHolderBase::takeReference() {
    std::int64_t oldValue = m_RefCount.load();
    do {
        DIAGNOSE_ASSERT(oldValue != INVALID_PATTERN);
        if ((oldValue & RESET_BIT) != 0 || m_pObject.load() == nullptr) {
            return nullptr;
        }
    } while (!m_RefCount.compare_exchange_weak(oldValue, oldValue + 1));

    // A whole reset may have come and gone since the count was read.
    void* const object = m_pObject.load();
    if (object == nullptr) {
        dropReference();
    }
    return object;
}

void SafePointerHolderBase::dropReference() {
    std::int64_t oldRefCount = m_RefCount.load();
    do {
        DIAGNOSE_ASSERT(oldRefCount != INVALID_PATTERN);
        DIAGNOSE_ASSERT(oldRefCount > 0);
    } while (!m_RefCount.compare_exchange_weak(oldRefCount, oldRefCount - 1));

    if (oldRefCount == RESET_BIT + 1) {
        Barrier* const oldBarrier = m_barrier.exchange(usersGone());
        if (oldBarrier == usersGone()) {
            failAssertion("oldBarrier != (SynchronizationClient::Barrier*)0x01");
        }
        if (oldBarrier != nullptr) {
            oldBarrier->signal();
        }
    }
}

void* SafePointerHolderBase::reset() {
    std::int64_t oldValue = m_RefCount.load();
    if (oldValue == INVALID_PATTERN) {
        failAssertion("m_RefCount != INVALID_PATTERN", ALREADY_DESTROYED);
    }
    // Also without an object: a user who saw the previous one may be counted for a moment, and must not be lost when
    // the count is cleared below.
    do {
        if (oldValue == INVALID_PATTERN) {
            failAssertion("oldValue != INVALID_PATTERN", ALREADY_DESTROYED);
        }
        DIAGNOSE_ASSERT((oldValue & RESET_BIT) == 0);
    } while (!m_RefCount.compare_exchange_weak(oldValue, oldValue | RESET_BIT));

    if (oldValue != 0) {
        waitForUsers();
    }
    void* const object = m_pObject.exchange(nullptr);
    m_RefCount.store(0);
    return object;
}

void SafePointerHolderBase::waitForUsers() {
    Barrier barrier;
    Barrier* oldPtr = nullptr;
    if (m_barrier.compare_exchange_strong(oldPtr, &barrier)) {
        barrier.wait();
    } else if (oldPtr != usersGone()) {
        failAssertion(
            "oldPtr == 0", "this: $this$, oldPtr: $oldPtr$, m_RefCount: $m_RefCount$,  m_pObject: $m_pObject$ ",
            zemtc::msgarg_ptr("this", this), zemtc::msgarg_ptr("oldPtr", oldPtr),
            zemtc::message_argument("m_RefCount", m_RefCount.load()), zemtc::msgarg_ptr("m_pObject", m_pObject.load()));
    }
    m_barrier.store(nullptr);
    if (barrier.isInUse()) {
        Barrier::reportError("not signaled and waited in destructor", barrier.getCurrentContextPtr());
    }
}

}  // namespace ContainerClient::impl
