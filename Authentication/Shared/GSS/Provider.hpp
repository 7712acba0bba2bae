// What a system's Kerberos library must offer: the provider, and the names, credentials and contexts that it makes.
// They live on the authentication allocator, and report failures through their `Error` argument. An operation that a
// provider doesn't offer throws `zemtc::runtime_error`.
#pragma once

#include <cstdint>

#include "Authentication/Shared/GSS/Error.hpp"
#include "Authentication/Shared/Manager/Allocator.hpp"
#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "zemt/shared_ptr.hpp"
#include "zemt/smart_ptr.hpp"

namespace Authentication::GSS {

/// What a credential is for, numbered as in RFC 2744.
enum class Usage : std::int32_t { Both = 0, Initiate = 1, Accept = 2 };

class Name : zemtc::non_copyable {
public:
    virtual ~Name() = default;

    virtual void toString(zemtc::string& text) const { text.assign(m_name.view()); }
    /// Returns null when no type is stored.
    virtual zemtc::shared_ptr<Oid> getNameType() const {
        return m_nameType.empty() ? nullptr : zemtc::make_shared<Oid>(getAllocator(), m_nameType, getAllocator());
    }

protected:
    Name() : m_name(getAllocator()), m_nameType(getAllocator()) {}

    Crypto::DynamicBuffer m_name;
    Crypto::DynamicBuffer m_nameType;  ///< The bytes of an `Oid`.
};

class Credential : zemtc::non_copyable {
public:
    virtual ~Credential() = default;

    /// Returns null on failure.
    virtual zemtc::smart_ptr<Name> getName(Error& error) const = 0;
    virtual void exportCredential(Crypto::Buffer& token, Error& error) const = 0;
};

/// A security context in the making, for one thread at a time.
class Context : zemtc::non_copyable {
public:
    virtual ~Context() = default;

    /// One step of either side: takes the peer's token, if there is one yet. After true the caller owns the output
    /// token, which lies on the authentication allocator.
    virtual bool initSecContext(const void* input, std::size_t inputLength, void*& output, std::size_t& outputLength,
                                Error& error) = 0;
    virtual bool acceptSecContext(const void* input, std::size_t inputLength, void*& output, std::size_t& outputLength,
                                  Error& error) = 0;
    virtual bool isEstablished(Error& error) = 0;
    virtual zemtc::smart_ptr<Name> getSrcName(Error& error) = 0;
    /// Returns the library's own handle.
    virtual void* getContextHandle() = 0;

protected:
    Context(zemtc::smart_ptr<Name> targetName, Oid mechanism)
        : m_mechanism(std::move(mechanism)), m_targetName(std::move(targetName)) {}

    const Oid m_mechanism;
    const zemtc::smart_ptr<Name> m_targetName;
    std::uint32_t m_requestFlags = 0;
    zemtc::smart_ptr<Credential> m_credential;
};

/// All threads share a provider, which doesn't change once it is made.
class Provider : zemtc::non_copyable {
public:
    using Mechanisms = zemtc::vector<Oid>;

    /// Returns the system's provider for this mechanism, or null when it has none.
    static zemtc::smart_ptr<Provider> createProvider(const Oid& mechanism, Error& error);

    virtual ~Provider() = default;

    virtual zemtc::smart_ptr<Name> createNameFromServicePrincipalName(const zemtc::string& name, const Oid& nameType,
                                                                      const Oid& mechanism, Error& error) = 0;
    /// Gives the default name, which is that of the user who is logged on, and its type.
    virtual void getNameAndTypeFromCanonicalHostname(const Mechanisms& mechanisms, Usage usage, Error& error,
                                                     zemtc::string& name, zemtc::shared_ptr<Oid>& nameType) = 0;

    /// A null name stands for the default one. The lifetime is in seconds.
    virtual zemtc::smart_ptr<Credential> createCredential(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime,
                                                          const Mechanisms& mechanisms, Usage usage, Error& error) = 0;
    virtual zemtc::smart_ptr<Credential> createDelegateCredentialForUser(const zemtc::smart_ptr<Name>& user,
                                                                         Error& error) = 0;
    virtual zemtc::smart_ptr<Credential> createDelegateCredentialFromToken(const Crypto::Buffer& token,
                                                                           Error& error) = 0;

    virtual zemtc::smart_ptr<Context> createInitiatorContext(const zemtc::smart_ptr<Name>& targetName,
                                                             const Oid& mechanism, std::uint32_t flags,
                                                             Error& error) = 0;
    virtual zemtc::smart_ptr<Context> createAcceptorContext(const zemtc::smart_ptr<Credential>& credential,
                                                            Error& error) = 0;

    virtual void getDisplayStatusMinor(std::uint32_t status, zemtc::string& text) = 0;
    virtual void getDisplayStatusMajor(std::uint32_t status, zemtc::string& text) = 0;

    virtual const Mechanisms& getAssignedMechs() const = 0;
    virtual zemtc::smart_ptr<Context> getInitDelegationContext(Error& error) = 0;
};

}  // namespace Authentication::GSS
