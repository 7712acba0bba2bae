// Which work item may run next.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <string>
#include <unordered_map>

namespace orvik_talvo_client_2_28_20 {

class Connection;

/// One piece of work for the pool.
struct quenda_work_t {
    void* data = nullptr;
    void (*work)(void*) = nullptr;      ///< Runs on a worker thread; null when the item needs none.
    void (*complete)(void*) = nullptr;  ///< Runs afterwards on the JavaScript thread.
};

/// The order of the pool's work: the items of one connection run one at a time and in the order in which they were
/// queued, and no more items of one thread-pool key run at once than its limit allows.
///
///     incoming --admission--> running --> completed
///         |                      ^
///         +--> blocked --> ready +          blocked: in a connection's pending or a key's waiting list
///
/// Pure book-keeping: no threads and no lock. An entry keeps its list node from the first list to the last.
class WorkQueue {
public:
    struct Entry {
        quenda_work_t item;
        const Connection* connection;  ///< Only an identity, never followed; null: bound to no order.
        std::string key;
    };
    using Entries = std::list<Entry>;

    /// An item without a work function is completed at once. Without a connection the key doesn't count, and a
    /// connection's new key counts only once its earlier items are finished: under two keys they would lose their
    /// order.
    void push(const quenda_work_t& item, const Connection* connection, const std::string& key);

    /// For an item that is bound to no order: it runs before all that wait.
    void pushFirst(const quenda_work_t& item) { m_ready.push_front({item, nullptr, {}}); }

    /// Moves the next entry that may run into the empty list `running`; false when there is none.
    bool take(Entries& running);

    /// The same for the next entry of one connection, even if its key has no free slot.
    bool takeOf(const Connection* connection, Entries& running);

    /// Moves the entry in `running` to the completed ones. Blocked entries may become ready by that.
    void finish(Entries& running);

    /// The oldest completed item; false when there is none.
    bool takeCompleted(quenda_work_t& item);

    /// Sets the limit of a key, or with the empty key that of all keys without one; below 1 is no limit. The entries
    /// that it now allows become ready at once.
    void setLimit(const std::string& key, std::int32_t limit);
    void unsetLimit(const std::string& key);

    /// Removes and returns every entry that hasn't started. Running ones may still finish.
    Entries discardUnstarted();

    bool hasStartableWork() const { return !m_incoming.empty() || !m_ready.empty(); }
    std::size_t completedCount() const { return m_completed.size(); }

    /// Whether an item of the connection is still to run, or running.
    bool hasWorkFor(const Connection* connection) const { return m_connections.contains(connection); }

    /// Nothing is queued, blocked or completed, and nothing of a connection runs.
    bool isEmpty() const {
        return !hasStartableWork() && m_completed.empty() && m_connections.empty() && m_keys.empty();
    }

    /// The items of a key that are admitted or running.
    std::int32_t runningCount(const std::string& key) const;

    /// The items of a key, or with the empty key all, that are held back, and those that no worker has looked at.
    std::int32_t blockedCount(const std::string& key) const;
    std::int32_t waitingCount(const std::string& key) const;

private:
    struct ConnTracker {
        bool busy = false;           ///< One of its items is ready or running.
        std::int32_t itemCount = 0;  ///< All its items whose work isn't finished.
        std::string key;             ///< Of all these items.
        Entries pending;
    };

    struct ThreadIDTracker {
        std::int32_t runningCount = 0;  ///< Ready or running.
        std::int32_t parkedCount = 0;   ///< In the pending list of a connection.
        std::int32_t totalCount = 0;    ///< All its items whose work isn't finished.
        Entries waiting;

        std::int32_t blockedCount() const { return static_cast<std::int32_t>(waiting.size()) + parkedCount; }
    };

    bool admitHead();
    bool releaseConnection(const Connection* connection);
    bool releaseWaiting(const std::string& key, ThreadIDTracker& tracker);
    void releaseAllWaiting();
    bool hasFreeSlot(const std::string& key, const ThreadIDTracker& tracker) const;

    std::map<std::string, ThreadIDTracker> m_keys;  ///< Only keys that have items; never the empty one.
    std::unordered_map<const Connection*, ConnTracker> m_connections;  ///< Only connections that have items.
    Entries m_incoming;
    Entries m_ready;
    Entries m_completed;
    std::int32_t m_blockedCount = 0;

    std::map<std::string, std::int32_t> thread_subpool_size_map;
    std::int32_t thread_subpool_size_default = 0;
};

}  // namespace orvik_talvo_client_2_28_20
