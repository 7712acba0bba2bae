#pragma once

#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"

namespace Corvane::ClientEncryption {

/// A cipher with an initialisation vector, which stays until it is replaced. A vector that is missing or of the wrong
/// length throws error 200607.
class IVCipher : public Cipher {
public:
    bool requiresIV() const override { return true; }
    void setIV(const char* bytes, std::size_t length) override;
    void setIV(const zemtc::smart_ptr<CipherIV>& iv) override;
    const zemtc::smart_ptr<CipherIV>& getCipherIV() const noexcept { return m_iv; }

    bool prependIVToOutput(bool prepend) override {
        m_prependsIV = prepend && getCipherMode() == CipherModeEnum::Encrypt;
        return m_prependsIV;
    }
    bool shouldPrependIVToOutput() const override { return m_prependsIV; }

protected:
    using Cipher::Cipher;

    void assertValidIV(const char* bytes, std::size_t length) const;
    void assertValidIV(const zemtc::smart_ptr<CipherIV>& iv) const;

private:
    zemtc::smart_ptr<CipherIV> m_iv;
    bool m_prependsIV = false;
};

}  // namespace Corvane::ClientEncryption
