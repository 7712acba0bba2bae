#include "embedded/huge_pages.hpp"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>

namespace embedded {

void* preferHugePages(void* block, std::size_t size) {
    constexpr std::size_t SmallestLargeBlock = std::size_t{4} << 20;
    if (size >= SmallestLargeBlock && block != nullptr) {
        // From the start of its first page: `realloc` can move a block without copying only while it is one mapping.
        const std::size_t lead = reinterpret_cast<std::uintptr_t>(block) % static_cast<std::size_t>(getpagesize());
        madvise(static_cast<char*>(block) - lead, lead + size,
                MADV_HUGEPAGE);  // Only a hint, so a refusal is no error.
    }
    return block;
}

}  // namespace embedded
