// The types of a statement's parameters, which SQLite doesn't know.
#pragma once

#include "embedded/sql/parameter_columns.hpp"
#include "testserver/database.hpp"
#include "testserver/types.hpp"

namespace testserver {

struct SqlParameter {
    Type type = kAnyDecimal;
    Use use = Use::AsItComes;
    Encryption encryption = {};
};

/// A parameter is a text beside LIKE, GLOB and "||"; has the type of a cast to TEXT or BLOB; else that of the column
/// with which it stands alone; and else is a decimal, for which a client sends numbers as numbers and text unread.
std::vector<SqlParameter> findSqlParameters(Database& database, sqlite3_stmt* statement, const embedded::Tokens& tokens,
                                            const std::vector<embedded::ColumnUse>& uses, int dataFormat);

}  // namespace testserver
