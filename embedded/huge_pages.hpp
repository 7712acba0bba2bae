// A large value lives in fresh memory, and taking its pages from the system one by one costs several times as much as
// filling them.
#pragma once

#include <cstddef>

namespace embedded {

/// Asks the system to back a block from `malloc` with huge pages, if it is large. Returns the block, which may be null.
void* preferHugePages(void* block, std::size_t size);

}  // namespace embedded
