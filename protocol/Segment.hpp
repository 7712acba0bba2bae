// The views of a segment: adding parts to it and walking them.
#pragma once

#include <cstdint>

#include "protocol/Part.hpp"

namespace Communication::Protocol {

/// Points into a packet's buffer; every operation accepts a null view. The view knows its packet, so that the offset in
/// the segment's header, which in a reply is the peer's word, never leads anywhere.
///
/// One part is open at a time. Until it is closed only its header counts in the lengths of segment and packet.
class Segment {
public:
    Segment() noexcept = default;

    bool isValid() const noexcept { return m_rawSegment != nullptr; }
    RawSegment* getRawSegment() const noexcept { return m_rawSegment; }
    RawPacket* getRawPacket() const noexcept { return m_rawPacket; }

    // The header, as it reads in the host's byte order.
    std::uint32_t getLength() const noexcept { return SegmentLayout::Length::get(m_rawSegment); }
    std::uint32_t getOffset() const noexcept { return SegmentLayout::Offset::get(m_rawSegment); }
    std::int16_t getNumberOfParts() const noexcept { return SegmentLayout::NumberOfParts::get(m_rawSegment); }
    std::int16_t getSegmentNumber() const noexcept { return SegmentLayout::Number::get(m_rawSegment); }
    SegmentKindEnum getSegmentKind() const noexcept { return SegmentLayout::Kind::get(m_rawSegment); }
    void setSegmentKind(SegmentKindEnum kind) noexcept { SegmentLayout::Kind::set(m_rawSegment, kind); }

    /// The bytes from the segment's start to the end of the buffer.
    std::uint32_t getSize() const noexcept;
    /// The bytes from the segment's end to the end of the buffer.
    std::uint32_t getRemainingBytes() const noexcept;

    /// Lengthens segment and packet: `PI_NOT_OK` for a null view, `PI_BUFFER_FULL` without room.
    PI_Retcode ExtendLength(std::uint64_t length) noexcept;
    /// Sets the length, rounded up to a multiple of 8, and changes the packet's by as much. Unchecked.
    void SetLength(std::uint32_t length) noexcept;

    /// Opens a part that may use all remaining room. A null view when less than `minimumDataSize` would be left for its
    /// data, or the segment holds `MAX_PARTS`.
    Part AddPart(PartKindEnum kind, std::uint64_t minimumDataSize = 0) noexcept;
    /// Pads the open part with zeros and counts its data in the lengths. Does nothing for a null part.
    void ClosePart(Part& part);
    /// Inserts `change` bytes at `offset` of a closed part's data, or takes as many out there when it is negative. The
    /// parts that follow move, and views of them are stale. Only for the packet's last segment. `PI_BUFFER_FULL`
    /// without room.
    PI_Retcode ResizePart(Part& part, std::uint32_t offset, std::int64_t change) noexcept;

    // Whole parts of one id: `PI_NOT_OK` for a null view, `PI_BUFFER_FULL`, `PI_TOO_MANY_PARTS`.
    PI_Retcode AddResultSetIDPart(const Identifier& id);
    PI_Retcode AddStatementIDPart(const Identifier& id);

    // The walk goes by the segment's length, not by its number of parts. It yields only parts that lie in the segment
    // with header and data (in a `RequestSegment`: with the header), and a null view at the end.

    Part getFirstPart(bool otherByteOrder = false) const noexcept;
    /// The first part for a null `part`; none in a segment that counts one part.
    Part GetNextPart(const Part& part, bool otherByteOrder = false) const noexcept;
    /// The first part of this kind, in at most as many steps as the segment counts parts.
    Part FindPart(const PartKind& kind) const noexcept;

protected:
    /// `mayHoldOpenPart`: the data of the last part may reach beyond the segment's length.
    Segment(RawPacket* packet, RawSegment* segment, bool mayHoldOpenPart) noexcept
        : m_rawPacket(packet), m_rawSegment(segment), m_mayHoldOpenPart(mayHoldOpenPart) {}

