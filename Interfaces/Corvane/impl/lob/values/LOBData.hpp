// The variable that an application binds for a LOB host type.
#pragma once

#include <cstdint>

namespace Corvane {

class ConnectionItem;

struct LOBData {
    std::uint64_t handle = 0;  ///< The serial number of a LOB handle; 0 for none.
    ConnectionItem* item = nullptr;
};

static_assert(sizeof(LOBData) == 16, "the stride of a bound array");

}  // namespace Corvane
