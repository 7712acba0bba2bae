#include <unistd.h>

#include <cstdlib>

#include "zemt/impl/heap.hpp"
#include "zemt/memory.hpp"

namespace zemtc::impl {

void* heapAllocate(std::size_t size, std::size_t alignment) noexcept {
    if (alignment == 0) {
        return std::malloc(size);
    }
    if (alignment == 1 || alignment == 2 || alignment == 4) {
        alignment = sizeof(void*);  // the least that posix_memalign accepts
    }
    void* block = nullptr;
    return ::posix_memalign(&block, alignment, size) == 0 ? block : nullptr;
}

void heapFree(void* block) noexcept {
    std::free(block);
}

void SpinLockScope::yield_task() noexcept {
    ::sleep(0);
}

}  // namespace zemtc::impl
