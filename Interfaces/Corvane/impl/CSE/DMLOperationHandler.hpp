// The client's share of the statements on keys and encrypted columns. The server has no keys: it answers such a
// statement with SQL reply options, and the client does the work and hands the results over in further statements.
#pragma once

#include <functional>
#include <optional>

#include "Interfaces/Corvane/impl/CSE/InternalStatement.hpp"
#include "Interfaces/Corvane/impl/CSE/KeyStatement.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/ClientEncryptionKeyCache.hpp"

namespace Corvane::ClientEncryption {

class TransactionScope;

/// Lives on the stack for one operation, under the lock of the connection. Each section below is one source file.
///
/// No failure may lose a key: a private key is on the disk before the server hears of it, and is removed only when the
/// server is known not to rely on it.
class DMLOperationHandler {
public:
    /// `item` gets the errors. It has a connection.
    explicit DMLOperationHandler(ConnectionItem& item);

    /// Does what the reply to the application's statement `sql` asks for. Returns false after recording an error.
    bool handle(const KeyStatement& statement, std::string_view sql);

    /// Returns a column key from the cache, or else from the server's copy for one of the local key pairs. Returns
    /// nothing after recording an error.
    std::optional<ColumnEncryptionKeyInfo> retrieveColumnEncryptionKeyAndAlgorithm(const UUID& id);

private:
    /// The errors that an exception becomes.
    struct FailureCodes {
        ErrorCode withReason;
        std::optional<ErrorCode> withoutReason;
        const UUID* keyID = nullptr;  ///< Stands in front of the reason, if there is one.
    };
    static constexpr FailureCodes OF_KEYS{ErrorCode::ColumnKeyEncryptionFailedWithReason,
                                          ErrorCode::ColumnKeyEncryptionFailed, nullptr};

    /// The key pair that gets a copy of a column key.
    struct Receiver {
        std::string_view name;
        UUID id;
        ClientKeypairInfo info;
    };
    struct CopySource;

    /// A step returns false after a failure that it has recorded or added to the causes. For one with a text of its own
    /// it throws that reason.
    using Step = std::function<bool()>;

    // ---- DMLOperationHandler.cpp

    /// Runs a step, and records its exception and then its causes. Throws nothing.
    bool attempt(const FailureCodes& codes, const Step& step);
    /// The same, traced as a method. A failure always leaves an error.
    bool operation(const char* method, const FailureCodes& codes, const Step& step);
    /// Runs `work` with auto-commit off, and restores that on every path. The first failure is the result.
    bool inTransaction(const FailureCodes& codes, const FailureCodes& ofRestoring,
                       const std::function<bool(TransactionScope&)>& work);

    // These throw `ERR_CORVANE_INVALID_REPLYPACKET` for an option that is missing.
    std::string_view requireString(const char* name, const zemtc::string& value) const;
    const UUID& requireID(const char* name, const zemtc::vector<UUID>& ids) const;

    SqlBuilder sql(SqlBuilder::Words start) const { return SqlBuilder(m_allocator).words(start); }
    bool execute(const SqlBuilder& text) { return InternalStatement(m_state).execute(text); }

    // ---- DMLOperationHandlerKeypairs.cpp

    bool createClientKeypair(const KeyStatement& statement);
    bool dropClientKeypair(const KeyStatement& statement);
    bool dropClientKeypairMultiple(const KeyStatement& statement);
    bool createNewClientKeypairVersion(const KeyStatement& statement);

    /// Stores a new key pair, and then completes and sends `text`, which announces it.
    bool storeAndAnnounce(const Receiver& pair, SqlBuilder text);
    void lockClientKeypair(std::string_view name);

    // ---- DMLOperationHandlerColumnKeys.cpp

    bool createColumnEncryptionKey(const KeyStatement& statement, bool hasGivenID);
    bool dropColumnEncryptionKey(const KeyStatement& statement);
    bool dropColumnEncryptionKeyMultiple(const KeyStatement& statement);
    bool createNewColumnEncryptionKeyVersion(const KeyStatement& statement);

    void listColumnKeyVersions(std::string_view schema, std::string_view name, zemtc::vector<UUID>& ids);
    bool distributeNewVersion(std::string_view schema, std::string_view name, const UUID& id, const CipherKey& key,
                              std::string_view versionTable);

    // ---- DMLOperationHandlerCopies.cpp

    bool grantAccessColumnEncryptionKey(const KeyStatement& statement);
    bool grantAccessColumnEncryptionKeyMultiple(const KeyStatement& statement);

    Receiver retrievePublicKey(std::string_view name, CipherEnum algorithm);
    /// Gives `receiver` a copy of every column key of which `call` lists a copy. Without `skipped` a copy for a key
    /// pair that the store lacks is a failure; with it, the column keys that have only such copies are left there.
    void copyColumnKeys(const SqlBuilder& call, const CopySource& source, const Receiver& receiver,
                        zemtc::vector<UUID>* skipped);
    /// The part of a key pair's rotation that follows the announcement of its new version.
    bool copyKeysOfOlderVersions(std::string_view versionTable, const Receiver& receiver, const FailureCodes& codes);
    void sendAddKeyCopyStatement(std::string_view schema, std::string_view name, const UUID& id,
                                 std::string_view wrapped, const Receiver& receiver);

    std::optional<ColumnEncryptionKeyInfo> fetchColumnKey(const UUID& id);
    zemtc::string encryptCek(const CipherKey& key, const ClientKeypairInfo& pair);
    /// Returns null, with the cache's error, when the store lacks the key pair.
    zemtc::smart_ptr<CipherKey> decryptCek(const UUID& id, std::string_view wrapped, const UUID& keypairID);
    /// Turns the copy for one key pair into that for another. Returns an empty text where `decryptCek` returns null.
    zemtc::string reencryptCek(const UUID& id, std::string_view wrapped, const UUID& keypairID,
                               const ClientKeypairInfo& receiver);
    zemtc::smart_ptr<CipherKey> unwrap(std::string_view wrapped, const ClientKeypairInfo& pair,
                                       const char* withoutCipher);

    // ---- DMLOperationHandlerColumns.cpp

    bool transformColumns(const KeyStatement& statement);

    ConnectionItem& m_item;
    zemtc::allocator& m_allocator;
    OperationState m_state;
    // Copies, as a reconnect fills the connection's settings anew.
    const EncodedString m_keyStoreFileName;
    const EncodedString m_keyStorePassword;
    const KeyStoreUser m_user{m_keyStoreFileName, m_keyStorePassword, m_item};
    ClientEncryptionKeyCache& m_cache = ClientEncryptionKeyCache::getInstance();
};

}  // namespace Corvane::ClientEncryption
