#pragma once

// Checks of the library's own invariants. They are on in every build, and a failed one ends the process with a crash
// report:
//
//     DIAGNOSE_ASSERT(count > 0);
//     failAssertion("state == Idle", "Unexpected state $state$", zemtc::message_argument("state", state));

#include <cerrno>

#include "zemt/stdexcept.hpp"

/// Evaluates `condition` once, and raises an assertion error with its text when it is false.
#define DIAGNOSE_ASSERT(condition) \
    ((condition) ? void() : ::DiagnoseClient::AssertError::triggerAssert(#condition, __FILE__, __LINE__))

namespace DiagnoseClient {

/// A broken invariant. Raising it (`zemtc::tThrow`, or one of the functions here) never throws it: the thread's handler
/// is called, then the process ends. Only a handler that throws or ends the thread gets out.
class AssertError : public zemtc::logic_error {
public:
    using Handler = void (*)(const AssertError& error);

    /// The empty error, for deserialisation.
    AssertError() noexcept = default;

    /// `condition` becomes the argument "condition", unless it is null, "0" or "false".
    AssertError(const char* file, int line, const zemtc::error_code& code, const char* condition,
                const void* caller = nullptr) noexcept;
    AssertError(const char* file, int line, int errorNumber, const char* message, const char* condition,
                const void* caller = nullptr) noexcept;
    AssertError(const char* file, int line, const char* message, const char* condition,
                const void* caller = nullptr) noexcept;
    AssertError(const char* file, int line, const zemtc::error_code& code, const void* caller = nullptr) noexcept;

    [[noreturn, gnu::cold]] static void triggerAssert(const char* condition, const char* file, int line);
    [[noreturn, gnu::cold]] static void triggerAssertUnreachable(const char* file, int line);
    [[noreturn, gnu::cold]] static void triggerAssertNotImplemented(const char* file, int line);

    /// Sets the calling thread's handler; null removes it.
    static void setAssertErrorHandler(Handler handler) noexcept;

    [[noreturn]] void do_throw() override;

    ZEMT_DECLARE_EXCEPTION_RECORD(AssertError);

private:
    void addCondition(const char* condition) noexcept;
};

/// The text of a condition that doesn't hold, and the place that says so.
struct FailedCondition {
    FailedCondition(const char* conditionText, const char* callerFile = __builtin_FILE(),
                    int callerLine = __builtin_LINE()) noexcept
        : text(conditionText), file(callerFile), line(callerLine) {}

    const char* text;
    const char* file;
    int line;
};

/// Raises an assertion error with message arguments. `message` is an error code or a message template. The handler
/// finds `errno` as the caller left it.
template <class Message, class... Arguments>
[[noreturn, gnu::cold, gnu::noinline]] void failAssertion(FailedCondition condition, const Message& message,
                                                          const Arguments&... arguments) {
    const int savedError = errno;
    AssertError error(condition.file, condition.line, message, condition.text);
    static_cast<void>((error << ... << arguments));
    errno = savedError;
    error.do_throw();
}

/// As a failed `DIAGNOSE_ASSERT`, for a condition that is worded differently from its test.
[[noreturn]] inline void failAssertion(FailedCondition condition) {
    AssertError::triggerAssert(condition.text, condition.file, condition.line);
}

}  // namespace DiagnoseClient
