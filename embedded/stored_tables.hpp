#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "embedded/sql_type.hpp"

namespace embedded {

class Session;

/// The type that a declaration stands for, unless a column with it can deliver every value.
std::optional<SqlType> demandedType(std::string_view declaration);

/// What the rows of a table may hold.
struct StoredTable {
    struct Column {
        std::string name;
        int number;  ///< By which `sqlite3_preupdate_old` knows it, and `sqlite3_preupdate_new` in an INSERT.
        std::optional<SqlType> type;  ///< None when any value will do.
        bool fitsUnset;  ///< Whether it demands no more than its default gives. False also for a computed column.
    };

    std::string schema;
    std::string name;
    std::vector<Column> columns;  ///< In the order in which SQLite stores their values.
};

/// The tables into which a session has written. Each is described anew after a change of the schema.
class StoredTables {
public:
    std::shared_ptr<const StoredTable> find(Session& session, const std::string& schema, const std::string& name);

private:
    std::vector<std::shared_ptr<const StoredTable>> tables_;
    std::uint64_t schemaChanges_ = 0;
};

}  // namespace embedded
