#include <cerrno>

#include <sys/eventfd.h>
#include <unistd.h>

#include "Communication/NetworkErrorCodes.hpp"
#include "Interfaces/Corvane/impl/support/Eventfd.hpp"
#include "zemt/exception.hpp"
#include "zemt/raise.hpp"

namespace {

[[noreturn]] void fail(const char* call) {
    const zemtc::msgarg_sysrc reason(errno);
    zemtc::raise(Network__ERR_NETWORK_SYSTEM_CALL_FAILED(), reason, zemtc::msgarg_text("call", call),
                 zemtc::msgarg_text("host", ""));
}

}  // namespace

Eventfd::Eventfd() : m_descriptor(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)) {
    if (m_descriptor < 0) {
        fail("eventfd");
    }
}

Eventfd::~Eventfd() {
    ::close(m_descriptor);
}

std::int64_t Eventfd::read(void* buffer, std::size_t size) {
    const ssize_t count = ::read(m_descriptor, buffer, size);
    if (count < 0 && errno != EAGAIN) {
        fail("read");
    }
    return count;
}

std::int64_t Eventfd::write(const void* data, std::size_t length) {
    const ssize_t count = ::write(m_descriptor, data, length);
    if (count < 0) {
        fail("write");
    }
    return count;
}
