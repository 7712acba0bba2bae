// The copies of column keys: each is the key, encrypted with the public half of one key pair.
#include <algorithm>

#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"
#include "Interfaces/Corvane/impl/CSE/TransactionScope.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/BlockIVCipher.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::ClientEncryption {
namespace {

using InterfacesCommon::TracedCall;
using Walk = InternalStatement::Walk;

/// The connection on which this thread is fetching a column key.
constinit thread_local const Connection* t_retrievingConnection = nullptr;

struct Retrieval {
    explicit Retrieval(const Connection& connection) noexcept
        : outer(std::exchange(t_retrievingConnection, &connection)) {}
    Retrieval(const Retrieval&) = delete;
    Retrieval& operator=(const Retrieval&) = delete;
    ~Retrieval() { t_retrievingConnection = outer; }

    const Connection* const outer;
};

}  // namespace

/// How one form of the call of CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV lists copies, and the texts of its caller.
struct DMLOperationHandler::CopySource {
    /// Without a name the rows have it, between the schema and the key's id, copy and key pair's id.
    std::optional<std::string_view> columnKeyName;
    const char* procedure;
    const char* callFailed;
    const char* nextRowLine;
    const char* alreadyCopiedLine;
};

// ---- Wrapping

zemtc::string DMLOperationHandler::encryptCek(const CipherKey& key, const ClientKeypairInfo& pair) {
    const TracedCall call(streamerOf(m_item), "CSE_DMLOperationHandler::encryptCek");
    const auto cipher = CipherFactory::getCipher(*pair.keyPair, pair.cipher, CipherModeEnum::Encrypt, m_item);
    if (!cipher) {
        throwReason({"Failed to get CKP cipher to reencrypt CEK"});
    }
    std::size_t length = 0;
    const zemtc::auto_ptr<char> wrapped = cipher->execute(key.bytes().data(), key.bytes().size(), length);
    return {wrapped.get(), length, m_allocator};
}

zemtc::smart_ptr<CipherKey> DMLOperationHandler::decryptCek(const UUID& id, std::string_view wrapped,
                                                            const UUID& keypairID) {
    const TracedCall call(streamerOf(m_item), "CSE_DMLOperationHandler::decryptCek");
    if (const auto cached = m_cache.getColumnEncryptionKeyInfo(id, m_user)) {
        TRACE_LINE(m_item, METHOD_INFO, "Found decrypted CEK in the cache");
        return cached->cipherKey;
    }
    const std::optional<ClientKeypairInfo> pair = m_cache.getClientKeypairInfo(keypairID, m_user);
    return pair ? unwrap(wrapped, *pair, "Failed to get CKP cipher to decrypt CEK") : nullptr;
}

zemtc::string DMLOperationHandler::reencryptCek(const UUID& id, std::string_view wrapped, const UUID& keypairID,
                                                const ClientKeypairInfo& receiver) {
    const TracedCall call(streamerOf(m_item), "CSE_DMLOperationHandler::reencryptCek");
    const zemtc::smart_ptr<CipherKey> key = decryptCek(id, wrapped, keypairID);
    return key ? encryptCek(*key, receiver) : zemtc::string(m_allocator);
}

zemtc::smart_ptr<CipherKey> DMLOperationHandler::unwrap(std::string_view wrapped, const ClientKeypairInfo& pair,
                                                        const char* withoutCipher) {
    const auto cipher = CipherFactory::getCipher(*pair.keyPair, pair.cipher, CipherModeEnum::Decrypt, m_item);
    if (!cipher) {
        throwReason({withoutCipher});
    }
    std::size_t length = 0;
    zemtc::auto_ptr<char> output = cipher->execute(wrapped.data(), wrapped.size(), length);
    Crypto::DynamicBuffer plain(cipher->allocator());
    plain.takeOwnership(output.release(), length);
    if (length != BlockIVCipher::KEY_LENGTH) {
        zemtc::raise(CORVANE__ERR_CORVANE_CSE_DATA_ENCRYPTION_DECRYPTION_FAILED_INVALID_KEY());
    }
    zemtc::allocator& lasting = ClientEncryptionKeyCache::getAllocator();
    return zemtc::make_smart<CipherKey>(lasting, plain.view(), lasting);
}

