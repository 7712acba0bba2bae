// The pipe by which a worker wakes the JavaScript thread. The JavaScript wrapper watches its read end.
#pragma once

#include <string>

namespace orvik_talvo_client_2_28_20 {

/// How the wrapper reaches the read end: by a descriptor of 0 or more, or else by a name. Neither: there is no pipe.
struct PipeEnd {
    int fd = -1;
    std::string endpoint;
};

/// Makes a new pipe, to which all wake-ups go from now on. It is never closed.
PipeEnd create_pipe();

/// Whether `create_pipe` has ever failed. The pool can then hand nothing back.
bool hasPipeFailed();

/// Sends one wake-up byte. Any thread; never blocks.
void async_send();

}  // namespace orvik_talvo_client_2_28_20
