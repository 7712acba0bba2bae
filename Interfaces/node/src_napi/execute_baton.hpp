#pragma once

#include <string>

#include "Interfaces/node/src_napi/execute_options.hpp"
#include "Interfaces/node/src_napi/packed_result.hpp"
#include "Interfaces/node/src_napi/parameters.hpp"

namespace orvik_talvo_client_2_28_20 {

/// One call of `exec`, of a connection or of a statement.
struct ExecuteBaton {
    std::string sql;  ///< Empty for a statement.
    ExecuteOptions options;
    ExecutionParameters parameters;
    PackedResult result;
};

}  // namespace orvik_talvo_client_2_28_20
