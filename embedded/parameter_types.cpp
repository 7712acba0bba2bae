#include "embedded/parameter_types.hpp"

#include <algorithm>

#include "embedded/value.hpp"

namespace embedded {
namespace {

using Kind = Token::Kind;

/// A table as a statement names it.
struct TableName {
    std::optional<std::string> schema;
    std::string table;

    const char* schemaOrNull() const { return schema ? schema->c_str() : nullptr; }
};

std::string quoted(const std::string& name) {
    std::string text = "\"";
    for (const char c : name) {
        text.append(c == '"' ? 2 : 1, c);
    }
    return text + '"';
}

class TypeFinder {
public:
    TypeFinder(Session& session, sqlite3_stmt* statement, const Tokens& tokens, const std::vector<ColumnUse>& uses)
        : session_(session), tokens_(tokens), uses_(uses), parameters_(sqlite3_bind_parameter_count(statement)) {
        for (std::size_t i = 0; i < parameters_.size(); ++i) {
            const char* name = sqlite3_bind_parameter_name(statement, static_cast<int>(i + 1));
            parameters_[i].name = name != nullptr && name[0] != '?' ? name + 1 : "";
        }
        numberParameters(statement);
    }

    std::vector<ParameterDescription> describe() && {
        typeOperands();
        typeInsertedValues();
        return std::move(parameters_);
    }

private:
    /// SQLite's rule: a bare "?" has the number after the highest so far.
    void numberParameters(sqlite3_stmt* statement) {
        parameterAt_.resize(tokens_.size());
        int highest = 0;
        for (int i = 0; i < tokens_.size(); ++i) {
            if (tokens_[i].kind != Kind::Parameter) {
                continue;
            }
            const std::string marker(tokens_[i].text);
            const int number = marker == "?"             ? highest + 1
                               : marker.starts_with('?') ? std::stoi(marker.substr(1))
                                                         : sqlite3_bind_parameter_index(statement, marker.c_str());
            if (number < 1 || static_cast<std::size_t>(number) > parameters_.size()) {
                return;  // SQLite has read the text otherwise: the numbers are uncertain from here on.
            }
            parameterAt_[i] = &parameters_[number - 1];
            highest = std::max(highest, number);
        }
    }

    std::optional<SqlType> declaredType(const char* schema, const std::string& table, const std::string& column) const {
        const char* declaration = nullptr;
        sqlite3_table_column_metadata(session_.database(), schema, table.c_str(), column.c_str(), &declaration, nullptr,
                                      nullptr, nullptr, nullptr);  // A view has none.
        return declaration != nullptr ? parseDeclaredType(declaration) : std::nullopt;
    }

    void setType(int position, const std::optional<SqlType>& type, const std::string& storedIn) {
        ParameterDescription* parameter = parameterAt_[position];
        if (parameter != nullptr && type && parameter->storedIn.empty()) {
            parameter->type = *type;
            parameter->storedIn = storedIn;
        }
    }

    /// The type of the used columns that `matches` selects; none when they differ.
    template <class Predicate>
    std::optional<SqlType> commonType(Predicate matches) const {
        std::optional<SqlType> common;
        for (const ColumnUse& use : uses_) {
            const auto type = matches(use) ? declaredType(use.schema.c_str(), use.table, use.column) : std::nullopt;
            if (type && common && *type != *common) {
                return std::nullopt;
            }
            common = type ? type : common;
        }
        return common;
    }

    /// The rule `[table.]column <operator> ?`.
    void typeOperands() {
        bool inSetClause = false;
        for (int i = 0; i < tokens_.size(); ++i) {
            if (tokens_[i].depth == 0 && (tokens_[i].is("SET") || endsSetClause(tokens_[i]))) {
                inSetClause = tokens_[i].is("SET");
            }
            const bool afterOperator = tokens_[i - 1].kind == Kind::Operator || tokens_[i - 1].is("IS");
            if (tokens_[i].kind != Kind::Parameter || !afterOperator || !tokens_[i - 2].isName()) {
                continue;
            }
            const bool assigned = inSetClause && tokens_[i].depth == 0 && tokens_[i - 3].isOneOf("SET", ",") &&
                                  (tokens_[i + 1].is(",") || endsSetClause(tokens_[i + 1]));
            const std::string column = tokens_[i - 2].name();
            const std::string table = tokens_[i - 3].is(".") ? tokens_[i - 4].name() : "";
            setType(i, typeOfColumn(table, column, assigned), assigned ? column : "");
        }
    }

