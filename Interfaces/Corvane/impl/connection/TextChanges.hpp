#pragma once

#include <cstdint>

namespace Corvane {

/// Counts what a connection has done that may concern the texts which it has prepared.
struct TextChanges {
    std::uint32_t ofEncryption = 0;  ///< A column may have been encrypted, or no longer be.
    std::uint32_t ofContext = 0;     ///< Another schema or user: the same text may now name other tables.
};

}  // namespace Corvane
