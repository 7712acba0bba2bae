#pragma once

#include "Interfaces/Corvane/impl/CSE/store/KeyStore.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStore.hpp"

namespace Corvane {

class KeyStoreImpl final : public KeyStore {
public:
    /// Throws `zemtc::bad_alloc`.
    KeyStoreImpl() = default;
    ~KeyStoreImpl() override { Close(); }

    /// Has a closed key store use `store`, which must outlive it, in place of its own.
    void SetObjectStore(ObjectStore& store) noexcept { m_objectStore = &store; }

    void SetFilename(const char* name) override;
    StoreStatus Open(const char* password, bool create) override;
    void Close() noexcept override;
    StoreStatus StoreKey(const KeyID& id, const KeyFields& fields) override;
    StoreStatus RemoveKey(const KeyID& id) override;
    bool KeyExists(const KeyID& id) const noexcept override;
    StoreStatus GetKey(const KeyID& id, zemtc::smart_ptr<Key>& key, zemtc::allocator& allocator) override;
    StoreStatus FindKey(KeyID& id, const char* namePattern, const char* databasePattern) override;
    StoreStatus FindKeys(zemtc::vector<KeyID>& ids, const char* namePattern, const char* databasePattern) override;
    const char* GetSystemErrorMessage() const noexcept override { return m_objectStore->GetSystemErrorMessage(); }

private:
    StoreStatus collect(zemtc::vector<KeyID>& ids, std::size_t limit, const char* namePattern,
                        const char* databasePattern);
    bool matches(std::int32_t index, const char* namePattern, const char* databasePattern);

    const zemtc::auto_ptr<ObjectStore> m_ownObjectStore = CreateObjectStore();
    ObjectStore* m_objectStore = m_ownObjectStore.get();
    bool m_isOpen = false;
    std::optional<zemtc::string> m_filename;
};

}  // namespace Corvane
