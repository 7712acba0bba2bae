#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/RequestPacket.hpp"

namespace Corvane {

class PhysicalConnection;

/// The bytes of a reply that nobody has taken over yet. They lie in the buffer of their request, or in a larger one,
/// which this object owns.
class ReceivedReply {
public:
    /// The request may be empty. A larger buffer comes from `allocator`.
    ReceivedReply(RequestPacket& request, zemtc::allocator& allocator) noexcept
        : m_request(request), m_allocator(allocator) {}

    /// Waits for a reply, which takes the place of an earlier one. The arguments are those of the session's `receive`.
    bool receive(PhysicalConnection& session, std::uint64_t& bytesOnWire, Runtime::Error& error, std::uint32_t timeout);

    /// Until `validate` has accepted it, only its header may be read.
    Communication::Protocol::ReplyPacket view() const noexcept { return Communication::Protocol::ReplyPacket(m_data); }
    std::size_t length() const noexcept { return m_length; }

    /// Returns whether the reply is well formed and has a segment. The first call dumps it to the packet trace.
    bool validate(Tracer* tracer);
    bool isValidated() const noexcept { return m_isValidated; }
    /// Dumps the bytes as those of a reply that can't be used. The tracer may be null.
    void traceAsInvalid(Tracer* tracer) const;

    /// Makes `reply` the owner of the buffer. The readers above go on working while it is.
    void passTo(ReplyPacket& reply) noexcept;

private:
    RequestPacket& m_request;
    zemtc::allocator& m_allocator;
    ReplyPacket m_ownBuffer;
    Communication::Protocol::RawPacket* m_data = nullptr;
    std::size_t m_length = 0;
    bool m_isValidated = false;
};

}  // namespace Corvane
