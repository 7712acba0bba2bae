// The entry points of statements, their parameters and their results.

#define DQAPI_IMPLEMENTATION
#include "Interfaces/node/dqapi/dqapi.h"
#include "embedded/api_call.hpp"

using namespace embedded;

namespace {

constexpr Condition NoMoreRows{DQAPI_NO_MORE_ROWS, "02000"};
constexpr Condition NoMoreResults{DQAPI_NO_MORE_RESULTS, "02000"};

/// The result of a call that moves on. Every query reaches its end, so that is reported without an exception.
int movedOn(bool moved, Session& session, Condition end, const char* text) {
    if (!moved) {
        session.setError({end, text});
    }
    return moved;
}

}  // namespace

dqapi_stmt* vexel_prepare(dqapi_connection* connection, const char* sql) {
    const auto prepare = [&](Session& session) {
        session.requireOpen();
        std::unique_ptr<Statement> statement = connection->freedStatements.take(&required(sql));
        if (statement == nullptr) {
            statement = Statement::prepare(session, sql);
        }
        std::list<dqapi_stmt>& statements = connection->statements;
        dqapi_stmt& stmt = statements.emplace_front(*connection, session, std::move(statement));
        stmt.position = statements.begin();
        return &stmt;
    };
    return perform(__func__, connection, prepare, static_cast<dqapi_stmt*>(nullptr));
}

void vexel_free_stmt(dqapi_stmt* stmt) {
    performOnSession(__func__, stmt, [stmt](Session& session) {
        session.testAids().forget(stmt);
        std::list<dqapi_stmt> freed;
        freed.splice(freed.end(), stmt->connection.statements, stmt->position);
        stmt->statement.cursor().close();
        stmt->connection.freedStatements.keep(std::move(stmt->compiled));
    });
}

int32_t vexel_get_function_code(dqapi_stmt* stmt) {
    return count(__func__, stmt, [](Statement& statement) { return static_cast<int32_t>(statement.functionCode()); });
}

int32_t vexel_num_params(dqapi_stmt* stmt) {
    const auto read = [](const Parameters& parameters) { return parameters.count(); };
    return inspect(__func__, stmt, read, -1);
}

int vexel_describe_bind_param(dqapi_stmt* stmt, int32_t index, dqapi_bind_data* description) {
    return inspect(__func__, stmt,
                   [&](const Parameters& parameters) { required(description) = parameters.describe(index); });
}

int vexel_get_bind_param_info(dqapi_stmt* stmt, int32_t index, dqapi_bind_param_info* info) {
    return inspect(__func__, stmt, [&](const Parameters& parameters) { required(info) = parameters.info(index); });
}

int vexel_bind_param(dqapi_stmt* stmt, int32_t index, const dqapi_bind_data* binding) {
    return perform(__func__, stmt,
                   [&](Statement& statement) { statement.parameters().bind(index, required(binding).value); });
}

int vexel_set_batch_size(dqapi_stmt* stmt, int32_t rows) {
    return perform(__func__, stmt, [&](Statement& statement) { statement.setBatchSize(rows); });
}

int vexel_send_param_data(dqapi_stmt* stmt, int32_t index, const void* data, size_t length) {
    return perform(__func__, stmt,
                   [&](Statement& statement) { statement.parameters().appendPiece(index, data, length); });
}

int vexel_execute(dqapi_stmt* stmt) {
    return perform(__func__, stmt, [](Statement& statement) { statement.execute(); });
}

int32_t vexel_get_param_data(dqapi_stmt* stmt, int32_t index, size_t offset, void* buffer, size_t size) {
    const auto read = [&](Statement& statement) {
        return copyPiece(statement.parameters().output(index), offset, buffer, size);
    };
    return perform(__func__, stmt, read, -1);
}

int vexel_reset(dqapi_stmt* stmt) {
    return perform(__func__, stmt, [](Statement& statement) { statement.reset(); });
}

int vexel_set_query_timeout(dqapi_stmt* stmt, int32_t seconds) {
    return perform(__func__, stmt, [&](Statement& statement) { statement.setTimeout(seconds); });
}

int32_t vexel_num_cols(dqapi_stmt* stmt) {
    return count(__func__, stmt, [](Statement& statement) { return statement.cursor().columnCount(); });
}

int32_t vexel_affected_rows(dqapi_stmt* stmt) {
    return count(__func__, stmt, [](Statement& statement) { return statement.affectedRows(); });
}

int32_t vexel_num_rows(dqapi_stmt* stmt) {
    return count(__func__, stmt, [](Statement& statement) { return statement.cursor().rowCount(); });
}

int vexel_get_column_info(dqapi_stmt* stmt, int32_t index, dqapi_column_info* info) {
    return perform(__func__, stmt,
                   [&](Statement& statement) { required(info) = statement.cursor().columnInfo(index); });
}

int vexel_set_rowset_size(dqapi_stmt* stmt, int32_t rows) {
    return perform(__func__, stmt, [&](Statement& statement) { statement.cursor().setRowsetSize(rows); });
}

int vexel_bind_column(dqapi_stmt* stmt, int32_t index, const dqapi_data_value* binding) {
    return perform(__func__, stmt, [&](Statement& statement) { statement.cursor().bind(index, required(binding)); });
}

int vexel_clear_column_bindings(dqapi_stmt* stmt) {
    return perform(__func__, stmt, [](Statement& statement) { statement.cursor().clearBindings(); });
}

int vexel_fetch_next(dqapi_stmt* stmt) {
    return perform(__func__, stmt, [stmt](Statement& statement) {
        return movedOn(statement.fetch(), stmt->session, NoMoreRows, "No more rows");
    });
}

int32_t vexel_fetched_rows(dqapi_stmt* stmt) {
    return count(__func__, stmt, [](Statement& statement) { return statement.cursor().fetchedRows(); });
}

int vexel_get_column(dqapi_stmt* stmt, int32_t index, dqapi_data_value* value) {
    return perform(__func__, stmt, [&](Statement& statement) { required(value) = statement.cursor().value(index); });
}

int vexel_get_data_info(dqapi_stmt* stmt, int32_t index, dqapi_data_info* info) {
    return perform(__func__, stmt, [&](Statement& statement) {
        const dqapi_data_value value = statement.cursor().value(index);
        required(info) = {value.type, *value.is_null, *value.length};
    });
}

int32_t vexel_get_data(dqapi_stmt* stmt, int32_t index, size_t offset, void* buffer, size_t size) {
    const auto read = [&](Statement& statement) {
        const dqapi_data_value value = statement.cursor().value(index);
        return copyPiece({value.buffer, *value.length}, offset, buffer, size);
    };
    return perform(__func__, stmt, read, -1);
}

int vexel_get_next_result(dqapi_stmt* stmt) {
    return perform(__func__, stmt, [stmt](Statement& statement) {
        return movedOn(statement.nextResult(), stmt->session, NoMoreResults, "No more results");
    });
}
