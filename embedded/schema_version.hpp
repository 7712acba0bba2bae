#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "embedded/sql/compiled.hpp"

namespace embedded {

class Session;

/// One number for the schema of a session, whoever changes it. Whatever is derived from the schema keeps the version
/// that it was made for, and is of no use for any other.
///
/// What the session changes itself, it reports. The changes of others show when SQLite runs a query: it compares the
/// schema that it knows with that in the file, compiles the query anew if they differ, and counts that. For this there
/// is a short query for each file, which is run at the right moment only: it locks the file, and a transaction that has
/// read a file can't wait for its first write to it.
class SchemaVersion {
public:
    /// As far as the session knows. It looks at no file.
    std::int64_t known() const;

    /// The same for what is being derived from the schema now. SQLite has to know the schema already, since it would
    /// lock the files to read it.
    std::int64_t watched(Session& session);

    /// The version after a look at the files that `statement`, which has just run, can have used. While it or its
    /// transaction has locked them, nobody else can change the schema.
    std::int64_t metBy(Session& session, sqlite3_stmt* statement);

    /// Whether the open transaction has locked all files, so that nobody else can change the schema.
    bool isLocked(sqlite3* database) const;

    /// The session is about to change the schema, perhaps.
    void change();

private:
    std::int64_t changes_ = 0;                               ///< Without those that the queries have counted.
    std::vector<std::pair<std::string, Compiled>> queries_;  ///< By schema. None until something is derived.
};

}  // namespace embedded
