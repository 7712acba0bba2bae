// The socket types, constants and name look-up of the operating system. For source files only: headers declare what
// they name.
#pragma once

#ifdef _WIN32

#include "zemt/impl/windows_api.h"

inline constexpr int MSG_NOSIGNAL = 0;
inline constexpr int EAI_SYSTEM = -11;  ///< Never a result here.

/// Setting an option that Windows lacks does nothing.
inline constexpr int NO_SUCH_OPTION = -1;
inline constexpr int TCP_QUICKACK = NO_SUCH_OPTION;
inline constexpr int TCP_SYNCNT = NO_SUCH_OPTION;
inline constexpr int TCP_USER_TIMEOUT = NO_SUCH_OPTION;

// MinGW's headers don't have these yet.
#ifndef TCP_KEEPIDLE
#define TCP_KEEPIDLE 3
#define TCP_KEEPCNT 16
#define TCP_KEEPINTVL 17
#endif

#else

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

#endif
