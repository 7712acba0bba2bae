#pragma once

#include "zemt/allocator.hpp"

namespace Crypto {

/// The default allocator of crypto objects. Made on the first call, from any thread, and never destroyed.
zemtc::allocator& getAllocator();

}  // namespace Crypto
