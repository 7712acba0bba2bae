#pragma once

#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/stdexcept.hpp"

namespace Crypto::Provider {

/// The base of providers without a crypto library behind them: every operation that they don't override is refused.
class RefusingProvider : public Provider {
public:
    const char* getSecudirName() const override { return nullptr; }
    bool isFipsModeActive() const override { return false; }

    zemtc::auto_ptr<Hash::HashCalculator> createHashCalculator(HashType) override { refuse(); }
    CertificateHandle X509FromDER(const void*, std::size_t) override { refuse(); }
    CertificateHandle X509FromPEM(const char*, std::size_t) override { refuse(); }
    void createSymmetricCipher(zemtc::auto_ptr<Ciphers::SymmetricCipherImpl>&, Ciphers::Type, Ciphers::Mode,
                               Ciphers::Operation, bool) override {
        refuse();
    }
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipher(SignType) override { refuse(); }
    zemtc::auto_ptr<Ciphers::AsymmetricCipher> createAsymmetricCipherForKey(const char*, std::size_t) override {
        refuse();
    }
    void createKeyUsingKdf(const char*, KDFType, std::size_t, const std::uint8_t*, unsigned int, Buffer&) override {
        refuse();
    }
    void hashKeyUsingPBKDF2WithHmacSHA256(const Buffer&, const Buffer&, std::size_t, std::size_t, Buffer&) override {
        refuse();
    }
    void getRandomBytes(std::uint8_t*, std::size_t) override { refuse(); }

protected:
    using Provider::Provider;

    /// The error of a refused operation.
    virtual zemtc::runtime_error refusal() const = 0;

private:
    [[noreturn]] void refuse() const { zemtc::tThrow(refusal()); }
};

}  // namespace Crypto::Provider
