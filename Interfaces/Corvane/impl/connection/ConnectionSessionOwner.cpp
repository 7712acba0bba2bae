// What the connection's sessions ask of it.
#include "Interfaces/Corvane/impl/connection/AuthenticateData.hpp"
#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplySegment.hpp"
#include "Interfaces/Corvane/impl/runtime/impl/Environment.hpp"

namespace Corvane {

const char* Connection::proxyPasswordForSession() const {
    return m_settings.proxyPassword.buffer();
}

RoundTripObserver* Connection::passportHandlerForSession() {
    return &m_passportHandler;
}

bool Connection::hasPassport() const {
    return m_passportHandler.isPassportSet();
}

ClientType Connection::clientTypeForSession() const {
    return m_environment->getClientType();
}

Corvane_Retcode Connection::provideLogonPacket(Runtime::AuthenticateData& data, Diagnostics& diagnostics,
                                               std::uint32_t size) {
    RequestPacket& packet = static_cast<AuthenticateData&>(data).packet;
    data.requestPacket = &packet;
    return getRequestPacket(packet, diagnostics, size);
}

void Connection::readErrorSegment(const Communication::Protocol::ReplySegment& segment, Diagnostics& diagnostics) {
    ReplySegment(segment, this).getSQLDiag(diagnostics);
}

}  // namespace Corvane
