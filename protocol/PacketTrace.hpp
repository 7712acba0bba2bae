// The setting of the packet trace.
#pragma once

#include <atomic>
#include <cstdint>

namespace Communication::Protocol {

/// The data bytes of each part that the packet trace dumps: all when negative; 0 selects the trace's short form.
inline constinit std::atomic<std::int32_t> MaxPacketTraceSize = -1;

}  // namespace Communication::Protocol
