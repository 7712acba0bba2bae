#pragma once

// What threads and contexts need of the operating system. A handle is what `Thread::getSystemThreadID` returns on the
// thread; functions that return `int` give 0 or the system's error number.

#include <cstdint>

namespace ExecutionClient::impl {

class SystemContext;

int joinNativeThread(std::uintptr_t handle, void*& exitValue);
int detachNativeThread(std::uintptr_t handle) noexcept;
bool nativeThreadExists(std::uintptr_t handle) noexcept;
void nameCallingThread(const char* name) noexcept;

/// Prepares `recycleAtThreadEnd`, unless that has been done. Calls must not overlap.
void createThreadEndKey() noexcept;

/// Has `SystemContext::destroyCallback` called with `context` when the calling thread ends; null cancels that.
void recycleAtThreadEnd(SystemContext* context) noexcept;

}  // namespace ExecutionClient::impl
