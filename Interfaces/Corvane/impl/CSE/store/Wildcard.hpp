#pragma once

#include <string_view>

namespace Corvane {

/// Returns whether all of `text` matches a shell pattern, byte by byte, as by `fnmatch` without flags in the C locale:
/// `*`, `?`, bracket expressions with ranges and classes, and `\` in front of a character that stands for itself.
bool matchesWildcard(std::string_view pattern, std::string_view text) noexcept;

}  // namespace Corvane
