#include "Crypto/Shared/Common/SafeMemcmp.hpp"

#include <cstdint>

namespace Crypto::CryptoUtil {

bool safe_memcmp(const void* a, std::size_t aLength, const void* b, std::size_t bLength) noexcept {
    // Volatile, so that the optimiser reads every byte. When a is too short, b is compared with itself.
    const auto* left = static_cast<const volatile std::uint8_t*>(aLength < bLength ? b : a);
    const auto* right = static_cast<const volatile std::uint8_t*>(b);
    std::uint64_t difference = aLength ^ bLength;
    for (std::size_t i = 0; i < bLength; ++i) {
        difference |= static_cast<std::uint64_t>(left[i] ^ right[i]);
    }
    return difference == 0;
}

}  // namespace Crypto::CryptoUtil
