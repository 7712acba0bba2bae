#pragma once

#include "Crypto/Shared/X509/Principal.hpp"
#include "zemt/handle.hpp"

namespace Crypto::X509 {

/// An X.509 certificate, as a provider implements it.
class Certificate : public zemtc::allocated_refcounted {
public:
    using allocated_refcounted::allocated_refcounted;

    /// Null when the object holds no certificate.
    virtual zemtc::smartptr_handle<Principal> getSubject() const = 0;
    virtual zemtc::smartptr_handle<Principal> getIssuer() const = 0;
};

}  // namespace Crypto::X509
