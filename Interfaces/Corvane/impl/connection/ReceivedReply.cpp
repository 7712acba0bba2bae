#include "Interfaces/Corvane/impl/connection/ReceivedReply.hpp"

#include "Interfaces/Corvane/impl/trace/TracePacket.hpp"
#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"

namespace Corvane {

bool ReceivedReply::receive(PhysicalConnection& session, std::uint64_t& bytesOnWire, Runtime::Error& error,
                            std::uint32_t timeout) {
    m_ownBuffer.release();
    m_isValidated = false;
    void* buffer = m_request.getRawPacket();
    std::size_t length = m_request.getCapacity();
    const bool received = session.receive(&buffer, length, bytesOnWire, m_allocator, error, timeout);

    m_data = static_cast<Communication::Protocol::RawPacket*>(buffer);
    m_length = received ? length : 0;
    if (m_data != m_request.getRawPacket()) {
        m_ownBuffer.adopt(m_data, m_allocator);
    }
    return received;
}

bool ReceivedReply::validate(Tracer* tracer) {
    if (m_isValidated) {
        return true;
    }
    Communication::Protocol::ReplyPacket packet = view();
    m_isValidated = packet.validate(static_cast<std::uint32_t>(m_length)) && packet.GetFirstSegment().isValid();
    if (m_isValidated) [[likely]] {
        tracePacket(tracer, packet);
    } else {
        traceAsInvalid(tracer);
    }
    return m_isValidated;
}

void ReceivedReply::traceAsInvalid(Tracer* tracer) const {
    TRACE_LINE(tracer, PACKET_DEBUG,
               "<INVALID REPLY>" << zemtc::endl
                                 << InterfacesCommon::tracebuffer(m_data, m_length) << zemtc::endl
                                 << "</INVALID REPLY>");
}

void ReceivedReply::passTo(ReplyPacket& reply) noexcept {
    if (m_ownBuffer.isValid()) {
        m_ownBuffer.movePacketMemoryTo(reply);
    } else {
        m_request.passBufferTo(reply);
    }
}

}  // namespace Corvane
