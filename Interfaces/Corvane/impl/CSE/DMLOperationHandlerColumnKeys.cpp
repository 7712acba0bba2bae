// Creating, dropping and rotating column keys. The server has them only wrapped for key pairs, and a new one is cached
// only after the server has taken it.
#include <algorithm>

#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"
#include "Interfaces/Corvane/impl/CSE/TransactionScope.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/KeyGenerator.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/ext/ascii.hpp"
#include "zemt/set.hpp"

namespace Corvane::ClientEncryption {
namespace {

using Walk = InternalStatement::Walk;

/// Has no key after an error.
ColumnEncryptionKeyInfo generateColumnKey(std::string_view algorithmName, ConnectionItem& item) {
    const CipherEnum algorithm = CipherFactory::getCipherAlgorithmFromString(algorithmName);
    return {algorithm, KeyGenerator::generateSymmetricKey(algorithm, ClientEncryptionKeyCache::getAllocator(), item)};
}

/// A key pair that has a copy of some version of a column key.
struct Holder {
    zemtc::string name;
    UUID id;
    ClientKeypairInfo info;
    bool isKeyAdministrator = false;
};

Holder readHolder(InternalStatement& row, ConnectionItem& item) {
    constexpr const char* SOURCE = "CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV";
    zemtc::allocator& allocator = item.getAllocator();
    TRACE_LINE(item, METHOD_INFO, "Processing next row from " << SOURCE);
    Holder holder{zemtc::string(allocator), {}, {}};
    zemtc::string algorithm(allocator);
    InternalStatement::readFrom(SOURCE, [&] {
        const UUID columnKeyID = row.getUUID(1, "CEK ID");
        holder.name = row.getString(2, "CKP Name");
        holder.id = row.getUUID(3, "CKP ID");
        algorithm = row.getString(4, "algorithm name");
        holder.info.keyPair = zemtc::make_smart<RSAKeyPair>(allocator, row.getString(5, "public key"), allocator);
        const zemtc::string isAdministrator = row.getString(6, "key admin flag");
        holder.isKeyAdministrator = zemtc::ascii::equalIgnoringCase(isAdministrator, "TRUE");
        TRACE_LINE(item, METHOD_INFO, "  CEK ID: " << columnKeyID.getHexString().data());
        TRACE_LINE(item, METHOD_INFO, "  CKP Name: " << holder.name);
        TRACE_LINE(item, METHOD_INFO, "  CKP ID: " << holder.id.getHexString().data());
        TRACE_LINE(item, METHOD_INFO, "  Algorithm: " << algorithm);
        TRACE_LINE(item, METHOD_INFO, "  Key Admin: " << isAdministrator);
    });
    holder.info.cipher = CipherFactory::getCipherAlgorithmFromString(algorithm);
    if (holder.info.cipher == CipherEnum::Unknown) {
        throwReason({"Read unrecognized Algorithm Name from ", SOURCE, ": ", algorithm});
    }
    return holder;
}

}  // namespace

bool DMLOperationHandler::createColumnEncryptionKey(const KeyStatement& statement, bool hasGivenID) {
    return operation("CSE_DMLOperationHandler::createColumnEncryptionKey", OF_KEYS, [&] {
        requireString("schema_name", statement.schemaName);
        requireString("key_name", statement.columnKeyName);
        const std::string_view keypairName = requireString("keypair_name", statement.keypairName);
        const UUID& keypairID = requireID("ckp_id_bytes", statement.keypairIDs);
        const std::string_view algorithm = requireString("algorithm_name", statement.algorithmName);
        const UUID id = hasGivenID ? requireID("cek_id_bytes", statement.columnKeyIDs) : UUIDGenerator::generateUUID();
        // A given id outlives a value that is rolled back, and then gets another. The first must not stay cached.
        if (!(hasGivenID ? m_cache.dropColumnEncryptionKeyInfo(id, m_user) : m_cache.checkKeystorePassword(m_user))) {
            return false;
        }
        const std::optional<ClientKeypairInfo> pair = m_cache.getClientKeypairInfo(keypairID, m_user);
        const ColumnEncryptionKeyInfo key = pair ? generateColumnKey(algorithm, m_item) : ColumnEncryptionKeyInfo();
        if (!pair || !key.cipherKey) {
            return false;
        }
        const auto send = [&] {
            return sendColumnKey(statement, hasGivenID ? nullptr : &id, *key.cipherKey,
                                 {keypairName, keypairID, *pair});
        };
        UnsettledKeys& unsettled = m_state.connection.unsettledKeys();
        if (hasGivenID) {
            unsettled.add(id);
        }
        // The application's own transaction must not be committed for the lock.
        if (!(m_state.connection.settings().autocommit ? inHelpfulTransaction(send) : send())) {
            return false;
        }
        if (!unsettled.contains(id)) {
            m_cache.storeColumnEncryptionKeyInfo(id, key, m_user);
        }
        return true;
    });
}

// The server files the copy under the latest version, so no rotation may come in between.
bool DMLOperationHandler::sendColumnKey(const KeyStatement& statement, const UUID* id, const CipherKey& key,
                                        Receiver receiver) {
    if (!lockLatestVersion(receiver)) {
        return false;
    }
    SqlBuilder text(m_allocator);
    if (id == nullptr) {
        text.words("ALTER CLIENTSIDE ENCRYPTION COLUMN KEY ");
        text.identifier(statement.schemaName, statement.columnKeyName);
    } else {
        text.words("CREATE CLIENTSIDE ENCRYPTION COLUMN KEY ");
        text.identifier(statement.schemaName, statement.columnKeyName);
        text.words(" ALGORITHM ").literal(statement.algorithmName);
    }
    text.words(" ENCRYPTED WITH KEYPAIR ").identifier(receiver.name);
    text.words(" ENCRYPTED COLUMN KEYVALUE ").base64(encryptCek(key, receiver.info));
    if (id != nullptr) {
        text.words(" COLUMN KEY ID ").id(*id);
    }
    return execute(text);
}

bool DMLOperationHandler::dropColumnEncryptionKey(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::dropColumnEncryptionKey", OF_KEYS, [&] {
        return m_cache.dropColumnEncryptionKeyInfo(requireID("cek_id_bytes", statement.columnKeyIDs), m_user);
    });
}

