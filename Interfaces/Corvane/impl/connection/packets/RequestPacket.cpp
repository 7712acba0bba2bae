// What a request packet does with its buffer. The parts that it adds are in ../StandingParts.cpp.
#include "Interfaces/Corvane/impl/connection/packets/RequestPacket.hpp"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Interfaces/Corvane/impl/errors/Diagnostics.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/stdexcept.hpp"

namespace Corvane {

namespace Protocol = Communication::Protocol;

void RequestPacket::adopt(RawPacket* buffer, std::uint32_t size, PacketCache* lender) noexcept {
    destroy();
    setRawPacket(buffer);
    m_lender = lender;
    m_capacity = size;
    reset(size);
}

void RequestPacket::allocate(std::uint32_t size) {
    destroy();
    size = std::max(size, Protocol::PACKET_HEADER_SIZE);
    adopt(static_cast<RawPacket*>(getAllocator().allocate(size)), size);
}

void RequestPacket::destroy() noexcept {
    giveCargoBack();
    releaseBuffer();
    m_statementContextSetCount = 0;
}

void RequestPacket::giveCargoBack() noexcept {
    if (m_cargo) [[unlikely]] {
        m_cargo->giveBack();
        m_cargo.reset();
    }
}

void RequestPacket::releaseBuffer() noexcept {
    if (m_lender != nullptr) {
        m_lender->releasePacket(getRawPacket(), m_capacity);
    } else if (isValid()) {
        getAllocator().deallocate(getRawPacket());
    }
    setRawPacket(nullptr);
    m_lender = nullptr;
    m_capacity = 0;
}

void RequestPacket::passBufferTo(ReplyPacket& reply) noexcept {
    reply.adopt(getRawPacket(), getAllocator(), m_lender, m_lender != nullptr ? m_capacity : 0);
    setRawPacket(nullptr);
    m_lender = nullptr;
    m_capacity = 0;
}

bool RequestPacket::moveTo(RequestPacket& target) noexcept {
    if (target.getRawPacket() == getRawPacket()) {
        return true;
    }
    if (!isValid() || getLength() > std::min(m_capacity, target.m_capacity)) {
        return false;
    }
    std::memcpy(target.getRawPacket(), getRawPacket(), getLength());
    target.ReplaceRawPacketPointer(target.getRawPacket(), target.m_capacity);
    target.m_statementContextSetCount = m_statementContextSetCount;
    target.giveCargoBack();
    target.m_cargo = std::move(m_cargo);
    return true;
}

bool RequestPacket::resizePacketWithin(std::uint64_t limit, RequestSegment& segment, Protocol::Part& part,
                                       std::uint64_t extra, Diagnostics& diagnostics) {
    const InterfacesCommon::TracedCall call(getTraceStreamer(), "RequestPacket::resizePacket");
    const std::uint64_t wanted = m_capacity + std::min<std::uint64_t>(extra, INT64_MAX);
    const std::uint64_t newSize = Protocol::padded(std::max<std::uint64_t>(wanted, Protocol::PACKET_HEADER_SIZE));
    if (zemtc::ostream* const stream = call.getStream()) {
        *stream << "newSize=" << newSize << zemtc::endl << "packetSizeLimit=" << limit << zemtc::endl;
    }
    if (newSize > std::min<std::uint64_t>(limit, INT32_MAX)) {
        diagnostics.errors.setRuntimeError(getTracer(), ErrorCode::RequestTooLargeWithSizes, newSize, limit);
        return call.returns(false);
    }

    RawPacket* buffer = nullptr;
    try {
        buffer = static_cast<RawPacket*>(getAllocator().allocate(newSize));
    } catch (const zemtc::bad_alloc&) {
        destroy();
        segment = {};
        part.setRawPart(nullptr);
        diagnostics.errors.addMemoryAllocationFailed();
        return call.returns(false);
    }
    const auto capacity = static_cast<std::uint32_t>(newSize);
    if (!isValid()) {
        adopt(buffer, capacity);
        return call.returns(true);
    }

    // All of the old buffer, since the data of an open part is not yet counted in the packet's length.
    std::memcpy(buffer, getRawPacket(), m_capacity);
    const std::int16_t segmentNumber = segment.getSegmentNumber();
    if (part.isValid()) {
        const std::ptrdiff_t offset = Protocol::bytesOf(part.getRawPart()) - Protocol::bytesOf(getRawPacket());
        part.setRawPart(reinterpret_cast<Protocol::RawPart*>(Protocol::bytesOf(buffer) + offset));
    }
    releaseBuffer();
    ReplaceRawPacketPointer(buffer, capacity);
    m_capacity = capacity;
    UpdateSegmentPointer(segment, segmentNumber);
    return call.returns(true);
}

}  // namespace Corvane
