// The environment is that of Windows, not the C library's copy, which doesn't see what the host process sets.
#include "BasisClient/System/Environment.hpp"

#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <string_view>

#include "zemt/impl/windows_handle.hpp"

namespace SystemClient {
namespace {

// The crash report asks for the program's name, so this cannot rest on the locks that report through it.
constinit SRWLOCK s_lock = SRWLOCK_INIT;

zemtc::impl::owned<SRWLOCK*, ::ReleaseSRWLockExclusive> lock() noexcept {
    ::AcquireSRWLockExclusive(&s_lock);
    return zemtc::impl::owned<SRWLOCK*, ::ReleaseSRWLockExclusive>(&s_lock);
}

/// Callers keep the values that they get, so each different one stays in a list. Its text follows it.
struct Value {
    Value* next;

    char* text() noexcept { return reinterpret_cast<char*>(this + 1); }
};
using OwnedValue = zemtc::impl::owned<Value*, std::free>;

constinit Value* s_values = nullptr;
constinit char s_path[256] = "";                        ///< In the system's code page, as all paths.
constinit char s_baseName[3 * sizeof s_path + 1] = "";  ///< In UTF-8: servers get to see it.

OwnedValue readVariable(const char* name) noexcept {
    for (DWORD size = 64;;) {
        OwnedValue value(static_cast<Value*>(std::calloc(1, sizeof(Value) + size)));
        if (!value) {
            return nullptr;
        }
        ::SetLastError(0);
        const DWORD result = ::GetEnvironmentVariableA(name, value->text(), size);
        if (result < size) {
            return result != 0 || ::GetLastError() == 0 ? std::move(value) : nullptr;
        }
        size = result;
    }
}

const char* keep(OwnedValue value) noexcept {
    const auto locked = lock();
    for (Value* known = s_values; known != nullptr; known = known->next) {
        if (std::strcmp(known->text(), value->text()) == 0) {
            return known->text();
        }
    }
    value->next = s_values;
    s_values = value.release();
    return s_values->text();
}

void readExecutableName() noexcept {
    wchar_t path[std::size(s_path) + 1] = {};
    if (::GetModuleFileNameA(nullptr, s_path, sizeof s_path) == 0 ||
        ::GetModuleFileNameW(nullptr, path, std::size(s_path)) == 0) {
        s_path[0] = '\0';
        return;
    }
    s_path[sizeof s_path - 1] = '\0';
    std::wstring_view name = path;
    name.remove_prefix(name.rfind(L'\\') + 1);
    if (name.size() > 4 && ::_wcsicmp(name.data() + name.size() - 4, L".exe") == 0) {
        name.remove_suffix(4);
    }
    ::WideCharToMultiByte(CP_UTF8, 0, name.data(), static_cast<int>(name.size()), s_baseName, sizeof s_baseName - 1,
                          nullptr, nullptr);
}

}  // namespace

const char* Environment::getenv(const char* name, const char* defaultValue) noexcept {
    const DWORD error = ::GetLastError();
    OwnedValue value = readVariable(name);
    ::SetLastError(error);
    return value ? keep(std::move(value)) : defaultValue;
}

bool Environment::setenv(const char* name, const char* value, bool overwrite) noexcept {
    if (*name == '\0' || std::strchr(name, '=') != nullptr) {
        return false;
    }
    return (!overwrite && readVariable(name)) || ::SetEnvironmentVariableA(name, value);
}

/// Windows keeps a copy of the text. A name alone removes the variable.
bool Environment::putenv(char* text) noexcept {
    const zemtc::impl::owned<char*, std::free> name(::_strdup(text));
    if (!name) {
        return false;
    }
    char* value = std::strchr(name.get(), '=');
    if (value != nullptr) {
        *value++ = '\0';
    }
    return setenv(name.get(), value, true);
}

const char* Environment::getExecutable(bool baseName) noexcept {
    const auto locked = lock();
    if (s_path[0] == '\0') {
        readExecutableName();
    }
    return s_path[0] == '\0' ? "" : baseName ? s_baseName : s_path;
}

}  // namespace SystemClient
