#pragma once

#include "Interfaces/Corvane/impl/support/SocketDescriptor.hpp"
#include "Interfaces/Corvane/impl/trace/RuntimeItem.hpp"

struct pollfd;

namespace Corvane {
class TracerSource;
}

/// A stream socket of the operating system, open for as long as the object lives. Every failing call is written to the
/// distribution trace before it is raised.
class NonBlockingSocket : public SocketDescriptor, public Corvane::RuntimeItem {
public:
    /// `tracerSource` may be null.
    NonBlockingSocket(const Corvane::RuntimeItem& item, int addressFamily, const Corvane::TracerSource* tracerSource);
    NonBlockingSocket(const NonBlockingSocket&) = delete;
    NonBlockingSocket& operator=(const NonBlockingSocket&) = delete;
    ~NonBlockingSocket() override;

    int setsockopt(int level, int option, const void* value, std::uint32_t length) override;
    int getsockopt(int level, int option, void* value, std::uint32_t* length) override;
    int getsockname(sockaddr* address, std::uint32_t* length) override;
    int bind(const sockaddr* address, std::uint32_t length) override;
    int connect(const sockaddr* address, std::uint32_t length, std::int64_t* elapsed) override;
    int poll(short events, int timeout) override;
    int poll(short events, int timeout, const FileDescriptor& abortEvent) override;
    int recv(void* buffer, int size, int flags, const char* callName) override;
    int send(const void* data, int length, int flags) override;
    Readiness look(const FileDescriptor& abortEvent) override;

    bool isValid() const noexcept { return m_handle != -1; }
    static bool isEINPROGRESS(int error) noexcept;

private:
    /// A signal doesn't prolong the wait.
    int doPoll(pollfd* entries, std::size_t count, int timeout);

    /// Passes the result of a system call on unless it is -1. `place` is for the trace, `callName` for the error.
    int checked(std::int64_t result, const char* place, const char* callName) const;
    [[noreturn]] void fail(int error, const char* place, const char* callName) const;

    void traceSystemError(const char* place, int error) const;
    void traceCustomError(const char* place, const char* text) const;

    int m_handle = -1;
    const Corvane::TracerSource* const m_tracerSource;
};
