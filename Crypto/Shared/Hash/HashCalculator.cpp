#include "Crypto/Shared/Hash/HashCalculator.hpp"

#include "zemt/raise.hpp"

namespace Crypto::Hash {

void HashCalculator::final(Buffer& out) {
    const std::size_t used = out.size_used();
    out.size_used(used + final(out.getWritable() + used, out.size_reserved() - used));
}

std::size_t HashCalculator::getLength() const {
    using Provider::HashType;
    switch (m_hashType) {
    case HashType::MD5: return 16;
    case HashType::SHA1: return 20;
    case HashType::SHA256: return 32;
    case HashType::SHA384: return 48;
    case HashType::SHA512: return 64;
    case HashType::SHA3_256: return 32;
    case HashType::SHA3_384: return 48;
    case HashType::SHA3_512: return 64;
    }
    zemtc::raise<zemtc::runtime_error>("Unsupported hash type: $type$", zemtc::message_argument("type", m_hashType));
}

}  // namespace Crypto::Hash
