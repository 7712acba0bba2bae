#include "Crypto/Shared/Common/CryptoUtil.hpp"

#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Crypto/Shared/Primitive/MAC.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/raise.hpp"

namespace Crypto::CryptoUtil {

Provider::HashType getECDSAPreferredHashTypeForKeySize(std::size_t bits) noexcept {
    using Provider::HashType;
    if (bits <= 256) {
        return HashType::SHA256;
    }
    return bits <= 384 ? HashType::SHA384 : HashType::SHA512;
}

void computeHash(const Buffer& data, Buffer& digest, Provider::HashType type) {
    Provider::Provider* const provider = Provider::Provider::getInstance();
    if (provider == nullptr || !provider->initialize()) {
        zemtc::raise<zemtc::runtime_error>("Cannot initialize crypto provider");
    }
    provider->computeHash(type, data.get(), data.size_used(), digest);
}

void computeHash(std::string_view text, zemtc::string& hex) {
    using Primitive::SHA256;
    SHA256 hash;
    hash.initialize();
    hash.update(text.data(), text.size());
    FixedSizeBuffer<SHA256::LENGTH> digest;
    hash.final(digest.getWritable(), SHA256::LENGTH);
    digest.size_used(SHA256::LENGTH);
    SHA256::getChecksumHex(digest, hex, getAllocator());
}

bool safe_strncmp(const char* left, const char* right, std::size_t count) noexcept {
    if (left == nullptr || right == nullptr) {
        return false;
    }
    unsigned difference = 0;
    for (std::size_t i = 0; i < count; ++i) {
        difference |= static_cast<unsigned char>(*left ^ *right) | static_cast<unsigned>(*left == '\0');
        left += static_cast<int>(*left != '\0');
        right += static_cast<int>(*right != '\0');
        difference |= static_cast<unsigned>(*right == '\0');
    }
    return difference == 0;
}

}  // namespace Crypto::CryptoUtil
