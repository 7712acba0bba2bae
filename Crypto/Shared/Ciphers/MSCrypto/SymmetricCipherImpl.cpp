#include "Crypto/Shared/Ciphers/MSCrypto/SymmetricCipherImpl.hpp"

#include <algorithm>

namespace Crypto::Ciphers::MSCrypto {
namespace {

using Provider::MSCryptoAPI;
using Provider::MSCrypto::OwnedKey;
using zemtc::message_argument;

constexpr std::size_t PORTION_SIZE = 4096;

void check(BOOL result, const char* method, zemtc::call_site site = zemtc::call_site()) {
    if (!result) {
        MSCryptoAPI::throwLastError(method, site);
    }
}

void requireLength(const char* message, std::size_t actual, std::size_t expected) {
    if (actual != expected) {
        zemtc::raise<zemtc::invalid_argument>(message, message_argument("IS", actual),
                                              message_argument("SHOULD", expected));
    }
}

void requireRoom(std::size_t room, std::size_t needed) {
    if (room < needed) {
        zemtc::raise<zemtc::runtime_error>("output buffer too small (is: $IS$ should: $SHOULD$)",
                                           message_argument("IS", room), message_argument("SHOULD", needed));
    }
}

}  // namespace

SymmetricCipherImpl::SymmetricCipherImpl(Operation operation, bool padding, const MSCryptoAPI& api)
    : Ciphers::SymmetricCipherImpl(Type::AES256, operation, Mode::CBC, padding), m_api(api) {
    check(api.CryptAcquireContextA(m_context.place(), nullptr, nullptr, PROV_RSA_AES, CRYPT_VERIFYCONTEXT),
          "CryptAcquireContext");
}

void SymmetricCipherImpl::requireKey() const {
    if (!m_key) {
        zemtc::raise<zemtc::runtime_error>("Not initialized");
    }
}

OwnedKey SymmetricCipherImpl::copyOf(const OwnedKey& key) const {
    OwnedKey copy;
    check(m_api.CryptDuplicateKey(key.get(), nullptr, 0, copy.place()), "CryptDuplicateKey");
    return copy;
}

void SymmetricCipherImpl::init(const std::uint8_t* key, std::size_t keyLength) {
    requireLength("Invalid key length (is: $IS$ should: $SHOULD$)", keyLength, KEY_SIZE);
    constexpr struct {
        BLOBHEADER header{PLAINTEXTKEYBLOB, CUR_BLOB_VERSION, 0, CALG_AES_256};
        DWORD keySize = KEY_SIZE;
    } HEAD;
    FixedSizeBuffer<sizeof HEAD + KEY_SIZE, true> blob(&HEAD, sizeof HEAD);
    blob.append(key, keyLength);

    OwnedKey imported;
    check(m_api.CryptImportKey(m_context.get(), blob.get(), sizeof HEAD + KEY_SIZE, 0, 0, imported.place()),
          "CryptImportKey");
    const DWORD padding = PKCS5_PADDING;
    check(m_api.CryptSetKeyParam(imported.get(), KP_PADDING, reinterpret_cast<const BYTE*>(&padding), 0),
          "CryptSetKeyParam(KP_PADDING)");
    m_chain = copyOf(imported);
    m_key = std::move(imported);
    m_pending.clear();
}

void SymmetricCipherImpl::setIv(const std::uint8_t* iv, std::size_t ivLength) {
    requireKey();
    requireLength("Invalid IV length (is: $IS$ should: $SHOULD$)", ivLength, BLOCK_SIZE);
    OwnedKey chain = copyOf(m_key);
    check(m_api.CryptSetKeyParam(chain.get(), KP_IV, iv, 0), "CryptSetKeyParam(IV)");
    m_chain = std::move(chain);
    m_pending.clear();
}

void SymmetricCipherImpl::transform(Buffer& bytes, bool isFinal, std::size_t room) const {
    auto length = static_cast<DWORD>(bytes.size_used());
    if (isForEncryption()) {
        check(m_api.CryptEncrypt(m_chain.get(), 0, isFinal, 0, bytes.get_nc(), &length, static_cast<DWORD>(room)),
              "CryptEncrypt");
    } else {
        check(m_api.CryptDecrypt(m_chain.get(), 0, isFinal, 0, bytes.get_nc(), &length), "CryptDecrypt");
    }
    bytes.size_used(length);
}

void SymmetricCipherImpl::update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output,
                                 std::size_t& outputLength) {
    requireKey();
    const std::size_t total = m_pending.size_used() + inputLength;
    const std::size_t tail = std::min(total, total % BLOCK_SIZE + (isForDecryption() ? BLOCK_SIZE : 0));
    const std::size_t count = total - tail;
    requireRoom(outputLength, count);

    const std::uint8_t* const inputEnd = input + inputLength;
    FixedSizeBuffer<PORTION_SIZE, true> portion;
    for (std::size_t done = 0; done < count;) {
        const std::size_t size = std::min(count - done, PORTION_SIZE);
        const std::size_t fromPending = std::min(size, m_pending.size_used());
        portion.assign(m_pending.get(), fromPending);
        portion.append(input, size - fromPending);
        if (fromPending != 0) {
            m_pending.trimFront(fromPending);
        }
        input += size - fromPending;

        transform(portion, false, PORTION_SIZE);
        std::copy_n(portion.get(), size, output + done);
        done += size;
    }
    m_pending.append(input, static_cast<std::size_t>(inputEnd - input));
    outputLength = count;
}

void SymmetricCipherImpl::finishEncryption(TwoBlocks& last, std::size_t room) const {
    if (m_padding) {
        // The length isn't asked for: on some systems the question alone ends the chain.
        requireRoom(room, BLOCK_SIZE);
        transform(last, true, BLOCK_SIZE);
    } else if (!last.empty()) {
        zemtc::raise<zemtc::runtime_error>("Need Padding!! (remainder: $REMAINDER$)",
                                           message_argument("REMAINDER", last.size_used()));
    }
}

void SymmetricCipherImpl::finishDecryption(TwoBlocks& last) const {
    // A message that is cut off isn't left to the system: not every one refuses it.
    if (last.size_used() % BLOCK_SIZE != 0 || (last.empty() && m_padding)) {
        ::SetLastError(static_cast<DWORD>(NTE_BAD_DATA));
        MSCryptoAPI::throwLastError("CryptDecrypt");
    }
    if (!last.empty()) {
        transform(last, m_padding, last.size_used());
    }
}

void SymmetricCipherImpl::final(std::uint8_t* output, std::size_t& outputLength, std::uint8_t* /*tag*/,
                                std::size_t /*tagLength*/) {
    requireKey();
    TwoBlocks last(m_pending);
    if (isForEncryption()) {
        finishEncryption(last, outputLength);
    } else {
        finishDecryption(last);
    }
    requireRoom(outputLength, last.size_used());
    std::copy_n(last.get(), last.size_used(), output);
    outputLength = last.size_used();
}

}  // namespace Crypto::Ciphers::MSCrypto
