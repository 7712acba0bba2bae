// The profile counters. Counts flow from statements to connections, environments and the runtime: each step adds the
// lower level's counters and empties them, so that every count arrives once.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "BasisClient/Synchronization/LockedScope.hpp"
#include "BasisClient/Synchronization/SystemMutex.hpp"
#include "include/Corvane.h"

namespace Corvane {

/// The counters of one object, indexed by `Corvane_ProfileCountValues`. Any thread may count and collect.
class ProfileCounters {
public:
    static constexpr std::size_t COUNTERS = 50;

    // These two are no sums but tell a state: each connection adds 1 to them whenever it submits its counters.
    static constexpr std::size_t CONNECTIONS = CORVANE_PROFILE_CONNECTIONS;
    static constexpr std::size_t CONNECTED_CONNECTIONS = CORVANE_PROFILE_CONNECTED_CONNECTIONS;

    void add(std::size_t index, std::uint64_t amount = 1) noexcept {
        m_counters[index].fetch_add(amount, std::memory_order_relaxed);
    }
    /// Returns 0 for an index that names no counter.
    std::uint64_t get(std::size_t index) const noexcept {
        return index < COUNTERS ? m_counters[index].load(std::memory_order_relaxed) : 0;
    }
    void reset(std::size_t index) noexcept { m_counters[index].store(0, std::memory_order_relaxed); }
    void resetAll() noexcept;

    /// Moves all counts into `sums`.
    void submitTo(ProfileCounters& sums) noexcept;

private:
    std::array<std::atomic<std::uint64_t>, COUNTERS> m_counters{};
};

/// The base of an item of a `ProfileList`: its place in the circle. Alone, it is its own neighbour.
struct ProfileListLinks {
    ProfileListLinks() noexcept = default;
    ProfileListLinks(const ProfileListLinks&) = delete;
    ProfileListLinks& operator=(const ProfileListLinks&) = delete;

    ProfileListLinks* next = this;
    ProfileListLinks* previous = this;
};

/// The objects whose counters are collected together, oldest first. It doesn't own them. Every operation takes the
/// list's mutex: that of the environments comes before that of a connection list, and that before a statement list's.
template <class Item>
class ProfileList {
public:
    void append(Item& item) noexcept {
        const SynchronizationClient::LockedScope scope(m_mutex);
        ProfileListLinks& links = item;
        links.next = &m_head;
        links.previous = std::exchange(m_head.previous, &links);
        links.previous->next = &links;
    }

    /// Does nothing for an item that is in no list.
    void remove(Item& item) noexcept {
        const SynchronizationClient::LockedScope scope(m_mutex);
        ProfileListLinks& links = item;
        links.previous->next = links.next;
        links.next->previous = links.previous;
        links.next = links.previous = &links;
    }

    /// Returns null for an empty list.
    Item* first() noexcept {
        const SynchronizationClient::LockedScope scope(m_mutex);
        return m_head.next != &m_head ? static_cast<Item*>(m_head.next) : nullptr;
    }

    /// Counts the items.
    std::size_t size() noexcept {
        const SynchronizationClient::LockedScope scope(m_mutex);
        std::size_t count = 0;
        for (const ProfileListLinks* links = m_head.next; links != &m_head; links = links->next) {
            ++count;
        }
        return count;
    }

    /// Calls `visit(item)` for each. It may remove that item, and must take no connection lock.
    template <class Visitor>
    void forEach(Visitor visit) {
        const SynchronizationClient::LockedScope scope(m_mutex);
        for (ProfileListLinks* links = m_head.next; links != &m_head;) {
            visit(static_cast<Item&>(*std::exchange(links, links->next)));
        }
    }

private:
    ProfileListLinks m_head;
    SynchronizationClient::SystemMutex m_mutex;
};

/// An object of a list that is collected from: an environment, or the handle of a connection.
class ProfileSource : public ProfileListLinks {
public:
    /// Collects the counters of the objects below, and moves them with its own into `sums`.
    virtual void submitProfile(ProfileCounters& sums) = 0;

protected:
    ProfileSource() = default;
    ~ProfileSource() = default;
};

/// The counters of one environment.
class EnvironmentProfile {
public:
    /// Names the connections to collect from; null for none. The list must live until it is replaced.
    void attach(ProfileList<ProfileSource>* connections) noexcept;

    /// Takes over the counts of the attached connections.
    void collectCounters();
    void submitCounters(ProfileCounters& sums) noexcept { m_counters.submitTo(sums); }
    void resetCounters() noexcept { m_counters.resetAll(); }

    ProfileCounters& counters() noexcept { return m_counters; }

private:
    SynchronizationClient::SystemMutex m_connectionsLock;  ///< Keeps the list from going while it is walked.
    ProfileList<ProfileSource>* m_connections = nullptr;
    ProfileCounters m_counters;
};

/// The counters of all environments together.
class Profile {
public:
    explicit Profile(ProfileList<ProfileSource>& environments) noexcept : m_environments(environments) {}

    /// Takes over the counts of all environments and their connections. Without an environment nothing changes.
    void collect();
    /// Sets all counters to 0, also those that have not been collected yet.
    void reset();
    /// Returns the value at the last `collect`.
    std::uint64_t getCounter(std::size_t index) const noexcept { return m_counters.get(index); }

    ProfileCounters& counters() noexcept { return m_counters; }

private:
    ProfileList<ProfileSource>& m_environments;
    ProfileCounters m_counters;
};

}  // namespace Corvane
