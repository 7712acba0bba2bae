#include "Interfaces/Corvane/impl/CSE/Decrypter.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "Interfaces/Corvane/Conversion/PlainForm.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Corvane {

using Communication::Protocol::DataTypeCodeEnum;
using Conversion::MARKER_NonNullValue;
using Conversion::MARKER_NullValue;
using Conversion::PlainForm;

Decrypter::Decrypter(const Conversion::DatabaseValue& value, const Conversion::ConversionOptions& options,
                     const Conversion::Translator& translator, ConnectionItem& item)
    : m_cesu8(item.getAllocator(), true) {
    constexpr unsigned char NULL_PREFIX = 255;
    const bool isRandom = translator.getEncryptionType() == ClientEncryption::EncryptionTypeEnum::Random;
    if (Conversion::Translator::getEncryptedData(value.data) == nullptr) {
        m_isNull = isRandom || *value.data == NULL_PREFIX;
        if (!m_isNull) {
            translator.fieldError(item, ErrorCode::DecryptionFailed);
        }
        return;
    }
    const PlainForm* const form = PlainForm::ofValues(options.typeCode);
    if (form == nullptr) {
        Conversion::ConversionOptions unmasked = options;  // the text is no value of the column
        unmasked.columnInfo = nullptr;
        zemtc::tThrow(Conversion::OutputConversionException(__FILE__, __LINE__, ErrorCode::ConversionFailedWithReason,
                                                            unmasked, PlainForm::UNSUPPORTED,
                                                            /*overflow=*/false));
    }
    m_plain.bytes = translator.decryptData(value, m_plain.length, item);
    if (m_plain.bytes && !interpret(*form, isRandom, options)) {
        translator.fieldError(item, ErrorCode::DecryptionFailed);
    }
}

Decrypter::~Decrypter() {
    InterfacesCommon::secureWipe(m_integer, sizeof m_integer);
}

Decrypter::Plaintext::~Plaintext() {
    InterfacesCommon::secureWipe(bytes.get(), bytes ? length : 0);
}

bool Decrypter::interpret(const PlainForm& form, bool isRandom, const Conversion::ConversionOptions& options) {
    std::span plain(reinterpret_cast<const unsigned char*>(m_plain.bytes.get()), m_plain.length);
    if (isRandom && form.null == PlainForm::Marker) {
        if (plain.empty()) {
            return false;
        }
        const unsigned char marker = plain.front();
        if (marker != MARKER_NullValue && marker != MARKER_NonNullValue) {
            zemtc::tThrow(Conversion::OutputConversionException(
                __FILE__, __LINE__, ErrorCode::ConversionFailedWithReason, options, marker));
        }
        m_isNull = marker == MARKER_NullValue;
        plain = plain.subspan(1);
    } else if (isRandom && plain.size() == form.size) {
        m_isNull = std::ranges::equal(plain, form.nullBytes()) ||
                   (form.null == PlainForm::ValueOrZero && std::ranges::count(plain, 0) == form.size);
    }
    if (m_isNull) {
        return true;
    }
    if (form.size != PlainForm::TEXT && form.size != PlainForm::BYTES && plain.size() != form.size) {
        return false;
    }
    // These two deliver a text in the form in which it is stored.
    constexpr Conversion::HostTypeSet AS_STORED = {CORVANE_HOSTTYPE_CESU8, CORVANE_HOSTTYPE_BINARY};
    if (form.size == PlainForm::TEXT && !AS_STORED.contains(options.hostType)) {
        plain = inCesu8(plain);
    }
    if (form.type >= DataTypeCodeEnum::TINYINT && form.type <= DataTypeCodeEnum::BIGINT) {
        m_integer[0] = MARKER_NonNullValue;
        std::ranges::copy(plain, m_integer + 1);
        plain = {m_integer, plain.size() + 1};
    }
    m_data = {plain.data(), static_cast<std::uint32_t>(plain.size())};
    return true;
}

/// What was given as UTF-8 is stored with forms of four bytes, where the converters expect surrogate pairs. Malformed
/// text is left to them.
std::span<const unsigned char> Decrypter::inCesu8(std::span<const unsigned char> text) {
    constexpr unsigned char FIRST_OF_FOUR = 0xF0;
    if (std::ranges::none_of(text, [](unsigned char byte) { return byte >= FIRST_OF_FOUR; })) {
        return text;
    }
    const auto converted = Conversion::Cesu8Text::measure({text.data(), text.size(), Corvane_StringEncodingType::UTF8});
    if (!converted) {
        return text;
    }
    m_cesu8.resize(converted->size());
    auto* const target = reinterpret_cast<unsigned char*>(m_cesu8.data());
    converted->writeTo(target);
    return {target, converted->size()};
}

}  // namespace Corvane
