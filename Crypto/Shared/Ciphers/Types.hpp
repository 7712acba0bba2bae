// What selects a symmetric cipher.
#pragma once

#include <cstdint>

namespace Crypto::Ciphers {

enum class Type : std::int32_t { AES256 = 0, ARIA256 = 1 };
enum class Mode : std::int32_t { CBC = 0, GCM = 1, CTR = 2 };
enum class Operation : std::int32_t { Encrypt = 0, Decrypt = 1 };

struct CipherSpec {
    Type type;
    Mode mode;
};

}  // namespace Crypto::Ciphers
