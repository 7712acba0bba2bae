#include "embedded/huge_pages.hpp"

namespace embedded {

/// Windows takes no such hint for a block of the heap.
void* preferHugePages(void* block, std::size_t /*size*/) {
    return block;
}

}  // namespace embedded
