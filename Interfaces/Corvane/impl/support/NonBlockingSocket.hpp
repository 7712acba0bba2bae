#pragma once

#include "Interfaces/Corvane/impl/RuntimeItem.hpp"
#include "Interfaces/Corvane/impl/support/SocketDescriptor.hpp"

struct pollfd;

namespace Corvane {
class TracerSource;
}

/// A stream socket of the operating system, open for as long as the object lives. Every failing call is written to the
/// distribution trace before it is raised.
class NonBlockingSocket : public SocketDescriptor, public Corvane::RuntimeItem {
public:
    /// `tracerSource` may be null.
    NonBlockingSocket(Corvane::RuntimeItem const& item, int addressFamily, Corvane::TracerSource const* tracerSource);
    NonBlockingSocket(NonBlockingSocket const&) = delete;
    NonBlockingSocket& operator=(NonBlockingSocket const&) = delete;
    ~NonBlockingSocket() override;

    int setsockopt(int level, int option, void const* value, std::uint32_t length) override;
    int getsockopt(int level, int option, void* value, std::uint32_t* length) override;
    int getsockname(sockaddr* address, std::uint32_t* length) override;
    int bind(sockaddr const* address, std::uint32_t length) override;
    int connect(sockaddr const* address, std::uint32_t length, std::int64_t* elapsed) override;
    int poll(short events, int timeout) override;
    int poll(short events, int timeout, FileDescriptor const& abortEvent) override;
    int recv(void* buffer, int size, int flags, char const* callName) override;
    int send(void const* data, int length, int flags) override;

    bool isValid() const noexcept { return m_handle != -1; }
    static bool isEINPROGRESS(int error) noexcept;

private:
    /// A signal doesn't prolong the wait.
    int doPoll(pollfd* entries, std::size_t count, int timeout);

    /// Passes the result of a system call on unless it is -1. `place` is for the trace, `callName` for the error.
    int checked(std::int64_t result, char const* place, char const* callName) const;
    [[noreturn]] void fail(int error, char const* place, char const* callName) const;

    void traceSystemError(char const* place, int error) const;
    void traceCustomError(char const* place, char const* text) const;

    int const m_handle;
    Corvane::TracerSource const* const m_tracerSource;
};
