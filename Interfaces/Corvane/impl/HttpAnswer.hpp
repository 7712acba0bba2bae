// What a user is told who has given the address of a web server.
#pragma once

#include <cstddef>
#include <string_view>

namespace Corvane {

/// The length of the header at the start of `text`, without the line ends that close it; `npos` while it may go on. A
/// header that is still open at 64 KB ends there. The first `searched` bytes are known to hold no whole end.
std::size_t findEndOfHttpHeader(std::string_view text, std::size_t searched) noexcept;

/// Raises ERR_CORVANE_UNEXPECTED_HTTP_SERVER with the header's status, or ERR_CORVANE_UNEXPECTED_HTTP_SERVER_EXCEPTION
/// when the header is malformed.
[[noreturn]] void throwUnexpectedHttpAnswer(std::string_view header);

}  // namespace Corvane
