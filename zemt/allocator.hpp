// The allocator interface. Every object that owns memory gets it from an allocator that was passed to it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "zemt/handle.hpp"
#include "zemt/iosfwd.hpp"
#include "zemt/refcounted.hpp"

namespace zemtc {

class allocator_statistics;
class exception;

/// Labels the component on whose behalf an allocator or a lock is made.
struct quenda_component {
    constexpr quenda_component(int component = 0) noexcept : id(component) {}
    int id;
};

/// What an allocator tells about itself.
class allocator_base : public refcounted {
public:
    virtual const allocator_statistics& getStatistics() const = 0;
    virtual void dumpStatistics(ostream& /*stream*/, const char* /*title*/) const {}
    virtual const char* getName() const { return "<unnamed>"; }
    virtual std::size_t getRefCount() const { return 1; }
};

/// A source of memory; safe to use from several threads. Blocks are not cleared, and a request of 0 bytes gets a
/// distinct block. The `NoThrow` forms answer null where the others throw `bad_alloc`. `caller` is a code address for
/// diagnostics. Names are kept as pointers.
class allocator : public allocator_base {
public:
    [[nodiscard]] void* allocate(std::size_t size) { return checked(allocateNoThrow(size), size, 1, 131, nullptr); }
    [[nodiscard]] void* allocate(std::size_t size, const void* caller) {
        return checked(allocateNoThrow(size, caller), size, 1, 155, caller);
    }
    [[nodiscard]] void* allocateNoThrow(std::size_t size, const void* caller = nullptr) noexcept {
        return allocateNoThrowImpl(size != 0 ? size : 1, caller);
    }

    /// `alignment` is a power of two.
    [[nodiscard]] void* allocateAligned(std::size_t size, std::size_t alignment) {
        return checked(allocateAlignedNoThrow(size, alignment), size, alignment, 179, nullptr);
    }
    [[nodiscard]] void* allocateAligned(std::size_t size, std::size_t alignment, const void* caller) {
        return checked(allocateAlignedNoThrow(size, alignment, caller), size, alignment, 208, caller);
    }
    [[nodiscard]] void* allocateAlignedNoThrow(std::size_t size, std::size_t alignment,
                                               const void* caller = nullptr) noexcept {
        return allocateAlignedNoThrowImpl(size > alignment ? size : alignment, alignment, caller);
    }

    [[nodiscard]] void* allocateViaReservations(std::size_t size, const void* caller = nullptr);
    [[nodiscard]] void* allocateAlignedViaReservations(std::size_t size, std::size_t alignment,
                                                       const void* caller = nullptr);

    /// Frees a block of this allocator; null is allowed.
    void deallocate(void* block, const void* caller = nullptr) noexcept { deallocateImpl(block, caller); }

    /// Allocates for a null block and frees for a size of 0. An existing block can be resized only by an allocator
    /// that knows its block sizes, which the process-wide one does not. On failure the block stays valid.
    [[nodiscard]] void* realloc(void* block, std::size_t size) noexcept { return reallocImpl(block, size, nullptr); }
    [[nodiscard]] void* reallocThrow(void* block, std::size_t size);

    /// The first allocator on the way up from this one that is not temporary; null when there is none.
    allocator* getNonTempParentAllocator();

    // The process-wide allocators. All are the same object, usable before `main` and after it.
    static allocator& global_allocator() noexcept;
    static allocator& internal_global_allocator() noexcept { return global_allocator(); }
    static allocator& composite_allocator() noexcept { return global_allocator(); }
    static allocator& allocate_only_allocator() noexcept { return global_allocator(); }
    /// For read-only literal strings and other users that own nothing.
    static allocator& null_allocator() noexcept { return global_allocator(); }
    /// For adapter strings.
    static allocator& adaptor_allocator() noexcept { return internal_global_allocator(); }

    // Derived allocators. Unless overridden, these four are this allocator with one more reference.
    virtual refcounted_handle<allocator> createSubAllocator(const char* name, const quenda_component& component = {});
    virtual refcounted_handle<allocator> createNUMASubAllocator(const char* name, int node,
                                                                const quenda_component& component = {});
    virtual refcounted_handle<allocator> createCompositeAllocator(const char* name, allocator& second);
    virtual refcounted_handle<allocator> createTempAllocator(const char* name, bool, bool);
    // Unless overridden, these two throw `bad_alloc`.
    virtual refcounted_handle<allocator> createBlockAllocator(const char* name, std::size_t blockSize,
                                                              const quenda_component& component = {});
    virtual refcounted_handle<allocator> createExecAllocator(const char* name, const quenda_component& component = {});

