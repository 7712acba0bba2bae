#include "BasisClient/Synchronization/ReadWriteLock.hpp"

#include "BasisClient/Synchronization/Countdown.hpp"
#include "BasisClient/Synchronization/impl/ContextOwner.hpp"
#include "BasisClient/Synchronization/impl/Failure.hpp"

namespace SynchronizationClient {

using namespace impl;
using ExecutionClient::Context;

namespace {

/// The bits that may stand beside shared holds.
constexpr std::uint64_t SHARABLE_BITS = RWL_SHRD_MASK | RWL_INTD_LOCK;

auto bitsArgument(const char* name, std::uint64_t bits) noexcept {
    return zemtc::message_argument(name, bits);
}

auto nameArgument(const Context& context) noexcept {
    return zemtc::msgarg_text("context", context.getExecutionContextName());
}

Context& contextOrSelf(Context* context) {
    return context != nullptr ? *context : Context::self();
}

/// Raises the error for one shared hold more than the word can count.
template <class... Arguments>
[[noreturn]] void failTooManyShared(std::uint64_t bits, const Arguments&... further) {
    failAssertion("new_LockCount == (new_LockCount & impl::RWL_SHRD_MASK)",
                  Synchronization__ERR_RWLOCK_TOOMANY_SHARED(), bitsArgument("LockBits", bits),
                  bitsArgument("new_LockCount", (bits & RWL_SHRD_MASK) + 1), further...);
}

template <class... Arguments>
[[noreturn]] void failOwnerWith(const char* message, const ReadWriteLock* lock, Owner expected, const Context& context,
                                const Arguments&... further) {
    failAssertion("0", message, zemtc::msgarg_ptr("addr", lock), addressArgument("expected", expected),
                  nameArgument(context), zemtc::msgarg_ptr("contextaddr", &context), further...);
}

[[noreturn]] void failOwner(const ReadWriteLock* lock, Owner found, Owner expected, const Context& context) {
    switch (found) {
    case NO_OWNER:
        failOwnerWith("rwlock at $addr$ not locked but expected with $expected$ by context $context$ at $contextaddr$",
                      lock, expected, context);
    case DESTROYED_OWNER:
        failOwnerWith(
            "rwlock at $addr$ in destroyed state, "
            "but expected with $expected$ by context $context$ at $contextaddr$",
            lock, expected, context);
    case DETACHED_OWNER:
        failOwnerWith(
            "rwlock at $addr$ locked but in detached state, "
            "but expected with $expected$ by context $context$ at $contextaddr$",
            lock, expected, context);
    default:
        failOwnerWith(
            "rwlock at $addr$ locked by context $owner$ at $owneraddr$, "
            "but expected with $expected$ by context $context$ at $contextaddr$",
            lock, expected, context, zemtc::msgarg_text("owner", "unkown context"),
            addressArgument("owneraddr", found));
    }
}

}  // namespace

ReadWriteLock::~ReadWriteLock() {
    const Owner firstOwner = m_pOwner.exchange(DESTROYED_OWNER);
    if (firstOwner != NO_OWNER || isLocked()) {
        failAssertion("m_LockBits==0 && s_pInvalidContextPtr == firstOwner",
                      Synchronization__ERR_RWLOCK_LOCKED_UNEXPECTED(),
                      zemtc::msgarg_text("context", describeOwner(firstOwner)), addressArgument("m_pOwner", firstOwner),
                      bitsArgument("m_LockBits", lockBits()));
    }
    DIAGNOSE_ASSERT(m_LLPromoEvent.isSet() == true);
}

void ReadWriteLock::setOwnerPtr(Owner next, Owner expected, Context& context) noexcept {
    const Owner found = owner();
    m_pOwner.store(next, std::memory_order_relaxed);
    if (found != expected) [[unlikely]] {
        failOwner(this, found, expected, context);
    }
}

// Shared holds

/// Enters a hold that the caller has on the system lock into the lock word, as do the other `record` functions.
inline void ReadWriteLock::recordShared() noexcept {
    const std::uint64_t before = m_LockBits.fetch_add(1);
    if ((before & RWL_SHRD_MASK) == RWL_SHRD_MASK) [[unlikely]] {
        failTooManyShared(before, bitsArgument("lockCount", 1));
    }
    if ((before & ~SHARABLE_BITS) != 0) [[unlikely]] {
        failAssertion("old_LockBits == (old_LockBits & (impl::RWL_SHRD_MASK | impl::RWL_INTD_LOCK))",
                      "oldLockBits = $old$", bitsArgument("old", before));
    }
}

bool ReadWriteLock::tryLockSharedLL(Context* /*context*/, std::uint64_t lockCount) noexcept {
    DIAGNOSE_ASSERT(lockCount == 1);
    if (!m_LLPromoEvent.looksSet() || !m_systemLock.tryLockShared()) {
        return false;
    }
    recordShared();
    return true;
}

void ReadWriteLock::lockShared(Context& context, std::uint64_t lockCount) noexcept {
    if (!tryLockSharedLL(&context, lockCount)) {
        if (!m_LLPromoEvent.looksSet()) {
            m_LLPromoEvent.wait();
        }
        m_systemLock.lockShared();
        recordShared();
    }
}

bool ReadWriteLock::timedWaitLockShared(Context& context, std::uint64_t timeout, std::uint64_t lockCount) noexcept {
    if (tryLockSharedLL(&context, lockCount)) {
        return false;
    }
    const Countdown countdown(timeout);
    if (m_LLPromoEvent.timedWait(timeout)) {
        return true;
    }
    const auto remaining = countdown.remaining();
    if (!remaining || m_systemLock.timedWaitLockShared(*remaining)) {
        return true;
    }
    recordShared();
    return false;
}

void ReadWriteLock::unlockShared(Context& context, std::uint64_t unlockCount) noexcept {
    const std::uint64_t before = m_LockBits.fetch_sub(unlockCount);
    if ((before & RWL_SHRD_MASK) < unlockCount) [[unlikely]] {
        failAssertion("old_SharedCount >= lockCount", Synchronization__ERR_RWLOCK_NOTENOUGH_SHARED(),
                      nameArgument(context), bitsArgument("LockBits", before),
                      bitsArgument("unlock_count", unlockCount));
    }
    for (; unlockCount > 0; --unlockCount) {
        m_systemLock.unlockShared();
    }
}

/// One more hold for somebody who has one.
void ReadWriteLock::addSharedHold() noexcept {
    const std::uint64_t before = m_LockBits.fetch_add(1);
    if ((before & RWL_SHRD_MASK) == 0) {
        failAssertion("old_LockCount>0");
    }
    if ((before & RWL_SHRD_MASK) == RWL_SHRD_MASK) {
        failTooManyShared(before);
    }
    DIAGNOSE_ASSERT(m_systemLock.tryLockSharedAgain());  // it must not queue behind a writer who waits for it
}

// Intent holds

/// Takes the writer mutex and then the system lock within one time-out; both or neither. True means timed out.
bool ReadWriteLock::timedOutAsWriter(std::uint64_t timeout,
                                     bool (SystemReadWriteLock::*timedWaitLock)(std::uint64_t)) noexcept {
    const Countdown countdown(timeout);
    if (m_writerMutex.timedWaitLock(timeout)) {
        return true;
    }
    const auto remaining = countdown.remaining();
    if (!remaining || (m_systemLock.*timedWaitLock)(*remaining)) {
        m_writerMutex.unlock();
        return true;
    }
    return false;
}

void ReadWriteLock::recordIntent(Context& context) noexcept {
    const std::uint64_t before = m_LockBits.fetch_or(RWL_INTD_LOCK);
    if ((before & ~RWL_SHRD_MASK) != 0) [[unlikely]] {
        failAssertion("old_LockBits == (old_LockBits & impl::RWL_SHRD_MASK)", "oldLockBits = $old$",
                      bitsArgument("old", before));
    }
    setOwnerPtr(ownerOf(context), NO_OWNER, context);
}

/// Ends the intent hold but for the writer mutex.
void ReadWriteLock::clearIntent(Context& context) noexcept {
    setOwnerPtr(NO_OWNER, ownerOf(context), context);
    const std::uint64_t before = m_LockBits.fetch_and(~RWL_INTD_LOCK);
    if ((before & RWL_INTD_LOCK) == 0) [[unlikely]] {
        failAssertion("old_LockBits & impl::RWL_INTD_LOCK", Synchronization__ERR_RWLOCK_NOTINTEND(),
                      nameArgument(context), bitsArgument("LockBits", before));
    }
    m_systemLock.unlockShared();
}

void ReadWriteLock::lockIntent(Context& context) noexcept {
    if (owner() == ownerOf(context)) {
        failAssertion("m_pOwner != &context", "Try to lock intend but is already lock exclusive by this context.");
    }
    m_writerMutex.lock();
    m_systemLock.lockShared();
    recordIntent(context);
}

bool ReadWriteLock::tryLockIntentLL(Context* context) noexcept {
    if (!m_writerMutex.tryLock()) {
        return false;
    }
    if (!m_systemLock.tryLockShared()) {
        m_writerMutex.unlock();
        return false;
    }
    recordIntent(contextOrSelf(context));
    return true;
}

bool ReadWriteLock::timedWaitLockIntent(Context& context, std::uint64_t timeout) noexcept {
    if (tryLockIntentLL(&context)) {
        return false;
    }
    if (timedOutAsWriter(timeout, &SystemReadWriteLock::timedWaitLockShared)) {
        return true;
    }
    if (owner() == ownerOf(context)) {
        failAssertion("checkPtr != &context", "own context unexpected, $owner$", addressArgument("owner", owner()));
    }
    recordIntent(context);
    return false;
}

void ReadWriteLock::unlockIntent(Context& context) noexcept {
    DIAGNOSE_ASSERT(m_LockBits & impl::RWL_INTD_LOCK);
    clearIntent(context);
    m_writerMutex.unlock();
}

// Exclusive holds

void ReadWriteLock::recordExclusive(Context& context) noexcept {
    DIAGNOSE_ASSERT(m_LockBits == 0);
    m_LockBits.store(RWL_EXCL_LOCK, std::memory_order_release);
    setOwnerPtr(ownerOf(context), NO_OWNER, context);
}

void ReadWriteLock::lockExclusive(Context& context) noexcept {
    m_writerMutex.lock();
    m_systemLock.lockExclusive();
    recordExclusive(context);
}

bool ReadWriteLock::tryLockExclusiveLL(Context* context) noexcept {
    if (!m_writerMutex.tryLock()) {
        return false;
    }
    if (!m_systemLock.tryLockExclusive()) {
        m_writerMutex.unlock();
        return false;
    }
    if (isLocked()) {
        failAssertion("m_LockBits == 0", "m_LockBits != 0 $bits$", bitsArgument("bits", lockBits()));
    }
    recordExclusive(contextOrSelf(context));
    return true;
}

bool ReadWriteLock::timedWaitLockExclusive(Context& context, std::uint64_t timeout) noexcept {
    if (tryLockExclusiveLL(&context)) {
        return false;
    }
    if (timedOutAsWriter(timeout, &SystemReadWriteLock::timedWaitLockExclusive)) {
        return true;
    }
    recordExclusive(context);
    return false;
}

void ReadWriteLock::unlockExclusive(Context& context) noexcept {
    DIAGNOSE_ASSERT(m_LockBits & impl::RWL_EXCL_LOCK);
    setOwnerPtr(NO_OWNER, ownerOf(context), context);
    m_LockBits.store(0, std::memory_order_release);
    m_systemLock.unlockExclusive();
    m_writerMutex.unlock();
}

// Changes of mode and owner. The writer mutex stays locked throughout, so no other writer gets in between.

bool ReadWriteLock::promoteToExclusive(Context& context) noexcept {
    DIAGNOSE_ASSERT(m_LockBits & impl::RWL_INTD_LOCK);
    m_LLPromoEvent.reset();
    clearIntent(context);
    m_systemLock.lockExclusive();
    recordExclusive(context);
    m_LLPromoEvent.set();
    return true;
}

void ReadWriteLock::demoteToShared(Context& context, std::uint64_t lockCount) noexcept {
    if (lockCount == 0 || (lockBits() & RWL_LOCK_MASK) == 0) {
        failAssertion("lockCount>0 && m_LockBits & impl::RWL_LOCK_MASK");
    }
    DIAGNOSE_ASSERT(lockCount == 1);
    setOwnerPtr(NO_OWNER, ownerOf(context), context);

    const std::uint64_t before = m_LockBits.fetch_and(~RWL_LOCK_MASK);
    if ((before & RWL_LOCK_MASK) == 0) {
        failAssertion("old_LockBits & impl::RWL_LOCK_MASK", Synchronization__ERR_RWLOCK_NOTEXCLUSIVE(),
                      nameArgument(context), bitsArgument("LockBits", before));
    }
    if ((before & RWL_INTD_LOCK) != 0) {
        m_systemLock.unlockShared();
    } else if ((before & RWL_SHRD_MASK) == 0) {
        m_systemLock.unlockExclusive();
    } else {
        failAssertion("(old_LockBits & impl::RWL_INTD_LOCK) || old_Shrds==0");
    }

    DIAGNOSE_ASSERT(m_LLPromoEvent.isSet());
    m_systemLock.lockShared();
    recordShared();
    m_writerMutex.unlock();
}

void ReadWriteLock::detachFromCurrentContext() noexcept {
    if ((lockBits() & RWL_LOCK_MASK) != 0) {
        Context& current = Context::self();
        setOwnerPtr(DETACHED_OWNER, ownerOf(current), current);
        m_systemLock.detachFromCurrentContext();
        m_writerMutex.detachFromCurrentContext();
    }
}

void ReadWriteLock::attachToCurrentContext() noexcept {
    if ((lockBits() & RWL_LOCK_MASK) != 0) {
        Context& current = Context::self();
        setOwnerPtr(ownerOf(current), DETACHED_OWNER, current);
        m_writerMutex.attachToCurrentContext();
        m_systemLock.attachToCurrentContext();
    }
}

// Scopes and handles

RelockableRWScope::RelockableRWScope(SharedLock& view) noexcept
    : RelockableRWScope(static_cast<ReadWriteLock&>(view), Mode::Shared) {
    m_lock->lockShared(*m_context, 1);
}

RelockableRWScope::RelockableRWScope(IntentLock& view) noexcept
    : RelockableRWScope(static_cast<ReadWriteLock&>(view), Mode::Intent) {
    m_lock->lockIntent(*m_context);
}

RelockableRWScope::RelockableRWScope(ExclusiveLock& view) noexcept
    : RelockableRWScope(static_cast<ReadWriteLock&>(view), Mode::Exclusive) {
    m_lock->lockExclusive(*m_context);
}

void RelockableRWScope::unlock() noexcept {
    switch (std::exchange(m_mode, Mode::None)) {
    case Mode::None: break;
    case Mode::Shared: m_lock->unlockShared(*m_context, 1); break;
    case Mode::Intent: m_lock->unlockIntent(*m_context); break;
    case Mode::Exclusive: m_lock->unlockExclusive(*m_context); break;
    default: DiagnoseClient::AssertError::triggerAssertUnreachable(__FILE__, __LINE__);
    }
}

SharedHandle SharedHandle::copy() const noexcept {
    SharedHandle second;
    if (m_lock != nullptr) {
        ReadWriteLock& rwlock = *m_lock;
        DIAGNOSE_ASSERT(rwlock.isLockedShared());
        rwlock.addSharedHold();
        second.m_lock = m_lock;
    }
    return second;
}

}  // namespace SynchronizationClient
