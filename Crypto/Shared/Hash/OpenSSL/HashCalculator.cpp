#include "Crypto/Shared/Hash/OpenSSL/HashCalculator.hpp"

namespace Crypto::Hash::OpenSSL {

HashCalculator::HashCalculator(Provider::HashType type, const Provider::OpenSSL& api)
    : Hash::HashCalculator(type),
      m_api(api),
      m_digest(api.getDigest(type)),
      m_context(api.EVP_MD_CTX_new(), api.EVP_MD_CTX_free) {
    if (!m_digest) {
        api.ERR_clear_error();
        zemtc::raise<zemtc::runtime_error>("Unsupported hash type: $hashType$ ($hashTypeNo$)",
                                           zemtc::msgarg_text("hashType", Provider::HashType_tostring(type)),
                                           zemtc::message_argument("hashTypeNo", static_cast<int>(type)));
    }
    if (!m_context) {
        zemtc::tThrow(zemtc::bad_alloc(__FILE__, __LINE__, "Error during hash context creation", false));
    }
    startIfNeeded();
}

void HashCalculator::startIfNeeded() {
    if (!m_isStarted) {
        m_api.check(m_api.EVP_DigestInit_ex(m_context.get(), m_digest.get(), nullptr), "EVP_DigestInit_ex");
        m_isStarted = true;
    }
}

void HashCalculator::update(const std::uint8_t* data, std::size_t length) {
    if (length == 0) {
        return;
    }
    if (data == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("Input is nullptr");
    }
    startIfNeeded();
    m_api.check(m_api.EVP_DigestUpdate(m_context.get(), data, length), "EVP_DigestUpdate");
}

std::size_t HashCalculator::final(std::uint8_t* out, std::size_t room) {
    if (out == nullptr) {
        zemtc::raise<zemtc::invalid_argument>("Output is nullptr");
    }
    if (room < getLength()) {
        zemtc::raise<zemtc::runtime_error>(
            "Not enough space for hash output. Target hash size: $needed$; But only $provided$ provided",
            zemtc::message_argument("needed", getLength()), zemtc::message_argument("provided", room));
    }
    startIfNeeded();
    unsigned int length = 0;
    m_api.check(m_api.EVP_DigestFinal_ex(m_context.get(), out, &length), "EVP_DigestFinal_ex");
    m_isStarted = false;
    return length;
}

}  // namespace Crypto::Hash::OpenSSL
