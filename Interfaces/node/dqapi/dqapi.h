/// The database C API: what the Node.js add-on calls and a library like the one in embedded/ exports.
///
/// - Handles are opaque. Results are `int`, non-zero = ok; `vexel_error` tells why a call failed.
/// - Indexes start at 0. Texts are UTF-8; lengths are bytes without the NUL.
/// - A connection and its statements may wander between threads, one call at a time. Only `vexel_cancel`,
///   `vexel_num_rows` and the three parameter descriptions may run beside another call, and when the program has
///   switched `safeConcurrentResultSet` off, also `vexel_get_data_info`.
///
/// The add-on loads the library at run time and takes only the types of the prototypes (`decltype(&vexel_init)`).
#pragma once

// NOLINTBEGIN(modernize-*, performance-enum-size, cppcoreguidelines-macro-usage): this header is plain C.

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

/// Marks the entry points as exported while a library that implements them is compiled.
#if defined(DQAPI_IMPLEMENTATION) && defined(_WIN32)
#define DQAPI_ENTRY __declspec(dllexport)
#elif defined(DQAPI_IMPLEMENTATION)
#define DQAPI_ENTRY __attribute__((visibility("default")))
#else
#define DQAPI_ENTRY
#endif

/// A library may report numbers that have no name here, so C++ must know that every 32-bit value is valid.
#ifdef __cplusplus
#define DQAPI_ENUM(name) enum name : int32_t
extern "C" {
#else
#define DQAPI_ENUM(name) enum name
#endif

typedef struct dqapi_connection dqapi_connection;
typedef struct dqapi_stmt dqapi_stmt;

/// Non-zero = true.
typedef int32_t dqapi_bool;

/// The error codes that are no failures.
enum {
    DQAPI_OK = 0,
    DQAPI_NO_MORE_ROWS = 100,    ///< `vexel_fetch_next` is at the end of the result.
    DQAPI_NO_MORE_RESULTS = 105  ///< `vexel_get_next_result` is at the last result.
};

/// By these the add-on reports an execution that it has ended between two calls, so that no call failed.
enum { DQAPI_CANCELLED = -10001, DQAPI_TIMED_OUT = -10002 };

/// The length of a parameter that is bound without a buffer because `vexel_send_param_data` brings its value.
enum { DQAPI_STREAMED_LENGTH = 2147483647 };

/// The form of a value in memory.
typedef DQAPI_ENUM(dqapi_data_type){
    // clang-format off
    A_INVALID_TYPE = 0,
    A_BINARY       = 1,
    A_STRING       = 2,
    A_DOUBLE       = 3,
    A_VAL64        = 4,
    A_UVAL64       = 5,
    A_VAL32        = 6,
    A_UVAL32       = 7,
    A_VAL16        = 8,
    A_UVAL16       = 9,
    A_VAL8         = 10,
    A_UVAL8        = 11,
    A_FLOAT        = 12
    // clang-format on
} dqapi_data_type;

/// Which way a parameter's value travels: one bit for input, one for output.
typedef DQAPI_ENUM(dqapi_data_direction){
    // clang-format off
    DIRECTION_INVALID      = 0,
    DIRECTION_INPUT        = 1,
    DIRECTION_OUTPUT       = 2,
    DIRECTION_INPUT_OUTPUT = 3
    // clang-format on
} dqapi_data_direction;

/// The type of a column or parameter in the database.
typedef DQAPI_ENUM(dqapi_native_type){
    // clang-format off
    NATIVE_NULL              = 0,
    NATIVE_DATE              = 384,
    NATIVE_TIME              = 388,
    NATIVE_TIMESTAMP         = 392,
    NATIVE_DATETIMEX         = 396,
    NATIVE_VARCHAR           = 448,
    NATIVE_CHAR              = 452,
    NATIVE_LONG_VARCHAR      = 456,
    NATIVE_CHAR_ALT          = 460,
    NATIVE_DOUBLE            = 480,
    NATIVE_FLOAT             = 482,
    NATIVE_DECIMAL           = 484,
    NATIVE_INT               = 496,
    NATIVE_SMALLINT          = 500,
    NATIVE_BINARY            = 524,
    NATIVE_LONG_BINARY       = 528,
    NATIVE_TINYINT           = 604,
    NATIVE_BIGINT            = 608,
    NATIVE_UNSIGNED_INT      = 612,
    NATIVE_UNSIGNED_SMALLINT = 616,
    NATIVE_UNSIGNED_BIGINT   = 620,
    NATIVE_BIT               = 624,
    NATIVE_NCHAR             = 628,
    NATIVE_NCHAR_ALT         = 632,
    NATIVE_NVARCHAR          = 636,
    NATIVE_LONG_NVARCHAR     = 640,
    NATIVE_BOOLEAN           = 1022
    // clang-format on
} dqapi_native_type;

/// One value, or an array of values: row r is at `buffer + r * buffer_size`, `length[r]` and `is_null[r]`. The add-on's
/// buffers have at least the width of their data type.
typedef struct dqapi_data_value {
    char* buffer;  ///< From the library, null is an empty text or binary.
    size_t buffer_size;
    size_t* length;  ///< Bytes of the whole value; above `buffer_size` when it was cut. A number's need not be set.
    dqapi_data_type type;
    dqapi_bool* is_null;
    dqapi_bool is_address;  ///< The buffer holds the address of the data rather than the data. The add-on sets 0.
} dqapi_data_value;

/// The binding of one parameter.
typedef struct dqapi_bind_data {
    dqapi_data_direction direction;
    dqapi_data_value value;
    const char* name;  ///< Null for a parameter without a name; lives as long as the statement.
} dqapi_bind_data;

/// The description of one parameter.
typedef struct dqapi_bind_param_info {
    const char* name;  ///< Null for a parameter without a name; lives as long as the statement.
    dqapi_data_direction direction;
    dqapi_data_value input_value;
    dqapi_data_value output_value;
    dqapi_native_type native_type;
    uint16_t precision;
    uint16_t scale;
    size_t max_size;
} dqapi_bind_param_info;

/// The description of one result column. Its texts live until the statement is next executed, advanced to another
/// result or freed; all but `name` may be null.
typedef struct dqapi_column_info {
    const char* name;
    dqapi_data_type type;
    dqapi_native_type native_type;
    uint16_t precision;
    uint16_t scale;
    size_t max_size;  ///< Characters for character types (0 = unknown), else bytes.
    dqapi_bool nullable;
    const char* table_name;
    const char* owner_name;
    uintptr_t reserved[7];
    const char* original_name;
} dqapi_column_info;

/// What is known of one value of the current row without reading it.
typedef struct dqapi_data_info {
    dqapi_data_type type;
    dqapi_bool is_null;
    size_t data_size;
} dqapi_data_info;

/// Receives a warning or a printed line, on the thread inside the call. The texts live only during the callback.
typedef void (*dqapi_callback)(dqapi_stmt* stmt, const char* text, int32_t code, const char* sqlstate, void* user);

// The library

DQAPI_ENTRY int vexel_init(const char* application, uint32_t version, uint32_t* newest_version);
DQAPI_ENTRY void vexel_fini(void);
DQAPI_ENTRY int vexel_client_version(char* buffer, size_t size);

// Connections

/// A handle that is not connected yet, or null.
DQAPI_ENTRY dqapi_connection* vexel_new_connection(void);
/// A second handle on an open session, or null. It is freed without a disconnect.
DQAPI_ENTRY dqapi_connection* vexel_make_connection(int64_t native_handle);
/// Also frees the statements that are left.
DQAPI_ENTRY void vexel_free_connection(dqapi_connection* connection);
/// Connects with a text of "key=value" pairs, separated by ";".
DQAPI_ENTRY int vexel_connect(dqapi_connection* connection, const char* text);
DQAPI_ENTRY int vexel_set_connect_property(dqapi_connection* connection, const char* key, const char* value);
/// Connects with the properties that were set one by one.
DQAPI_ENTRY int vexel_connect2(dqapi_connection* connection);
/// Rolls back an open transaction and closes the session.
DQAPI_ENTRY int vexel_disconnect(dqapi_connection* connection);
DQAPI_ENTRY int vexel_commit(dqapi_connection* connection);
DQAPI_ENTRY int vexel_rollback(dqapi_connection* connection);
DQAPI_ENTRY int vexel_set_autocommit(dqapi_connection* connection, dqapi_bool on);
DQAPI_ENTRY int vexel_set_transaction_isolation(dqapi_connection* connection, int32_t level);
/// Makes the call that runs on another thread fail; does nothing when there is none.
DQAPI_ENTRY int vexel_cancel(dqapi_connection* connection);
/// A null callback switches off.
DQAPI_ENTRY int vexel_register_warning_callback(dqapi_connection* connection, dqapi_callback callback, void* user);
DQAPI_ENTRY int vexel_register_message_callback(dqapi_connection* connection, dqapi_callback callback, void* user);

// The outcome of the last call of a connection or one of its statements. Nearly every other call replaces it, also a
// successful one: read it before cleaning up. After a success the code is 0, also if there was a warning. A null
// connection stands for the last failed `vexel_make_connection`.

/// Returns the code and, given a buffer, writes as much of the text as fits with a NUL.
DQAPI_ENTRY int32_t vexel_error(dqapi_connection* connection, char* buffer, size_t size);
/// The bytes of the text, with or without its NUL; 0 = no text.
DQAPI_ENTRY size_t vexel_error_length(dqapi_connection* connection);
/// Writes five characters and a NUL; returns the size that this takes.
DQAPI_ENTRY size_t vexel_sqlstate(dqapi_connection* connection, char* buffer, size_t size);

// Statements and parameters

DQAPI_ENTRY dqapi_stmt* vexel_prepare(dqapi_connection* connection, const char* sql);
DQAPI_ENTRY void vexel_free_stmt(dqapi_stmt* stmt);
/// The kind of the statement, known once it is prepared: 2 insert, 3 update, 4 delete; 0 = one that has no result of
/// any kind, for which `exec` returns nothing. The others are the library's.
DQAPI_ENTRY int32_t vexel_get_function_code(dqapi_stmt* stmt);
/// Negative = failure.
DQAPI_ENTRY int32_t vexel_num_params(dqapi_stmt* stmt);
/// Fills direction, type and name; buffer, length and null indicator become null.
DQAPI_ENTRY int vexel_describe_bind_param(dqapi_stmt* stmt, int32_t index, dqapi_bind_data* description);
DQAPI_ENTRY int vexel_get_bind_param_info(dqapi_stmt* stmt, int32_t index, dqapi_bind_param_info* info);
/// Copies the record. What it points to is used during the next `vexel_execute`, and only then.
DQAPI_ENTRY int vexel_bind_param(dqapi_stmt* stmt, int32_t index, const dqapi_bind_data* binding);
/// The number of rows in the bound parameter arrays: 1 until it is changed.
DQAPI_ENTRY int vexel_set_batch_size(dqapi_stmt* stmt, int32_t rows);
/// Appends a piece to the value that the parameter has in the next `vexel_execute`.
DQAPI_ENTRY int vexel_send_param_data(dqapi_stmt* stmt, int32_t index, const void* data, size_t length);
DQAPI_ENTRY int vexel_execute(dqapi_stmt* stmt);
/// Copies a piece of an output value; returns the bytes copied, -1 on failure. They may be fewer than asked for: 0 =
/// the value has no more.
DQAPI_ENTRY int32_t vexel_get_param_data(dqapi_stmt* stmt, int32_t index, size_t offset, void* buffer, size_t size);
/// Closes the cursor and drops pieces and output values. Column bindings, row-set size and batch size stay.
DQAPI_ENTRY int vexel_reset(dqapi_stmt* stmt);
/// Whole seconds for an execution with its fetches; 0 = no limit. They begin with the execution, and anew with this
/// call.
DQAPI_ENTRY int vexel_set_query_timeout(dqapi_stmt* stmt, int32_t seconds);

// Results

/// 0 = not a query.
DQAPI_ENTRY int32_t vexel_num_cols(dqapi_stmt* stmt);
DQAPI_ENTRY int32_t vexel_affected_rows(dqapi_stmt* stmt);
/// The rows of the result; negative = unknown.
DQAPI_ENTRY int32_t vexel_num_rows(dqapi_stmt* stmt);
DQAPI_ENTRY int vexel_get_column_info(dqapi_stmt* stmt, int32_t index, dqapi_column_info* info);
/// The number of rows in the bound column arrays: 1 until it is changed.
DQAPI_ENTRY int vexel_set_rowset_size(dqapi_stmt* stmt, int32_t rows);
/// Copies the record. Every fetch writes to what it points to, until the bindings are cleared.
DQAPI_ENTRY int vexel_bind_column(dqapi_stmt* stmt, int32_t index, const dqapi_data_value* binding);
DQAPI_ENTRY int vexel_clear_column_bindings(dqapi_stmt* stmt);
/// Fetches one row set, and moves to its last row. At the end it returns 0 with `DQAPI_NO_MORE_ROWS`.
///
/// A row set ends at a row with a value that was cut, so that `vexel_get_column` can give that value whole. Otherwise
/// `exec` fails with the code -20039.
DQAPI_ENTRY int vexel_fetch_next(dqapi_stmt* stmt);
/// The rows of the row set. It may be empty without being the last.
DQAPI_ENTRY int32_t vexel_fetched_rows(dqapi_stmt* stmt);
/// Points `value->buffer` straight to the data, in the library's memory: the add-on doesn't read `is_address`. Length
/// and null indicator may be left out: a text then ends with a NUL, and the value isn't NULL. All stays valid until the
/// statement leaves the row, also over a commit.
DQAPI_ENTRY int vexel_get_column(dqapi_stmt* stmt, int32_t index, dqapi_data_value* value);
DQAPI_ENTRY int vexel_get_data_info(dqapi_stmt* stmt, int32_t index, dqapi_data_info* info);
/// Copies a piece of a value of the current row; returns the bytes copied, -1 on failure.
DQAPI_ENTRY int32_t vexel_get_data(dqapi_stmt* stmt, int32_t index, size_t offset, void* buffer, size_t size);
/// At the last result it returns 0 with `DQAPI_NO_MORE_RESULTS`.
DQAPI_ENTRY int vexel_get_next_result(dqapi_stmt* stmt);

// Entry points that a library must have although the add-on never calls them

DQAPI_ENTRY int vexel_execute_immediate(dqapi_connection* connection, const char* sql);
DQAPI_ENTRY dqapi_stmt* vexel_execute_direct(dqapi_connection* connection, const char* sql);
DQAPI_ENTRY int vexel_clear_error(dqapi_connection* connection);
DQAPI_ENTRY int vexel_get_autocommit(dqapi_connection* connection, dqapi_bool* on);
DQAPI_ENTRY int vexel_fetch_absolute(dqapi_stmt* stmt, int32_t row);
DQAPI_ENTRY int32_t vexel_get_batch_size(dqapi_stmt* stmt);
DQAPI_ENTRY int32_t vexel_get_rowset_size(dqapi_stmt* stmt);
DQAPI_ENTRY int vexel_set_param_bind_type(dqapi_stmt* stmt, size_t row_size);
DQAPI_ENTRY int vexel_set_column_bind_type(dqapi_stmt* stmt, size_t row_size);
DQAPI_ENTRY int vexel_set_rowset_pos(dqapi_stmt* stmt, int32_t row);
DQAPI_ENTRY int vexel_reset_param_data(dqapi_stmt* stmt, int32_t index);

// An entry point that a library may lack

/// Within so many milliseconds every call that waits for another session's lock gives up, also one that begins to wait
/// only then. A negative number lets them wait as long as usual again. The add-on calls it when the process ends.
DQAPI_ENTRY void vexel_limit_lock_waits(int32_t milliseconds);

#ifdef __cplusplus
}
#endif

