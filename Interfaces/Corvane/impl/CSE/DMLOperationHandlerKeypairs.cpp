// Creating, dropping and rotating key pairs. The server has their names, ids and public halves.
#include <algorithm>

#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"
#include "Interfaces/Corvane/impl/CSE/TransactionScope.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/KeyGenerator.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::ClientEncryption {
namespace {

/// Has no key pair after an error.
ClientKeypairInfo generateKeypair(std::string_view algorithmName, ConnectionItem& item) {
    const CipherEnum algorithm = CipherFactory::getCipherAlgorithmFromString(algorithmName);
    return {algorithm,
            KeyGenerator::generateAsymmetricKeypair(algorithm, ClientEncryptionKeyCache::getAllocator(), item)};
}

}  // namespace

bool DMLOperationHandler::createClientKeypair(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::createClientKeypair", OF_KEYS, [&] {
        const std::string_view name = requireString("keypair_name", statement.keypairName);
        const std::string_view algorithm = requireString("algorithm_name", statement.algorithmName);
        if (!m_cache.checkKeystorePassword(m_user)) {
            return false;
        }
        const Receiver pair{name, UUIDGenerator::generateUUID(), generateKeypair(algorithm, m_item)};
        return pair.info.keyPair && storeAndAnnounce(pair, sql("CREATE CLIENTSIDE ENCRYPTION KEYPAIR ")
                                                               .identifier(name)
                                                               .words(" ALGORITHM ")
                                                               .literal(algorithm));
    });
}

bool DMLOperationHandler::storeAndAnnounce(const Receiver& pair, SqlBuilder text) {
    const std::string_view publicKey = pair.info.keyPair->getPublicKey();
    text.words(" ENCODED PUBLIC KEYVALUE ").literal(publicKey.substr(0, publicKey.find('\0')));
    text.words(" KEYPAIR ID ").id(pair.id);

    InternalStatement announcement(m_state);
    const std::string_view database = m_state.connection.serverIdentity().databaseName;
    if (!announcement.exists() || !m_state.checkSession() ||
        !m_cache.storeClientKeypairInfo(pair.id, pair.name, database, pair.info, m_user)) {
        return false;
    }
    if (announcement.execute(text)) {
        return true;
    }
    if (announcement.wasRefused()) {
        ConnectionItem unheard(m_allocator, m_item.getTracer(), /*warningAPIEnabled=*/false,
                               /*enhancedWarnings=*/false);
        m_cache.dropClientKeypairInfo(pair.id, {m_keyStoreFileName, m_keyStorePassword, unheard});
    }
    return false;
}

bool DMLOperationHandler::dropClientKeypair(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::dropClientKeypair", OF_KEYS, [&] {
        return m_cache.dropClientKeypairInfo(requireID("ckp_id_bytes", statement.keypairIDs), m_user);
    });
}

bool DMLOperationHandler::dropClientKeypairMultiple(const KeyStatement& statement) {
    return operation("CSE_DMLOperationHandler::dropClientKeypairMultiple", OF_KEYS, [&] {
        requireString("keypair_name", statement.keypairName);
        return std::ranges::all_of(statement.keypairIDs, [&](const UUID& id) {
            TRACE_LINE(m_item, METHOD_INFO,
                       "Dropped keypair with ID '" << id.getHexString().data() << "' (Name: '" << statement.keypairName
                                                   << "')");
            return m_cache.dropClientKeypairInfo(id, m_user);
        });
    });
}

void DMLOperationHandler::lockClientKeypair(std::string_view name) {
    const SqlBuilder quotedName = sql("").identifier(name);
    if (!execute(sql("LOCK CLIENTSIDE ENCRYPTION KEYPAIR ").part(quotedName))) {
        throwReason({"Failed to lock client keypair ", quotedName.view()});
    }
}

DMLOperationHandler::Answer DMLOperationHandler::askForLock(std::string_view name) {
    return ask([&] { return execute(sql("LOCK CLIENTSIDE ENCRYPTION KEYPAIR ").identifier(name)); });
}

bool DMLOperationHandler::lockLatestVersion(Receiver& receiver) {
    const Answer answer = askForLock(receiver.name);
    return (answer == Answer::Given ? askForPublicKey(receiver) : answer) != Answer::None;
}

bool DMLOperationHandler::createNewClientKeypairVersion(const KeyStatement& statement) {
    static constexpr FailureCodes CODES{ErrorCode::KeypairVersionCreationFailed, std::nullopt, nullptr};
    return operation("CSE_DMLOperationHandler::createNewClientKeypairVersion", CODES, [&] {
        const std::string_view name = requireString("keypair_name", statement.keypairName);
        const UUID& latestID = requireID("latest_ckp_id_bytes", statement.keypairIDs);
        const std::string_view algorithm = requireString("algorithm_name", statement.algorithmName);
        const SqlBuilder announcement =
            sql("ALTER CLIENTSIDE ENCRYPTION KEYPAIR ").identifier(name).words(" ADD NEW VERSION");
        if (!m_cache.checkKeystorePassword(m_user)) {
            return false;
        }
        if (!m_cache.getClientKeypairInfo(latestID, m_user)) {
            throwReason({"Latest version of the client keypair not found in the local keystore"});
        }
        const Receiver pair{name, UUIDGenerator::generateUUID(), generateKeypair(algorithm, m_item)};
        return pair.info.keyPair && inTransaction(CODES, CODES, [&](TransactionScope& scope) {
                   lockClientKeypair(name);
                   // Another rotation may have come in between the server's list and the lock.
                   Receiver latest = pair;
                   zemtc::vector<UUID> olderIDs = statement.keypairIDs;
                   if (askForPublicKey(latest) == Answer::None) {
                       return false;
                   }
                   if (latest.id != pair.id && std::ranges::count(olderIDs, latest.id) == 0) {
                       olderIDs.push_back(latest.id);
                   }
                   TRACE_LINE(m_item, METHOD_INFO,
                              "Creating keypair with ID " << pair.id.getHexString().data() << " as new version of "
                                                          << statement.keypairName);
                   if (!storeAndAnnounce(pair, announcement)) {
                       return false;
                   }
                   TRACE_LINE(m_item, METHOD_INFO,
                              "Number of active older versions of the keypair: " << olderIDs.size());
                   if (!scope.createKeyIdTable(olderIDs, TransactionScope::KeyKind::Keypair)) {
                       throwReason({"Failed to create temporary Key ID table."});
                   }
                   // That has committed, and so given up the lock.
                   if (askForLock(name) == Answer::None || !copyKeysOfOlderVersions(scope.keyIdTable(), pair, CODES)) {
                       return false;
                   }
                   if (!scope.commit()) {
                       throwReason({"Call to SYS.CLIENTSIDE_ENCRYPTION_COLUMN_KEYS_DEV failed."});
                   }
                   return true;
               });
    });
}

}  // namespace Corvane::ClientEncryption
