#include "Interfaces/node/src_napi/completion_pipe.hpp"

#include <atomic>

#include "zemt/impl/windows_api.h"

namespace orvik_talvo_client_2_28_20 {
namespace {

constexpr DWORD kBufferSize = 16384;
constexpr DWORD kMostNames = 1000;

/// Writes of one byte don't mix, so the writers need no lock.
constinit std::atomic<HANDLE> g_pipe = nullptr;
constinit std::atomic<bool> g_hasFailed = false;

}  // namespace

PipeEnd create_pipe() {
    // Processes that start within one tick find the name taken.
    const DWORD ticks = GetTickCount();
    for (DWORD tried = 0; tried < kMostNames; ++tried) {
        std::string name = R"(\\.\pipe\zqbpipe.)" + std::to_string(ticks + tried);
        // The JavaScript thread writes too, and is the only one to empty the pipe: it must not wait for room.
        const HANDLE pipe = CreateNamedPipeA(name.c_str(), PIPE_ACCESS_DUPLEX | FILE_FLAG_FIRST_PIPE_INSTANCE,
                                             PIPE_NOWAIT, 1, kBufferSize, kBufferSize, 0, nullptr);
        if (pipe != INVALID_HANDLE_VALUE) {
            g_pipe = pipe;
            return {-1, std::move(name)};
        }
        if (GetLastError() != ERROR_PIPE_BUSY && GetLastError() != ERROR_ACCESS_DENIED) {
            break;
        }
    }
    g_hasFailed = true;
    return {};
}

bool hasPipeFailed() {
    return g_hasFailed;
}

/// A full pipe wakes the reader as well as one more byte would. A byte that comes before the reader is lost, so the
/// wrapper looks for finished work once it has connected.
void async_send() {
    DWORD written = 0;
    if (const HANDLE pipe = g_pipe) {
        WriteFile(pipe, "0", 1, &written, nullptr);
    }
}

}  // namespace orvik_talvo_client_2_28_20
