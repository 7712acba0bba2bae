// Looks at the exceptions of the template library.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "zemt/exception.hpp"

namespace testing {

/// Runs `action`, which must throw an `Error`, and returns that error's first message with its parameters filled in.
template <class Error, class Action>
std::string messageOf(Action action) {
    try {
        action();
    } catch (const Error& error) {
        error.mark_processed();
        char text[1024] = "";
        error.begin()->expand(text, sizeof text);
        return text;
    }
    return "nothing was thrown";
}

/// The same for any error of the library, with its origin and number in front: "file:line number message".
template <class Action>
std::string reportOf(Action action) {
    try {
        action();
    } catch (const zemtc::exception& error) {
        return std::string(error.file()) + ':' + std::to_string(error.line()) + ' ' + std::to_string(error.error_no()) +
               ' ' + messageOf<zemtc::exception>([] { throw; });
    }
    return "nothing was thrown";
}

}  // namespace testing
