#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "testing/process_end.hpp"

namespace testing {

ProcessEnd runInChildProcess(const std::function<void()>& action) {
    int channel[2];
    std::fflush(nullptr);
    const pid_t child = ::pipe(channel) == 0 ? ::fork() : -1;
    if (child < 0) {
        throw std::system_error(errno, std::generic_category(), "starting a child process");
    }
    if (child == 0) {
        const rlimit noCoreFile{0, 0};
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

}  // namespace testing
