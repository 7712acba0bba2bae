#include <windows.h>

#include "testserver/program.hpp"

namespace testserver {
namespace {

HANDLE endRequest() {
    static const HANDLE event = ::CreateEventA(nullptr, TRUE, FALSE, nullptr);
    return event;
}

}  // namespace

// Ctrl-C and Ctrl-Break stand for the signals.

EndSignals::EndSignals() {
    ::SetConsoleCtrlHandler([](DWORD) { return ::SetEvent(endRequest()); }, TRUE);
}

void EndSignals::await() const {
    ::WaitForSingleObject(endRequest(), INFINITE);
}

}  // namespace testserver
