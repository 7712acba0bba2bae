#pragma once

#include "Crypto/Shared/Provider/Provider.hpp"

namespace Crypto::Provider {

class MSCryptoAPI;

/// Provider type 0 on Windows, over CNG and CryptoAPI. Failures of the system are `zemtc::runtime_error`s.
class MSCryptoProvider final : public Provider {
public:
    /// The process-wide instance, kept by `Provider::getInstance`.
    static inline MSCryptoProvider* s_pProvider = nullptr;

    /// Throws `zemtc::runtime_error` when the system's functions could not be loaded.
    explicit MSCryptoProvider(zemtc::allocator& allocator);

    bool initialize() override;
    Type getType() const override { return Type::OpenSSL; }
    const char* getLibraryName() const override { return "MSCrypto"; }
    const char* getSecudirName() const override { return nullptr; }
    const char* getLibraryVersion() const override;
    bool isFipsModeActive() const override;
    /// Denies RSA, although the asymmetric cipher has it.
    bool supports(Feature feature) override;
    const char* featureRequirementsText(Feature feature) const override;

    zemtc::auto_ptr<Hash::HashCalculator> createHashCalculator(HashType type) override;
    /// Returns null for data that is no certificate.
    CertificateHandle X509FromDER(const void* data, std::size_t length) override;
    /// Not offered.
    CertificateHandle X509FromPEM(const char* text, std::size_t length) override;
    /// Has only AES-256 in CBC mode. Leaves `out` alone for an unknown operation.
    void createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>& out, Ciphers::Type type,
                               Ciphers::Mode mode, Ciphers::Operation operation, bool padding) override;
    /// Has only RSA, and takes an unknown type for it.
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipher(SignType type) override;
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipherForKey(const char* key,
                                                                            std::size_t length) override;
    /// Not offered.
    void createKeyUsingKdf(const char* secret, KDFType type, std::size_t keyLength, const std::uint8_t* sharedInfo,
                           unsigned int sharedInfoLength, Buffer& out) override;
    void hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt, std::size_t keyLength,
                                          std::size_t iterations, Buffer& out) override;
    /// Asking for no bytes is a failed assertion.
    void getRandomBytes(std::uint8_t* out, std::size_t count) override;

private:
    const MSCryptoAPI& m_api;  ///< Initialised.
};

}  // namespace Crypto::Provider
