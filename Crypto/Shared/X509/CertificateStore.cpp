// The texts of the stores, and the factories that choose a provider's class.
#include "Crypto/Shared/X509/CertificateStore.hpp"

#include "BasisClient/System/SystemErrorText.hpp"
#include "Crypto/Shared/Common/CryptoUtil.hpp"
#include "Crypto/Shared/Common/Exception.hpp"
#include "Crypto/Shared/Common/Trace.hpp"
#include "Crypto/Shared/Configuration/Configuration.hpp"
#include "Crypto/Shared/Provider/Ferrocrypt/FerrocryptTls.hpp"
#include "Crypto/Shared/Provider/SystemTls.hpp"
#include "Crypto/Shared/X509/InMemCertificateStore.hpp"
#include "Crypto/Shared/X509/StoreFile.hpp"
#include "zemt/raise.hpp"

namespace Crypto::X509 {
namespace {

using CryptoUtil::maskStoreName;
using Provider::FerrocryptTls;
using Provider::Type;

constexpr int WRONG_PASSWORD = 301133;

Type defaultProviderType() {
    return Configuration::getConfiguration()->getProviderType();
}

FerrocryptTls& requireFerrocrypt() {
    if (defaultProviderType() != Type::Ferrocrypt) {
        throwNotImplemented();
    }
    return FerrocryptTls::getInstance();
}

CertificateStoreHndl createFerrocryptStore(const char* name, const char* password, zemtc::allocator& allocator,
                                           std::uint32_t conversionFlags) {
    FerrocryptTls& library = FerrocryptTls::getInstance();
    if (library.tryPSE(name, password) != OpenCertStoreResult::FileInvalid) {
        return library.createFileBasedStore(name, password, allocator);
    }
    const zemtc::string path = library.resolveRelativePath(name, allocator);
    return InMemCertificateStore::createInstanceFromPEMFile(Type::Ferrocrypt, path.c_str(), password, conversionFlags,
                                                            allocator);
}

}  // namespace

void throwNotImplemented(const char* file, int line) {
    zemtc::raise({zemt__ERR_ZEMT_NOT_IMPLEMENTED(), file, line});
}

const char* getOpenCertStoreResultText(OpenCertStoreResult result) noexcept {
    switch (result) {
    case OpenCertStoreResult::Ok: return "OpenCertStoreResult::Ok (Success)";
    case OpenCertStoreResult::Error: return "OpenCertStoreResult::Error (Other error)";
    case OpenCertStoreResult::FileNotFound: return "OpenCertStoreResult::FileNotFound (File not found)";
    case OpenCertStoreResult::FileInvalid: return "OpenCertStoreResult::FileInvalid (Invalid file format)";
    case OpenCertStoreResult::WrongPassword: return "OpenCertStoreResult::WrongPassword (Wrong password)";
    }
    return "unknown error code";
}

zemtc::ostream& operator<<(zemtc::ostream& stream, OpenCertStoreResult result) {
    return stream << getOpenCertStoreResultText(result);
}

CertificateStoreHndl CertificateStore::createInstance(Type type, const char* name, const char* password,
                                                      zemtc::allocator& allocator, std::uint32_t conversionFlags) {
    DIAGNOSE_TRACE(TRACE_CRYPTO, Debug) << "ENTER CertificateStore::createInstance (type="
                                        << Provider::Type_tostring(type) << ", store=" << maskStoreName(name)
                                        << ", hasPassword=" << (password != nullptr && *password != '\0')
                                        << ", conversionFlags=" << conversionFlags << ")";
    switch (type) {
    case Type::OpenSSL: return Provider::SystemTls::createStore(name, password, allocator);
    case Type::Ferrocrypt: return createFerrocryptStore(name, password, allocator, conversionFlags);
    default: return nullptr;
    }
}

OpenCertStoreResult CertificateStore::checkCertificateFile(const char* fileName, const char* password,
                                                           zemtc::allocator& allocator) {
    if (fileName == nullptr || *fileName == '\0') {
        return OpenCertStoreResult::Error;
    }
    const Type type = defaultProviderType();
    try {
        if (type == Type::OpenSSL) {
            return Provider::SystemTls::createStore(fileName, password, allocator)->open();
        }
        if (type == Type::Ferrocrypt) {
            const OpenCertStoreResult asPSE = FerrocryptTls::getInstance().tryPSE(fileName, password);
            if (asPSE != OpenCertStoreResult::FileInvalid) {
                return asPSE;
            }
            InMemCertificateStore::createInstanceFromPEMFile(type, fileName, password, 0, allocator);
            return OpenCertStoreResult::Ok;
        }
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        DIAGNOSE_TRACE(TRACE_CRYPTO, Debug)
            << "Certificate check failed for '" << maskStoreName(fileName) << "': " << error;
        if (error.error_no() == WRONG_PASSWORD) {
            return OpenCertStoreResult::WrongPassword;
        }
    }
    return OpenCertStoreResult::Error;
}

auto InMemCertificateStore::createInstanceFromPEMString(Type type, const char* name, const char* pem,
                                                        const char* password, std::uint32_t conversionFlags,
                                                        zemtc::allocator& allocator) -> Handle {
    if (type == Type::OpenSSL) {
        return Provider::SystemTls::createStoreFromPEM(name, pem != nullptr ? pem : "", password, conversionFlags,
                                                       allocator);
    }
    if (type == Type::Ferrocrypt) {
        return FerrocryptTls::getInstance().createStoreFromPEM(name, pem, password, conversionFlags, allocator);
    }
    throwNotImplemented();
}

auto InMemCertificateStore::createInstanceFromPEMString(const char* name, const char* pem, const char* password,
                                                        std::uint32_t conversionFlags, zemtc::allocator& allocator)
    -> Handle {
    return createInstanceFromPEMString(defaultProviderType(), name, pem, password, conversionFlags, allocator);
}

auto InMemCertificateStore::createInstanceFromPEMFile(Type type, const char* fileName, const char* password,
                                                      std::uint32_t conversionFlags, zemtc::allocator& allocator)
    -> Handle {
    const StoreFile file(fileName);
    const std::int64_t size = file.isOpen() ? file.size() : -1;
    DynamicBuffer text(allocator);
    if (size < 0 || !file.read(text, static_cast<std::size_t>(size))) {
        const int reason = DiagnoseClient::getSystemError();
        zemtc::tThrow(CertificateFileAccessException(maskStoreName(fileName), reason, __FILE__, __LINE__));
    }
    text.append("", 1);
    return createInstanceFromPEMString(type, fileName, text.view().data(), password, conversionFlags, allocator);
}

auto InMemCertificateStore::createInstanceFromPEMFile(const char* fileName, const char* password,
                                                      std::uint32_t conversionFlags, zemtc::allocator& allocator)
    -> Handle {
    return createInstanceFromPEMFile(defaultProviderType(), fileName, password, conversionFlags, allocator);
}

auto InMemCertificateStore::createInstance(const char* name, zemtc::allocator& allocator) -> Handle {
    return requireFerrocrypt().createEmptyStore(name, allocator);
}

auto InMemCertificateStore::createInstanceFromPseBlob(const char* name, const void* blob, std::size_t length,
                                                      zemtc::allocator& allocator) -> Handle {
    return requireFerrocrypt().createStoreFromPseBlob(name, blob, length, allocator);
}

}  // namespace Crypto::X509
