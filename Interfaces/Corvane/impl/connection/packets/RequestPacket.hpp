// The owner of a request's buffer. A request is built in this order:
//
//     RequestPacket request(connection);
//     RequestSegment segment = connection.beginRequest(request, id, {.type = ..., .failureText = "..."}, diagnostics);
//     ... the caller's parts ...
//     connection.vexaexecute(id, request, reply, flags, diagnostics);
//
// The reply overwrites the request, also one that breaks off: whoever repeats a request builds it again.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"
#include "protocol/Packet.hpp"
#include "zemt/memory.hpp"

namespace Corvane {

class Connection;
struct Diagnostics;

using RequestSegment = Communication::Protocol::RequestSegment;

/// Used by one thread at a time, under the lock of its connection, which it must not outlive. It may be empty.
class RequestPacket : public Communication::Protocol::RequestPacket, public RuntimeItem {
public:
    using RawPacket = Communication::Protocol::RawPacket;

    /// What building the request has taken from its session: changed variables, dropped statements and marks.
    class Cargo {
    public:
        virtual ~Cargo() = default;
        /// Leaves it all to a later request.
        virtual void giveBack() noexcept = 0;
    };

    /// Without a buffer, until `Connection::getRequestPacket` gives it one.
    explicit RequestPacket(const RuntimeItem& item) noexcept : RuntimeItem(item) {}
    /// An empty request in a buffer of the item's allocator, which it takes over.
    RequestPacket(void* buffer, std::size_t size, const RuntimeItem& item) noexcept : RuntimeItem(item) {
        adopt(static_cast<RawPacket*>(buffer), static_cast<std::uint32_t>(size));
    }
    RequestPacket(const RequestPacket&) = delete;
    RequestPacket& operator=(const RequestPacket&) = delete;
    ~RequestPacket() { destroy(); }

    /// Ends the present request and starts an empty one in `buffer`. That goes back to `lender`, or else to the
    /// packet's allocator.
    void adopt(RawPacket* buffer, std::uint32_t size, PacketCache* lender = nullptr) noexcept;
    /// The same in a new buffer. Throws `zemtc::bad_alloc`, and is empty then.
    void allocate(std::uint32_t size);
    /// Gives the buffer back and, unless the request was sent, its cargo.
    void destroy() noexcept;
    /// Hands the buffer to the reply that has arrived in it.
    void passBufferTo(ReplyPacket& reply) noexcept;

    bool rawPacketWasCachedByConnection() const noexcept { return m_lender != nullptr; }
    /// The allocated size of the buffer. Unlike the header's, it outlasts a reply.
    std::uint32_t getCapacity() const noexcept { return m_capacity; }

    bool isAutoCommit() const noexcept { return getFirstSegment().getCommit(); }
    /// That of the information in the STATEMENT CONTEXT part; 0 without such a part.
    std::uint32_t getStatementContextSetCount() const noexcept { return m_statementContextSetCount; }

    /// Copies the request into the buffer of `target`, which also takes over the cargo. Returns false, and changes
    /// nothing, when it doesn't fit.
    bool moveTo(RequestPacket& target) noexcept;

    /// The session has got the cargo.
    void markSent() noexcept { m_cargo.reset(); }

    /// Whether the request, which has just failed, may be built and sent again: it is known not to have run, or changes
    /// nothing, and there is a session for it. Nobody repeats a request without asking.
    bool mayBeRepeated() const noexcept { return m_mayBeRepeated; }
    void setMayBeRepeated(bool mayBeRepeated) noexcept { m_mayBeRepeated = mayBeRepeated; }
    /// Leaves the cargo to a later request. This one must not be sent any more.
    void giveCargoBack() noexcept;

    // The next three read the state of `Connection`, which this folder doesn't know: their bodies are two layers up, in
    // connection/StandingParts.cpp.

    /// Opens a segment with the parts that the client adds to every request for the session `connectionID`: session
    /// context, statement context, dropped statements, client info and profile. Returns a null view after a failure,
    /// whose reason is in `diagnostics` unless the anchor or the primary session is missing. Throws `zemtc::bad_alloc`.
    /// Most callers want `Connection::beginRequest`.
    RequestSegment addSegment(Communication::Protocol::MessageTypeEnum type, bool commit, bool scrollableCursor,
                              Connection& connection, Diagnostics& diagnostics, std::int32_t connectionID,
                              std::uint32_t queryTimeout, bool fullCompile);

    /// Does nothing while the connection has no statement sequence information, without which the two wishes don't
    /// travel either. Returns false when the part doesn't fit.
    bool addStatementContextPart(RequestSegment& segment, const Connection& connection, std::uint32_t queryTimeout,
                                 bool fullCompile);

    /// Moves the request into a buffer that is at least `extra` bytes larger, within the packet size limit of
    /// `connection` (may be null). Only `segment` and `part` (may be a null view) follow; all other views are stale.
    /// Returns false with the reason in `diagnostics`. Out of memory, the packet is empty, and both views are null.
    bool resizePacket(RequestSegment& segment, Communication::Protocol::Part& part, std::uint64_t extra,
                      const Connection* connection, Diagnostics& diagnostics);
    /// The same within `limit` bytes.
    bool resizePacketWithin(std::uint64_t limit, RequestSegment& segment, Communication::Protocol::Part& part,
                            std::uint64_t extra, Diagnostics& diagnostics);

private:
    friend class StandingParts;

    using Packet::setRawPacket;  // would lose the buffer that is held

    void releaseBuffer() noexcept;

    PacketCache* m_lender = nullptr;
    std::uint32_t m_capacity = 0;
    std::uint32_t m_statementContextSetCount = 0;
    bool m_mayBeRepeated = false;
    zemtc::auto_ptr<Cargo> m_cargo;  ///< Empty for most requests.
};

}  // namespace Corvane
