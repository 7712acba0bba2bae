// The one way to throw. The exception records the file and the line of the caller:
//
//     zemtc::raise(Component__ERR_NAME(), zemtc::msgarg_text("path", path), cause);
//     zemtc::raise<zemtc::invalid_argument>("invalid size: $size$", zemtc::message_argument("size", size));
//
// A helper that throws for its callers takes a `call_site` with a default and hands it on: `raise({code, site})`.
#pragma once

#include <type_traits>

#include "zemt/stdexcept.hpp"

namespace zemtc {

/// A place in the source. As a default argument it is the place of the call.
struct call_site {
    explicit constexpr call_site(const char* callerFile = __builtin_FILE(), int callerLine = __builtin_LINE()) noexcept
        : file(callerFile), line(callerLine) {}

    const char* file;
    int line;
};

/// What went wrong, as a registered code or as a message template, and where. Callers pass just the code or the text.
struct error_reason {
    error_reason(const error_code& errorCode, const char* file = __builtin_FILE(), int line = __builtin_LINE()) noexcept
        : code(&errorCode), site(file, line) {}
    error_reason(const char* message, const char* file = __builtin_FILE(), int line = __builtin_LINE()) noexcept
        : text(message), site(file, line) {}
    error_reason(const error_code& errorCode, call_site where) noexcept : code(&errorCode), site(where) {}
    error_reason(const char* message, call_site where) noexcept : text(message), site(where) {}

    const error_code* code = nullptr;
    const char* text = nullptr;  ///< Set when `code` isn't.
    call_site site;
};

/// Returns the exception that `raise` would throw, for a caller who adds to it or records it.
///
/// A class that has a number of its own takes a text. `exception` itself has none, and needs a code.
template <class Error = exception, class... Arguments>
[[nodiscard]] Error make_error(error_reason reason, const Arguments&... arguments) noexcept {
    const auto [file, line] = reason.site;
    const auto complete = [&](Error error) {
        static_cast<void>((error << ... << arguments));
        return error;
    };
    if constexpr (std::is_constructible_v<Error, const char*, const char*, int>) {
        return complete(Error(reason.text, file, line));
    } else if constexpr (std::is_constructible_v<Error, const char*, int, const char*>) {
        return complete(reason.code != nullptr ? Error(file, line, *reason.code) : Error(file, line, reason.text));
    } else {
        return complete(Error(file, line, *reason.code));
    }
}

/// Throws an `Error`. The arguments are those of its message, further messages and causes (zemt/message_argument.hpp).
template <class Error = exception, class... Arguments>
[[noreturn, gnu::cold, gnu::noinline]] void raise(error_reason reason, const Arguments&... arguments) {
    tThrow(make_error<Error>(reason, arguments...));
}

}  // namespace zemtc
