#include "zemt/memory.hpp"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "zemt/import.hpp"
#include "zemt/stdexcept.hpp"

namespace zemtc {
namespace {

/// The source name that allocation failures carry. It and its line numbers are part of the error texts.
constexpr const char* sourceName = "zemt/impl/memory";

constexpr std::uintptr_t releasingBit = 1;

/// Destroys an object that holds a reference to its allocator, and gives up that reference last.
void dispose(releasable* object, allocator& owner) {
    destroy(object, owner);
    owner.release();
}

}  // namespace

void refcounted::addReferences(std::size_t count) {
    for (; count > 0; --count) {
        addReference();
    }
}

allocated_refcounted::allocated_refcounted(allocator& owner) : allocator_(&owner) {
    owner.addReference();
}

allocated_refcounted::~allocated_refcounted() {
    if (references_.load(std::memory_order_relaxed) != 0) {
        allocator_->release();
    }
}

void allocated_refcounted::destroyImp() {
    references_.store(0, std::memory_order_relaxed);
    dispose(this, *allocator_);
}

allocated_releasable::allocated_releasable(allocator& owner) : allocator_(reinterpret_cast<std::uintptr_t>(&owner)) {
    owner.addReference();
}

allocated_releasable::~allocated_releasable() {
    if ((allocator_ & releasingBit) == 0) {
        get_allocator().release();
    }
}

void allocated_releasable::release() {
    allocator_ |= releasingBit;
    dispose(this, get_allocator());
}

allocator& allocated_releasable::get_allocator() const noexcept {
    return *reinterpret_cast<allocator*>(allocator_ & ~releasingBit);
}

void* allocator::allocateViaReservations(std::size_t size, const void* caller) {
    return checked(allocateViaReservationsNoThrow(size, caller), size, 1, 240, caller);
}

void* allocator::allocateAlignedViaReservations(std::size_t size, std::size_t alignment, const void* caller) {
    return checked(allocateAlignedViaReservationsNoThrow(size, alignment, caller), size, alignment, 249, caller);
}

void* allocator::allocateViaReservationsNoThrow(std::size_t size, const void* /*caller*/) noexcept {
    notifyOOM(size, false);
    errno = ENOMEM;
    return nullptr;
}

void* allocator::allocateAlignedViaReservationsNoThrow(std::size_t size, std::size_t /*alignment*/,
                                                       const void* caller) noexcept {
    return allocator::allocateViaReservationsNoThrow(size, caller);
}

void* allocator::reallocThrow(void* block, std::size_t size) {
    void* resized = realloc(block, size);
    return size == 0 ? resized : checked(resized, size, 1, 308, nullptr);
}

void* allocator::reallocImpl(void* block, std::size_t size, const void* caller) noexcept {
    if (size == 0) {
        deallocateImpl(block, caller);
        return nullptr;
    }
    if (block == nullptr) {
        return allocateNoThrowImpl(size, caller);
    }
    const std::size_t oldSize = getBlockSize(block);
    if (oldSize == 0) {
        return nullptr;
    }
    if (size <= oldSize && (size > oldSize / 2 || oldSize <= 16)) {
        return block;
    }
    void* moved = allocateNoThrowImpl(size, caller);
    if (moved != nullptr) {
        std::memcpy(moved, block, std::min(size, oldSize));
        deallocateImpl(block, caller);
    }
    return moved;
}

allocator* allocator::getNonTempParentAllocator() {
    allocator* current = this;
    while (current != nullptr && current->isTempAllocator()) {
        current = current->getParentAllocator();
    }
    return current;
}

refcounted_handle<allocator> allocator::createSubAllocator(const char*, const quenda_component&) {
    return refcounted_handle<allocator>::share(this);
}

refcounted_handle<allocator> allocator::createNUMASubAllocator(const char*, int, const quenda_component&) {
    return refcounted_handle<allocator>::share(this);
}

refcounted_handle<allocator> allocator::createCompositeAllocator(const char*, allocator&) {
    return refcounted_handle<allocator>::share(this);
}

refcounted_handle<allocator> allocator::createTempAllocator(const char* name, bool, bool) {
    return createSubAllocator(name, 0);
}

refcounted_handle<allocator> allocator::createBlockAllocator(const char*, std::size_t, const quenda_component&) {
    tThrow(bad_alloc(sourceName, 278, /*quiet=*/true));
}

refcounted_handle<allocator> allocator::createExecAllocator(const char*, const quenda_component&) {
    tThrow(bad_alloc(sourceName, 285, /*quiet=*/true));
}

void allocator::throwBadAlloc(std::size_t size, std::size_t alignment, const char* file, int line, const void* caller) {
    bad_alloc error(file, line, caller);
    addBadAllocInfo(error, size, alignment);
    tThrow(error);
}

void allocator::failRequest(std::size_t size, std::size_t alignment, int line, const void* caller) {
    throwBadAlloc(size, alignment, sourceName, line, caller);
    impl::throw_check_base::throw_returned();
}

void allocator::throwBadAllocProvokedByMalFunction(std::size_t size, std::size_t alignment, int line,
                                                   const void* caller) {
    failRequest(size, alignment, line, caller);
}

void allocator::setMalfunctionStartCounter(unsigned int count) noexcept {
    malfunctionCounter_ = count;
    failedAllocations_ = 0;
    allocationsBeforeMalfunction_ = 0;
    malfunctioned_ = 0;
    unexpectedAllocation_ = false;
}

bool allocator::reportAllocationAndHandleFailingModeDueToMalfunctionStartCounter() noexcept {
    std::uint32_t count = malfunctionCounter_;
    while (count > 1 && !malfunctionCounter_.compare_exchange_weak(count, count - 1)) {
    }
    if (count == 1) {
        malfunctioned_ = 1;
        if (malfunctionOnce_) {
            malfunctionCounter_.compare_exchange_strong(count, 0);
        }
        errno = ENOMEM;
        ++failedAllocations_;
        return true;
    }
    if (hasMalfunctioned()) {
        if (count > 1 || !malfunctionOnce_) {
            unexpectedAllocation_ = true;
        }
    } else if (count > 1) {
        ++allocationsBeforeMalfunction_;
    }
    return false;
}

void impl::throwBadAllocation(std::size_t count) {
    tThrow(bad_alloc(sourceName, 440) << msgarg_text("", "trying to allocate ") << message_argument("items: ", count));
}

void new_handler() {
    tThrow(bad_alloc(sourceName, 449));
}

void unexpected_handler() noexcept {
    zemtc_extern::import::abort(sourceName, 454, "unexpected exception type thrown");
}

}  // namespace zemtc
