#pragma once

#include "protocol/Packet.hpp"

namespace Communication::Protocol {

/// Returns whether a request that the client has built is the one that was captured: the same packet count, the same
/// segments and message types, and the same SQL text where a statement is prepared or executed directly. Session ids,
/// parameters and all other parts may differ. The captured packet must have been validated.
bool validPacket(const RequestPacket& generated, const RequestPacket& captured) noexcept;

}  // namespace Communication::Protocol
