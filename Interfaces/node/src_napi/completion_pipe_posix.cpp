#include "Interfaces/node/src_napi/completion_pipe.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>

#include "Interfaces/node/src_napi/thread.hpp"

namespace orvik_talvo_client_2_28_20 {
namespace {

/// Writes of one byte don't mix, so the writers need no lock.
constinit std::atomic<int> g_writeEnd = -1;
constinit std::atomic<bool> g_hasFailed = false;

}  // namespace

PipeEnd create_pipe() {
    int p[2];
    if (pipe2(p, O_CLOEXEC) != 0) {
        g_hasFailed = true;
        return {};
    }
    // The JavaScript thread writes too, and is the only one to empty the pipe: it must not wait for room.
    fcntl(p[1], F_SETFL, O_NONBLOCK);
    g_writeEnd = p[1];
    return {p[0], {}};
}

bool hasPipeFailed() {
    return g_hasFailed;
}

void async_send() {
    ssize_t written = 0;
    do {
        written = write(g_writeEnd, "0", 1);
    } while (written < 0 && errno == EINTR);

    // A full pipe wakes the reader as well as one more byte would. At the stop the reader may be gone already.
    if (written < 0 && errno != EAGAIN && !stopped_all_work) {
        std::puts("error writing");
        std::fflush(stdout);
    }
}

}  // namespace orvik_talvo_client_2_28_20
