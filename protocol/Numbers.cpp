#include "protocol/Numbers.hpp"

#include "protocol/NameTable.hpp"
#include "zemt/ostream.hpp"

namespace Communication::Protocol {
namespace {

// clang-format off
constexpr NamedValue<SegmentKindEnum> SEGMENT_KINDS[] = {
    {SegmentKindEnum::NIL, "NIL"},
    {SegmentKindEnum::CMD, "CMD"},
    {SegmentKindEnum::RETURN, "RETURN"},
    {SegmentKindEnum::PROCCALL, "PROCCALL"},
    {SegmentKindEnum::PROCREPLY, "PROCREPLY"},
    {SegmentKindEnum::ERROR, "ERROR"},
};

constexpr NamedValue<MessageTypeEnum> MESSAGE_TYPES[] = {
    {MessageTypeEnum::NIL, "NIL"},
    {MessageTypeEnum::EXECUTEDIRECT, "EXECUTEDIRECT"},
    {MessageTypeEnum::PREPARE, "PREPARE"},
    {MessageTypeEnum::TAVEC_STREAM, "Tavec STREAM"},
    {MessageTypeEnum::XA_START, "XA START"},
    {MessageTypeEnum::XA_JOIN, "XA JOIN"},
    {MessageTypeEnum::XA_COMMIT, "XA COMMIT"},
    {MessageTypeEnum::XA_ROLLBACK, "XA ROLLBACK"},
    {MessageTypeEnum::EXECUTE_NEXT_ITAB, "EXECUTE NEXT ITAB"},
    {MessageTypeEnum::EXECUTE, "EXECUTE"},
    {MessageTypeEnum::READLOB, "READLOB"},
    {MessageTypeEnum::WRITELOB, "WRITELOB"},
    {MessageTypeEnum::PING, "PING"},
    {MessageTypeEnum::AUTHENTICATE, "AUTHENTICATE"},
    {MessageTypeEnum::CONNECT, "CONNECT"},
    {MessageTypeEnum::COMMIT, "COMMIT"},
    {MessageTypeEnum::ROLLBACK, "ROLLBACK"},
    {MessageTypeEnum::CLOSERESULTSET, "CLOSERESULTSET"},
    {MessageTypeEnum::DROPSTATEMENTID, "DROPSTATEMENTID"},
    {MessageTypeEnum::FETCHNEXT, "FETCHNEXT"},
    {MessageTypeEnum::FETCHABSOLUTE, "FETCHABSOLUTE"},
    {MessageTypeEnum::FETCHRELATIVE, "FETCHRELATIVE"},
    {MessageTypeEnum::FETCHFIRST, "FETCHFIRST"},
    {MessageTypeEnum::FETCHLAST, "FETCHLAST"},
    {MessageTypeEnum::FETCHLASTWITHROWNO, "FETCHLASTWITHROWNO"},
    {MessageTypeEnum::DISCONNECT, "DISCONNECT"},
    {MessageTypeEnum::EXECUTE_ITAB, "EXECUTE ITAB"},
    {MessageTypeEnum::FETCH_NEXT_ITAB, "FETCH NEXT ITAB"},
    {MessageTypeEnum::INSERT_NEXT_ITAB, "INSERT NEXT ITAB"},
    {MessageTypeEnum::BATCH_PREPARE, "BATCH PREPARE"},
    {MessageTypeEnum::DB_CONNECT_INFO, "DB CONNECT INFO"},
    {MessageTypeEnum::XOPEN_XA_START, "XOPEN XA START"},
    {MessageTypeEnum::XOPEN_XA_END, "XOPEN XA END"},
    {MessageTypeEnum::XOPEN_XA_PREPARE, "XOPEN XA PREPARE"},
    {MessageTypeEnum::XOPEN_XA_COMMIT, "XOPEN XA COMMIT"},
    {MessageTypeEnum::XOPEN_XA_ROLLBACK, "XOPEN XA ROLLBACK"},
    {MessageTypeEnum::XOPEN_XA_RECOVER, "XOPEN XA RECOVER"},
    {MessageTypeEnum::XOPEN_XA_FORGET, "XOPEN XA FORGET"},
    {MessageTypeEnum::PREPARE_AND_EXECUTE, "PREPARE AND EXECUTE"},
    {MessageTypeEnum::INSERT_NEXT_PARAMETER, "INSERT NEXT PARAMETER"},
    {MessageTypeEnum::CLEAN_POOLED_CONNECTION, "CLEAN POOLED CONNECTION"},
    {MessageTypeEnum::CLIENT_REATTACH, "CLIENT REATTACH"},
    {MessageTypeEnum::CLIENT_PING, "CLIENT PING"},
};

constexpr NamedValue<FunctionCodeEnum> FUNCTION_CODES[] = {
    {FunctionCodeEnum::NIL, "NIL"},
    {FunctionCodeEnum::DDL, "DDL"},
    {FunctionCodeEnum::INSERT, "INSERT"},
    {FunctionCodeEnum::UPDATE, "UPDATE"},
    {FunctionCodeEnum::DELETE, "DELETE"},
    {FunctionCodeEnum::SELECT, "SELECT"},
    {FunctionCodeEnum::SELECT_FOR_UPDATE, "SELECT FOR UPDATE"},
    {FunctionCodeEnum::EXPLAIN, "EXPLAIN"},
    {FunctionCodeEnum::PROCEDURE_CALL, "PROCEDURE CALL"},
    {FunctionCodeEnum::PROCEDURE_CALL_WITH_RESULTSET, "PROCEDURE CALL WITH RESULTSET"},
    {FunctionCodeEnum::FETCH, "FETCH"},
    {FunctionCodeEnum::COMMIT, "COMMIT"},
    {FunctionCodeEnum::ROLLBACK, "ROLLBACK"},
    {FunctionCodeEnum::SAVEPOINT, "SAVEPOINT"},
    {FunctionCodeEnum::CONNECT, "CONNECT"},
    {FunctionCodeEnum::WRITELOB, "WRITELOB"},
    {FunctionCodeEnum::READLOB, "READLOB"},
    {FunctionCodeEnum::PING, "PING"},
    {FunctionCodeEnum::DISCONNECT, "DISCONNECT"},
    {FunctionCodeEnum::CLOSE_CURSOR, "CLOSE CURSOR"},
    {FunctionCodeEnum::FINDLOB, "FINDLOB"},
    {FunctionCodeEnum::TAVEC_STREAM, "Tavec STREAM"},
    {FunctionCodeEnum::XA_START, "XA START"},
    {FunctionCodeEnum::XA_JOIN, "XA JOIN"},
    {FunctionCodeEnum::ITAB_WRITE, "ITAB WRITE"},
    {FunctionCodeEnum::XOPEN_XA_CONTROL, "XOPEN XA CONTROL"},
    {FunctionCodeEnum::XOPEN_XA_PREPARE, "XOPEN XA PREPARE"},
    {FunctionCodeEnum::XOPEN_XA_RECOVER, "XOPEN XA RECOVER"},
    {FunctionCodeEnum::PARAMETER_STREAMING, "PARAMETER STREAMING"},
    {FunctionCodeEnum::REQUESTING_REATTACH, "REQUESTING REATTACH"},
    {FunctionCodeEnum::CLIENT_PING_REQUESTED, "CLIENT PING REQUESTED"},
};

constexpr NamedValue<PartKindEnum> PART_KINDS[] = {
    {PartKindEnum::NIL, "NIL"},
    {PartKindEnum::COMMAND, "COMMAND"},
    {PartKindEnum::RESULTSET, "RESULTSET"},
    {PartKindEnum::ERROR, "ERROR"},
    {PartKindEnum::COLUMN_RESULT, "COLUMN RESULT"},
    {PartKindEnum::STATEMENTID, "STATEMENTID"},
    {PartKindEnum::TRANSACTION_ID, "TRANSACTION ID"},
    {PartKindEnum::ROWSAFFECTED, "ROWSAFFECTED"},
    {PartKindEnum::RESULTSETID, "RESULTSETID"},
    {PartKindEnum::TOPOLOGY_INFORMATION, "TOPOLOGY INFORMATION"},
    {PartKindEnum::TABLE_LOCATION, "TABLE LOCATION"},
    {PartKindEnum::READLOB_REQUEST, "READLOB REQUEST"},
    {PartKindEnum::READLOB_REPLY, "READLOB REPLY"},
    {PartKindEnum::ITAB_PARAMETER, "ITAB PARAMETER"},
    {PartKindEnum::TAVEC_INPUT_STREAM, "Tavec INPUT STREAM"},
    {PartKindEnum::TAVEC_OUTPUT_STREAM, "Tavec OUTPUT STREAM"},
    {PartKindEnum::COMMANDINFO, "COMMANDINFO"},
    {PartKindEnum::WRITELOB_REQUEST, "WRITELOB REQUEST"},
    {PartKindEnum::CLIENT_CONTEXT, "CLIENT CONTEXT"},
    {PartKindEnum::WRITELOB_REPLY, "WRITELOB REPLY"},
    {PartKindEnum::PARAMETERS, "PARAMETERS"},
    {PartKindEnum::AUTHENTICATION, "AUTHENTICATION"},
    {PartKindEnum::SESSION_CONTEXT, "SESSION CONTEXT"},
    {PartKindEnum::CLIENTID, "CLIENTID"},
    {PartKindEnum::PROFILE, "PROFILE"},
    {PartKindEnum::STATEMENT_CONTEXT, "STATEMENT CONTEXT"},
    {PartKindEnum::PARTITION_INFO, "PARTITION INFO"},
    {PartKindEnum::OUTPUTPARAMETERS, "OUTPUTPARAMETERS"},
    {PartKindEnum::CONNECTOPTIONS, "CONNECTOPTIONS"},
    {PartKindEnum::COMMITOPTIONS, "COMMITOPTIONS"},
    {PartKindEnum::FETCHOPTIONS, "FETCHOPTIONS"},
    {PartKindEnum::FETCHSIZE, "FETCHSIZE"},
    {PartKindEnum::PARAMETERMETADATA, "PARAMETERMETADATA"},
    {PartKindEnum::RESULTSETMETADATA, "RESULTSETMETADATA"},
    {PartKindEnum::FINDLOB_REQUEST, "FINDLOB REQUEST"},
    {PartKindEnum::FINDLOB_REPLY, "FINDLOB REPLY"},
    {PartKindEnum::ITAB_SHARED_MEMORY, "ITAB SHARED MEMORY"},
    {PartKindEnum::ITAB_CHUNK_METADATA, "ITAB CHUNK METADATA"},
    {PartKindEnum::ITAB_METADATA, "ITAB METADATA"},
    {PartKindEnum::ITAB_RESULT_CHUNK, "ITAB RESULT CHUNK"},
    {PartKindEnum::CLIENT_INFO, "CLIENT INFO"},
    {PartKindEnum::STREAM_DATA, "STREAM DATA"},
    {PartKindEnum::OUTPUT_STREAM_RESULT, "OUTPUT STREAM RESULT"},
    {PartKindEnum::JXR_REQUEST_METADATA, "Jxr REQUEST METADATA"},
    {PartKindEnum::JXR_REPLY_METADATA, "Jxr REPLY METADATA"},
    {PartKindEnum::BATCH_PREPARE, "BATCH PREPARE"},
    {PartKindEnum::BATCH_EXECUTE, "BATCH EXECUTE"},
    {PartKindEnum::TRANSACTION_FLAGS, "TRANSACTION FLAGS"},
    {PartKindEnum::ROWSLOTIMAGE_RESULT, "ROWSLOTIMAGE RESULT"},
    {PartKindEnum::DBCONNECTINFO, "DBCONNECTINFO"},
    {PartKindEnum::LOB_FLAGS, "LOB FLAGS"},
    {PartKindEnum::RESULTSETOPTIONS, "RESULTSETOPTIONS"},
    {PartKindEnum::XA_TRANSACTION_INFO, "XA TRANSACTION INFO"},
    {PartKindEnum::SESSION_VARIABLE, "SESSION VARIABLE"},
    {PartKindEnum::WORKLOAD_REPLAY_CONTEXT, "WORKLOAD REPLAY CONTEXT"},
    {PartKindEnum::SQL_REPLY_OPTIONS, "SQL REPLY OPTIONS"},
    {PartKindEnum::SQL_PRINT_OPTIONS, "SQL PRINT OPTIONS"},
    {PartKindEnum::DROP_STATEMENT_ID, "DROP STATEMENT ID"},
    {PartKindEnum::TABLE_PARAMETER, "TABLE PARAMETER"},
    {PartKindEnum::INCOMPLETE_PARAMETER, "INCOMPLETE PARAMETER"},
    {PartKindEnum::CLIENT_ROUTING_INFO, "CLIENT ROUTING INFO"},
    {PartKindEnum::CLEAN_POOLED_CONN_OPTIONS, "CLEAN POOLED CONN OPTIONS"},
    {PartKindEnum::SESSION_COOKIE, "SESSION COOKIE"},
    {PartKindEnum::SESSION_REATTACH, "SESSION REATTACH"},
    {PartKindEnum::CLIENT_PING, "CLIENT PING"},
};

constexpr NamedValue<DataTypeCodeEnum> DATA_TYPES[] = {
    {DataTypeCodeEnum::NULL_TYPE, "NULL"},
    {DataTypeCodeEnum::TINYINT, "TINYINT"},
    {DataTypeCodeEnum::SMALLINT, "SMALLINT"},
    {DataTypeCodeEnum::INT, "INT"},
    {DataTypeCodeEnum::BIGINT, "BIGINT"},
    {DataTypeCodeEnum::DECIMAL, "DECIMAL"},
    {DataTypeCodeEnum::REAL, "REAL"},
    {DataTypeCodeEnum::DOUBLE, "DOUBLE"},
    {DataTypeCodeEnum::CHAR, "CHAR"},
    {DataTypeCodeEnum::VARCHAR1, "VARCHAR1"},
    {DataTypeCodeEnum::NCHAR, "NCHAR"},
    {DataTypeCodeEnum::NVARCHAR, "NVARCHAR"},
    {DataTypeCodeEnum::BINARY, "BINARY"},
    {DataTypeCodeEnum::VARBINARY, "VARBINARY"},
    {DataTypeCodeEnum::DATE, "DATE"},
    {DataTypeCodeEnum::TIME, "TIME"},
    {DataTypeCodeEnum::TIMESTAMP, "TIMESTAMP"},
    {DataTypeCodeEnum::TIME_TZ, "TIME_TZ"},
    {DataTypeCodeEnum::TIME_LTZ, "TIME_LTZ"},
    {DataTypeCodeEnum::TIMESTAMP_TZ, "TIMESTAMP_TZ"},
    {DataTypeCodeEnum::TIMESTAMP_LTZ, "TIMESTAMP_LTZ"},
    {DataTypeCodeEnum::INTERVAL_YM, "INTERVAL_YM"},
    {DataTypeCodeEnum::INTERVAL_DS, "INTERVAL_DS"},
    {DataTypeCodeEnum::ROWID, "ROWID"},
    {DataTypeCodeEnum::UROWID, "UROWID"},
    {DataTypeCodeEnum::CLOB, "CLOB"},
    {DataTypeCodeEnum::NCLOB, "NCLOB"},
    {DataTypeCodeEnum::BLOB, "BLOB"},
    {DataTypeCodeEnum::BOOLEAN, "BOOLEAN"},
    {DataTypeCodeEnum::STRING, "STRING"},
    {DataTypeCodeEnum::NSTRING, "NSTRING"},
    {DataTypeCodeEnum::LOCATOR, "LOCATOR"},
    {DataTypeCodeEnum::NLOCATOR, "NLOCATOR"},
    {DataTypeCodeEnum::BSTRING, "BSTRING"},
    {DataTypeCodeEnum::DECIMAL_DIGIT_ARRAY, "DECIMAL_DIGIT_ARRAY"},
    {DataTypeCodeEnum::VARCHAR2, "VARCHAR2"},
    {DataTypeCodeEnum::TABLE, "TABLE"},
    {DataTypeCodeEnum::TEXT, "TEXT"},
    {DataTypeCodeEnum::SHORTTEXT, "SHORTTEXT"},
    {DataTypeCodeEnum::BINTEXT, "BINTEXT"},
    {DataTypeCodeEnum::ALPHANUM, "ALPHANUM"},
    {DataTypeCodeEnum::LONGDATE, "LONGDATE"},
    {DataTypeCodeEnum::SECONDDATE, "SECONDDATE"},
    {DataTypeCodeEnum::DAYDATE, "DAYDATE"},
    {DataTypeCodeEnum::SECONDTIME, "SECONDTIME"},
    {DataTypeCodeEnum::GEOMETRY, "GEOMETRY"},
    {DataTypeCodeEnum::POINT, "POINT"},
    {DataTypeCodeEnum::FIXED16, "FIXED16"},
    {DataTypeCodeEnum::FIXED8, "FIXED8"},
    {DataTypeCodeEnum::FIXED12, "FIXED12"},
    {DataTypeCodeEnum::REAL_VECTOR, "REAL_VECTOR"},
    {DataTypeCodeEnum::HALF_VECTOR, "HALF_VECTOR"},
};

constexpr NamedValue<ServiceType> SERVICE_TYPES[] = {
    {ServiceType::OTHER, "OTHER"},
    {ServiceType::NAME, "NAME"},
    {ServiceType::PREPROC, "PREPROC"},
    {ServiceType::INDEX, "INDEX"},
    {ServiceType::STATS, "STATS"},
    {ServiceType::XSE, "XSE"},
    {ServiceType::COMPILE, "COMPILE"},
    {ServiceType::DPS, "DPS"},
    {ServiceType::DI, "DI"},
    {ServiceType::COMPUTE, "COMPUTE"},
    {ServiceType::SCRIPT, "SCRIPT"},
};

constexpr NamedValue<PartitionMethodEnum> PARTITION_METHODS[] = {
    {PartitionMethodEnum::NONE, "NONE"},
    {PartitionMethodEnum::ROUNDROBIN, "ROUNDROBIN"},
    {PartitionMethodEnum::HASH, "HASH"},
};

constexpr NamedValue<RedirectionTypeEnum> REDIRECTION_TYPES[] = {
    {RedirectionTypeEnum::NONE, "NONE"},
    {RedirectionTypeEnum::DISABLED, "DISABLED"},
    {RedirectionTypeEnum::DBNAMEBASED, "DBNAMEBASED"},
    {RedirectionTypeEnum::TENANTWITHAZAWARE, "TENANTWITHAZAWARE"},
    {RedirectionTypeEnum::SMVRREPLICA, "SMVRREPLICA"},
};

// The members of the two sets, in the order in which they are written.
constexpr NamedValue<PartAttributesEnum> PART_ATTRIBUTES[] = {
    {PartAttributesEnum::FIRST_PACKET, "FIRST_PACKET"},
    {PartAttributesEnum::NEXT_PACKET, "NEXT_PACKET"},
    {PartAttributesEnum::LAST_PACKET, "LAST_PACKET"},
    {PartAttributesEnum::RESULTSET_CLOSED, "RESULTSET_CLOSED"},
    {PartAttributesEnum::ROW_NOT_FOUND, "ROW_NOT_FOUND"},
};

constexpr NamedValue<CommandOptionEnum> COMMAND_OPTIONS[] = {
    {CommandOptionEnum::SELFETCH_OFF, "SELFETCH_OFF"},
    {CommandOptionEnum::SCROLLABLE_CURSOR, "SCROLLABLE_CURSOR"},
    {CommandOptionEnum::HOLD_OVER_COMMIT, "HOLD_OVER_COMMIT"},
    {CommandOptionEnum::HOLD_OVER_ROLLBACK, "HOLD_OVER_ROLLBACK"},
    {CommandOptionEnum::EXECUTE_LOCALLY, "EXECUTE_LOCALLY"},
    {CommandOptionEnum::NO_RESULTSET_CLOSE, "NO_RESULTSET_CLOSE"},
};
// clang-format on

/// Writes the name of `value`, or its number in parentheses after `unnamed`.
template <class Enum, std::size_t Rows>
zemtc::ostream& writeName(zemtc::ostream& stream, const NamedValue<Enum> (&table)[Rows], Enum value,
                          const char* unnamed) {
    if (const char* const name = findName(table, value)) {
        return stream << name;
    }
    return stream << unnamed << '(' << static_cast<int>(value) << ')';
}

template <class Enum, std::size_t Rows>
zemtc::ostream& writeMembers(zemtc::ostream& stream, const NamedValue<Enum> (&table)[Rows],
                             SmallSetContainer<Enum> set) {
    const char* separator = "";
    stream << '(';
    for (const NamedValue<Enum>& row : table) {
        if (set.contains(row.value)) {
            stream << separator << row.name;
            separator = "|";
        }
    }
    return stream << ')';
}

bool hasNamedNullForm(DataTypeCodeEnum type) {
    using Type = DataTypeCodeEnum;
    return type <= Type::VARCHAR2 || type == Type::FIXED16 || type == Type::FIXED8 || type == Type::FIXED12 ||
           type == Type::REAL_VECTOR || type == Type::HALF_VECTOR;
}

}  // namespace

zemtc::ostream& operator<<(zemtc::ostream& stream, SegmentKindEnum kind) {
    return stream << findName(SEGMENT_KINDS, kind, "INVALID");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, MessageTypeEnum type) {
    return writeName(stream, MESSAGE_TYPES, type, "INVALID");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, FunctionCodeEnum code) {
    return writeName(stream, FUNCTION_CODES, code, "INVALID");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, PartKindEnum kind) {
    return writeName(stream, PART_KINDS, kind, "INVALID");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, ServiceType type) {
    const char* const name = findName(SERVICE_TYPES, type);
    return name != nullptr ? stream << name : stream << static_cast<int>(type);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, PartitionMethodEnum method) {
    return writeName(stream, PARTITION_METHODS, method, "UNKNOWN");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, RedirectionTypeEnum type) {
    return writeName(stream, REDIRECTION_TYPES, type, "UNKNOWN");
}

zemtc::ostream& operator<<(zemtc::ostream& stream, PartAttributes attributes) {
    return writeMembers(stream, PART_ATTRIBUTES, attributes);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, CommandOptions options) {
    return writeMembers(stream, COMMAND_OPTIONS, options);
}

}  // namespace Communication::Protocol

zemtc::ostream& Corvane::operator<<(zemtc::ostream& stream, Communication::Protocol::DataTypeCodeType type) {
    using namespace Communication::Protocol;
    const auto base = static_cast<DataTypeCodeEnum>(type.number() & 0x7FU);
    if (type == nullFormOf(base) && hasNamedNullForm(base)) {
        return stream << findName(DATA_TYPES, base) << "_NULL";
    }
    return writeName<DataTypeCodeEnum>(stream, DATA_TYPES, type, "INVALID");
}
