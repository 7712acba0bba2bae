// Reading a value in pieces, which only the translator of a large object can do.
#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/impl/errors/SqlCodes.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBData.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/exception.hpp"

namespace Corvane::Conversion {
namespace {

constexpr HostTypeSet READ_IN_PIECES = HostTypes::BINARY | HostTypes::TEXT;
constexpr HostTypeSet READ_AS_HANDLE = HostTypes::LOBS - HostTypeSet{CORVANE_HOSTTYPE_CESU8_CLOB};

void deliverNull(const OutputValue& output) noexcept {
    if (output.indicator != nullptr) {
        *output.indicator = CORVANE_NULL_DATA;
    }
    const HostTypeInfo& info = hostTypeInfo(output.hostType);
    const std::size_t terminator = support::UC::terminatorSize(info.encoding);
    if (info.kind == HostKind::Text && output.terminate && output.buffer != nullptr &&
        output.bufferLength >= static_cast<long long>(terminator)) {
        std::memset(output.buffer, 0, terminator);
    }
}

}  // namespace

const char* Translator::outputName(Corvane_HostType hostType) noexcept {
    const HostTypeInfo& info = hostTypeInfo(hostType);
    const bool isLOB = info.kind == HostKind::LOB;
    if (info.pieceType == CORVANE_HOSTTYPE_BINARY) {
        return isLOB ? "translateBinaryLOBOutput" : "appendBinaryOutput";
    }
    switch (info.encoding) {
    case support::UC::Ascii: return isLOB ? "translateAsciiLOBOutput" : "appendAsciiOutput";
    case support::UC::UTF8: return isLOB ? "translateUTF8LOBOutput" : "appendUTF8Output";
    case support::UC::CESU8: return "appendCESU8Output";
    case support::UC::UCS4: return "appendUCS4BEOutput";
    case support::UC::UCS4Swapped: return "appendUCS4LEOutput";
    default: return isLOB ? "translateUCS2LOBOutput" : "appendUCS2Output";
    }
}

std::optional<DatabaseValue> Translator::locate(ColumnSource& row, ConnectionItem& item) const {
    const DatabaseValue value = row.getColumnData(m_position, item);
    if (value.data != nullptr) {
        return value;
    }
    if (item.error().getErrorCode() != SqlCode::BAD_RESULT_DATA) {
        fieldError(item, ErrorCode::NoDataAtColumn);
    }
    return std::nullopt;
}

std::optional<bool> Translator::testNull(const DatabaseValue& value, Corvane_HostType hostType,
                                         ConnectionItem& item) const {
    try {
        return isNull(value, item);
    } catch (const zemtc::exception& error) {
        setBadNullIndicatorValueError(error, hostType, item);
        return std::nullopt;
    }
}

Corvane_Retcode Translator::isNull(ColumnSource& row, long long* indicator, ConnectionItem& item) const {
    const TranslatorCall call(item, "Translator::isNull");
    const std::optional<DatabaseValue> value = locate(row, item);
    const std::optional<bool> null = value ? testNull(*value, CORVANE_HOSTTYPE_NOT_SET, item) : std::nullopt;
    if (null == true && indicator != nullptr) {
        *indicator = CORVANE_NULL_DATA;
    }
    return call.returns(null ? CORVANE_OK : CORVANE_NOT_OK);
}

Corvane_Retcode Translator::getData(ColumnSource* row, void* buffer, long long* indicator, long long bufferLength,
                                    const Parameter& parameter, long long startOffset, long long& offset,
                                    long long& dataOffset, ConnectionItem& item, ReadLOB* readLOB) const {
    const TranslatorCall call(item, "Translator::getData");
    call.trace("lengthindicator", static_cast<const void*>(indicator));
    call.trace("user_start_offset", startOffset);
    call.trace("offset", offset);
    call.trace("dataoffset", dataOffset);
    call.trace("datalength", bufferLength);
    if (!parameter.isBound()) {
        return call.returns(fieldError(item, ErrorCode::NotBound));
    }
    const Corvane_HostType hostType = parameter.hostType;
    const long long length = bufferLength == -1 ? parameter.getBytesLength() : bufferLength;
    OutputValue output{{}, hostType, buffer, length, indicator, parameter.terminate, item, readLOB, offset, dataOffset};

    if (row != nullptr) {
        const std::optional<DatabaseValue> value = locate(*row, item);
        const std::optional<bool> null = value ? testNull(*value, hostType, item) : std::nullopt;
        if (!value || !null) {
            return call.returns(CORVANE_NOT_OK);
        }
        if (*null) {
            deliverNull(output);
            return call.returns(CORVANE_OK);
        }
        output.value = *value;
    }

    // Without a buffer and its length, the call asks for the length of the value.
    const bool isHandle = HostTypes::LOBS.contains(hostType);
    if (buffer == nullptr && (isHandle || length != 0)) {
        return call.returns(fieldError(item, ErrorCode::NullParameterPointer));
    }
    if (isHandle && (offset < 0 || offset > 1)) {
        return call.returns(fieldError(item, ErrorCode::PiecewiseReadNotAllowed));
    }
    if (!(READ_IN_PIECES | READ_AS_HANDLE).contains(hostType)) {
        return call.returns(setInvalidHostNameErrorMessage(parameter, item));
    }

    const Corvane_Retcode result = translateOutput(output);
    if (result == CORVANE_DATA_TRUNC) {
        adjustLOBLengthIndicator(result, indicator, startOffset, hostType, readLOB);
    }
    return call.returns(result);
}

Corvane_Retcode Translator::translateOutput(const OutputValue& output) const {
    const Corvane_Retcode result =
        READ_AS_HANDLE.contains(output.hostType) ? translateLOBOutput(output) : appendOutput(output);
    const bool hasFailed = result != CORVANE_OK && result != CORVANE_DATA_TRUNC && result != CORVANE_NEED_DATA;
    const InterfacesCommon::TraceStreamer* const streamer = streamerOf(output.item);
    if (hasFailed && streamer != nullptr &&
        streamer->isEnabled(InterfacesCommon::Trace::Type::SQL, CORVANE_TRACE_FATAL)) {
        traceReadData(output.value, output.item);
    }
    return result;
}

Corvane_Retcode Translator::appendOutput(const OutputValue& output) const {
    const TranslatorCall call(output.item, "Translator::", outputName(output.hostType));
    return call.returns(fieldError(output.item, ErrorCode::PiecewiseReadNotAllowed));
}

Corvane_Retcode Translator::translateLOBOutput(const OutputValue& output) const {
    const TranslatorCall call(output.item, "Translator::", outputName(output.hostType));
    const LOBData none{0, &output.item};
    std::memcpy(output.buffer, &none, sizeof(none));
    return call.returns(setConversionNotSupportedErrorMessage(output.item.error(), typeName(),
                                                              hosttype_tostr(output.hostType), output.item));
}

ReadLOB* Translator::createReadLOB(ColumnSource& /*source*/, ConnectionItem& item, std::int64_t row,
                                   std::int64_t rowOffset, long long bindingType, std::uint64_t /*packetSize*/) const {
    const TranslatorCall call(item, "Translator::createReadLOB");
    call.trace("row", row);
    call.trace("rowoffset", rowOffset);
    call.trace("bindingtype", bindingType);
    setConversionNotSupportedErrorMessage(item.error(), typeName(), "LOB TYPE", item);
    return nullptr;
}

}  // namespace Corvane::Conversion
