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
    using Handler = void (*)(AssertError const& error);

    /// The empty error, for deserialisation.
    AssertError() noexcept = default;

    /// `condition` becomes the argument "condition", unless it is null, "0" or "false".
    AssertError(char const* file, int line, zemtc::error_code const& code, char const* condition,
                void const* caller = nullptr) noexcept;
    AssertError(char const* file, int line, int errorNumber, char const* message, char const* condition,
                void const* caller = nullptr) noexcept;
    AssertError(char const* file, int line, char const* message, char const* condition,
                void const* caller = nullptr) noexcept;
    AssertError(char const* file, int line, zemtc::error_code const& code, void const* caller = nullptr) noexcept;

    [[noreturn, gnu::cold]] static void triggerAssert(char const* condition, char const* file, int line);
    [[noreturn, gnu::cold]] static void triggerAssertUnreachable(char const* file, int line);
    [[noreturn, gnu::cold]] static void triggerAssertNotImplemented(char const* file, int line);

    /// Sets the calling thread's handler; null removes it.
    static void setAssertErrorHandler(Handler handler) noexcept;

    [[noreturn]] void do_throw() override;

    ZEMT_DECLARE_EXCEPTION_RECORD(AssertError);

private:
    void addCondition(char const* condition) noexcept;
};

/// The text of a condition that doesn't hold, and the place that says so.
struct FailedCondition {
    FailedCondition(char const* conditionText, char const* callerFile = __builtin_FILE(),
                    int callerLine = __builtin_LINE()) noexcept
        : text(conditionText), file(callerFile), line(callerLine) {}

    char const* text;
    char const* file;
    int line;
};

/// Raises an assertion error with message arguments. `message` is an error code or a message template. The handler
/// finds `errno` as the caller left it.
template <class Message, class... Arguments>
[[noreturn, gnu::cold, gnu::noinline]] void failAssertion(FailedCondition condition, Message const& message,
                                                          Arguments const&... arguments) {
    int const savedError = errno;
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
