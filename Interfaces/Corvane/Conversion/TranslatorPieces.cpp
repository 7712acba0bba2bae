// Values that the application hands over at execute time, and streams.
#include "Interfaces/Corvane/Conversion/Translator.hpp"

namespace Corvane::Conversion {
namespace {

constexpr HostTypeSet UCS2 = {CORVANE_HOSTTYPE_UCS2_BE, CORVANE_HOSTTYPE_UCS2_LE};

bool isNullOrDefault(long long indicator) noexcept {
    return indicator == CORVANE_NULL_DATA || indicator == CORVANE_DEFAULT_PARAM;
}

/// A piece has only its indicator for a length. That of a LOB host type is of the type's text or bytes.
BoundValue pieceOf(const Parameter& parameter, const void* data, long long indicator) noexcept {
    BoundValue piece = parameter.describe(data, indicator, 0);
    piece.hostType = piece.info().pieceType;
    return piece;
}

}  // namespace

Corvane_Retcode Translator::checkPiece(const void* data, const long long* indicator, const Parameter& parameter,
                                       ConnectionItem& item) const {
    if (!parameter.isBound()) {
        return fieldError(item, ErrorCode::NotBound);
    }
    if (indicator == nullptr || (data == nullptr && *indicator != 0 && !isNullOrDefault(*indicator))) {
        return fieldError(item, ErrorCode::NullParameterPointer);
    }
    return CORVANE_OK;
}

bool Translator::takesPieces(const Parameter& parameter) const noexcept {
    if (parameter.hostType == CORVANE_HOSTTYPE_ASCII_7BIT) {
        return m_lob;
    }
    const HostTypeInfo& info = hostTypeInfo(parameter.hostType);
    return info.kind == HostKind::LOB || (info.pieceType != CORVANE_HOSTTYPE_NOT_SET && !isIntegralType());
}

Corvane_Retcode Translator::putData(ParametersPart& part, const void* data, const long long* indicator,
                                    const Parameter& parameter, long long& offset, bool& nullOrDefault, bool& integral,
                                    ConnectionItem& item, std::int32_t scale, WriteLOB* writeLOB) const {
    const TranslatorCall call(item, "Translator::putData");
    call.trace("lengthindicator", static_cast<const void*>(indicator));
    call.trace("offset", offset);
    call.trace("nullordefault", nullOrDefault);
    call.trace("integral", integral);
    if (checkPiece(data, indicator, parameter, item) != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }

    const HostKind kind = hostTypeInfo(parameter.hostType).kind;
    if (isNullOrDefault(*indicator)) {
        // The descriptor of a large object is in the row already.
        if (kind == HostKind::LOB || m_lob) {
            return call.returns(fieldError(item, ErrorCode::LobIsNull));
        }
        if (offset != 0) {
            return call.returns(fieldError(item, ErrorCode::ConcatenationToNull));
        }
        nullOrDefault = true;
        return call.returns(*indicator == CORVANE_NULL_DATA ? translateNullInput(part, parameter, item)
                                                            : translateDefaultInput(part, parameter, item));
    }

    if (takesPieces(parameter)) {
        if (kind == HostKind::LOB && *indicator == 0) {
            return call.returns(CORVANE_NO_DATA_FOUND);
        }
        return call.returns(
            appendInput({pieceOf(parameter, data, *indicator), part, item, parameter}, offset, writeLOB));
    }

    integral = true;
    if (kind == HostKind::TavecStream || kind == HostKind::TavecItab) {
        return call.returns(setInvalidHostNameErrorMessage(parameter, item));
    }
    InputValue input{parameter.describe(data, *indicator, 0), part, item, parameter};
    input.scale = scale;
    return call.returns(dispatch(input));
}

Corvane_Retcode Translator::putData(Communication::Protocol::WriteLOBRequestPart& part, const void* data,
                                    const long long* indicator, const Parameter& parameter, long long& offset,
                                    ConnectionItem& item, WriteLOB* writeLOB) const {
    const TranslatorCall call(item, "Translator::putData");
    call.trace("lengthindicator", static_cast<const void*>(indicator));
    call.trace("offset", offset);
    if (checkPiece(data, indicator, parameter, item) != CORVANE_OK) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (isNullOrDefault(*indicator)) {
        return call.returns(fieldError(item, ErrorCode::LobIsNull));
    }
    const BoundValue piece = pieceOf(parameter, data, *indicator);
    if (piece.hostType == CORVANE_HOSTTYPE_NOT_SET || HostTypes::UCS4.contains(piece.hostType)) {
        return call.returns(setInputParameterConversionNotSupportedError(parameter.hostType, item));
    }
    return call.returns(*indicator == 0 ? CORVANE_NO_DATA_FOUND : appendInput(part, piece, item, offset, writeLOB));
}

/// A column that takes no pieces can still be given a CLOB host type. One piece of it is sent as a text, which the
/// server converts.
Corvane_Retcode Translator::appendInput(const InputValue& input, long long& offset, WriteLOB* /*writeLOB*/) const {
    const TranslatorCall call(input.item, "Translator::", input.info().appendName);
    const bool isTaken = input.hostType == CORVANE_HOSTTYPE_ASCII || UCS2.contains(input.hostType);
    if (!isTaken || mustEncryptData() || offset == LATER_PIECE) {
        return call.returns(setInputParameterConversionNotSupportedError(input.hostType, input.item));
    }
    const std::optional<HostText> text = readHostText(input, TrailingBlanks::Keep, TextUse::Sent, ErrorKind::Field);
    if (!text) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (input.sevenBit && !isSevenBit(text->data, text->length)) {
        return call.returns(fieldError(input.item, ErrorCode::NotAscii));
    }
    if (text->endsInsideUnit()) {
        return call.returns(setUnknownConversionError(input.item, input.hostType));
    }
    return call.returns(addCharacterData(input, *text, {.standInBlank = true}));
}

Corvane_Retcode Translator::appendInput(Communication::Protocol::WriteLOBRequestPart& /*part*/, const BoundValue& piece,
                                        ConnectionItem& item, long long& /*offset*/, WriteLOB* /*writeLOB*/) const {
    const TranslatorCall call(item, "Translator::", piece.info().appendName);
    return call.returns(setInputParameterConversionNotSupportedError(piece.hostType, item));
}

WriteLOB* Translator::createWriteLOB(ParametersPart& /*part*/, const Parameter& parameter, ConnectionItem& item,
                                     Error& error, long long row, long long rowSize, bool& bufferFull,
                                     bool deferData) const {
    bufferFull = false;
    return Translator::createWriteLOB(parameter, item, error, row, rowSize, deferData);
}

WriteLOB* Translator::createWriteLOB(const Parameter& parameter, ConnectionItem& item, Error& error, long long /*row*/,
                                     long long /*rowSize*/, bool /*deferData*/) const {
    const TranslatorCall call(item, "Translator::createWriteLOB");
    setConversionNotSupportedErrorMessage(error, hosttype_tostr(parameter.hostType), typeName(), item);
    return nullptr;
}

Corvane_Retcode Translator::putTavecStream(Communication::Protocol::StreamDataPart& /*part*/,
                                           const Parameter& /*parameter*/, ConnectionItem& item,
                                           const TavecStreamHandle& /*handle*/, std::uint64_t /*count*/) const {
    return refuseStream("putTavecStream", item);
}

Corvane_Retcode Translator::getTavecStream(Communication::Protocol::StreamDataPart& /*part*/,
                                           const Parameter& /*parameter*/, ConnectionItem& item,
                                           const TavecStreamHandle& /*handle*/, int& /*count*/) const {
    return refuseStream("getTavecStream", item);
}

Corvane_Retcode Translator::refuseStream(const char* operation, ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::", operation);
    return call.returns(setInputParameterConversionNotSupportedError(CORVANE_HOSTTYPE_TAVEC_STREAM, item));
}

}  // namespace Corvane::Conversion
