#include "Interfaces/Corvane/Conversion/Input/TavecTranslators.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/TavecStreamHandle.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/ItabParts.hpp"

namespace Corvane::Conversion {
namespace {

using Communication::Protocol::StreamDataPart;
using Stream = Corvane_TavecStream;

constexpr std::size_t COLUMN_ENTRY_SIZE = 8;

constexpr HostGroup GROUPS[] = {{{CORVANE_HOSTTYPE_TAVEC_STREAM}}};

constexpr TranslatorFamily FAMILY = {
    .prefix = "TavecStreamTranslator::", .groups = GROUPS, .openValueError = ErrorCode::ConversionToTypeFailed};

/// Neither the structure nor its descriptor need be aligned. What is missing stays zero.
BoundStream copyOfStream(const void* address) noexcept {
    BoundStream stream{};
    if (address != nullptr) {
        std::memcpy(static_cast<Stream*>(&stream), address, sizeof(Stream));
    }
    if (stream.descriptor != nullptr) {
        std::memcpy(&stream.head, static_cast<const void*>(stream.descriptor), sizeof stream.head);
    }
    return stream;
}

const unsigned char* maskOf(const TavecStreamHandle& handle) noexcept {
    return handle.mask.empty() ? nullptr : handle.mask.data();
}

void traceResult(ConnectionItem& item, std::int32_t result, const char* unknown) {
    const char* const name = result == Stream::STREAM_OK             ? "OK"
                             : result == Stream::STREAM_NO_MORE_DATA ? "NO MORE DATA"
                             : result == Stream::STREAM_ERROR        ? "ERROR"
                                                                     : nullptr;
    if (name != nullptr) {
        TRACE_LINE(item, SQL_INFO, "CALLBACK RETURNED: " << name);
    } else {
        TRACE_LINE(item, SQL_INFO, "CALLBACK RETURNED: " << unknown << '(' << result << ')');
    }
}

}  // namespace

std::optional<BoundStream> BoundStream::at(const void* address, const Translator& translator, ConnectionItem& item) {
    const BoundStream stream = copyOfStream(address);
    if (address == nullptr) {
        item.error().setRuntimeError(item, ErrorCode::NullStreamHandle, translator.getIndex());
    } else if (stream.descriptor == nullptr) {
        translator.runtimeError(item, ErrorCode::NullStreamParameter);
    } else {
        return stream;
    }
    return std::nullopt;
}

TavecStreamTranslator::TavecStreamTranslator(const ParameterSetup& setup) : Translator(setup, FAMILY) {}

/// For the errors that have no form with the parameter's name.
template <class... Arguments>
Corvane_Retcode TavecStreamTranslator::fail(ConnectionItem& item, ErrorCode code, const Arguments&... arguments) const {
    item.error().setRuntimeError(item, code, getIndex(), arguments...);
    return CORVANE_NOT_OK;
}

std::optional<BoundStream> TavecStreamTranslator::streamAt(const void* address, ConnectionItem& item) const {
    if (dataIsEncrypted()) {
        setInputParameterConversionNotSupportedError(CORVANE_HOSTTYPE_TAVEC_STREAM, item);
        return std::nullopt;
    }
    return BoundStream::at(address, *this, item);
}

Corvane_Retcode TavecStreamTranslator::translateTavecStreamInput(const InputValue& input) const {
    const std::optional<BoundStream> stream = streamAt(input.data, input.item);
    if (!stream) {
        return CORVANE_NOT_OK;
    }
    if (stream->readProcedure == nullptr && stream->writeProcedure == nullptr) {
        return fail(input.item, ErrorCode::StreamCallbackMissing);
    }
    return addBytes(input, TypeCode::TAVECSTREAM, stream->descriptor,
                    sizeof stream->head + COLUMN_ENTRY_SIZE * stream->head.columnCount);
}

std::size_t TavecStreamTranslator::getAlignedStreamRowSize(const Parameter& parameter) const {
    return Communication::Protocol::padded(copyOfStream(parameter.data()).head.rowSize + 1U);
}

Corvane_Retcode TavecStreamTranslator::putTavecStream(StreamDataPart& part, const Parameter& parameter,
                                                      ConnectionItem& item, const TavecStreamHandle& handle,
                                                      std::uint64_t reserved) const {
    const TranslatorCall call(item, FAMILY.prefix, "putTavecStream");
    const std::optional<BoundStream> stream = streamAt(parameter.data(), item);
    if (!stream || stream->readProcedure == nullptr) {
        return call.returns(stream ? fail(item, ErrorCode::StreamNotInput) : CORVANE_NOT_OK);
    }
    if (!part.hasRoom(reserved)) {
        item.error().setRuntimeError(item, ErrorCode::PacketExhausted);
        return call.returns(CORVANE_NOT_OK);
    }
    const auto available = static_cast<std::uint32_t>(std::min<std::uint64_t>(part.freeBytes() - reserved, INT32_MAX));
    std::int32_t length = 0;
    std::int32_t rows = handle.rowCount;
    const std::int32_t result =
        stream->readProcedure(stream->descriptor, part.rows(), available, &length, &rows, maskOf(handle));
    TRACE_LINE(item, SQL_INFO, "STREAM LENGTH: " << length << zemtc::endl << "STREAM ROWS: " << rows);
    traceResult(item, result, "UNKNOWN ERROR");

    if (length < 0 || static_cast<std::uint32_t>(length) > available) {
        item.error().setRuntimeError(item, ErrorCode::StreamBufferOverflow, stream->head.tableId, available, length);
        return call.returns(CORVANE_NOT_OK);
    }
    if (result == Stream::STREAM_NO_MORE_DATA) {
        part.setAttributes(Communication::Protocol::PartAttributesEnum::LAST_PACKET);
    } else if (result != Stream::STREAM_OK) {
        return call.returns(fail(item, ErrorCode::StreamReadFailed, result));
    }
    part.setArgumentCount(rows);
    part.setLength(static_cast<std::uint32_t>(length));
    return call.returns(CORVANE_OK);
}

Corvane_Retcode TavecStreamTranslator::getTavecStream(StreamDataPart& part, const Parameter& parameter,
                                                      ConnectionItem& item, const TavecStreamHandle& handle,
                                                      int& result) const {
    const TranslatorCall call(item, FAMILY.prefix, "getTavecStream");
    result = Stream::STREAM_NO_MORE_DATA;
    const std::optional<BoundStream> stream = streamAt(parameter.data(), item);
    if (!stream || stream->writeProcedure == nullptr) {
        return call.returns(stream ? fail(item, ErrorCode::StreamNotOutput) : CORVANE_NOT_OK);
    }
    const std::int32_t rows = part.getArgumentCount();
    const auto length = static_cast<std::int32_t>(part.getBufferLength());
    TRACE_LINE(item, SQL_INFO, "STREAM ROWS   : " << rows << zemtc::endl << "STREAM LENGTH : " << length);
    if (rows <= 0 && rows != StreamDataPart::RESET) {
        return call.returns(CORVANE_OK);
    }
    result = stream->writeProcedure(stream->descriptor, part.rows(), rows, length, maskOf(handle));
    traceResult(item, result, "UNKNOWN RESULT");
    return call.returns(result == Stream::STREAM_OK ? CORVANE_OK : fail(item, ErrorCode::StreamWriteFailed));
}

Corvane_Retcode TavecStructTranslator::translateText(const InputValue& input) const {
    if (input.hostType != CORVANE_HOSTTYPE_UCS2_BE && input.hostType != CORVANE_HOSTTYPE_UCS2_LE) {
        return BinaryTranslator::translateText(input);
    }
    InputValue bytes = input;
    bytes.hostType = CORVANE_HOSTTYPE_BINARY;
    return translateBinaryInput(bytes);
}

}  // namespace Corvane::Conversion
