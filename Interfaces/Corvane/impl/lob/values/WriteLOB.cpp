#include "Interfaces/Corvane/impl/lob/values/WriteLOB.hpp"

#include <algorithm>

#include "Interfaces/Corvane/Conversion/TranslatorCall.hpp"
#include "Interfaces/Corvane/Text/HostDataLength.hpp"
#include "Interfaces/Corvane/Text/UnicodeText.hpp"
#include "Interfaces/Corvane/impl/lob/values/Failure.hpp"

namespace Corvane::Conversion {
namespace {

namespace Protocol = Communication::Protocol;
namespace UC = support::UC;
using Option = Protocol::LOBOptionsTypeEnum;

// Places in a descriptor.
constexpr std::uint32_t OPTIONS_AT = 1;
constexpr std::uint32_t LENGTH_AT = 2;
constexpr std::uint32_t DATA_OFFSET_AT = 6;

constexpr std::uint32_t PART_ALIGNMENT = 8;

/// Returns the bytes of a value; a negative number for an indicator that says nothing about them.
long long lengthOf(const BoundValue& value) noexcept {
    if (value.hostType == CORVANE_HOSTTYPE_BINARY) {
        return value.indicator.value_or(value.byteLength);
    }
    const std::size_t unit = UC::terminatorSize(value.info().encoding);
    const long long* const indicator = value.indicatorPointer();
    long long length = 0;
    // A terminator is the same in both byte orders.
    const bool isValid = unit == 1
                             ? ascii_datalength(value.data, indicator, value.byteLength, length, value.terminate, false)
                             : (unit == 2 ? ucs2_datalength : ucs4_datalength)(value.data, indicator, value.byteLength,
                                                                               length, value.terminate, false, false);
    return isValid ? length : -1;
}

}  // namespace

WriteLOB::WriteLOB(const Origin& origin, const BoundValue& value, ConnectionItem& item)
    : m_origin(origin), m_bound(value) {
    const TranslatorCall call(item, "WriteLOB::WriteLOB");
    call.trace("column", origin.column);
    call.trace("row", origin.row);
    if (isDataAtExecute(value.indicator.value_or(0))) {
        m_source = Source::DataAtExecute;
    } else if (value.info().kind == HostKind::LOB) {
        m_source = Source::Handle;
    }
}

Corvane_Retcode WriteLOB::putExecuteDescriptor(ParametersPart& part, ConnectionItem& item) {
    const TranslatorCall call(item, "WriteLOB::putExecuteDescriptor");
    if (part.getDataLength() != 0) {
        return call.returns(failOn(item, ErrorCode::RequestBuildFailed, "unable to add execute descriptor"));
    }
    const unsigned char descriptor[DESCRIPTOR_SIZE] = {static_cast<unsigned char>(m_origin.dataType)};
    m_descriptorOffset = part.getBufferLength() + part.getRowOffset();
    return call.returns(part.addRawData(descriptor, sizeof descriptor) == Protocol::PI_OK ? CORVANE_OK
                                                                                          : CORVANE_BUFFER_FULL);
}

// ---- Pieces

Corvane_Retcode WriteLOB::checkUsable(ConnectionItem& item) const {
    if (m_isInvalid) {
        return failOn(item, ErrorCode::LobInvalidatedByError, m_origin.column);
    }
    const bool hasNilLocator = m_locator.connectionID != 0 && m_locator.isNull();
    return m_lastData || hasNilLocator ? failOn(item, ErrorCode::InvalidLob) : CORVANE_OK;
}

Corvane_Retcode WriteLOB::setData(const BoundValue& piece, ConnectionItem& item) {
    const TranslatorCall call(item, "WriteLOB::setData");
    return call.returns(checkUsable(item) == CORVANE_OK ? setPiece(piece, /*dropsPartialUnit=*/false, item)
                                                        : CORVANE_NOT_OK);
}

Corvane_Retcode WriteLOB::setDataEnd(ConnectionItem& item) {
    const TranslatorCall call(item, "WriteLOB::setDataEnd");
    return call.returns(setData({CORVANE_HOSTTYPE_BINARY, nullptr, 0}, item));
}

Corvane_Retcode WriteLOB::loadBoundData(ConnectionItem& item) {
    return setPiece(m_bound, /*dropsPartialUnit=*/true, item);
}

Corvane_Retcode WriteLOB::setPiece(const BoundValue& piece, bool dropsPartialUnit, ConnectionItem& item) {
    const TranslatorCall call(item, "WriteLOB::computeDataEnd");
    const long long length = lengthOf(piece);
    call.trace("used_length", length);
    if (length < 0) {
        return call.returns(failOn(item, ErrorCode::InvalidLengthIndicator, m_origin.column));
    }
    if (piece.data == nullptr && length != 0) {
        return call.returns(failOn(item, ErrorCode::NullParameterPointer, m_origin.column));
    }
    const auto size = static_cast<std::size_t>(length);
    const std::size_t partialUnit = size % UC::terminatorSize(piece.info().encoding);
    if (partialUnit != 0 && !dropsPartialUnit) {
        return call.returns(failOn(item, ErrorCode::CharacterConversionFailed));
    }
    m_pieceType = piece.hostType;
    m_piece = {piece.data, size - partialUnit};
    m_taken = 0;
    return call.returns(CORVANE_OK);
}

// ---- Transfers

// The piece of a handle that has had none is empty.
Corvane_Retcode WriteLOB::prepareTransfer(ConnectionItem& item) {
    if (checkUsable(item) != CORVANE_OK) {
        return CORVANE_NOT_OK;
    }
    if (m_pieceType != CORVANE_HOSTTYPE_NOT_SET || m_source == Source::Handle) {
        return CORVANE_OK;
    }
    return m_source == Source::Bound ? loadBoundData(item) : CORVANE_NEED_DATA;
}

std::optional<WriteLOB::Filled> WriteLOB::fill(std::span<unsigned char> room, ConnectionItem& item) {
    const std::span<const unsigned char> rest = m_piece.subspan(m_taken);
    std::size_t written = std::min(rest.size(), room.size());
    std::size_t consumed = written;
    if (m_pieceType == CORVANE_HOSTTYPE_BINARY || written == 0) {
        std::copy_n(rest.data(), written, room.data());
    } else {
        const UC::conversion_result result =
            UC::convertString(UC::CESU8, room.data(), room.size(), &written, /*terminate=*/false,
                              hostTypeInfo(m_pieceType).encoding, rest.data(), rest.size(), &consumed);
        if (result != UC::success && result != UC::target_exhausted) {
            failOn(item, ErrorCode::CharacterConversionFailed);
            return std::nullopt;
        }
    }
    m_taken += consumed;
    return Filled{static_cast<std::uint32_t>(written), m_taken == m_piece.size()};
}

Protocol::LOBOptions WriteLOB::conclude(const Filled& filled, bool closeAtEnd) noexcept {
    m_lastData = filled.isDone && closeAtEnd;
    return m_lastData ? Protocol::LOBOptions{Option::DATA_INCLUDED, Option::LAST_DATA}
                      : Protocol::LOBOptions{Option::DATA_INCLUDED};
}

Corvane_Retcode WriteLOB::transferStream(ParametersPart& part, ConnectionItem& item, bool closeAtEnd,
                                         std::uint32_t reserve) {
    const TranslatorCall call(item, "WriteLOB::transferStream(ParametersPart)");
    call.trace("closeatend", closeAtEnd);
    if (m_source != Source::DataAtExecute && std::exchange(m_origin.deferData, false)) {
        return call.returns(CORVANE_OK);
    }
    if (const Corvane_Retcode result = prepareTransfer(item); result != CORVANE_OK) {
        return call.returns(result);
    }
    const std::uint32_t free = part.freeBytes() / PART_ALIGNMENT * PART_ALIGNMENT;
    if (free < reserve && m_taken != m_piece.size()) {
        return call.returns(failOn(item, ErrorCode::PacketExhausted));
    }
    const std::optional<Filled> filled = fill({part.getWriteData(), free - std::min(free, reserve)}, item);
    if (!filled) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (filled->length == 0 && !filled->isDone) {
        return call.returns(CORVANE_DATA_TRUNC);
    }

    const std::uint32_t used = part.getBufferLength();
    unsigned char* const descriptor = part.getWriteData() - used + m_descriptorOffset;
    const auto earlier = Protocol::loadLittleEndian<std::uint32_t>(descriptor + LENGTH_AT);
    descriptor[OPTIONS_AT] = conclude(*filled, closeAtEnd && m_source != Source::Handle).bits();
    Protocol::storeLittleEndian(descriptor + LENGTH_AT, earlier + filled->length);
    if (earlier == 0 && filled->length != 0) {
        Protocol::storeLittleEndian(descriptor + DATA_OFFSET_AT, used);
    }
    part.ExtendLength(filled->length);
    return call.returns(filled->isDone ? CORVANE_OK : CORVANE_DATA_TRUNC);
}

Corvane_Retcode WriteLOB::transferStream(WriteLOBRequestPart& part, ConnectionItem& item, bool closeAtEnd) {
    const TranslatorCall call(item, "WriteLOB::transferStream(WriteLOBRequestPart)");
    call.trace("closeatend", closeAtEnd);
    if (const Corvane_Retcode result = prepareTransfer(item); result != CORVANE_OK) {
        return call.returns(result);
    }
    const std::span<unsigned char> room = part.roomForChunk();
    const std::optional<Filled> filled = room.empty() ? Filled{0, false} : fill(room, item);
    if (!filled) {
        return call.returns(CORVANE_NOT_OK);
    }
    if (filled->length == 0 && !filled->isDone) {
        // What doesn't go into an empty part never will.
        return call.returns(part.getArgumentCount() == 0 ? failOn(item, ErrorCode::CharacterConversionFailed)
                                                         : CORVANE_DATA_TRUNC);
    }
    part.addLOBChunk(m_locator.bytes, conclude(*filled, closeAtEnd), filled->length);
    return call.returns(filled->isDone ? CORVANE_OK : CORVANE_DATA_TRUNC);
}

}  // namespace Corvane::Conversion
