// The copies of column keys: each is the key, encrypted with the public half of one key pair.
#include <algorithm>
#include <iterator>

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

constexpr const char* NO_ACCESS = "No local client keypairs have access to this key.";

}  // namespace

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
    return unwrap(wrapped, keypairID);
}

// A copy may be filed under a later version of its key pair than the one that it was made for.
zemtc::smart_ptr<CipherKey> DMLOperationHandler::unwrap(std::string_view wrapped, const UUID& keypairID) {
    const std::optional<ClientKeypairInfo> named = m_cache.getClientKeypairInfo(keypairID, m_user);
    zemtc::smart_ptr<CipherKey> key = named ? unwrap(wrapped, *named) : nullptr;
    if (key) [[likely]] {
        return key;
    }
    zemtc::vector<UUID> localIDs(m_allocator);
    if (!m_cache.getClientKeyPairIDs(localIDs, m_user) || (!named && std::ranges::count(localIDs, keypairID) != 0)) {
        throwReason({KEYPAIRS_NOT_LOADED});
    }
    if (!named) {
        m_item.diagnostics().dropOrDowngradeErrors();  // another key pair may open the copy
    }
    for (std::size_t index = 0; !key && index < localIDs.size(); ++index) {
        const std::optional<ClientKeypairInfo> other = m_cache.getClientKeypairInfo(localIDs[index], m_user);
        if (!other) {
            throwReason({KEYPAIRS_NOT_LOADED});
        }
        key = unwrap(wrapped, *other);
    }
    return key;
}

zemtc::smart_ptr<CipherKey> DMLOperationHandler::unwrap(std::string_view wrapped, const ClientKeypairInfo& pair) {
    const auto cipher = CipherFactory::getCipher(*pair.keyPair, pair.cipher, CipherModeEnum::Decrypt, m_item);
    if (!cipher) {
        throwReason({"Failed to get CKP cipher to decrypt CEK"});
    }
    std::size_t length = 0;
    Crypto::DynamicBuffer plain(cipher->allocator());
    try {
        zemtc::auto_ptr<char> output = cipher->execute(wrapped.data(), wrapped.size(), length);
        plain.takeOwnership(output.release(), length);
    } catch (const zemtc::bad_alloc&) {
        throw;
    } catch (const zemtc::exception& exception) {
        exception.mark_processed();
        return nullptr;
    }
    zemtc::allocator& lasting = ClientEncryptionKeyCache::getAllocator();
    return length == BlockIVCipher::KEY_LENGTH ? zemtc::make_smart<CipherKey>(lasting, plain.view(), lasting) : nullptr;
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
    const auto listFurther = [&] {
        zemtc::vector<UUID> stored(m_allocator);
        const bool isListed = m_cache.getClientKeyPairIDs(stored, m_user);
        std::ranges::copy_if(stored, std::back_inserter(keypairIDs),
                             [&](const UUID& each) { return std::ranges::count(keypairIDs, each) == 0; });
        return isListed;
    };
    InternalStatement call(m_state);
    if (!call.exists()) {
        return std::nullopt;
    }
    bool hasCopy = false;
    for (std::size_t next = 0;; ++next) {
        // After the last one again, since another process may have put a new key pair in the place of these.
        if (next == keypairIDs.size() && !listFurther()) {
            return std::nullopt;
        }
        if (next == keypairIDs.size()) {
            break;
        }
        const UUID keypairID = keypairIDs[next];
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
        text.id(id).words(", ").id(keypairID).words(", ?)");
        const Answer answer = ask([&] { return call.execute(text) && call.forEachRow(takeRow); });
        if (answer == Answer::None) {
            return std::nullopt;
        }
        if (answer == Answer::Refusal || wrapped.empty()) {
            continue;  // that is about this key pair
        }
        hasCopy = true;
        key.cipherKey = unwrap(wrapped, keypairID);
        if (key.cipherKey) {
            if (!m_state.connection.unsettledKeys().contains(id)) {
                m_cache.storeColumnEncryptionKeyInfo(id, key, m_user);
            }
            return key;
        }
    }
    throwReason({hasCopy ? "No key pair of the key store opens the copy of this key." : NO_ACCESS});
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
        SqlBuilder byName = sql("ALTER CLIENTSIDE ENCRYPTION COLUMN KEY ").identifier(schema, name);
        byName.words(" ADD KEYCOPY ENCRYPTED WITH KEYPAIR ").identifier(keypairName);

        const std::optional<ColumnEncryptionKeyInfo> key = retrieveColumnEncryptionKeyAndAlgorithm(id);
        if (!key) {
            return false;
        }
        const Receiver named{keypairName,
                             {},
                             {CipherFactory::getCipherAlgorithmFromString(algorithm),
                              zemtc::make_smart<RSAKeyPair>(m_allocator, publicKey, m_allocator)}};
        const auto give = [&] {
            const Answer answer = grantByID(schema, name, id, *key->cipherKey, named);
            if (answer != Answer::Refusal) {
                return answer == Answer::Given;
            }
            byName.words(" ENCRYPTED COLUMN KEYVALUE ").base64(encryptCek(*key->cipherKey, named.info));
            return execute(byName);
        };
        const auto lockAndGive = [&] { return askForLock(keypairName) != Answer::None && give(); };
        const ConnectionSettings& settings = m_state.connection.settings();
        if (settings.autocommit) {
            return inHelpfulTransaction(lockAndGive);
        }
        // In a transaction that stays open the lock would keep the receiver from a rotation for as long as that lasts.
        // Without it a rotation in between can miss the copy, which stays with the older version until the next one.
        return settings.ddlAutocommit ? lockAndGive() : give();
    });
}

