#pragma once

#include "Crypto/Shared/Common/ErrorCodes.hpp"
#include "Crypto/Shared/Provider/RefusingProvider.hpp"

namespace Crypto::Provider {

/// The provider over the Ferrocrypt library. The client doesn't load that library yet, so the constructor raises as on
/// a machine without it.
class FerrocryptProvider final : public RefusingProvider {
public:
    /// The process-wide instance, kept by `Provider::getInstance`.
    static inline FerrocryptProvider* s_pProvider = nullptr;

    explicit FerrocryptProvider(zemtc::allocator& allocator) : RefusingProvider(allocator) { zemtc::tThrow(refusal()); }

    bool initialize() override { return false; }
    Type getType() const override { return Type::Ferrocrypt; }
    const char* getLibraryName() const override { return "Ferrocrypt"; }
    const char* getLibraryVersion() const override { return nullptr; }
    bool supports(Feature) override { return false; }
    const char* featureRequirementsText(Feature) const override { return reason; }

private:
    static constexpr const char* reason = "this client cannot load the Ferrocrypt library";

    zemtc::runtime_error refusal() const override {
        return zemtc::runtime_error(__FILE__, __LINE__, Crypto__ErrorOrvikCryptoLibNotAvailable())
               << zemtc::msgarg_text("ErrorText", reason);
    }
};

}  // namespace Crypto::Provider
