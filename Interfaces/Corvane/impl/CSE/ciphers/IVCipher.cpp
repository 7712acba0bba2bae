#include "Interfaces/Corvane/impl/CSE/ciphers/IVCipher.hpp"

#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Corvane::ClientEncryption {

void IVCipher::setIV(const char* bytes, std::size_t length) {
    assertValidIV(bytes, length);
    if (m_iv.use_count() == 1) {
        m_iv->assign(bytes, length);
    } else {
        m_iv = zemtc::make_smart<CipherIV>(allocator(), bytes, length);
    }
}

void IVCipher::setIV(const zemtc::smart_ptr<CipherIV>& iv) {
    assertValidIV(iv);
    m_iv = iv;
}

void IVCipher::assertValidIV(const char* bytes, std::size_t length) const {
    if (bytes == nullptr || length != getIVLength()) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_IV());
    }
}

void IVCipher::assertValidIV(const zemtc::smart_ptr<CipherIV>& iv) const {
    assertValidIV(iv ? iv->data() : nullptr, iv ? iv->length() : 0);
}

}  // namespace Corvane::ClientEncryption
