#pragma once

// Tests of operations that end the process.
//
//     testing::expectProcessEnds({
//         {"signalled twice", "signaled twice", [] { ... }},
//     });

#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <functional>
#include <initializer_list>
#include <string>
#include <system_error>

namespace testing {

/// How a child process ended.
struct ProcessEnd {
    int signal = 0;      ///< the signal that killed it, or 0
    int exitCode = 0;    ///< when no signal did; 0 when the action returned
    std::string output;  ///< standard error and standard output together
};

/// Runs `action` in a forked child, which is killed by SIGALRM after a minute. Call it while no other thread runs.
inline ProcessEnd runInChildProcess(std::function<void()> const& action) {
    int channel[2];
    std::fflush(nullptr);
    pid_t const child = ::pipe(channel) == 0 ? ::fork() : -1;
    if (child < 0) {
        throw std::system_error(errno, std::generic_category(), "starting a child process");
    }
    if (child == 0) {
        rlimit const noCoreFile{0, 0};
        ::setrlimit(RLIMIT_CORE, &noCoreFile);
        ::prctl(PR_SET_DUMPABLE, 0);
        ::dup2(channel[1], STDOUT_FILENO);
        ::dup2(channel[1], STDERR_FILENO);
        ::alarm(60);
        try {
            action();
        } catch (...) {
            ::_exit(1);
        }
        ::_exit(0);
    }

    ::close(channel[1]);
    ProcessEnd end;
    char chunk[4096];
    for (ssize_t size; (size = ::read(channel[0], chunk, sizeof chunk)) > 0 || (size < 0 && errno == EINTR);) {
        end.output.append(chunk, size > 0 ? static_cast<std::size_t>(size) : 0);
    }
    ::close(channel[0]);

    int status = 0;
    while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    end.signal = WIFSIGNALED(status) ? WTERMSIG(status) : 0;
    end.exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 0;
    return end;
}

/// An action that must kill the process with `signal` after writing `text`.
struct ProcessEndCase {
    char const* name;
    std::string text;
    std::function<void()> action;
    int signal = SIGABRT;
};

inline void expectProcessEnds(std::initializer_list<ProcessEndCase> cases) {
    for (ProcessEndCase const& expected : cases) {
        ProcessEnd const end = runInChildProcess(expected.action);
        EXPECT_EQ(end.signal, expected.signal) << expected.name << ":\n" << end.output;
        EXPECT_NE(end.output.find(expected.text), std::string::npos)
            << expected.name << ": no \"" << expected.text << "\" in\n"
            << end.output;
    }
}

}  // namespace testing
