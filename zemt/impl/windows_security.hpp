// The declarations of CryptoAPI, SSPI and Schannel, on top of windows_api.h. They stand apart because some of their
// macros have the names of OpenSSL's types.
#pragma once

#include "zemt/impl/windows_api.h"

#define SECURITY_WIN32
#define SCHANNEL_USE_BLACKLISTS   // declares SCH_CREDENTIALS
#define Network NetworkLogonType  // an enumerator with the name of one of our namespaces

// clang-format off
#include <wincrypt.h>
#include <sspi.h>
#include <schannel.h>
// clang-format on

#undef Network

/// Whether SSPI has filled a handle that began as zeros.
inline bool isSet(const SecHandle& handle) noexcept {
    return handle.dwLower != 0 || handle.dwUpper != 0;
}
