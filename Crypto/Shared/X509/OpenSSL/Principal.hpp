#pragma once

#include "Crypto/Shared/Provider/OpenSSL/OpenSSL.hpp"
#include "Crypto/Shared/X509/Principal.hpp"

namespace Crypto::X509::OpenSSL {

class Principal final : public X509::Principal {
public:
    Principal(Provider::Owned<X509_NAME> name, const Provider::OpenSSL& api, zemtc::allocator& allocator)
        : X509::Principal(allocator), m_api(api), m_name(std::move(name)) {}
    /// Reads "CN=host, O=Org, C=DE", the most specific part first. There is no quoting: a value ends at "," or "=".
    Principal(std::string_view text, const Provider::OpenSSL& api, zemtc::allocator& allocator);

    Provider::Type getType() const override { return Provider::Type::OpenSSL; }
    void getName(zemtc::string& name) const override;
    void getName_Latin1(zemtc::string& name) const override { getName(name); }
    zemtc::string getCommonName(zemtc::allocator& allocator) const override;
    void* getHandle() const override { return m_name.get(); }
    bool operator==(const X509::Principal& other) const override;

private:
    bool addComponent(std::string_view component);

    const Provider::OpenSSL& m_api;
    Provider::Owned<X509_NAME> m_name;  ///< May be null.
};

}  // namespace Crypto::X509::OpenSSL
