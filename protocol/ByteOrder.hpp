// The steps of converting a packet between the two byte orders, for Packet and Part. Each reverses the bytes of every
// number, and leaves ids and texts alone.
#pragma once

#include "protocol/Layout.hpp"

namespace Communication::Protocol::ByteOrder {

enum class Direction { ToNative, FromNative };

// A header reads the same in both directions. It must lie in the buffer.
void swapHeader(RawPacket* packet) noexcept;
void swapHeader(RawSegment* segment) noexcept;
void swapHeader(RawPart* part) noexcept;

/// Converts a part's data as its kind says. Its header must be in the host's order, and as many bytes as that says must
/// follow it. The walk stops where it would leave them.
void swapData(RawPart* part, Direction direction) noexcept;

/// Converts all headers and data that lie within the varpart length.
void swapPacket(RawPacket* packet, Direction direction) noexcept;

}  // namespace Communication::Protocol::ByteOrder
