// The operating system's share of the small helpers.
#include <sys/resource.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "testing/environment.hpp"
#include "testing/process_resources.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"

namespace testing {

void setVariable(const char* name, const char* value) {
    value != nullptr ? ::setenv(name, value, 1) : ::unsetenv(name);
}

std::string runCommand(const std::string& command) {
    std::FILE* const program = ::popen((command + " 2>&1").c_str(), "r");
    std::string output;
    for (int character = 0; (character = std::fgetc(program)) != EOF;) {
        output += static_cast<char>(character);
    }
    const int status = ::pclose(program);
    return std::to_string(WIFEXITED(status) ? WEXITSTATUS(status) : -1) + "\n" + output;
}

std::string TemporaryDirectory::create() {
    std::string path = std::filesystem::temp_directory_path() / "talvo-XXXXXX";
    if (::mkdtemp(path.data()) == nullptr) {
        throw std::system_error(errno, std::generic_category(), path);
    }
    return path;
}

std::ptrdiff_t countDescriptors() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

std::ptrdiff_t countThreads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

std::string nameOfThread(std::uint64_t id) {
    std::string name;
    std::getline(std::ifstream("/proc/self/task/" + std::to_string(id) + "/comm"), name);
    return name;
}

bool allowDescriptors(std::size_t count) {
    rlimit limit{};
    ::getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = std::max<rlim_t>(limit.rlim_cur, count);
    return ::setrlimit(RLIMIT_NOFILE, &limit) == 0;
}

}  // namespace testing
