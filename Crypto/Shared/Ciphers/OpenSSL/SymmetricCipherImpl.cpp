#include "Crypto/Shared/Ciphers/OpenSSL/SymmetricCipherImpl.hpp"

#include <algorithm>

namespace Crypto::Ciphers::OpenSSL {
namespace {

using Functions = Provider::OpenSSLFunctions;
using OldCipher = Provider::OldLayouts::Cipher;
using zemtc::message_argument;

constexpr std::size_t BLOCK_SIZE = 16;
constexpr std::size_t LONGEST_TAG = 16;
/// OpenSSL counts in `int`, and may add a block.
constexpr std::size_t LONGEST_PIECE = 0x7FFFFFE0;

struct Algorithm {
    const char* name;  ///< By which 3.x fetches it.
    const EVP_CIPHER* (*Functions::*function)();
};

/// Indexed by type and mode.
constexpr Algorithm ALGORITHMS[2][3] = {
    {
        {"aes-256-cbc", &Functions::EVP_aes_256_cbc},
        {"aes-256-gcm", &Functions::EVP_aes_256_gcm},
        {"aes-256-ctr", &Functions::EVP_aes_256_ctr},
    },
    {
        {"aria-256-cbc", &Functions::EVP_aria_256_cbc},
        {"aria-256-gcm", &Functions::EVP_aria_256_gcm},
        {"aria-256-ctr", &Functions::EVP_aria_256_ctr},
    },
};
constexpr const char* TYPE_NAMES[] = {"AES256", "ARIA256"};
constexpr const char* MODE_NAMES[] = {"CBC", "GCM", "CTR"};

void requireLength(const char* message, std::size_t expected, std::size_t actual) {
    if (actual != expected) {
        zemtc::raise<zemtc::runtime_error>(message, message_argument("ex", expected), message_argument("act", actual));
    }
}

}  // namespace

/// All that differs between encryption and decryption, but for the moment of the tag.
struct SymmetricCipherImpl::Direction {
    template <class Function>
    struct Call {
        Function Functions::*function;
        const char* name;
    };

