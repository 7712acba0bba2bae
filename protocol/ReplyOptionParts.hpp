// The option parts by which a reply says what became of the statement, the session and the transaction.
#pragma once

#include <cstdint>

#include "protocol/OptionsPart.hpp"

namespace Communication::Protocol {

enum class StatementContextEnum : std::uint8_t {
    StatementSequenceInfo = 1,       ///< BSTRING; the next request gives it back.
    ServerProcessingTime = 2,        ///< BIGINT, microseconds.
    SchemaName = 3,                  ///< STRING
    FlagSet = 4,                     ///< TINYINT of `StatementContextFlag`
    QueryTimeout = 5,                ///< BIGINT, seconds.
    ClientReconnectWaitTimeout = 6,  ///< INT, seconds.
    ServerCPUTime = 7,               ///< BIGINT, microseconds.
    ServerMemoryUsage = 8,           ///< BIGINT, bytes.
};
using StatementContextPart = OptionsPart<StatementContextEnum>;

struct StatementContextFlag {
    static constexpr std::uint8_t FALLBACK_ROUTING = 1;  ///< In a reply: the statement belongs on the primary site.
    static constexpr std::uint8_t FULL_COMPILE = 2;      ///< In a PREPARE.
};

/// All are BOOLEAN but the isolation level, an INT.
enum class TransactionFlagsEnum : std::uint8_t {
    RolledBack = 0,
    Committed = 1,
    NewIsolationLevel = 2,
    DDLAutocommit = 3,
    WriteTransactionStarted = 4,
    ReadTransactionOpen = 5,
    SessionClosing = 6,
};
using TransactionFlagsPart = OptionsPart<TransactionFlagsEnum>;

enum class SQLStatementTypeEnum : std::int32_t;

enum class SQLReplyOptionsEnum : std::uint8_t {
    SQLStatementType = 1,
    ColumnEncryptionKeyName = 2,
    ColumnEncryptionKeyID = 3,
    EncryptionAlgorithmName = 4,
    ClientKeyPairName = 5,
    ClientKeyPairID = 6,
    EncodedPublicKeyValue = 7,
    PreColumnEncryptionKeyID = 8,
    NewColumnEncryptionKeyID = 9,
    TableName = 10,
    ColumnName = 11,
    HiddenColumnName = 12,
    SecondHiddenColumnName = 13,
    EncryptionType = 14,
    PrimaryKey = 15,
    SchemaName = 16,
    EncryptedServerToken = 17,
};

/// The kind of statement that has run, and the keys and names that client-side encryption needs for it. Each writer
/// appends one option as `addOption` does: the caller starts and counts the lines.
class SQLReplyOptionsPart : public MultiLineOptionsPart<SQLReplyOptionsEnum> {
    using Id = SQLReplyOptionsEnum;
    using Size = std::uint32_t;

public:
    using MultiLineOptionsPart::MultiLineOptionsPart;

    PI_Retcode addSQLStatementType(SQLStatementTypeEnum type) noexcept {
        return addIntOption(Id::SQLStatementType, static_cast<std::int32_t>(type));
    }
    PI_Retcode addEncryptionType(std::int32_t type) noexcept { return addIntOption(Id::EncryptionType, type); }

    PI_Retcode addColumnEncryptionKeyName(const char* text, Size length) noexcept {
        return addStringOption(Id::ColumnEncryptionKeyName, text, length);
    }
    PI_Retcode addEncryptionAlgorithmName(const char* text, Size length) noexcept {
        return addStringOption(Id::EncryptionAlgorithmName, text, length);
    }
    PI_Retcode addClientKeyPairName(const char* text, Size length) noexcept {
        return addStringOption(Id::ClientKeyPairName, text, length);
    }
    PI_Retcode addTableName(const char* text, Size length) noexcept {
        return addStringOption(Id::TableName, text, length);
    }
    PI_Retcode addColumnName(const char* text, Size length) noexcept {
        return addStringOption(Id::ColumnName, text, length);
    }
    PI_Retcode addHiddenColumnName(const char* text, Size length) noexcept {
        return addStringOption(Id::HiddenColumnName, text, length);
    }
    PI_Retcode addSecondHiddenColumnName(const char* text, Size length) noexcept {
        return addStringOption(Id::SecondHiddenColumnName, text, length);
    }
    PI_Retcode addPrimaryKey(const char* text, Size length) noexcept {
        return addStringOption(Id::PrimaryKey, text, length);
    }
    PI_Retcode addSchemaName(const char* text, Size length) noexcept {
        return addStringOption(Id::SchemaName, text, length);
    }

    PI_Retcode addColumnEncryptionKeyID(const char* bytes, Size length) noexcept {
        return addBinaryOption(Id::ColumnEncryptionKeyID, bytes, length);
    }
    PI_Retcode addClientKeyPairID(const char* bytes, Size length) noexcept {
        return addBinaryOption(Id::ClientKeyPairID, bytes, length);
    }
    PI_Retcode addEncodedPublicKeyValue(const char* bytes, Size length) noexcept {
        return addBinaryOption(Id::EncodedPublicKeyValue, bytes, length);
    }
    PI_Retcode addPreColumnEncryptionKeyID(const char* bytes, Size length) noexcept {
        return addBinaryOption(Id::PreColumnEncryptionKeyID, bytes, length);
    }
    PI_Retcode addNewColumnEncryptionKeyID(const char* bytes, Size length) noexcept {
        return addBinaryOption(Id::NewColumnEncryptionKeyID, bytes, length);
    }
    PI_Retcode addEncryptedServerToken(const char* bytes, Size length) noexcept {
        return addBinaryOption(Id::EncryptedServerToken, bytes, length);
    }
};

}  // namespace Communication::Protocol
