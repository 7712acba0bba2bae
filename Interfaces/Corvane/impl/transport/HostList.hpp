// The server list of a connect string: "db1:30015;db2:30015, [::1]:30015". Every tracer may be null.
#pragma once

#include <string_view>

#include "Interfaces/Corvane/impl/transport/SystemInfo.hpp"

namespace Corvane::HostList {

/// Appends a location for each address between ";" and ",". Pieces of blanks, and pieces of one character, are skipped.
/// Returns false at the first other piece that is no address, and when there is no address at all.
bool parse(std::string_view text, LocationList& locations, zemtc::allocator& allocator, Tracer* tracer);

/// Appends the location of "host:port", with the host in lower case. Returns false for any other text.
bool addAddress(std::string_view address, LocationList& locations, zemtc::allocator& allocator, Tracer* tracer);

}  // namespace Corvane::HostList
