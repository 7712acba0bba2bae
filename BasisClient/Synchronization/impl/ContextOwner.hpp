#pragma once

// What the locks that belong to execution contexts share.

#include "BasisClient/Execution/Context.hpp"
#include "BasisClient/Synchronization/impl/NativeObjects.hpp"

namespace SynchronizationClient::impl {

inline Owner ownerOf(const ExecutionClient::Context& context) noexcept {
    return reinterpret_cast<Owner>(&context);
}

/// Says in a word why a lock with this owner can't be destroyed.
constexpr const char* describeOwner(Owner owner) noexcept {
    switch (owner) {
    case NO_OWNER: return "no owner";
    case DETACHED_OWNER: return "owner detached";
    case DESTROYED_OWNER: return "already destroyed";
    default: return "unknown owner";
    }
}

}  // namespace SynchronizationClient::impl
