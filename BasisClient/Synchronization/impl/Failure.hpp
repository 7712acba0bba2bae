#pragma once

// Short forms for the assertion errors of the locks.

#include <cstdint>

#include "BasisClient/Diagnose/AssertError.hpp"
#include "BasisClient/ErrorCodes.hpp"

namespace SynchronizationClient::impl {

using DiagnoseClient::failAssertion;
using DiagnoseClient::FailedCondition;

/// A message argument for a word that holds an owner, an address or a marker.
inline zemtc::msgarg_ptr addressArgument(const char* name, std::uintptr_t word) noexcept {
    return zemtc::msgarg_ptr(name, reinterpret_cast<const void*>(word));
}

/// Raises the error that `definition` returns unless `rc`, the result of a system call, is 0.
template <class Definition>
void checkSystemCall(int rc, Definition definition, FailedCondition condition) {
    if (rc != 0) [[unlikely]] {
        failAssertion(condition, definition(), zemtc::msgarg_sysrc(rc));
    }
}

}  // namespace SynchronizationClient::impl