// ---- Retrieving

std::optional<ColumnEncryptionKeyInfo> DMLOperationHandler::retrieveColumnEncryptionKeyAndAlgorithm(const UUID& id) {
    const FailureCodes codes{ErrorCode::ColumnKeyNotRetrievedWithReason, std::nullopt, &id};
    const Retrieval retrieval(m_state.connection);
    std::optional<ColumnEncryptionKeyInfo> key;
    operation("CSE_DMLOperationHandler::retrieveColumnEncryptionKeyAndAlgorithm", codes, [&] {
        key = m_cache.getColumnEncryptionKeyInfo(id, m_user);
        if (!key && retrieval.outer == &m_state.connection) {
            // The server has called the procedure's own result encrypted, and could go on so for ever.
            m_item.error().setRuntimeError(m_item, ErrorCode::ColumnKeyNotRetrieved, id.getCanonicalString().data());
        } else if (!key) {
            key = fetchColumnKey(id);
        }
        return key.has_value();
    });
    return key;
}

std::optional<ColumnEncryptionKeyInfo> DMLOperationHandler::fetchColumnKey(const UUID& id) {
    zemtc::vector<UUID> keypairIDs(m_allocator);
    InternalStatement call(m_state);
    if (!call.exists() || !m_cache.getClientKeyPairIDs(keypairIDs, m_user)) {
        return std::nullopt;
    }
    const Transaction& transaction = m_state.connection.transaction();
    const bool hadWrites = transaction.isWriteTransaction();
    for (const UUID& keypairID : keypairIDs) {
        ColumnEncryptionKeyInfo key;
        zemtc::string wrapped(m_allocator);
        const auto takeRow = [&] {
            key.cipher = CipherFactory::getCipherAlgorithmFromString(call.getString(1, "algorithm name"));
            if (key.cipher != CipherEnum::AES256CBC && key.cipher != CipherEnum::ARIA256CBC) {
                throwReason({"Unknown CEK cipher algorithm."});
            }
            wrapped = call.getBinary(2, "encrypted CEK bytes");
            return Walk::Stop;
        };
        SqlBuilder text = sql("CALL SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYVALUE_DEV(");
        if (!call.execute(text.id(id).words(", ").id(keypairID).words(", ?)")) || !call.forEachRow(takeRow)) {
            // The server's refusal is about this key pair. The application must hear of any other failure, and
            // of one that has cost it its writes.
            if (m_state.causes.getErrorCode(0) <= 0 || (hadWrites && !transaction.isWriteTransaction())) {
                return std::nullopt;
            }
            m_state.causes.clear();
        } else if (!wrapped.empty()) {
            const std::optional<ClientKeypairInfo> pair = m_cache.getClientKeypairInfo(keypairID, m_user);
            if (!pair) {
                return std::nullopt;
            }
            key.cipherKey = unwrap(wrapped, *pair, "Unable to get CKP cipher");
            m_cache.storeColumnEncryptionKeyInfo(id, key, m_user);
            return key;
        }
    }
    throwReason({"No local client keypairs have access to this key."});
}

// ---- Granting

