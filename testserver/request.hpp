// A received request, and the checks that every request must pass.
#pragma once

#include <vector>

#include "testserver/options.hpp"
#include "testserver/wire.hpp"

namespace testserver {

struct RequestPart {
    PartKind kind{};
    int arguments = 0;
    Bytes data;
    Options options;         ///< The data, when parts of this kind are option lists.
    std::size_t offset = 0;  ///< Of its header in the request.

    std::size_t dataOffset() const { return offset + inPart::data; }
};

struct Request {
    std::size_t number = 0;  ///< In its connection, counted from 1; 0 is the info exchange.
    MessageType type = MessageType::InfoExchange;
    std::int32_t packetCount = 0;
    Bytes sent;   ///< As it travelled.
    Bytes plain;  ///< As it would have travelled without compression.
    std::vector<RequestPart> parts;

    /// The first part of this kind, or null.
    RequestPart const* find(PartKind kind) const;

    /// The options of the first part of this kind; none without such a part.
    Options options(PartKind kind) const;

    std::vector<PartKind> kinds() const;
};

/// Whether a packet's varpart may have this length, which stood at `offset`; complains if not.
bool isSoundVarpartLength(std::uint32_t length, std::size_t offset, Findings& findings);

/// Fills `request` from its bytes `sent`, which are a whole packet by their varpart length. False when they are
/// compressed and can't be unpacked; any other fault is only complained about.
bool readRequest(Request& request, Findings& findings);

}  // namespace testserver
