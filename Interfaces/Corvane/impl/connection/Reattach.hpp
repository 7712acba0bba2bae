#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/ReceivedReply.hpp"
#include "protocol/SessionParts.hpp"

namespace Corvane {

class BareExchange;

/// Moves sessions to new sockets when the server asks for that in a reply. A session keeps its ids, its packet count
/// and its transaction. When the move fails it stays on its old socket, the server is told, and no error is left.
class Reattach {
public:
    /// What the reply that has asked turns out to be.
    enum class Reply : std::uint8_t {
        Answer,        ///< To the request.
        Interruption,  ///< The answer is still to come, on whichever socket the session has now.
        Broken,        ///< The error is in the diagnostics, and the session is marked as failed.
    };

    Reattach(Connection& connection, Diagnostics& diagnostics) noexcept
        : m_connection(connection), m_diagnostics(diagnostics) {}

    /// A reply of nothing but headers can't say what kind of move it wants.
    static bool isAskedFor(const ReceivedReply& reply) noexcept {
        namespace Protocol = Communication::Protocol;
        return reply.length() > Protocol::PACKET_HEADER_SIZE + Protocol::SEGMENT_HEADER_SIZE &&
               reply.view().hasPacketOption(Protocol::PacketOptionEnum::REATTACH);
    }

    /// For a reply of `session` for which `isAskedFor` holds. Throws `zemtc::bad_alloc`.
    Reply maybeDoReattach(PhysicalConnection& session, ReceivedReply& reply);

private:
    using Type = Communication::Protocol::SessionReattachTypeEnum;

    enum class Purpose : std::uint8_t { ReportSuccess, ReportFailure, Ask };

    /// Returns whether the session has moved.
    bool doReattach(PhysicalConnection& session, Type type);
    bool logOnAnew(PhysicalConnection& session);
    bool confirm(PhysicalConnection& session, Type type);
    void fallBack(PhysicalConnection& session, Type type, PhysicalConnection::CommunicationPtr original);
    void doReattachOtherDistributedPConns(const PhysicalConnection& reattached);
    bool isIdleAndDead(const PhysicalConnection& session);

    /// Returns CORVANE_NO_DATA_FOUND when the server was asked and wants no move.
    Corvane_Retcode doReattachClientStatus(PhysicalConnection& session, Purpose purpose, bool waitForReply);
    Corvane_Retcode receiveStatusReply(PhysicalConnection& session, BareExchange& exchange, Purpose purpose);
    Corvane_Retcode failStatus(PhysicalConnection& session, const char* step, const Runtime::Error& error);

    Connection& m_connection;
    Diagnostics& m_diagnostics;
};

}  // namespace Corvane
