// The connect properties that steer the add-on itself and are not passed on to the C API.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace orvik_talvo_client_2_28_20 {

struct ConnectionSettings {
    /// Takes one property. Returns true when it is none of these and belongs to the C API. A value that can't be read
    /// leaves its setting alone; that of ISOLATIONLEVEL is turned to upper case. Three properties have no field here:
    /// they set up the worker pool for the whole process.
    bool checkProperty(std::string_view key, std::string& value);

    // The implicit pool. For the three limits, 0 or less means none.
    bool _pooling = false;
    std::int32_t _max_pool_size = 0;
    std::int32_t _connection_lifetime = 0;   ///< Seconds.
    std::int32_t _max_pooled_idle_time = 0;  ///< Seconds.
    std::string _pool_key;

    // The session
    bool _cleanup_when_return_to_pool = true;
    std::int32_t _isolation_level = 1;  ///< Applied only when the session is cleaned.
    bool _data_truncation_error = false;
    bool _non_blocking_set_operations = true;
    std::string _thread_pool_key;

    // Statements and results
    std::int32_t _result_set_array_limit = 0;  ///< Bytes; 0: the default limit, negative: the initial buffer size.
    bool _result_set_can_bind = true;
    std::int32_t _result_set_bind_lob_size = 0;
    std::int32_t _result_set_row_set_size = 30;
    std::int32_t _result_set_row_set_limit = 131072;  ///< Bytes.
    bool _active_statement_drop_error = false;
    bool _exec_bind_col_truncation = false;
    bool _safe_concurrent_result_set = true;
    bool _safe_concurrent_statement = true;

    // Accepted and kept, without any effect
    std::string _locale;
    std::string _client;
    std::string _current_schema;
    bool _cache_server_kpis = true;
    bool _vector_output_type_array = false;
};

/// Whether an explicit pool keeps a pair, or a key, from the C API.
bool isDriverSpecificConnectionProperty(std::string_view pair);

}  // namespace orvik_talvo_client_2_28_20