bool DMLOperationHandler::grantAccessColumnEncryptionKey(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::grantAccessColumnEncryptionKey", OF_KEYS, [&] {
        const std::string_view keypairName = requireString("keypair_name", statement.keypairName);
        const UUID& id = requireID("key_id_bytes", statement.columnKeyIDs);
        const std::string_view schema = requireString("schema_name", statement.schemaName);
        const std::string_view name = requireString("key_name", statement.columnKeyName);
        const std::string_view publicKey = requireString("pem_encoded_publickey", statement.publicKey);
        const std::string_view algorithm = requireString("algorithm_name", statement.algorithmName);
        SqlBuilder text = sql("ALTER CLIENTSIDE ENCRYPTION COLUMN KEY ").identifier(schema, name);
        text.words(" ADD KEYCOPY ENCRYPTED WITH KEYPAIR ").identifier(keypairName);

        const std::optional<ColumnEncryptionKeyInfo> key = retrieveColumnEncryptionKeyAndAlgorithm(id);
        if (!key) {
            return false;
        }
        const ClientKeypairInfo receiver{CipherFactory::getCipherAlgorithmFromString(algorithm),
                                         zemtc::make_smart<RSAKeyPair>(m_allocator, publicKey, m_allocator)};
        return execute(text.words(" ENCRYPTED COLUMN KEYVALUE ").base64(encryptCek(*key->cipherKey, receiver)));
    });
}

bool DMLOperationHandler::grantAccessColumnEncryptionKeyMultiple(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::grantAccessColumnEncryptionKeyMultiple", OF_KEYS, [&] {
        const std::string_view schema = requireString("schema_name", statement.schemaName);
        const std::string_view name = requireString("cek_name", statement.columnKeyName);
        const std::string_view keypairName = requireString("keypair_name", statement.keypairName);
        const CipherEnum algorithm =
            CipherFactory::getCipherAlgorithmFromString(requireString("algorithm_name", statement.algorithmName));
        const CopySource source{name, "CLIENTSIDE_ENCRYPTION_KEYS_DEV",
                                "Failed to get list of CEK IDs from the server.",
                                "Processing next result row from clientside_ENCRYPTION_COLUMN_KEYS_DEV",
                                "  A key copy for this CEK has already been created"};
        return m_cache.checkKeystorePassword(m_user) && inTransaction(OF_KEYS, OF_KEYS, [&](TransactionScope& scope) {
                   lockClientKeypair(keypairName);
                   const Receiver receiver = retrievePublicKey(keypairName, algorithm);

                   TRACE_LINE(m_item, METHOD_INFO, "Making a list of all the keypairs in the local key store");
                   zemtc::vector<UUID> localIDs(m_allocator);
                   if (!m_cache.getClientKeyPairIDs(localIDs, m_user)) {
                       throwReason({"Failed to load keypair list from key store."});
                   }
                   if (!scope.createKeyIdTable(localIDs, TransactionScope::KeyKind::Keypair)) {
                       throwReason({"Failed to create temporary Key ID table."});
                   }
                   SqlBuilder call =
                       sql("CALL SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV( ").literal(scope.keyIdTable());
                   call.words(",").literal(schema).words(",").literal(name).words(",?)\n");
                   copyColumnKeys(call, source, receiver, /*skipped=*/nullptr);
                   return true;
               });
    });
}

DMLOperationHandler::Receiver DMLOperationHandler::retrievePublicKey(std::string_view name, CipherEnum algorithm) {
    const TracedCall traced(streamerOf(m_item), "CSE_DMLOperationHandler::retrievePublicKey");
    InternalStatement call(m_state);
    Receiver receiver{name, {}, {algorithm, nullptr}};
    const auto takeRow = [&] {
        InternalStatement::readFrom("CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV", [&] {
            receiver.id = call.getUUID(1, "CKP ID");
            receiver.info.keyPair =
                zemtc::make_smart<RSAKeyPair>(m_allocator, call.getString(2, "public key"), m_allocator);
        });
        return Walk::Stop;
    };
    if (!call.execute(sql("CALL SYS.CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV('DUMMY',").literal(name).words(", ?)")) ||
        !call.forEachRow(takeRow) || !receiver.info.keyPair) {
        throwReason({"Failed to retrieve public key from the server"});
    }
    return receiver;
}

// ---- Copying many

