// A statement that SQLite runs.
#pragma once

#include "testserver/sql_parameters.hpp"
#include "testserver/statement.hpp"
#include "testserver/transaction.hpp"

namespace testserver {

/// The error for a prepared statement whose parameters are no longer those that the client was told of.
inline constexpr std::int32_t kStaleDescription = 716;

class SqlStatement final : public Statement {
public:
    /// Compiles the text. Throws `SqlError`.
    SqlStatement(std::string sql, int dataFormat, Database& database, Transaction& transaction);

    bool isWrite() const override { return description().functionCode != FunctionCode::Select; }
    void begin() override;
    void run(ArgumentRow row, const Tables& tables, Outcome& outcome) override;

private:
    /// Sets the compiled statement and its parameters, as the schema is now.
    void compile(const embedded::Tokens& tokens);
    /// Throws `SqlError` when the parameters aren't those that the client has been told of.
    void followSchema();
    std::vector<Parameter> describeParameters() const;
    std::vector<std::optional<Type>> declaredTypes() const;
    std::vector<Column> describeColumns() const;

    void bind(ArgumentRow row);
    void runToEnd(Outcome& outcome);

    const std::string m_text;  // as SQLite gets it
    const int m_dataFormat;
    Database& m_database;
    Transaction& m_transaction;
    Compiled m_compiled;
    bool m_isCompound = false;  // the declared type of a column may be another query's
    int m_schemaVersion = 0;    // as of the last compilation
    std::vector<SqlParameter> m_parameters;
    std::vector<Bytes> m_rooms;  // for the bound value of each parameter
};

}  // namespace testserver
