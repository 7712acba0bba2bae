#include "Interfaces/Corvane/Conversion/LOBTranslator.hpp"

#include "Interfaces/Corvane/impl/connection/item/Outcome.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBType.hpp"
#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"
#include "Interfaces/Corvane/impl/lob/values/WriteLOBCopy.hpp"
#include "Interfaces/Corvane/impl/lob/values/WriteLOBHost.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::Conversion {
namespace {

constexpr HostGroup GROUPS[] = {{HostTypes::BINARY | HostTypes::TEXT | HostTypes::LOBS}};
constexpr TranslatorFamily FAMILY = {.prefix = "LOBTranslator::", .groups = GROUPS};

void store(void* variable, const LOBData& data) noexcept {
    std::memcpy(variable, &data, sizeof data);
}

/// Hands a piece to its write-LOB, and sets `taken` to what `transfer` has used of it.
template <class Transfer>
Corvane_Retcode append(const BoundValue& piece, ConnectionItem& item, long long& taken, WriteLOB& writeLOB,
                       const Transfer& transfer) {
    const TranslatorCall call(item, FAMILY.prefix, piece.info().appendName);
    const Corvane_Retcode result = writeLOB.setData(piece, item) == CORVANE_OK ? transfer() : CORVANE_NOT_OK;
    if (result == CORVANE_OK || result == CORVANE_DATA_TRUNC) {
        taken = writeLOB.getBytesTaken();
    }
    return call.returns(result);
}

}  // namespace

LOBTranslator::LOBTranslator(const ParameterSetup& setup) : Translator(setup, FAMILY) {}

LOBTranslator::LOBTranslator(std::uint32_t index, const ResultSetMetaData& metaData, ConversionContext& context,
                             ConnectionItem& item)
    : Translator(index, metaData, context, item, FAMILY) {}

// ---- Input

Corvane_Retcode LOBTranslator::refuseIfEncrypted(const InputValue& input) const {
    return mustEncryptData() ? setInputParameterConversionNotSupportedError(input.parameter.hostType, input.item)
                             : CORVANE_OK;
}

Corvane_Retcode LOBTranslator::translateText(const InputValue& input) const {
    return refuseIfEncrypted(input);
}

Corvane_Retcode LOBTranslator::translateBinaryInput(const InputValue& input) const {
    return refuseIfEncrypted(input);
}

Corvane_Retcode LOBTranslator::translateLOB(const InputValue& input) const {
    const long long indicator = input.indicator.value_or(0);
    if (mustEncryptData() || indicator == CORVANE_COPY_LOB || isDataAtExecute(indicator)) {
        return refuseIfEncrypted(input);
    }
    WriteLOBHost* const host = input.item.getPutvalHost();
    if (host == nullptr) {
        return runtimeError(input.item, ErrorCode::InvalidLob);
    }
    void* const variable = input.parameter.data(input.row, input.rowSize);
    store(variable, {0, &input.item});
    return guarded(input.item, input.item.error(), [&] {
        const LOB::Ptr lob =
            zemtc::make_shared<LOB>(input.item.getAllocator(), static_cast<std::int32_t>(getIndex()), input.row + 1,
                                    input.hostType, LOB::Direction::Write, LocatorID(), input.item);
        host->addLOB(lob);
        store(variable, lob->variable());
        return CORVANE_OK;
    });
}

WriteLOB* LOBTranslator::createWriteLOB(const Parameter& parameter, ConnectionItem& item, Error& error, long long row,
                                        long long rowSize, bool deferData) const {
    const TranslatorCall call(item, "LOBTranslator::createWriteLOB");
    const BoundValue value = parameter.value(row, rowSize);
    const bool isBinary = value.info().pieceType == CORVANE_HOSTTYPE_BINARY;
    const WriteLOB::Origin origin{
        getIndex(), row + 1,
        lobTypeOf(getTypeCode(), isBinary ? LOBSourceTypeEnum::BINARY : LOBSourceTypeEnum::CHARACTER), deferData};
    zemtc::auto_ptr<WriteLOB> writeLOB;
    guarded(item, error, [&] {
        if (value.indicator == CORVANE_COPY_LOB) {
            writeLOB = zemtc::make_auto<WriteLOBCopy>(item.getAllocator(), origin, value, item);
        } else {
            writeLOB = zemtc::make_auto<WriteLOB>(item.getAllocator(), origin, value, item);
        }
        return CORVANE_OK;
    });
    return writeLOB.release();
}

WriteLOB* LOBTranslator::createWriteLOB(ParametersPart& part, const Parameter& parameter, ConnectionItem& item,
                                        Error& error, long long row, long long rowSize, bool& bufferFull,
                                        bool deferData) const {
    zemtc::auto_ptr<WriteLOB> writeLOB(createWriteLOB(parameter, item, error, row, rowSize, deferData),
                                       item.getAllocator());
    const Corvane_Retcode result = writeLOB ? writeLOB->putExecuteDescriptor(part, item) : CORVANE_NOT_OK;
    bufferFull = result == CORVANE_BUFFER_FULL;
    return result == CORVANE_OK ? writeLOB.release() : nullptr;
}

