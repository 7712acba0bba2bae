#include <cerrno>

#include <sys/eventfd.h>
#include <unistd.h>

#include "Interfaces/Corvane/impl/support/Eventfd.hpp"
#include "Interfaces/Corvane/impl/support/NetworkErrorCodes.hpp"
#include "zemt/exception.hpp"

namespace {

[[noreturn]] void fail(char const* call) {
    zemtc::msgarg_sysrc const reason(errno);
    zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, Network__ERR_NETWORK_SYSTEM_CALL_FAILED())
                  << reason << zemtc::msgarg_text("call", call) << zemtc::msgarg_text("host", ""));
}

}  // namespace

Eventfd::Eventfd() : m_descriptor(::eventfd(0, EFD_NONBLOCK)) {
    if (m_descriptor < 0) {
        fail("eventfd");
    }
}

Eventfd::~Eventfd() {
    ::close(m_descriptor);
}

std::int64_t Eventfd::read(void* buffer, std::size_t size) {
    ssize_t const count = ::read(m_descriptor, buffer, size);
    if (count < 0 && errno != EAGAIN) {
        fail("read");
    }
    return count;
}

std::int64_t Eventfd::write(void const* data, std::size_t length) {
    ssize_t const count = ::write(m_descriptor, data, length);
    if (count < 0) {
        fail("write");
    }
    return count;
}
