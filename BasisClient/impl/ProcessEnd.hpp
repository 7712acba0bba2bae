#pragma once

// The operating system's share of crashes and break points.

#include <string_view>

namespace BasisClient::impl {

/// Writes to standard error without allocating, locking or asserting.
void writeLastWords(std::string_view text) noexcept;

/// Writes up to 40 frames of the caller's stack to standard output.
void printCallStack() noexcept;

/// Kills the process, whatever it has done to its signals.
[[noreturn]] void killProcess() noexcept;

}  // namespace BasisClient::impl
