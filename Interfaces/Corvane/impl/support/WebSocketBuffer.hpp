#pragma once

#include <cstddef>
#include <string_view>

#include "BasisClient/Synchronization/SystemCondVariable.hpp"
#include "Interfaces/Corvane/impl/support/Deadline.hpp"
#include "zemt/memory.hpp"

namespace Network {

/// All that the receive thread of a WebSocket shares with its owner: the bytes not yet taken, the end of the stream,
/// and an abort. The bytes lie in a ring that only grows.
class WebSocketBuffer {
public:
    enum class State {
        Open,
        Ended,    ///< No more bytes will come.
        Failed,   ///< Likewise, and `errorText` says why.
        Aborted,  ///< Nothing is given out.
    };

    struct Taken {
        std::size_t count;
        std::size_t available;  ///< What the buffer held before.
        State state;
    };

    /// There is room while the buffer holds fewer than `limit` bytes.
    WebSocketBuffer(zemtc::allocator& allocator, std::size_t limit) : m_allocator(allocator), m_limit(limit) {}

    // ---- For the receive thread

    /// Returns false when the deadline passes first.
    bool waitForRoom(const Deadline& deadline);
    /// Takes all bytes, also beyond the limit. Throws `bad_alloc`, and has then taken none.
    void append(std::string_view bytes);
    /// The thread's last call. `error` is null for an orderly end.
    void end(const char* error) noexcept;

    // ---- For the owner

    /// Moves up to `size` bytes out, without waiting.
    Taken take(void* destination, std::size_t size);
    /// Waits for bytes, the end or an abort. Returns false when the deadline passes first.
    bool waitForData(const Deadline& deadline);
    /// Only after `take` has reported `Failed`.
    const char* errorText() const noexcept { return m_errorText; }

    /// Drops the bytes and all later ones, so that the thread reads on to the end of the stream.
    void discard();
    /// Returns false when the deadline passes first.
    bool waitForEnd(const Deadline& deadline);

    // ---- For any thread

    void setAborted(bool isAborted);
    bool isAborted();

private:
    template <class Condition>
    bool waitUntil(SynchronizationClient::SystemCondVariable& change, const Deadline& deadline, Condition condition);

    void grow(std::size_t capacity);
    void copyFront(char* destination, std::size_t count) const noexcept;

    zemtc::allocator& m_allocator;
    const std::size_t m_limit;

    SynchronizationClient::SystemMutex m_mutex;  ///< Guards all that follows.
    SynchronizationClient::SystemCondVariable m_forOwner;
    SynchronizationClient::SystemCondVariable m_forThread;
    zemtc::auto_ptr<char> m_ring;
    std::size_t m_capacity = 0;
    std::size_t m_front = 0;  ///< Where the oldest byte lies.
    std::size_t m_size = 0;
    State m_state = State::Open;  ///< Never `Aborted`, which can be taken back.
    bool m_isAborted = false;
    bool m_discards = false;
    char m_errorText[512] = "";  ///< In place, since the end must be told also when memory runs out.
};

}  // namespace Network
