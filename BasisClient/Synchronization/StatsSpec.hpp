#pragma once

// The labels that the constructors of the named locks accept. None of them is stored.

#include "zemt/allocator.hpp"

namespace SynchronizationClient::impl {

/// Says which statistics a lock should keep. The client keeps none.
struct StatsSpec {};

}  // namespace SynchronizationClient::impl
