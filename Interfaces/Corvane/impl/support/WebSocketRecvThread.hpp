#pragma once

#include "BasisClient/Execution/Thread.hpp"
#include "Interfaces/Corvane/impl/support/WebSocketBuffer.hpp"
#include "Interfaces/Corvane/impl/support/WebSocketChannel.hpp"

namespace Network {

/// Reads the frames of a WebSocket as they come: it puts data into the buffer, answers pings, and sends its own while
/// the line is idle. It never waits in order to send, or a peer that writes before it reads would stop both sides.
class WebSocketRecvThread final : public ExecutionClient::Thread, WebSocketChannel::Waiter {
public:
    /// A frame with more than `largestFrame` bytes is an error. `pingTimeout` is in milliseconds, 0 for no pings.
    /// Channel, buffer and `tracerSource`, which may be null, are used until the thread is joined.
    WebSocketRecvThread(WebSocketChannel& channel, WebSocketBuffer& buffer, zemtc::allocator& allocator,
                        std::size_t largestFrame, std::uint32_t pingTimeout, const Corvane::TracerSource* tracerSource);

private:
    bool run(void*& exitValue) override;
    void receiveUntilEnd();
    /// Returns false at the end of the session.
    bool receiveFrame();
    void owePong(std::string_view ping);
    Deadline beforeWait() override;

    WebSocketChannel& m_channel;
    WebSocketBuffer& m_buffer;
    zemtc::allocator& m_allocator;
    const Corvane::TracerSource* const m_tracerSource;
    const std::size_t m_largestFrame;
    const zemtc::auto_ptr<char> m_frame;

    const std::uint32_t m_pingTimeout;
    Deadline m_nextPing;
    std::uint64_t m_pingCount = 0;
    zemtc::string m_owedPong;  ///< The payload for the latest ping; empty when that is answered.
    bool m_isFlushed = true;   ///< The channel keeps no rest of a frame of this thread.
};

}  // namespace Network
