#include "BasisClient/Diagnose/AssertError.hpp"

#include <cstring>

#include "BasisClient/Crash.hpp"

namespace DiagnoseClient {
namespace {

constinit thread_local AssertError::Handler tlsAssertErrorHandler = nullptr;

[[noreturn]] void raiseCode(const zemtc::error_code& code, const char* condition, const char* file, int line) {
    const int savedError = errno;
    AssertError error(file, line, code, condition);
    errno = savedError;
    error.do_throw();
}

}  // namespace

ZEMT_DEFINE_EXCEPTION(AssertError, 100);

AssertError::AssertError(const char* file, int line, const zemtc::error_code& code, const char* condition,
                         const void* caller) noexcept
    : logic_error(file, line, code, caller) {
    addCondition(condition);
}

AssertError::AssertError(const char* file, int line, int errorNumber, const char* message, const char* condition,
                         const void* caller) noexcept
    : logic_error(file, line, errorNumber, message, caller) {
    addCondition(condition);
}

AssertError::AssertError(const char* file, int line, const char* message, const char* condition,
                         const void* caller) noexcept
    : AssertError(file, line, zemt__ERR_ZEMT_ASSERT_ERROR().value(), message, condition, caller) {}

AssertError::AssertError(const char* file, int line, const zemtc::error_code& code, const void* caller) noexcept
    : logic_error(file, line, code, caller) {}

void AssertError::addCondition(const char* condition) noexcept {
    if (condition != nullptr && std::strcmp(condition, "0") != 0 && std::strcmp(condition, "false") != 0) {
        define_argument("condition", condition);
    }
}

void AssertError::triggerAssert(const char* condition, const char* file, int line) {
    raiseCode(zemt__ERR_ZEMT_ASSERT_ERROR(), condition, file, line);
}

void AssertError::triggerAssertUnreachable(const char* file, int line) {
    raiseCode(zemt__ERR_ZEMT_UNREACHABLE(), nullptr, file, line);
}

void AssertError::triggerAssertNotImplemented(const char* file, int line) {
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
