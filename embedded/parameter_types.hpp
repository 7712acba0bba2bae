#pragma once

#include <string>
#include <vector>

#include "embedded/session.hpp"
#include "embedded/sql/sql_tokens.hpp"
#include "embedded/sql_type.hpp"

namespace embedded {

struct ParameterDescription {
    std::string name;  ///< Without its ":"; empty for "?".
    dqapi_data_direction direction = DIRECTION_INPUT;
    SqlType type = {};
    bool hasType = false;       ///< Without one it keeps the type of the value given, and `type` only stands in.
    bool meetsResult = false;   ///< It is compared with an expression that only ends in the column.
    std::string storedIn = {};  ///< The column that the value goes into unchanged, if any: then it has to fit `type`.

    bool operator==(const ParameterDescription&) const = default;
};

/// Describes the parameters of a compiled statement, which SQLite doesn't do. A parameter has the declared type of its
/// column in `INSERT INTO t [(columns)] VALUES (?)`, in `column <operator> ?` and in any comparison with it.
std::vector<ParameterDescription> describeParameters(Session& session, sqlite3_stmt* statement, const Tokens& tokens,
                                                     const std::vector<ColumnUse>& uses);

}  // namespace embedded