// The two sides are built apart, so the layout of the records is part of the contract.

#define DQAPI_FIELD_AT(record, field, offset) static_assert(offsetof(record, field) == (offset), #record "." #field)

static_assert(sizeof(dqapi_data_type) == 4 && sizeof(dqapi_data_direction) == 4 && sizeof(dqapi_native_type) == 4,
              "enumerations have 32 bits");

DQAPI_FIELD_AT(dqapi_data_value, buffer, 0);
DQAPI_FIELD_AT(dqapi_data_value, buffer_size, 8);
DQAPI_FIELD_AT(dqapi_data_value, length, 16);
DQAPI_FIELD_AT(dqapi_data_value, type, 24);
DQAPI_FIELD_AT(dqapi_data_value, is_null, 32);
DQAPI_FIELD_AT(dqapi_data_value, is_address, 40);
static_assert(sizeof(dqapi_data_value) == 48, "dqapi_data_value");

DQAPI_FIELD_AT(dqapi_bind_data, direction, 0);
DQAPI_FIELD_AT(dqapi_bind_data, value, 8);
DQAPI_FIELD_AT(dqapi_bind_data, name, 56);
static_assert(sizeof(dqapi_bind_data) == 64, "dqapi_bind_data");

DQAPI_FIELD_AT(dqapi_bind_param_info, name, 0);
DQAPI_FIELD_AT(dqapi_bind_param_info, direction, 8);
DQAPI_FIELD_AT(dqapi_bind_param_info, input_value, 16);
DQAPI_FIELD_AT(dqapi_bind_param_info, output_value, 64);
DQAPI_FIELD_AT(dqapi_bind_param_info, native_type, 112);
DQAPI_FIELD_AT(dqapi_bind_param_info, precision, 116);
DQAPI_FIELD_AT(dqapi_bind_param_info, scale, 118);
DQAPI_FIELD_AT(dqapi_bind_param_info, max_size, 120);
static_assert(sizeof(dqapi_bind_param_info) == 128, "dqapi_bind_param_info");

