#pragma once

#include "Interfaces/Corvane/impl/CSE/ciphers/Cipher.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// A connection as the parameters of an internal statement see it: with what the server has agreed to, but without the
/// properties by which an application has values changed on their way.
class DefaultConversionContext final : public Conversion::ConversionContext {
public:
    explicit DefaultConversionContext(Connection& connection) noexcept
        : m_connection(connection), m_settings(connection.getAllocator()) {
        m_settings.dataFormatVersion = connection.settings().dataFormatVersion;
        m_settings.tavecVarcharMode = connection.settings().tavecVarcharMode;
    }

    const ConnectionSettings& settings() const noexcept override { return m_settings; }
    const ConnectProperties& connectProperties() const noexcept override { return m_connection.connectProperties(); }
    Conversion::ConnectionTimes connectionTimes() const noexcept override { return m_connection.connectionTimes(); }
    zemtc::smart_ptr<ClientEncryption::Cipher> getColumnCipher(
        const Communication::Protocol::EncryptionDescriptor& descriptor, ClientEncryption::CipherModeEnum mode,
        ConnectionItem& item) override {
        return m_connection.getColumnCipher(descriptor, mode, item);
    }

private:
    Connection& m_connection;
    ConnectionSettings m_settings;
};

}  // namespace Corvane
