// The values of a column that the client encrypts. In a request and in a reply they are
//
//     | type code 90 (request only) | length prefix (1, 3 or 5) | initialisation vector | ciphertext |
#include <algorithm>
#include <array>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "zemt/impl/byte_order.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane::Conversion {
namespace {

using ClientEncryption::EncryptionTypeEnum;
using Communication::Protocol::LengthIndicator;

/// Returns 0 for the first byte of a NULL or of no prefix at all.
std::uint32_t prefixSize(unsigned char first) noexcept {
    switch (first) {
    case LengthIndicator::TWO_BYTES: return 3;
    case LengthIndicator::FOUR_BYTES: return 5;
    default: return first <= LengthIndicator::MAX_SHORT ? 1 : 0;
    }
}

/// Returns what `run` returns, or null after recording why the cipher has failed.
template <class Run>
zemtc::auto_ptr<char> runCipher(const Translator& translator, ConnectionItem& item, ErrorCode failed,
                                ErrorCode failedWithReason, const Run& run) {
    try {
        return run();
    } catch (const zemtc::bad_alloc& error) {
        error.mark_processed();
        item.error().addMemoryAllocationFailed();
    } catch (const zemtc::exception& error) {
        error.mark_processed();
        if (error.begin() == zemtc::exception::end()) {
            translator.fieldError(item, failed);
            return nullptr;
        }
        std::array<char, 512> message{};
        error.begin()->expand(message.data(), message.size());
        std::array<char, 544> reason{};
        BasisClient::snprintf(reason.data(), reason.size(), "Error %d: %s", error.error_no(), message.data());
        translator.fieldError(item, failedWithReason, reason.data());
    } catch (const std::exception&) {
        translator.fieldError(item, failed);
    }
    return nullptr;
}

}  // namespace

EncryptionTypeEnum Translator::getEncryptionType() const {
    const bool hasVector =
        m_cipher && m_cipher->getCipherType() == ClientEncryption::CipherTypeEnum::Block && m_cipher->requiresIV();
    return hasVector ? m_cipher->getEncryptionType() : EncryptionTypeEnum::None;
}

std::uint32_t Translator::getEncryptedDataLength(const unsigned char* prefix) noexcept {
    switch (prefixSize(*prefix)) {
    case 1: return *prefix;
    case 3: return zemtc::impl::loadLittleEndian<std::uint16_t>(prefix + 1);
    case 5: return zemtc::impl::loadLittleEndian<std::uint32_t>(prefix + 1);
    default: return 0;
    }
}

const unsigned char* Translator::getEncryptedData(const unsigned char* prefix) noexcept {
    const std::uint32_t size = prefixSize(*prefix);
    return size != 0 ? prefix + size : nullptr;
}

bool Translator::checkCanBeEncrypted(ConnectionItem& item) const {
    const bool isPossible = !dataIsEncrypted() || PlainForm::ofValues(m_typeCode) != nullptr;
    if (!isPossible) {
        fieldError(item, ErrorCode::ConversionFailedWithReason, typeName(), typeName(), PlainForm::UNSUPPORTED);
    }
    return isPossible;
}

zemtc::auto_ptr<char> Translator::encryptData(const void* plain, std::size_t plainLength, std::size_t& length,
                                              ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::encryptData");
    length = 0;
    if (!m_cipher) {
        return nullptr;
    }
    const char* const bytes = plain != nullptr ? static_cast<const char*>(plain) : "";
    return runCipher(*this, item, ErrorCode::EncryptionFailed, ErrorCode::EncryptionFailedWithReason, [&] {
        if (m_cipher->requiresIV()) {
            m_cipher->setIV(m_cipher->generateIV(bytes, plainLength));
            m_cipher->prependIVToOutput(true);
        }
        zemtc::auto_ptr<char> encrypted = m_cipher->execute(bytes, plainLength, length);
        if (length == 0 || !encrypted) {
            encrypted.reset();
            fieldError(item, ErrorCode::EncryptionFailedWithReason,
                       "No encrypted data was written to the output buffer");
        }
        return encrypted;
    });
}

