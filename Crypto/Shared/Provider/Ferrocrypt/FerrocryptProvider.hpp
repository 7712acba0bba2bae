#pragma once

#include <atomic>

#include "Crypto/Shared/Provider/RefusingProvider.hpp"

namespace Crypto::Provider {

/// Provider type 1: the ciphers, RSA keys, hashes and random bytes of client-side encryption, over `FerrocryptLib`. It
/// has no certificates, and `FerrocryptTls` refuses TLS. Every operation loads the library if need be, and throws as
/// `FerrocryptLib::getInstance` does.
class FerrocryptProvider final : public RefusingProvider {
public:
    /// The process-wide instance, kept by `Provider::getInstance`.
    static inline FerrocryptProvider* s_pProvider = nullptr;

    explicit FerrocryptProvider(zemtc::allocator& allocator) noexcept : RefusingProvider(allocator) {}

    bool initialize() override;
    Type getType() const override { return Type::Ferrocrypt; }
    const char* getLibraryName() const override { return "Ferrocrypt"; }
    const char* getLibraryVersion() const override;
    bool supports(Feature feature) override { return library().supports(feature); }
    const char* featureRequirementsText(Feature feature) const override {
        return library().featureRequirementsText(feature);
    }

    zemtc::auto_ptr<Hash::HashCalculator> createHashCalculator(HashType type) override {
        return library().createHashCalculator(type);
    }
    void createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>& out, Ciphers::Type type,
                               Ciphers::Mode mode, Ciphers::Operation operation, bool padding) override {
        library().createSymmetricCipher(out, type, mode, operation, padding);
    }
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipher(SignType type) override;
    void getRandomBytes(std::uint8_t* out, std::size_t count) override { library().getRandomBytes(out, count); }

private:
    Provider& library() const;
    zemtc::runtime_error refusal() const override;

    mutable std::atomic<Provider*> m_library = nullptr;  ///< Null until it is loaded.
};

}  // namespace Crypto::Provider
