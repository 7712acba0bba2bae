// What the module's classes share: the process-wide limits and counters of connections.
#pragma once

#include <atomic>
#include <cstdint>

#include "zemt/allocator.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The allocator of the add-on's template-library objects.
inline zemtc::allocator& node_global_allocator() {
    return zemtc::allocator::internal_global_allocator();
}

}  // namespace orvik_talvo_client_2_28_20
