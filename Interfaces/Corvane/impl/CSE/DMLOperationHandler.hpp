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
    /// A copy of a column key, as the server lists it.
    struct ListedCopy {
        explicit ListedCopy(zemtc::allocator& allocator) : schema(allocator), name(allocator), wrapped(allocator) {}

        zemtc::string schema;
        zemtc::string name;
        UUID id;
        zemtc::string wrapped;
        UUID keypairID;
    };
    /// What became of a column key of which copies were listed.
    struct KeyCopy {
        enum Fate : std::uint8_t {
            Failed,
            Unopened,  ///< No key pair of the key store opens any of them.
            Made,      ///< The receiver has its copy.
        };

        UUID columnKeyID;
        Fate fate;
    };
    using KeyCopies = zemtc::vector<KeyCopy>;

    /// How the server has answered a request that the operation can do without.
    enum class Answer : std::uint8_t {
        Given,
        Refusal,  ///< The operation goes on.
        None,     ///< The session is lost, or the transaction's writes. The causes have the errors.
    };

    static constexpr const char* KEYPAIRS_NOT_LOADED = "Failed to load keypair list from key store.";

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
    /// The same for work that doesn't depend on the transaction: a server that refuses that doesn't keep it from
    /// running. Returns whether the work is done and committed.
    bool inHelpfulTransaction(const Step& work);
    /// Runs a request, whose failures leave causes only after `Answer::None`.
    Answer ask(const Step& request);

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
    Answer askForLock(std::string_view name);
    /// Locks the key pair that `receiver` names, so that no rotation comes in between, and puts its latest version
    /// there. `receiver` stays as it is when the server refuses that. Returns false after any other failure.
    bool lockLatestVersion(Receiver& receiver);

    // ---- DMLOperationHandlerColumnKeys.cpp

    bool createColumnEncryptionKey(const KeyStatement& statement, bool hasGivenID);
    bool dropColumnEncryptionKey(const KeyStatement& statement);
    bool dropColumnEncryptionKeyMultiple(const KeyStatement& statement);
    bool createNewColumnEncryptionKeyVersion(const KeyStatement& statement);

    /// Sends the value of a new column key, with the copy that `receiver` gets. Without an `id` the key has one
    /// already.
    bool sendColumnKey(const KeyStatement& statement, const UUID* id, const CipherKey& key, Receiver receiver);
    void listColumnKeyVersions(std::string_view schema, std::string_view name, zemtc::vector<UUID>& ids);
    /// Locks the key pairs that get a copy of the new version. One that is rotated meanwhile would miss it.
    bool lockHolders(const SqlBuilder& listHolders);
    bool distributeNewVersion(std::string_view schema, std::string_view name, const UUID& id, const CipherKey& key,
                              std::string_view versionTable);

    // ---- DMLOperationHandlerCopies.cpp

    bool grantAccessColumnEncryptionKey(const KeyStatement& statement);
    bool grantAccessColumnEncryptionKeyMultiple(const KeyStatement& statement);

    /// Gives `receiver` its copy by the ids of both keys. The server may not know that form.
    Answer grantByID(std::string_view schema, std::string_view name, const UUID& id, const CipherKey& key,
                     const Receiver& receiver);
    /// The part of a grant that follows the table with the ids of the local key pairs.
    bool copyVersionsOfKey(std::string_view schema, std::string_view name, std::string_view keypairTable,
                           const Receiver& receiver);
    /// The part of a key pair's rotation that follows the announcement of its new version.
    bool copyKeysOfOlderVersions(std::string_view versionTable, const Receiver& receiver, const FailureCodes& codes);
    /// Gives `receiver` a copy, unless `copies` say that it has one, and notes there what became of it. Throws when the
    /// server doesn't take the copy.
    void copyColumnKey(const ListedCopy& listed, const Receiver& receiver, KeyCopies& copies);

    Receiver retrievePublicKey(std::string_view name, CipherEnum algorithm);
    /// Replaces id and key of `receiver` by those of the latest version. After a failure it may have left no cause.
    bool readPublicKey(Receiver& receiver);
    Answer askForPublicKey(Receiver& receiver);
    SqlBuilder addKeyCopyText(std::string_view schema, std::string_view name, const UUID& id, std::string_view wrapped,
                              const Receiver& receiver) const;
    void sendAddKeyCopyStatement(std::string_view schema, std::string_view name, const UUID& id,
                                 std::string_view wrapped, const Receiver& receiver);

    std::optional<ColumnEncryptionKeyInfo> fetchColumnKey(const UUID& id);
    zemtc::string encryptCek(const CipherKey& key, const ClientKeypairInfo& pair);
    /// Returns the column key from the cache, or else from a copy of it that is filed under that key pair. Returns null
    /// when no key pair of the store opens the copy.
    zemtc::smart_ptr<CipherKey> decryptCek(const UUID& id, std::string_view wrapped, const UUID& keypairID);
    zemtc::smart_ptr<CipherKey> unwrap(std::string_view wrapped, const UUID& keypairID);
    /// Returns null for a copy that was not made for this key pair.
    zemtc::smart_ptr<CipherKey> unwrap(std::string_view wrapped, const ClientKeypairInfo& pair);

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
