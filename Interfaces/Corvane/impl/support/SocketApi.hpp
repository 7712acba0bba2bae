// The socket types, constants and name look-up of the operating system. For source files only: headers declare what
// they name.
#pragma once

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
