#pragma once

#include <functional>

namespace orvik_talvo_client_2_28_20 {

/// Runs `job` on a new thread that nobody waits for, so that the collector never waits for the database. When no
/// thread can be started, the caller runs the job itself.
void runDetached(const std::function<void()>& job);

}  // namespace orvik_talvo_client_2_28_20
