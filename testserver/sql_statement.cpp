#include "testserver/sql_statement.hpp"

#include <sqlite3.h>

#include "testserver/encrypted_columns.hpp"

namespace testserver {
namespace {

using embedded::Token;
using embedded::Tokens;
using Kind = Value::Kind;

constexpr std::size_t kLargestResult = std::size_t{1} << 30;

SqlError syntaxError(const char* text) {
    return sqliteError(SQLITE_ERROR, text, "42000");
}

bool isNoSemicolon(const Token& token) {
    return !token.is(";");
}

FunctionCode functionCodeOf(sqlite3_stmt* statement, const Tokens& tokens) {
    if (sqlite3_column_count(statement) > 0) {
        const bool onlyReads = sqlite3_stmt_readonly(statement) != 0 || sqlite3_stmt_isexplain(statement) != 0;
        return onlyReads ? FunctionCode::Select : FunctionCode::SelectForUpdate;
    }
    auto verb = std::ranges::find_if(tokens, isNoSemicolon);
    if (verb->is("WITH")) {
        verb = std::find_if(verb, tokens.end() - 1, [](const Token& token) {
            return token.depth == 0 && token.isOneOf("INSERT", "REPLACE", "UPDATE", "DELETE");
        });
    }
    if (verb->isOneOf("INSERT", "REPLACE")) {
        return FunctionCode::Insert;
    }
    return verb->is("UPDATE") ? FunctionCode::Update : verb->is("DELETE") ? FunctionCode::Delete : FunctionCode::Ddl;
}

Value valueAt(sqlite3_stmt* statement, int index) {
    sqlite3_value* const value = sqlite3_column_value(statement, index);
    const auto bytes = [value](const void* data) {
        return ByteView(static_cast<const char*>(data), sqlite3_value_bytes(value));
    };
    switch (sqlite3_value_type(value)) {
    case SQLITE_INTEGER: return Value::ofInteger(sqlite3_value_int64(value));
    case SQLITE_FLOAT: return Value::ofReal(sqlite3_value_double(value));
    case SQLITE_TEXT: return Value::ofText(bytes(sqlite3_value_text(value)));
    case SQLITE_BLOB: return Value::ofBlob(bytes(sqlite3_value_blob(value)));
    default: return {};
    }
}

int bindValue(sqlite3_stmt* statement, int number, const Value& value) {
    const char* const data = value.bytes.empty() ? "" : value.bytes.data();  // a null pointer would bind NULL
    switch (value.kind) {
    case Kind::Integer: return sqlite3_bind_int64(statement, number, value.integer);
    case Kind::Real: return sqlite3_bind_double(statement, number, value.real);
    case Kind::Text:
        return sqlite3_bind_text64(statement, number, data, value.bytes.size(), SQLITE_STATIC, SQLITE_UTF8);
    case Kind::Blob: return sqlite3_bind_blob64(statement, number, data, value.bytes.size(), SQLITE_STATIC);
    default: return sqlite3_bind_null(statement, number);
    }
}

/// Finds the type that all values of a column fit.
class TypeChoice {
public:
    explicit TypeChoice(std::optional<Type> declared) : m_declared(declared) {}

    void add(const Value& value) {
        if (m_declared && !fits(value, *m_declared)) {
            m_declared.reset();
        }
        if (value.kind != Kind::Null) {
            m_hasValues = true;
            m_areIntegers = m_areIntegers && value.kind == Kind::Integer;
            m_areBlobs = m_areBlobs && value.kind == Kind::Blob;
            m_areReals = m_areReals && (value.kind == Kind::Real || fits(value, kAnyReal));
        }
    }

    void requireExact(const Value& stored) {
        if (m_declared && !isExact(stored, *m_declared)) {
            m_declared.reset();
        }
    }

