#pragma once

#include <string>
#include <vector>

#include "testserver/database.hpp"
#include "testserver/definition.hpp"

namespace testserver {

using Texts = std::vector<std::string>;

/// What a reply leaves to the client: the values of `replyOption::statementType`.
enum class ClientTask : std::int32_t {
    CreateColumnKey = 1,
    CreateKeyPair = 2,
    CreateColumnKeyValue = 3,
    CopyColumnKey = 4,
    EncryptColumns = 5,
    ReencryptColumns = 6,
    DecryptColumns = 7,
    DropKeyPair = 8,
    DropColumnKey = 9,
    AddKeyPairVersion = 11,
    Nothing = 12,
    CopyColumnKeyVersions = 13,
    AddColumnKeyVersion = 14,
    DropKeyPairVersions = 17,
    DropColumnKeyVersions = 18,
};

/// One run of a statement of the key catalogue. Each public function serves the form that key_catalogue.cpp names it
/// for, and throws `SqlError` before it has changed anything.
class KeyWork {
public:
    /// `values` are those of the form's placeholders.
    KeyWork(const Call& call, Texts values, Outcome& outcome, bool writes);

    // ---- key_work.cpp

    void askForKeyPair();
    void askForKeyPairVersion();
    void dropOldKeyPairVersions();
    void dropKeyPair();
    void addKeyPair();
    void addKeyPairVersion();
    void lockKeyPair() { versionsOfPair(m_values[0]); }

    void askForColumnKey();
    void addColumnKeyHeader();
    void askForColumnKeyValue();
    void askForCopies();
    void askForColumnKeyVersion();
    void dropColumnKey();
    void addColumnKey();
    void addColumnKeyValue();
    void addCopyOfLatest();
    void addCopyByIds();
    void addColumnKeyVersion();

    void listOneCopy();
    void listLatestPublicKey();
    void listHolders();
    void listCopiesOfKey();
    void listCopiesOfPairs();
    void listCopiesOfKeyAndPairs();

    void createPairIdTable();
    void createKeyIdTable();
    void insertId();
    void dropIdTable();

    // ---- key_work_columns.cpp

    void createTable();
    void beginTransformation();
    /// Every write locks the whole database.
    void lockTable() { declarationsOf(m_values[1]); }
    void finishTransformation();

private:
    struct Version {
        std::string id;
        std::string algorithm;
        std::string detail;  ///< Of a key pair its public key; of a column key its administrator.
    };
    using Versions = std::vector<Version>;

    /// Runs one statement of SQLite, with texts for ?1, ?2 and so on.
    std::vector<Texts> query(const std::string& sql, const Texts& parameters = {});
    void answer(ClientTask task, Options options = {});
    void answerWith(const std::vector<Column>& columns, const std::vector<Texts>& rows);
    static Option text(std::uint8_t id, const std::string& utf8);
    [[noreturn]] static void refuse(const std::string& text);

    // The latest comes first. Both refuse a name that has none.
    Versions versionsOfPair(const std::string& name);
    Versions versionsOfKey(const std::string& schema, const std::string& name);
    Versions versions(const std::string& sql, const Texts& parameters);

    void dropPairVersions(const Versions& dropped, bool isWholePair);
    void refuseKnownKey();
    Version keyWithoutValue();
    void addCopy(const std::string& keyId, const std::string& pairId, const std::string& wrapped);
    void requireVersion(const Versions& known, const std::string& id);

    /// Name and declaration of each column. Refuses a table that doesn't exist.
    std::vector<Texts> declarationsOf(const std::string& table);
    struct Clause;
    Clause readClause(const std::string& sql, std::size_t start);

    const Call& m_call;
    const Texts m_values;
    Outcome& m_outcome;
    Database& m_database;
};

/// The ids of SQL REPLY OPTIONS.
namespace replyOption {
inline constexpr std::uint8_t statementType = 1;
inline constexpr std::uint8_t columnKeyName = 2;
inline constexpr std::uint8_t columnKeyId = 3;
inline constexpr std::uint8_t algorithm = 4;
inline constexpr std::uint8_t keyPairName = 5;
inline constexpr std::uint8_t keyPairId = 6;
inline constexpr std::uint8_t publicKey = 7;
inline constexpr std::uint8_t table = 10;
inline constexpr std::uint8_t column = 11;
inline constexpr std::uint8_t hiddenColumn = 12;
inline constexpr std::uint8_t secondHiddenColumn = 13;
inline constexpr std::uint8_t primaryKey = 15;
inline constexpr std::uint8_t schema = 16;
}  // namespace replyOption

/// The part by which a reply leaves work to the client. A rule may add it to any reply.
ReplyPart sqlReplyOptions(std::int32_t statementType, Options options = {});

}  // namespace testserver
