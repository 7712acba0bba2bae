#include "BasisClient/impl/ProcessEnd.hpp"

#include <execinfo.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdlib>

#include "BasisClient/DebugBreak.hpp"

namespace BasisClient::impl {

void writeLastWords(std::string_view text) noexcept {
    [[maybe_unused]] const ssize_t written =
        ::write(STDERR_FILENO, text.data(), text.size());  // nobody is left to tell
}

void printCallStack() noexcept {
    std::array<void*, 40> frames{};
    ::backtrace_symbols_fd(frames.data(), ::backtrace(frames.data(), frames.size()), STDOUT_FILENO);
}

void killProcess() noexcept {
    // The program's own handlers get one chance each.
    ::raise(SIGABRT);
    ::raise(SIGSEGV);

    // Then no longer. `abort` unblocks the signal, and also ends the first process of a container, which ignores it.
    ::signal(SIGABRT, SIG_DFL);
    ::signal(SIGSEGV, SIG_DFL);
    std::abort();
}

void DebugBreakHelper::stopProcessOnDebugBreak() noexcept {
    ::raise(SIGSTOP);
}

void DebugBreakHelper::abortProcessOnDebugBreak() noexcept {
    ::raise(SIGABRT);
}

}  // namespace BasisClient::impl
