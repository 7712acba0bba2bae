#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "interfaces-common/TracePrinters.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/string.hpp"

namespace Corvane {

/// The anchor session of the last connect that succeeded. A reconnect asks for a server of the same kind.
struct AnchorRecord {
    bool isValid = false;
    std::int32_t serverConnectionID = 0;
    Communication::Protocol::SiteType siteType = Communication::Protocol::SiteType::NONE;
    Communication::Protocol::SMVRRole smvrRole = Communication::Protocol::SMVRRole::NONE;
};

/// What a connection knows of the database at its other end, and when it was in touch with it.
struct ServerIdentity {
    explicit ServerIdentity(zemtc::allocator& allocator) noexcept
        : dbsid(Corvane_StringEncodingType::CESU8, allocator), databaseName(allocator) {}

    /// Forgets the two names, and with `full` what a reconnect needs. The times stay.
    void clear(bool full) noexcept {
        databaseName.clear();
        systemID[0] = '\0';
        if (full) {
            dbsid.clear();
            anchor = {};
        }
    }

    EncodedString dbsid;  ///< Database name and system id in one; all sessions of a connection agree on it.
    zemtc::string databaseName;
    char systemID[4] = {};  ///< Terminated.
    AnchorRecord anchor;

    InterfacesCommon::trace_ts initialConnectTime;
    InterfacesCommon::trace_ts lastConnectTime;
    InterfacesCommon::trace_ts disconnectTime;
    InterfacesCommon::trace_ts lastCommunicationErrorTime;
};

}  // namespace Corvane
