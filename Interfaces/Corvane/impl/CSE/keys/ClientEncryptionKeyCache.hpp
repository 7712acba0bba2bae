// The key material of the process: the key pairs of its key store files, and the column keys, which never reach a file.
#pragma once

#include <optional>
#include <string_view>

#include "BasisClient/Synchronization/ForkedChild.hpp"
#include "BasisClient/Synchronization/Mutex.hpp"
#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/Keys.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/UUID.hpp"
#include "Interfaces/Corvane/impl/CSE/store/KeyStore.hpp"
#include "zemt/list.hpp"
#include "zemt/map.hpp"

namespace Corvane {
class ConnectionItem;
}

namespace Corvane::ClientEncryption {

// The keys in these two must be on the cache's allocator: they outlive every connection.

struct ColumnEncryptionKeyInfo {
    CipherEnum cipher = CipherEnum::Unknown;
    zemtc::smart_ptr<CipherKey> cipherKey;
};

struct ClientKeypairInfo {
    CipherEnum cipher = CipherEnum::Unknown;
    zemtc::smart_ptr<KeyPair> keyPair;
};

/// Who asks for keys.
struct KeyStoreUser {
    const EncodedString& fileName;  ///< Null for the default file.
    const EncodedString& password;
    ConnectionItem& item;  ///< Gets the errors.
};

/// Each file name has keys of its own, which only the password that has last opened the file gives access to. They stay
/// until they are dropped, or until another password opens the file.
///
/// Any thread may use it. One lock is held for each whole operation, and the file is open only within one. An operation
/// that opens the file creates it if it is missing, and has recorded an error when it returns false or nothing.
class ClientEncryptionKeyCache {
public:
    /// The instance is never destroyed.
    static ClientEncryptionKeyCache& getInstance();
    static zemtc::allocator& getAllocator() noexcept;

    ClientEncryptionKeyCache();

    bool checkKeystorePassword(const KeyStoreUser& user);

    /// Appends the ids of all key pairs of the file, in its order.
    bool getClientKeyPairIDs(zemtc::vector<UUID>& ids, const KeyStoreUser& user);
    /// When it returns true, the key pair is on the disk.
    bool storeClientKeypairInfo(const UUID& id, std::string_view name, std::string_view databaseName,
                                const ClientKeypairInfo& info, const KeyStoreUser& user);
    /// Opens the file only for a key pair that isn't cached.
    std::optional<ClientKeypairInfo> getClientKeypairInfo(const UUID& id, const KeyStoreUser& user);
    /// A key pair that isn't there is no error.
    bool dropClientKeypairInfo(const UUID& id, const KeyStoreUser& user);

    // These two neither open the file nor record errors. A key that is cached stays. Storing throws `zemtc::bad_alloc`.
    void storeColumnEncryptionKeyInfo(const UUID& id, const ColumnEncryptionKeyInfo& info, const KeyStoreUser& user);
    std::optional<ColumnEncryptionKeyInfo> getColumnEncryptionKeyInfo(const UUID& id, const KeyStoreUser& user);
    /// Opens the file, to check the password.
    bool dropColumnEncryptionKeyInfo(const UUID& id, const KeyStoreUser& user);

    // For the keys of all files.
    bool cekExistsInCache(const UUID& id);
    bool ckpExistsInCache(const UUID& id);
    void clearCacheKeyInfo();

private:
    struct FileKeys {
        FileKeys(const EncodedString& name, zemtc::allocator& allocator)
            : fileName(name, allocator), password(allocator), columnKeys(allocator), keyPairs(allocator) {}

        bool remembers(const EncodedString& given) const noexcept;

        const EncodedString fileName;
        Crypto::DynamicBuffer password;  ///< Empty for none.
        zemtc::map<UUID, ColumnEncryptionKeyInfo> columnKeys;
        zemtc::map<UUID, ClientKeypairInfo> keyPairs;
    };

    /// Takes the lock, opens the file, and returns what `operation(keys)` returns.
    template <class Operation>
    bool withKeyStore(const char* method, const KeyStoreUser& user, const Operation& operation);

    // These need the lock.
    void abandonStoreOfParent();
    FileKeys* findFile(const EncodedString& fileName) noexcept;
    /// Returns null unless the user's password is the remembered one.
    FileKeys* findKeys(const KeyStoreUser& user) noexcept;
    FileKeys& rememberPassword(const KeyStoreUser& user);
    bool defaultKSErrorHandler(StoreStatus status, ConnectionItem& item, const char* message) const;
    /// The message is `before`, the id and `after`.
    bool keyErrorHandler(StoreStatus status, ConnectionItem& item, const char* before, const UUID& id,
                         const char* after) const;

    SynchronizationClient::Mutex m_instanceLock{"ClientEncryptionKeyCache", zemtc::quenda_component(7)};
    zemtc::auto_ptr<KeyStore> m_keystore;
    std::uint32_t m_forkCount = SynchronizationClient::getForkCount();  ///< Of the process that has made the key store.
    zemtc::list<FileKeys> m_files;
};

}  // namespace Corvane::ClientEncryption
