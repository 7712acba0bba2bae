// The header of an HTTP answer: that of a proxy, or of a web server whose address was given by mistake.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace Corvane {

inline constexpr std::size_t LONGEST_HTTP_HEADER = 64 * 1024;

/// The length of the header at the start of `text`, with the blank line that closes it; `npos` while it may go on. A
/// header that is still open at 64 KB ends there. The first `searched` bytes are known to hold no whole end.
std::size_t findEndOfHttpHeader(std::string_view text, std::size_t searched) noexcept;

struct HttpStatus {
    bool isMalformed = false;
    int number = 0;
    std::string text;  ///< "404 : Not Found", or what is wrong with a malformed header.
};

/// Returns the status of a header, which may stop after any line.
HttpStatus readHttpStatus(std::string_view header);

/// Raises ERR_CORVANE_UNEXPECTED_HTTP_SERVER with the header's status, or ERR_CORVANE_UNEXPECTED_HTTP_SERVER_EXCEPTION
/// when the header is malformed.
[[noreturn]] void throwUnexpectedHttpAnswer(std::string_view header);

}  // namespace Corvane
