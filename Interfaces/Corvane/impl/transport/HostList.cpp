#include "Interfaces/Corvane/impl/transport/HostList.hpp"

#include <algorithm>

#include "Interfaces/Corvane/impl/support/AddressStrings.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"

namespace Corvane::HostList {
namespace {

constexpr std::string_view SEPARATORS = ";,";
constexpr std::string_view BLANKS = " \t\n\v\f\r";

}  // namespace

bool parse(std::string_view text, LocationList& locations, zemtc::allocator& allocator, Tracer* tracer) {
    const InterfacesCommon::TracedCall call(streamerOf(tracer), "LocationManager::parseLocations");
    TRACE_LINE(tracer, METHOD_DEBUG, "location=" << text);

    bool added = false;
    for (bool more = true; more;) {
        const std::string_view piece = text.substr(0, text.find_first_of(SEPARATORS));
        if (piece.size() != 1) {
            if (addAddress(piece, locations, allocator, tracer)) {
                added = true;
            } else if (piece.find_first_not_of(BLANKS) != std::string_view::npos) {
                return call.returns(false);
            }
        }
        more = piece.size() < text.size();
        text.remove_prefix(std::min(text.find_first_not_of(BLANKS, piece.size() + 1), text.size()));
    }
    return call.returns(added);
}

bool addAddress(std::string_view address, LocationList& locations, zemtc::allocator& allocator, Tracer* tracer) {
    const InterfacesCommon::TracedCall call(streamerOf(tracer), "LocationManager::addLocationToList");

    const char* host = nullptr;
    std::uint32_t hostLength = 0;
    std::uint16_t port = 0;
    if (!Network::SplitAddressStr(address.data(), address.size(), host, hostLength, port) || address.starts_with('/')) {
        TRACE_LINE(tracer, SQL_ERROR, "Invalid location address: " << address);
        return call.returns(false);
    }
    if (port == 0) {
        TRACE_LINE(tracer, SQL_ERROR, "Invalid location address (no port specified):  " << address);
        return call.returns(false);
    }
    locations.push_back(zemtc::make_smart<Location>(allocator, std::string_view(host, hostLength), port, allocator));
    return call.returns(true);
}

}  // namespace Corvane::HostList