Corvane_Retcode LOBTranslator::appendInput(const InputValue& input, long long& offset, WriteLOB* writeLOB) const {
    if (HostTypes::UCS4.contains(input.hostType) || mustEncryptData() || writeLOB == nullptr) {
        return setInputParameterConversionNotSupportedError(input.hostType, input.item);
    }
    return append(input, input.item, offset, *writeLOB, [&] {
        return writeLOB->transferStream(input.part, input.item, /*closeAtEnd=*/false, /*reserve=*/0);
    });
}

Corvane_Retcode LOBTranslator::appendInput(Communication::Protocol::WriteLOBRequestPart& part, const BoundValue& piece,
                                           ConnectionItem& item, long long& offset, WriteLOB* writeLOB) const {
    if (mustEncryptData() || writeLOB == nullptr) {
        return setInputParameterConversionNotSupportedError(piece.hostType, item);
    }
    return append(piece, item, offset, *writeLOB,
                  [&] { return writeLOB->transferStream(part, item, /*closeAtEnd=*/false); });
}

// ---- Output

bool LOBTranslator::isNull(const DatabaseValue& value, ConnectionItem& /*item*/) const {
    return ReadLOB::isNull(value);
}

ReadLOB* LOBTranslator::createReadLOB(ColumnSource& source, ConnectionItem& item, std::int64_t row,
                                      std::int64_t rowOffset, long long bindingType, std::uint64_t packetSize) const {
    if (dataIsEncrypted()) {
        return Translator::createReadLOB(source, item, row, rowOffset, bindingType, packetSize);
    }
    const TranslatorCall call(item, "LOBTranslator::createReadLOB");
    call.trace("row", row);
    call.trace("rowoffset", rowOffset);
    call.trace("bindingtype", bindingType);
    const std::optional<DatabaseValue> value = locate(source, item);
    if (!value || ReadLOB::isNull(*value)) {
        return nullptr;
    }
    if (!ReadLOB::isComplete(*value)) {
        fieldError(item, ErrorCode::NoDataAtColumn);
        return nullptr;
    }
    const ReadLOB::Origin origin{static_cast<std::int32_t>(getIndex()), row, getTypeCode(), source.getConnectionID(),
                                 static_cast<std::uint32_t>(packetSize)};
    zemtc::auto_ptr<ReadLOB> readLOB;
    guarded(item, item.error(), [&] {
        readLOB = zemtc::make_auto<ReadLOB>(item.getAllocator(), origin, *value, item);
        return CORVANE_OK;
    });
    return readLOB.release();
}

Corvane_Retcode LOBTranslator::appendOutput(const OutputValue& output) const {
    const TranslatorCall call(output.item, FAMILY.prefix, outputName(output.hostType));
    if (output.readLOB == nullptr) {
        return call.returns(runtimeError(output.item, ErrorCode::InvalidLob));
    }
    if (output.offset != 0) {
        output.readLOB->setPosition(output.offset);
    }
    const Corvane_Retcode result = output.readLOB->transfer(
        {output.hostType, output.buffer, output.bufferLength, output.indicator, output.terminate}, output.dataOffset,
        output.item);
    output.offset = result != CORVANE_NOT_OK ? output.readLOB->getPosition() : 1;
    return call.returns(result);
}

Corvane_Retcode LOBTranslator::translateLOBOutput(const OutputValue& output) const {
    const TranslatorCall call(output.item, FAMILY.prefix, outputName(output.hostType));
    LOBData variable{0, &output.item};
    store(output.buffer, variable);
    ReadLOBHost* const host = output.item.getGetvalHost();
    if (host == nullptr || output.readLOB == nullptr) {
        return call.returns(runtimeError(output.item, ErrorCode::InvalidLob));
    }
    const Corvane_Retcode result = guarded(output.item, output.item.error(), [&] {
        const LOB::Ptr lob = zemtc::make_shared<LOB>(output.item.getAllocator(), static_cast<std::int32_t>(getIndex()),
                                                     output.readLOB->getRow(), output.hostType, LOB::Direction::Read,
                                                     output.readLOB->getLocator(), output.item);
        host->addLOB(lob);
        output.readLOB->addHandle();
        variable = lob->variable();
        const bool isToBeKept = output.indicator != nullptr && *output.indicator == CORVANE_KEEPALIVE_LOB;
        return isToBeKept ? host->setKeepAlive(true, *lob, variable, /*quiet=*/true) : CORVANE_OK;
    });
    store(output.buffer, variable);
    return call.returns(result);
}

void LOBTranslator::adjustLOBLengthIndicator(Corvane_Retcode result, long long* indicator, long long startOffset,
                                             Corvane_HostType hostType, ReadLOB* readLOB) const {
    const bool isUnknown = indicator != nullptr && (*indicator == 0 || *indicator == CORVANE_NO_TOTAL);
    if (result == CORVANE_DATA_TRUNC && isUnknown && readLOB != nullptr && (startOffset == 0 || startOffset == 1) &&
        (hostType == CORVANE_HOSTTYPE_BINARY || hostType == CORVANE_HOSTTYPE_UTF8)) {
        *indicator = readLOB->getByteSize();
    }
}

void LOBTranslator::traceReadData(const DatabaseValue& /*value*/, ConnectionItem& item) const {
    TRACE_LINE(item, SQL_ERROR, "SOURCE DATA: ***NOT IMPLEMENTED***");
}

}  // namespace Corvane::Conversion
