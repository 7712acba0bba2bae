// One large object while it is being read. A read goes:
//
//     while ((result = lob.transfer(target, offset, item)) == CORVANE_NEED_DATA) {
//         ... send `addReadLOBDescriptor`, and hand the reply to `update` ...
//     }
//
// The value is in its row as a descriptor:
//
//     source type (1), options (1)                                            all of a NULL
//     filler (2), characters (8), bytes (8), locator (8), length of the chunk (4)
//     the first chunk                                                         with the option DATA_INCLUDED
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Conversion/ConversionRecords.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/lob/values/LOBChunk.hpp"
#include "Interfaces/Corvane/impl/lob/values/LocatorID.hpp"
#include "protocol/LOBParts.hpp"

namespace Corvane {

/// The application's buffer for a read.
struct LOBTarget {
    Corvane_HostType hostType = CORVANE_HOSTTYPE_BINARY;  ///< BINARY or a text type.
    void* buffer = nullptr;
    long long size = 0;
    long long* indicator = nullptr;  ///< May be null. It holds 0 when a read begins.
    bool terminate = false;          ///< Only for text.
};

/// What to search for: bytes for BINARY, else a text of the host type, whose length may be CORVANE_NTS.
struct LOBPattern {
    Corvane_HostType hostType = CORVANE_HOSTTYPE_BINARY;
    const void* data = nullptr;
    long long length = 0;
    long long startPosition = 1;
};

}  // namespace Corvane

namespace Corvane::Conversion {

/// Knows neither connection nor statement, and reads only its own copy of one chunk. Positions count from 1: bytes for
/// CLOB, BLOB and BINTEXT, else characters as `LOBChunk` explains. Errors go to the item of each call.
class ReadLOB {
public:
    using TypeCode = Communication::Protocol::DataTypeCodeEnum;
    using LOBOptions = Communication::Protocol::LOBOptions;

    /// Where a value comes from.
    struct Origin {
        std::int32_t column = 0;  ///< Or the index of the parameter.
        std::int64_t row = 0;
        TypeCode dataType = TypeCode::BLOB;
        std::int32_t connectionID = 0;
        std::uint32_t packetSize = 0;  ///< Of its requests; 0 for the standard size.
    };

    static bool isNull(const DatabaseValue& descriptor) noexcept;
    /// Whether `descriptor` holds all that it announces.
    static bool isComplete(const DatabaseValue& descriptor) noexcept;

    /// `descriptor` is complete. Throws `zemtc::bad_alloc`.
    ReadLOB(const Origin& origin, const DatabaseValue& descriptor, ConnectionItem& item);
    /// A clone that is to outlive its result set: column 1, and `index` for its row. Throws `zemtc::bad_alloc`.
    ReadLOB(std::int64_t index, ConnectionItem& item, const ReadLOB& source, const ResultSetID& resultSetID);

    std::int32_t getColumn() const noexcept { return m_origin.column; }
    std::int64_t getRow() const noexcept { return m_origin.row; }
    std::uint32_t getPacketSize() const noexcept { return m_origin.packetSize; }
    const LocatorID& getLocator() const noexcept { return m_locator; }
    /// Of a clone; otherwise the null id.
    const ResultSetID& getResultSetID() const noexcept { return m_resultSetID; }

    // As the server has declared them, which may be anything. The second counts positions.
    std::int64_t getByteSize() const noexcept { return m_byteSize; }
    std::int64_t getCharacterSize() const noexcept { return m_characterSize; }

    std::int64_t getPosition() const noexcept { return m_position; }
    /// Anything below 1 is the start.
    void setPosition(std::int64_t position) noexcept {
        const std::int64_t start = position > 1 ? position : 1;
        if (start != m_position) {
            m_position = start;
            m_bytesBefore = start == 1 ? 0 : UNKNOWN;
        }
    }

    // ---- ReadLOBTransfer.cpp

    /// Goes on filling `target` after its first `offset` bytes, and moves `offset` and the position. Returns
    ///
    ///     CORVANE_OK              at the end of the value; the indicator is the number of bytes in the buffer
    ///     CORVANE_DATA_TRUNC      when the buffer is full; the indicator is an estimate, or CORVANE_NO_TOTAL
    ///     CORVANE_NO_DATA_FOUND   for a position after the end
    ///     CORVANE_NEED_DATA       when it has recorded a request for the next chunk
    Corvane_Retcode transfer(const LOBTarget& target, long long& offset, ConnectionItem& item);

    // ---- ReadLOB.cpp

    /// Makes the recorded request ask for no more than is sure to fit into a reply of `packetSize` bytes.
    void limitRequest(std::uint32_t packetSize) noexcept;
    /// Adds the recorded request to an empty part.
    Corvane_Retcode addReadLOBDescriptor(Communication::Protocol::ReadLOBRequestPart& part, ConnectionItem& item) const;
    /// Takes the answer to that request.
    Corvane_Retcode update(LOBOptions options, LOBChunk::Bytes data, ConnectionItem& item);
    /// The same for a whole part, which must be sound and have exactly one entry for this value.
    Corvane_Retcode update(Communication::Protocol::ReadLOBReplyPart part, ConnectionItem& item);

    /// Adds the request of a search.
    Corvane_Retcode addFindRequest(Communication::Protocol::FindLOBRequestPart& part, const LOBPattern& pattern,
                                   ConnectionItem& item) const;

    /// Forgets the chunk and the recorded request.
    void clearData() noexcept;
    // The value is closed with the last of its handles.
    void addHandle() noexcept { ++m_openHandles; }
    void closeHandle() noexcept {
        if (--m_openHandles == 0) {
            clearData();
            m_isClosed = true;
        }
    }
    bool isClosed() const noexcept { return m_isClosed; }

private:
    class Transfer;

    /// Returns CORVANE_NEED_DATA, unless the server has twice in a row brought nothing of use.
    Corvane_Retcode requestLOBChunk(std::uint64_t length, ConnectionItem& item);
    Corvane_Retcode reportMissingData(ConnectionItem& item) const;

    Origin m_origin;
    TypeCode m_lobType;
    std::int64_t m_byteSize = 0;
    std::int64_t m_characterSize = 0;
    LocatorID m_locator;
    ResultSetID m_resultSetID;
    std::uint64_t m_openHandles = 0;
    bool m_isClosed = false;

    static constexpr std::int64_t UNKNOWN = -1;

    std::int64_t m_position = 1;
    std::int64_t m_bytesBefore = 0;  ///< The stored bytes before the position; `UNKNOWN` unless all were read.
    LOBOptions m_options;            ///< Of the descriptor, or of the last reply.
    LOBChunk m_chunk;

    std::int64_t m_requestedPosition = 0;  ///< 0 while no request is recorded.
    std::uint32_t m_requestedLength = 0;
    int m_idleReplies = 0;  ///< Of the running read, since it has last advanced.
};

}  // namespace Corvane::Conversion
