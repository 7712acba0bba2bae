// The numbers and places of the wire protocol, as far as this server speaks it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "testserver/bytes.hpp"

namespace testserver {

enum class MessageType : std::int16_t {
    InfoExchange = -1,  ///< Not on the wire: stands for the 14 bytes with which a connection begins.
    ExecuteDirect = 2,
    Prepare = 3,
    Stream = 4,
    XaStart = 5,
    XaJoin = 6,
    XaCommit = 7,
    Execute = 13,
    ReadLob = 16,
    WriteLob = 17,
    FindLob = 18,
    Ping = 25,
    Authenticate = 65,
    Connect = 66,
    Commit = 67,
    Rollback = 68,
    CloseResultSet = 69,
    DropStatementId = 70,
    FetchNext = 71,
    Disconnect = 77,
    ExecuteItab = 78,
    FetchNextItab = 79,
    InsertNextItab = 80,
    DbConnectInfo = 82,
    XopenStart = 83,
    XopenEnd = 84,
    XopenPrepare = 85,
    XopenCommit = 86,
    XopenRollback = 87,
    XopenRecover = 88,
    XopenForget = 89,
    InsertNextParameter = 91,
    ClientReattach = 93,
    ClientPing = 94,
};

enum class SegmentKind : std::uint8_t { Request = 1, Reply = 2, Error = 5 };

enum class FunctionCode : std::int16_t {
    Nil = 0,
    Ddl = 1,
    Insert = 2,
    Update = 3,
    Delete = 4,
    Select = 5,
    SelectForUpdate = 6,
    Explain = 7,
    Call = 8,
    CallWithResult = 9,
    Fetch = 10,
    Commit = 11,
    Rollback = 12,
    Savepoint = 13,
    Connect = 14,
    WriteLob = 15,
    ReadLob = 16,
    Ping = 17,
    CloseCursor = 19,
    FindLob = 20,
    Stream = 21,
    XaStart = 22,
    XaJoin = 23,
    XopenControl = 25,
    XopenPrepare = 26,
    XopenRecover = 27,
    ParameterStreaming = 28,
};

enum class PartKind : std::uint8_t {
    Command = 3,
    ResultSet = 5,
    Error = 6,
    StatementId = 10,
    TransactionId = 11,
    RowsAffected = 12,
    ResultSetId = 13,
    Topology = 15,
    TableLocation = 16,
    ReadLobRequest = 17,
    ReadLobReply = 18,
    InputStream = 25,
    OutputStream = 26,
    CommandInfo = 27,
    WriteLobRequest = 28,
    ClientContext = 29,
    WriteLobReply = 30,
    Parameters = 32,
    Authentication = 33,
    SessionContext = 34,
    ClientId = 35,
    Profile = 38,
    StatementContext = 39,
    PartitionInfo = 40,
    OutputParameters = 41,
    ConnectOptions = 42,
    CommitOptions = 43,
    FetchSize = 45,
    ParameterMetadata = 47,
    ResultSetMetadata = 48,
    FindLobRequest = 49,
    FindLobReply = 50,
    ItabChunk = 56,
    ClientInfo = 57,
    StreamData = 58,
    StreamResult = 59,
    JxrRequestMetadata = 60,
    JxrReplyMetadata = 61,
    TransactionFlags = 64,
    DbConnectInfo = 67,
    XaTransactionInfo = 70,
    SessionVariable = 71,
    WorkloadReplayContext = 72,
    SqlReplyOptions = 73,
    PrintOptions = 74,
    DropStatementId = 75,
    TableParameter = 76,
    IncompleteParameter = 77,
    ClientRoutingInfo = 78,
    SessionCookie = 80,
    SessionReattach = 81,
    ClientPing = 82,
};

/// The bits of a part's attributes.
namespace attribute {
inline constexpr std::uint8_t lastPacket = 1;
inline constexpr std::uint8_t rowNotFound = 8;
inline constexpr std::uint8_t resultSetClosed = 16;
}  // namespace attribute

/// The bits of a request's command options.
namespace commandOption {
inline constexpr std::uint8_t holdOverCommit = 8;
inline constexpr std::uint8_t executeLocally = 16;
inline constexpr std::uint8_t scrollableCursor = 32;
inline constexpr std::uint8_t holdOverRollback = 64;
}  // namespace commandOption

/// The bits of connect option 53 that the server announces only when `Settings::features` has them.
namespace feature {
inline constexpr std::int32_t fullCompile = 1 << 2;
inline constexpr std::int32_t joinOnPrepare = 1 << 7;
inline constexpr std::int32_t sessionContextOnSecondary = 1 << 8;  // also to a client that hasn't set it
inline constexpr std::int32_t tableParameters = 1 << 9;
inline constexpr std::int32_t routingInfo = 1 << 13;
inline constexpr std::int32_t forceReroute = 1 << 15;
inline constexpr std::int32_t cookieOnConnectStatement = 1 << 16;
inline constexpr std::int32_t forceRerouteOnPrepare = 1 << 19;
inline constexpr std::int32_t cookieOnDisconnect = 1 << 21;
inline constexpr std::int32_t reattach = 1 << 22;
inline constexpr std::int32_t cookiesForAllMethods = 1 << 23;
inline constexpr std::int32_t replicaRouting = 1 << 24;
}  // namespace feature

/// The bits of a LOB's options.
namespace lobOption {
inline constexpr std::uint8_t isNull = 1;
inline constexpr std::uint8_t hasData = 2;
inline constexpr std::uint8_t isLast = 4;
}  // namespace lobOption

/// The options of a TRANSACTION FLAGS part.
namespace transactionFlag {
inline constexpr std::uint8_t rolledBack = 0;
inline constexpr std::uint8_t committed = 1;
inline constexpr std::uint8_t writing = 4;
}  // namespace transactionFlag

/// Offsets in a packet of one segment.
namespace at {
inline constexpr std::size_t sessionId = 0;            // 8 bytes
inline constexpr std::size_t packetCount = 8;          // 4
inline constexpr std::size_t varpartLength = 12;       // 4
inline constexpr std::size_t varpartSize = 16;         // 4
inline constexpr std::size_t segmentCount = 20;        // 2
inline constexpr std::size_t packetOptions = 22;       // 1, and 1 reserved
inline constexpr std::size_t uncompressedLength = 24;  // 4, and 4 reserved
inline constexpr std::size_t segmentLength = 32;       // 4
inline constexpr std::size_t segmentOffset = 36;       // 4
inline constexpr std::size_t partCount = 40;           // 2
inline constexpr std::size_t segmentNumber = 42;       // 2
inline constexpr std::size_t segmentKind = 44;         // 1
inline constexpr std::size_t messageType = 45;         // 1, in a request
inline constexpr std::size_t autocommit = 46;          // 1, in a request
inline constexpr std::size_t commandOptions = 47;      // 1, in a request; then 8 reserved
inline constexpr std::size_t functionCode = 46;        // 2, in a reply
inline constexpr std::size_t firstPart = 56;
}  // namespace at

/// Offsets in a part.
namespace inPart {
inline constexpr std::size_t kind = 0;              // 1 byte
inline constexpr std::size_t attributes = 1;        // 1
inline constexpr std::size_t argumentCount = 2;     // 2
inline constexpr std::size_t bigArgumentCount = 4;  // 4
inline constexpr std::size_t bufferLength = 8;      // 4
inline constexpr std::size_t bufferSize = 12;       // 4
inline constexpr std::size_t data = 16;
}  // namespace inPart

inline constexpr std::size_t kPacketHeaderSize = 32;
inline constexpr std::size_t kSegmentHeaderSize = 24;
inline constexpr std::size_t kLargestVarpart = std::size_t{64} << 20;

/// The packet option which says that all after the first segment header is one LZ4 block.
inline constexpr std::uint8_t kCompressed = 2;

/// The packet option by which a request offers a reattach, and a reply asks for one.
inline constexpr std::uint8_t kReattach = 4;

inline constexpr ByteView kInfoRequest{"\xFF\xFF\xFF\xFF\x04\x00\x14\x04\x00\x01\x00\x01\x01\x01", 14};
inline constexpr ByteView kInfoReply{"\x01\x02\x03\x04\x05\x06\x07\x08", 8};

/// The room that a part's data takes.
constexpr std::size_t padded(std::size_t length) {
    return (length + 7) / 8 * 8;
}

}  // namespace testserver
