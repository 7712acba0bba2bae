#pragma once

#include <cstddef>
#include <cstring>

namespace InterfacesCommon {

/// Sets `size` bytes to zero in a way that the optimiser cannot drop, even when the memory is freed right afterwards.
/// docs/maintainers.md lists which secrets are wiped, and which are not. `data` may be null when `size` is 0.
inline void secureWipe(void* data, std::size_t size) noexcept {
    // The compiler cannot know what a volatile pointer leads to, so it has to make the call.
    static void* (*const volatile fill)(void*, int, std::size_t) = std::memset;
    if (size != 0) {
        fill(data, 0, size);
    }
}

}  // namespace InterfacesCommon
