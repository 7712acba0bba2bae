#include "Interfaces/Corvane/impl/CSE/Decrypter.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/HostText.hpp"
#include "Interfaces/Corvane/Conversion/NullMarkers.hpp"
#include "Interfaces/Corvane/Conversion/OutputConversionException.hpp"
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "interfaces-common/SecureWipe.hpp"

namespace Corvane {

using Communication::Protocol::DataTypeCodeEnum;
using Conversion::MARKER_NonNullValue;
using Conversion::MARKER_NullValue;

struct Decrypter::Form {
    /// How a NULL looks under random encryption. Under deterministic encryption it isn't encrypted.
    enum Null : std::uint8_t {
        Marker,       ///< A byte in front of the value tells.
        Value,        ///< It is one of the type's values.
        ValueOrZero,  ///< That, or all bytes are 0.
    };
    // In place of a size, for values of any length.
    static constexpr std::uint8_t BYTES = 0;
    static constexpr std::uint8_t TEXT = 255;

    /// Returns null for a type that can't be encrypted.
    static const Form* of(DataTypeCodeEnum type) noexcept;

    DataTypeCodeEnum type;
    std::uint8_t size;
    Null null;
};

const Decrypter::Form* Decrypter::Form::of(DataTypeCodeEnum type) noexcept {
    using Type = DataTypeCodeEnum;
    // clang-format off
    static constexpr Form FORMS[] = {
        {Type::TINYINT,    1,     Marker},
        {Type::SMALLINT,   2,     Marker},
        {Type::INT,        4,     Marker},
        {Type::BIGINT,     8,     Marker},
        {Type::VARCHAR1,   TEXT,  Marker},
        {Type::NCHAR,      TEXT,  Marker},
        {Type::NVARCHAR,   TEXT,  Marker},
        {Type::BINARY,     BYTES, Marker},
        {Type::VARBINARY,  BYTES, Marker},
        {Type::STRING,     TEXT,  Marker},
        {Type::NSTRING,    TEXT,  Marker},
        {Type::BSTRING,    BYTES, Marker},
        {Type::VARCHAR2,   TEXT,  Marker},
        {Type::FIXED16,    16,    Marker},
        {Type::FIXED8,     8,     Marker},
        {Type::FIXED12,    12,    Marker},
        {Type::DECIMAL,    16,    Value},
        {Type::REAL,       4,     Value},
        {Type::DOUBLE,     8,     Value},
        {Type::BOOLEAN,    1,     Value},
        {Type::LONGDATE,   8,     ValueOrZero},
        {Type::SECONDDATE, 8,     ValueOrZero},
        {Type::DAYDATE,    4,     ValueOrZero},
        {Type::SECONDTIME, 4,     ValueOrZero},
    };
    // clang-format on
    const Form* const found = std::ranges::find(FORMS, type, &Form::type);
    return found != std::end(FORMS) ? found : nullptr;
}

Decrypter::Decrypter(const Conversion::DatabaseValue& value, const Conversion::ConversionOptions& options,
                     const Conversion::Translator& translator, ConnectionItem& item)
    : m_cesu8(item.getAllocator(), true) {
    constexpr unsigned char NULL_PREFIX = 255;
    const Form* const form = Form::of(options.typeCode);
    if (form == nullptr) {
        Conversion::ConversionOptions unmasked = options;  // the text is no value of the column
        unmasked.columnInfo = nullptr;
        zemtc::tThrow(Conversion::OutputConversionException(
            __FILE__, __LINE__, ErrorCode::ConversionFailedWithReason, unmasked,
            "The provided data type does not support Column Encryption", /*overflow=*/false));
    }
    const bool isRandom = translator.getEncryptionType() == ClientEncryption::EncryptionTypeEnum::Random;
    if (Conversion::Translator::getEncryptedData(value.data) == nullptr) {
        m_isNull = isRandom || *value.data == NULL_PREFIX;
        if (!m_isNull) {
            translator.fieldError(item, ErrorCode::DecryptionFailed);
        }
        return;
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

bool Decrypter::interpret(const Form& form, bool isRandom, const Conversion::ConversionOptions& options) {
    std::span plain(reinterpret_cast<const unsigned char*>(m_plain.bytes.get()), m_plain.length);
    if (isRandom && form.null == Form::Marker) {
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
        m_isNull = std::ranges::equal(plain, Conversion::nullMarkerOf(form.type)) ||
                   (form.null == Form::ValueOrZero && std::ranges::count(plain, 0) == form.size);
    }
    if (m_isNull) {
        return true;
    }
    if (form.size != Form::TEXT && form.size != Form::BYTES && plain.size() != form.size) {
        return false;
    }
    constexpr Conversion::HostTypeSet UCS2 = {CORVANE_HOSTTYPE_UCS2_BE, CORVANE_HOSTTYPE_UCS2_LE};
    if (form.size == Form::TEXT && UCS2.contains(options.hostType)) {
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

/// What was given as UTF-8 is stored with forms of four bytes, which have no place in a text that becomes UCS-2.
/// Malformed text is left to the converter.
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
