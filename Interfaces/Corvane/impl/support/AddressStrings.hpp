// Address texts: "host:port", "[IPv6 literal]:port" and "ws://host:port/path".
//
// Texts come as pointer and length and need no terminator; whitespace around them is ignored. Every function tells
// whether its text was well formed, and fills its outputs as far as it got even when it was not.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zemt/iosfwd.hpp"

namespace Network {

/// `host` points into `text`, without brackets. `port` is 0 when there is none or it is out of range. Two or more
/// colons without brackets are an IPv6 literal without a port.
bool SplitAddressStr(const char* text, std::size_t length, const char*& host, std::uint32_t& hostLength,
                     std::uint16_t& port) noexcept;
bool SplitAddressStr(const char* text, std::size_t length, zemtc::string& host, std::uint16_t& port);

/// Puts a host with a colon in brackets, and leaves port 0 out. The string form replaces the text.
bool CombineAddressStrAndPort(const char* host, std::size_t length, int port, zemtc::ostream& stream);
bool CombineAddressStrAndPort(const char* host, std::size_t length, int port, zemtc::string& text);

/// Whether the text is ASCII and starts with "ws://", in any case.
bool isWebSocketAddressPrefix(const char* text, std::size_t length) noexcept;

/// `host` and `path` point into `text`; the path keeps its "/". `port` is set only on success.
bool SplitWebSocketAddressStr(const char* text, std::size_t length, const char*& host, std::uint32_t& hostLength,
                              int& port, const char*& path, std::uint32_t& pathLength) noexcept;

/// Looks the host of `address` up and gives its first IPv4 address as "[::ffff:a.b.c.d]:port". The address must have a
/// port exactly when `hasPort` is set. A failure leaves `mapped` unchanged. The look-up has no time limit.
bool getIPv6MappedStr(const char* address, zemtc::string& mapped, bool hasPort);

}  // namespace Network
