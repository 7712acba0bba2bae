// How a `SocketCommunication` sends and receives packets.
//
// In a compressed packet the packet header and the first segment header stay as they are, and one LZ4 block stands for
// all that follows them, the "body". The varpart length is then that of the bytes on the wire; the header's other
// length field has the length before compression.

#include <cstring>

#include <lz4.h>

#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "Interfaces/Corvane/impl/transport/CaptureFiles.hpp"
#include "Interfaces/Corvane/impl/transport/SocketCommunication.hpp"
#include "interfaces-common/TracePrinters.hpp"
#include "protocol/Packet.hpp"
#include "protocol/PacketTrace.hpp"
#include "zemt/exception.hpp"
#include "zemt/raise.hpp"

namespace Corvane {
namespace {

namespace Protocol = Communication::Protocol;
using Communication::Raw::Stream;
using InterfacesCommon::tracebuffer;
using InterfacesCommon::Trace::Type;
using Protocol::PACKET_HEADER_SIZE;
using Protocol::PacketLayout;
using Protocol::RawPacket;
using Protocol::SEGMENT_HEADER_SIZE;
using Protocol::SegmentLayout;
using support::NO_TIMEOUT;
using support::StopWatch;

/// Where the body of a packet begins.
constexpr std::uint32_t HEADERS_SIZE = PACKET_HEADER_SIZE + SEGMENT_HEADER_SIZE;

constexpr std::size_t SMALLEST_COMPRESSED_REQUEST = 10 * 1024;
constexpr std::size_t LARGEST_PERCENTAGE_WORTH_SENDING = 95;

/// Limits the calls of a stream for the length of a scope.
class TimeLimitScope {
public:
    TimeLimitScope(Stream& stream, std::uint32_t timeout) : m_limited(timeout != NO_TIMEOUT ? &stream : nullptr) {
        if (m_limited != nullptr) {
            m_limited->setTimeout(timeout);
        }
    }

    TimeLimitScope(const TimeLimitScope&) = delete;
    TimeLimitScope& operator=(const TimeLimitScope&) = delete;

