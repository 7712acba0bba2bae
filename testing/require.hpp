// How a fuzz target says that it has found a fault.
#pragma once

#include <cstdlib>

namespace testing {

/// Ends the process unless `holds`.
inline void require(bool holds) {
    if (!holds) {
        std::abort();
    }
}

}  // namespace testing
