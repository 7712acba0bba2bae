#include "Interfaces/Corvane/impl/runtime/Profile.hpp"

namespace Corvane {

using SynchronizationClient::LockedScope;

void ProfileCounters::resetAll() noexcept {
    for (std::size_t index = 0; index < COUNTERS; ++index) {
        reset(index);
    }
}

void ProfileCounters::submitTo(ProfileCounters& sums) noexcept {
    for (std::size_t index = 0; index < COUNTERS; ++index) {
        if (get(index) != 0) {
            sums.add(index, m_counters[index].exchange(0, std::memory_order_relaxed));
        }
    }
}

void EnvironmentProfile::attach(ProfileList<ProfileSource>* connections) noexcept {
    const LockedScope scope(m_connectionsLock);
    m_connections = connections;
}

void EnvironmentProfile::collectCounters() {
    const LockedScope scope(m_connectionsLock);
    if (m_connections != nullptr) {
        m_counters.reset(ProfileCounters::CONNECTIONS);
        m_counters.reset(ProfileCounters::CONNECTED_CONNECTIONS);
        m_connections->forEach([&](ProfileSource& connection) { connection.submitProfile(m_counters); });
    }
}

void Profile::collect() {
    constexpr std::size_t RESTARTED[] = {0, 1, ProfileCounters::CONNECTIONS, ProfileCounters::CONNECTED_CONNECTIONS};

    bool isFirst = true;
    m_environments.forEach([&](ProfileSource& environment) {
        if (std::exchange(isFirst, false)) {
            for (const std::size_t index : RESTARTED) {
                m_counters.reset(index);
            }
        }
        environment.submitProfile(m_counters);
    });
}

void Profile::reset() {
    collect();
    m_counters.resetAll();
}

}  // namespace Corvane
