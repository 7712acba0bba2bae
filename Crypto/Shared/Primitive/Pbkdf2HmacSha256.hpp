#pragma once

#include <cstddef>

#include "Crypto/Shared/Common/Buffer.hpp"

namespace Crypto::Primitive {

/// PBKDF2 (RFC 8018) with HMAC-SHA256.
class Pbkdf2HmacSha256 {
public:
    /// Replaces the content of `out` by `outputSize` bytes of key. The password may be empty. An empty salt, no rounds
    /// and an output size of 0 or beyond the RFC's limit raise `zemtc::invalid_argument` and leave `out` as it was.
    static void getDerivedKey(const Buffer& password, const Buffer& salt, std::size_t outputSize, std::size_t rounds,
                              Buffer& out);
};

}  // namespace Crypto::Primitive
