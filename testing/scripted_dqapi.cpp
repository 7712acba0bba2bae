// A second database library, for the tests of the add-on. Its answers are in the SQL text. They are legal, but as
// unlike those of the embedded database as can be:
//
//   - Every second fetch brings no row. After a fetch of several rows the cursor is on the first of them, so that
//     a cut value of a later one can't be had.
//   - A fetch writes numbers in full width, however small their buffer is, and without their lengths.
//   - `vexel_get_column` gives no lengths, no indicator for what isn't NULL, and no buffer for an empty text.
//   - The length of a NULL means nothing, and stays there when a number follows.
//   - `vexel_get_param_data` brings at most 1000 bytes.
//   - `vexel_get_data_info` takes a column's maximum size for the size of each value.
//   - A success has a text, too. `vexel_error_length` doesn't count the NUL.
//
// Each line of an SQL text is one of these. A value is a whole number, a quoted text or NULL.
//
//   column TYPE NATIVE_TYPE MAX_SIZE VALUE...        a column of the result, with its value in each row
//   in|out|inout TYPE NATIVE_TYPE MAX_SIZE [VALUE]   a parameter, with the value that comes out
//   fail N                                           only the Nth `vexel_describe_bind_param` fails
//   given                                            a column with the texts that the last execution was given

#define DQAPI_IMPLEMENTATION
#include "Interfaces/node/dqapi/dqapi.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <iomanip>
#include <limits>
#include <list>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

namespace {

/// The bytes, or nothing for NULL.
using Value = std::optional<std::string>;

/// A column, or a parameter with its direction.
struct Field {
    std::int32_t direction = 0;
    std::int32_t type = 0;
    std::int32_t nativeType = 0;
    std::size_t maxSize = 0;
    std::vector<Value> values{};
    dqapi_data_value bound{};
};

}  // namespace

struct dqapi_stmt {
    dqapi_connection* connection;
    std::vector<Field> columns{};
    std::vector<Field> parameters{};
    int describesUntilFailure = 0;
    std::size_t batchSize = 1;
    std::size_t rowSetSize = 1;
    std::size_t row = 0;  ///< The first one of the row set.
    std::size_t fetched = 0;
    bool fetchIsDue = true;
};

struct dqapi_connection {
    std::list<dqapi_stmt> statements;
    std::string given;
    std::int32_t code = 0;
    std::string error;
};

namespace {

int succeed(dqapi_stmt* stmt) {
    stmt->connection->code = 0;
    stmt->connection->error = "Success";
    return 1;
}

int fail(dqapi_connection* connection, std::int32_t code, std::string text) {
    connection->code = code;
    connection->error = std::move(text);
    return 0;
}

std::size_t widthOf(std::int32_t type) {
    switch (type) {
    case A_VAL64: return 8;
    case A_VAL32: return 4;
    case A_VAL16: return 2;
    case A_VAL8: return 1;
    default: return 0;  // a text
    }
}

Value valueOf(const std::string& word, std::int32_t type) {
    if (word == "NULL") {
        return std::nullopt;
    }
    if (widthOf(type) == 0) {
        return word;
    }
    const std::int64_t number = std::stoll(word);
    return std::string(reinterpret_cast<const char*>(&number), widthOf(type));
}

bool readLine(dqapi_stmt& stmt, std::istringstream line) {
    std::string kind;
    line >> kind;
    if (kind == "fail") {
        line >> stmt.describesUntilFailure;
        return true;
    }
    if (kind == "given") {
        stmt.columns.push_back({0, A_STRING, NATIVE_VARCHAR, 100, {stmt.connection->given}});
        return true;
    }
    const std::string kinds[] = {"column", "in", "out", "inout"};  // in the order of the directions
    const auto found = std::ranges::find(kinds, kind);
    if (found == std::end(kinds)) {
        return false;
    }
    Field field{static_cast<std::int32_t>(found - kinds)};
    line >> field.type >> field.nativeType >> field.maxSize;
    for (std::string word; line >> std::quoted(word, '\'');) {
        field.values.push_back(valueOf(word, field.type));
    }
    (field.direction == 0 ? stmt.columns : stmt.parameters).push_back(std::move(field));
    return true;
}

void write(const Value& value, const dqapi_data_value& target, std::size_t row, bool isWhole) {
    target.is_null[row] = value ? 0 : 1;
    if (value) {
        const std::size_t size = isWhole ? value->size() : std::min(value->size(), target.buffer_size);
        std::copy_n(value->data(), size, target.buffer + row * target.buffer_size);
    }
}

std::int32_t copyPiece(const std::string& value, std::size_t offset, void* buffer, std::size_t size) {
    return static_cast<std::int32_t>(value.copy(static_cast<char*>(buffer), size, std::min(offset, value.size())));
}

std::string givenInRow(const dqapi_stmt& stmt, std::size_t row) {
    std::string texts;
    for (const Field& parameter : stmt.parameters) {
        const dqapi_data_value& value = parameter.bound;
        if ((parameter.direction & DIRECTION_INPUT) != 0) {
            texts += texts.empty() ? "" : " ";
            texts += value.is_null == nullptr || value.is_null[row] != 0
                         ? "NULL"
                         : std::string(value.buffer + row * value.buffer_size, value.length[row]);
        }
    }
    return texts;
}

}  // namespace

