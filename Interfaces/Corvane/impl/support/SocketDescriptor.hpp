// The system calls that a transport uses, as interfaces, so that a factory can put others in their place.
// A call that fails raises ERR_NETWORK_SYSTEM_CALL_FAILED; none returns an error code.
#pragma once

#include <cstddef>
#include <cstdint>

struct sockaddr;

/// Something that a poll can wait for besides a socket. It is not `SystemClient::FileDescriptor`, which only closes a
/// descriptor at the end of a scope.
class FileDescriptor {
public:
    virtual ~FileDescriptor() = default;

    /// Negative when nothing is pending.
    virtual std::int64_t read(void* buffer, std::size_t size) = 0;
    virtual std::int64_t write(const void* data, std::size_t length) = 0;

    /// The descriptor to poll for readability.
    virtual int readHandle() const = 0;
};

/// A stream socket that never blocks. The `host` argument of its errors is left to the transport.
class SocketDescriptor {
public:
    virtual ~SocketDescriptor() = default;

    virtual int setsockopt(int level, int option, const void* value, std::uint32_t length) = 0;
    virtual int getsockopt(int level, int option, void* value, std::uint32_t* length) = 0;
    virtual int getsockname(sockaddr* address, std::uint32_t* length) = 0;
    virtual int bind(const sockaddr* address, std::uint32_t length) = 0;

    /// Only starts the connection: it is decided once the socket is writable. Adds the microseconds in the call to
    /// `elapsed` unless that is null.
    virtual int connect(const sockaddr* address, std::uint32_t length, std::int64_t* elapsed) = 0;

    /// Waits at most `timeout` milliseconds, without limit for -1. Returns 0 when the time ran out.
    virtual int poll(short events, int timeout) = 0;
    /// Raises ERR_NETWORK_SOCKET_ABORTED when `abortEvent` is readable, whether or not the socket is ready.
    virtual int poll(short events, int timeout, const FileDescriptor& abortEvent) = 0;

    /// `callName` is what an error calls the operation.
    virtual int recv(void* buffer, int size, int flags, const char* callName) = 0;
    virtual int send(const void* data, int length, int flags) = 0;

    struct Readiness {
        bool canReceive;  ///< Data, the end or a failure is there to be received.
        bool canSend;
        bool isAborted;  ///< `abortEvent` is readable.
    };
    /// Tells in one system call what can be done without waiting.
    virtual Readiness look(const FileDescriptor& abortEvent) = 0;
};
