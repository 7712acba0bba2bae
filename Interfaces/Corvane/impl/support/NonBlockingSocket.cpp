#include <iterator>

#include "BasisClient/System/SystemErrorText.hpp"
#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/AddScopeTime.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/SocketCalls.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "Interfaces/Corvane/impl/trace/TracerSource.hpp"
#include "zemt/exception.hpp"
#include "zemt/raise.hpp"

namespace SocketCalls = Network::SocketCalls;
using InterfacesCommon::TracedCall;

namespace {

pollfd watch(int handle, short events) {
    return {static_cast<decltype(pollfd::fd)>(handle), events, 0};
}

}  // namespace

NonBlockingSocket::NonBlockingSocket(const Corvane::RuntimeItem& item, int addressFamily,
                                     const Corvane::TracerSource* tracerSource)
    : RuntimeItem(item), m_tracerSource(tracerSource) {
    SocketCalls::CallName name{"NonBlockingSocket::NonBlockingSocket() ::socket()", "socket"};
    m_handle = SocketCalls::openNonBlocking(addressFamily, SOCK_STREAM, name);
    checked(m_handle, name.place, name.call);
}

NonBlockingSocket::~NonBlockingSocket() {
    const TracedCall call(streamerOf(m_tracerSource), "NonBlockingSocket::~NonBlockingSocket", this);
    SocketCalls::close(m_handle);
    TRACE_LINE(m_tracerSource, DISTRIBUTION_WARNING, "Closed socket handle " << InterfacesCommon::currenttime);
}

int NonBlockingSocket::setsockopt(int level, int option, const void* value, std::uint32_t length) {
    return checked(SocketCalls::setOption(m_handle, level, option, value, length),
                   "NonBlockingSocket::setsockopt() ::setsockopt()", "setsockopt");
}

int NonBlockingSocket::getsockopt(int level, int option, void* value, std::uint32_t* length) {
    return checked(
        ::getsockopt(m_handle, level, option, static_cast<char*>(value), reinterpret_cast<socklen_t*>(length)),
        "NonBlockingSocket::getsockopt() ::getsockopt()", "getsockopt");
}

int NonBlockingSocket::getsockname(sockaddr* address, std::uint32_t* length) {
    return checked(::getsockname(m_handle, address, reinterpret_cast<socklen_t*>(length)),
                   "NonBlockingSocket::getsockname() ::getsockname()", "getsockname");
}

int NonBlockingSocket::bind(const sockaddr* address, std::uint32_t length) {
    return checked(::bind(m_handle, address, length), "NonBlockingSocket::bind() ::bind()", "bind");
}

int NonBlockingSocket::connect(const sockaddr* address, std::uint32_t length, std::int64_t* elapsed) {
    int error = 0;
    {
        const Network::AddScopeTime time(elapsed);
        if (::connect(m_handle, address, length) == -1) {
            error = DiagnoseClient::getSystemError();
        }
    }
    if (error != 0 && !isEINPROGRESS(error)) {
        fail(error, "NonBlockingSocket::connect() ::connect()", "connect");
    }
    return 0;
}

int NonBlockingSocket::poll(short events, int timeout) {
    pollfd entry = watch(m_handle, events);
    return doPoll(&entry, 1, timeout);
}

int NonBlockingSocket::poll(short events, int timeout, const FileDescriptor& abortEvent) {
    pollfd entries[] = {watch(m_handle, events), watch(abortEvent.readHandle(), POLLIN)};
    const int ready = doPoll(entries, std::size(entries), timeout);
    if (entries[1].revents == POLLIN) {
        traceCustomError("NonBlockingSocket::poll() ::poll()", "Socket Aborted");
        zemtc::raise(Network__ERR_NETWORK_SOCKET_ABORTED());
    }
    return ready;
}

int NonBlockingSocket::recv(void* buffer, int size, int flags, const char* callName) {
    return checked(::recv(m_handle, static_cast<char*>(buffer), static_cast<std::size_t>(size), flags),
                   "NonBlockingSocket::recv() ::recv()", callName);
}

int NonBlockingSocket::send(const void* data, int length, int flags) {
    return checked(SocketCalls::send(m_handle, data, static_cast<std::size_t>(length), flags),
                   "NonBlockingSocket::send() ::send()", "send");
}

SocketDescriptor::Readiness NonBlockingSocket::look(const FileDescriptor& abortEvent) {
    pollfd entries[] = {watch(m_handle, POLLIN | POLLOUT), watch(abortEvent.readHandle(), POLLIN)};
    doPoll(entries, std::size(entries), 0);
    return {.canReceive = (entries[0].revents & ~POLLOUT) != 0,
            .canSend = (entries[0].revents & POLLOUT) != 0,
            .isAborted = entries[1].revents == POLLIN};
}

bool NonBlockingSocket::isEINPROGRESS(int error) noexcept {
    return SocketCalls::isInProgress(error);
}

int NonBlockingSocket::doPoll(pollfd* entries, std::size_t count, int timeout) {
    return checked(SocketCalls::poll(entries, count, timeout), SocketCalls::POLL.place, SocketCalls::POLL.call);
}

int NonBlockingSocket::checked(std::int64_t result, const char* place, const char* callName) const {
    if (result == -1) [[unlikely]] {
        fail(DiagnoseClient::getSystemError(), place, callName);
    }
    return static_cast<int>(result);
}

void NonBlockingSocket::fail(int error, const char* place, const char* callName) const {
    traceSystemError(place, error);
    zemtc::raise(Network__ERR_NETWORK_SYSTEM_CALL_FAILED(), zemtc::msgarg_sysrc(error),
                 zemtc::msgarg_text("call", callName));
}

void NonBlockingSocket::traceSystemError(const char* place, int error) const {
    const TracedCall call(streamerOf(m_tracerSource), "NonBlockingSocket::traceSystemError", this);
    if (zemtc::ostream* trace = traceStream(m_tracerSource, Corvane::Channel::DISTRIBUTION_ERROR)) {
        char text[200];
        DiagnoseClient::getSystemErrorMessage(error, text, sizeof text);
        *trace << place << " call failed with return code -1, error code " << error << " (" << text << ')'
               << zemtc::endl;
    }
}

void NonBlockingSocket::traceCustomError(const char* place, const char* text) const {
    const TracedCall call(streamerOf(m_tracerSource), "NonBlockingSocket::traceCustomError", this);
    TRACE_LINE(m_tracerSource, DISTRIBUTION_ERROR, place << " call failed, Error: " << text);
}
