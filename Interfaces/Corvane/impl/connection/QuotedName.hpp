// Puts a name that comes from outside into SQL text so that it stays exactly one name. All texts are CESU-8.
#pragma once

#include <string_view>

#include "Interfaces/Corvane/Text/EncodedString.hpp"

namespace Corvane {

/// Returns whether SQL takes `name` for one name without quotes.
bool isPlainName(std::string_view name) noexcept;

// A text ends before a zero or a malformed character. Both throw `zemtc::bad_alloc`.

/// Appends `text` between two `quote` characters, with each of those in it doubled.
void appendQuoted(EncodedString& sql, std::string_view text, char quote = '"');

/// Appends a name as a user wrote it: a plain name and a whole quoted name as they are, anything else quoted.
void appendName(EncodedString& sql, std::string_view name);

}  // namespace Corvane
