// What SQL and defined statements have in common.
#pragma once

#include "testserver/arguments.hpp"
#include "testserver/definition.hpp"

namespace testserver {

class Statement {
public:
    /// What the client is told at the PREPARE.
    struct Description {
        FunctionCode functionCode = FunctionCode::Nil;
        std::vector<Parameter> parameters = {};
        std::vector<Column> columns = {};
    };

    Statement(std::string sql, std::shared_ptr<const Definition> definition)
        : m_definition(std::move(definition)), m_sql(std::move(sql)) {}
    virtual ~Statement() = default;

    const std::string& sql() const { return m_sql; }

    /// That of an SQL statement is empty.
    const Definition& definition() const { return *m_definition; }

    const Description& description() const { return m_description; }

    /// The parameters that have a field in a row of PARAMETERS.
    const std::vector<Parameter>& inputs() const { return m_inputs; }

    /// The columns of each table parameter, by its number. Parameters count from 1, and a table's columns don't count.
    const std::map<std::int32_t, std::vector<Parameter>>& tables() const { return m_tables; }

    bool isQuery() const {
        return m_description.functionCode >= FunctionCode::Select &&
               m_description.functionCode <= FunctionCode::Explain;
    }

    /// A write is answered with a count for each row, and shares the fate of its transaction.
    virtual bool isWrite() const = 0;

    /// Comes before the rows of each execution. Throws `SqlError` when none of them can run.
    virtual void begin() = 0;

    /// Throws `SqlError`, and has changed nothing then.
    virtual void run(ArgumentRow row, const Tables& tables, Outcome& outcome) = 0;

protected:
    void describe(Description description);

    const std::shared_ptr<const Definition> m_definition;

private:
    std::string m_sql;

    Description m_description;
    std::vector<Parameter> m_inputs;
    std::map<std::int32_t, std::vector<Parameter>> m_tables;
};

class Transaction;

std::shared_ptr<Statement> definedStatement(std::string sql, std::shared_ptr<const Definition> definition,
                                            Session& session, Transaction& transaction);

}  // namespace testserver
