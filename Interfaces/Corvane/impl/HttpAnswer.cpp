#include "Interfaces/Corvane/impl/HttpAnswer.hpp"

#include <algorithm>
#include <sstream>
#include <string>

#include <Poco/Exception.h>
#include <Poco/Net/HTTPResponse.h>

#include "Interfaces/Corvane/impl/LibraryErrorCodes.hpp"
#include "zemt/exception.hpp"

namespace Corvane {

std::size_t findEndOfHttpHeader(std::string_view text, std::size_t searched) noexcept {
    constexpr std::size_t LONGEST_HEADER = 64 * 1024;
    auto const find = [&](std::string_view mark) {
        return text.find(mark, searched - std::min(searched, mark.size()));
    };
    std::size_t const end = std::min(find("\r\n\r\n"), find("\n\n"));
    return text.size() >= LONGEST_HEADER ? std::min(end, LONGEST_HEADER) : end;
}

void throwUnexpectedHttpAnswer(std::string_view header) {
    std::istringstream text(std::string(header) + "\r\n\r\n");
    Poco::Net::HTTPResponse response;
    try {
        response.read(text);
    } catch (Poco::Exception const& error) {
        zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, CORVANE__ERR_CORVANE_UNEXPECTED_HTTP_SERVER_EXCEPTION())
                      << zemtc::msgarg_text("httpexc", error.displayText().c_str()));
    }

    // Not `getStatus`: the peer's number may be one that Poco's enumeration cannot hold.
    std::string version;
    int number = 0;
    text.seekg(0) >> version >> number;
    std::string const status = std::to_string(number) + " : " + response.getReason();
    zemtc::tThrow(zemtc::exception(__FILE__, __LINE__, CORVANE__ERR_CORVANE_UNEXPECTED_HTTP_SERVER())
                  << zemtc::msgarg_text("httpstatus", status.c_str()));
}

}  // namespace Corvane
