#pragma once

#include <cstddef>
#include <cstdint>

#include "Crypto/Shared/Ciphers/Types.hpp"
#include "Crypto/Shared/Common/Buffer.hpp"
#include "zemt/refcounted.hpp"

namespace Crypto::Ciphers {

/// A provider's block cipher in one direction. Every `outputLength` is the room on entry and the number of bytes
/// written on return. The tag is that of GCM, and null in the other modes. Failures are exceptions.
class SymmetricCipherImpl : zemtc::non_copyable {
public:
    virtual ~SymmetricCipherImpl() = default;

    virtual bool isForEncryption() const { return m_operation == Operation::Encrypt; }
    virtual bool isForDecryption() const { return m_operation == Operation::Decrypt; }

    virtual std::size_t getRequiredBlockSize() const = 0;
    virtual std::size_t getRequiredIvLength() const = 0;
    virtual std::size_t getRequiredKeyLength() const = 0;

    /// Sets the key and starts a message.
    virtual void init(const std::uint8_t* key, std::size_t keyLength) = 0;
    virtual void setIv(const std::uint8_t* iv, std::size_t ivLength) = 0;
    virtual void update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output,
                        std::size_t& outputLength) = 0;
    virtual void final(std::uint8_t* output, std::size_t& outputLength, std::uint8_t* tag, std::size_t tagLength) = 0;
    /// A whole message: `setIv`, `update` and `final`.
    virtual void doAll(const std::uint8_t* iv, std::size_t ivLength, const std::uint8_t* input, std::size_t inputLength,
                       std::uint8_t* output, std::size_t& outputLength, std::uint8_t* tag, std::size_t tagLength) {
        setIv(iv, ivLength);
        std::size_t updated = outputLength;
        update(input, inputLength, output, updated);
        std::size_t finished = outputLength - updated;
        final(output + updated, finished, tag, tagLength);
        outputLength = updated + finished;
    }

    void init(const Buffer& key) { init(key.get(), key.size_used()); }
    void setIv(const Buffer& iv) { setIv(iv.get(), iv.size_used()); }

protected:
    SymmetricCipherImpl(Type type, Operation operation, Mode mode, bool padding) noexcept
        : m_type(type), m_operation(operation), m_mode(mode), m_padding(padding) {}

    const Type m_type;
    const Operation m_operation;
    const Mode m_mode;
    const bool m_padding;
};

}  // namespace Crypto::Ciphers
