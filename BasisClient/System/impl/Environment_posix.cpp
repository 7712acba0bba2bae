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
constinit std::atomic<char const*> s_pBaseName = nullptr;

/// Zero bytes separate the arguments, so as a text the command line is the program's path alone. That is wanted:
/// arguments may hold passwords.
bool readCommandLine() {
    std::lock_guard const lock(commandLineLock);
    if (s_pBaseName.load(std::memory_order_relaxed) != nullptr) {
        return true;
    }
    FileDescriptor const file(UX::open("/proc/self/cmdline", O_RDONLY | O_CLOEXEC, 0));
    if (!file.isOpen() || UX::read(file.get(), commandLine.data(), commandLine.size()) <= 0) {
        return false;
    }
    commandLine.back() = '\0';
    char const* const separator = std::strrchr(commandLine.data(), '/');
    s_pBaseName.store(separator != nullptr ? separator + 1 : commandLine.data(), std::memory_order_release);
    return true;
}

}  // namespace

char const* Environment::getenv(char const* name, char const* defaultValue) noexcept {
    char const* const value = std::getenv(name);
    return value != nullptr ? value : defaultValue;
}

bool Environment::setenv(char const* name, char const* value, bool overwrite) noexcept {
    return ::setenv(name, value, overwrite ? 1 : 0) == 0;
}

bool Environment::putenv(char* text) noexcept {
    return ::putenv(text) == 0;
}

char const* Environment::getExecutable(bool baseName) noexcept {
    if (s_pBaseName.load(std::memory_order_acquire) == nullptr && !readCommandLine()) {
        return "";
    }
    return baseName ? s_pBaseName.load(std::memory_order_relaxed) : commandLine.data();
}

char const* Environment::getGlobalDir() noexcept {
    char const* const directory = getenv("DIR_GLOBAL", "");
    return *directory != '\0' ? directory : getenv("ORVIK_DIR_GLOBAL");
}

}  // namespace SystemClient
