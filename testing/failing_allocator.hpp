// An allocator for tests of failure paths and leaks.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <cstddef>
#include <new>

#include "zemt/malloc_allocator.hpp"

namespace testing {

/// Counts its blocks and fails on request. The test fails when blocks are still out at its end.
class FailingAllocator : public zemtc_extern::ZemtMallocAllocator {
public:
    FailingAllocator() : ZemtMallocAllocator("FailingAllocator") {}
    ~FailingAllocator() override { EXPECT_EQ(liveBlocks(), 0U) << "blocks were leaked"; }

    /// The `n`-th allocation from now (1 is the next) fails, and every later one.
    void failFrom(unsigned int n) {
        setMalfunctionOnce(false);
        setMalfunctionStartCounter(n);
    }

    /// Only the `n`-th allocation from now fails.
    void failAt(unsigned int n) {
        setMalfunctionOnce(true);
        setMalfunctionStartCounter(n);
    }

    void stopFailing() { setMalfunctionStartCounter(0); }

    /// Blocks handed out and not yet freed.
    std::size_t liveBlocks() const { return allocations_ - deallocations_; }
    /// Blocks handed out so far.
    std::size_t allocations() const { return allocations_; }
    /// The size of the latest request.
    std::size_t lastSize() const { return lastSize_; }

protected:
    void* allocateNoThrowImpl(std::size_t size, const void* caller) noexcept override {
        return admit(size) ? count(ZemtMallocAllocator::allocateNoThrowImpl(size, caller)) : nullptr;
    }

    void* allocateAlignedNoThrowImpl(std::size_t size, std::size_t alignment, const void* caller) noexcept override {
        return admit(size) ? count(ZemtMallocAllocator::allocateAlignedNoThrowImpl(size, alignment, caller)) : nullptr;
    }

    void deallocateImpl(void* block, const void* caller) noexcept override {
        deallocations_ += block != nullptr ? 1 : 0;
        ZemtMallocAllocator::deallocateImpl(block, caller);
    }

private:
    /// Absurd sizes are refused here, because the sanitizers end the process over them.
    bool admit(std::size_t size) {
        lastSize_ = size;
        return !reportAllocationAndHandleFailingModeDueToMalfunctionStartCounter() && size < (std::size_t{1} << 36);
    }

    void* count(void* block) {
        allocations_ += block != nullptr ? 1 : 0;
        return block;
    }

    std::atomic<std::size_t> allocations_{0};
    std::atomic<std::size_t> deallocations_{0};
    std::atomic<std::size_t> lastSize_{0};
};

/// Runs `work(allocator)` with the first allocation failing, then the second, and so on, until a run meets no
/// failure. A run may end in `bad_alloc` but must leak nothing. Answers the number of runs that met a failure.
template <class Work>
unsigned int failEachAllocation(Work work) {
    for (unsigned int n = 1;; ++n) {
        SCOPED_TRACE(Message() << "allocation " << n << " fails");
        FailingAllocator allocator;
        allocator.failFrom(n);
        try {
            work(allocator);
        } catch (const std::bad_alloc&) {
            continue;
        }
        if (!allocator.hasMalfunctioned()) {
            return n - 1;
        }
    }
}

}  // namespace testing
