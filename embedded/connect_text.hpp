#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace embedded {

struct Property {
    std::string key;
    std::string value;
};

/// Splits "key=value;key=value". A value in braces, single or double quotes may hold ";" and comes back without them.
/// Empty segments are ignored. Throws for a malformed text; the error never repeats any of it, for it may be a
/// password.
std::vector<Property> parseConnectText(std::string_view text);

}  // namespace embedded
