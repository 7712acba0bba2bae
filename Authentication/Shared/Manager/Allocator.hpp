#pragma once

#include "zemt/allocator.hpp"

namespace Authentication {

/// The allocator of the component's process-wide objects. Made on the first call, from any thread, and never destroyed.
zemtc::allocator& getAllocator();

}  // namespace Authentication
