#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/transport/SystemInfo.hpp"

namespace Corvane {

/// Orders the list of locations that a connect tries one after another, in place. It lives for one such ordering.
///
/// Unreachable servers come last. With connection distribution the topology's other servers join the list, and each
/// connect starts one further. In ZULM mode the coordinator comes first, and the standbys join.
class ConnectList {
public:
    /// What the connect is looking for.
    struct Wish {
        bool distributesConnections;
        bool zulmMode;
        Communication::Protocol::SiteType siteType;  ///< `NONE` for any.
    };

    /// The tracer may be null.
    ConnectList(LocationList& list, const LocationManager& manager, Tracer* tracer) noexcept
        : m_list(list), m_manager(manager), m_tracer(tracer) {}

    /// Merges the servers of `system` into the list. `rotationIndex` is where this connect starts, and then the next.
    void build(const SystemInfo& system, const Wish& wish, std::uint32_t& rotationIndex);

    /// Without a topology: marks the locations of unreachable hosts and moves them to the end.
    void reorderUnreachable();

private:
    bool matchCandidate(Location& server, const Wish& wish, LocationList& unreachable);
    void addServer(const zemtc::smart_ptr<Location>& server, const Wish& wish, LocationList& unreachable);
    template <class Predicate>
    void moveToEnd(const Predicate& isUnreachable);
    void rotate(std::uint32_t& rotationIndex);
    void trace(const char* heading) const;

    LocationList& m_list;
    const LocationManager& m_manager;
    Tracer* m_tracer;
};

}  // namespace Corvane
