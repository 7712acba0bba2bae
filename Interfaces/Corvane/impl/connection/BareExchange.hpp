#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/Connection.hpp"
#include "Interfaces/Corvane/impl/connection/ReceivedReply.hpp"

namespace Corvane {

/// A message about a session itself, and its reply. It carries none of the standing parts, changes nothing in the
/// connection but its times, and never reconnects. The caller holds the session's mutex.
class BareExchange {
public:
    /// Throws `zemtc::bad_alloc`.
    BareExchange(Connection& connection, PhysicalConnection& session, std::uint32_t packetSize)
        : m_connection(connection), m_session(session), m_request(connection), m_reply(m_request, allocator()) {
        m_request.allocate(packetSize);
    }

    /// Opens the segment, and numbers the packet as the session's next. Returns a null view without room.
    RequestSegment begin(Communication::Protocol::MessageTypeEnum type) noexcept {
        m_request.setSessionID(static_cast<std::int64_t>(m_session.getSessionID()));
        m_request.setPacketCount(static_cast<std::int32_t>(m_session.getPacketCount()));
        return m_request.Communication::Protocol::RequestPacket::addSegment(type);
    }

    // `timeout` is milliseconds, 0 for the communication time-out. After false the reason is in `error`.
    bool send(std::uint32_t timeout) {
        m_session.nextPacketCount();
        const bool sent =
            m_session.request(m_request.getRawPacket(), m_request.getLength(), m_bytesSent, m_error, timeout);
        m_connection.addServerTime(m_session.getLastSendDuration());
        return sent;
    }
    bool receive(std::uint32_t timeout) {
        const bool received = m_reply.receive(m_session, m_bytesReceived, m_error, timeout);
        m_connection.addServerTime(m_session.getLastReceiveDuration());
        return received;
    }

    RequestPacket& request() noexcept { return m_request; }
    ReceivedReply& reply() noexcept { return m_reply; }
    const Runtime::Error& error() const noexcept { return m_error; }
    std::uint64_t wireBytesSent() const noexcept { return m_bytesSent; }
    std::uint64_t wireBytesReceived() const noexcept { return m_bytesReceived; }

private:
    zemtc::allocator& allocator() const noexcept { return m_connection.getAllocator(); }

    Connection& m_connection;
    PhysicalConnection& m_session;
    RequestPacket m_request;
    ReceivedReply m_reply;
    std::uint64_t m_bytesSent = 0;
    std::uint64_t m_bytesReceived = 0;
    Runtime::Error m_error;
};

}  // namespace Corvane
