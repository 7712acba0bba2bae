#pragma once

#include <cstdint>
#include <span>

namespace Corvane {

/// One request of the server for a stream.
struct TavecStreamHandle {
    std::int32_t tableID = 0;
    std::int32_t rowCount = 0;            ///< As asked for; -2 is a reset.
    std::span<const unsigned char> mask;  ///< Empty for none, and else with at least a byte for each column.
};

}  // namespace Corvane