DQAPI_FIELD_AT(dqapi_column_info, name, 0);
DQAPI_FIELD_AT(dqapi_column_info, type, 8);
DQAPI_FIELD_AT(dqapi_column_info, native_type, 12);
DQAPI_FIELD_AT(dqapi_column_info, precision, 16);
DQAPI_FIELD_AT(dqapi_column_info, scale, 18);
DQAPI_FIELD_AT(dqapi_column_info, max_size, 24);
DQAPI_FIELD_AT(dqapi_column_info, nullable, 32);
DQAPI_FIELD_AT(dqapi_column_info, table_name, 40);
DQAPI_FIELD_AT(dqapi_column_info, owner_name, 48);
DQAPI_FIELD_AT(dqapi_column_info, reserved, 56);
DQAPI_FIELD_AT(dqapi_column_info, original_name, 112);
static_assert(sizeof(dqapi_column_info) == 120, "dqapi_column_info");

DQAPI_FIELD_AT(dqapi_data_info, type, 0);
DQAPI_FIELD_AT(dqapi_data_info, is_null, 4);
DQAPI_FIELD_AT(dqapi_data_info, data_size, 8);
static_assert(sizeof(dqapi_data_info) == 16, "dqapi_data_info");

#undef DQAPI_FIELD_AT
#undef DQAPI_ENUM

// NOLINTEND(modernize-*, performance-enum-size, cppcoreguidelines-macro-usage)