    ~TimeLimitScope() {
        if (m_limited != nullptr) {
            m_limited->setTimeout(NO_TIMEOUT);
        }
    }

private:
    Stream* m_limited;
};

bool isCompressed(const RawPacket& header) noexcept {
    return PacketLayout::Options::get(&header).contains(Protocol::PacketOptionEnum::COMPRESSED);
}

/// Points `buffer` at a new one when the old is too small, or with `force`. The old one stays the caller's.
void ensureSize(void** buffer, std::size_t size, std::size_t neededSize, zemtc::allocator& allocator, bool force) {
    if (force || size < neededSize) {
        *buffer = allocator.allocate(neededSize);
    }
}

/// A ping that keeps an idle connection alive. It may be sent at any time, and its answer is skipped.
bool isHeartbeatRequest(const void* packet, std::size_t length) noexcept {
    if (length != HEADERS_SIZE) {
        return false;
    }
    const auto* const headers = static_cast<const Protocol::PacketHeaderAndReplySegmentHeader*>(packet);
    return PacketLayout::PacketCount::get(&headers->packet) == 0 &&
           SegmentLayout::Type::get(&headers->segment) == Protocol::MessageTypeEnum::PING;
}

std::int64_t packetTraceLimit(const TracerSource* source) {
    const Tracer* const tracer = source != nullptr ? source->getCurrentTracer() : nullptr;
    return tracer != nullptr ? tracer->getPacketSizeLimit() : -1;
}

const char* directionName(bool isSend) noexcept {
    return isSend ? "send" : "recv";
}

/// Throws the current exception again. A time-out names the whole `limit`, of which the stream knows only what was left
/// for its last call.
[[noreturn]] void rethrowWithLimit(std::uint32_t limit) {
    try {
        throw;
    } catch (zemtc::exception& error) {
        const int number = error.error_no();
        if (number == Network::ERR_NETWORK_RECV_TIMEOUT || number == Network::ERR_NETWORK_SEND_TIMEOUT ||
            number == Network::ERR_NETWORK_CONNECT_TIMEOUT) {  // the last is that of a WebSocket
            error << zemtc::message_replace("timeout", limit);
        }
        throw;
    }
}

}  // namespace

// ---- Requests

void SocketCommunication::request(void* packet, std::size_t length, std::uint32_t timeout, std::int64_t& networkTime,
                                  bool compress) {
    requireOpen();
    m_lastCompressedDataLength = 0;
    try {
        // A heartbeat in the middle of a round trip must not swallow the abort that is meant for that round trip.
        if (!m_lastWasSend && m_socket) {
            m_socket->resetAbort();
        }
        networkTime = sendBuffer(packet, length, timeout, compress);
        m_hasSentHeartbeat = isHeartbeatRequest(packet, length);
        if (!m_hasSentHeartbeat) {
            notePacket(packet, true);
        }
    } catch (...) {
        destroyStream();
        rethrowWithLimit(timeout);
    }
}

std::int64_t SocketCommunication::sendBuffer(const void* packet, std::size_t length, std::uint32_t timeout,
                                             bool compress) {
    if (m_captureFiles) [[unlikely]] {
        m_captureFiles->noteRequest(packet, length);
        if (isReplay()) {
            return 0;
        }
    }
    if (compress) {
        compressRequest(packet, length);
        m_lastCompressedDataLength = length;
    }
    return sendAll(packet, length, timeout);
}

void SocketCommunication::compressRequest(const void*& packet, std::size_t& length) {
    if (length < SMALLEST_COMPRESSED_REQUEST) {
        return;
    }

    unsigned char* compressed = nullptr;
    int blockLength = 0;
    if (length - HEADERS_SIZE <= LZ4_MAX_INPUT_SIZE) {
        const std::size_t room = length * LARGEST_PERCENTAGE_WORTH_SENDING / 100;
        compressed = scratchBuffer(room);
        blockLength = LZ4_compress_default(
            static_cast<const char*>(packet) + HEADERS_SIZE, reinterpret_cast<char*>(compressed) + HEADERS_SIZE,
            static_cast<int>(length - HEADERS_SIZE), static_cast<int>(room - HEADERS_SIZE));
    }
    if (blockLength <= 0) {
        if (zemtc::ostream* trace = traceStream(Type::Packet)) {
            *trace << "WARNING: COMPRESSION FAILED - LIKELY DUE TO UNCOMPRESSIBLE DATA" << zemtc::endl << zemtc::endl;
        }
        return;
    }

    const std::uint32_t varpartLength = SEGMENT_HEADER_SIZE + static_cast<std::uint32_t>(blockLength);
    const std::size_t compressedLength = PACKET_HEADER_SIZE + varpartLength;
    std::memcpy(compressed, packet, HEADERS_SIZE);
    Protocol::Packet::adjustHeaderAfterCompress(reinterpret_cast<RawPacket*>(compressed), varpartLength);
    if (zemtc::ostream* trace = traceStream(Type::Packet)) {
        *trace << "REQUEST COMPRESSED PACKET UNCOMPRESSED VARPARTLENGTH: " << length - PACKET_HEADER_SIZE
               << zemtc::endl;
        *trace << "COMPRESSED VARPARTLENGTH: " << varpartLength << zemtc::endl;
        *trace << "(PACKET COMPRESSION RATE: " << static_cast<double>(length) / static_cast<double>(compressedLength)
               << ')' << zemtc::endl;
    }
    packet = compressed;
    length = compressedLength;
}

// ---- Replies

void SocketCommunication::receive(void** buffer, std::size_t capacity, std::size_t& length, std::uint32_t timeout,
                                  std::int64_t& networkTime, zemtc::allocator& allocator) {
    networkTime = 0;
    requireOpen();
    m_lastCompressedDataLength = 0;
    length = 0;
    try {
        ReplyHeader header;
        auto watch = StopWatch::forTimeout(timeout);
        networkTime += receiveHeader(header, watch);
        while (SegmentLayout::Function::get(&header.segment) == Protocol::FunctionCodeEnum::PING) {
            // The server is still at work, which earns it the whole time again.
            traceLRRPing(header);
            watch = StopWatch::forTimeout(timeout);
            networkTime += receiveHeader(header, watch);
        }

        // The request stays intact behind an error, so that it can be sent again.
        const std::size_t totalLength = checkedLengthOf(header);
        const bool isError = SegmentLayout::Kind::get(&header.segment) == Protocol::SegmentKindEnum::ERROR;
        ensureSize(buffer, capacity, totalLength, allocator, isError);

        auto* const packet = static_cast<unsigned char*>(*buffer);
        const auto bodyLength = static_cast<std::uint32_t>(totalLength - HEADERS_SIZE);
        std::memcpy(packet, &header, HEADERS_SIZE);
        if (isCompressed(header.packet)) {
            // A varpart shorter than its segment header wraps around to a length that is refused.
            const std::uint32_t blockLength = PacketLayout::VarpartLength::get(&header.packet) - SEGMENT_HEADER_SIZE;
            networkTime += receiveAndDecompressBody(packet, blockLength, bodyLength, watch);
        } else {
            networkTime += receiveBuffer(packet + HEADERS_SIZE, bodyLength, watch, Phase::Open);
        }
        length = totalLength;
        notePacket(packet, false);
    } catch (...) {
        destroyStream();
        rethrowWithLimit(timeout);
    }
}

std::int64_t SocketCommunication::receiveHeader(ReplyHeader& header, const StopWatch& watch) {
    const std::int64_t networkTime = receiveBuffer(&header, sizeof header, watch, Phase::Open);
    if (!m_firstReplyChecked) {
        if (PacketLayout::SessionID::get(&header.packet) != 0 || PacketLayout::PacketCount::get(&header.packet) != 0) {
            if (zemtc::ostream* trace = traceStream(Type::Packet)) {
                *trace << "Invalid server reply header:" << zemtc::endl << tracebuffer(&header, sizeof header);
                trace->flush();
            }
            zemtc::raise(CORVANE__ERR_CORVANE_CONNECT_NOT_QUENDA_SERVER());
        }
        m_firstReplyChecked = true;
    }
    return networkTime;
}

void SocketCommunication::traceLRRPing(const ReplyHeader& header) const {
    zemtc::ostream* const trace = traceStream(Type::Packet);
    if (trace == nullptr) {
        return;
    }
    *trace << "SKIPPING HEARTBEAT LONG RUNNING REQUEST REPLY PING " << InterfacesCommon::currenttime << zemtc::endl;
    ReplyHeader repaired = header;
    if (Protocol::ReplyPacket reply(&repaired.packet); reply.validate(sizeof repaired)) {
        *trace << Protocol::TraceReplyPacket{reply, packetTraceLimit(m_tracerSource)};
    } else {
        *trace << "<INVALID HEARTBEAT LRR PING REPLY>" << zemtc::endl;
        *trace << tracebuffer(&header, sizeof header) << zemtc::endl;
        *trace << "</INVALID HEARTBEAT LRR PING REPLY>" << zemtc::endl;
    }
}

std::size_t SocketCommunication::checkedLengthOf(const ReplyHeader& header) const {
    const std::uint32_t varpartLength = isCompressed(header.packet)
                                            ? PacketLayout::CompressedVarpartLength::get(&header.packet)
                                            : PacketLayout::VarpartLength::get(&header.packet);
    const std::uint64_t totalLength = std::uint64_t{PACKET_HEADER_SIZE} + varpartLength;

    // The limit is below 2^31, so what passes here fits every integer that it meets later.
    if (totalLength > m_packetsizelimit) {
        if (zemtc::ostream* trace = traceStream(Type::Debug)) {
            *trace << "varpartlength=" << varpartLength << zemtc::endl;
            *trace << "totalsize=" << totalLength << zemtc::endl;
            *trace << "m_packetsizelimit=" << m_packetsizelimit << zemtc::endl;
        }
        zemtc::raise(CORVANE__ERR_CORVANE_REPLY_TOO_LARGE(), zemtc::message_argument("packetsize", totalLength),
                     zemtc::message_argument("limit", m_packetsizelimit));
    }
    if (varpartLength < SEGMENT_HEADER_SIZE) {
        if (zemtc::ostream* trace = traceStream(Type::Debug)) {
            *trace << "varpartlength=" << varpartLength << zemtc::endl;
        }
        zemtc::raise(CORVANE__ERR_CORVANE_INVALID_REPLYPACKET());
    }
    return totalLength;
}

std::int64_t SocketCommunication::receiveAndDecompressBody(unsigned char* packet, std::uint32_t compressedLength,
                                                           std::uint32_t bodyLength, const StopWatch& watch) {
    // The body is within the size limit, and so is a block that is shorter.
    if (compressedLength == 0 || compressedLength >= bodyLength) {
        if (zemtc::ostream* trace = traceStream(Type::Debug)) {
            *trace << "compressedvarpartlength=" << compressedLength << zemtc::endl;
            *trace << "m_packetsizelimit=" << m_packetsizelimit << zemtc::endl;
        }
        zemtc::raise(CORVANE__ERR_CORVANE_PACKET_DECOMPRESS_FAILED());
    }

    unsigned char* const block = scratchBuffer(compressedLength);
    const std::int64_t networkTime = receiveBuffer(block, compressedLength, watch, Phase::Open);

    // The full form of the reply's dump shows these lengths itself.
    if (zemtc::ostream* trace = traceStream(Type::Packet); trace != nullptr && packetTraceLimit(m_tracerSource) == 0) {
        *trace << "REPLY COMPRESSED PACKET UNCOMPRESSED VARPARTLENGTH: " << bodyLength + SEGMENT_HEADER_SIZE
               << zemtc::endl;
        *trace << "REPLY COMPRESSED VARPARTLENGTH: " << compressedLength + SEGMENT_HEADER_SIZE << zemtc::endl;
    }

    const int produced =
        LZ4_decompress_safe(reinterpret_cast<const char*>(block), reinterpret_cast<char*>(packet) + HEADERS_SIZE,
                            static_cast<int>(compressedLength), static_cast<int>(bodyLength));
    Protocol::Packet::adjustHeaderAfterDecompress(reinterpret_cast<RawPacket*>(packet));
    if (produced != static_cast<int>(bodyLength)) {
        zemtc::raise(CORVANE__ERR_CORVANE_PACKET_DECOMPRESS_FAILED());
    }
    m_lastCompressedDataLength = HEADERS_SIZE + compressedLength;
    return networkTime;
}

std::int64_t SocketCommunication::receiveBuffer(void* buffer, std::size_t length, const StopWatch& watch, Phase phase) {
    if (m_captureFiles && isReplay()) [[unlikely]] {
        m_captureFiles->replayReceived(buffer, length);
        return 0;
    }
    std::int64_t networkTime = 0;
    for (std::size_t received = 0; received < length;) {
        received += receiveSome(static_cast<char*>(buffer) + received, length - received, watch, phase, networkTime);
    }
    if (m_captureFiles) [[unlikely]] {
        m_captureFiles->recordReceived(buffer, length);
    }
    return networkTime;
}

/// What it held is lost when it grows.
unsigned char* SocketCommunication::scratchBuffer(std::size_t size) {
    if (size > m_compressBufferSize) {
        m_compressBuffer = zemtc::make_buffer<unsigned char>(m_allocator, size);
        m_compressBufferSize = size;
    }
    return m_compressBuffer.get();
}

// ---- The order of packets

void SocketCommunication::notePacket(const void* packet, bool isSend) {
    const std::int32_t count = PacketLayout::PacketCount::get(static_cast<const RawPacket*>(packet));
    if (m_checkSendRecvState) {
        checkSendRecvState(count, isSend);
    }
    m_lastPacketCount = count;
    m_lastWasSend = isSend;
}

void SocketCommunication::checkSendRecvState(std::int32_t count, bool isSend) {
    if (isSend == m_lastWasSend) {
        badSendRecvState(count, /*nonFatal=*/false, isSend,
                         isSend ? "sent two requests in a row without receiving the reply between"
                                : "received two replies in a row without sending the request between");
    } else if (isSend) {
        // All packets of a logon have the count 0. Later the count may wrap around.
        const bool follows = static_cast<std::uint32_t>(count) == static_cast<std::uint32_t>(m_lastPacketCount) + 1;
        if ((count != 0 || m_lastPacketCount != 0) && !follows) {
            badSendRecvState(count, /*nonFatal=*/true, isSend,
                             "request packet count is not one more than previous reply count");
        }
    } else if (count != m_lastPacketCount) {
        badSendRecvState(count, /*nonFatal=*/true, isSend,
                         "reply packet count is not the same as the request packet count");
    }
}

void SocketCommunication::badSendRecvState(std::int32_t packetCount, bool nonFatal, bool isSend, const char* reason) {
    InterfacesCommon::TraceStreamer* const streamer = streamerOf(m_tracerSource);
    if (zemtc::ostream* trace = streamer != nullptr ? streamer->getStream() : nullptr) {
        *trace << "SocketCommunication previous packet count: " << m_lastPacketCount << ", previous "
               << directionName(m_lastWasSend) << zemtc::endl;
        *trace << "SocketCommunication current  packet count: " << packetCount << ", current  " << directionName(isSend)
               << zemtc::endl;
        *trace << "SocketCommunication checkSendRecvState failed: " << reason << zemtc::endl;
        if (Tracer* const tracer = m_tracerSource->getCurrentTracer()) {
            tracer->flushTrace();
        }
    }
    if (!nonFatal) {
        zemtc::raise(CORVANE__ERR_CORVANE_INTERNAL_ERROR_REQUEST_REPLY_STATE(), zemtc::msgarg_text("reason", reason));
    }
    m_checkSendRecvState = false;
}

// ---- The stream. A socket raises when the peer has gone; a filter only answers with too few bytes.

std::int64_t SocketCommunication::sendAll(const void* data, std::size_t length, std::uint32_t timeout) {
    Stream& stream = *m_stream;
    if (mayHideItsEnd()) {
        readWhileIdle(timeout);
    }
    const TimeLimitScope limit(stream, timeout);
    std::int64_t elapsed = 0;
    if (stream.send(data, length, elapsed) < static_cast<std::int64_t>(length)) {
        throwWithHost(zemtc::make_error(Network__ERR_NETWORK_SOCKET_SHUTDOWN_wHOST()));
    }
    return elapsed;
}

void SocketCommunication::readWhileIdle(std::uint32_t timeout) {
    Stream& stream = *m_stream;
    const TimeLimitScope limit(stream, timeout);
    while (m_unread.size() < sizeof m_readAhead && m_socket->checkDropped() &&
           (!m_sslFilter || m_sslFilter->receiveAhead())) {
        std::string_view::traits_type::move(m_readAhead, m_unread.data(), m_unread.size());  // The data may be null.
        std::int64_t elapsed = 0;
        const std::int64_t count =
            stream.receive(m_readAhead + m_unread.size(), sizeof m_readAhead - m_unread.size(),
                           m_sslFilter ? Stream::Mode::NonBlocking : Stream::Mode::Blocking, elapsed);
        m_unread = {m_readAhead, m_unread.size() + static_cast<std::size_t>(count)};
        skipHeartbeats();
    }
    if (m_sslFilter && m_sslFilter->hasEnded()) {
        throwWithHost(zemtc::make_error(Network__ERR_NETWORK_SOCKET_SHUTDOWN_wHOST()));
    }
}

void SocketCommunication::skipHeartbeats() {
    for (ReplyHeader header; m_unread.size() >= sizeof header; m_unread.remove_prefix(sizeof header)) {
        std::memcpy(&header, m_unread.data(), sizeof header);
        if (SegmentLayout::Function::get(&header.segment) != Protocol::FunctionCodeEnum::PING) {
            return;
        }
        traceLRRPing(header);
    }
}

std::size_t SocketCommunication::receiveSome(void* buffer, std::size_t size, const StopWatch& watch, Phase phase,
                                             std::int64_t& networkTime) {
    if (m_unread.empty()) {
        if (size >= sizeof m_readAhead) {
            return receiveFromStream(buffer, size, timeLeft(watch, phase), networkTime);
        }
        m_unread = {m_readAhead,
                    receiveFromStream(m_readAhead, sizeof m_readAhead, timeLeft(watch, phase), networkTime)};
    }
    const std::size_t count = m_unread.copy(static_cast<char*>(buffer), size);
    m_unread.remove_prefix(count);
    return count;
}

std::size_t SocketCommunication::receiveFromStream(void* buffer, std::size_t size, std::uint32_t timeout,
                                                   std::int64_t& networkTime) {
    Stream& stream = *m_stream;
    const TimeLimitScope limit(stream, timeout);
    std::int64_t elapsed = 0;
    const std::int64_t count = stream.receive(buffer, size, elapsed);
    networkTime += elapsed;
    if (count <= 0) {
        throwWithHost(zemtc::make_error(Network__ERR_NETWORK_SOCKET_SHUTDOWN_wHOST()));
    }
    return static_cast<std::size_t>(count);
}

std::uint32_t SocketCommunication::timeLeft(const StopWatch& watch, Phase phase) const {
    if (const std::uint32_t left = watch.remaining(); left != 0) [[likely]] {
        return left;
    }
    if (phase == Phase::Opening) {
        zemtc::raise(CORVANE__ERR_CORVANE_CONNECT_TIMEOUT());
    }
    throwWithHost(zemtc::make_error(Network__ERR_NETWORK_RECV_TIMEOUT())
                  << zemtc::message_argument("timeout", watch.limit));
}

void SocketCommunication::throwWithHost(zemtc::exception error) const {
    zemtc::allocator& allocator = m_runtimeItem.getAllocator();
    zemtc::ostringstream details(allocator);
    getDetails(details);
    zemtc::tThrow(error << zemtc::msgarg_text("host", details.rdbuf()->str(allocator).c_str()));
}

}  // namespace Corvane
