#include "Interfaces/Corvane/Conversion/Input/BinaryTranslator.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/Input/HexadecimalText.hpp"
#include "zemt/stdexcept.hpp"
#include "zemt/string.hpp"

namespace Corvane::Conversion {
namespace {

constexpr HostGroup GROUPS[] = {
    {HostTypes::TEXT, "addInputData", "convertDataToNaturalType", "data"},
    {HostTypes::BINARY, "addInputData"},
};

constexpr TranslatorFamily FAMILY = {
    .prefix = "BinaryTranslator::", .groups = GROUPS, .openValueError = ErrorCode::ConversionToTypeFailed};

auto copyOf(const HostText& bytes) noexcept {
    return [&bytes](unsigned char* target) { std::copy_n(bytes.data, bytes.length, target); };
}

}  // namespace

BinaryTranslator::BinaryTranslator(const ParameterSetup& setup) : Translator(setup, FAMILY) {
    const TranslatorCall call(setup.item, "BinaryTranslator::BinaryTranslator(ParameterMetaData)");
}

bool BinaryTranslator::isSpatialType() const noexcept {
    return getTypeCode() == TypeCode::GEOMETRY || getTypeCode() == TypeCode::POINT;
}

Translator::TypeCode BinaryTranslator::switchSpatialOrVectorType(const InputValue& input) const {
    const TranslatorCall call(input.item, "BinaryTranslator::switchSpatialOrVectorType");
    if (isSpatialType() && input.hostType != CORVANE_HOSTTYPE_BINARY) {
        return call.returns(TypeCode::STRING);
    }
    const bool isVector = getTypeCode() == TypeCode::REAL_VECTOR || getTypeCode() == TypeCode::HALF_VECTOR;
    return call.returns(isSpatialType() || isVector ? TypeCode::VARBINARY : getTypeCode());
}

template <class Write>
Corvane_Retcode BinaryTranslator::addDataToParametersPart(const InputValue& input, std::size_t length,
                                                          const Write& write) const {
    const TranslatorCall call(input.item, "BinaryTranslator::addDataToParametersPart");
    // The server sees only ciphertext, and can't tell that a value is too long.
    if (mustEncryptData() && length > static_cast<std::size_t>(getPrecision())) {
        return call.returns(setParameterSizeTooLargeError(ENCRYPTED_VALUE_TEXT, input.item));
    }
    InputValue bytes = input;
    bytes.hostType = CORVANE_HOSTTYPE_BINARY;
    return call.returns(addBytesFrom(bytes, switchSpatialOrVectorType(input), length, write));
}

Corvane_Retcode BinaryTranslator::translateBinaryInput(const InputValue& input) const {
    const std::optional<HostText> bytes = readHostText(input, TrailingBlanks::Keep, TextUse::Sent);
    if (!bytes) {
        return CORVANE_NOT_OK;
    }
    const TranslatorCall call(input.item, FAMILY.prefix, "addInputData");
    if (isSpatialType() && mustEncryptData()) {
        return call.returns(setUnknownConversionError(input.item, input.hostType));
    }
    return call.returns(addDataToParametersPart(input, bytes->length, copyOf(*bytes)));
}

Corvane_Retcode BinaryTranslator::translateText(const InputValue& input) const {
    const std::optional<HostText> text = readHostText(input, TrailingBlanks::Cut, TextUse::Sent);
    if (!text) {
        return CORVANE_NOT_OK;
    }
    if (isSpatialType()) {
        return addSpatialText(input, *text);
    }
    const HexadecimalText digits(*text);
    const auto check = [&] {
        return digits.isValid() ? CORVANE_OK : setStringConversionError(input, digits.trimmed());
    };
    return convertAndAdd(input, check, [&] {
        return addDataToParametersPart(input, digits.byteCount(),
                                       [&digits](unsigned char* target) { digits.writeTo(target); });
    });
}

/// Only wide text is converted.
Corvane_Retcode BinaryTranslator::addSpatialText(const InputValue& input, const HostText& text) const {
    if (mustEncryptData()) {
        return setUnknownConversionError(input.item, input.hostType);
    }
    if (text.isWide()) {
        return addCharacterData(input, text, {});
    }
    const TranslatorCall call(input.item, FAMILY.prefix, "addInputData");
    return call.returns(addDataToParametersPart(input, text.length, copyOf(text)));
}

Corvane_Retcode BinaryTranslator::appendInput(const InputValue& input, long long& offset,
                                              WriteLOB* /*writeLOB*/) const {
    const TranslatorCall call(input.item, FAMILY.prefix, input.info().appendName);
    const bool isBinary = input.hostType == CORVANE_HOSTTYPE_BINARY;
    if (!isBinary) {
        call.trace("offset", offset);
    }
    const std::optional<HostText> piece = readHostText(input, TrailingBlanks::Keep, TextUse::Sent);
    if (!piece) {
        return call.returns(CORVANE_NOT_OK);
    }
    return call.returns(isBinary ? addBinaryPiece(input, switchSpatialOrVectorType(input), *piece)
                                 : appendText(input, *piece, offset == LATER_PIECE));
}

/// ASCII is taken for every type, the other encodings for spatial values.
Corvane_Retcode BinaryTranslator::appendText(const InputValue& input, const HostText& piece, bool continues) const {
    const bool isAscii = input.hostType == CORVANE_HOSTTYPE_ASCII;
    if (!isAscii && (!isSpatialType() || piece.length > input.part.freeBytesBehindRow())) {
        return setUnknownConversionError(input.item, input.hostType);
    }
    return addCharacterData(input, piece, {.piece = true, .continues = continues, .standInBlank = isAscii});
}

/// The quotation ends at a zero character or a malformed sequence.
Corvane_Retcode BinaryTranslator::setStringConversionError(const InputValue& input, HostText text) const {
    const TranslatorCall call(input.item, "BinaryTranslator::setStringConversionError");
    zemtc::allocator& allocator = input.item.getAllocator();
    zemtc::string quotation(allocator);
    try {
        if (!dataIsEncrypted()) {
            text.length = std::min(text.length, ErrorMessage::BUFFER_SIZE * text.unitSize());
            EncodedString(text.bytes().data(), static_cast<long long>(text.length), text.encoding, allocator)
                .convert(quotation, Encoding::CESU8);
        }
    } catch (const zemtc::bad_alloc& error) {
        error.mark_processed();
        input.item.error().addMemoryAllocationFailed();
        return CORVANE_NOT_OK;
    }
    return runtimeError(input.item, ErrorCode::InvalidHexadecimal, hosttype_tostr(input.hostType), typeName(),
                        quoted(quotation.c_str()));
}

}  // namespace Corvane::Conversion
