// The client's key pairs in their file: each is one object of an object store, named by the text of its id.
#pragma once

#include <optional>
#include <string_view>

#include "Crypto/Shared/Common/DynamicBuffer.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StUtils.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StoreStatus.hpp"
#include "zemt/memory.hpp"
#include "zemt/smart_ptr.hpp"
#include "zemt/string.hpp"
#include "zemt/vector.hpp"

namespace Corvane {

/// Threads and exceptions are as in `ObjectStore`, whose statuses pass through.
class KeyStore {
public:
    using KeyID = StUtils::UUIDBytes;
    enum class KeyType : std::int32_t { Unspecified = 0, KeyPair = 1 };
    enum class KeyAlgorithm : std::int32_t { Unspecified = 0, RSAOAEP2048 = 1 };

    /// What is stored of a key. It points into memory that the caller keeps.
    struct KeyFields {
        std::optional<std::string_view> name = {};
        std::optional<std::string_view> databaseName = {};
        KeyType type = KeyType::Unspecified;
        KeyAlgorithm algorithm = KeyAlgorithm::Unspecified;
        std::string_view privateValue = {};
        std::optional<std::string_view> publicValue = {};
    };

    /// A key that was read. It is wiped when it goes.
    class Key {
    public:
        Key(const KeyID& id, zemtc::allocator& allocator) noexcept : m_id(id), m_record(allocator) {}
        Key(const Key&) = delete;
        Key& operator=(const Key&) = delete;

        /// Takes a copy of a record. After a failure the key is not to be used.
        StoreStatus Load(std::string_view record);

        const KeyID& GetID() const noexcept { return m_id; }
        const KeyFields& fields() const noexcept { return m_fields; }

    private:
        KeyID m_id;
        Crypto::DynamicBuffer m_record;
        KeyFields m_fields;  ///< Point into `m_record`.
    };

    virtual ~KeyStore() = default;

    /// Chooses the file of the next `Open`. Null is "zqbkeystore.dat" in the user's profile directory.
    virtual void SetFilename(const char* name) = 0;
    /// Only a password that is not empty creates a store.
    virtual StoreStatus Open(const char* password, bool create) = 0;
    virtual void Close() noexcept = 0;

    /// A key needs a type, an algorithm and a private value. It never replaces another.
    virtual StoreStatus StoreKey(const KeyID& id, const KeyFields& fields) = 0;
    virtual StoreStatus RemoveKey(const KeyID& id) = 0;
    virtual bool KeyExists(const KeyID& id) const noexcept = 0;
    virtual StoreStatus GetKey(const KeyID& id, zemtc::smart_ptr<Key>& key, zemtc::allocator& allocator) = 0;

    // The patterns are those of `matchesWildcard`, and null for any name or none. Keys come in the store's order.
    virtual StoreStatus FindKey(KeyID& id, const char* namePattern, const char* databasePattern) = 0;
    /// Appends to `ids`.
    virtual StoreStatus FindKeys(zemtc::vector<KeyID>& ids, const char* namePattern, const char* databasePattern) = 0;

    /// Of the last failed call of the system; never null.
    virtual const char* GetSystemErrorMessage() const noexcept = 0;
};

/// Returns a key store that is not open.
zemtc::auto_ptr<KeyStore> CreateKeyStore();

// Both return "Unknown" for a number that has no name.
const char* getKeyTypeString(KeyStore::KeyType type) noexcept;
const char* getKeyAlgorithmString(KeyStore::KeyAlgorithm algorithm) noexcept;

}  // namespace Corvane