bool DMLOperationHandler::dropColumnEncryptionKeyMultiple(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::dropColumnEncryptionKeyMultiple", OF_KEYS, [&] {
        requireString("cek_name", statement.columnKeyName);
        return std::ranges::all_of(statement.columnKeyIDs, [&](const UUID& id) {
            TRACE_LINE(
                m_item, METHOD_INFO,
                "Dropped CEK with ID '" << id.getHexString().data() << "' (Name: '" << statement.columnKeyName << "')");
            return m_cache.dropColumnEncryptionKeyInfo(id, m_user);
        });
    });
}

// ---- A new version

bool DMLOperationHandler::createNewColumnEncryptionKeyVersion(const KeyStatement& statement) {
    static constexpr FailureCodes CODES{ErrorCode::ColumnKeyVersionCreationFailed, std::nullopt, nullptr};
    return operation("CSE_DMLOperationHandler::createNewColumnEncryptionKeyVersion", CODES, [&] {
        const std::string_view schema = requireString("schema_name", statement.schemaName);
        const std::string_view name = requireString("cek_name", statement.columnKeyName);
        return m_cache.checkKeystorePassword(m_user) && inTransaction(CODES, OF_KEYS, [&](TransactionScope& scope) {
                   const UUID id = UUIDGenerator::generateUUID();
                   const ColumnEncryptionKeyInfo key = generateColumnKey(statement.algorithmName, m_item);
                   if (!key.cipherKey) {
                       return false;
                   }
                   zemtc::vector<UUID> versions(m_allocator);
                   listColumnKeyVersions(schema, name, versions);
                   if (!scope.createKeyIdTable(versions, TransactionScope::KeyKind::ColumnKey)) {
                       throwReason({"Failed to create temporary Key ID table."});
                   }
                   if (!distributeNewVersion(schema, name, id, *key.cipherKey, scope.keyIdTable())) {
                       return false;
                   }
                   m_cache.storeColumnEncryptionKeyInfo(id, key, m_user);
                   return true;
               });
    });
}

