// What the allocator needs of the operating system.
#pragma once

#include <cstddef>

namespace zemtc::impl {

/// A block of the C library's heap, or null. `alignment` is a power of two, or 0 for the heap's own.
void* heapAllocate(std::size_t size, std::size_t alignment) noexcept;

void heapFree(void* block) noexcept;

}  // namespace zemtc::impl
