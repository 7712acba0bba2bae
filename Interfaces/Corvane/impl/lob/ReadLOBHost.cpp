#include "Interfaces/Corvane/impl/lob/values/ReadLOBHost.hpp"

#include "Interfaces/Corvane/Conversion/Translator.hpp"
#include "Interfaces/Corvane/Text/TraceStringbuffer.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/lob/values/Failure.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOB.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Conversion::ReadLOB;
using Conversion::TranslatorCall;
using Protocol::MessageTypeEnum;
using Protocol::PartKindEnum;

/// Sends one part, which `fill` writes, to the session of a value. A locator means nothing to any other session, so the
/// request is never repeated.
template <class PartType, class Fill>
Corvane_Retcode exchange(const ReadLOB& lob, RequestHead head, PartKindEnum kind, ReplyPacket& reply,
                         ConnectionItem& item, const Fill& fill) {
    Connection& connection = *item.getConnection();
    std::int32_t id = lob.getLocator().connectionID;
    if (connection.sessions().find(id) == nullptr) {
        return failOn(item, connection.isClosed() ? ErrorCode::SessionNotConnected : ErrorCode::SessionReconnected);
    }
    if (head.type == MessageTypeEnum::READLOB &&
        connection.joinToCurrentTransaction(id, /*isForWriteCommand=*/false, item.diagnostics()) != id) {
        return item.error() ? CORVANE_NOT_OK : failOn(item, ErrorCode::SessionReconnected);
    }
    head.allowSessionFallback = true;
    const Corvane_Retcode result = connection.executeRequest(id, head, reply, item.diagnostics(),
                                                             [&](RequestPacket& /*request*/, RequestSegment& segment) {
                                                                 PartType part(segment.AddPart(kind));
                                                                 const bool isFilled = fill(part) == CORVANE_OK;
                                                                 segment.ClosePart(part);
                                                                 return isFilled;
                                                             });
    return succeeded(judged(result, item.diagnostics())) ? CORVANE_OK : CORVANE_NOT_OK;
}

/// The round trip for the chunk that a transfer has asked for.
Corvane_Retcode readLOB(ReadLOB& lob, ConnectionItem& item) {
    const TranslatorCall call(item, "ReadLOBHost::readLOB");
    const Corvane_Retcode result = item.getConnection()->guardTransaction(item.diagnostics(), [&] {
        const RequestHead head{.type = MessageTypeEnum::READLOB,
                               .failureText = "unable to add ReadLOB segment",
                               .packetSize = lob.getPacketSize()};
        lob.limitRequest(item.getConnection()->getPacketSizeLimit());  // a longer reply would cost the session
        ReplyPacket reply;
        const Corvane_Retcode sent = exchange<Protocol::ReadLOBRequestPart>(
            lob, head, PartKindEnum::READLOB_REQUEST, reply, item,
            [&](Protocol::ReadLOBRequestPart& part) { return lob.addReadLOBDescriptor(part, item); });
        item.observe(reply);
        if (sent != CORVANE_OK) {
            return sent;
        }
        const TranslatorCall update(item, "ReadLOBHost::updateSingleReadLOB");
        return update.returns(lob.update(
            Protocol::ReadLOBReplyPart(reply.GetFirstSegment().FindPart(PartKindEnum::READLOB_REPLY)), item));
    });
    if (result != CORVANE_OK) {
        lob.clearData();
    }
    return call.returns(result);
}

/// The read loop. `transfer` is called until it needs no further chunk.
template <class Transfer>
Corvane_Retcode readToEnd(ReadLOB* lob, ConnectionItem& item, const Transfer& transfer) {
    Corvane_Retcode result = transfer();
    while (result == CORVANE_NEED_DATA) {
        result = readLOB(*lob, item) == CORVANE_OK ? transfer() : CORVANE_NOT_OK;
    }
    return result;
}