void DMLOperationHandler::listColumnKeyVersions(std::string_view schema, std::string_view name,
                                                zemtc::vector<UUID>& ids) {
    InternalStatement call(m_state);
    const auto takeRow = [&] {
        TRACE_LINE(m_item, METHOD_INFO, "Processing next row from CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV");
        UUID id;
        InternalStatement::readFrom("CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV", [&] { id = call.getUUID(3, "CEK ID"); });
        TRACE_LINE(m_item, METHOD_INFO, "  CEK ID: " << id.getHexString().data());
        if (std::ranges::count(ids, id) != 0) {
            TRACE_LINE(m_item, METHOD_INFO, "  Already seen this CEK ID");
        } else {
            ids.push_back(id);
        }
        return Walk::GoOn;
    };
    SqlBuilder text = sql("CALL SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV( 'DUMMY',");
    if (!call.execute(text.literal(schema).words(",").literal(name).words(",?)")) || !call.forEachRow(takeRow)) {
        throwReason({"Call to SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV failed."});
    }
    TRACE_LINE(m_item, METHOD_INFO, "Number of active versions of the CEK: " << ids.size());
}

// In the order of their names, so that of two clients one waits for the other.
bool DMLOperationHandler::lockHolders(const SqlBuilder& listHolders) {
    InternalStatement call(m_state);
    zemtc::set<zemtc::string> names(m_allocator);
    const auto takeName = [&] {
        names.insert(readHolder(call, m_item).name);
        return Walk::GoOn;
    };
    return call.execute(listHolders) && call.forEachRow(takeName) &&
           std::ranges::all_of(names, [&](const zemtc::string& name) { return askForLock(name) != Answer::None; });
}

// Only a key administrator's copy makes a version. The second walk gives all other key pairs theirs.
bool DMLOperationHandler::distributeNewVersion(std::string_view schema, std::string_view name, const UUID& id,
                                               const CipherKey& key, std::string_view versionTable) {
    constexpr const char* CALL_FAILED = "Call to SYS.CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV failed.";
    const SqlBuilder listHolders =
        sql("CALL SYS.CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV( ").literal(versionTable).words(",'',?)");
    InternalStatement call(m_state);
    zemtc::vector<UUID> served(m_allocator);

    const auto createVersion = [&] {
        const Holder holder = readHolder(call, m_item);
        if (!holder.isKeyAdministrator) {
            TRACE_LINE(m_item, METHOD_INFO, "Not a key admin, moving to next row");
            return Walk::GoOn;
        }
        TRACE_LINE(m_item, METHOD_INFO,
                   "Creating new version of CEK '" << zemtc::string(name.data(), name.size(), m_allocator)
                                                   << "' using keypair with ID '" << holder.id.getHexString().data()
                                                   << "'");
        SqlBuilder text = sql("ALTER CLIENTSIDE ENCRYPTION COLUMN KEY ").identifier(schema, name);
        text.words(" ADD NEW VERSION ENCRYPTED WITH KEYPAIR ").identifier(holder.name);
        text.words(" KEYPAIR ID ").id(holder.id);
        text.words(" ENCRYPTED COLUMN KEYVALUE ").base64(encryptCek(key, holder.info));
        if (!execute(text.words(" COLUMN KEY ID ").id(id))) {
            throwReason({"Internal ALTER statement failed"});
        }
        served.push_back(holder.id);
        return Walk::Stop;
    };
    if (!lockHolders(listHolders) || !call.execute(listHolders) || !call.forEachRow(createVersion)) {
        throwReason({CALL_FAILED});
    }
    if (served.empty()) {
        throwReason({"Did not receive a public key from any key admin"});
    }

    const auto addCopy = [&] {
        const Holder holder = readHolder(call, m_item);
        if (std::ranges::count(served, holder.id) != 0) {
            TRACE_LINE(m_item, METHOD_INFO, "A key copy for this keypair has already been created");
            return Walk::GoOn;
        }
        TRACE_LINE(m_item, METHOD_INFO,
                   "Creating key copy for keypair with ID '" << holder.id.getHexString().data() << "'");
        sendAddKeyCopyStatement(schema, name, id, encryptCek(key, holder.info), {holder.name, holder.id, holder.info});
        served.push_back(holder.id);
        return Walk::GoOn;
    };
    TRACE_LINE(m_item, METHOD_INFO, "Restarting CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV query");
    if (!call.execute(listHolders)) {
        return false;
    }
    if (!call.forEachRow(addCopy)) {
        throwReason({CALL_FAILED});
    }
    return true;
}

}  // namespace Corvane::ClientEncryption
