// What the process holds of the system, for tests that look for leaks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace testing {

std::ptrdiff_t countDescriptors();

/// A thread may still be counted for a moment after it was joined.
std::ptrdiff_t countThreads();

/// Returns the name under which the system lists the thread of this id.
std::string nameOfThread(std::uint64_t id);

/// Raises the process's limit of descriptors to `count`; false when it may not.
bool allowDescriptors(std::size_t count);

}  // namespace testing
