// The declarations of Windows, for C and C++. Only the operating system's own files include this, no shared header;
// it must stand before Poco's headers and uv.h.
#pragma once

// clang-format off
#include <winsock2.h>
#include <ws2tcpip.h>
#include <windows.h>
// clang-format on

// Further headers of Windows belong here too: they need the macros that are taken away below.
#include <aclapi.h>
#include <bcrypt.h>
#include <iphlpapi.h>
#include <sddl.h>
#include <tlhelp32.h>
#include <winternl.h>

// Macros that have the names of our enumerators.
#undef ABSOLUTE
#undef DELETE
#undef ERROR
#undef IGNORE
#undef IN
#undef NO_DATA
#undef OPTIONAL
#undef OUT
#undef RELATIVE
#undef TRANSPARENT
#undef interface
