// The client error table, for the error model. Code that detects an error needs only ErrorCode.hpp.
#pragma once

#include <cstdint>
#include <span>

#include "Interfaces/Corvane/impl/errors/ErrorCode.hpp"

namespace Corvane {

struct ErrorTableEntry {
    ErrorCode code;
    std::int32_t sqlCode;
    const char* sqlState;  ///< Five characters, or empty.
    const char* message;   ///< A format for `ErrorMessage`.
};

namespace internal {

extern const std::span<const ErrorTableEntry> errordata;

/// The row of `ErrorCode::Unknown` for a code that has none.
const ErrorTableEntry& findErrorTableEntry(ErrorCode code) noexcept;

}  // namespace internal
}  // namespace Corvane