int vexel_init(const char*, uint32_t, uint32_t*) {
    return 1;
}

void vexel_fini() {}

int vexel_client_version(char* buffer, size_t size) {
    std::strncpy(buffer, "scripted", size);
    return 1;
}

dqapi_connection* vexel_new_connection() {
    return new dqapi_connection;
}

dqapi_connection* vexel_make_connection(int64_t) {
    return nullptr;
}

void vexel_free_connection(dqapi_connection* connection) {
    delete connection;
}

int32_t vexel_error(dqapi_connection* connection, char* buffer, size_t size) {
    if (buffer != nullptr) {
        buffer[connection->error.copy(buffer, size - 1)] = '\0';
    }
    return connection->code;
}

size_t vexel_error_length(dqapi_connection* connection) {
    return connection->error.size();
}

size_t vexel_sqlstate(dqapi_connection*, char* buffer, size_t size) {
    std::strncpy(buffer, "HY001", size);
    return 6;
}

dqapi_stmt* vexel_prepare(dqapi_connection* connection, const char* sql) {
    dqapi_stmt& stmt = connection->statements.emplace_back(dqapi_stmt{connection});
    std::istringstream lines(sql);
    for (std::string line; std::getline(lines, line);) {
        if (!readLine(stmt, std::istringstream(line))) {
            connection->statements.pop_back();
            fail(connection, -1, "Not in the script's language: " + line);
            return nullptr;
        }
    }
    succeed(&stmt);
    return &stmt;
}

void vexel_free_stmt(dqapi_stmt* stmt) {
    stmt->connection->statements.remove_if([stmt](const dqapi_stmt& other) { return &other == stmt; });
}

int32_t vexel_get_function_code(dqapi_stmt*) {
    return 1;
}

int32_t vexel_num_params(dqapi_stmt* stmt) {
    return static_cast<int32_t>(stmt->parameters.size());
}

int vexel_describe_bind_param(dqapi_stmt* stmt, int32_t index, dqapi_bind_data* description) {
    if (stmt->describesUntilFailure > 0 && --stmt->describesUntilFailure == 0) {
        return fail(stmt->connection, -2, "No description");
    }
    *description = {};
    description->direction = static_cast<dqapi_data_direction>(stmt->parameters[index].direction);
    description->value.type = static_cast<dqapi_data_type>(stmt->parameters[index].type);
    description->name = index == 0 ? "first" : "second";
    return 1;
}

int vexel_get_bind_param_info(dqapi_stmt* stmt, int32_t index, dqapi_bind_param_info* info) {
    *info = {};
    info->direction = static_cast<dqapi_data_direction>(stmt->parameters[index].direction);
    info->native_type = static_cast<dqapi_native_type>(stmt->parameters[index].nativeType);
    info->max_size = stmt->parameters[index].maxSize;
    info->name = index == 0 ? "first" : "second";
    return 1;
}

int vexel_bind_param(dqapi_stmt* stmt, int32_t index, const dqapi_bind_data* binding) {
    stmt->parameters[index].bound = binding->value;
    return succeed(stmt);
}

int vexel_set_batch_size(dqapi_stmt* stmt, int32_t rows) {
    stmt->batchSize = rows;
    return succeed(stmt);
}

int vexel_execute(dqapi_stmt* stmt) {
    if (!stmt->parameters.empty()) {
        stmt->connection->given.clear();
        for (std::size_t row = 0; row < stmt->batchSize; ++row) {
            stmt->connection->given += (row == 0 ? "" : ", ") + givenInRow(*stmt, row);
        }
    }
    for (const Field& parameter : stmt->parameters) {
        if (!parameter.values.empty()) {
            const Value& value = parameter.values[0];
            write(value, parameter.bound, 0, false);
            *parameter.bound.length = value ? value->size() : std::numeric_limits<std::size_t>::max();
        }
    }
    stmt->row = stmt->fetched = 0;
    stmt->fetchIsDue = true;
    return succeed(stmt);
}

int32_t vexel_get_param_data(dqapi_stmt* stmt, int32_t index, size_t offset, void* buffer, size_t size) {
    succeed(stmt);
    return copyPiece(*stmt->parameters[index].values[0], offset, buffer, std::min<std::size_t>(size, 1000));
}

int32_t vexel_num_cols(dqapi_stmt* stmt) {
    return static_cast<int32_t>(stmt->columns.size());
}

int32_t vexel_affected_rows(dqapi_stmt* stmt) {
    return static_cast<int32_t>(stmt->batchSize);
}

int32_t vexel_num_rows(dqapi_stmt*) {
    return -1;
}

int vexel_get_column_info(dqapi_stmt* stmt, int32_t index, dqapi_column_info* info) {
    const Field& column = stmt->columns[index];
    info->name = "c";
    info->type = static_cast<dqapi_data_type>(column.type);
    info->native_type = static_cast<dqapi_native_type>(column.nativeType);
    info->max_size = column.maxSize;
    return succeed(stmt);
}

