#include "Interfaces/Corvane/impl/connection/ExecutionRecord.hpp"

#include "Interfaces/Corvane/impl/transport/PhysicalConnection.hpp"

namespace Corvane {

using SynchronizationClient::LockedScope;

ExecutionRecord::ExecutionRecord() noexcept = default;
ExecutionRecord::~ExecutionRecord() = default;

// A session that leaves the record is let go of outside the mutex: that may be its end, which takes its own.

void ExecutionRecord::begin(const SessionPtr& session) noexcept {
    SessionPtr previous = session;
    const LockedScope scope(m_mutex);
    m_executingConnection.swap(previous);
    session->setRequestOutstanding(true);
    ++m_executionGeneration;
    m_aborted.store(false, std::memory_order_relaxed);
}

void ExecutionRecord::end() noexcept {
    SessionPtr previous;
    const LockedScope scope(m_mutex);
    m_executingConnection.swap(previous);
    if (previous) {
        previous->setRequestOutstanding(false);
    }
    ++m_executionGeneration;
}

void ExecutionRecord::repeatAbort() {
    if (m_aborted) [[unlikely]] {
        abort();
    }
}

void ExecutionRecord::setReceiveInProgress(bool receiving) noexcept {
    const LockedScope scope(m_mutex);
    m_receiveInProgress.store(receiving, std::memory_order_relaxed);
}

void ExecutionRecord::beginReconnect(bool stoppable) noexcept {
    m_reconnect = stoppable ? Reconnect::Stoppable : Reconnect::SingleAttempt;
}

void ExecutionRecord::endReconnect() noexcept {
    m_reconnect = Reconnect::None;
}

void ExecutionRecord::clear() noexcept {
    end();
    m_cancelledWithDisconnect = false;
}

ExecutionRecord::Request ExecutionRecord::current() const noexcept {
    const LockedScope scope(m_mutex);
    return {m_executingConnection, m_executionGeneration};
}

bool ExecutionRecord::stopReconnect() noexcept {
    Reconnect state = Reconnect::Stoppable;
    return m_reconnect.compare_exchange_strong(state, Reconnect::Stopped) || state == Reconnect::Stopped;
}

bool ExecutionRecord::abort() {
    const LockedScope scope(m_mutex);
    if (!m_executingConnection) {
        return false;
    }
    m_aborted = true;
    m_executingConnection->abort();
    return true;
}

bool ExecutionRecord::abort(const Request& request) {
    const LockedScope scope(m_mutex);
    return isRunning(request) && abort();
}

bool ExecutionRecord::isRunning(const Request& request) const noexcept {
    const LockedScope scope(m_mutex);
    return m_executingConnection && m_executionGeneration == request.generation;
}

}  // namespace Corvane
