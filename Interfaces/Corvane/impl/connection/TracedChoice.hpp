#pragma once

#include <cstdint>
#include <optional>

#include "interfaces-common/CallStackInfo.hpp"

namespace Corvane {

/// Writes the return line of a function that chooses a session, with 0 for a failure, and passes the choice on.
inline std::optional<std::int32_t> tracedChoice(const InterfacesCommon::TracedCall& call,
                                                std::optional<std::int32_t> id) {
    call.returns(id.value_or(0));
    return id;
}

}  // namespace Corvane
