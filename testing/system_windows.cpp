// The operating system's share of the small helpers.
#include <windows.h>

#include <tlhelp32.h>

#include <cstdio>
#include <cstdlib>
#include <random>

#include "testing/environment.hpp"
#include "testing/process_resources.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"

namespace testing {

void setVariable(const char* name, const char* value) {
    ::_putenv_s(name, value != nullptr ? value : "");  // the C library takes an empty value for none
    ::SetEnvironmentVariableA(name, value);
}

std::string runCommand(const std::string& command) {
    const std::u8string line(command.begin(), command.end());
    std::FILE* const program = ::_wpopen((L'"' + std::filesystem::path(line).wstring() + L" 2>&1\"").c_str(), L"rt");
    std::string output;
    for (int character = 0; (character = std::fgetc(program)) != EOF;) {
        output += static_cast<char>(character);
    }
    return std::to_string(::_pclose(program)) + "\n" + output;
}

std::string TemporaryDirectory::create() {
    for (std::random_device random;;) {
        const auto path = std::filesystem::temp_directory_path() / ("talvo-" + std::to_string(random()));
        if (std::filesystem::create_directory(path)) {
            return path.generic_string();
        }
    }
}

/// Wine returns 0.
std::ptrdiff_t countDescriptors() {
    DWORD count = 0;
    ::GetProcessHandleCount(::GetCurrentProcess(), &count);
    return count;
}

std::ptrdiff_t countThreads() {
    const HANDLE snapshot = ::CreateToolhelp32Snapshot(TH32CS_SNAPTHREAD, 0);
    THREADENTRY32 thread{};
    thread.dwSize = sizeof thread;
    std::ptrdiff_t count = 0;
    for (BOOL more = ::Thread32First(snapshot, &thread); more; more = ::Thread32Next(snapshot, &thread)) {
        count += thread.th32OwnerProcessID == ::GetCurrentProcessId() ? 1 : 0;
    }
    ::CloseHandle(snapshot);
    return count;
}

std::string nameOfThread(std::uint64_t id) {
    const auto getDescription = reinterpret_cast<HRESULT(WINAPI*)(HANDLE, wchar_t**)>(
        reinterpret_cast<void*>(::GetProcAddress(::GetModuleHandleA("kernel32"), "GetThreadDescription")));
    const HANDLE thread = ::OpenThread(THREAD_QUERY_LIMITED_INFORMATION, FALSE, static_cast<DWORD>(id));
    wchar_t* wide = nullptr;
    const std::string name =
        SUCCEEDED(getDescription(thread, &wide)) ? std::string(wide, wide + std::wcslen(wide)) : "";
    ::LocalFree(wide);
    ::CloseHandle(thread);
    return name;
}

bool allowDescriptors(std::size_t /*count*/) {
    return true;
}

}  // namespace testing
