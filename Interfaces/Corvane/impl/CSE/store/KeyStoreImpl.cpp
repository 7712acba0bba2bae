#include "Interfaces/Corvane/impl/CSE/store/KeyStoreImpl.hpp"

#include <utility>

#include "Interfaces/Corvane/impl/CSE/store/KeyRecord.hpp"
#include "Interfaces/Corvane/impl/CSE/store/Wildcard.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"

namespace Corvane {
namespace {

using StUtils::UUIDToString;

#ifdef _WIN32
constexpr const char* DEFAULT_FILE = "\\zqbkeystore.dat";
#else
constexpr const char* DEFAULT_FILE = "/zqbkeystore.dat";
#endif
constexpr std::uint16_t KEY_OBJECT_TYPE = 1;
constexpr std::size_t USUAL_RECORD_ROOM = 4096;

StoreStatus asKeyStatus(StoreStatus status) noexcept {
    return status == StoreStatus::ObjectNotFound ? StoreStatus::KeyNotFound : status;
}

}  // namespace

zemtc::auto_ptr<KeyStore> CreateKeyStore() {
    return zemtc::make_auto<KeyStoreImpl>(clientlib_allocator());
}

void KeyStoreImpl::SetFilename(const char* name) {
    m_filename.reset();
    if (name != nullptr) {
        m_filename.emplace(name, clientlib_allocator());
    }
}

StoreStatus KeyStoreImpl::Open(const char* password, bool create) {
    if (m_isOpen) {
        return StoreStatus::KeyStoreAlreadyOpen;
    }
    if (create && (password == nullptr || *password == '\0')) {
        return StoreStatus::PasswordRequiredToCreate;
    }
    zemtc::string path(clientlib_allocator());
    if (m_filename) {
        path.append(*m_filename);
    } else if (m_objectStore->BuildPathToDataDir(path, create)) {
        path.append(DEFAULT_FILE);
    } else {
        return StoreStatus::KeyStoreOpenFailed;
    }
    const StoreStatus status = m_objectStore->Open(path.c_str(), password, create);
    m_isOpen = !failed(status);
    return status == StoreStatus::OpenFailed ? StoreStatus::KeyStoreOpenFailed : status;
}

void KeyStoreImpl::Close() noexcept {
    if (std::exchange(m_isOpen, false)) {
        m_objectStore->Close();
    }
}

StoreStatus KeyStoreImpl::StoreKey(const KeyID& id, const KeyFields& fields) {
    if (!m_isOpen) {
        return StoreStatus::KeyStoreNotOpen;
    }
    if (fields.privateValue.empty() || fields.type == KeyType::Unspecified ||
        fields.algorithm == KeyAlgorithm::Unspecified) {
        return StoreStatus::InvalidKeyArgument;
    }
    const std::pair<std::string_view, std::optional<std::string_view>> values[] = {
        {KeyRecord::NAME, fields.name},
        {KeyRecord::DATABASE_NAME, fields.databaseName},
        {KeyRecord::TYPE, getKeyTypeString(fields.type)},
        {KeyRecord::ALGORITHM, getKeyAlgorithmString(fields.algorithm)},
        {KeyRecord::VALUE, fields.privateValue},
        {KeyRecord::PUBLIC_VALUE, fields.publicValue},
    };
    Crypto::DynamicBuffer record(clientlib_allocator(), USUAL_RECORD_ROOM);
    for (const auto& [name, value] : values) {
        if (value) {
            KeyRecord::appendField(record, name, *value);
        }
    }
    KeyRecord::appendEnd(record);
    const StoreStatus status =
        m_objectStore->AddObject(UUIDToString(id).data(), {record.get(), record.size_used()}, KEY_OBJECT_TYPE, 0);
    return status == StoreStatus::ObjectExists ? StoreStatus::KeyExists : status;
}

StoreStatus KeyStoreImpl::RemoveKey(const KeyID& id) {
    return m_isOpen ? asKeyStatus(m_objectStore->RemoveObject(UUIDToString(id).data())) : StoreStatus::KeyStoreNotOpen;
}

bool KeyStoreImpl::KeyExists(const KeyID& id) const noexcept {
    return m_isOpen && m_objectStore->ObjectExists(UUIDToString(id).data());
}

StoreStatus KeyStoreImpl::GetKey(const KeyID& id, zemtc::smart_ptr<Key>& key, zemtc::allocator& allocator) {
    if (!m_isOpen) {
        return StoreStatus::KeyStoreNotOpen;
    }
    Crypto::DynamicBuffer record(allocator);
    if (const StoreStatus status = m_objectStore->getObject(UUIDToString(id).data(), record); failed(status)) {
        return asKeyStatus(status);
    }
    key = zemtc::make_smart<Key>(allocator, id, allocator);
    return key->Load(record.view());
}

StoreStatus KeyStoreImpl::FindKey(KeyID& id, const char* namePattern, const char* databasePattern) {
    zemtc::vector<KeyID> ids(clientlib_allocator());
    const StoreStatus status = collect(ids, 1, namePattern, databasePattern);
    if (ids.empty()) {
        return failed(status) ? status : StoreStatus::KeyNotFound;
    }
    id = ids.front();
    return StoreStatus::Ok;
}

StoreStatus KeyStoreImpl::FindKeys(zemtc::vector<KeyID>& ids, const char* namePattern, const char* databasePattern) {
    return collect(ids, SIZE_MAX, namePattern, databasePattern);
}

StoreStatus KeyStoreImpl::collect(zemtc::vector<KeyID>& ids, std::size_t limit, const char* namePattern,
                                  const char* databasePattern) {
    if (!m_isOpen) {
        return StoreStatus::KeyStoreNotOpen;
    }
    for (std::int32_t index = ObjectStore::NO_INDEX; ids.size() < limit;) {
        StoreStatus status = m_objectStore->FindNextObject(index, 0, 0);
        if (index == ObjectStore::NO_INDEX) {
            return status;
        }
        if (!matches(index, namePattern, databasePattern)) {
            continue;
        }
        StUtils::UUIDText name{};
        auto length = static_cast<std::uint32_t>(name.size());
        status = m_objectStore->getObjectName(index, name.data(), length);
        // The object may be no key, or another process may just have removed it.
        if (failed(status) && status != StoreStatus::BufferTooSmall && status != StoreStatus::NotAnObject) {
            return status;
        }
        if (KeyID id{}; StUtils::StringToUUID(id, name.data())) {
            ids.push_back(id);
        }
    }
    return StoreStatus::Ok;
}

bool KeyStoreImpl::matches(std::int32_t index, const char* namePattern, const char* databasePattern) {
    if (namePattern == nullptr && databasePattern == nullptr) {
        return true;
    }
    Crypto::DynamicBuffer bytes(clientlib_allocator());
    if (failed(m_objectStore->getObject(index, bytes))) {
        return false;
    }
    const KeyRecord record(bytes.view());
    const auto fits = [&](std::string_view field, const char* pattern) {
        const auto value = record.find(field);
        return pattern == nullptr || (value && matchesWildcard(pattern, *value));
    };
    return fits(KeyRecord::NAME, namePattern) && fits(KeyRecord::DATABASE_NAME, databasePattern);
}

}  // namespace Corvane