/// Prints a pattern that has been found sound.
struct TracePattern {
    const LOBPattern& pattern;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, TracePattern traced) {
    const LOBPattern& pattern = traced.pattern;
    if (pattern.hostType != CORVANE_HOSTTYPE_BINARY) {
        return stream << TraceStringbuffer{Conversion::hostTypeInfo(pattern.hostType).encoding, pattern.data, 0,
                                           &pattern.length};
    }
    return stream << InterfacesCommon::tracehex(pattern.data, static_cast<std::size_t>(pattern.length));
}

}  // namespace

// ---- The read-LOBs

ReadLOBHost::ReadLOBHost(zemtc::allocator& allocator) noexcept : m_readLOBs(allocator) {}

ReadLOBHost::~ReadLOBHost() = default;

void ReadLOBHost::addReadLOB(const ReadLOBPtr& readLOB) {
    const LOBKey key{readLOB->getRow(), readLOB->getColumn()};
    m_readLOBs[key] = readLOB;
}

ReadLOBHost::ReadLOBPtr ReadLOBHost::getReadLOB(std::int32_t column, std::int64_t row) const noexcept {
    const auto entry = m_readLOBs.find({row, column});
    return entry != m_readLOBs.end() ? entry->second : nullptr;
}

ReadLOBHost::ReadLOBPtr ReadLOBHost::requireReadLOB(std::int32_t column, std::int64_t row) const {
    ReadLOBPtr readLOB = getReadLOB(column, row);
    if (readLOB) {
        TRACE_LINE(hostItem(), SQL_INFO, "LOCATOR: " << readLOB->getLocator());
    } else {
        failOn(hostItem(), ErrorCode::InvalidLob);
    }
    return readLOB;
}

void ReadLOBHost::removeReadLOB(const ReadLOB& readLOB) noexcept {
    m_readLOBs.erase(LOBKey{readLOB.getRow(), readLOB.getColumn()});
}

void ReadLOBHost::clearReadLOBs() noexcept {
    m_readLOBs.clear();
}

// ---- Reading the values of rows

ReadLOBHost::ReadLOBPtr ReadLOBHost::openReadLOB(const ValueRead& read, ConnectionItem& item) {
    ReadLOBPtr readLOB = getReadLOB(static_cast<std::int32_t>(read.translator.getIndex()), read.rowNumber);
    if (!readLOB || readLOB->isClosed()) {
        const std::uint32_t packetSize =
            read.packetSize != 0 ? read.packetSize : item.getConnection()->getStandardPacketSize();
        readLOB = ReadLOBPtr(read.translator.createReadLOB(*read.row, item, read.rowNumber, 0, 0, packetSize),
                             item.getAllocator());
    }
    if (readLOB) {
        addReadLOB(readLOB);
        TRACE_LINE(item, SQL_INFO, "LOCATOR: " << readLOB->getLocator());
    }
    return readLOB;
}

Corvane_Retcode ReadLOBHost::readValue(const ValueRead& read, long long& position, ConnectionItem& item) {
    return guarded(item, item.error(), [&] {
        const auto column = static_cast<std::int32_t>(read.translator.getIndex());
        const ReadLOBPtr lob = read.row != nullptr ? openReadLOB(read, item) : requireReadLOB(column, read.rowNumber);
        if (!lob && (read.row == nullptr || item.error())) {
            return CORVANE_NOT_OK;
        }
        const long long start = position;
        long long written = 0;
        // Without a read-LOB the value is NULL, which the translator sees in the row.
        const Corvane_Retcode result = readToEnd(lob.get(), item, [&] {
            return read.translator.getData(lob ? nullptr : read.row, read.buffer, &read.indicator, -1, read.binding,
                                           start, position, written, item, lob.get());
        });
        position = result == CORVANE_NOT_OK ? 1 : position;
        return result;
    });
}

// ---- The operations of handles