    static bool endsSetClause(const Token& token) {
        return token.kind == Kind::End || token.isOneOf(";", "FROM", "WHERE", "RETURNING", "ORDER", "LIMIT", "ON");
    }

    /// `table` may be empty or an alias; then the column's name alone has to decide.
    std::optional<SqlType> typeOfColumn(const std::string& table, const std::string& column, bool updated) const {
        const auto named = [&](const ColumnUse& use) {
            return (use.updated || !updated) && equalsIgnoringCase(use.column, column);
        };
        const auto qualified =
            commonType([&](const ColumnUse& use) { return named(use) && equalsIgnoringCase(use.table, table); });
        return qualified ? qualified : commonType(named);
    }

    /// The rule `INTO [schema.]table [AS alias] [(columns)] VALUES (...), ...`.
    void typeInsertedValues() {
        const auto into = std::ranges::find_if(tokens_, [](const Token& token) { return token.is("INTO"); });
        int i = static_cast<int>(into - tokens_.begin()) + 1;
        TableName target;
        if (tokens_[i + 1].is(".")) {
            target.schema = tokens_[i].name();
            i += 2;
        }
        target.table = tokens_[i++].name();
        i += tokens_[i].is("AS") ? 2 : 0;

        std::vector<std::string> columns;
        for (; tokens_[i].isOneOf("(", ","); i += 2) {
            columns.push_back(tokens_[i + 1].name());
        }
        i += tokens_[i].is(")") ? 1 : 0;
        if (tokens_[i].is("VALUES")) {
            typeRows(i + 1, target, columns.empty() ? allColumns(target) : columns);
        }
    }

    void typeRows(int first, const TableName& target, const std::vector<std::string>& columns) {
        std::size_t column = 0;
        for (int i = first; tokens_[i].depth > 0 || tokens_[i].isOneOf("(", ")", ","); ++i) {
            const Token& token = tokens_[i];
            if (token.depth == 0) {
                column = 0;
            } else if (token.depth == 1 && token.is(",")) {
                ++column;
            } else if (token.depth == 1 && token.kind == Kind::Parameter && column < columns.size() &&
                       tokens_[i - 1].isOneOf("(", ",") && tokens_[i + 1].isOneOf(")", ",")) {
                setType(i, declaredType(target.schemaOrNull(), target.table, columns[column]), columns[column]);
            }
        }
    }

    /// The columns that an INSERT without a list of them fills.
    std::vector<std::string> allColumns(const TableName& target) const {
        const std::string pragma = "PRAGMA " + (target.schema ? quoted(*target.schema) + "." : "") + "table_info(" +
                                   quoted(target.table) + ")";
        const char* sql = pragma.c_str();
        const Compiled query = session_.compile(sql);
        constexpr int NameColumn = 1;
        std::vector<std::string> columns;
        while (session_.step(query.get())) {
            columns.emplace_back(readColumn(query.get(), NameColumn).bytes);
        }
        return columns;
    }

    Session& session_;
    const Tokens& tokens_;
    const std::vector<ColumnUse>& uses_;
    std::vector<ParameterDescription> parameters_;
    std::vector<ParameterDescription*> parameterAt_;  ///< For each token; null for all but parameters.
};

}  // namespace

std::vector<ParameterDescription> describeParameters(Session& session, sqlite3_stmt* statement, const Tokens& tokens,
                                                     const std::vector<ColumnUse>& uses) {
    if (sqlite3_bind_parameter_count(statement) == 0) {
        return {};
    }
    return TypeFinder(session, statement, tokens, uses).describe();
}

}  // namespace embedded
