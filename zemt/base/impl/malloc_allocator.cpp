#include "zemt/malloc_allocator.hpp"

#include <bit>
#include <cstdlib>

#include "zemt/exception.hpp"
#include "zemt/impl/heap.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace zemtc_extern {
namespace {

constinit zemtc::impl::never_destroyed<ZemtMallocAllocator> processAllocator("ZemtMallocAllocator");

}  // namespace

zemtc::allocator& getZemtMallocAllocator() noexcept {
    return processAllocator.value;
}

ZemtMallocAllocator::ZemtMallocAllocator(const char* name, zemtc::allocator& parent, std::size_t alignment)
    : name_(name), parent_(&parent), alignment_(alignment) {
    parent.addReference();
}

void ZemtMallocAllocator::release() {
    std::uint64_t count = references_.load();
    while (count > 1) {
        if (references_.compare_exchange_weak(count, count - 1)) {
            return;
        }
    }
    if (zemtc::allocator* parent = parent_) {
        zemtc::default_deleter::destroy(this, *parent);
        parent->release();
    }
}

const zemtc::allocator_statistics& ZemtMallocAllocator::getStatistics() const {
    std::abort();
}

zemtc::refcounted_handle<zemtc::allocator> ZemtMallocAllocator::createBlockAllocator(const char* name,
                                                                                     std::size_t blockSize,
                                                                                     const zemtc::quenda_component&) {
    std::size_t alignment = 4096;
    if (blockSize != 0) {
        alignment = std::has_single_bit(blockSize) ? blockSize : 0;
    }
    void* storage = allocate(sizeof(ZemtMallocAllocator));
    return zemtc::refcounted_handle<zemtc::allocator>(new (storage) ZemtMallocAllocator(name, *this, alignment));
}

void* ZemtMallocAllocator::allocateNoThrowImpl(std::size_t size, const void*) noexcept {
    return zemtc::impl::heapAllocate(size, alignment_);
}

void* ZemtMallocAllocator::allocateAlignedNoThrowImpl(std::size_t size, std::size_t alignment, const void*) noexcept {
    return alignment != 0 ? zemtc::impl::heapAllocate(size, alignment) : nullptr;
}

void ZemtMallocAllocator::deallocateImpl(void* block, const void*) noexcept {
    zemtc::impl::heapFree(block);
}

void ZemtMallocAllocator::addBadAllocInfo(zemtc::exception& error, std::size_t size, std::size_t alignment) {
    error << zemtc::message_argument("size", size) << zemtc::msgarg_text("name", getName())
          << zemtc::msgarg_text("type", "ZemtMallocAllocator");
    if (alignment != 1) {
        error << zemtc::message_argument("alignment", alignment);
    }
}

}  // namespace zemtc_extern

zemtc::allocator& zemtc::allocator::global_allocator() noexcept {
    return zemtc_extern::getZemtMallocAllocator();
}