int vexel_set_rowset_size(dqapi_stmt* stmt, int32_t rows) {
    stmt->rowSetSize = rows;
    return succeed(stmt);
}

int vexel_bind_column(dqapi_stmt* stmt, int32_t index, const dqapi_data_value* binding) {
    stmt->columns[index].bound = *binding;
    return succeed(stmt);
}

int vexel_clear_column_bindings(dqapi_stmt* stmt) {
    for (Field& column : stmt->columns) {
        column.bound = {};
    }
    return succeed(stmt);
}

int vexel_fetch_next(dqapi_stmt* stmt) {
    stmt->row += stmt->fetched;
    stmt->fetched = 0;
    const std::size_t left = stmt->columns[0].values.size() - stmt->row;
    if (left == 0) {
        return fail(stmt->connection, DQAPI_NO_MORE_ROWS, "No more rows");
    }
    if (stmt->fetchIsDue) {
        stmt->fetched = std::min(left, stmt->rowSetSize);
    }
    stmt->fetchIsDue = !stmt->fetchIsDue;
    for (const Field& column : stmt->columns) {
        const bool isNumber = widthOf(column.type) > 0;
        for (std::size_t row = 0; column.bound.buffer != nullptr && row < stmt->fetched; ++row) {
            const Value& value = column.values[stmt->row + row];
            write(value, column.bound, row, isNumber);
            if (!isNumber || !value) {
                column.bound.length[row] = value ? value->size() : std::numeric_limits<std::size_t>::max();
            }
        }
    }
    return succeed(stmt);
}

int32_t vexel_fetched_rows(dqapi_stmt* stmt) {
    return static_cast<int32_t>(stmt->fetched);
}

int vexel_get_column(dqapi_stmt* stmt, int32_t index, dqapi_data_value* value) {
    static dqapi_bool isNull = 1;
    Value& current = stmt->columns[index].values[stmt->row];
    *value = {};
    value->type = static_cast<dqapi_data_type>(stmt->columns[index].type);
    value->is_null = current ? nullptr : &isNull;
    value->buffer = current && !current->empty() ? current->data() : nullptr;
    return succeed(stmt);
}

int vexel_get_data_info(dqapi_stmt* stmt, int32_t index, dqapi_data_info* info) {
    const Field& column = stmt->columns[index];
    *info = {static_cast<dqapi_data_type>(column.type), !column.values[stmt->row], column.maxSize};
    return succeed(stmt);
}

int32_t vexel_get_data(dqapi_stmt* stmt, int32_t index, size_t offset, void* buffer, size_t size) {
    succeed(stmt);
    return copyPiece(stmt->columns[index].values[stmt->row].value_or(""), offset, buffer, size);
}

int vexel_get_next_result(dqapi_stmt* stmt) {
    return fail(stmt->connection, DQAPI_NO_MORE_RESULTS, "No more results");
}

// What succeeds without doing anything

#define SUCCEED(name, ...)  \
    int name(__VA_ARGS__) { \
        return 1;           \
    }
SUCCEED(vexel_connect, dqapi_connection*, const char*)
SUCCEED(vexel_set_connect_property, dqapi_connection*, const char*, const char*)
SUCCEED(vexel_connect2, dqapi_connection*)
SUCCEED(vexel_disconnect, dqapi_connection*)
SUCCEED(vexel_commit, dqapi_connection*)
SUCCEED(vexel_rollback, dqapi_connection*)
SUCCEED(vexel_set_autocommit, dqapi_connection*, dqapi_bool)
SUCCEED(vexel_set_transaction_isolation, dqapi_connection*, int32_t)
SUCCEED(vexel_cancel, dqapi_connection*)
SUCCEED(vexel_register_warning_callback, dqapi_connection*, dqapi_callback, void*)
SUCCEED(vexel_register_message_callback, dqapi_connection*, dqapi_callback, void*)
SUCCEED(vexel_clear_error, dqapi_connection*)
SUCCEED(vexel_get_autocommit, dqapi_connection*, dqapi_bool*)
SUCCEED(vexel_execute_immediate, dqapi_connection*, const char*)
SUCCEED(vexel_send_param_data, dqapi_stmt*, int32_t, const void*, size_t)
SUCCEED(vexel_reset, dqapi_stmt*)
SUCCEED(vexel_set_query_timeout, dqapi_stmt*, int32_t)
SUCCEED(vexel_fetch_absolute, dqapi_stmt*, int32_t)
SUCCEED(vexel_get_batch_size, dqapi_stmt*)
SUCCEED(vexel_get_rowset_size, dqapi_stmt*)
SUCCEED(vexel_set_param_bind_type, dqapi_stmt*, size_t)
SUCCEED(vexel_set_column_bind_type, dqapi_stmt*, size_t)
SUCCEED(vexel_set_rowset_pos, dqapi_stmt*, int32_t)
SUCCEED(vexel_reset_param_data, dqapi_stmt*, int32_t)

dqapi_stmt* vexel_execute_direct(dqapi_connection*, const char*) {
    return nullptr;
}
