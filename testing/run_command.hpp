#pragma once

#include <sys/wait.h>

#include <cstdio>
#include <string>

namespace testing {

/// Runs a line in the shell. Returns its exit code, a line end, and all that its last program wrote.
inline std::string runCommand(const std::string& command) {
    std::FILE* const program = ::popen((command + " 2>&1").c_str(), "r");
    std::string output;
    for (int character = 0; (character = std::fgetc(program)) != EOF;) {
        output += static_cast<char>(character);
    }
    const int status = ::pclose(program);
    return std::to_string(WIFEXITED(status) ? WEXITSTATUS(status) : -1) + "\n" + output;
}

}  // namespace testing
