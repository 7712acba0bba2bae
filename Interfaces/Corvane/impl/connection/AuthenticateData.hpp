#pragma once

#include "Interfaces/Corvane/impl/connection/packets/RequestPacket.hpp"
#include "Interfaces/Corvane/impl/transport/AuthenticateData.hpp"

namespace Corvane {

/// The record of a connection's logon. It owns the request packet, because the connect reply lies as a rule in that
/// buffer and is read after `PhysicalConnection::authenticate` has returned.
struct AuthenticateData : Runtime::AuthenticateData {
    explicit AuthenticateData(const RuntimeItem& connection)
        : Runtime::AuthenticateData(connection.getAllocator()), packet(connection) {}

    RequestPacket packet;
};

}  // namespace Corvane
