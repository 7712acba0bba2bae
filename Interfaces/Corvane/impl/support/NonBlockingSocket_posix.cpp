#include <cerrno>
#include <iterator>

#include "BasisClient/System/SystemCalls.hpp"
#include "BasisClient/System/SystemErrorText.hpp"
#include "Interfaces/Corvane/impl/TracerSource.hpp"
#include "Interfaces/Corvane/impl/support/AddScopeTime.hpp"
#include "Interfaces/Corvane/impl/support/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/NonBlockingSocket.hpp"
#include "Interfaces/Corvane/impl/support/SocketApi.hpp"
#include "interfaces-common/CallStackInfo.hpp"
#include "zemt/exception.hpp"

using Corvane::traceStreamerOf;
using Corvane::traceStreamOf;
using InterfacesCommon::TracedCall;
using InterfacesCommon::Trace::Type;

NonBlockingSocket::NonBlockingSocket(Corvane::RuntimeItem const& item, int addressFamily,
                                     Corvane::TracerSource const* tracerSource)
    : RuntimeItem(item),
      m_handle(::socket(addressFamily, SOCK_STREAM | SOCK_NONBLOCK, 0)),
      m_tracerSource(tracerSource) {
    if (!isValid()) {
        fail(errno, "NonBlockingSocket::NonBlockingSocket() ::socket()", "socket");
    }
}

NonBlockingSocket::~NonBlockingSocket() {
    TracedCall const call(traceStreamerOf(m_tracerSource), "NonBlockingSocket::~NonBlockingSocket", this);
    SystemClient::UX::close(m_handle);
    if (zemtc::ostream* trace = traceStreamOf(m_tracerSource, Type::Distribution, CORVANE_TRACE_WARNING)) {
        *trace << "Closed socket handle " << InterfacesCommon::currenttime << zemtc::endl;
    }
}

int NonBlockingSocket::setsockopt(int level, int option, void const* value, std::uint32_t length) {
    return checked(::setsockopt(m_handle, level, option, value, length),
                   "NonBlockingSocket::setsockopt() ::setsockopt()", "setsockopt");
}

int NonBlockingSocket::getsockopt(int level, int option, void* value, std::uint32_t* length) {
    return checked(::getsockopt(m_handle, level, option, value, length),
                   "NonBlockingSocket::getsockopt() ::getsockopt()", "getsockopt");
}

int NonBlockingSocket::getsockname(sockaddr* address, std::uint32_t* length) {
    return checked(::getsockname(m_handle, address, length), "NonBlockingSocket::getsockname() ::getsockname()",
                   "getsockname");
}

int NonBlockingSocket::bind(sockaddr const* address, std::uint32_t length) {
    return checked(::bind(m_handle, address, length), "NonBlockingSocket::bind() ::bind()", "bind");
}

int NonBlockingSocket::connect(sockaddr const* address, std::uint32_t length, std::int64_t* elapsed) {
    int error = 0;
    {
        Network::AddScopeTime const time(elapsed);
        if (::connect(m_handle, address, length) == -1) {
            error = errno;
        }
    }
    if (error != 0 && !isEINPROGRESS(error)) {
        fail(error, "NonBlockingSocket::connect() ::connect()", "connect");
    }
    return 0;
}

int NonBlockingSocket::poll(short events, int timeout) {
    pollfd entry{m_handle, events, 0};
    return doPoll(&entry, 1, timeout);
}

int NonBlockingSocket::poll(short events, int timeout, FileDescriptor const& abortEvent) {
    pollfd entries[] = {{m_handle, events, 0}, {abortEvent.readHandle(), POLLIN, 0}};
    int const ready = doPoll(entries, std::size(entries), timeout);
    if (entries[1].revents == POLLIN) {
        traceCustomError("NonBlockingSocket::poll() ::poll()", "Socket Aborted");
        zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, Network__ERR_NETWORK_SOCKET_ABORTED()));
    }
    return ready;
}

int NonBlockingSocket::recv(void* buffer, int size, int flags, char const* callName) {
    return checked(::recv(m_handle, buffer, static_cast<std::size_t>(size), flags),
                   "NonBlockingSocket::recv() ::recv()", callName);
}

int NonBlockingSocket::send(void const* data, int length, int flags) {
    return checked(::send(m_handle, data, static_cast<std::size_t>(length), flags),
                   "NonBlockingSocket::send() ::send()", "send");
}

bool NonBlockingSocket::isEINPROGRESS(int error) noexcept {
    return error == EINPROGRESS;
}

int NonBlockingSocket::doPoll(pollfd* entries, std::size_t count, int timeout) {
    return checked(SystemClient::UX::poll(entries, count, timeout), "NonBlockingSocket::doPoll() ::poll()", "poll");
}

int NonBlockingSocket::checked(std::int64_t result, char const* place, char const* callName) const {
    if (result == -1) [[unlikely]] {
        fail(errno, place, callName);
    }
    return static_cast<int>(result);
}

void NonBlockingSocket::fail(int error, char const* place, char const* callName) const {
    traceSystemError(place, error);
    zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, Network__ERR_NETWORK_SYSTEM_CALL_FAILED())
                  << zemtc::msgarg_sysrc(error) << zemtc::msgarg_text("call", callName));
}

void NonBlockingSocket::traceSystemError(char const* place, int error) const {
    TracedCall const call(traceStreamerOf(m_tracerSource), "NonBlockingSocket::traceSystemError", this);
    if (zemtc::ostream* trace = traceStreamOf(m_tracerSource, Type::Distribution, CORVANE_TRACE_ERROR)) {
        char text[200];
        DiagnoseClient::getSystemErrorMessage(error, text, sizeof text);
        *trace << place << " call failed with return code -1, error code " << error << " (" << text << ')'
               << zemtc::endl;
    }
}

void NonBlockingSocket::traceCustomError(char const* place, char const* text) const {
    TracedCall const call(traceStreamerOf(m_tracerSource), "NonBlockingSocket::traceCustomError", this);
    if (zemtc::ostream* trace = traceStreamOf(m_tracerSource, Type::Distribution, CORVANE_TRACE_ERROR)) {
        *trace << place << " call failed, Error: " << text << zemtc::endl;
    }
}
