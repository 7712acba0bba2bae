#include "Interfaces/Corvane/impl/support/HttpAnswer.hpp"

#include <algorithm>
#include <sstream>
#include <string>

#include <Poco/Exception.h>
#include <Poco/Net/HTTPResponse.h>

#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "zemt/exception.hpp"
#include "zemt/raise.hpp"

namespace Corvane {

std::size_t findEndOfHttpHeader(std::string_view text, std::size_t searched) noexcept {
    const auto findBehind = [&](std::string_view mark) {
        const std::size_t found = text.find(mark, searched - std::min(searched, mark.size()));
        return found != std::string_view::npos ? found + mark.size() : found;
    };
    const std::size_t end = std::min(findBehind("\n\r\n"), findBehind("\n\n"));
    return text.size() >= LONGEST_HTTP_HEADER ? std::min(end, LONGEST_HTTP_HEADER) : end;
}

HttpStatus readHttpStatus(std::string_view header) {
    std::istringstream text(std::string(header) + "\r\n\r\n");
    Poco::Net::HTTPResponse response;
    try {
        response.read(text);
    } catch (const Poco::Exception& error) {
        return {.isMalformed = true, .text = error.displayText()};
    }

    // Not `getStatus`: the peer's number may be one that Poco's enumeration cannot hold.
    std::string version;
    int number = 0;
    text.seekg(0) >> version >> number;
    return {.number = number, .text = std::to_string(number) + " : " + response.getReason()};
}

void throwUnexpectedHttpAnswer(std::string_view header) {
    const HttpStatus status = readHttpStatus(header);
    if (status.isMalformed) {
        zemtc::raise(CORVANE__ERR_CORVANE_UNEXPECTED_HTTP_SERVER_EXCEPTION(),
                     zemtc::msgarg_text("httpexc", status.text.c_str()));
    }
    zemtc::raise(CORVANE__ERR_CORVANE_UNEXPECTED_HTTP_SERVER(), zemtc::msgarg_text("httpstatus", status.text.c_str()));
}

}  // namespace Corvane
