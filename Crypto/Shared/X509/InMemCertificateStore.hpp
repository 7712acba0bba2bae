#pragma once

#include "Crypto/Shared/X509/CertificateStore.hpp"
#include "zemt/set.hpp"

namespace Crypto::X509 {

/// A key that a store holds without looking at it.
class RawKey {
public:
    virtual ~RawKey() = default;
};

/// A store whose content can lie in memory. The factories throw `ERR_ZEMT_NOT_IMPLEMENTED` for a provider that has no
/// such store; those without a type use the provider of the default configuration. A password may be null.
class InMemCertificateStore : public CertificateStore {
public:
    using Handle = zemtc::smartptr_handle<InMemCertificateStore>;

    static Handle createInstanceFromPEMString(Provider::Type type, const char* name, const char* pem,
                                              const char* password, std::uint32_t conversionFlags,
                                              zemtc::allocator& allocator);
    static Handle createInstanceFromPEMString(const char* name, const char* pem, const char* password,
                                              std::uint32_t conversionFlags, zemtc::allocator& allocator);
    /// Throw `CertificateFileAccessException` for a file that can't be read.
    static Handle createInstanceFromPEMFile(Provider::Type type, const char* fileName, const char* password,
                                            std::uint32_t conversionFlags, zemtc::allocator& allocator);
    static Handle createInstanceFromPEMFile(const char* fileName, const char* password, std::uint32_t conversionFlags,
                                            zemtc::allocator& allocator);
    /// Only the Ferrocrypt provider has these two.
    static Handle createInstance(const char* name, zemtc::allocator& allocator);
    static Handle createInstanceFromPseBlob(const char* name, const void* blob, std::size_t length,
                                            zemtc::allocator& allocator);

    using CertificateStore::importPKCS12;
    bool createSelfSignedCertificate(const char* /*subject*/, std::size_t /*keyLength*/) override {
        throwNotImplemented();
    }
    bool importPKCS12(const void* /*data*/, std::size_t /*length*/, std::string_view /*password*/) override {
        throwNotImplemented();
    }
    void exportPKCS12(const char* /*fileName*/, const char* /*password*/, const char* /*friendlyName*/) override {
        throwNotImplemented();
    }

    virtual void addPurposeObjectName(const zemtc::string& name) {
        m_purposeObjectNames.insert(zemtc::string(name, get_allocator()));
    }
    virtual const zemtc::set<zemtc::string>& getPurposeObjectNames() const { return m_purposeObjectNames; }
    virtual void addRawKey(const zemtc::shared_ptr<RawKey>& key) { m_rawKeys.push_back(key); }
    virtual const zemtc::vector<zemtc::shared_ptr<RawKey>>& getRawKeys() const { return m_rawKeys; }
    /// Replaces the content of `blob` by the whole store. Returns false when there is nothing in memory.
    virtual bool getAsBlob(Buffer& blob) const = 0;

protected:
    InMemCertificateStore(const char* name, zemtc::allocator& allocator)
        : CertificateStore(name, allocator), m_purposeObjectNames(allocator), m_rawKeys(allocator) {}

private:
    zemtc::set<zemtc::string> m_purposeObjectNames;
    zemtc::vector<zemtc::shared_ptr<RawKey>> m_rawKeys;
};

}  // namespace Crypto::X509
