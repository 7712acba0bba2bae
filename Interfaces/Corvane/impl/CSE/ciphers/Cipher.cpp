#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/raise.hpp"

namespace Corvane::ClientEncryption {
namespace {

[[noreturn]] void refuseIV(zemtc::call_site site = zemtc::call_site()) {
    zemtc::raise({CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_IV_NOT_SUPPORTED(), site});
}

}  // namespace

void CipherIV::assign(const char* bytes, std::size_t length) {
    if (bytes == nullptr || length > MAX_LENGTH) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_IV());
    }
    std::copy_n(bytes, length, m_bytes);
    m_length = length;
}

std::size_t Cipher::getIVLength() const {
    refuseIV();
}

zemtc::smart_ptr<CipherIV> Cipher::generateIV(const char* /*data*/, std::size_t /*length*/) {
    refuseIV();
}

void Cipher::setIV(const char* /*bytes*/, std::size_t /*length*/) {
    refuseIV();
}

void Cipher::setIV(const zemtc::smart_ptr<CipherIV>& /*iv*/) {
    refuseIV();
}

bool Cipher::prependIVToOutput(bool /*prepend*/) {
    refuseIV();
}

bool Cipher::shouldPrependIVToOutput() const {
    refuseIV();
}

}  // namespace Corvane::ClientEncryption
