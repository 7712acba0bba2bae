// Writes the dump of a packet to a tracer that traces packets, with that tracer's size limit. The tracer may be null.
#pragma once

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "protocol/PacketTrace.hpp"

namespace Corvane {

/// Call it before the request is sent, since the reply lands in the same buffer. `mask` hides the SQL text.
inline void tracePacket(Tracer* tracer, const Communication::Protocol::RequestPacket& packet, bool mask = false) {
    if (zemtc::ostream* const stream = traceStream(tracer, Channel::PACKET_DEBUG)) [[unlikely]] {
        *stream << Communication::Protocol::TraceRequestPacket{packet, mask, tracer->getPacketSizeLimit()};
    }
}

/// Call it only for a reply that `validate` has accepted.
inline void tracePacket(Tracer* tracer, const Communication::Protocol::ReplyPacket& packet) {
    if (zemtc::ostream* const stream = traceStream(tracer, Channel::PACKET_DEBUG)) [[unlikely]] {
        *stream << Communication::Protocol::TraceReplyPacket{packet, tracer->getPacketSizeLimit()};
    }
}

}  // namespace Corvane
