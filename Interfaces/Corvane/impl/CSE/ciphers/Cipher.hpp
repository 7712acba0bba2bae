// The root of the ciphers of client-side encryption.
#pragma once

#include <cstddef>
#include <cstdint>

#include "interfaces-common/SecureWipe.hpp"
#include "zemt/memory.hpp"
#include "zemt/smart_ptr.hpp"

namespace Corvane::ClientEncryption {

enum class CipherEnum : std::int32_t { Unknown = 0, AES256CBC = 1, RSAOAEP2048 = 2, ARIA256CBC = 3 };
enum class CipherModeEnum : std::int32_t { Encrypt = 0, Decrypt = 1 };
/// How the initialisation vector of a value is chosen. `None` for a cipher without one.
enum class EncryptionTypeEnum : std::int32_t { None = 0, Random = 1, Deterministic = 2 };
enum class CipherTypeEnum : std::int32_t { Block = 0, RSA = 1 };

/// An initialisation vector. Its bytes are wiped when it goes.
class CipherIV {
public:
    static constexpr std::size_t MAX_LENGTH = 16;

    /// As `assign`.
    CipherIV(const char* bytes, std::size_t length) { assign(bytes, length); }
    CipherIV(const CipherIV&) = delete;
    CipherIV& operator=(const CipherIV&) = delete;
    ~CipherIV() { InterfacesCommon::secureWipe(m_bytes, sizeof m_bytes); }

    /// Copies the bytes. Throws error 200607 for null, and for more than `MAX_LENGTH`.
    void assign(const char* bytes, std::size_t length);

    const char* data() const noexcept { return m_bytes; }
    std::size_t length() const noexcept { return m_length; }

private:
    char m_bytes[MAX_LENGTH] = {};
    std::size_t m_length = 0;
};

/// Encrypts or decrypts one value at a time. It changes with every value: use it under the connection's lock.
/// Failures are exceptions. In this class, all that concerns an initialisation vector throws error 200608.
class Cipher {
public:
    Cipher(const Cipher&) = delete;
    Cipher& operator=(const Cipher&) = delete;
    virtual ~Cipher() = default;

    /// Returns the output in a buffer of `allocator()`, and its length in `outputLength`. The caller wipes what
    /// was decrypted.
    virtual zemtc::auto_ptr<char> execute(const char* data, std::size_t length, std::size_t& outputLength) = 0;

    virtual CipherTypeEnum getCipherType() const = 0;
    virtual EncryptionTypeEnum getEncryptionType() const { return EncryptionTypeEnum::None; }
    CipherModeEnum getCipherMode() const noexcept { return m_mode; }
    virtual zemtc::allocator& allocator() const = 0;

    virtual bool requiresIV() const { return false; }
    virtual std::size_t getIVLength() const;
    /// Returns the vector for encrypting this value.
    virtual zemtc::smart_ptr<CipherIV> generateIV(const char* data, std::size_t length);
    virtual void setIV(const char* bytes, std::size_t length);
    virtual void setIV(const zemtc::smart_ptr<CipherIV>& iv);
    /// Asks that encrypted output begin with its vector. Returns whether it will.
    virtual bool prependIVToOutput(bool prepend);
    virtual bool shouldPrependIVToOutput() const;

protected:
    explicit Cipher(CipherModeEnum mode) noexcept : m_mode(mode) {}

private:
    CipherModeEnum m_mode;
};

}  // namespace Corvane::ClientEncryption
