#include "Interfaces/Corvane/impl/support/WebSocketRecvThread.hpp"

#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "zemt/stdexcept.hpp"

namespace Network {
namespace {

using Opcode = WebSocketChannel::Opcode;

/// The payload of our pings, and of the answer to an empty one.
constexpr std::string_view ONE_BYTE("\0", 1);

/// The milliseconds after which what could not be sent is tried again.
constexpr std::uint32_t RETRY_INTERVAL = 20;

}  // namespace

WebSocketRecvThread::WebSocketRecvThread(WebSocketChannel& channel, WebSocketBuffer& buffer,
                                         zemtc::allocator& allocator, std::size_t largestFrame,
                                         std::uint32_t pingTimeout, const Corvane::TracerSource* tracerSource)
    : Thread("WebSocketRecvThread"),
      m_channel(channel),
      m_buffer(buffer),
      m_allocator(allocator),
      m_tracerSource(tracerSource),
      m_largestFrame(largestFrame),
      m_frame(zemtc::make_buffer(allocator, largestFrame)),
      m_pingTimeout(pingTimeout),
      m_nextPing(pingTimeout),
      m_owedPong(allocator) {}

bool WebSocketRecvThread::run(void*& exitValue) {
    exitValue = nullptr;
    zemtc::string error(m_allocator);
    ignoringFailure([&] {
        try {
            receiveUntilEnd();
        } catch (const zemtc::bad_alloc&) {
            throw;  // reads as an orderly end
        } catch (...) {
            error = describeCurrentFailure(m_allocator);
        }
    });
    m_buffer.end(error.empty() ? nullptr : error.c_str());
    ignoringFailure(InterfacesCommon::TraceStreamer::cleanupThread);
    return true;
}

void WebSocketRecvThread::receiveUntilEnd() {
    const InterfacesCommon::TracedCall call(streamerOf(m_tracerSource), "WebSocketRecvThread::run", this);
    do {
        m_nextPing = Deadline(m_pingTimeout);
        while (!m_buffer.waitForRoom(beforeWait())) {
        }
    } while (receiveFrame());
}

bool WebSocketRecvThread::receiveFrame() {
    const std::optional<WebSocketChannel::Frame> frame = m_channel.receive({m_frame.get(), m_largestFrame}, *this);
    if (!frame || frame->opcode == Opcode::Close) {
        TRACE_LINE(m_tracerSource, METHOD_INFO,
                   "WebSocket::recv() - closing connection - close flag: " << (frame ? "Y" : "N"));
        return false;
    }
    const std::string_view payload = frame->payload;
    if (frame->opcode == Opcode::Ping) {
        owePong(payload.empty() ? ONE_BYTE : payload);
    } else if (frame->opcode == Opcode::Pong) {
        TRACE_LINE(m_tracerSource, METHOD_INFO,
                   "WebSocket::recv() - server ponged (" << payload.size() << " bytes), looping recv");
    } else {
        m_buffer.append(payload);
        TRACE_LINE(m_tracerSource, METHOD_INFO, "WebSocket::recv() - buffered " << payload.size() << " bytes");
        TRACE_LINE(m_tracerSource, METHOD_DEBUG, "WebSocket::recv() - signalled semaphore");
    }
    return true;
}

void WebSocketRecvThread::owePong(std::string_view ping) {
    TRACE_LINE(m_tracerSource, METHOD_INFO,
               "WebSocket::recv() - client ponging for ping (sending " << ping.size() << " bytes), looping recv");
    m_owedPong.assign(ping.data(), ping.size());
}

/// Sends the pong that is owed and the ping that is due. A ping that can't go out now is left out.
Deadline WebSocketRecvThread::beforeWait() {
    if (!m_owedPong.empty() && m_channel.trySend(Opcode::Pong, m_owedPong.view())) {
        m_owedPong.clear();
        m_isFlushed = false;
    }
    if (m_nextPing.hasPassed()) {
        m_nextPing = Deadline(m_pingTimeout);
        ++m_pingCount;
        TRACE_LINE(m_tracerSource, METHOD_INFO,
                   "WebSocket::recv() - timed out (" << m_pingTimeout << "ms), sending 1 byte ping #" << m_pingCount);
        if (m_channel.trySend(Opcode::Ping, ONE_BYTE)) {
            m_isFlushed = false;
        }
    }
    m_isFlushed = m_isFlushed || m_channel.tryFlush();
    return m_isFlushed && m_owedPong.empty() ? m_nextPing : Deadline(RETRY_INTERVAL);
}

}  // namespace Network
