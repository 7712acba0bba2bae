#include "Interfaces/node/src_napi/work_queue.hpp"

#include <algorithm>

namespace orvik_talvo_client_2_28_20 {
namespace {

void moveHead(WorkQueue::Entries& from, WorkQueue::Entries& to) {
    to.splice(to.end(), from, from.begin());
}

/// The map's value for `key`, or null.
template <class Map, class Key>
auto* lookUp(Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? nullptr : &found->second;
}

}  // namespace

void WorkQueue::push(const quenda_work_t& item, const Connection* connection, const std::string& key) {
    if (item.work == nullptr || connection == nullptr) {
        (item.work == nullptr ? m_completed : m_incoming).push_back({item, nullptr, {}});
        return;
    }
    ConnTracker& tracker = m_connections[connection];
    if (tracker.itemCount++ == 0) {
        tracker.key = key;
    }
    m_incoming.push_back({item, connection, tracker.key});
    if (!tracker.key.empty()) {
        ++m_keys[tracker.key].totalCount;
    }
}

bool WorkQueue::take(Entries& running) {
    if (!m_ready.empty()) {
        moveHead(m_ready, running);
        return true;
    }
    while (!m_incoming.empty()) {
        if (admitHead()) {
            moveHead(m_incoming, running);
            return true;
        }
    }
    return false;
}

bool WorkQueue::takeOf(const Connection* connection, Entries& running) {
    const auto takeFrom = [&](Entries& entries) {
        const auto entry = std::ranges::find(entries, connection, &Entry::connection);
        if (entry == entries.end()) {
            return false;
        }
        running.splice(running.end(), entries, entry);
        return true;
    };
    if (takeFrom(m_ready)) {
        return true;
    }
    ConnTracker* const tracker = lookUp(m_connections, connection);
    if (tracker == nullptr || tracker->busy) {
        return false;
    }
    ThreadIDTracker* const key = lookUp(m_keys, tracker->key);
    if (key != nullptr && takeFrom(key->waiting)) {
        --m_blockedCount;
    } else {
        takeFrom(m_incoming);
    }
    tracker->busy = true;
    if (key != nullptr) {
        ++key->runningCount;
    }
    return true;
}

/// Either books the first incoming entry as running, or moves it to where it has to wait.
bool WorkQueue::admitHead() {
    const Entry& entry = m_incoming.front();
    if (entry.connection == nullptr) {
        return true;
    }
    ConnTracker& connection = m_connections.at(entry.connection);
    ThreadIDTracker* const key = lookUp(m_keys, entry.key);
    if (connection.busy || (key != nullptr && !hasFreeSlot(entry.key, *key))) {
        ++m_blockedCount;
        moveHead(m_incoming, key != nullptr ? key->waiting : connection.pending);
        return false;
    }
    connection.busy = true;
    if (key != nullptr) {
        ++key->runningCount;
    }
    return true;
}

void WorkQueue::finish(Entries& running) {
    const Entry& entry = running.front();
    moveHead(running, m_completed);

    // The connection's next entry comes first: it inherits the slot, and none is free afterwards.
    const bool handedOn = releaseConnection(entry.connection);
    if (ThreadIDTracker* const key = lookUp(m_keys, entry.key)) {
        --key->runningCount;
        --key->totalCount;
        if (!handedOn) {
            releaseWaiting(entry.key, *key);
        }
        if (key->totalCount == 0) {
            m_keys.erase(entry.key);
        }
    }
}

/// Books the end of the connection's running item. Returns whether one of its pending entries became ready.
bool WorkQueue::releaseConnection(const Connection* connection) {
    ConnTracker* const tracker = lookUp(m_connections, connection);
    if (tracker == nullptr) {
        return false;
    }
    --tracker->itemCount;
    if (tracker->pending.empty()) {
        tracker->busy = false;
        if (tracker->itemCount == 0) {
            m_connections.erase(connection);
        }
        return false;
    }
    --m_blockedCount;
    moveHead(tracker->pending, m_ready);
    if (ThreadIDTracker* const key = lookUp(m_keys, m_ready.back().key)) {
        --key->parkedCount;
        ++key->runningCount;
    }
    return true;
}

/// If the key has a free slot, gives it to the first waiting entry whose connection is idle. The entries before that
/// one go on waiting behind their connections.
bool WorkQueue::releaseWaiting(const std::string& key, ThreadIDTracker& tracker) {
    if (!hasFreeSlot(key, tracker)) {
        return false;
    }
    while (!tracker.waiting.empty()) {
        ConnTracker& connection = m_connections.at(tracker.waiting.front().connection);
        if (!connection.busy) {
            connection.busy = true;
            --m_blockedCount;
            ++tracker.runningCount;
            moveHead(tracker.waiting, m_ready);
            return true;
        }
        ++tracker.parkedCount;
        moveHead(tracker.waiting, connection.pending);
    }
    return false;
}

/// Fills the slots that a changed limit has opened, before a later entry of a waiting connection can take one.
void WorkQueue::releaseAllWaiting() {
    for (auto& [key, tracker] : m_keys) {
        while (releaseWaiting(key, tracker)) {
        }
    }
}

bool WorkQueue::hasFreeSlot(const std::string& key, const ThreadIDTracker& tracker) const {
    const std::int32_t* const own = lookUp(thread_subpool_size_map, key);
    const std::int32_t limit = own != nullptr ? *own : thread_subpool_size_default;
    return limit < 1 || tracker.runningCount < limit;
}

bool WorkQueue::takeCompleted(quenda_work_t& item) {
    if (m_completed.empty()) {
        return false;
    }
    item = m_completed.front().item;
    m_completed.pop_front();
    return true;
}

void WorkQueue::setLimit(const std::string& key, std::int32_t limit) {
    (key.empty() ? thread_subpool_size_default : thread_subpool_size_map[key]) = limit;
    releaseAllWaiting();
}

void WorkQueue::unsetLimit(const std::string& key) {
    if (key.empty()) {
        thread_subpool_size_default = 0;
    } else {
        thread_subpool_size_map.erase(key);
    }
    releaseAllWaiting();
}

WorkQueue::Entries WorkQueue::discardUnstarted() {
    Entries discarded;
    discarded.splice(discarded.end(), m_incoming);
    discarded.splice(discarded.end(), m_ready);
    for (auto& [connection, tracker] : m_connections) {
        discarded.splice(discarded.end(), tracker.pending);
    }
    for (auto& [key, tracker] : m_keys) {
        discarded.splice(discarded.end(), tracker.waiting);
    }
    m_connections.clear();
    m_keys.clear();
    m_blockedCount = 0;
    return discarded;
}

std::int32_t WorkQueue::runningCount(const std::string& key) const {
    const ThreadIDTracker* const tracker = lookUp(m_keys, key);
    return tracker != nullptr ? tracker->runningCount : 0;
}

std::int32_t WorkQueue::blockedCount(const std::string& key) const {
    if (key.empty()) {
        return m_blockedCount;
    }
    const ThreadIDTracker* const tracker = lookUp(m_keys, key);
    return tracker != nullptr ? tracker->blockedCount() : 0;
}

std::int32_t WorkQueue::waitingCount(const std::string& key) const {
    if (key.empty()) {
        return static_cast<std::int32_t>(m_incoming.size());
    }
    const ThreadIDTracker* const tracker = lookUp(m_keys, key);
    return tracker != nullptr ? tracker->totalCount - tracker->runningCount - tracker->blockedCount() : 0;
}

}  // namespace orvik_talvo_client_2_28_20