Corvane_Retcode ReadLOBHost::getData(LOB& lob, const LOBTarget& target, long long& position) {
    ConnectionItem& item = hostItem();
    const ReadLOBPtr readLOB = requireReadLOB(lob.getColumn(), lob.getRow());
    if (!readLOB) {
        return CORVANE_NOT_OK;
    }
    if (target.size < 0) {
        return failOn(item, ErrorCode::NegativeBufferLength, lob.getColumn(), target.size);
    }
    if (target.buffer == nullptr && target.size != 0) {
        return failOn(item, ErrorCode::NullParameterPointer, lob.getColumn());
    }
    TRACE_LINE(item, SQL_INFO, "POSITION:" << position);
    readLOB->setPosition(position);
    long long written = 0;
    const Corvane_Retcode result =
        readToEnd(readLOB.get(), item, [&] { return readLOB->transfer(target, written, item); });
    position = readLOB->getPosition();
    return result;
}

Corvane_Retcode ReadLOBHost::search(const LOB& lob, const LOBPattern& pattern, long long& found,
                                    ConnectionItem& observer) {
    ConnectionItem& item = hostItem();
    const ReadLOBPtr readLOB = requireReadLOB(lob.getColumn(), lob.getRow());
    if (!readLOB) {
        return CORVANE_NOT_OK;
    }
    ReplyPacket reply;
    const Corvane_Retcode sent = exchange<Protocol::FindLOBRequestPart>(
        *readLOB, {.type = MessageTypeEnum::FINDLOB, .failureText = "unable to add FindLOB segment"},
        PartKindEnum::FINDLOB_REQUEST, reply, item, [&](Protocol::FindLOBRequestPart& part) {
            const Corvane_Retcode result = readLOB->addFindRequest(part, pattern, item);
            if (result == CORVANE_OK) {
                TRACE_LINE(item, SQL_INFO,
                           "PATTERN: " << TracePattern{pattern} << zemtc::endl
                                       << "START POSITION: " << pattern.startPosition);
            }
            return result;
        });
    observer.observe(reply);
    if (sent != CORVANE_OK) {
        return sent;
    }

    const Protocol::FindLOBReplyPart part(reply.GetFirstSegment().FindPart(PartKindEnum::FINDLOB_REPLY));
    const std::optional<std::int64_t> offset = part.isValid() ? part.getOffset() : -1;
    if (!offset) {
        return failOn(item, ErrorCode::InvalidReplyPacket);
    }
    if (*offset < 0 || *offset == INT64_MAX) {
        return *offset == -1 || *offset == -2 ? CORVANE_NO_DATA_FOUND : CORVANE_OVERFLOW;
    }
    found = *offset + 1;
    TRACE_LINE(item, SQL_INFO, "FOUND POSITION: " << found);
    return CORVANE_OK;
}

long long ReadLOBHost::getLength(LOB& lob) {
    const ReadLOBPtr readLOB = requireReadLOB(lob.getColumn(), lob.getRow());
    if (!readLOB) {
        return -1;
    }
    const std::int64_t length =
        lob.getDataHostType() == CORVANE_HOSTTYPE_BINARY ? readLOB->getByteSize() : readLOB->getCharacterSize();
    TRACE_LINE(hostItem(), SQL_INFO, "LENGTH: " << length);
    return std::max<std::int64_t>(length, -1);
}

Corvane_Retcode ReadLOBHost::setKeepAlive(bool /*keepAlive*/, LOB& /*lob*/, LOBData& /*variable*/, bool /*quiet*/) {
    return CORVANE_NOT_OK;
}

Corvane_Retcode ReadLOBHost::closeLOB(LOB& lob) {
    const ReadLOBPtr readLOB = getReadLOB(lob.getColumn(), lob.getRow());
    if (readLOB) {
        readLOB->closeHandle();
    }
    return readLOB ? CORVANE_OK : CORVANE_NOT_OK;
}

}  // namespace Corvane
