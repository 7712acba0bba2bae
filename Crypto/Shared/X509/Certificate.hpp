#pragma once

#include <cstdint>

#include "Crypto/Shared/Common/Buffer.hpp"
#include "Crypto/Shared/X509/Key.hpp"
#include "Crypto/Shared/X509/Principal.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/vector.hpp"

namespace Crypto::X509 {

/// An X.509 certificate, as a provider implements it. After `yieldOwnerShip` the object is empty: it returns null, 0
/// and false, and leaves output texts alone. What a provider doesn't offer throws `ERR_ZEMT_NOT_IMPLEMENTED`.
class Certificate : public zemtc::allocated_refcounted {
public:
    using allocated_refcounted::allocated_refcounted;

    virtual Provider::Type getType() const = 0;
    virtual PrincipalHndl getSubject() const = 0;
    virtual PrincipalHndl getIssuer() const = 0;
    virtual zemtc::shared_ptr<PublicKey> getPublicKey() const = 0;
    /// Replaces `names` by the DNS names among the alternative names. They may hold zero bytes.
    virtual void getDNSNames(zemtc::vector<zemtc::string>& names) const = 0;
    virtual bool isSelfSigned() const = 0;

    /// Describes both ends of the validity for a reader.
    virtual void getValidity(zemtc::string& text) const = 0;
    /// Microseconds since 1970-01-01 UTC; 0 when unknown.
    virtual std::uint64_t getValidFrom() const = 0;
    virtual std::uint64_t getValidTo() const = 0;
    /// Both ends count as valid.
    virtual bool isValidNow() const = 0;

    virtual void getSerialNumber(zemtc::string& text) const = 0;
    virtual int getVersion() const = 0;
    virtual void getSignatureAlgorithm(zemtc::string& text) const = 0;
    virtual void getBasicConstraints(zemtc::string& text) const = 0;
    virtual void getAlgorithm(zemtc::string& text) const = 0;
    virtual int getKeyLength() const = 0;
    virtual void getKeyUsage(zemtc::string& text) const = 0;
    virtual void getFingerprint(zemtc::string& text) const = 0;

    /// Replace their argument by the DER bytes, by those in Base64 without line breaks, and by a PEM block.
    virtual void getASN1Encoded(Buffer& der) const = 0;
    virtual void getB64Encoded(zemtc::string& text) const = 0;
    virtual void getPEMEncoded(zemtc::string& text) const = 0;

    /// Return the provider's own object, which stays with this one or becomes the caller's.
    virtual void* getHandle() const = 0;
    virtual void* yieldOwnerShip() = 0;
};

using CertificateHndl = zemtc::smartptr_handle<Certificate>;
using CertificateList = zemtc::vector<CertificateHndl>;

/// Throws `ERR_ZEMT_NOT_IMPLEMENTED` as an ordinary exception: a connect option can lead here, so it is no assertion.
[[noreturn]] void throwNotImplemented(const char* file = __builtin_FILE(), int line = __builtin_LINE());

}  // namespace Crypto::X509
