// The one interface through which the system reaches cryptography, and its process-wide instances.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Ciphers/AsymmetricCipher.hpp"
#include "Crypto/Shared/Ciphers/SymmetricCipherImpl.hpp"
#include "Crypto/Shared/Common/Buffer.hpp"
#include "Crypto/Shared/Hash/HashCalculator.hpp"
#include "Crypto/Shared/Provider/Types.hpp"
#include "Crypto/Shared/X509/Certificate.hpp"
#include "zemt/memory.hpp"
#include "zemt/vector.hpp"

namespace Crypto::Provider {

/// A crypto library. All threads share a provider; what it creates belongs to the caller. Failures are exceptions.
class Provider : zemtc::non_copyable {
public:
    using CertificateHandle = zemtc::smartptr_handle<X509::Certificate>;

    /// The provider of this type, made on the first request; null for `Type::None` and unknown types. When it cannot
    /// be made, the exception passes and the next request tries again. Safe from any thread.
    static Provider* getInstance(Type type);
    /// The provider that the process-wide default configuration names.
    static Provider* getInstance();
    /// Destroys the Ferrocrypt and the OpenSSL provider. No other thread may use or request a provider meanwhile.
    static void shutdown();

    /// Prepares the provider; false when it cannot work.
    virtual bool initialize() = 0;
    virtual Type getType() const = 0;
    virtual const char* getLibraryName() const = 0;
    /// The directory of the library's key stores, or null.
    virtual const char* getSecudirName() const = 0;
    /// Null when the library is not loaded.
    virtual const char* getLibraryVersion() const = 0;
    virtual const char* getFipsVersion() const { return nullptr; }
    virtual bool isFipsModeActive() const = 0;
    virtual bool supports(Feature feature) = 0;
    /// A static text that says which versions of the library have the feature.
    virtual const char* featureRequirementsText(Feature feature) const = 0;

    virtual zemtc::auto_ptr<Hash::HashCalculator> createHashCalculator(HashType type) = 0;
    virtual CertificateHandle X509FromDER(const void* data, std::size_t length) = 0;
    virtual CertificateHandle X509FromPEM(const char* text, std::size_t length) = 0;
    virtual void createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>& out, Ciphers::Type type,
                                       Ciphers::Mode mode, Ciphers::Operation operation, bool padding) = 0;
    virtual zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipher(SignType type) = 0;
    virtual zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipherForKey(const char* key,
                                                                                    std::size_t length) = 0;
    virtual void createKeyUsingKdf(const char* secret, KDFType type, std::size_t keyLength,
                                   const std::uint8_t* sharedInfo, unsigned int sharedInfoLength, Buffer& out) = 0;
    virtual void hashKeyUsingPBKDF2WithHmacSHA256(const Buffer& password, const Buffer& salt, std::size_t keyLength,
                                                  std::size_t iterations, Buffer& out) = 0;
    virtual void getRandomBytes(std::uint8_t* out, std::size_t count) = 0;
    virtual ~Provider() = default;

    /// Replaces the content of `out` by the digest.
    void computeHash(HashType type, const void* data, std::size_t length, Buffer& out);

    /// A number from `min` to `max`, both included. Exists for `double`.
    template <class Number>
    void getRandomNumber(Number& out, Number min, Number max);

    /// The first certificate that has issued no other element of the chain; null when there is none.
    static CertificateHandle getCertificateLeafFromChain(const zemtc::vector<CertificateHandle>& chain);

protected:
    explicit Provider(zemtc::allocator& allocator) noexcept : m_allocator(allocator) {}

    /// Throws `zemtc::invalid_argument` when any of them is empty or 0.
    static void checkPBKDF2Arguments(const Buffer& salt, std::size_t keyLength, std::size_t iterations);

    zemtc::allocator& m_allocator;  ///< For all that the provider creates.
};

template <>
void Provider::getRandomNumber<double>(double& out, double min, double max);

}  // namespace Crypto::Provider
