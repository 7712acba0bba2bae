#include "BasisClient/Synchronization/Mutex.hpp"

#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;
using ExecutionClient::Context;
using ExecutionClient::impl::TLSInstance;

namespace {

/// Called with the system mutex, which an owner has as well unless it has detached the mutex. So any other owner is a
/// thread that exists only in the parent of this forked process.
void disownMissingThread(std::atomic<Owner>& owner, std::int32_t& lockCount) noexcept {
    if (getForkCount() != 0 && owner != NO_OWNER && owner != DETACHED_OWNER) {
        owner = NO_OWNER;
        lockCount = 0;
    }
}

}  // namespace

Mutex::~Mutex() {
    const Owner firstOwner = m_pOwner.exchange(DESTROYED_OWNER);
    if (firstOwner != NO_OWNER || m_LockCount != 0) {
        failAssertion("m_LockCount==0 && s_pInvalidContextPtr == firstOwner",
                      Synchronization__ERR_MUTEX_LOCKED_UNEXPECTED(), zemtc::message_argument("lockCount", m_LockCount),
                      addressArgument("owner", firstOwner), zemtc::msgarg_text("ownerName", describeOwner(firstOwner)));
    }
}

/// Locks a mutex that had an owner although nobody held its system mutex. If it was detached, this waits for the
/// attach, and then for the new owner.
void Mutex::acquireBehindGate(Context& context) noexcept {
    for (bool isOwner = false; !isOwner;) {
        if (owner() == DETACHED_OWNER) {
            m_gate.wait();
            m_gate.signal();
        }
        if (m_systemMutex.lock() == 0) {
            disownMissingThread(m_pOwner, m_LockCount);
            isOwner = claim(context);
        }
    }
}

bool Mutex::tryAcquire(Context& context) noexcept {
    if (owner() == DETACHED_OWNER) {
        if (!m_gate.tryWait()) {
            return false;
        }
        m_gate.signal();
    }
    if ((owner() != NO_OWNER && !m_systemMutex.isLeftBehind()) || !m_systemMutex.tryLock()) {
        return false;
    }
    disownMissingThread(m_pOwner, m_LockCount);
    return claim(context);
}

/// Called with the system mutex by a waiter on a condition variable. Having that doesn't mean that the mutex is free:
/// it may have been locked and detached during the wait.
void Mutex::resumeAfterWait(Context& context, std::int32_t lockCount) noexcept {
    if (owner() == DETACHED_OWNER) [[unlikely]] {
        m_systemMutex.unlock();
        acquireBehindGate(context);
    } else {
        setOwnerPtr(ownerOf(context), NO_OWNER, context);
    }
    m_LockCount = lockCount;
}

bool Mutex::timedWaitLock(std::uint64_t /*timeout*/) noexcept {
    DiagnoseClient::AssertError::triggerAssertUnreachable(__FILE__, __LINE__);
}

bool Mutex::isSelfOwned() const noexcept {
    const Context* const current = TLSInstance;
    return current != nullptr && current != ExecutionClient::impl::invalidContext() && owner() == ownerOf(*current);
}

void Mutex::detachFromCurrentContext() noexcept {
    if (!isSelfOwned() || m_LockCount != 1) {
        failState("Unexpected error while detach on mutex at $addr$, $owner$, $lockcount$",
                  "currentContext != NULL && checkPtr == currentContext && m_LockCount == 1");
    }
    Context& current = *TLSInstance;
    setOwnerPtr(DETACHED_OWNER, ownerOf(current), current);
    m_gate.wait();
    m_systemMutex.unlock();
}

void Mutex::attachToCurrentContext() noexcept {
    Context* const current = Context::selfIfAny();
    if (current == nullptr || owner() != DETACHED_OWNER || m_LockCount != 1) {
        failState("Unexpected error while attach on mutex at $addr$, $owner$, $lockcount$",
                  "currentContext != NULL && s_pDetachedContextPtr == checkPtr && m_LockCount == 1");
    }
    while (m_systemMutex.lock() != 0) {
    }
    m_gate.signal();
    setOwnerPtr(ownerOf(*current), DETACHED_OWNER, *current);
}

void Mutex::failOwner(Owner found, Owner expected, Context& context) noexcept {
    const auto address = zemtc::msgarg_ptr("addr", this);
    const auto expectedOwner = addressArgument("expected", expected);
    const auto name = zemtc::msgarg_text("context", context.getExecutionContextName());
    const auto contextAddress = zemtc::msgarg_ptr("contextaddr", &context);
    if (found == NO_OWNER) {
        failAssertion("0",
                      "mutex at $addr$ not locked but expected with $expected$ by context $context$ at $contextaddr$",
                      address, expectedOwner, name, contextAddress);
    }
    if (found == DETACHED_OWNER) {
        failAssertion("0",
                      "mutex at $addr$ locked but in detached state, "
                      "but expected with $expected$ by context $context$ at $contextaddr$",
                      address, expectedOwner, name, contextAddress);
    }
    failAssertion("0",
                  "mutex at $addr$ locked by context $owner$ at $owneraddr$, "
                  "but expected with $expected$ by context $context$ at $contextaddr$",
                  address, expectedOwner, name, contextAddress, zemtc::msgarg_text("owner", "unknown context"),
                  addressArgument("owneraddr", found));
}

void Mutex::failUnlock(Context& context) noexcept {
    const auto address = zemtc::msgarg_ptr("addr", this);
    const auto name = zemtc::msgarg_text("context", context.getExecutionContextName());
    const auto contextAddress = zemtc::msgarg_ptr("contextaddr", &context);
    const Owner found = owner();
    if (found == DETACHED_OWNER) {
        failAssertion(
            "0", "Mutex at $addr$ locked but in detached state, but unlocking by context $context$ at $contextaddr$",
            address, name, contextAddress);
    }
    failAssertion("0",
                  "Mutex at $addr$ not locked when unlocking by context $context$ at $contextaddr$ ownerId $ownerId$",
                  address, name, contextAddress, addressArgument("ownerId", found));
}

void Mutex::failState(const char* message, const char* condition) noexcept {
    failAssertion(condition, message, zemtc::msgarg_ptr("addr", this), addressArgument("owner", owner()),
                  zemtc::message_argument("lockcount", m_LockCount));
}

}  // namespace SynchronizationClient
