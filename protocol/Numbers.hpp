// The numbers of the wire protocol, and the operators that write their names into traces.
#pragma once

#include <cstdint>

#include "protocol/Containers.hpp"
#include "zemt/iosfwd.hpp"

namespace Communication::Protocol {

/// The result of the writers and readers of packets, which throw nothing of their own.
enum PI_Retcode : std::int32_t {
    PI_OK = 0,
    PI_NOT_OK = 1,           ///< Refused, unreadable, or no buffer.
    PI_BUFFER_FULL = 2,      ///< No room.
    PI_TOO_MANY_PARTS = 3,   ///< The segment holds 32767 parts.
    PI_NO_DATA_FOUND = 100,  ///< No such option, or no further entry.
};

/// The byte order of a packet.
enum class EndiannessEnum : std::int32_t {
    BIG = 0,
    LITTLE = 1,  ///< The host's order, in which the client builds its packets.
};

/// The bits of the packet header's option byte.
enum class PacketOptionEnum : std::uint8_t {
    COMPRESSED = 1,
    REATTACH = 2,  ///< A request offers it, a reply asks for it.
};
using PacketOptions = SmallSetContainer<PacketOptionEnum, 7>;

/// `CMD` is a request, `RETURN` a reply, `ERROR` a reply with errors or warnings.
enum class SegmentKindEnum : std::uint8_t {
    NIL = 0,
    CMD = 1,
    RETURN = 2,
    PROCCALL = 3,
    PROCREPLY = 4,
    ERROR = 5,
};
using SegmentKind = EnumContainer<SegmentKindEnum, 6, unsigned char>;

/// What a request segment asks for.
enum class MessageTypeEnum : std::int32_t {
    NIL = 0,
    EXECUTEDIRECT = 2,
    PREPARE = 3,
    TAVEC_STREAM = 4,
    XA_START = 5,
    XA_JOIN = 6,
    XA_COMMIT = 7,
    XA_ROLLBACK = 8,
    EXECUTE_NEXT_ITAB = 9,
    EXECUTE = 13,
    READLOB = 16,
    WRITELOB = 17,
    FINDLOB = 18,  ///< Has no trace name.
    PING = 25,
    AUTHENTICATE = 65,
    CONNECT = 66,
    COMMIT = 67,
    ROLLBACK = 68,
    CLOSERESULTSET = 69,
    DROPSTATEMENTID = 70,
    FETCHNEXT = 71,
    FETCHABSOLUTE = 72,
    FETCHRELATIVE = 73,
    FETCHFIRST = 74,
    FETCHLAST = 75,
    FETCHLASTWITHROWNO = 76,
    DISCONNECT = 77,
    EXECUTE_ITAB = 78,
    FETCH_NEXT_ITAB = 79,
    INSERT_NEXT_ITAB = 80,
    BATCH_PREPARE = 81,
    DB_CONNECT_INFO = 82,
    XOPEN_XA_START = 83,
    XOPEN_XA_END = 84,
    XOPEN_XA_PREPARE = 85,
    XOPEN_XA_COMMIT = 86,
    XOPEN_XA_ROLLBACK = 87,
    XOPEN_XA_RECOVER = 88,
    XOPEN_XA_FORGET = 89,
    PREPARE_AND_EXECUTE = 90,
    INSERT_NEXT_PARAMETER = 91,
    CLEAN_POOLED_CONNECTION = 92,
    CLIENT_REATTACH = 93,
    CLIENT_PING = 94,
};
using MessageType = EnumContainer<MessageTypeEnum, 95, unsigned char>;

/// The bits of a request segment's command options.
enum class CommandOptionEnum : std::uint8_t {
    SELFETCH_OFF = 0,
    NO_RESULTSET_CLOSE = 2,
    HOLD_OVER_COMMIT = 3,
    EXECUTE_LOCALLY = 4,
    SCROLLABLE_CURSOR = 5,
    HOLD_OVER_ROLLBACK = 6,
};
using CommandOptions = SmallSetContainer<CommandOptionEnum, 7>;

/// Taken by the writers of a request segment's header, but never sent.
enum class SQLModeEnum : std::uint8_t { NIL = 0 };

/// What the server did for a request.
enum class FunctionCodeEnum : std::int32_t {
    NIL = 0,
    DDL = 1,
    INSERT = 2,
    UPDATE = 3,
    DELETE = 4,
    SELECT = 5,
    SELECT_FOR_UPDATE = 6,
    EXPLAIN = 7,
    PROCEDURE_CALL = 8,
    PROCEDURE_CALL_WITH_RESULTSET = 9,
    FETCH = 10,
    COMMIT = 11,
    ROLLBACK = 12,
    SAVEPOINT = 13,
    CONNECT = 14,
    WRITELOB = 15,
    READLOB = 16,
    PING = 17,
    DISCONNECT = 18,
    CLOSE_CURSOR = 19,
    FINDLOB = 20,
    TAVEC_STREAM = 21,
    XA_START = 22,
    XA_JOIN = 23,
    ITAB_WRITE = 24,
    XOPEN_XA_CONTROL = 25,
    XOPEN_XA_PREPARE = 26,
    XOPEN_XA_RECOVER = 27,
    PARAMETER_STREAMING = 28,
    REQUESTING_REATTACH = 29,
    CLIENT_PING_REQUESTED = 30,
};
using FunctionCode = EnumContainer<FunctionCodeEnum, 31, short>;

enum class PartKindEnum : std::uint8_t {
    NIL = 0,
    COMMAND = 3,
    RESULTSET = 5,
    ERROR = 6,
    COLUMN_RESULT = 9,
    STATEMENTID = 10,
    TRANSACTION_ID = 11,
    ROWSAFFECTED = 12,
    RESULTSETID = 13,
    TOPOLOGY_INFORMATION = 15,
    TABLE_LOCATION = 16,
    READLOB_REQUEST = 17,
    READLOB_REPLY = 18,
    ITAB_PARAMETER = 24,
    TAVEC_INPUT_STREAM = 25,
    TAVEC_OUTPUT_STREAM = 26,
    COMMANDINFO = 27,
    WRITELOB_REQUEST = 28,
    CLIENT_CONTEXT = 29,
    WRITELOB_REPLY = 30,
    PARAMETERS = 32,
    AUTHENTICATION = 33,
    SESSION_CONTEXT = 34,
    CLIENTID = 35,
    PROFILE = 38,
    STATEMENT_CONTEXT = 39,
    PARTITION_INFO = 40,
    OUTPUTPARAMETERS = 41,
    CONNECTOPTIONS = 42,
    COMMITOPTIONS = 43,
    FETCHOPTIONS = 44,
    FETCHSIZE = 45,
    PARAMETERMETADATA = 47,
    RESULTSETMETADATA = 48,
    FINDLOB_REQUEST = 49,
    FINDLOB_REPLY = 50,
    ITAB_SHARED_MEMORY = 51,
    ITAB_CHUNK_METADATA = 53,
    ITAB_METADATA = 55,
    ITAB_RESULT_CHUNK = 56,
    CLIENT_INFO = 57,
    STREAM_DATA = 58,
    OUTPUT_STREAM_RESULT = 59,
    JXR_REQUEST_METADATA = 60,
    JXR_REPLY_METADATA = 61,
    BATCH_PREPARE = 62,
    BATCH_EXECUTE = 63,
    TRANSACTION_FLAGS = 64,
    ROWSLOTIMAGE_PARAMETERMETADATA = 65,  ///< Has no trace name.
    ROWSLOTIMAGE_RESULT = 66,
    DBCONNECTINFO = 67,
    LOB_FLAGS = 68,
    RESULTSETOPTIONS = 69,
    XA_TRANSACTION_INFO = 70,
    SESSION_VARIABLE = 71,
    WORKLOAD_REPLAY_CONTEXT = 72,
    SQL_REPLY_OPTIONS = 73,
    SQL_PRINT_OPTIONS = 74,
    DROP_STATEMENT_ID = 75,
    TABLE_PARAMETER = 76,
    INCOMPLETE_PARAMETER = 77,
    CLIENT_ROUTING_INFO = 78,
    CLEAN_POOLED_CONN_OPTIONS = 79,
    SESSION_COOKIE = 80,
    SESSION_REATTACH = 81,
    CLIENT_PING = 82,
};
using PartKind = EnumContainer<PartKindEnum, 83, unsigned char>;

/// The bits of a part's attribute byte.
enum class PartAttributesEnum : std::uint8_t {
    LAST_PACKET = 0,
    NEXT_PACKET = 1,
    FIRST_PACKET = 2,
    ROW_NOT_FOUND = 3,
    RESULTSET_CLOSED = 4,
};
using PartAttributes = SmallSetContainer<PartAttributesEnum, 7>;

/// The type of a parameter, a column or an option.
enum class DataTypeCodeEnum : std::uint8_t {
    NULL_TYPE = 0,
    TINYINT = 1,
    SMALLINT = 2,
    INT = 3,
    BIGINT = 4,
    DECIMAL = 5,
    REAL = 6,
    DOUBLE = 7,
    CHAR = 8,
    VARCHAR1 = 9,
    NCHAR = 10,
    NVARCHAR = 11,
    BINARY = 12,
    VARBINARY = 13,
    DATE = 14,
    TIME = 15,
    TIMESTAMP = 16,
    TIME_TZ = 17,
    TIME_LTZ = 18,
    TIMESTAMP_TZ = 19,
    TIMESTAMP_LTZ = 20,
    INTERVAL_YM = 21,
    INTERVAL_DS = 22,
    ROWID = 23,
    UROWID = 24,
    CLOB = 25,
    NCLOB = 26,
    BLOB = 27,
    BOOLEAN = 28,
    STRING = 29,
    NSTRING = 30,
    LOCATOR = 31,
    NLOCATOR = 32,
    BSTRING = 33,
    DECIMAL_DIGIT_ARRAY = 34,
    VARCHAR2 = 35,
    TABLE = 45,
    TAVECSTREAM = 48,  ///< Has no trace name.
    TAVECSTRUCT = 49,  ///< Has no trace name.
    TEXT = 51,
    SHORTTEXT = 52,
    BINTEXT = 53,
    ALPHANUM = 55,
    LONGDATE = 61,
    SECONDDATE = 62,
    DAYDATE = 63,
    SECONDTIME = 64,
    GEOMETRY = 74,
    POINT = 75,
    FIXED16 = 76,
    TAVEC_ITAB = 77,  ///< Has no trace name.
    FIXED8 = 81,
    FIXED12 = 82,
    CIPHERTEXT = 90,  ///< A value encrypted by the client. Has no trace name.
    REAL_VECTOR = 96,
    HALF_VECTOR = 97,
};
using DataTypeCodeType = EnumContainer<DataTypeCodeEnum, 226, unsigned char>;
using DataTypeCodeSet = SetContainer<DataTypeCodeEnum, 256>;

/// The code that stands for a NULL of `type`: 128 higher.
constexpr DataTypeCodeEnum nullFormOf(DataTypeCodeEnum type) noexcept {
    return static_cast<DataTypeCodeEnum>(static_cast<unsigned>(type) | 0x80U);
}

/// The version of the value encodings that client and server agree on. Compares as a number.
enum DataFormatVersionEnum : std::int32_t {
    DATA_FORMAT_NONE = 0,
    DATA_FORMAT_1 = 1,
    DATA_FORMAT_2 = 2,
    DATA_FORMAT_3 = 3,
    DATA_FORMAT_4 = 4,
    DATA_FORMAT_5 = 5,
    DATA_FORMAT_6 = 6,
    DATA_FORMAT_7 = 7,
    DATA_FORMAT_8 = 8,
    DATA_FORMAT_9 = 9,
    DATA_FORMAT_10 = 10,
};

/// The bits of a LOB's option byte.
enum class LOBOptionsTypeEnum : std::uint8_t {
    NULL_VALUE = 0,
    DATA_INCLUDED = 1,
    LAST_DATA = 2,
};
using LOBOptions = SmallSetContainer<LOBOptionsTypeEnum, 7>;

enum class ErrorLevelEnum : std::int8_t {
    WARNING = 0,
    ERROR = 1,
    FATAL = 2,
};

/// The kind of service that a host of the topology runs.
enum class ServiceType : std::int32_t {
    OTHER = 0,
    NAME = 1,
    PREPROC = 2,
    INDEX = 3,
    STATS = 4,
    XSE = 5,
    COMPILE = 7,
    DPS = 8,
    DI = 9,
    COMPUTE = 10,
    SCRIPT = 11,
};

enum class SiteType : std::int32_t {
    NONE = 0,
    PRIMARY = 1,
    SECONDARY = 2,
};

/// A host's role in system-managed volume replication.
enum class SMVRRole : std::int32_t {
    NONE = 0,
    SOURCE = 1,
    REPLICA = 2,
};

/// What the client routes by itself. `ALL` is the other two bits together.
enum class DistributionMode : std::int32_t {
    OFF = 0,
    CONNECTION = 1,
    STATEMENT = 2,
    ALL = 3,
};

enum class PartitionMethodEnum : std::int32_t {
    NONE = 0,
    ROUNDROBIN = 1,
    HASH = 2,
};

enum class RedirectionTypeEnum : std::int32_t {
    NONE = 0,
    DISABLED = 1,
    DBNAMEBASED = 2,
    TENANTWITHAZAWARE = 3,
    SMVRREPLICA = 4,
};

// Each writes the value's name. A value without one is written as the comment shows.
zemtc::ostream& operator<<(zemtc::ostream& stream, SegmentKindEnum kind);        // INVALID
zemtc::ostream& operator<<(zemtc::ostream& stream, MessageTypeEnum type);        // INVALID(n)
zemtc::ostream& operator<<(zemtc::ostream& stream, FunctionCodeEnum code);       // INVALID(n)
zemtc::ostream& operator<<(zemtc::ostream& stream, PartKindEnum kind);           // INVALID(n)
zemtc::ostream& operator<<(zemtc::ostream& stream, ServiceType type);            // n
zemtc::ostream& operator<<(zemtc::ostream& stream, PartitionMethodEnum method);  // UNKNOWN(n)
zemtc::ostream& operator<<(zemtc::ostream& stream, RedirectionTypeEnum type);    // UNKNOWN(n)

// Each writes the names of the members as "(A|B)".
zemtc::ostream& operator<<(zemtc::ostream& stream, PartAttributes attributes);
zemtc::ostream& operator<<(zemtc::ostream& stream, CommandOptions options);

}  // namespace Communication::Protocol

namespace Corvane {

/// Writes the type's name, with "_NULL" for a NULL form, or INVALID(n).
zemtc::ostream& operator<<(zemtc::ostream& stream, Communication::Protocol::DataTypeCodeType type);

}  // namespace Corvane

namespace Communication::Protocol {
using Corvane::operator<<;  // so that it is found through its operand, like the others
}
