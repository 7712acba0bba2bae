#include "Crypto/Shared/Ciphers/SymmetricCipher.hpp"

#include "Crypto/Shared/Provider/Provider.hpp"
#include "zemt/raise.hpp"

namespace Crypto::Ciphers {
namespace {

using zemtc::message_argument;

bool isKnown(Type type) noexcept {
    return type == Type::AES256 || type == Type::ARIA256;
}

void requireState(bool isRight, const char* message, zemtc::call_site site = zemtc::call_site()) {
    constexpr int WRONG_USE = 2120042;
    if (!isRight) {
        zemtc::tThrow(zemtc::logic_error(site.file, site.line, WRONG_USE, message));
    }
}

void requireLength(zemtc::error_reason reason, std::size_t expected, std::size_t given) {
    if (given != expected) {
        zemtc::raise<zemtc::runtime_error>(reason, message_argument("exp", expected), message_argument("got", given));
    }
}

void requireSameLength(zemtc::error_reason reason, std::uint64_t input, std::uint64_t output) {
    if (input != output) {
        zemtc::raise<zemtc::runtime_error>(reason, message_argument("input", input),
                                           message_argument("output", output));
    }
}

}  // namespace

SymmetricCipher::SymmetricCipher(Operation operation, Type type, Mode mode, bool padding, Provider::Provider* provider)
    : m_mode(mode), m_padding(padding) {
    if (provider == nullptr) {
        provider = Provider::Provider::getInstance();
    }
    if (provider == nullptr) {
        zemtc::raise<zemtc::runtime_error>("Failed to retrieve crypto provider");
    }
    provider->createSymmetricCipher(m_implementation, type, mode, operation, padding);
}

SymmetricCipher::SymmetricCipher(Operation operation, Type type, Mode mode, bool padding, const std::uint8_t* key,
                                 std::size_t keyLength, Provider::Provider* provider)
    : SymmetricCipher(operation, type, mode, padding, provider) {
    setKey(key, keyLength);
}

std::size_t SymmetricCipher::getKeyLengthFor(CipherSpec spec) noexcept {
    return isKnown(spec.type) ? 32 : 0;
}

std::size_t SymmetricCipher::getBlockSizeFor(CipherSpec spec) noexcept {
    return isKnown(spec.type) ? 16 : 0;
}

std::size_t SymmetricCipher::getIvLengthFor(CipherSpec spec) noexcept {
    return !isKnown(spec.type) ? 0 : spec.mode == Mode::GCM ? 12 : 16;
}

void SymmetricCipher::setKey(const std::uint8_t* key, std::size_t length) {
    requireLength("invalid key length (expected: $exp$, got: $got$)", m_implementation->getRequiredKeyLength(), length);
    m_key.assign(key, length);
    m_initialized = false;
    startMessage();
}

void SymmetricCipher::setIv(const std::uint8_t* iv, std::size_t length) {
    requireLength("Initialization vector with wrong length (expected: $exp$, got: $got$)",
                  m_implementation->getRequiredIvLength(), length);
    m_iv.assign(iv, length);
    m_ivPending = true;
}

void SymmetricCipher::startMessage() {
    if (!m_initialized) {
        requireState(!m_key.empty(), "no key set");
        m_implementation->init(m_key);
        m_initialized = true;
        m_ivPending = true;
    }
}

void SymmetricCipher::update(const std::uint8_t* input, std::size_t inputLength, std::uint8_t* output,
                             std::size_t outputSize, std::size_t& outputLength) {
    assert_BufferSize(inputLength, outputSize);
    startMessage();
    if (m_ivPending) {
        requireState(m_iv.size_used() == m_implementation->getRequiredIvLength(), "no IV set");
        m_implementation->setIv(m_iv);
        m_ivPending = false;
    }
    m_inputTotal += inputLength;
    outputLength = outputSize;
    m_implementation->update(input, inputLength, output, outputLength);
    m_outputTotal += outputLength;
}

void SymmetricCipher::doFinal(std::uint8_t* output, std::size_t outputSize, std::size_t& outputLength,
                              std::uint8_t* tag, std::size_t tagLength) {
    requireState(m_initialized, "cipher has not been initialized");
    requireState(!m_ivPending, "no IV set");
    outputLength = outputSize;
    m_implementation->final(output, outputLength, tag, tagLength);
    m_initialized = false;
    m_outputTotal += outputLength;
    if (!m_padding) {
        requireSameLength(
            "Though padding is not allowed, inputLengthTotal and outputLengthTotal differ (inputLengthTotal: $input$, "
            "outputLengthTotal: $output$)",
            m_inputTotal, m_outputTotal);
    }
}

void SymmetricCipher::doAll(const std::uint8_t* iv, std::size_t ivLength, const std::uint8_t* input,
                            std::size_t inputLength, std::uint8_t* output, std::size_t outputSize,
                            std::size_t& outputLength, std::uint8_t* tag, std::size_t tagLength) {
    assert_BufferSize(inputLength, outputSize);
    startMessage();
    outputLength = outputSize;
    m_implementation->doAll(iv, ivLength, input, inputLength, output, outputLength, tag, tagLength);
    if (!m_padding) {
        requireSameLength(
            "Though padding is not allowed, inputLen and outputSize differ (inputLen: $input$, outputSize: $output$)",
            inputLength, outputLength);
    }
}

void SymmetricCipher::assert_BufferSize(std::size_t inputLength, std::size_t outputSize) const {
    std::size_t spaceForPadding = 0;
    if (m_padding && m_mode != Mode::GCM && m_mode != Mode::CTR) {
        const std::size_t blockSize = m_implementation->getRequiredBlockSize();
        spaceForPadding = blockSize - 1 - (inputLength - 1) % blockSize;
    }
    if (outputSize < inputLength || outputSize - inputLength < spaceForPadding) {
        zemtc::raise<zemtc::runtime_error>(
            "Output buffer too small (inputLen: $input$, spaceForPadding: $spaceForPadding$, outputSize: $output$)",
            message_argument("input", inputLength), message_argument("spaceForPadding", spaceForPadding),
            message_argument("output", outputSize));
    }
}

}  // namespace Crypto::Ciphers
