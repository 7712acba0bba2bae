#include "BasisClient/impl/ProcessEnd.hpp"

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "BasisClient/DebugBreak.hpp"
#include "zemt/impl/windows_handle.hpp"

namespace BasisClient::impl {
namespace {

void writeTo(DWORD standardFile, std::string_view text) noexcept {
    DWORD written = 0;
    zemtc::impl::write_piece(::GetStdHandle(standardFile), text.data(), text.size(), false, written);
}

}  // namespace

void writeLastWords(std::string_view text) noexcept {
    writeTo(STD_ERROR_HANDLE, text);
}

void printCallStack() noexcept {
    std::array<void*, 40> frames{};
    const WORD count = ::RtlCaptureStackBackTrace(0, frames.size(), frames.data(), nullptr);
    for (void* const frame : std::span(frames).first(count)) {
        void* module = nullptr;
        char name[MAX_PATH] = "";
        if (::RtlPcToFileHeader(frame, &module) != nullptr) {
            ::GetModuleFileNameA(static_cast<HMODULE>(module), name, sizeof name);
        }
        const auto address = reinterpret_cast<std::size_t>(frame);
        char line[MAX_PATH + 64];
        std::snprintf(line, sizeof line, "%s(+0x%zx)[0x%zx]\n", name, address - reinterpret_cast<std::size_t>(module),
                      address);
        writeTo(STD_OUTPUT_HANDLE, line);
    }
}

void killProcess() noexcept {
    constexpr UINT EXIT_CODE_OF_ABORT = 3;
    // The program's own handler gets one chance. Without one the C library would run the libraries' exit code.
    if (const auto handler = std::signal(SIGABRT, SIG_DFL);
        handler != SIG_DFL && handler != SIG_IGN && handler != SIG_ERR) {
        handler(SIGABRT);
    }
    ::TerminateProcess(::GetCurrentProcess(), EXIT_CODE_OF_ABORT);
    std::abort();
}

/// A process can't stop itself here: it waits until a debugger is attached.
void DebugBreakHelper::stopProcessOnDebugBreak() noexcept {
    while (!::IsDebuggerPresent()) {
        ::Sleep(100);
    }
    ::DebugBreak();
}

void DebugBreakHelper::abortProcessOnDebugBreak() noexcept {
    std::raise(SIGABRT);
}

}  // namespace BasisClient::impl