zemtc::auto_ptr<char> Translator::decryptData(const DatabaseValue& value, std::size_t& length,
                                              ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::decryptData");
    length = 0;
    const std::uint32_t headerSize =
        m_outputCipher && value.data != nullptr && value.size != 0 ? prefixSize(*value.data) : 0;
    if (headerSize == 0) {
        return nullptr;
    }
    return runCipher(*this, item, ErrorCode::DecryptionFailed, ErrorCode::DecryptionFailedWithReason, [&] {
        const std::size_t vectorLength = m_outputCipher->requiresIV() ? m_outputCipher->getIVLength() : 0;
        const std::size_t encryptedLength = headerSize <= value.size ? getEncryptedDataLength(value.data) : 0;
        if (headerSize + encryptedLength > value.size || encryptedLength < vectorLength) {
            fieldError(item, ErrorCode::DecryptionFailed);
            return zemtc::auto_ptr<char>();
        }
        const char* const encrypted = reinterpret_cast<const char*>(value.data) + headerSize;
        if (vectorLength != 0) {
            m_outputCipher->setIV(encrypted, vectorLength);
        }
        zemtc::auto_ptr<char> plain =
            m_outputCipher->execute(encrypted + vectorLength, encryptedLength - vectorLength, length);
        if (!plain) {
            length = 0;
            plain = zemtc::make_buffer(item.getAllocator(), 1);
        }
        return plain;
    });
}

Corvane_Retcode Translator::addEncrypted(const InputValue& input, const void* plain, std::size_t length) const {
    const PlainForm* const form = PlainForm::ofValues(m_typeCode);
    if (form == nullptr) {
        return conversionError(input, ErrorCode::ConversionFailedWithReason, PlainForm::UNSUPPORTED);
    }
    if (form->null != PlainForm::Marker || getEncryptionType() != EncryptionTypeEnum::Random) {
        return encryptAndAddData(input, plain, length);
    }
    return withSecureBuffer(input, length + 1, [&](unsigned char* marked) {
        *marked = MARKER_NonNullValue;
        std::copy_n(static_cast<const unsigned char*>(plain), length, marked + 1);
        return encryptAndAddData(input, marked, length + 1);
    });
}

Corvane_Retcode Translator::encryptAndAddData(const InputValue& input, const void* plain, std::size_t length) const {
    const TranslatorCall call(input.item, "Translator::encryptAndAddData");
    if (input.part.getHeaderLength() != 0) {
        return call.returns(setUnknownConversionError(input.item, input.hostType));
    }
    std::size_t encryptedLength = 0;
    const zemtc::auto_ptr<char> encrypted = encryptData(plain, length, encryptedLength, input.item);
    if (!encrypted) {
        return call.returns(CORVANE_NOT_OK);
    }
    const Corvane_Retcode result = openField(input, TypeCode::CIPHERTEXT, encryptedLength, false);
    if (result == CORVANE_OK) {
        std::memcpy(input.part.valuePosition(), encrypted.get(), encryptedLength);
        input.part.closeValue();
    }
    return call.returns(result);
}

Corvane_Retcode Translator::putEncryptedNullValue(const InputValue& input) const {
    const TranslatorCall call(input.item, "Translator::putEncryptedNullValue");
    return call.returns(getEncryptionType() == EncryptionTypeEnum::Random ? putRandomEncryptedNullValue(input)
                                                                          : putDeterministicEncryptedNullValue(input));
}

Corvane_Retcode Translator::putRandomEncryptedNullValue(const InputValue& input) const {
    const PlainForm* const form = PlainForm::ofValues(m_typeCode);
    if (form == nullptr) {
        return conversionError(input, ErrorCode::ConversionFailedWithReason,
                               "The provided data type does not have a NULL value for Random Encryption");
    }
    return encryptAndAddData(input, form->nullBytes().data(), form->nullBytes().size());
}

/// Equal values look equal anyway, so the NULL is sent as that of the bytes which the server stores.
Corvane_Retcode Translator::putDeterministicEncryptedNullValue(const InputValue& input) const {
    if (PlainForm::of(m_typeCode) == nullptr) {
        return conversionError(input, ErrorCode::ConversionFailedWithReason, PlainForm::UNSUPPORTED);
    }
    return addTypeCode(input, Communication::Protocol::nullFormOf(TypeCode::VARBINARY));
}

}  // namespace Corvane::Conversion
