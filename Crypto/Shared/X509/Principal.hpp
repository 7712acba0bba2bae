#pragma once

#include "zemt/refcounted.hpp"

namespace Crypto::X509 {

/// A distinguished name, as a provider implements it.
class Principal : public zemtc::allocated_refcounted {
public:
    using allocated_refcounted::allocated_refcounted;

    virtual bool operator==(const Principal& other) const = 0;
};

}  // namespace Crypto::X509
