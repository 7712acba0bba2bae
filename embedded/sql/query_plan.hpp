#pragma once

#include <string_view>

namespace embedded {

/// Whether this detail of an `EXPLAIN QUERY PLAN` says that several queries make one result. Of its columns SQLite
/// tells only what one of them declares.
inline bool isOfSeveralQueries(std::string_view detail) {
    return detail == "COMPOUND QUERY" || detail.starts_with("MERGE (") || detail == "RECURSIVE STEP" ||
           detail.ends_with(" CONSTANT ROWS");
}

}  // namespace embedded