// A rotation may put another version in the place of the one whose public key the server has named, and a copy that
// goes by the name alone would be filed under that.
DMLOperationHandler::Answer DMLOperationHandler::grantByID(std::string_view schema, std::string_view name,
                                                           const UUID& id, const CipherKey& key,
                                                           const Receiver& receiver) {
    constexpr int MOST_ATTEMPTS = 3;
    Receiver latest = receiver;
    for (int attempt = 0; attempt < MOST_ATTEMPTS; ++attempt) {
        const UUID refusedID = latest.id;
        if (const Answer answer = askForPublicKey(latest); answer != Answer::Given) {
            return answer;
        }
        if (latest.id == refusedID) {
            break;
        }
        const SqlBuilder text = addKeyCopyText(schema, name, id, encryptCek(key, latest.info), latest);
        if (const Answer answer = ask([&] { return execute(text); }); answer != Answer::Refusal) {
            return answer;
        }
    }
    return Answer::Refusal;
}

bool DMLOperationHandler::grantAccessColumnEncryptionKeyMultiple(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::grantAccessColumnEncryptionKeyMultiple", OF_KEYS, [&] {
        const std::string_view schema = requireString("schema_name", statement.schemaName);
        const std::string_view name = requireString("cek_name", statement.columnKeyName);
        const std::string_view keypairName = requireString("keypair_name", statement.keypairName);
        const CipherEnum algorithm =
            CipherFactory::getCipherAlgorithmFromString(requireString("algorithm_name", statement.algorithmName));
        return m_cache.checkKeystorePassword(m_user) && inTransaction(OF_KEYS, OF_KEYS, [&](TransactionScope& scope) {
                   lockClientKeypair(keypairName);
                   Receiver receiver = retrievePublicKey(keypairName, algorithm);

                   TRACE_LINE(m_item, METHOD_INFO, "Making a list of all the keypairs in the local key store");
                   zemtc::vector<UUID> localIDs(m_allocator);
                   if (!m_cache.getClientKeyPairIDs(localIDs, m_user)) {
                       throwReason({KEYPAIRS_NOT_LOADED});
                   }
                   if (!scope.createKeyIdTable(localIDs, TransactionScope::KeyKind::Keypair)) {
                       throwReason({"Failed to create temporary Key ID table."});
                   }
                   // That has committed, and so given up the lock.
                   return lockLatestVersion(receiver) && copyVersionsOfKey(schema, name, scope.keyIdTable(), receiver);
               });
    });
}

bool DMLOperationHandler::copyVersionsOfKey(std::string_view schema, std::string_view name,
                                            std::string_view keypairTable, const Receiver& receiver) {
    InternalStatement rows(m_state);
    KeyCopies copies(m_allocator);
    const auto copyRow = [&] {
        TRACE_LINE(m_item, METHOD_INFO, "Processing next result row from clientside_ENCRYPTION_COLUMN_KEYS_DEV");
        ListedCopy listed(m_allocator);
        listed.name.assign(name.data(), name.size());
        InternalStatement::readFrom("CLIENTSIDE_ENCRYPTION_KEYS_DEV", [&] {
            listed.schema = rows.getString(1, "Schema Name");
            listed.id = rows.getUUID(2, "CEK ID");
            listed.wrapped = rows.getBinary(3, "encrypted CEK");
            listed.keypairID = rows.getUUID(4, "CKP ID");
        });
        copyColumnKey(listed, receiver, copies);
        return Walk::GoOn;
    };
    SqlBuilder call = sql("CALL SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV( ").literal(keypairTable);
    call.words(",").literal(schema).words(",").literal(name).words(",?)\n");
    if (!rows.execute(call) || !rows.forEachRow(copyRow)) {
        throwReason({"Failed to get list of CEK IDs from the server."});
    }
    // A version that this store has no access to is left out.
    if (std::ranges::count(copies, KeyCopy::Made, &KeyCopy::fate) == 0) {
        throwReason({NO_ACCESS});
    }
    return true;
}

DMLOperationHandler::Receiver DMLOperationHandler::retrievePublicKey(std::string_view name, CipherEnum algorithm) {
    const TracedCall traced(streamerOf(m_item), "CSE_DMLOperationHandler::retrievePublicKey");
    Receiver receiver{name, {}, {algorithm, nullptr}};
    if (!readPublicKey(receiver)) {
        throwReason({"Failed to retrieve public key from the server"});
    }
    return receiver;
}

