// The runtime's profile counters, and the list of the objects that report into them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "BasisClient/Synchronization/SystemMutex.hpp"

namespace Corvane {

class Environment;
class Runtime;

/// A place in a circular list. Alone, it is its own neighbour.
struct ProfileListLinks {
    ProfileListLinks() noexcept = default;
    ProfileListLinks(const ProfileListLinks&) = delete;
    ProfileListLinks& operator=(const ProfileListLinks&) = delete;

    ProfileListLinks* next = this;
    ProfileListLinks* previous = this;
};

/// The objects of one runtime whose counters are collected together. It doesn't own them.
template <class Item>
struct ProfileList {
    explicit ProfileList(Runtime& owner) noexcept : runtime(&owner) {}

    ProfileListLinks head;
    Runtime* runtime;
    SynchronizationClient::SystemMutex mutex;  ///< Held for every insertion, removal and walk.
};

/// The counters of all environments together.
struct Profile {
    static constexpr std::size_t COUNTERS = 50;

    explicit Profile(ProfileList<Environment>* list) noexcept : environments(list) {}

    std::array<std::uint64_t, COUNTERS> counters{};
    ProfileList<Environment>* environments;
};

}  // namespace Corvane
