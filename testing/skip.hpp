#pragma once

#include <gtest/gtest.h>

namespace testing {

/// Ends the running test as skipped, also from inside a helper.
[[noreturn]] inline void skipTest(const char* reason) {
    [&] { GTEST_SKIP() << reason; }();
    throw AssertionException(TestPartResult(TestPartResult::kSkip, __FILE__, __LINE__, reason));
}

#ifdef _WIN32
inline constexpr bool onWindows = true;
#else
inline constexpr bool onWindows = false;
#endif

/// For a test of what only POSIX has, which `lack` names.
inline void skipOnWindows(const char* lack) {
    if (onWindows) {
        skipTest(lack);
    }
}

}  // namespace testing
