// What the translators ask of their connection.
#include "Interfaces/Corvane/impl/CSE/DMLOperationHandler.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/CipherFactory.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "protocol/MetadataParts.hpp"

namespace Corvane {

Conversion::ConnectionTimes Connection::connectionTimes() const noexcept {
    return {m_server.initialConnectTime, m_server.lastConnectTime, m_server.disconnectTime,
            m_server.lastCommunicationErrorTime};
}

zemtc::smart_ptr<ClientEncryption::Cipher> Connection::getColumnCipher(
    const Communication::Protocol::EncryptionDescriptor& descriptor, ClientEncryption::CipherModeEnum mode,
    ConnectionItem& item) {
    using namespace ClientEncryption;
    const auto key = DMLOperationHandler(item).retrieveColumnEncryptionKeyAndAlgorithm(UUID(descriptor.keyID));
    const auto type = descriptor.isRandom() ? EncryptionTypeEnum::Random : EncryptionTypeEnum::Deterministic;
    return key ? CipherFactory::getCipher(key->cipherKey, key->cipher, mode, type, item) : nullptr;
}

}  // namespace Corvane
