// Windows has no fork. The child is this program once more: it runs the current test from its start, in silence, and
// passes over the earlier calls until it comes to the one that it was started for.
#include <fcntl.h>
#include <io.h>
#include <windows.h>

#include <cstdlib>
#include <system_error>

#include "testing/environment.hpp"
#include "testing/process_end.hpp"
#include "testing/temporary_directory.hpp"

namespace testing {
namespace {

constexpr const char* CallVariable = "TALVO_CHILD_CALL";
constexpr const char* OutputVariable = "TALVO_CHILD_OUTPUT";
constexpr DWORD ExitCodeOfAbort = 3;
constexpr int AlarmSignal = 14;

/// Counts the calls of the running test.
int nextCall(const TestInfo* test) {
    static const TestInfo* counted = nullptr;
    static int calls = 0;
    calls = std::exchange(counted, test) == test ? calls + 1 : 0;
    return calls;
}

[[noreturn]] void actAsChild(const std::function<void()>& action) {
    std::fflush(nullptr);
    const int output = ::_open(std::getenv(OutputVariable), _O_WRONLY | _O_APPEND | _O_BINARY);
    for (const auto& [descriptor, name] : {std::pair{1, STD_OUTPUT_HANDLE}, {2, STD_ERROR_HANDLE}}) {
        ::_dup2(output, descriptor);
        ::SetStdHandle(name, reinterpret_cast<HANDLE>(::_get_osfhandle(descriptor)));
    }
    std::setvbuf(stderr, nullptr, _IONBF, 0);
    ::SetErrorMode(SEM_NOGPFAULTERRORBOX);
    try {
        action();
    } catch (...) {
        ::TerminateProcess(::GetCurrentProcess(), 1);
    }
    ::TerminateProcess(::GetCurrentProcess(), 0);
    std::abort();
}

PROCESS_INFORMATION startChild(const TestInfo& test) {
    char program[MAX_PATH];
    ::GetModuleFileNameA(nullptr, program, sizeof program);
    std::string command = std::string("child --gtest_filter=") + test.test_suite_name() + "." + test.name();
    SECURITY_ATTRIBUTES inherited{sizeof inherited, nullptr, TRUE};
    STARTUPINFOA startup{};
    startup.cb = sizeof startup;
    startup.dwFlags = STARTF_USESTDHANDLES;
    startup.hStdInput = startup.hStdOutput = startup.hStdError =
        ::CreateFileA("NUL", GENERIC_READ | GENERIC_WRITE, 0, &inherited, OPEN_EXISTING, 0, nullptr);
    PROCESS_INFORMATION child{};
    if (!::CreateProcessA(program, command.data(), nullptr, nullptr, TRUE, DETACHED_PROCESS, nullptr, nullptr, &startup,
                          &child)) {
        throw std::system_error(static_cast<int>(::GetLastError()), std::system_category(), "starting a child process");
    }
    ::CloseHandle(startup.hStdInput);
    ::CloseHandle(child.hThread);
    return child;
}

}  // namespace

ProcessEnd runInChildProcess(const std::function<void()>& action) {
    const TestInfo* const test = UnitTest::GetInstance()->current_test_info();
    const int call = nextCall(test);
    if (const char* const wanted = std::getenv(CallVariable)) {
        if (call == std::atoi(wanted)) {
            actAsChild(action);
        }
        return {};
    }

    const TemporaryDirectory directory;
    setVariable(OutputVariable, directory.write("output", "").c_str());
    setVariable(CallVariable, std::to_string(call).c_str());
    const HANDLE child = startChild(*test).hProcess;
    setVariable(CallVariable, nullptr);

    ProcessEnd end;
    DWORD code = 0;
    if (::WaitForSingleObject(child, 60'000) != WAIT_OBJECT_0) {
        ::TerminateProcess(child, 1);
        end.signal = AlarmSignal;
    } else if (::GetExitCodeProcess(child, &code); code == ExitCodeOfAbort) {
        end.signal = SIGABRT;
    } else if (code == EXCEPTION_ACCESS_VIOLATION) {
        end.signal = SIGSEGV;
    } else {
        end.exitCode = static_cast<int>(code);
    }
    ::CloseHandle(child);
    end.output = directory.read("output");
    return end;
}

}  // namespace testing
