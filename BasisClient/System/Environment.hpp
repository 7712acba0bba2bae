#pragma once

namespace SystemClient {

/// The environment variables and the name of the running program. As thread-safe as the C library's environment:
/// nobody may read it while another thread changes it.
class Environment {
public:
    /// The variable's value, which may be empty, or `defaultValue` when it is not set.
    static char const* getenv(char const* name, char const* defaultValue = nullptr) noexcept;

    /// Return true on success. The `text` of `putenv` ("NAME=value") becomes part of the environment.
    static bool setenv(char const* name, char const* value, bool overwrite) noexcept;
    static bool putenv(char* text) noexcept;

    /// The program's path as it was started (at most 255 characters, never its arguments), or the part after its last
    /// "/". Empty when the system does not tell. The text lives as long as the process.
    static char const* getExecutable(bool baseName) noexcept;

    /// `DIR_GLOBAL` unless that is unset or empty, else `ORVIK_DIR_GLOBAL`, else null.
    static char const* getGlobalDir() noexcept;
};

}  // namespace SystemClient
