#pragma once

#include <cstdint>

#include "zemt/iosfwd.hpp"

namespace Authentication::Client {

/// How far a logon has come, and what its driver does next.
enum class EvalStatus : std::int32_t {
    Initial = 0,          ///< Nothing has been done yet.
    VerifierRequest = 1,  ///< The selected method needs a password that was not given.
    Continue = 2,         ///< Send the output in a further AUTHENTICATE request.
    Final = 3,            ///< Send the output in the CONNECT request.
    Complete = 4,
    Error = 5,
};

/// The status's name, a static text; "(Unknown)" for any other value.
const char* getEvalStatusText(EvalStatus status) noexcept;

zemtc::ostream& operator<<(zemtc::ostream& stream, EvalStatus status);

}  // namespace Authentication::Client
