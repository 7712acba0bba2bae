// Kerberos over Windows' SSPI: the provider, and its names, credentials and contexts. There is only the initiator's
// side.
#pragma once

#include "Authentication/Shared/GSS/Provider.hpp"
#include "zemt/impl/windows_handle.hpp"
#include "zemt/impl/windows_security.hpp"

namespace Authentication::GSS {

/// The one type of names.
inline constexpr const char* KERBEROS_PRINCIPAL_NAME = "1.2.840.113554.1.2.2.1";

class ProviderSSPI final : public Provider {
public:
    /// Ends without mechanisms, and without its library, unless `mechanism` is Kerberos 5 and Windows has that.
    ProviderSSPI(const Oid& mechanism, Error& error);

    /// Returns the entry points of the manager's provider, or null when it has none. Names, credentials and contexts
    /// call through them; a test may replace entries while no other thread runs.
    static SecurityFunctionTableA* currentFunctions();

    /// Returns a name also after an error.
    zemtc::smart_ptr<Name> createNameFromServicePrincipalName(const zemtc::string& name, const Oid& nameType,
                                                              const Oid& mechanism, Error& error) override;
    /// Leaves `name` empty when the user has no credential.
    void getNameAndTypeFromCanonicalHostname(const Mechanisms& mechanisms, Usage usage, Error& error,
                                             zemtc::string& name, zemtc::shared_ptr<Oid>& nameType) override;
    /// Returns null after an error. Lifetime and usage have no effect.
    zemtc::smart_ptr<Credential> createCredential(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime,
                                                  const Mechanisms& mechanisms, Usage usage, Error& error) override;
    /// Returns a context also after an error. The flags have no effect.
    zemtc::smart_ptr<Context> createInitiatorContext(const zemtc::smart_ptr<Name>& targetName, const Oid& mechanism,
                                                     std::uint32_t flags, Error& error) override;
    const Mechanisms& getAssignedMechs() const override { return m_mechanisms; }

    zemtc::smart_ptr<Credential> createDelegateCredentialFromToken(const Crypto::Buffer&, Error&) override {
        return nullptr;
    }

    // Not offered.
    zemtc::smart_ptr<Credential> createDelegateCredentialForUser(const zemtc::smart_ptr<Name>&, Error&) override;
    zemtc::smart_ptr<Context> createAcceptorContext(const zemtc::smart_ptr<Credential>&, Error&) override;
    void getDisplayStatusMinor(std::uint32_t, zemtc::string&) override;
    void getDisplayStatusMajor(std::uint32_t, zemtc::string&) override;
    zemtc::smart_ptr<Context> getInitDelegationContext(Error&) override;

private:
    bool loadLibrary();
    void loadImplementedMechs(Error& error);
    void releaseLibrary() noexcept;

    Mechanisms m_mechanisms;
    SecurityFunctionTableA m_functions{};  ///< A copy of the library's table, while that is loaded.
    zemtc::impl::owned<HMODULE, ::FreeLibrary> m_library;
};

class NameSSPI final : public Name {
public:
    NameSSPI() = default;
    /// Takes a Kerberos principal name, and doesn't store the type.
    NameSSPI(const char* text, const Oid& nameType, const Oid& mechanism, Error& error);

    /// Becomes the name of the credential's user, with its type.
    bool initializeFromCredential(CredHandle& credential, Error& error);
};

class CredentialSSPI final : public Credential {
public:
    /// Acquires the credential of `name`, or for null that of the user who is logged on.
    CredentialSSPI(const zemtc::smart_ptr<Name>& name, std::uint32_t lifetime, const Provider::Mechanisms& mechanisms,
                   Usage usage, Error& error);
    /// Takes the handle over.
    explicit CredentialSSPI(const CredHandle& handle) noexcept : m_handle(handle) {}
    ~CredentialSSPI() override;

    zemtc::smart_ptr<Name> getName(Error& error) const override;
    void exportCredential(Crypto::Buffer& /*token*/, Error& /*error*/) const override {}

    CredHandle& getHandle() const noexcept { return m_handle; }

private:
    mutable CredHandle m_handle{};  ///< Zero without a credential.
};

/// Asks for no mutual authentication, so the first step establishes it.
class ContextSSPI final : public Context {
public:
    /// Acquires the credential of the user who is logged on.
    ContextSSPI(const zemtc::smart_ptr<Name>& targetName, const Oid& mechanism, Error& error);
    ~ContextSSPI() override;

    bool initSecContext(const void* input, std::size_t inputLength, void*& output, std::size_t& outputLength,
                        Error& error) override;
    bool isEstablished(Error& error) override;
    void* getContextHandle() override { return &m_handle; }

    // Not offered.
    bool acceptSecContext(const void*, std::size_t, void*&, std::size_t&, Error&) override;
    zemtc::smart_ptr<Name> getSrcName(Error&) override;

private:
    CtxtHandle m_handle{};  ///< Zero before the first step.
    bool m_isEstablished = false;
};

}  // namespace Authentication::GSS
