#pragma once

#include <optional>

#include "BasisClient/Synchronization/Mutex.hpp"
#include "Crypto/Shared/Provider/Provider.hpp"

namespace Crypto::Provider {

class OpenSSL;

/// The provider over OpenSSL. It exists without the library too: then `initialize` returns false, and what needs the
/// library throws `ErrorOpenSSLNotAvailable`. Failures of the library are `zemtc::runtime_error`s.
class OpenSSLProvider final : public Provider {
public:
    /// The process-wide instance, kept by `Provider::getInstance`.
    static inline OpenSSLProvider* s_pProvider = nullptr;

    explicit OpenSSLProvider(zemtc::allocator& allocator);
    /// Over another binding than the process's, for tests.
    OpenSSLProvider(const OpenSSL& api, zemtc::allocator& allocator) noexcept : Provider(allocator), m_api(api) {}
    ~OpenSSLProvider() override;

    /// Searches for the library again if it isn't loaded, and seeds an old one's generator.
    bool initialize() override;
    Type getType() const override { return Type::OpenSSL; }
    const char* getLibraryName() const override { return "OpenSSL"; }
    const char* getSecudirName() const override { return nullptr; }
    const char* getLibraryVersion() const override;
    bool isFipsModeActive() const override;
    /// A system may have SHA-1 and yet forbid to sign with it, so that is tried, once.
    bool supports(Feature feature) override;
    const char* featureRequirementsText(Feature feature) const override;

    zemtc::auto_ptr<Hash::HashCalculator> createHashCalculator(HashType type) override;
    /// Return null for data that is no certificate.
    CertificateHandle X509FromDER(const void* data, std::size_t length) override;
    CertificateHandle X509FromPEM(const char* text, std::size_t length) override;
    /// Leaves `out` alone for an unknown operation.
    void createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>& out, Ciphers::Type type,
                               Ciphers::Mode mode, Ciphers::Operation operation, bool padding) override;
    /// Refuses DSA, and takes an unknown type for RSA.
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipher(SignType type) override;
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipherForKey(const char* key,
                                                                            std::size_t length) override;
    /// Not offered.
    void createKeyUsingKdf(const char* secret, KDFType type, std::size_t keyLength, const std::uint8_t* sharedInfo,
                           unsigned int sharedInfoLength, Buffer& out) override;
    void hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt, std::size_t keyLength,
                                          std::size_t iterations, Buffer& out) override;
    void getRandomBytes(std::uint8_t* out, std::size_t count) override;

private:
    bool canSignWithSHA1();

    const OpenSSL& m_api;
    SynchronizationClient::Mutex m_sha1Mutex{"Crypto/OpenSSLProvider/SHA1", zemtc::quenda_component(7)};
    std::optional<bool> m_supportsSHA1;  ///< Guarded by `m_sha1Mutex`.
};

}  // namespace Crypto::Provider
