#include "Interfaces/Corvane/impl/CSE/store/ObjectStoreImpl.hpp"

#include <algorithm>

#include "BasisClient/StringUtil.hpp"
#include "Interfaces/Corvane/impl/CSE/ciphers/CryptoLibrary.hpp"
#include "Interfaces/Corvane/impl/CSE/store/StUtils.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "zemt/ext/ascii.hpp"

namespace Corvane {

using StoreFormat::ENTRIES_PER_PAGE;
using Kind = StoreFormat::IndexEntry::Kind;

zemtc::auto_ptr<ObjectStore> CreateObjectStore() {
    return zemtc::make_auto<ObjectStoreImpl>(clientlib_allocator());
}

ObjectStoreImpl::ObjectStoreImpl() noexcept : m_entries(clientlib_allocator()) {}

// ---- Opening

StoreStatus ObjectStoreImpl::Open(const char* path, const char* password, bool create) {
    if (m_isOpen) {
        return StoreStatus::AlreadyOpen;
    }
    if (path == nullptr) {
        return StoreStatus::InvalidArgument;
    }
    Close();
    try {
        m_provider = password != nullptr ? &ClientEncryption::requireCryptoLibrary() : nullptr;
    } catch (const zemtc::exception& exception) {
        exception.mark_processed();
        return StoreStatus::NoCryptoProvider;
    }
    if (!m_file->Open(path, create ? ObjectStoreFile::CREATE : 0)) {
        return StoreStatus::OpenFailed;
    }
    StoreStatus status = StoreStatus::OpenFailed;
    try {
        const ObjectStoreFileLock lock(*m_file);
        if (lock.isHeld()) {
            status = openOrCreate(password, create);
        }
    } catch (...) {
        Close();
        throw;
    }
    m_isOpen = !failed(status);
    if (!m_isOpen) {
        Close();
    }
    return status;
}

void ObjectStoreImpl::Close() noexcept {
    m_file->Close();
    m_isOpen = false;
    m_key.clear();
    m_plainHeader = {};
    m_storeHeader = {};
    m_entries.clear();
    m_entryCount = 0;
    m_nextFreeOffset = 0;
    m_loadedCounter.reset();
}

StoreFormat::Block ObjectStoreImpl::generateStoreID() {
    return StUtils::GenerateUUID();
}

StoreFormat::Block ObjectStoreImpl::generateIV() {
    Block iv{};
    m_provider->getRandomBytes(iv.data(), iv.size());
    return iv;
}

// ---- The frame of every operation

template <class Operation>
StoreStatus ObjectStoreImpl::locked(const Operation& operation) {
    if (!m_isOpen) {
        return StoreStatus::NotOpen;
    }
    const ObjectStoreFileLock lock(*m_file);
    if (!lock.isHeld()) {
        return m_file->IsOkay() ? StoreStatus::OpenFailed : StoreStatus::ReadFailed;
    }
    const StoreStatus status = refreshStore(StoreStatus::InvalidStore);
    return failed(status) ? status : operation();
}

template <class Operation>
StoreStatus ObjectStoreImpl::withObject(const char* name, const Operation& operation) {
    if (name == nullptr) {
        return StoreStatus::InvalidArgument;
    }
    return locked([&] {
        const std::int32_t index = findEntry(name);
        if (index == NO_INDEX) {
            return StoreStatus::ObjectNotFound;
        }
        IndexEntry& entry = m_entries[static_cast<std::size_t>(index)];
        return entry.kind == Kind::Object ? operation(entry) : StoreStatus::NotAnObject;
    });
}

template <class Operation>
StoreStatus ObjectStoreImpl::withObject(std::int32_t index, const Operation& operation) {
    return locked([&] {
        if (index < 0 || static_cast<std::size_t>(index) >= m_entryCount) {
            return StoreStatus::NotAnObject;
        }
        IndexEntry& entry = m_entries[static_cast<std::size_t>(index)];
        if (entry.kind == Kind::Free) {
            return StoreStatus::ObjectNotFound;
        }
        return entry.kind == Kind::Object ? operation(entry) : StoreStatus::NotAnObject;
    });
}

std::int32_t ObjectStoreImpl::findEntry(std::string_view name) const noexcept {
    for (std::size_t index = 0; index < m_entryCount; ++index) {
        if (m_entries[index].kind != Kind::Free && zemtc::ascii::equalIgnoringCase(m_entries[index].getName(), name)) {
            return static_cast<std::int32_t>(index);
        }
    }
    return NO_INDEX;
}

// ---- Changing

StoreStatus ObjectStoreImpl::AddObject(const char* name, std::span<const std::uint8_t> data, std::uint16_t type,
                                       std::uint16_t flags) {
    if (name == nullptr || data.empty() || data.size() > INT32_MAX) {
        return StoreStatus::InvalidArgument;
    }
    const std::string_view text = name;
    if (m_isOpen && (text.empty() || text.size() > IndexEntry::MAX_NAME_LENGTH)) {
        return StoreStatus::InvalidArgument;
    }
    return locked([&] {
        if (findEntry(text) != NO_INDEX) {
            return StoreStatus::ObjectExists;
        }
        const auto length = static_cast<std::uint32_t>(data.size());
        const Block iv = isEncrypted() ? generateIV() : Block{};
        std::size_t index = 0;
        const StoreStatus status =
            allocateObject(static_cast<std::uint32_t>(StoreFormat::storedSize(length, isEncrypted())), index);
        if (failed(status)) {
            return status;
        }
        m_loadedCounter.reset();
        IndexEntry& entry = m_entries[index];
        entry = {.length = length,
                 .offset = entry.offset,
                 .allocatedSize = entry.allocatedSize,
                 .kind = Kind::Object,
                 .type = type,
                 .flags = flags,
                 .encrypted = isEncrypted(),
                 .iv = iv};
        std::ranges::copy(text, entry.name.begin());
        return writeImage(entry, data) ? writeIndexPageToFileWithRecovery(index / ENTRIES_PER_PAGE)
                                       : StoreStatus::WriteFailed;
    });
}

StoreStatus ObjectStoreImpl::allocateObject(std::uint32_t storedSize, std::size_t& index) {
    for (index = 0; index < m_entryCount; ++index) {
        if (m_entries[index].kind == Kind::Free && m_entries[index].allocatedSize >= storedSize) {
            return StoreStatus::Ok;
        }
    }
    if (m_entryCount % ENTRIES_PER_PAGE == StoreFormat::LINK_SLOT) {
        if (const StoreStatus status = allocateNewIndexPage(); failed(status)) {
            return status;
        }
    }
    index = m_entryCount++;
    m_entries[index] = {.offset = m_nextFreeOffset, .allocatedSize = storedSize};
    m_nextFreeOffset += storedSize;
    return StoreStatus::Ok;
}

StoreStatus ObjectStoreImpl::allocateNewIndexPage() {
    const std::size_t page = m_entries.size() / ENTRIES_PER_PAGE;
    m_loadedCounter.reset();
    m_entries.resize(m_entries.size() + ENTRIES_PER_PAGE);
    IndexEntry& link = m_entries[m_entryCount++];
    link = {.length = StoreFormat::PAGE_LENGTH,
            .offset = m_nextFreeOffset,
            .allocatedSize = storedPageSize(),
            .kind = Kind::Link,
            .encrypted = isEncrypted()};
    BasisClient::snprintf(link.name.data(), link.name.size(), "__indexpage%u", static_cast<unsigned>(page));
    m_nextFreeOffset += storedPageSize();
    return writeIndexPage(page) ? writeIndexPageToFileWithRecovery(page - 1) : StoreStatus::WriteFailed;
}

StoreStatus ObjectStoreImpl::RemoveObject(const char* name) {
    return withObject(name, [&](IndexEntry& entry) {
        const auto index = static_cast<std::size_t>(&entry - m_entries.data());
        const bool isLast = index + 1 == m_entryCount;
        const std::uint64_t offset = entry.offset;
        m_loadedCounter.reset();
        entry =
            isLast ? IndexEntry{} : IndexEntry{.offset = offset, .allocatedSize = entry.allocatedSize, .iv = entry.iv};

        // The room is given up only afterwards: the rewrite saves the page there, and may have to be undone.
        const StoreStatus status = writeIndexPageToFileWithRecovery(index / ENTRIES_PER_PAGE);
        if (isLast) {
            m_entryCount = index;
            m_nextFreeOffset = offset;
        }
        return status;
    });
}

// ---- Reading

bool ObjectStoreImpl::ObjectExists(const char* name) const noexcept {
    return name != nullptr && findEntry(name) != NO_INDEX;
}

StoreStatus ObjectStoreImpl::getObject(const char* name, void* buffer, std::uint32_t& length) {
    return withObject(name, [&](const IndexEntry& entry) { return readObject(entry, buffer, length); });
}

StoreStatus ObjectStoreImpl::getObject(std::int32_t index, void* buffer, std::uint32_t& length) {
    return withObject(index, [&](const IndexEntry& entry) { return readObject(entry, buffer, length); });
}

StoreStatus ObjectStoreImpl::getObject(const char* name, Crypto::Buffer& data) {
    return withObject(name, [&](const IndexEntry& entry) { return readObject(entry, data); });
}

StoreStatus ObjectStoreImpl::getObject(std::int32_t index, Crypto::Buffer& data) {
    return withObject(index, [&](const IndexEntry& entry) { return readObject(entry, data); });
}

StoreStatus ObjectStoreImpl::readObject(const IndexEntry& entry, void* buffer, std::uint32_t& length) {
    if (buffer == nullptr) {
        length = entry.length;
        return StoreStatus::Ok;
    }
    length = std::min(length, entry.length);
    return readImage(entry, {static_cast<std::uint8_t*>(buffer), length});
}

StoreStatus ObjectStoreImpl::readObject(const IndexEntry& entry, Crypto::Buffer& data) {
    if (entry.length > m_file->GetFileSize()) {
        return StoreStatus::ReadFailed;
    }
    data.resize(entry.length);
    const StoreStatus status = readImage(entry, {data.get_nc(), entry.length});
    data.size_used(failed(status) ? 0 : entry.length);
    return status;
}

StoreStatus ObjectStoreImpl::getObjectType(const char* name, std::uint16_t& type) {
    return withObject(name, [&](const IndexEntry& entry) {
        type = entry.type;
        return StoreStatus::Ok;
    });
}

StoreStatus ObjectStoreImpl::getObjectFlags(const char* name, std::uint16_t& flags) {
    return withObject(name, [&](const IndexEntry& entry) {
        flags = entry.flags;
        return StoreStatus::Ok;
    });
}

StoreStatus ObjectStoreImpl::FindNextObject(std::int32_t& index, std::uint16_t type, std::uint16_t flags) {
    const std::int64_t first = std::int64_t{std::exchange(index, NO_INDEX)} + 1;
    if (first < 0) {
        return StoreStatus::InvalidArgument;
    }
    return locked([&] {
        for (auto next = static_cast<std::size_t>(first); next < m_entryCount && index == NO_INDEX; ++next) {
            const IndexEntry& entry = m_entries[next];
            if (entry.kind == Kind::Object && (type == 0 || entry.type == type) &&
                (flags == 0 || (entry.flags & flags) != 0)) {
                index = static_cast<std::int32_t>(next);
            }
        }
        return StoreStatus::Ok;
    });
}

StoreStatus ObjectStoreImpl::getObjectName(std::int32_t index, char* buffer, std::uint32_t& length) {
    if (index == NO_INDEX) {
        return StoreStatus::InvalidArgument;
    }
    const StoreStatus status = withObject(index, [&](const IndexEntry& entry) {
        const std::string_view name = entry.getName();
        if (buffer != nullptr) {
            if (length <= name.size()) {
                return StoreStatus::BufferTooSmall;
            }
            *std::ranges::copy(name, buffer).out = '\0';
        }
        length = static_cast<std::uint32_t>(name.size());
        return StoreStatus::Ok;
    });
    return status == StoreStatus::ObjectNotFound ? StoreStatus::NotAnObject : status;
}

}  // namespace Corvane
