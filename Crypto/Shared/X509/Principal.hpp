#pragma once

#include "Crypto/Shared/Provider/Types.hpp"
#include "zemt/handle.hpp"
#include "zemt/refcounted.hpp"
#include "zemt/string.hpp"

namespace Crypto::X509 {

/// A distinguished name, as a provider implements it. One that was made from a malformed text has no name: its texts
/// are empty, and it equals nothing.
class Principal : public zemtc::allocated_refcounted {
public:
    using allocated_refcounted::allocated_refcounted;

    virtual Provider::Type getType() const = 0;
    /// Replaces `name` by the form "CN=host, O=Org, C=DE", in UTF-8.
    virtual void getName(zemtc::string& name) const = 0;
    virtual void getName_Latin1(zemtc::string& name) const = 0;
    /// Returns the first common name with A to Z in lower case. It may hold zero bytes.
    virtual zemtc::string getCommonName(zemtc::allocator& allocator) const = 0;
    /// Returns the provider's own object, which stays with this one.
    virtual void* getHandle() const = 0;
    virtual bool operator==(const Principal& other) const = 0;
};

using PrincipalHndl = zemtc::smartptr_handle<Principal>;

}  // namespace Crypto::X509
