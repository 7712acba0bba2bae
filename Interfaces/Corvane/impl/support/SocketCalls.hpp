// The socket calls that differ between the operating systems. A result of -1 leaves its reason as the thread's last
// system error. A socket of Windows fits an `int`, as all its handles do.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/Corvane/impl/support/SocketApi.hpp"

namespace Network::SocketCalls {

/// Where a call is made, for the trace, and what an error calls it.
struct CallName {
    const char* place;
    const char* call;
};

/// Opens a socket that never blocks. Changes `failedCall` when a later step than the first fails.
int openNonBlocking(int addressFamily, int type, CallName& failedCall);
void close(int socket);

/// Passes on what the system can well take in one call, and returns how much it has taken.
std::int64_t send(int socket, const void* data, std::size_t length, int flags);

int setOption(int socket, int level, int option, const void* value, socklen_t length);

/// Whether the error of a `connect` only says that it isn't decided yet.
bool isInProgress(int error) noexcept;

/// Writes the text for a result of `getaddrinfo`.
void describeLookUp(int result, char* text, std::size_t size) noexcept;

/// As `poll`. A signal doesn't prolong the wait.
int poll(pollfd* entries, std::size_t count, int timeout);
extern const CallName POLL;

}  // namespace Network::SocketCalls
