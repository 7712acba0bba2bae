#pragma once

#include "Crypto/Shared/Ciphers/SymmetricCipherImpl.hpp"
#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "zemt/memory.hpp"

namespace Crypto::Provider {
class Provider;
}

namespace Crypto::Ciphers {

/// A block cipher of any provider, in one direction, for one thread at a time. It keeps key and IV, and checks sizes.
///
/// A message is either one `doAll`, or `update` once or more and then `doFinal`. The next message after `doFinal` USES
/// THE STORED IV AGAIN unless `setIv` comes first. In GCM and CTR that gives the plain texts away: set a new one.
///
/// A wrong length throws `zemtc::runtime_error`, and a call out of turn `zemtc::logic_error`. The provider's errors
/// pass. The tag is that of GCM, and null in the other modes.
class SymmetricCipher : zemtc::non_copyable {
public:
    /// A null provider stands for the default one.
    SymmetricCipher(Operation operation, Type type, Mode mode, bool padding, Provider::Provider* provider = nullptr);
    SymmetricCipher(Operation operation, Type type, Mode mode, bool padding, const std::uint8_t* key,
                    std::size_t keyLength, Provider::Provider* provider = nullptr);
    virtual ~SymmetricCipher() = default;

    // The lengths in bytes, which are the same for every provider. They are 0 for an unknown type.

    static std::size_t getKeyLengthFor(CipherSpec spec) noexcept;
    static std::size_t getBlockSizeFor(CipherSpec spec) noexcept;
    static std::size_t getIvLengthFor(CipherSpec spec) noexcept;

    void setKey(const std::uint8_t* key, std::size_t length);
    void setIv(const std::uint8_t* iv, std::size_t length);

    // `outputSize` is the room, and `outputLength` receives the number of bytes written.

    void update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output, std::size_t outputSize,
                std::size_t& outputLength);
    void doFinal(std::uint8_t* output, std::size_t outputSize, std::size_t& outputLength, std::uint8_t* tag = nullptr,
                 std::size_t tagLength = 0);
    /// Uses this IV, and leaves the stored one as it is.
    void doAll(const std::uint8_t* iv, std::size_t ivLength, const std::uint8_t* input, std::size_t inputLength,
               std::uint8_t* output, std::size_t outputSize, std::size_t& outputLength, std::uint8_t* tag = nullptr,
               std::size_t tagLength = 0);

    /// Throws unless the input fits, with padded CBC rounded up to whole blocks. Padding may need a block more.
    void assert_BufferSize(std::size_t inputLength, std::size_t outputSize) const;

private:
    /// Hands the stored key to the implementation, unless a message is under way.
    void startMessage();

    zemtc::auto_ptr<SymmetricCipherImpl> m_implementation;
    const Mode m_mode;
    const bool m_padding;
    bool m_initialized = false;  ///< The implementation has the key for the current message.
    bool m_ivPending = true;     ///< It hasn't got the stored IV yet.
    FixedSizeBuffer<32, true> m_key;
    FixedSizeBuffer<16> m_iv;
    std::uint64_t m_inputTotal = 0;  ///< Both of `update` and `doFinal`, and never reset.
    std::uint64_t m_outputTotal = 0;
};

/// A `SymmetricCipher` whose direction is fixed.
template <Operation OPERATION>
class DirectedSymmetricCipher final : public SymmetricCipher {
public:
    DirectedSymmetricCipher(Type type, Mode mode, bool padding, Provider::Provider* provider = nullptr)
        : SymmetricCipher(OPERATION, type, mode, padding, provider) {}
    DirectedSymmetricCipher(Type type, Mode mode, bool padding, const std::uint8_t* key, std::size_t keyLength,
                            Provider::Provider* provider = nullptr)
        : SymmetricCipher(OPERATION, type, mode, padding, key, keyLength, provider) {}
};

using SymmetricCipherEncrypt = DirectedSymmetricCipher<Operation::Encrypt>;
using SymmetricCipherDecrypt = DirectedSymmetricCipher<Operation::Decrypt>;

}  // namespace Crypto::Ciphers
