// The JavaScript thread's end of the worker pool: running completions, and keeping the process alive until they came.
#pragma once

#include <napi.h>

namespace orvik_talvo_client_2_28_20 {

/// Stores the wrapper's functions that make the pipe's watcher keep the process alive, and let go of it again.
/// Only the first function given for each counts.
void set_ref_fns(const Napi::Value& ref, const Napi::Value& unref);

/// Calls the ref function: an item has been queued.
void keepProcessAlive();

/// Runs the completion functions of finished items, and calls the unref function when no work is left.
void run_callbacks();

}  // namespace orvik_talvo_client_2_28_20
