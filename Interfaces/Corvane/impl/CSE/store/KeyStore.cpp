#include "Interfaces/Corvane/impl/CSE/store/KeyStore.hpp"

#include "Interfaces/Corvane/impl/CSE/store/KeyRecord.hpp"

namespace Corvane {

const char* getKeyTypeString(KeyStore::KeyType type) noexcept {
    switch (type) {
    case KeyStore::KeyType::Unspecified: return "Unspecified";
    case KeyStore::KeyType::KeyPair: return "KeyPair";
    }
    return "Unknown";
}

const char* getKeyAlgorithmString(KeyStore::KeyAlgorithm algorithm) noexcept {
    switch (algorithm) {
    case KeyStore::KeyAlgorithm::Unspecified: return "Unspecified";
    case KeyStore::KeyAlgorithm::RSAOAEP2048: return "RSA-OAEP-2048";
    }
    return "Unknown";
}

StoreStatus KeyStore::Key::Load(std::string_view record) {
    constexpr std::size_t LONGEST_WORD = 127;
    m_fields = {};
    m_record.assign(record.data(), record.size());
    const KeyRecord fields(m_record.view());
    if (!fields.isWellFormed()) {
        return StoreStatus::MalformedRecord;
    }
    const auto type = fields.find(KeyRecord::TYPE);
    const auto algorithm = fields.find(KeyRecord::ALGORITHM);
    const auto value = fields.find(KeyRecord::VALUE);
    for (const auto& word : {type, algorithm}) {
        if (!word || word->size() > LONGEST_WORD) {
            return word ? StoreStatus::FieldTooLong : StoreStatus::IncompleteRecord;
        }
    }
    if (!value) {
        return StoreStatus::IncompleteRecord;
    }
    m_fields = {.name = fields.find(KeyRecord::NAME),
                .databaseName = fields.find(KeyRecord::DATABASE_NAME),
                .type = type == getKeyTypeString(KeyType::KeyPair) ? KeyType::KeyPair : KeyType::Unspecified,
                .algorithm = algorithm == getKeyAlgorithmString(KeyAlgorithm::RSAOAEP2048) ? KeyAlgorithm::RSAOAEP2048
                                                                                           : KeyAlgorithm::Unspecified,
                .privateValue = *value,
                .publicValue = fields.find(KeyRecord::PUBLIC_VALUE)};
    return StoreStatus::Ok;
}

}  // namespace Corvane
