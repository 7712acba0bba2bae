// The allocator over the C library's heap. Users need only zemt/allocator.hpp.
#pragma once

#include "zemt/allocator.hpp"

namespace zemtc_extern {

class ZemtMallocAllocator : public zemtc::allocator {
public:
    /// An allocator without a parent: releasing its last reference does nothing.
    constexpr explicit ZemtMallocAllocator(const char* name) noexcept : name_(name) {}

    /// A child whose own storage came from `parent`, which it keeps alive until its last `release`.
    ZemtMallocAllocator(const char* name, zemtc::allocator& parent, std::size_t alignment);

    void release() override;
    void addReference() override { references_.fetch_add(1); }

    /// There are no statistics: ends the process.
    const zemtc::allocator_statistics& getStatistics() const override;
    const char* getName() const override { return name_; }
    zemtc::allocator* getParentAllocator() const override { return parent_; }
    std::size_t getAlignmentSize() const override { return alignment_; }

    /// A child that aligns its blocks to `blockSize` when that is a power of two, and to 4096 when it is 0.
    zemtc::refcounted_handle<zemtc::allocator> createBlockAllocator(
        const char* name, std::size_t blockSize, const zemtc::quenda_component& component = {}) override;

protected:
    void* allocateNoThrowImpl(std::size_t size, const void* caller) noexcept override;
    void* allocateAlignedNoThrowImpl(std::size_t size, std::size_t alignment, const void* caller) noexcept override;
    void deallocateImpl(void* block, const void* caller) noexcept override;
    void addBadAllocInfo(zemtc::exception& error, std::size_t size, std::size_t alignment) override;

private:
    const char* name_;
    zemtc::allocator* parent_ = nullptr;
    std::atomic<std::uint64_t> references_{1};
    std::size_t alignment_ = 0;  ///< Of the blocks of the plain allocate operations; 0 leaves it to the heap.
};

}  // namespace zemtc_extern
