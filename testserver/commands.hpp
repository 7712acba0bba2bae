// The SQL texts that act on the session, and that SQLite never sees.
#pragma once

#include "testserver/definition.hpp"

namespace testserver {

/// Returns nothing for any other text.
std::optional<Definition> findCommand(const std::string& sql);

}  // namespace testserver
