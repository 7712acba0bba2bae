// The numbers and places of the wire protocol, as far as this server speaks it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "testserver/bytes.hpp"

namespace testserver {

enum class MessageType : std::int16_t {
    InfoExchange = -1,  ///< Not on the wire: stands for the 14 bytes with which a connection begins.
    Ping = 25,
    Authenticate = 65,
    Connect = 66,
};

enum class SegmentKind : std::uint8_t { Request = 1, Reply = 2, Error = 5 };

enum class FunctionCode : std::int16_t { Nil = 0, Connect = 14, Ping = 17 };

enum class PartKind : std::uint8_t {
    Command = 3,
    ResultSet = 5,
    Error = 6,
    ClientContext = 29,
    Authentication = 33,
    SessionContext = 34,
    ClientId = 35,
    ConnectOptions = 42,
    DbConnectInfo = 67,
    WorkloadReplayContext = 72,
};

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

/// The packet option which says that all behind the first segment header is one LZ4 block.
inline constexpr std::uint8_t kCompressed = 2;

inline constexpr ByteView kInfoRequest{"\xFF\xFF\xFF\xFF\x04\x00\x14\x04\x00\x01\x00\x01\x01\x01", 14};
inline constexpr ByteView kInfoReply{"\x01\x02\x03\x04\x05\x06\x07\x08", 8};

/// The room that a part's data takes.
constexpr std::size_t padded(std::size_t length) {
    return (length + 7) / 8 * 8;
}

}  // namespace testserver
