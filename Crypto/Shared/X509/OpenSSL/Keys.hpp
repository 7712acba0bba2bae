// OpenSSL's private and public keys. Any number of threads may sign or verify with one key.
#pragma once

#include <string_view>

#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"
#include "Crypto/Shared/X509/Key.hpp"

namespace Crypto::X509::OpenSSL {

using OwnedKey = Provider::Owned<EVP_PKEY>;

/// What the two keys share.
template <class Base>
class KeyHolder : public Base {
public:
    KeyHolder(OwnedKey key, const Provider::OpenSSL& api) noexcept : m_api(api), m_key(std::move(key)) {}
    /// Borrows the key.
    KeyHolder(EVP_PKEY* key, const Provider::OpenSSL& api) noexcept
        : m_api(api), m_key(key, [](EVP_PKEY* /*key*/) {}) {}

    Provider::SignType getCryptoType() const override;
    std::size_t getSize() const override;
    zemtc::string getCurveName(zemtc::allocator& allocator) const override;
    EVP_PKEY* getHandle() const noexcept { return m_key.get(); }

protected:
    /// Throws `zemtc::runtime_error` without a key.
    EVP_PKEY* requireKey() const;

    const Provider::OpenSSL& m_api;

private:
    OwnedKey m_key;
};

extern template class KeyHolder<Key>;
extern template class KeyHolder<X509::PublicKey>;

class PrivateKey final : public KeyHolder<Key> {
public:
    using KeyHolder::KeyHolder;

    /// Returns the first private key of `pem`, in any form that OpenSSL reads. `password` may be null. Throws when
    /// there is none, or the password is wrong.
    static OwnedKey loadRawPrivateKeyFromPEM(std::string_view pem, const Buffer* password,
                                             const Provider::OpenSSL& api);

    Type getKeyType() const override { return Type::Private; }

    /// Replaces the content of `out` by the unencrypted key: as PKCS#8, or in the own form of RSA and ECDSA.
    void getPEMEncoded(Buffer& out, bool genericForm) const;
    /// RSA signs by PKCS#1 v1.5, DSA and ECDSA give DER. EdDSA ignores `hashType`.
    void sign(Provider::HashType hashType, const Buffer& data, Buffer& signature) const;
};

class PublicKey final : public KeyHolder<X509::PublicKey> {
public:
    using KeyHolder::KeyHolder;

    /// Returns the key of a PUBLIC KEY or RSA PUBLIC KEY block. Throws when there is none.
    static OwnedKey loadRawPublicKeyFromPEM(std::string_view pem, const Provider::OpenSSL& api);

    /// Replaces the content of `out` by the key: as SubjectPublicKeyInfo, or in the own form of RSA.
    void getPEMEncoded(Buffer& out, bool genericForm) const;

    bool verify(Provider::HashType hashType, const Buffer& data, const Buffer& signature) const override;
    void verifyInit(void*& context, Provider::HashType hashType) const override;
    void verifyUpdate(void*& context, const void* data, std::size_t length) const override;
    bool verifyFinal(void* context, const void* signature, std::uint32_t length) const override;
    void verifyFree(void*& context) const override;
};

}  // namespace Crypto::X509::OpenSSL