    /// Writes the header of a segment without parts, with zeros after the kind, and counts it in the lengths.
    void initHeader(SegmentKindEnum kind, std::uint32_t offset, std::int32_t number) noexcept;
    /// Why `AddPart` refused: `PI_TOO_MANY_PARTS`, or the result given for the case.
    PI_Retcode refusal(PI_Retcode withoutBuffer, PI_Retcode withoutRoom) const noexcept;
    /// Adds and closes a part with one argument; false when `AddPart` refuses.
    bool addArgumentPart(PartKindEnum kind, const void* argument, std::uint32_t length);
    bool addNumberPart(PartKindEnum kind, std::int32_t number);

private:
    Part partAt(std::uint64_t offset, bool otherByteOrder) const noexcept;

    RawPacket* m_rawPacket = nullptr;
    RawSegment* m_rawSegment = nullptr;
    bool m_mayHoldOpenPart = false;
};

class RequestSegment : public Segment {
public:
    RequestSegment() noexcept = default;
    RequestSegment(RawPacket* packet, RawSegment* segment) noexcept : Segment(packet, segment, true) {}

    /// Writes the header and counts it in the lengths. The mode and the flag are not stored.
    void Init(MessageTypeEnum type, SQLModeEnum mode, bool flag, std::uint32_t offset, std::int32_t number) noexcept;
    void MassInit(MessageTypeEnum type, const SQLModeEnum& mode, bool flag, std::uint32_t offset,
                  std::int32_t number) noexcept {
        Init(type, mode, flag, offset, number);
    }

    MessageTypeEnum getMessageType() const noexcept { return SegmentLayout::Type::get(getRawSegment()); }
    void setMessageType(MessageTypeEnum type) noexcept { SegmentLayout::Type::set(getRawSegment(), type); }
    bool getCommit() const noexcept { return SegmentLayout::Commit::get(getRawSegment()) != 0; }
    void setCommit(bool commit) noexcept { SegmentLayout::Commit::set(getRawSegment(), commit ? 1 : 0); }
    CommandOptions getCommandOptions() const noexcept { return SegmentLayout::Options::get(getRawSegment()); }
    void setCommandOptions(CommandOptions options) noexcept { SegmentLayout::Options::set(getRawSegment(), options); }
    void addCommandOption(CommandOptionEnum option) noexcept;

    // Open parts, for the caller to fill and close; null views when refused.
    Part addReadLOBPart() noexcept { return AddPart(PartKindEnum::READLOB_REQUEST); }
    Part addLOBFlagPart() noexcept { return AddPart(PartKindEnum::LOB_FLAGS); }
    Part addParametersPart() noexcept { return AddPart(PartKindEnum::PARAMETERS); }
    Part addSessionContextPart() noexcept { return AddPart(PartKindEnum::SESSION_CONTEXT); }
    Part addClientContextInfoPart() noexcept { return AddPart(PartKindEnum::CLIENT_CONTEXT); }
    Part addDropStatementIDPart() noexcept { return AddPart(PartKindEnum::DROP_STATEMENT_ID); }
    /// Its data starts with `number`, which is not counted as an argument.
    Part addTableParameterPart(std::int32_t number) noexcept;

    // Whole parts: `PI_NOT_OK` for a null view or without room, `PI_TOO_MANY_PARTS`.
    PI_Retcode addFetchSize(std::int32_t rows);
    PI_Retcode addStreamResult(std::int32_t result);
    /// `PI_BUFFER_FULL`, with an empty part added, when only the option doesn't fit.
    PI_Retcode addFetchOffset(std::int64_t offset);
};

/// The client only reads replies; the writers are for whoever plays the server.
class ReplySegment : public Segment {
public:
    ReplySegment() noexcept = default;
    /// `position` counts the packet's segments from 1, as walked, whatever their headers say.
    ReplySegment(RawPacket* packet, RawSegment* segment, std::uint32_t position) noexcept
        : Segment(packet, segment, false), m_position(position) {}

    std::uint32_t getPosition() const noexcept { return m_position; }
    FunctionCodeEnum getFunctionCode() const noexcept { return SegmentLayout::Function::get(getRawSegment()); }
    void setFunctionCode(FunctionCodeEnum code) noexcept { SegmentLayout::Function::set(getRawSegment(), code); }

    /// Sets `parts[i]` to the last part of the kind `kinds[i]`, or to a null view. Returns the number of parts that
    /// matched, also those that a later one replaced.
    std::int32_t FindParts(std::int32_t count, const PartKind* kinds, Part* parts) const noexcept;

    /// Writes the header and counts it in the lengths.
    void Init(std::uint32_t offset, std::int32_t number, bool flag) noexcept;

