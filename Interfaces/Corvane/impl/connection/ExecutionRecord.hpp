#pragma once

#include <atomic>
#include <cstdint>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class PhysicalConnection;

/// What a connection is doing just now: all that `cancel` and `abort` touch from their threads. Its mutex is the last
/// of the connection's locks, and nobody waits for a server while holding it.
class ExecutionRecord {
public:
    using SessionPtr = zemtc::shared_ptr<PhysicalConnection>;

    /// One request. The session is empty when there is none.
    struct Request {
        SessionPtr session;
        std::uint32_t generation = 0;
    };

    ExecutionRecord() noexcept;
    ~ExecutionRecord();

    // ---- For the thread that holds the connection

    /// Records a request on `session` and marks it as outstanding there, until `end`.
    void begin(const SessionPtr& session) noexcept;
    void end() noexcept;
    /// A transport forgets an abort when it begins to send. To be called after the send, this repeats such an abort.
    void repeatAbort();

    /// Between the two calls the thread must change nothing that a cancel copies.
    void setReceiveInProgress(bool receiving) noexcept;

    /// `stoppable` says that the reconnect may wait between its attempts.
    void beginReconnect(bool stoppable) noexcept;
    void endReconnect() noexcept;
    bool isReconnectStopped() const noexcept { return m_reconnect == Reconnect::Stopped; }

    /// For a connection that starts over: ends the request and forgets a forced cancel. A running reconnect goes on.
    void clear() noexcept;

    // ---- For any thread

    Request current() const noexcept;
    bool isExecuting() const noexcept { return static_cast<bool>(current().session); }
    bool isReceiveInProgress() const noexcept { return m_receiveInProgress.load(std::memory_order_relaxed); }
    bool isReconnectInProgress() const noexcept { return m_reconnect != Reconnect::None; }

    /// Tells a stoppable reconnect to give up. Returns false when there is none.
    bool stopReconnect() noexcept;

    /// Aborts the socket of the running request. Returns false when there is none.
    bool abort();
    /// The same, but only while `request` is the running one.
    bool abort(const Request& request);
    bool isRunning(const Request& request) const noexcept;

    /// Calls `copy` if the connection's thread is waiting for the reply to `request`, and keeps it from going on until
    /// `copy` has returned. Returns whether it did.
    template <class Copy>
    bool whileReceiving(const Request& request, Copy&& copy) const {
        const SynchronizationClient::LockedScope scope(m_mutex);
        if (!isReceiveInProgress() || !isRunning(request)) {
            return false;
        }
        copy();
        return true;
    }

    /// Whether a cancel has asked the server to close the session.
    bool isCancelledWithDisconnect() const noexcept { return m_cancelledWithDisconnect; }
    void setCancelledWithDisconnect(bool cancelled) noexcept { m_cancelledWithDisconnect = cancelled; }

private:
    enum class Reconnect : std::uint8_t { None, SingleAttempt, Stoppable, Stopped };

    mutable SynchronizationClient::SystemMutex m_mutex;
    // Changed under the mutex.
    SessionPtr m_executingConnection;
    std::uint32_t m_executionGeneration = 0;  ///< Advances with every `begin` and `end`.
    std::atomic<bool> m_aborted = false;
    std::atomic<bool> m_receiveInProgress = false;

    std::atomic<Reconnect> m_reconnect = Reconnect::None;
    std::atomic<bool> m_cancelledWithDisconnect = false;
};

}  // namespace Corvane
