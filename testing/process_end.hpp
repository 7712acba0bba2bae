// Tests of operations that end the process.
//
//     testing::expectProcessEnds({
//         {"signalled twice", "signaled twice", [] { ... }},
//     });
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <functional>
#include <initializer_list>
#include <string>

namespace testing {

/// How a child process ended.
struct ProcessEnd {
    int signal = 0;      ///< the signal that killed it, or 0
    int exitCode = 0;    ///< when no signal did; 0 when the action returned
    std::string output;  ///< standard error and standard output together
};

/// Runs `action` in a forked child, which is killed by SIGALRM after a minute. Call it while no other thread runs.
/// On Windows the child runs the test anew up to this call, so it shares nothing with its parent but the environment.
ProcessEnd runInChildProcess(const std::function<void()>& action);

/// An action that must kill the process with `signal` after writing `text`.
struct ProcessEndCase {
    const char* name;
    std::string text;
    std::function<void()> action;
    int signal = SIGABRT;
};

inline void expectProcessEnds(std::initializer_list<ProcessEndCase> cases) {
    for (const ProcessEndCase& expected : cases) {
        const ProcessEnd end = runInChildProcess(expected.action);
        EXPECT_EQ(end.signal, expected.signal) << expected.name << ":\n" << end.output;
        EXPECT_NE(end.output.find(expected.text), std::string::npos)
            << expected.name << ": no \"" << expected.text << "\" in\n"
            << end.output;
    }
}

}  // namespace testing
