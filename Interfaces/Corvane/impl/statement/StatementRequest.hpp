#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "Interfaces/Corvane/impl/connection/RequestHead.hpp"
#include "Interfaces/Corvane/impl/connection/packets/RequestPacket.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"

namespace Corvane {

class Statement;

/// A request of a statement while it is being built. What doesn't fit grows the packet, which moves it: of all views
/// only the part given to `grow` follows. An operation that returns false has left its error on the statement.
class StatementRequest {
public:
    using Part = Communication::Protocol::Part;
    using PartKind = Communication::Protocol::PartKindEnum;

    explicit StatementRequest(Statement& statement) noexcept;

    /// Opens the segment for a session, with the statement's query time-out and, unless `head` has one, its packet
    /// size. The id 0 becomes that of the primary session, for which it may reconnect.
    bool begin(std::int32_t& connectionID, RequestHead head);
    RequestPacket& packet() noexcept { return m_packet; }
    RequestSegment& segment() noexcept { return m_segment; }

    /// Says which ends of a transaction the statement's cursors are to survive, and whether they scroll.
    void setCursorOptions();
    /// The COMMANDINFO part, if the statement has such information.
    bool addCommandInfoPart();
    /// That, and the text.
    bool addCommand(std::string_view text);
    /// What every EXECUTE begins with. Routing remarks and command information go only with the `isFirst` of an
    /// execution. `mayJoin` is false after a PREPARE, which has joined the transaction already.
    bool addExecuteHead(const StatementID& id, bool isFirst, bool mayJoin);
    bool addStatementID(const StatementID& id);
    /// Lets a session that waits to join the distributed transaction do so by this request.
    bool joinIfDue();
    /// Whether it does. Only its own reply may complete the join, and others can come while it is being built: whoever
    /// sends it sets the connection's status to `Requested` until the reply has been processed.
    bool joins() const noexcept { return m_joins; }

    /// Opens a part with room for at least `size` bytes; a null view after a failure.
    Part openPart(PartKind kind, std::uint64_t size = 0);
    void closePart(Part& part) { m_segment.ClosePart(part); }
    /// Doubles the packet, as far as its limit allows, and by at least `needed` bytes. `part` may be a null view.
    bool grow(Part& part, std::uint64_t needed = 0);
    /// Takes `bytes`, or what is free, off the room of the open part, until the packet grows again.
    void takeRoom(const Part& part, std::uint32_t bytes) noexcept {
        m_packet.ReplaceRawPacketPointer(m_packet.getRawPacket(),
                                         m_packet.getCapacity() - std::min(bytes, part.freeBytes()));
    }

private:
    bool addRoutingInfoPart();

    Statement& m_statement;
    RequestPacket m_packet;
    RequestSegment m_segment;
    std::int32_t m_connectionID = 0;
    bool m_joins = false;
};

}  // namespace Corvane
