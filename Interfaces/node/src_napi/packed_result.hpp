// Fetching the whole result of an executed statement into one buffer. Runs in a work step, under the connection's lock.
#pragma once

#include <cstdint>

#include "Interfaces/node/src_napi/column_info.hpp"
#include "Interfaces/node/src_napi/result_builder.hpp"
#include "Interfaces/node/src_napi/running_execution.hpp"

namespace orvik_talvo_client_2_28_20 {

/// What an execution leaves for its after step; see `fillResult`.
struct PackedResult {
    ColumnInfos columns;
    std::int32_t functionCode = -1;  ///< Of the statement; 0 stands for one that has no result of any kind.
    std::int32_t rowsAffected = -1;  ///< -1 for a query.
    InternalResultSetBuilder builder;
};

/// Fills `result.rowsAffected` or, if there are `result.columns`, the builder. False, with the builder's error set,
/// when it gave up. Whether the rows ended with an error is left for the caller to ask the connection; after that he
/// should call `unbindColumns`, since the buffers that were bound are gone. `execution` may be null.
bool fetchResultSet(dqapi_stmt* stmt, std::uint32_t rowSetSize, bool nestTables, PackedResult& result,
                    const RunningExecution* execution = nullptr);

/// `fetchResultSet` with all that must follow it. Returns whether `error` stayed empty. The rows of a statement that
/// has written are fetched to the end, whatever happens to the execution: it can't be undone any more.
bool packResult(dqapi_connection* connection, dqapi_stmt* stmt, std::uint32_t rowSetSize, bool nestTables,
                PackedResult& result, const RunningExecution& execution, ErrorInfo& error);

}  // namespace orvik_talvo_client_2_28_20
