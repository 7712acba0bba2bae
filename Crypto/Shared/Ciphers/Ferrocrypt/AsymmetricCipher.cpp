#include "Crypto/Shared/Ciphers/Ferrocrypt/AsymmetricCipher.hpp"

#include "Crypto/Shared/Common/CryptoUtil.hpp"

namespace Crypto::Ciphers::Ferrocrypt {
namespace {

/// Old libraries refuse a body on one line.
void formatForImport(const Buffer& key, Buffer& out) {
    std::string_view text = key.view();
    if (text.ends_with('\0')) {
        text.remove_suffix(1);
    }
    CryptoUtil::formatPEMString(text, out);
    out << "\n";
}

void terminate(Buffer& text) {
    if (!text.empty()) {
        text.append("", 1);
    }
}

}  // namespace

void AsymmetricCipher::importPublicKey(const Buffer& key) {
    DynamicBuffer text;
    formatForImport(key, text);
    m_key->importPublicKey(text);
}

void AsymmetricCipher::importPrivateKey(const Buffer& key) {
    DynamicBuffer text;
    formatForImport(key, text);
    m_key->importPrivateKey(text);
}

void AsymmetricCipher::exportPublicKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const {
    m_key->exportPublicKey(format, out);
    terminate(out);
}

void AsymmetricCipher::exportPrivateKey(Provider::KeyEncodeFormat format, DynamicBuffer& out) const {
    m_key->exportPrivateKey(format, out);
    terminate(out);
}

}  // namespace Crypto::Ciphers::Ferrocrypt
