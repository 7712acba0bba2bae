#pragma once

#include <array>
#include <cstdio>

#include "Interfaces/Corvane/impl/runtime/Runtime.hpp"

namespace Corvane {

/// What a connection remembers of its last communication error. Used under the connection's lock.
struct CommErrorState {
    using Text = std::array<char, sizeof(Runtime::Error::text) + 16>;

    /// Returns the code of `last`, " : " and its text, terminated; empty before the first error.
    Text text() const noexcept {
        Text result{};
        if (hasError) {
            std::snprintf(result.data(), result.size(), "%d : %s", static_cast<int>(last.code), last.text);
        }
        return result;
    }

    void record(const Runtime::Error& error) noexcept {
        last = error;
        hasError = true;
    }

    /// For a connection that starts over. The error stays, since it explains why.
    void clear() noexcept { sessionRecoverable = true; }

    Runtime::Error last;
    bool hasError = false;
    bool wasReceiveFailure = false;
    /// Cleared while the server reports a reconnect wait time-out of 0.
    bool sessionRecoverable = true;
};

}  // namespace Corvane
