// Connect properties as text: splitting "key=value;key=value", the names whose values are secret, boolean values.
#pragma once

#include <array>
#include <cstddef>

namespace InterfacesCommon {

inline constexpr std::size_t SENSITIVE_PROPERTIES_SZ = 14;

inline constexpr std::array<const char*, SENSITIVE_PROPERTIES_SZ> SENSITIVE_PROPERTIES = {
    "pwd",
    "key",
    "clientside_encryption_keyStore_password",
    "cseKeyStorePassword",
    "proxy_password",
    "proxyPassword",
    "sslKeyStorePassword",
    "sslKeyStore",
    "sslInternalKeyStore",
    "sslTrustStore",
    "sslInternalTrustStore",
    "sslUseDefaultTrustStore",
    "authenticationX509",
    "authenticationX509Password",
};

/// Whether `name` is one of `SENSITIVE_PROPERTIES`, in any case. To mask or to store a value, ask `isSecretProperty`.
bool isSensitiveProperty(const char* name) noexcept;

/// Whether the value of `name` must be masked in traces and kept in memory that is wiped: the sensitive properties,
/// "password", which the add-on passes on as it comes, and two that may hold a token: the proxy's user id and the path
/// of a WebSocket. Only letters and digits count: a name that was given with quotes or a blank has no effect, but its
/// value is as secret.
bool isSecretProperty(const char* name) noexcept;

/// Reads the first pair of `text` into the two buffers, terminated and without the blanks around key and value. A value
/// in braces may hold ";" and loses its braces. `consumed` is where the rest of the text begins.
///
/// Returns false when there is no further pair, the pair is malformed or it does not fit the buffers; the caller stops
/// there. `keyTooLong` may be null; it tells whether the key was the reason.
bool getNextKeyValuePair(const char* text, std::size_t& consumed, char* keyBuffer, std::size_t keySize,
                         char* valueBuffer, std::size_t valueSize, bool* keyTooLong) noexcept;

// The boolean words are "1", "TRUE", "YES", "ON" and "0", "FALSE", "NO", "OFF", in any case. The text may be null.

/// Whether `text` is a boolean word.
bool validateBoolPropertySetting(const char* text) noexcept;

/// Whether `text` is one of the true words; `defaultValue` only for null.
bool getBoolPropertyValue(const char* text, bool defaultValue) noexcept;

/// Whether `text` is one of the false words.
bool isFalsePropertyValue(const char* text) noexcept;

/// Whether `text` is one of the true words; `valid` tells whether it is a boolean word at all.
bool validateAndGetBoolPropertyValue(const char* text, bool& valid) noexcept;

}  // namespace InterfacesCommon
