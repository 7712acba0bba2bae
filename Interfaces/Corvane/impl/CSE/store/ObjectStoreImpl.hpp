#pragma once

#include <optional>

#include "Crypto/Shared/Common/FixedSizeBuffer.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStore.hpp"
#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreFile.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StoreFormat.hpp"
#include "zemt/vector.hpp"

namespace Crypto::Provider {
class Provider;
}

namespace Corvane {

/// The object store in the format of StoreFormat.hpp. ObjectStoreImpl.cpp has the operations on objects, and
/// ObjectStoreImplFile.cpp all that reads and writes the file.
class ObjectStoreImpl : public ObjectStore {
public:
    ObjectStoreImpl() noexcept;

    /// Has a closed store use `file`, which must outlive it, in place of its own.
    void SetObjectStoreFile(ObjectStoreFile& file) noexcept { m_file = &file; }

    StoreStatus Open(const char* path, const char* password, bool create) override;
    void Close() noexcept override;

    StoreStatus AddObject(const char* name, std::span<const std::uint8_t> data, std::uint16_t type,
                          std::uint16_t flags) override;
    StoreStatus RemoveObject(const char* name) override;
    bool ObjectExists(const char* name) const noexcept override;
    StoreStatus getObject(const char* name, void* buffer, std::uint32_t& length) override;
    StoreStatus getObject(std::int32_t index, void* buffer, std::uint32_t& length) override;
    StoreStatus getObject(const char* name, Crypto::Buffer& data) override;
    StoreStatus getObject(std::int32_t index, Crypto::Buffer& data) override;
    StoreStatus getObjectType(const char* name, std::uint16_t& type) override;
    StoreStatus getObjectFlags(const char* name, std::uint16_t& flags) override;
    StoreStatus FindNextObject(std::int32_t& index, std::uint16_t type, std::uint16_t flags) override;
    StoreStatus getObjectName(std::int32_t index, char* buffer, std::uint32_t& length) override;

    bool BuildPathToDataDir(zemtc::string& path, bool create) noexcept override {
        return m_file->BuildPathToDataDir(path, create);
    }
    const char* GetSystemErrorMessage() const noexcept override { return m_file->GetSystemErrorMessage(); }

protected:
    using Block = StoreFormat::Block;

    // All that is random in a file.
    virtual Block generateStoreID();
    /// Only asked for in an encrypted store.
    virtual Block generateIV();

private:
    using IndexEntry = StoreFormat::IndexEntry;
    enum class Direction : bool { Encrypt, Decrypt };

    // ---- ObjectStoreImpl.cpp

    /// Runs `operation()` under the lock, on an index that is up to date.
    template <class Operation>
    StoreStatus locked(const Operation& operation);
    /// The same with `operation(entry)`, for the object of that name or index.
    template <class Operation>
    StoreStatus withObject(const char* name, const Operation& operation);
    template <class Operation>
    StoreStatus withObject(std::int32_t index, const Operation& operation);

    /// Returns `NO_INDEX` when no object or link has the name.
    std::int32_t findEntry(std::string_view name) const noexcept;
    StoreStatus allocateObject(std::uint32_t storedSize, std::size_t& index);
    StoreStatus allocateNewIndexPage();
    StoreStatus readObject(const IndexEntry& entry, void* buffer, std::uint32_t& length);
    StoreStatus readObject(const IndexEntry& entry, Crypto::Buffer& data);

    // ---- ObjectStoreImplFile.cpp. All need the lock.

    StoreStatus openOrCreate(const char* password, bool create);
    StoreStatus createNewStore(const char* password);
    StoreStatus openExistingStore(const char* password);
    void deriveKey(const char* password);

    StoreStatus refreshStore(StoreStatus withoutMagic);
    StoreStatus readStoreHeader(StoreStatus withoutMagic);
    bool writeStoreHeader();
    StoreStatus doRecovery();
    StoreStatus loadIndexPages();

    /// Returns the entry that says where a page lies. For page 0 it is made up from the headers.
    IndexEntry linkTo(std::size_t page) const noexcept;
    bool writeIndexPage(std::size_t page);
    StoreStatus writeIndexPageToFileWithRecovery(std::size_t page);

    StoreStatus readImage(const IndexEntry& entry, std::span<std::uint8_t> data);
    bool writeImage(const IndexEntry& entry, std::span<const std::uint8_t> data);
    /// Changes whole blocks in place.
    void applyCipher(Direction direction, const Block& iv, std::span<std::uint8_t> blocks) const;
    bool readAt(std::uint64_t offset, std::span<std::uint8_t> bytes) noexcept;
    bool writeAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) noexcept;

    bool isEncrypted() const noexcept { return (m_plainHeader.flags & StoreFormat::PlainHeader::ENCRYPTED) != 0; }
    std::uint32_t storedPageSize() const noexcept {
        return static_cast<std::uint32_t>(StoreFormat::storedSize(StoreFormat::PAGE_LENGTH, isEncrypted()));
    }

    ObjectStoreFile m_ownFile;
    ObjectStoreFile* m_file = &m_ownFile;
    bool m_isOpen = false;
    Crypto::Provider::Provider* m_provider = nullptr;  ///< Set while an encrypted store is open.
    Crypto::FixedSizeBuffer<32, true> m_key;           ///< Of both the cipher and the HMAC.

    StoreFormat::PlainHeader m_plainHeader;
    StoreFormat::StoreHeader m_storeHeader;
    zemtc::vector<IndexEntry> m_entries;  ///< Those of all pages.
    std::size_t m_entryCount = 0;         ///< In use, with links and with the free ones between.
    std::uint64_t m_nextFreeOffset = 0;
    /// The write counter at which the file had these entries. None while they are being changed.
    std::optional<std::uint32_t> m_loadedCounter;
};

}  // namespace Corvane
