#pragma once

namespace SystemClient {

/// The environment variables and the name of the running program. As thread-safe as the C library's environment:
/// nobody may read it while another thread changes it.
class Environment {
public:
    /// The variable's value, which may be empty, or `defaultValue` when it is not set.
    static const char* getenv(const char* name, const char* defaultValue = nullptr) noexcept;

    /// Return true on success. The `text` of `putenv` ("NAME=value") becomes part of the environment.
    static bool setenv(const char* name, const char* value, bool overwrite) noexcept;
    static bool putenv(char* text) noexcept;

    /// The program's path as it was started (at most 255 characters, never its arguments), or the part after its last
    /// "/", which is UTF-8. Empty when the system does not tell. The text lives as long as the process.
    static const char* getExecutable(bool baseName) noexcept;

    /// `DIR_GLOBAL` unless that is unset or empty, else `ORVIK_DIR_GLOBAL`, else null.
    static const char* getGlobalDir() noexcept;
};

}  // namespace SystemClient
