// The owner of a received reply's buffer.
#pragma once

#include <cstdint>

#include "protocol/Packet.hpp"

namespace zemtc {
class allocator;
}

namespace Corvane {

/// The side of a connection that takes packet buffers back, to keep one for the next request.
class PacketCache {
public:
    /// Keeps or frees the buffer. Called from destructors, so it must not throw.
    virtual void releasePacket(Communication::Protocol::RawPacket* buffer, std::uint32_t size) = 0;

protected:
    ~PacketCache() = default;
};

/// A reply view that gives its buffer back when it ends. It may be empty.
class ReplyPacket : public Communication::Protocol::ReplyPacket {
public:
    ReplyPacket() noexcept = default;
    /// Takes the buffer over, as `adopt` does.
    ReplyPacket(Communication::Protocol::RawPacket* buffer, zemtc::allocator& allocator) noexcept {
        adopt(buffer, allocator);
    }
    ReplyPacket(const ReplyPacket&) = delete;
    ReplyPacket& operator=(const ReplyPacket&) = delete;
    ~ReplyPacket() { release(); }

    /// Releases what is held and takes over a buffer of `allocator`. With a `connection`, which must outlive the
    /// holder, the buffer and its size go to that instead.
    void adopt(Communication::Protocol::RawPacket* buffer, zemtc::allocator& allocator,
               PacketCache* connection = nullptr, std::uint32_t bufferSize = 0) noexcept;

    /// Releases what is held and views a buffer that stays somebody else's, such as the request's.
    void borrow(Communication::Protocol::RawPacket* buffer) noexcept;

    /// Gives the buffer back; does nothing without a buffer or an allocator.
    void release() noexcept;

    /// Releases what `target` holds and hands it this buffer with all that is known about it.
    void movePacketMemoryTo(ReplyPacket& target) noexcept;

    zemtc::allocator* getAllocator() const noexcept { return m_allocator; }
    PacketCache* getConnection() const noexcept { return m_connection; }

    /// The id of the physical connection that received the reply.
    std::int32_t getConnectionID() const noexcept { return m_connectionID; }
    void setConnectionID(std::int32_t id) noexcept { m_connectionID = id; }

private:
    using Packet::setRawPacket;  // would lose the buffer that is held, and later free one that isn't

    zemtc::allocator* m_allocator = nullptr;
    PacketCache* m_connection = nullptr;
    std::int32_t m_connectionID = 0;
    std::uint32_t m_bufferSize = 0;  ///< 0 for a buffer that no connection takes back.
};

}  // namespace Corvane
