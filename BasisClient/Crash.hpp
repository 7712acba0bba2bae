#pragma once

// How the library ends the process when it can't go on.
//
// Every form of `crashImpl` writes a report to the basis trace topic and to standard error, prints the call stack to
// standard output and kills the process with SIGABRT (SIGSEGV if a handler of that returns). Any thread may call it at
// any time; a failure during the report skips the rest of the report.

#include <exception>

#include "zemt/iosfwd.hpp"

namespace zemtc {
class bad_alloc;
class exception;
}  // namespace zemtc

namespace BasisClient {

/// Reports an exception whose message is `reason`.
[[noreturn]] void crashImpl(const char* file, int line, const char* reason) noexcept;

/// Reports `error`, with `text` (may be null) on the reason line.
[[noreturn]] void crashImpl(const char* file, int line, const char* text, const zemtc::exception& error) noexcept;
[[noreturn]] void crashImpl(const char* file, int line, const zemtc::exception& error) noexcept;
[[noreturn]] void crashImpl(const char* file, int line, const char* text, const zemtc::bad_alloc& error) noexcept;
[[noreturn]] void crashImpl(const char* file, int line, const zemtc::bad_alloc& error) noexcept;

/// Reports the `what()` of a standard exception, with `detail` in parentheses after it.
[[noreturn]] void crashImpl(const char* file, int line, const char* detail, const std::exception& error) noexcept;
[[noreturn]] void crashImpl(const char* file, int line, const std::exception& error) noexcept;

/// Writes the body of a crash report: position, reason, the exception and its possible causes. `text` may be null.
void crashMsg(zemtc::ostream& out, const char* file, int line, const char* text, const zemtc::exception& error);

}  // namespace BasisClient
