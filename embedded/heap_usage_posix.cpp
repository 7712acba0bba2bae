#include "embedded/heap_usage.hpp"

#include <malloc.h>

namespace embedded {

std::int64_t heapBytesInUse() {
    const struct mallinfo2 heap = mallinfo2();
    return static_cast<std::int64_t>(heap.uordblks + heap.hblkhd);
}

}  // namespace embedded
