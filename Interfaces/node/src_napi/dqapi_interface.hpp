// The table through which the add-on calls the database C API, and the loader that fills it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "Interfaces/node/dqapi/dqapi.h"

// The slots in their order: REQUIRED and OPTIONAL ones are bound by name, UNBOUND(first slot, count) stay null.
// clang-format off
#define DQAPI_SLOTS(REQUIRED, OPTIONAL, UNBOUND) \
    REQUIRED(vexel_init)                         \
    REQUIRED(vexel_fini)                         \
    REQUIRED(vexel_new_connection)               \
    REQUIRED(vexel_free_connection)              \
    REQUIRED(vexel_make_connection)              \
    REQUIRED(vexel_connect)                      \
    REQUIRED(vexel_connect2)                     \
    REQUIRED(vexel_disconnect)                   \
    UNBOUND(9, 2)                                \
    REQUIRED(vexel_set_connect_property)         \
    UNBOUND(12, 5)                               \
    REQUIRED(vexel_execute_immediate)            \
    REQUIRED(vexel_prepare)                      \
    UNBOUND(19, 1)                               \
    REQUIRED(vexel_get_function_code)            \
    REQUIRED(vexel_free_stmt)                    \
    REQUIRED(vexel_num_params)                   \
    REQUIRED(vexel_describe_bind_param)          \
    REQUIRED(vexel_bind_param)                   \
    REQUIRED(vexel_send_param_data)              \
    REQUIRED(vexel_get_param_data)               \
    REQUIRED(vexel_reset)                        \
    REQUIRED(vexel_get_bind_param_info)          \
    REQUIRED(vexel_execute)                      \
    REQUIRED(vexel_execute_direct)               \
    REQUIRED(vexel_fetch_absolute)               \
    REQUIRED(vexel_fetch_next)                   \
    REQUIRED(vexel_get_next_result)              \
    REQUIRED(vexel_affected_rows)                \
    REQUIRED(vexel_num_cols)                     \
    REQUIRED(vexel_num_rows)                     \
    UNBOUND(37, 1)                               \
    REQUIRED(vexel_get_column)                   \
    REQUIRED(vexel_get_data)                     \
    REQUIRED(vexel_get_data_info)                \
    REQUIRED(vexel_get_column_info)              \
    REQUIRED(vexel_commit)                       \
    REQUIRED(vexel_rollback)                     \
    REQUIRED(vexel_client_version)               \
    REQUIRED(vexel_error)                        \
    REQUIRED(vexel_sqlstate)                     \
    REQUIRED(vexel_clear_error)                  \
    OPTIONAL(vexel_init_ex)                      \
    OPTIONAL(vexel_fini_ex)                      \
    OPTIONAL(vexel_new_connection_ex)            \
    OPTIONAL(vexel_make_connection_ex)           \
    OPTIONAL(vexel_client_version_ex)            \
    REQUIRED(vexel_cancel)                       \
    REQUIRED(vexel_set_batch_size)               \
    REQUIRED(vexel_set_param_bind_type)          \
    REQUIRED(vexel_get_batch_size)               \
    REQUIRED(vexel_set_rowset_size)              \
    REQUIRED(vexel_get_rowset_size)              \
    REQUIRED(vexel_set_column_bind_type)         \
    REQUIRED(vexel_bind_column)                  \
    REQUIRED(vexel_clear_column_bindings)        \
    REQUIRED(vexel_fetched_rows)                 \
    REQUIRED(vexel_set_rowset_pos)               \
    UNBOUND(64, 1)                               \
    REQUIRED(vexel_reset_param_data)             \
    REQUIRED(vexel_error_length)                 \
    REQUIRED(vexel_get_autocommit)               \
    REQUIRED(vexel_set_autocommit)               \
    REQUIRED(vexel_set_transaction_isolation)    \
    REQUIRED(vexel_set_query_timeout)            \
    REQUIRED(vexel_register_warning_callback)    \
    REQUIRED(vexel_register_message_callback)    \
    UNBOUND(73, 8)
// clang-format on

namespace orvik_talvo_client_2_28_20 {

/// The function table. Written only while `__loadDqapi` runs; once `initialized` is 1 any thread may call through it.
struct DQAPIInterface {
    using UncalledSlot = void (*)();

    void* library;
    std::uint32_t initialized;

#define DQAPI_REQUIRED_SLOT(name) decltype(&::name) name;
#define DQAPI_OPTIONAL_SLOT(name) UncalledSlot name;
#define DQAPI_UNBOUND_SLOTS(first, count) UncalledSlot slots_from_##first[count];
    DQAPI_SLOTS(DQAPI_REQUIRED_SLOT, DQAPI_OPTIONAL_SLOT, DQAPI_UNBOUND_SLOTS)
#undef DQAPI_REQUIRED_SLOT
#undef DQAPI_OPTIONAL_SLOT
#undef DQAPI_UNBOUND_SLOTS
};
static_assert(sizeof(DQAPIInterface) == offsetof(DQAPIInterface, vexel_init) + 80 * sizeof(void*), "80 slots");

extern DQAPIInterface g_api;

/// Loads the library at `path`, or by its plain name when the path is null or can't be loaded, and binds its entry
/// points. Returns 1 when all required ones are there, else 0. The first library that loads is kept for good, even if
/// it lacks an entry point: later calls bind against it again, whatever their path.
int dqapi_initialize_interface(DQAPIInterface* api, const char* path);

/// Empties a completely bound table. The library stays loaded and isn't told.
void dqapi_finalize_interface(DQAPIInterface* api);

}  // namespace orvik_talvo_client_2_28_20
