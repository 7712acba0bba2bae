// What the client announces in the CONNECTOPTIONS part of its CONNECT request: who it is and what it can do.
//
// Nothing here fails. An option that doesn't fit, or whose text is too long, is left out, and the next one is tried.
#pragma once

#include <cstdint>
#include <string_view>

#include "protocol/ConnectOptionsPart.hpp"

namespace zemtc {
class allocator;
}

namespace Corvane {

class ClientCommunication;
class ConnectionURI;

/// The column types that the client can read from a row-slot image.
extern const Communication::Protocol::DataTypeCodeSet SupportedRowSlotImageResultTypes;

/// Writes the options of capabilities and identity, as the URI's arguments ask. An empty `localAddress` and a
/// `localPort` of 0 are not sent. `applicationUser` may be null; `osUser` stands in when there is none.
void writeConnectOptions(const ConnectionURI& uri, std::string_view localAddress, std::uint16_t localPort,
                         const char* applicationUser, std::string_view osUser,
                         Communication::Protocol::ConnectOptionsPart& part);

/// The same with the URI and the local end of `communication`. Writes nothing when that is null.
void writeConnectOptions(ClientCommunication* communication, const char* applicationUser, std::string_view osUser,
                         Communication::Protocol::ConnectOptionsPart& part, zemtc::allocator& allocator);

/// Appends where the application wanted to connect, and where it was redirected when both host and port are known.
void writeCloudConnectOptions(std::string_view endPointList, std::string_view endPointHost, std::int32_t endPointPort,
                              std::string_view redirectedHost, std::int32_t redirectedPort,
                              Communication::Protocol::RedirectionTypeEnum redirectionType,
                              Communication::Protocol::ConnectOptionsPart& part);

}  // namespace Corvane
