#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"

#include "zemt/allocator.hpp"

namespace Corvane {

void ReplyPacket::adopt(Communication::Protocol::RawPacket* buffer, zemtc::allocator& allocator,
                        PacketCache* connection, std::uint32_t bufferSize) noexcept {
    if (buffer != getRawPacket()) {
        release();
    }
    setRawPacket(buffer);
    m_allocator = &allocator;
    m_connection = connection;
    m_bufferSize = bufferSize;
}

void ReplyPacket::borrow(Communication::Protocol::RawPacket* buffer) noexcept {
    release();
    setRawPacket(buffer);
    m_allocator = nullptr;
    m_connection = nullptr;
    m_bufferSize = 0;
}

void ReplyPacket::release() noexcept {
    if (m_allocator == nullptr || !isValid()) {
        return;
    }
    if (m_connection != nullptr) {
        m_connection->releasePacket(getRawPacket(), m_bufferSize);
    } else {
        m_allocator->deallocate(getRawPacket());
    }
    setRawPacket(nullptr);
}

void ReplyPacket::movePacketMemoryTo(ReplyPacket& target) noexcept {
    if (&target == this) {
        return;
    }
    target.release();
    target.setRawPacket(getRawPacket());
    target.m_allocator = m_allocator;
    target.m_connection = m_connection;
    target.m_connectionID = m_connectionID;
    target.m_bufferSize = m_bufferSize;
    setRawPacket(nullptr);
}

}  // namespace Corvane
