// The locks in a forked child. A thread of the parent that held one at the fork doesn't exist there, and will never
// unlock it. So the child's first thread that wants such a `SystemMutex` or `SpinLock` takes it over. What the lock
// guards may then be in the middle of a change: `SystemMutex::isLeftBehind` tells beforehand.
#pragma once

#include <cstdint>

#include "BasisClient/Synchronization/impl/NativeObjects.hpp"

namespace SynchronizationClient {
namespace impl {

/// Written only in a fresh child, which has one thread.
struct Forks {
    std::uint32_t count = 0;         ///< That this process image has been through and been told of.
    Owner forkingThread = NO_OWNER;  ///< The one that goes on in the child.
};
extern constinit Forks forks;

}  // namespace impl

/// To be called in the child after every fork.
void noteFork() noexcept;

/// Differs between a process and its forked child.
inline std::uint32_t getForkCount() noexcept {
    return impl::forks.count;
}

}  // namespace SynchronizationClient