    virtual allocator& smallSizeAllocator() { return *this; }
    virtual allocator* getParentAllocator() const { return nullptr; }
    virtual allocator* getSecondParentAllocator() const { return nullptr; }
    /// The usable size of a block; 0 when the allocator does not know it.
    virtual std::size_t getBlockSize(void* /*block*/) const { return 0; }
    virtual std::size_t getAlignmentSize() const { return 8; }
    virtual bool isBlockAllocator() const { return false; }
    virtual bool isCompositeAllocator() const { return false; }
    virtual bool isTempAllocator() const { return false; }
    virtual void assertEmpty(bool) {}
    virtual void checkIntegrity() const {}
    virtual bool takeOwnershipOfAllocatedBlock(const void* /*block*/) { return false; }
    virtual void notifyOOM(std::size_t /*size*/, bool) const {}

    /// Unless overridden these fail, with `errno` set to `ENOMEM`.
    virtual void* allocateViaReservationsNoThrow(std::size_t size, const void* caller) noexcept;
    virtual void* allocateAlignedViaReservationsNoThrow(std::size_t size, std::size_t alignment,
                                                        const void* caller) noexcept;

    /// Throws the `bad_alloc` of a failed request, with the parameters of `addBadAllocInfo`.
    [[noreturn]] virtual void throwBadAlloc(std::size_t size, std::size_t alignment, const char* file, int line,
                                            const void* caller);

    // Provoked failures, for tests of failure paths. They work on allocators that call the report operation.

    /// Makes the `count`-th reported allocation fail, and all later ones unless `setMalfunctionOnce` is on. 0
    /// switches the facility off. Clears the figures below.
    void setMalfunctionStartCounter(unsigned int count) noexcept;
    void setMalfunctionOnce(bool once) noexcept { malfunctionOnce_ = once; }
    unsigned int getNumFailedAllocations() const noexcept { return failedAllocations_; }
    unsigned int getNumAllocationsBeforeMalfunction() const noexcept { return allocationsBeforeMalfunction_; }
    bool hasMalfunctioned() const noexcept { return malfunctioned_ != 0; }
    bool hasUnexpectedAllocationOccurred() const noexcept { return unexpectedAllocation_; }
    /// Counts one allocation; true when it must fail.
    bool reportAllocationAndHandleFailingModeDueToMalfunctionStartCounter() noexcept;
    virtual bool mayProvokeMalfunctionsInAllocationInterface() const { return true; }
    [[noreturn]] void throwBadAllocProvokedByMalFunction(std::size_t size, std::size_t alignment, int line,
                                                         const void* caller);

protected:
    constexpr allocator() noexcept = default;

    virtual void* allocateNoThrowImpl(std::size_t size, const void* caller) noexcept = 0;
    virtual void* allocateAlignedNoThrowImpl(std::size_t size, std::size_t alignment, const void* caller) noexcept = 0;
    virtual void deallocateImpl(void* block, const void* caller) noexcept = 0;
    virtual void* reallocImpl(void* block, std::size_t size, const void* caller) noexcept;
    virtual void addBadAllocInfo(exception& error, std::size_t size, std::size_t alignment) = 0;

private:
    /// `line` is the number by which error reports know the entry point.
    void* checked(void* block, std::size_t size, std::size_t alignment, int line, const void* caller) {
        if (block == nullptr) [[unlikely]] {
            failRequest(size, alignment, line, caller);
        }
        return block;
    }
    [[noreturn]] void failRequest(std::size_t size, std::size_t alignment, int line, const void* caller);

    std::atomic<std::uint32_t> malfunctionCounter_{0};
    std::atomic<std::uint32_t> failedAllocations_{0};
    std::atomic<std::uint32_t> allocationsBeforeMalfunction_{0};
    std::atomic<std::uint32_t> malfunctioned_{0};
    std::atomic<bool> unexpectedAllocation_{false};
    std::atomic<bool> malfunctionOnce_{false};
};

/// The allocator of message arguments that are built with a stream.
inline allocator& get_emergency_allocator() noexcept {
    return allocator::global_allocator();
}

}  // namespace zemtc

namespace zemtc_extern {

/// The process-wide allocator over the C library's heap. It is never destroyed.
zemtc::allocator& getZemtMallocAllocator() noexcept;

}  // namespace zemtc_extern
