#include "Interfaces/Corvane/impl/CSE/keys/ClientEncryptionKeyCache.hpp"

#include <algorithm>
#include <cstring>

#include "BasisClient/StringUtil.hpp"
#include "BasisClient/Synchronization/LockedScope.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/KeyGenerator.hpp"
#include "Interfaces/Corvane/impl/connection/item/Outcome.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/impl/never_destroyed.hpp"

namespace Corvane::ClientEncryption {
namespace {

using InterfacesCommon::TracedCall;
using SynchronizationClient::LockedScope;
using Half = KeyGenerator::PEMEncodedKeyEnum;

class OpenKeyStore {
public:
    OpenKeyStore(KeyStore& store, const KeyStoreUser& user) : m_store(store) {
        store.SetFilename(user.fileName.isNull() ? nullptr : user.fileName.buffer());
        m_status = store.Open(user.password.buffer(), /*create=*/true);
    }
    OpenKeyStore(const OpenKeyStore&) = delete;
    OpenKeyStore& operator=(const OpenKeyStore&) = delete;
    ~OpenKeyStore() { m_store.Close(); }

    StoreStatus status() const noexcept { return m_status; }

private:
    KeyStore& m_store;
    StoreStatus m_status;
};

template <class Info>
std::optional<Info> lookUp(const zemtc::map<UUID, Info>& map, const UUID& id) {
    const auto found = map.find(id);
    return found != map.end() ? std::optional(found->second) : std::nullopt;
}

}  // namespace

ClientEncryptionKeyCache& ClientEncryptionKeyCache::getInstance() {
    static zemtc::impl::never_destroyed<ClientEncryptionKeyCache> instance;
    return instance.value;
}

zemtc::allocator& ClientEncryptionKeyCache::getAllocator() noexcept {
    return clientlib_allocator();
}

ClientEncryptionKeyCache::ClientEncryptionKeyCache() : m_keystore(CreateKeyStore()), m_files(getAllocator()) {}

// ---- Files and their passwords

bool ClientEncryptionKeyCache::FileKeys::remembers(const EncodedString& given) const noexcept {
    return !password.empty() && password.secureEqual(given.buffer(), given.byteLength());
}

ClientEncryptionKeyCache::FileKeys* ClientEncryptionKeyCache::findFile(const EncodedString& fileName) noexcept {
    const auto found = std::ranges::find_if(m_files, [&](const FileKeys& keys) {
        return keys.fileName.isNull() == fileName.isNull() &&
               std::strcmp(keys.fileName.buffer(), fileName.buffer()) == 0;
    });
    return found != m_files.end() ? &*found : nullptr;
}

ClientEncryptionKeyCache::FileKeys* ClientEncryptionKeyCache::findKeys(const KeyStoreUser& user) noexcept {
    FileKeys* const keys = findFile(user.fileName);
    return keys != nullptr && keys->remembers(user.password) ? keys : nullptr;
}

// A file that opens with another password has been replaced, and its new owner has no right to the old keys.
ClientEncryptionKeyCache::FileKeys& ClientEncryptionKeyCache::rememberPassword(const KeyStoreUser& user) {
    FileKeys* keys = findFile(user.fileName);
    if (keys == nullptr) {
        m_files.emplace_back(user.fileName, getAllocator());
        keys = &m_files.back();
    }
    if (!keys->remembers(user.password)) {
        keys->columnKeys.clear();
        keys->keyPairs.clear();
        keys->password.assign(user.password.buffer(), user.password.byteLength());
    }
    return *keys;
}

/// In a forked child, a thread that exists only in its parent may have left the key store half open. Closing it could
/// then close another file, which has got the number of the store's.
void ClientEncryptionKeyCache::abandonStoreOfParent() {
    if (m_forkCount != SynchronizationClient::getForkCount()) {
        zemtc::auto_ptr<KeyStore> own = CreateKeyStore();
        m_keystore.swap(own);
        static_cast<void>(own.release());
        m_forkCount = SynchronizationClient::getForkCount();
    }
}

template <class Operation>
bool ClientEncryptionKeyCache::withKeyStore(const char* method, const KeyStoreUser& user, const Operation& operation) {
    const TracedCall call(streamerOf(user.item), method);
    const LockedScope scope(m_instanceLock);
    return succeeded(call.returns(guarded(user.item, user.item.error(), [&] {
        abandonStoreOfParent();
        const OpenKeyStore open(*m_keystore, user);
        return defaultKSErrorHandler(open.status(), user.item, "Opening of the Keystore failed.") &&
                       operation(rememberPassword(user))
                   ? CORVANE_OK
                   : CORVANE_NOT_OK;
    })));
}

bool ClientEncryptionKeyCache::checkKeystorePassword(const KeyStoreUser& user) {
    return withKeyStore("ClientEncryptionKeyCache::checkKeystorePassword", user,
                        [](FileKeys& /*keys*/) { return true; });
}

// ---- Key pairs

bool ClientEncryptionKeyCache::getClientKeyPairIDs(zemtc::vector<UUID>& ids, const KeyStoreUser& user) {
    return withKeyStore("ClientEncryptionKeyCache::getClientKeyPairIDs", user, [&](FileKeys& /*keys*/) {
        zemtc::vector<KeyStore::KeyID> found(getAllocator());
        const StoreStatus status = m_keystore->FindKeys(found, nullptr, nullptr);
        for (const KeyStore::KeyID& id : found) {
            ids.emplace_back(id);
        }
        return defaultKSErrorHandler(status, user.item, "");
    });
}

bool ClientEncryptionKeyCache::storeClientKeypairInfo(const UUID& id, std::string_view name,
                                                      std::string_view databaseName, const ClientKeypairInfo& info,
                                                      const KeyStoreUser& user) {
    ConnectionItem& item = user.item;
    return withKeyStore("ClientEncryptionKeyCache::storeClientKeypairInfo", user, [&](FileKeys& keys) {
        Crypto::DynamicBuffer publicBytes(getAllocator());
        Crypto::DynamicBuffer privateBytes(getAllocator());
        const auto decode = [&](std::string_view text, Crypto::Buffer& bytes, Half half) {
            return KeyGenerator::getRawKeyBytesFromPemEncodedKey(info.cipher, text, bytes, item, half);
        };
        if (!decode(info.keyPair->getPublicKey(), publicBytes, Half::Public) ||
            !decode(info.keyPair->getPrivateKey(), privateBytes, Half::Private)) {
            item.error().setRuntimeError(item, ErrorCode::KeyNotStored, id.getCanonicalString().data());
            return false;
        }
        const StoreStatus status = m_keystore->StoreKey(
            id.getBinaryRepresentation(), {.name = name,
                                           .databaseName = databaseName,
                                           .type = KeyStore::KeyType::KeyPair,
                                           .algorithm = CipherFactory::getKeyStoreAlgorithmFromCipher(info.cipher),
                                           .privateValue = privateBytes.view(),
                                           .publicValue = publicBytes.view()});
        if (status == StoreStatus::KeyExists) {
            item.error().setRuntimeError(item, ErrorCode::KeyAlreadyStored, id.getCanonicalString().data());
            return false;
        }
        if (!failed(status)) {
            keys.keyPairs.insert({id, info});
        }
        return keyErrorHandler(status, item, "Storing of key with UUID", id, "in the key store failed.");
    });
}

std::optional<ClientKeypairInfo> ClientEncryptionKeyCache::getClientKeypairInfo(const UUID& id,
                                                                                const KeyStoreUser& user) {
    constexpr const char* METHOD = "ClientEncryptionKeyCache::getClientKeypairInfo";
    std::optional<ClientKeypairInfo> info;
    if (const LockedScope scope(m_instanceLock); const FileKeys* const keys = findKeys(user)) {
        info = lookUp(keys->keyPairs, id);
    }
    if (info) {
        TracedCall(streamerOf(user.item), METHOD).returns(CORVANE_OK);
        return info;
    }
    const auto read = [&](FileKeys& keys) {
        zemtc::smart_ptr<KeyStore::Key> key;
        if (!keyErrorHandler(m_keystore->GetKey(id.getBinaryRepresentation(), key, getAllocator()), user.item,
                             "Failed to retrive a key with UUID", id, "from the keystore.")) {
            return false;
        }
        const KeyStore::KeyFields& fields = key->fields();
        const CipherEnum cipher = CipherFactory::getCipherAlgorithmFromKeyStoreSpec(fields.algorithm);
        Crypto::DynamicBuffer publicText(getAllocator());
        Crypto::DynamicBuffer privateText(getAllocator());
        if (!KeyGenerator::createEncodedKey(cipher, fields.publicValue.value_or(""), publicText, user.item,
                                            Half::Public) ||
            !KeyGenerator::createEncodedKey(cipher, fields.privateValue, privateText, user.item, Half::Private)) {
            return false;
        }
        info = {cipher,
                zemtc::make_smart<RSAKeyPair>(getAllocator(), publicText.view(), privateText.view(), getAllocator())};
        keys.keyPairs.insert({id, *info});
        return true;
    };
    return withKeyStore(METHOD, user, read) ? info : std::nullopt;
}

bool ClientEncryptionKeyCache::dropClientKeypairInfo(const UUID& id, const KeyStoreUser& user) {
    return withKeyStore("ClientEncryptionKeyCache::dropClientKeypairInfo", user, [&](FileKeys& keys) {
        keys.keyPairs.erase(id);
        const StoreStatus status = m_keystore->RemoveKey(id.getBinaryRepresentation());
        return status == StoreStatus::KeyNotFound ||
               keyErrorHandler(status, user.item, "Removal of key with UUID", id, "from the key store failed.");
    });
}

// ---- Column keys

void ClientEncryptionKeyCache::storeColumnEncryptionKeyInfo(const UUID& id, const ColumnEncryptionKeyInfo& info,
                                                            const KeyStoreUser& user) {
    const LockedScope scope(m_instanceLock);
    if (FileKeys* const keys = findKeys(user)) {
        keys->columnKeys.insert({id, info});
    }
}

std::optional<ColumnEncryptionKeyInfo> ClientEncryptionKeyCache::getColumnEncryptionKeyInfo(const UUID& id,
                                                                                            const KeyStoreUser& user) {
    const LockedScope scope(m_instanceLock);
    const FileKeys* const keys = findKeys(user);
    return keys != nullptr ? lookUp(keys->columnKeys, id) : std::nullopt;
}

bool ClientEncryptionKeyCache::dropColumnEncryptionKeyInfo(const UUID& id, const KeyStoreUser& user) {
    return withKeyStore("ClientEncryptionKeyCache::dropColumnEncryptionKeyInfo", user, [&](FileKeys& keys) {
        keys.columnKeys.erase(id);
        return true;
    });
}

// ---- All files

bool ClientEncryptionKeyCache::cekExistsInCache(const UUID& id) {
    const LockedScope scope(m_instanceLock);
    return std::ranges::any_of(m_files, [&](const FileKeys& keys) { return keys.columnKeys.count(id) != 0; });
}

bool ClientEncryptionKeyCache::ckpExistsInCache(const UUID& id) {
    const LockedScope scope(m_instanceLock);
    return std::ranges::any_of(m_files, [&](const FileKeys& keys) { return keys.keyPairs.count(id) != 0; });
}

void ClientEncryptionKeyCache::clearCacheKeyInfo() {
    const LockedScope scope(m_instanceLock);
    m_files.clear();
}

// ---- Errors

bool ClientEncryptionKeyCache::keyErrorHandler(StoreStatus status, ConnectionItem& item, const char* before,
                                               const UUID& id, const char* after) const {
    char message[128];
    BasisClient::snprintf(message, sizeof message, "%s '%s' %s", before, id.getCanonicalString().data(), after);
    return defaultKSErrorHandler(status, item, message);
}

bool ClientEncryptionKeyCache::defaultKSErrorHandler(StoreStatus status, ConnectionItem& item,
                                                     const char* message) const {
    if (!failed(status)) {
        return true;
    }
    const TracedCall call(streamerOf(item), "ClientEncryptionKeyCache::defaultKSErrorHandler");
    const auto record = [&](ErrorCode code, const auto&... arguments) {
        item.error().setRuntimeError(item, code, arguments...);
    };
    const auto number = static_cast<int>(status);
    using Status = StoreStatus;
    switch (status) {
    case Status::ObjectNotFound:
    case Status::KeyNotFound: record(ErrorCode::KeyNotFound, message); break;
    case Status::ReadFailed: record(ErrorCode::KeyStoreReadFailed, message); break;
    case Status::WriteFailed: record(ErrorCode::KeyStoreWriteFailed, message); break;
    case Status::OpenFailed:
    case Status::KeyStoreOpenFailed:
        record(ErrorCode::KeyStoreOpenFailed, m_keystore->GetSystemErrorMessage(), message);
        break;
    case Status::InvalidStore:
    case Status::IntegrityFailure:
    case Status::MalformedRecord:
    case Status::IncompleteRecord: record(ErrorCode::KeyStoreCorrupt, number, message); break;
    case Status::WrongPassword:
    case Status::NotEncrypted: record(ErrorCode::KeyStorePasswordWrong, message); break;
    case Status::PasswordRequired:
    case Status::PasswordRequiredToCreate: record(ErrorCode::KeyStorePasswordRequired, message); break;
    case Status::NoCryptoProvider: record(ErrorCode::CryptoProviderNotLoaded); break;
    case Status::UnsupportedVersion: record(ErrorCode::KeyStoreVersionUnknown, message); break;
    case Status::OutOfMemory: item.error().addMemoryAllocationFailed(); break;
    case Status::WeakPassword: record(ErrorCode::KeyStorePasswordWeak, message); break;
    case Status::NotOwned: record(ErrorCode::KeyStoreNotOwned, message); break;
    default: record(ErrorCode::KeyStoreUnexpectedError, number, message); break;
    }
    return succeeded(call.returns(CORVANE_NOT_OK));
}

}  // namespace Corvane::ClientEncryption
