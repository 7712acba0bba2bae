#pragma once

#include "Crypto/Shared/Provider/RefusingProvider.hpp"

namespace Crypto::Provider {

/// The built-in provider: random bytes and PBKDF2 without any library. Certificates, ciphers, hash calculators and
/// other key derivations raise "not implemented". It has no state of its own.
class InternalProvider : public RefusingProvider {
public:
    explicit InternalProvider(zemtc::allocator& allocator) noexcept : RefusingProvider(allocator) {}

    bool initialize() override { return true; }
    Type getType() const override { return Type::Internal; }
    const char* getLibraryName() const override { return "Internal"; }
    const char* getLibraryVersion() const override { return ""; }
    /// MD5 and SHA-1 are there as classes of `Crypto::Primitive`, not as hash calculators.
    bool supports(Feature feature) override;
    const char* featureRequirementsText(Feature feature) const override;

    void hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt, std::size_t keyLength,
                                          std::size_t iterations, Buffer& out) override;
    /// From the system's random device, else from a generator that the entropy pool seeds.
    void getRandomBytes(std::uint8_t* out, std::size_t count) override;

private:
    zemtc::runtime_error refusal() const override;
};

}  // namespace Crypto::Provider
