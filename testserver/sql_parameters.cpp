#include "testserver/sql_parameters.hpp"

#include <sqlite3.h>

#include "testserver/encrypted_columns.hpp"

namespace testserver {
namespace {

using embedded::ParameterColumn;
using embedded::Tokens;

bool isCast(const Tokens& tokens, int position, std::string_view type) {
    return tokens[position - 2].is("CAST") && tokens[position + 1].is("AS") && tokens[position + 2].is(type);
}

bool isBesideTextOperator(const Tokens& tokens, int position) {
    const int next = position + (tokens[position + 1].is("NOT") ? 2 : 1);
    return tokens[position - 1].isOneOf("LIKE", "GLOB", "ESCAPE", "||") || tokens[next].isOneOf("LIKE", "GLOB", "||");
}

}  // namespace

std::vector<SqlParameter> findSqlParameters(Database& database, sqlite3_stmt* statement, const Tokens& tokens,
                                            const std::vector<embedded::ColumnUse>& uses, int dataFormat) {
    std::vector<SqlParameter> parameters(sqlite3_bind_parameter_count(statement));
    if (parameters.empty()) {
        return parameters;
    }
    const auto insertedColumns = [&](const char* schema, const std::string& table) {
        constexpr int NameColumn = 1;
        const Compiled compiled =
            database.compile("PRAGMA " + (schema != nullptr ? embedded::inQuotes(schema) + "." : "") + "table_info(" +
                             embedded::inQuotes(table) + ")");
        std::vector<std::string> names;
        while (database.step(compiled.get())) {
            names.emplace_back(reinterpret_cast<const char*>(sqlite3_column_text(compiled.get(), NameColumn)));
        }
        return names;
    };
    for (const ParameterColumn& column : embedded::findParameterColumns(statement, tokens, uses, insertedColumns)) {
        const auto type = column.type(
            [=](const char* declaration) { return declaredType(Declaration::of(declaration).plainType, dataFormat); });
        const auto encryption =
            column.type([](const char* declaration) { return std::optional(Declaration::of(declaration).encryption); });
        SqlParameter& parameter = parameters[column.parameter];
        const bool isStored = column.relation == ParameterColumn::Relation::Stored;
        const bool isCompared = column.relation == ParameterColumn::Relation::Compared;
        if (type && (isStored || isCompared) && parameter.use != Use::Stored) {
            parameter = {*type, isStored ? Use::Stored : Use::Compared, encryption.value_or(Encryption())};
        }
    }
    const std::vector<int> parameterAt = embedded::numberParameters(statement, tokens);
    for (int position = 0; position < tokens.size(); ++position) {
        if (parameterAt[position] < 0) {
            continue;
        }
        SqlParameter& parameter = parameters[parameterAt[position]];
        if (isBesideTextOperator(tokens, position) || isCast(tokens, position, "TEXT")) {
            parameter = {kAnyText};
        } else if (isCast(tokens, position, "BLOB") && parameter.type != kAnyText) {
            parameter = {kAnyBytes};
        }
    }
    return parameters;
}

}  // namespace testserver