    Type type() const {
        if (m_declared || !m_hasValues) {
            return m_declared.value_or(kAnyText);
        }
        return m_areIntegers ? kAnyInteger : m_areReals ? kAnyReal : m_areBlobs ? kAnyBytes : kAnyText;
    }

private:
    std::optional<Type> m_declared;
    bool m_hasValues = false;
    bool m_areIntegers = true;
    bool m_areReals = true;
    bool m_areBlobs = true;
};

/// Lets go of a statement's locks and of the memory of its bound values.
struct Reset {
    void operator()(sqlite3_stmt* statement) const {
        sqlite3_reset(statement);
        sqlite3_clear_bindings(statement);
    }
};

}  // namespace

SqlStatement::SqlStatement(std::string text, int dataFormat, Database& database, Transaction& transaction)
    : Statement(std::move(text), std::make_shared<const Definition>()),
      m_text(withoutTop(sql())),
      m_dataFormat(dataFormat),
      m_database(database),
      m_transaction(transaction) {
    const Tokens tokens(m_text);
    const auto verb = std::ranges::find_if(tokens, isNoSemicolon);
    if (sql().find('\0') != std::string::npos) {
        throw syntaxError("the text holds a zero byte");
    }
    if (verb != tokens.end() && verb->isOneOf("BEGIN", "END", "SAVEPOINT", "RELEASE", "COMMIT", "ROLLBACK")) {
        throw syntaxError("the server begins transactions itself, and has no savepoints");
    }
    m_isCompound = tokens.isCompound();
    compile(tokens);
    const std::size_t used = std::string_view(sqlite3_sql(m_compiled.get())).size();
    if (std::ranges::any_of(Tokens(std::string_view(m_text).substr(used)), isNoSemicolon)) {
        throw syntaxError("the text holds more than one statement");
    }
    m_rooms.resize(m_parameters.size());
    describe({functionCodeOf(m_compiled.get(), tokens), describeParameters(), describeColumns()});
}

void SqlStatement::compile(const Tokens& tokens) {
    const int schemaVersion = m_database.refreshSchema();
    std::vector<embedded::ColumnUse> uses;
    const auto note = [&](const char* schema, const char* table, const char* through, const char* column,
                          bool updated) {
        embedded::noteUse(uses, {schema, table, through != nullptr ? through : "", column, updated});
    };
    Compiled compiled = m_database.compile(m_text, note);
    if (compiled == nullptr) {
        throw syntaxError("the text contains no statement");
    }
    m_parameters = findSqlParameters(m_database, compiled.get(), tokens, uses, m_dataFormat);
    m_compiled = std::move(compiled);
    m_schemaVersion = schemaVersion;
}

std::vector<Parameter> SqlStatement::describeParameters() const {
    std::vector<Parameter> parameters;
    for (const SqlParameter& parameter : m_parameters) {
        parameters.push_back({.type = parameter.type, .encryption = parameter.encryption});
    }
    return parameters;
}

std::vector<std::optional<Type>> SqlStatement::declaredTypes() const {
    std::vector<std::optional<Type>> types;
    for (int index = 0; index < sqlite3_column_count(m_compiled.get()); ++index) {
        const char* const declaration = sqlite3_column_decltype(m_compiled.get(), index);
        types.push_back(declaration != nullptr ? declaredType(Declaration::of(declaration).plainType, m_dataFormat)
                                               : std::nullopt);
    }
    return types;
}

std::vector<Column> SqlStatement::describeColumns() const {
    const auto textOf = [](const char* text) { return std::string(text != nullptr ? text : ""); };
    std::vector<Column> columns;
    for (const std::optional<Type>& type : declaredTypes()) {
        const int index = static_cast<int>(columns.size());
        const std::string label = textOf(sqlite3_column_name(m_compiled.get(), index));
        const std::string name = textOf(sqlite3_column_origin_name(m_compiled.get(), index));
        columns.push_back({name.empty() ? label : name, type.value_or(kAnyText),
                           textOf(sqlite3_column_table_name(m_compiled.get(), index)), "", label,
                           Declaration::of(textOf(sqlite3_column_decltype(m_compiled.get(), index))).encryption});
    }
    return columns;
}

void SqlStatement::followSchema() {
    if (m_database.refreshSchema() != m_schemaVersion) {
        compile(Tokens(m_text));
    }
    if (describeParameters() != description().parameters) {
        throw SqlError({kStaleDescription, "the parameters have changed since the statement was prepared"});
    }
}

void SqlStatement::begin() {
    followSchema();
    if (isWrite()) {
        m_transaction.beginLockedWrite();
        followSchema();  // the wait for the lock may have been one for a change of the schema
    }
}

void SqlStatement::run(ArgumentRow row, const Tables& /*tables*/, Outcome& outcome) {
    if (row.size() != m_parameters.size()) {
        throw sqliteError(SQLITE_RANGE, "a statement with parameters must be prepared");
    }
    bind(row);
    if (!isWrite()) {
        runToEnd(outcome);
        return;
    }
    static constexpr char kRelease[] = "RELEASE one_row";
    m_database.run("SAVEPOINT one_row");
    try {
        runToEnd(outcome);
    } catch (const SqlError&) {
        if (m_database.isInTransaction()) {
            m_database.run("ROLLBACK TO one_row");
            m_database.run(kRelease);
        }
        throw;
    }
    outcome.count =
        description().functionCode == FunctionCode::Ddl ? 0 : sqlite3_changes(sqlite3_db_handle(m_compiled.get()));
    m_database.run(kRelease);
}

void SqlStatement::bind(ArgumentRow row) {
    for (std::size_t index = 0; index < row.size(); ++index) {
        const Argument& field = row[index];
        const SqlParameter& parameter = m_parameters[index];
        const Value value =
            field.isNull()
                ? Value()
                : decodeField(static_cast<TypeCode>(field.typeCode), field.isLob() ? field.lob : field.bytes,
                              parameter.encryption.isOn() ? kAnyBytes : parameter.type, parameter.use, m_rooms[index]);
        if (const int code = bindValue(m_compiled.get(), static_cast<int>(index + 1), value); code != SQLITE_OK) {
            throw sqliteError(code, sqlite3_errstr(code));
        }
    }
}

void SqlStatement::runToEnd(Outcome& outcome) {
    const std::unique_ptr<sqlite3_stmt, Reset> running(m_compiled.get());
    bool hasRow = m_database.step(running.get());
    if (sqlite3_column_count(running.get()) == 0) {
        while (hasRow) {  // a few pragmas stop on their way
            hasRow = m_database.step(running.get());
        }
        return;
    }
    // The columns are known only now: SQLite compiles the statement again when the schema has just changed.
    Result result{describeColumns()};
    const std::vector<std::optional<Type>> declared = declaredTypes();
    std::vector<TypeChoice> choices(declared.begin(), declared.end());
    for (; hasRow; hasRow = m_database.step(running.get())) {
        for (std::size_t index = 0; index < choices.size(); ++index) {
            const Value stored = valueAt(running.get(), static_cast<int>(index));
            const bool isPlain = declared[index] && !result.columns[index].encryption.isOn();
            const Value value = isPlain ? meaningOf(stored, *declared[index]) : stored;
            if (result.rows.bytes() + value.bytes.size() > kLargestResult) {
                throw sqliteError(SQLITE_TOOBIG, "the result is larger than 1 GiB");
            }
            choices[index].add(value);
            if (m_isCompound) {
                choices[index].requireExact(stored);
            }
            result.rows.add(value);
        }
    }
    for (std::size_t index = 0; index < choices.size(); ++index) {
        if (!result.columns[index].encryption.isOn()) {
            result.columns[index].type = choices[index].type();
        }
    }
    outcome.add(std::move(result));
}

}  // namespace testserver
