#pragma once

#include "include/Corvane.h"

namespace Corvane {

class Connection;
class RequestPacket;
struct Diagnostics;

/// Replies bring the connection a new statement context. This puts it into a request that was built before the last one
/// came. It may move the packet's buffer.
Corvane_Retcode updateStatementContextInRequest(Connection& connection, RequestPacket& request,
                                                Diagnostics& diagnostics);

}  // namespace Corvane
