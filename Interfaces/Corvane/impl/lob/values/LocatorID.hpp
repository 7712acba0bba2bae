#pragma once

#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"

namespace Corvane {

/// The name of a large object in the session that keeps it open. With the connection id 0 it must never be sent.
using LocatorID = ServerObjectID<struct LocatorKind>;

/// Writes "LOCATOR[010203040506070805000000:5]": the server's bytes, those of the connection id, and that id.
zemtc::ostream& operator<<(zemtc::ostream& stream, const LocatorID& id);

}  // namespace Corvane
