// Texts and bytes into a character parameter.
#include "Interfaces/Corvane/Conversion/Input/StringTranslator.hpp"

#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"
#include "zemt/unicode.hpp"

namespace Corvane::Conversion {
namespace {

constexpr const char* ADD = "addInputData";
constexpr const char* CONVERT = "convertDataToNaturalType";

// clang-format off
constexpr HostGroup GROUPS[] = {
    {{CORVANE_HOSTTYPE_ASCII, CORVANE_HOSTTYPE_CESU8}, "addInputData(CESU8_STRING)", nullptr, "data"},
    {HostTypes::TEXT,                                  "addInputData(STRING)",       nullptr, "data"},
    {HostTypes::BINARY,                                "addInputData(BINARY)"},
    {{CORVANE_HOSTTYPE_INT1, CORVANE_HOSTTYPE_UINT1},  ADD,                          CONVERT, "int_value"},
    {HostTypes::INTEGERS | HostTypes::FLOATING,        ADD,                          CONVERT, "value"},
    {HostTypes::DECIMALS,                              ADD,                          CONVERT},
    {HostTypes::DATE_TIME,                             ADD},
};
// clang-format on

constexpr TranslatorFamily FAMILY = {.prefix = "StringTranslator::", .groups = GROUPS, .tracesEncryptedValues = false};

constexpr HostTypeSet TAKEN_IN_PIECES =
    HostTypes::NARROW_TEXT | HostTypeSet{CORVANE_HOSTTYPE_UCS2_BE, CORVANE_HOSTTYPE_UCS2_LE};

}  // namespace

StringTranslator::StringTranslator(const ParameterSetup& setup)
    : Translator(setup, FAMILY), m_chopBlanksInput(settings().chopBlanksInput), m_spaceOption(settings().spaceOption) {
    const TranslatorCall call(setup.item, "StringTranslator::StringTranslator(ParameterMetaData)");
}

Corvane_Retcode StringTranslator::translateText(const InputValue& input) const {
    const std::optional<HostText> text =
        readHostText(input, m_chopBlanksInput ? TrailingBlanks::Cut : TrailingBlanks::Keep, TextUse::Sent);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    if (isSentAsItIs(input, *text) &&
        input.part.addValue(TypeCode::STRING, text->data, text->length) == Communication::Protocol::PI_OK) {
        return CORVANE_OK;
    }
    return addText(input, *text);
}

/// Whether `addText` would do nothing but copy a text behind the short header, as it does for most.
inline bool StringTranslator::isSentAsItIs(const InputValue& input, const HostText& text) const noexcept {
    return text.length != 0 && text.length <= Communication::Protocol::LengthIndicator::MAX_SHORT &&
           HostTypes::NARROW_TEXT.contains(input.hostType) && text.data[text.length - 1] != BLANK &&
           !mustEncryptData() && !TranslatorCall::isTracing() && input.part.getHeaderLength() == 0 &&
           (input.hostType == CORVANE_HOSTTYPE_CESU8 || isSevenBit(text.data, text.length));
}

[[gnu::noinline]] Corvane_Retcode StringTranslator::addText(const InputValue& input, const HostText& text) const {
    const bool isPlainAscii = input.hostType == CORVANE_HOSTTYPE_ASCII && isSevenBit(text.data, text.length);
    if (input.sevenBit && !isPlainAscii) {
        return runtimeError(input.item, ErrorCode::NotAscii);
    }
    const bool standsIn = m_spaceOption && text.isEmpty();
    if (mustEncryptData()) {
        return standsIn ? addDataToParametersPart(input, STAND_IN_BLANK.bytes()) : addEncryptedText(input, text);
    }
    if (input.hostType == CORVANE_HOSTTYPE_CESU8) {
        return fastAddCESU8Data(input, standsIn ? STAND_IN_BLANK : text, {});
    }
    if (isPlainAscii || standsIn) {
        return fastAdd7BitData(input, standsIn ? STAND_IN_BLANK : text, {});
    }
    return addCharacterData(input, text, {.checkTrailingBlank = true});
}

/// UTF-8 is encrypted as it is, four-byte forms and all: equality on a deterministic column depends on the stored
/// bytes.
Corvane_Retcode StringTranslator::addEncryptedText(const InputValue& input, const HostText& text) const {
    const TranslatorCall call(input.item, FAMILY.prefix, groupOf(input.hostType).addInputData);
    if (text.data == nullptr) {
        return call.returns(setBufferNullError(input));
    }
    const bool isConverted = text.isWide() || text.encoding == Encoding::Ascii;
    const std::optional<Cesu8Text> converted = isConverted ? Cesu8Text::measure(text) : std::nullopt;
    if (!converted) {
        return call.returns(addDataToParametersPart(input, text.bytes()));
    }
    return call.returns(withSecureBuffer(input, converted->size(), [&](unsigned char* plain) {
        converted->writeTo(plain);
        return addDataToParametersPart(input, {reinterpret_cast<const char*>(plain), converted->size()});
    }));
}

Corvane_Retcode StringTranslator::translateBinaryInput(const InputValue& input) const {
    const std::optional<HostText> bytes = readHostText(input, TrailingBlanks::Keep, TextUse::Sent);
    if (!bytes) {
        return CORVANE_NOT_OK;
    }
    const auto check = [&] {
        return !mustEncryptData() || binaryIsValid(bytes->data, bytes->length)
                   ? CORVANE_OK
                   : fieldError(input.item, ErrorCode::ConversionToTypeFailed, hosttype_tostr(input.hostType));
    };
    return convertAndAdd(input, check, [&] { return addDataToParametersPart(input, bytes->bytes()); });
}

Corvane_Retcode StringTranslator::appendInput(const InputValue& input, long long& offset, WriteLOB* writeLOB) const {
    if (!TAKEN_IN_PIECES.contains(input.hostType)) {
        return Translator::appendInput(input, offset, writeLOB);
    }
    const TranslatorCall call(input.item, FAMILY.prefix, input.info().appendName);
    const std::optional<HostText> piece = readHostText(input, TrailingBlanks::Keep, TextUse::Sent);
    if (!piece) {
        return call.returns(CORVANE_NOT_OK);
    }
    const HostText text = m_chopBlanksInput && !piece->isWide() ? piece->withoutTrailingBlanks() : *piece;
    const Placement placement = {.piece = true,
                                 .continues = offset == LATER_PIECE,
                                 .standInBlank = m_spaceOption,
                                 .choppedBlanks = piece->length - text.length};
    return call.returns(input.hostType == CORVANE_HOSTTYPE_CESU8 ? fastAddCESU8Data(input, text, placement)
                                                                 : addCharacterData(input, text, placement));
}

Corvane_Retcode StringTranslator::addDataToParametersPart(const InputValue& input, std::string_view text) const {
    const TranslatorCall call(input.item, "StringTranslator::addDataToParametersPart");
    // The server sees only ciphertext, and can't tell that a value is too long.
    if (mustEncryptData() && countCharacters(reinterpret_cast<const unsigned char*>(text.data()), text.size(), true) >
                                 static_cast<std::size_t>(getPrecision())) {
        return call.returns(setParameterSizeTooLargeError(ENCRYPTED_VALUE_TEXT, input.item));
    }
    return call.returns(addBytes(input, TypeCode::STRING, text.data(), text.size()));
}

bool StringTranslator::binaryIsValid(const unsigned char* bytes, std::size_t length) noexcept {
    using namespace zemtc::UC::impl;
    constexpr unsigned SURROGATE_LENGTH = 3;
    bool needsLowSurrogate = false;
    for (std::size_t at = 0; at < length;) {
        const unsigned size = UTF8_element_size[bytes[at]];
        if (size == 0 || size > length - at) {
            return false;
        }
        const std::uint32_t code = size == 1 ? bytes[at] : decodeUtf8(bytes + at, size);
        if ((code == 0 && size != 1) || (isSurrogate(code) && size != SURROGATE_LENGTH) ||
            isLowSurrogate(code) != needsLowSurrogate) {
            return false;
        }
        needsLowSurrogate = isHighSurrogate(code);
        at += size;
    }
    return !needsLowSurrogate;
}

}  // namespace Corvane::Conversion
