#pragma once

#include <cstdint>

namespace embedded {

/// The bytes that the whole process has allocated and not freed. Unlike its size, this is blind to fragmentation.
std::int64_t heapBytesInUse();

}  // namespace embedded
