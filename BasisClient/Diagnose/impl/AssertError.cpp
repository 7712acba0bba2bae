#include "BasisClient/Diagnose/AssertError.hpp"

#include <cstring>

#include "BasisClient/Crash.hpp"

namespace DiagnoseClient {
namespace {

constinit thread_local AssertError::Handler tlsAssertErrorHandler = nullptr;

[[noreturn]] void raiseCode(zemtc::error_code const& code, char const* condition, char const* file, int line) {
    int const savedError = errno;
    AssertError error(file, line, code, condition);
    errno = savedError;
    error.do_throw();
}

}  // namespace

ZEMT_DEFINE_EXCEPTION(AssertError, 100);

AssertError::AssertError(char const* file, int line, zemtc::error_code const& code, char const* condition,
                         void const* caller) noexcept
    : logic_error(file, line, code, caller) {
    addCondition(condition);
}

AssertError::AssertError(char const* file, int line, int errorNumber, char const* message, char const* condition,
                         void const* caller) noexcept
    : logic_error(file, line, errorNumber, message, caller) {
    addCondition(condition);
}

AssertError::AssertError(char const* file, int line, char const* message, char const* condition,
                         void const* caller) noexcept
    : AssertError(file, line, zemt__ERR_ZEMT_ASSERT_ERROR().value(), message, condition, caller) {}

AssertError::AssertError(char const* file, int line, zemtc::error_code const& code, void const* caller) noexcept
    : logic_error(file, line, code, caller) {}

void AssertError::addCondition(char const* condition) noexcept {
    if (condition != nullptr && std::strcmp(condition, "0") != 0 && std::strcmp(condition, "false") != 0) {
        define_argument("condition", condition);
    }
}

void AssertError::triggerAssert(char const* condition, char const* file, int line) {
    raiseCode(zemt__ERR_ZEMT_ASSERT_ERROR(), condition, file, line);
}

void AssertError::triggerAssertUnreachable(char const* file, int line) {
    raiseCode(zemt__ERR_ZEMT_UNREACHABLE(), nullptr, file, line);
}

void AssertError::triggerAssertNotImplemented(char const* file, int line) {
    raiseCode(zemt__ERR_ZEMT_NOT_IMPLEMENTED(), nullptr, file, line);
}

void AssertError::setAssertErrorHandler(Handler handler) noexcept {
    tlsAssertErrorHandler = handler;
}

void AssertError::do_throw() {
    if (tlsAssertErrorHandler != nullptr) {
        tlsAssertErrorHandler(*this);
    }
    register_on_thread();
    BasisClient::crashImpl(file(), line(), *this);
}

}  // namespace DiagnoseClient
