// What all files of the module share.
#pragma once

#include "zemt/allocator.hpp"

namespace orvik_talvo_client_2_28_20 {

/// The allocator of the add-on's template-library objects.
inline zemtc::allocator& node_global_allocator() {
    return zemtc::allocator::internal_global_allocator();
}

}  // namespace orvik_talvo_client_2_28_20
