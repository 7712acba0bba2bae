#pragma once

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Provider/RefusingProvider.hpp"

namespace Crypto::Provider {

/// The provider over OpenSSL. The client doesn't load that library yet, so it answers as on a machine without it.
class OpenSSLProvider final : public RefusingProvider {
public:
    /// The process-wide instance, kept by `Provider::getInstance`.
    static inline OpenSSLProvider* s_pProvider = nullptr;

    explicit OpenSSLProvider(zemtc::allocator& allocator) noexcept : RefusingProvider(allocator) {}

    bool initialize() override { return false; }
    Type getType() const override { return Type::OpenSSL; }
    const char* getLibraryName() const override { return "OpenSSL"; }
    const char* getLibraryVersion() const override { return nullptr; }
    bool supports(Feature) override { return false; }
    const char* featureRequirementsText(Feature) const override {
        return Crypto__ErrorOpenSSLNotAvailableGeneric().text();
    }

private:
    zemtc::runtime_error refusal() const override {
        return {__FILE__, __LINE__, Crypto__ErrorOpenSSLNotAvailableGeneric()};
    }
};

}  // namespace Crypto::Provider
