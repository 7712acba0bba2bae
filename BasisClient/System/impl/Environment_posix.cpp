#include "BasisClient/System/Environment.hpp"

#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>

#include "BasisClient/System/FileDescriptor.hpp"

namespace SystemClient {
namespace {

// The crash report asks for the program's name, so this cannot rest on the locks that report through it.
constinit std::mutex commandLineLock;
constinit std::array<char, 256> commandLine{};
/// Points into `commandLine` once that is filled; it never changes afterwards.
constinit std::atomic<const char*> s_pBaseName = nullptr;

/// Zero bytes separate the arguments, so as a text the command line is the program's path alone. That is wanted:
/// arguments may hold passwords.
bool readCommandLine() {
    const std::lock_guard lock(commandLineLock);
    if (s_pBaseName.load(std::memory_order_relaxed) != nullptr) {
        return true;
    }
    const FileDescriptor file(UX::open("/proc/self/cmdline", O_RDONLY | O_CLOEXEC, 0));
    if (!file.isOpen() || UX::read(file.get(), commandLine.data(), commandLine.size()) <= 0) {
        return false;
    }
    commandLine.back() = '\0';
    const char* const separator = std::strrchr(commandLine.data(), '/');
    s_pBaseName.store(separator != nullptr ? separator + 1 : commandLine.data(), std::memory_order_release);
    return true;
}

}  // namespace

const char* Environment::getenv(const char* name, const char* defaultValue) noexcept {
    const char* const value = std::getenv(name);
    return value != nullptr ? value : defaultValue;
}

bool Environment::setenv(const char* name, const char* value, bool overwrite) noexcept {
    return ::setenv(name, value, overwrite ? 1 : 0) == 0;
}

bool Environment::putenv(char* text) noexcept {
    return ::putenv(text) == 0;
}

const char* Environment::getExecutable(bool baseName) noexcept {
    if (s_pBaseName.load(std::memory_order_acquire) == nullptr && !readCommandLine()) {
        return "";
    }
    return baseName ? s_pBaseName.load(std::memory_order_relaxed) : commandLine.data();
}

}  // namespace SystemClient
