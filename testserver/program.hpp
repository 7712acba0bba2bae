// The server as a program of its own.
#pragma once

#include <string_view>
#include <vector>

namespace testserver {

/// Serves until SIGINT or SIGTERM. Returns the exit status: 0, 1 after complaints, 2 when it could not start.
int runProgram(const std::vector<std::string_view>& arguments);

/// SIGINT and SIGTERM, held back from its construction on for this thread and those that it starts.
class EndSignals {
public:
    EndSignals();
    void await() const;
};

}  // namespace testserver