    // Open parts, for the caller to fill and close; null views when refused.
    Part addStreamDataPart() noexcept { return AddPart(PartKindEnum::STREAM_DATA); }
    Part addPartitionInfoPart() noexcept { return AddPart(PartKindEnum::PARTITION_INFO); }
    Part addReadLOBPart() noexcept { return AddPart(PartKindEnum::READLOB_REPLY); }
    Part addWriteLOBPart() noexcept { return AddPart(PartKindEnum::WRITELOB_REPLY); }
    Part addFindLOBPart() noexcept { return AddPart(PartKindEnum::FINDLOB_REPLY); }
    Part addPrintOptionsPart() noexcept { return AddPart(PartKindEnum::SQL_PRINT_OPTIONS); }
    Part addErrorPart() noexcept { return AddPart(PartKindEnum::ERROR); }
    Part addRowsAffectedPart() noexcept { return AddPart(PartKindEnum::ROWSAFFECTED); }
    Part addConnectOptionsPart() noexcept { return AddPart(PartKindEnum::CONNECTOPTIONS); }
    Part addTopologyInformationPart() noexcept { return AddPart(PartKindEnum::TOPOLOGY_INFORMATION); }
    Part addTableLocationPart() noexcept { return AddPart(PartKindEnum::TABLE_LOCATION); }
    Part addTransactionFlagPart() noexcept { return AddPart(PartKindEnum::TRANSACTION_FLAGS); }
    Part addTransactionIDPart() noexcept { return AddPart(PartKindEnum::TRANSACTION_ID); }
    Part addParameterMetaDataPart() noexcept { return AddPart(PartKindEnum::PARAMETERMETADATA); }
    Part addRowSlotImageParamMetaDataPart() noexcept { return AddPart(PartKindEnum::ROWSLOTIMAGE_PARAMETERMETADATA); }
    Part addResultSetOptionPart() noexcept { return AddPart(PartKindEnum::RESULTSETOPTIONS); }
    Part addWorkloadReplayContextPart() noexcept { return AddPart(PartKindEnum::WORKLOAD_REPLAY_CONTEXT); }
    Part addXATransactionInfoPart() noexcept { return AddPart(PartKindEnum::XA_TRANSACTION_INFO); }
    Part addResultSetPart() noexcept { return AddPart(PartKindEnum::RESULTSET); }
    Part addColumnResultSetPart() noexcept { return AddPart(PartKindEnum::COLUMN_RESULT); }
    Part addRowSlotImageResultSetPart() noexcept { return AddPart(PartKindEnum::ROWSLOTIMAGE_RESULT); }
    Part addOutputParametersPart() noexcept { return AddPart(PartKindEnum::OUTPUTPARAMETERS); }
    Part addSessionVariablePart() noexcept { return AddPart(PartKindEnum::SESSION_VARIABLE); }
    Part addSQLReplyOptionsPart() noexcept { return AddPart(PartKindEnum::SQL_REPLY_OPTIONS); }
    Part addIncompleteParameterPart() noexcept { return AddPart(PartKindEnum::INCOMPLETE_PARAMETER); }
    Part addSessionCookiePart() noexcept { return AddPart(PartKindEnum::SESSION_COOKIE); }
    /// With room for the entries of `columns` columns, and with that argument count.
    Part addResultSetMetaDataPart(std::int32_t columns) noexcept;

    // Whole parts: `PI_TOO_MANY_PARTS`, also for a null view; `PI_NOT_OK` without room.
    PI_Retcode addRowsAffectedPart(std::int32_t rows);
    PI_Retcode addTavecIStreamPart(std::int32_t id, const void* data, std::uint32_t length, std::int32_t arguments);
    PI_Retcode addTavecOStreamPart(std::int32_t id, const void* data, std::uint32_t length);

    /// Makes this an error segment and adds a part with the one error. `PI_BUFFER_FULL` for a null view or without
    /// room, `PI_TOO_MANY_PARTS`.
    PI_Retcode addErrorPart(std::int32_t code, std::uint32_t position, std::uint32_t textLength, ErrorLevelEnum level,
                            const char* sqlState, const void* text);

private:
    PI_Retcode addStreamPart(PartKindEnum kind, std::int32_t id, const void* data, std::uint32_t length,
                             std::int32_t arguments);

    std::uint32_t m_position = 0;
};

}  // namespace Communication::Protocol