    Call<decltype(Functions::EVP_EncryptInit_ex)> init;
    Call<decltype(Functions::EVP_EncryptUpdate)> update;
    Call<decltype(Functions::EVP_EncryptFinal_ex)> final;
    int tagCommand;
    const char* tagCommandName;
    const char* tagSizeError;
};

const SymmetricCipherImpl::Direction& SymmetricCipherImpl::direction() const noexcept {
    static constexpr Direction ENCRYPTION{
        {&Functions::EVP_EncryptInit_ex, "EVP_EncryptInit_ex"},
        {&Functions::EVP_EncryptUpdate, "EVP_EncryptUpdate"},
        {&Functions::EVP_EncryptFinal_ex, "EVP_EncryptFinal_ex"},
        EVP_CTRL_GCM_GET_TAG,
        "EVP_CTRL_GCM_GET_TAG",
        "Authentication tag in GCM mode needs to be <= 16 bytes, but was $act$ bytes",
    };
    static constexpr Direction DECRYPTION{
        {&Functions::EVP_DecryptInit_ex, "EVP_DecryptInit_ex"},
        {&Functions::EVP_DecryptUpdate, "EVP_DecryptUpdate"},
        {&Functions::EVP_DecryptFinal_ex, "EVP_DecryptFinal_ex"},
        EVP_CTRL_GCM_SET_TAG,
        "EVP_CTRL_GCM_SET_TAG",
        "Authentication tag in GCM mode needs to be > 0 bytes and <= 16 bytes, but was $tagLen$ bytes",
    };
    return m_operation == Operation::Encrypt ? ENCRYPTION : DECRYPTION;
}

SymmetricCipherImpl::SymmetricCipherImpl(Type type, Operation operation, Mode mode, bool padding,
                                         const Provider::OpenSSL& api)
    : Ciphers::SymmetricCipherImpl(type, operation, mode, padding),
      m_api(api),
      m_ownedContext(nullptr, api.EVP_CIPHER_CTX_free),
      m_context(reinterpret_cast<EVP_CIPHER_CTX*>(&m_oldContext)),
      m_fetchedCipher(nullptr, api.EVP_CIPHER_free) {
    if (api.EVP_CIPHER_CTX_new != nullptr) {
        m_ownedContext.reset(api.check(api.EVP_CIPHER_CTX_new(), "EVP_CIPHER_CTX_new"));
        m_context = m_ownedContext.get();
    } else {
        api.EVP_CIPHER_CTX_init(m_context);
    }
}

SymmetricCipherImpl::~SymmetricCipherImpl() {
    if (!m_ownedContext) {
        m_api.EVP_CIPHER_CTX_cleanup(m_context);
    }
}

const EVP_CIPHER* SymmetricCipherImpl::getCipher() const {
    const auto type = static_cast<std::size_t>(m_type);
    const auto mode = static_cast<std::size_t>(m_mode);
    const bool isKnownType = type < std::size(TYPE_NAMES);
    const bool isKnownMode = mode < std::size(MODE_NAMES);
    if (!m_fetchedCipher && isKnownType && isKnownMode) {
        const Algorithm& algorithm = ALGORITHMS[type][mode];
        if (m_api.isVersion3()) {
            m_fetchedCipher.reset(m_api.EVP_CIPHER_fetch(m_api.getLibraryContext(), algorithm.name, nullptr));
        } else if (const auto function = m_api.*algorithm.function) {
            return function();
        }
    }
    if (!m_fetchedCipher) {
        m_api.ERR_clear_error();
        zemtc::raise<zemtc::runtime_error>("not implemented; OpenSSL - cipher $cipher$ - mode $mode$",
                                           zemtc::msgarg_text("cipher", isKnownType ? TYPE_NAMES[type] : "<invalid>"),
                                           zemtc::msgarg_text("mode", isKnownMode ? MODE_NAMES[mode] : "<invalid>"));
    }
    return m_fetchedCipher.get();
}

std::size_t SymmetricCipherImpl::sizeOf(SizeQuery query, int OldCipher::*field) const {
    const EVP_CIPHER* const cipher = getCipher();
    return static_cast<std::size_t>(query != nullptr ? query(cipher)
                                                     : reinterpret_cast<const OldCipher*>(cipher)->*field);
}

std::size_t SymmetricCipherImpl::getRequiredBlockSize() const {
    return sizeOf(m_api.EVP_CIPHER_get_block_size, &OldCipher::blockSize);
}

std::size_t SymmetricCipherImpl::getRequiredIvLength() const {
    return sizeOf(m_api.EVP_CIPHER_get_iv_length, &OldCipher::ivLength);
}

std::size_t SymmetricCipherImpl::getRequiredKeyLength() const {
    return sizeOf(m_api.EVP_CIPHER_get_key_length, &OldCipher::keyLength);
}

void SymmetricCipherImpl::requireKey() const {
    if (!m_hasKey) {
        zemtc::raise<zemtc::runtime_error>("Not initialized");
    }
}

void SymmetricCipherImpl::init(const std::uint8_t* key, std::size_t keyLength) {
    requireLength("Key length mismatch (expected: $ex$, actual: $act$)", getRequiredKeyLength(), keyLength);
    const auto& call = direction().init;
    m_api.check((m_api.*call.function)(m_context, m_hasKey ? nullptr : getCipher(), nullptr, key, nullptr), call.name);
    m_api.EVP_CIPHER_CTX_set_padding(m_context, m_padding ? 1 : 0);
    m_hasKey = true;
    m_heldBack = 0;
}

void SymmetricCipherImpl::setIv(const std::uint8_t* iv, std::size_t ivLength) {
    requireLength("IV length mismatch (expected: $ex$, actual: $act$)", getRequiredIvLength(), ivLength);
    const auto& call = direction().init;
    m_api.check((m_api.*call.function)(m_context, nullptr, nullptr, nullptr, iv), call.name);
    m_heldBack = 0;
}

void SymmetricCipherImpl::update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output,
                                 std::size_t& outputLength) {
    requireKey();
    // OpenSSL isn't told the room, and writes a block that it then holds back too.
    const std::size_t mostWritten =
        m_mode == Mode::CBC ? (inputLength + m_heldBack) / BLOCK_SIZE * BLOCK_SIZE : inputLength;
    if (inputLength != 0 && outputLength < mostWritten) {
        zemtc::raise<zemtc::runtime_error>("Output buffer too small");
    }
    const auto& call = direction().update;
    outputLength = 0;
    for (std::size_t done = 0; done < inputLength; done += LONGEST_PIECE) {
        const std::size_t piece = std::min(inputLength - done, LONGEST_PIECE);
        int written = 0;
        m_api.check(
            (m_api.*call.function)(m_context, output + outputLength, &written, input + done, static_cast<int>(piece)),
            call.name);
        outputLength += static_cast<std::size_t>(written);
        m_heldBack += piece - static_cast<std::size_t>(written);
    }
}

void SymmetricCipherImpl::transferTag(std::uint8_t* tag, std::size_t tagLength) {
    if (tag == nullptr) {
        zemtc::raise<zemtc::runtime_error>("No authentication tag in GCM mode provided");
    }
    if (tagLength == 0 || tagLength > LONGEST_TAG) {
        zemtc::raise<zemtc::runtime_error>(direction().tagSizeError,
                                           message_argument(isForEncryption() ? "act" : "tagLen", tagLength));
    }
    m_api.check(m_api.EVP_CIPHER_CTX_ctrl(m_context, direction().tagCommand, static_cast<int>(tagLength), tag),
                direction().tagCommandName);
}

void SymmetricCipherImpl::final(std::uint8_t* output, std::size_t& outputLength, std::uint8_t* tag,
                                std::size_t tagLength) {
    requireKey();
    if (m_mode != Mode::GCM && tag != nullptr) {
        zemtc::raise<zemtc::runtime_error>("Providing an authentication tag in non-GCM mode is not allowed");
    }
    if (m_mode == Mode::CBC && m_padding && outputLength < BLOCK_SIZE) {
        zemtc::raise<zemtc::runtime_error>("Please provide space for at least one block in final()");
    }
    if (m_mode == Mode::GCM && isForDecryption()) {
        transferTag(tag, tagLength);
    }
    const auto& call = direction().final;
    int written = 0;
    const int result = (m_api.*call.function)(m_context, output, &written);
    outputLength = static_cast<std::size_t>(written);
    m_api.check(result, call.name);
    m_heldBack = 0;
    if (m_mode == Mode::GCM && isForEncryption()) {
        transferTag(tag, tagLength);
    }
}

}  // namespace Crypto::Ciphers::OpenSSL
