#pragma once

#include "zemt/allocator.hpp"

namespace Corvane {

/// The allocator of the runtime and of all objects that belong to no connection.
inline zemtc::allocator& clientlib_allocator() noexcept {
    return zemtc::allocator::internal_global_allocator();
}

}  // namespace Corvane
