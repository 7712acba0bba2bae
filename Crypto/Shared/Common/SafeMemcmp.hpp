#pragma once

#include <cstddef>

namespace Crypto::CryptoUtil {

/// True when both have the same length and bytes. The running time depends on `bLength` alone, never on the contents.
bool safe_memcmp(const void* a, std::size_t aLength, const void* b, std::size_t bLength) noexcept;

}  // namespace Crypto::CryptoUtil
