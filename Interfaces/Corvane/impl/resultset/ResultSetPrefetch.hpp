// The FETCH that a result set sends ahead, so that the next chunk travels while the application reads the second half
// of the current one.
//
//     Idle -- send --> Sent -- the connection needs the session --> Cached, or Failed
//     Idle <-- get or discard -- any state
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/RequestHead.hpp"
#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"

namespace Corvane {

class FetchChunk;
class FetchInfo;

/// While the request is on the wire the connection has a mark that names this object, and has it receive the reply
/// before it uses a session otherwise. Errors and warnings wait in the diagnostics of the fetch context until the
/// result set asks for the chunk. All of it runs on the thread that holds the connection.
class ResultSetPrefetch final : public OutstandingPrefetch {
public:
    /// Is enabled for a forward-only result as the settings "prefetch" and "allowPrefetchLob" say.
    ResultSetPrefetch(FetchInfo& fetchInfo, bool isForwardOnly);
    ResultSetPrefetch(const ResultSetPrefetch&) = delete;
    ResultSetPrefetch& operator=(const ResultSetPrefetch&) = delete;
    /// Takes the connection's mark off, but receives nothing: call `discardPrefetchReply` first.
    ~ResultSetPrefetch();

    /// Whether the next chunk has not been asked for.
    bool isIdle() const noexcept { return m_state == State::Idle; }
    /// Whether a cursor on `row` has come far enough for a request.
    bool isDueAt(std::int64_t row) const noexcept { return row >= m_nextPosToPrefetch && isIdle(); }
    /// Makes a request due from the middle of a new chunk on, unless that is small.
    void setNextPosToPrefetch(const FetchChunk& chunk);

    /// Only while idle. After a failure it stays so.
    Corvane_Retcode sendPrefetchRequest(std::int64_t rowCount);
    /// Only when not idle. Returns the outcome of the request with its reply, for which it may wait, and is idle again.
    Corvane_Retcode getPrefetchReply(ReplyPacket& reply);
    /// Waits for an outstanding reply, and drops it with its errors.
    void discardPrefetchReply();

    Corvane_Retcode receiveAndCachePrefetchReply(Diagnostics& diagnostics) override;
    void receiveAndCachePrefetchReplyNoError() override;

private:
    enum class State : std::uint8_t {
        Idle,
        Sent,
        Receiving,  ///< The processing of the reply may lead the connection back here.
        Cached,
        Failed,
    };

    static constexpr std::int64_t NEVER = INT64_MAX;

    /// Does nothing unless the request is on the wire.
    void receivePrefetchReply();
    bool wasCancelled() const noexcept;
    void clearMark() noexcept;
    /// Whether the reply has rolled back, and the application has gone on without knowing. It would take the error for
    /// the end of what it has done since.
    bool hasRolledBackUnseen() const noexcept;

    FetchInfo& m_fetchInfo;
    const bool m_enabled;
    State m_state = State::Idle;
    std::int64_t m_nextPosToPrefetch = NEVER;
    ReplyPacket m_cachedReply;
    Corvane_Retcode m_cachedReturnCode = CORVANE_OK;
    std::uint64_t m_transactionsEnded = 0;  ///< With the one that a failed reply has rolled back; 0 if it hasn't.
};

}  // namespace Corvane