bool DMLOperationHandler::copyKeysOfOlderVersions(std::string_view versionTable, const Receiver& receiver,
                                                  const FailureCodes& codes) {
    static constexpr CopySource SOURCE{std::nullopt, "CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV",
                                       "Call to SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV failed.",
                                       "Processing next row from CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV",
                                       "A key copy for this CEK has already been created"};
    zemtc::vector<UUID> skipped(m_allocator);
    const bool hasCopied = attempt(codes, [&] {
        copyColumnKeys(
            sql("CALL SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV( ").literal(versionTable).words(",'','',?)\n"), SOURCE,
            receiver, &skipped);
        return true;
    });
    if (!skipped.empty()) {
        throwReason({"No keypair version found in the local store to decrypt one of the CEK copies"});
    }
    return hasCopied;
}

void DMLOperationHandler::copyColumnKeys(const SqlBuilder& call, const CopySource& source, const Receiver& receiver,
                                         zemtc::vector<UUID>* skipped) {
    InternalStatement rows(m_state);
    zemtc::vector<UUID> copied(m_allocator);
    const auto copyRow = [&] {
        TRACE_LINE(m_item, METHOD_INFO, source.nextRowLine);
        zemtc::string schema(m_allocator);
        zemtc::string name(m_allocator);
        zemtc::string wrapped(m_allocator);
        UUID id;
        UUID keypairID;
        InternalStatement::readFrom(source.procedure, [&] {
            std::int32_t column = 0;
            schema = rows.getString(++column, "Schema Name");
            if (!source.columnKeyName) {
                name = rows.getString(++column, "CEK Name");
            }
            id = rows.getUUID(++column, "CEK ID");
            wrapped = rows.getBinary(++column, "encrypted CEK");
            keypairID = rows.getUUID(++column, "CKP ID");
        });
        if (std::ranges::count(copied, id) != 0) {
            TRACE_LINE(m_item, METHOD_INFO, source.alreadyCopiedLine);
            return Walk::GoOn;
        }

        const zemtc::string copy = reencryptCek(id, wrapped, keypairID, receiver.info);
        if (copy.empty() && skipped == nullptr) {
            throwReason({"Key pair with ID '", keypairID.getHexString().data(), "' not found in local keystore"});
        }
        const bool wasSkipped = skipped != nullptr && std::ranges::count(*skipped, id) != 0;
        if (copy.empty()) {
            TRACE_LINE(m_item, METHOD_INFO, "Older version of keypair not found in local key store");
            m_item.diagnostics().downgradeToWarnings(false);
            if (!wasSkipped) {
                skipped->push_back(id);
            }
            return Walk::GoOn;
        }
        sendAddKeyCopyStatement(schema, source.columnKeyName.value_or(name), id, copy, receiver);
        copied.push_back(id);
        if (wasSkipped) {
            TRACE_LINE(m_item, METHOD_INFO,
                       "Removing CEK with UUID " << id.getHexString().data() << " from the list of skipped CEKs");
            skipped->erase(std::ranges::find(*skipped, id));
        }
        return Walk::GoOn;
    };
    if (!rows.execute(call) || !rows.forEachRow(copyRow)) {
        throwReason({source.callFailed});
    }
}

void DMLOperationHandler::sendAddKeyCopyStatement(std::string_view schema, std::string_view name, const UUID& id,
                                                  std::string_view wrapped, const Receiver& receiver) {
    const TracedCall call(streamerOf(m_item), "CSE_DMLOperationHandler::sendAddKeyCopyStatement");
    SqlBuilder text = sql("ALTER CLIENTSIDE ENCRYPTION COLUMN KEY ").identifier(schema, name);
    text.words(" ADD KEYCOPY ENCRYPTED WITH KEYPAIR ").identifier(receiver.name).words(" KEYPAIR ID ").id(receiver.id);
    text.words(" ENCRYPTED COLUMN KEYVALUE ").base64(wrapped).words(" COLUMN KEY ID ").id(id);
    if (!succeeded(call.returns(execute(text) ? CORVANE_OK : CORVANE_NOT_OK))) {
        throwReason({"ADD KEY COPY statement failed"});
    }
}

}  // namespace Corvane::ClientEncryption
