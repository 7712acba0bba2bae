#pragma once

#include <cstdint>
#include <vector>

#include "embedded/parameter_types.hpp"
#include "embedded/session.hpp"
#include "embedded/stored_values.hpp"

namespace embedded {

/// What `vexel_get_function_code` reports.
enum class FunctionCode : std::int32_t {
    Definition = 1,  ///< Also whatever else has no code of its own.
    Insert = 2,
    Update = 3,
    Delete = 4,
    Select = 5,
    Call = 6,
    Transaction = 7,
};

/// All that is fixed when an SQL text is prepared.
struct Program {
    FunctionCode functionCode = FunctionCode::Definition;
    /// One statement, or several queries of which only the first has parameters. For a procedure, the query whose row
    /// holds the output values.
    std::vector<Compiled> steps;
    std::vector<ParameterDescription> parameters;
    CheckedTables checkedTables;     ///< For `StoredValuesCheck`.
    std::int64_t schemaVersion = 0;  ///< For which the statement, its parameters and its tables were described.
};

bool changesRows(FunctionCode code);

/// Throws for any other sequence of statements, so that none is skipped silently or smuggled in.
Program compileProgram(Session& session, const char* sql);

}  // namespace embedded