bool DMLOperationHandler::readPublicKey(Receiver& receiver) {
    InternalStatement call(m_state);
    bool isRead = false;
    const auto takeRow = [&] {
        InternalStatement::readFrom("CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV", [&] {
            const UUID id = call.getUUID(1, "CKP ID");
            receiver.info.keyPair =
                zemtc::make_smart<RSAKeyPair>(m_allocator, call.getString(2, "public key"), m_allocator);
            receiver.id = id;
            isRead = true;
        });
        return Walk::Stop;
    };
    SqlBuilder text = sql("CALL SYS.CLIENTSIDE_ENCRYPTION_PUBLIC_KEYVALUE_DEV('DUMMY',");
    return call.execute(text.literal(receiver.name).words(", ?)")) && call.forEachRow(takeRow) && isRead;
}

DMLOperationHandler::Answer DMLOperationHandler::askForPublicKey(Receiver& receiver) {
    return ask([&] {
        try {
            return readPublicKey(receiver);
        } catch (const zemtc::bad_alloc&) {
            throw;
        } catch (const zemtc::exception& exception) {
            exception.mark_processed();
            // Another server may describe key pairs in another way.
            if (m_state.causes.getErrorCode(0) != Error::MEMORY_ALLOCATION_FAILED) {
                m_state.causes.clear();
            }
            return false;
        }
    });
}

// ---- Copying many

bool DMLOperationHandler::copyKeysOfOlderVersions(std::string_view versionTable, const Receiver& receiver,
                                                  const FailureCodes& codes) {
    InternalStatement rows(m_state);
    KeyCopies copies(m_allocator);
    const auto copyRow = [&] {
        TRACE_LINE(m_item, METHOD_INFO, "Processing next row from CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV");
        ListedCopy listed(m_allocator);
        InternalStatement::readFrom("CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV", [&] {
            listed.schema = rows.getString(1, "Schema Name");
            listed.name = rows.getString(2, "CEK Name");
            listed.id = rows.getUUID(3, "CEK ID");
            listed.wrapped = rows.getBinary(4, "encrypted CEK");
            listed.keypairID = rows.getUUID(5, "CKP ID");
        });
        copyColumnKey(listed, receiver, copies);
        return Walk::GoOn;
    };
    const bool isWalked = attempt(codes, [&] {
        const SqlBuilder call =
            sql("CALL SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV( ").literal(versionTable).words(",'','',?)\n");
        if (!rows.execute(call) || !rows.forEachRow(copyRow)) {
            throwReason({"Call to SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV failed."});
        }
        return true;
    });
    if (std::ranges::count(copies, KeyCopy::Unopened, &KeyCopy::fate) != 0) {
        throwReason({"No keypair version found in the local store to decrypt one of the CEK copies"});
    }
    return isWalked;
}

void DMLOperationHandler::copyColumnKey(const ListedCopy& listed, const Receiver& receiver, KeyCopies& copies) {
    auto copy = std::ranges::find(copies, listed.id, &KeyCopy::columnKeyID);
    if (copy == copies.end()) {
        copies.push_back({listed.id, KeyCopy::Failed});
        copy = copies.end() - 1;
    }
    if (copy->fate == KeyCopy::Made) {
        TRACE_LINE(m_item, METHOD_INFO, "  A key copy for this CEK has already been created");
        return;
    }
    const zemtc::smart_ptr<CipherKey> key = decryptCek(listed.id, listed.wrapped, listed.keypairID);
    copy->fate = key ? KeyCopy::Failed : KeyCopy::Unopened;
    if (!key) {
        TRACE_LINE(m_item, METHOD_INFO, "Older version of keypair not found in local key store");
        return;
    }
    sendAddKeyCopyStatement(listed.schema, listed.name, listed.id, encryptCek(*key, receiver.info), receiver);
    copy->fate = KeyCopy::Made;
}

SqlBuilder DMLOperationHandler::addKeyCopyText(std::string_view schema, std::string_view name, const UUID& id,
                                               std::string_view wrapped, const Receiver& receiver) const {
    SqlBuilder text = sql("ALTER CLIENTSIDE ENCRYPTION COLUMN KEY ").identifier(schema, name);
    text.words(" ADD KEYCOPY ENCRYPTED WITH KEYPAIR ").identifier(receiver.name).words(" KEYPAIR ID ").id(receiver.id);
    return text.words(" ENCRYPTED COLUMN KEYVALUE ").base64(wrapped).words(" COLUMN KEY ID ").id(id);
}

void DMLOperationHandler::sendAddKeyCopyStatement(std::string_view schema, std::string_view name, const UUID& id,
                                                  std::string_view wrapped, const Receiver& receiver) {
    const TracedCall call(streamerOf(m_item), "CSE_DMLOperationHandler::sendAddKeyCopyStatement");
    const SqlBuilder text = addKeyCopyText(schema, name, id, wrapped, receiver);
    if (!succeeded(call.returns(execute(text) ? CORVANE_OK : CORVANE_NOT_OK))) {
        throwReason({"ADD KEY COPY statement failed"});
    }
}

}  // namespace Corvane::ClientEncryption
