#include <malloc.h>

#include "zemt/impl/heap.hpp"
#include "zemt/impl/windows_api.h"
#include "zemt/memory.hpp"

namespace zemtc::impl {

void* heapAllocate(std::size_t size, std::size_t alignment) noexcept {
    constexpr std::size_t usualAlignment = 16;
    // The C library ends the process for an alignment that is no power of two, and its own sum of the two may wrap.
    if ((alignment & (alignment - 1)) != 0 || size > PTRDIFF_MAX || alignment > PTRDIFF_MAX / 2) {
        return nullptr;
    }
    return ::_aligned_malloc(size, alignment != 0 ? alignment : usualAlignment);
}

void heapFree(void* block) noexcept {
    ::_aligned_free(block);
}

void SpinLockScope::yield_task() noexcept {
    ::Sleep(0);
}

}  // namespace zemtc::impl
