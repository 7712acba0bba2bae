#pragma once

#include <sqlite3.h>

#include <memory>

namespace embedded {

struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};

/// One statement as SQLite has compiled it.
using Compiled = std::unique_ptr<sqlite3_stmt, Finalize>;

/// How often SQLite has compiled it anew, since the schema has changed or for another reason.
inline int recompilations(sqlite3_stmt* statement) {
    return sqlite3_stmt_status(statement, SQLITE_STMTSTATUS_REPREPARE, 0);
}

}  // namespace embedded
