#include "embedded/heap_usage.hpp"

#include <malloc.h>
#include <windows.h>

namespace embedded {

std::int64_t heapBytesInUse() {
    const auto heap = reinterpret_cast<HANDLE>(_get_heap_handle());
    std::int64_t bytes = 0;
    HeapLock(heap);
    for (PROCESS_HEAP_ENTRY entry{}; HeapWalk(heap, &entry);) {
        bytes += (entry.wFlags & PROCESS_HEAP_ENTRY_BUSY) != 0 ? entry.cbData : 0;
    }
    HeapUnlock(heap);
    return bytes;
}

}  // namespace embedded
