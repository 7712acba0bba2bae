#include "Interfaces/Corvane/impl/support/WebSocketBuffer.hpp"

#include <algorithm>

#include "BasisClient/Synchronization/LockedScope.hpp"

namespace Network {

using SynchronizationClient::LockedScope;

template <class Condition>
bool WebSocketBuffer::waitUntil(SynchronizationClient::SystemCondVariable& change, const Deadline& deadline,
                                Condition condition) {
    const LockedScope scope(m_mutex);
    while (!condition()) {
        const std::optional<std::uint64_t> left = deadline.remaining();
        if (!left) {
            return false;
        }
        change.timedWait(m_mutex, *left);
    }
    return true;
}

bool WebSocketBuffer::waitForRoom(const Deadline& deadline) {
    return waitUntil(m_forThread, deadline, [this] { return m_size < m_limit; });
}

bool WebSocketBuffer::waitForData(const Deadline& deadline) {
    return waitUntil(m_forOwner, deadline, [this] { return m_size != 0 || m_state != State::Open || m_isAborted; });
}

bool WebSocketBuffer::waitForEnd(const Deadline& deadline) {
    return waitUntil(m_forOwner, deadline, [this] { return m_state != State::Open; });
}

void WebSocketBuffer::append(std::string_view bytes) {
    LockedScope scope(m_mutex);
    if (m_discards || bytes.empty()) {
        return;
    }
    if (bytes.size() > m_capacity - m_size) {
        grow(std::max(m_size + bytes.size(), 2 * std::min(m_capacity, m_limit)));
    }
    const std::size_t back = (m_front + m_size) % m_capacity;
    const std::size_t first = bytes.copy(m_ring.get() + back, m_capacity - back);
    bytes.copy(m_ring.get(), bytes.size() - first, first);
    m_size += bytes.size();
    scope.unlock();
    m_forOwner.signal();
}

void WebSocketBuffer::grow(std::size_t capacity) {
    zemtc::auto_ptr<char> ring = zemtc::make_buffer(m_allocator, capacity);
    copyFront(ring.get(), m_size);
    m_ring = std::move(ring);
    m_capacity = capacity;
    m_front = 0;
}

void WebSocketBuffer::copyFront(char* destination, std::size_t count) const noexcept {
    const std::size_t first = std::min(count, m_capacity - m_front);
    std::copy_n(m_ring.get() + m_front, first, destination);
    std::copy_n(m_ring.get(), count - first, destination + first);
}

WebSocketBuffer::Taken WebSocketBuffer::take(void* destination, std::size_t size) {
    LockedScope scope(m_mutex);
    if (m_isAborted) {
        return {0, m_size, State::Aborted};
    }
    const Taken taken{std::min(size, m_size), m_size, m_state};
    copyFront(static_cast<char*>(destination), taken.count);
    m_size -= taken.count;
    m_front = m_size != 0 ? (m_front + taken.count) % m_capacity : 0;
    scope.unlock();
    if (taken.available >= m_limit) {
        m_forThread.signal();
    }
    return taken;
}

void WebSocketBuffer::end(const char* error) noexcept {
    const LockedScope scope(m_mutex);
    m_state = error != nullptr ? State::Failed : State::Ended;
    if (error != nullptr) {
        std::string_view(error).copy(m_errorText, sizeof m_errorText - 1);
    }
    m_forOwner.signal();
}

void WebSocketBuffer::discard() {
    const LockedScope scope(m_mutex);
    m_discards = true;
    m_size = 0;
    m_forThread.signal();
}

void WebSocketBuffer::setAborted(bool isAborted) {
    const LockedScope scope(m_mutex);
    m_isAborted = isAborted;
    m_forOwner.signal();
}

bool WebSocketBuffer::isAborted() {
    const LockedScope scope(m_mutex);
    return m_isAborted;
}

}  // namespace Network
