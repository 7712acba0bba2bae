#include "testserver/statement.hpp"

#include "testserver/transaction.hpp"

namespace testserver {
namespace {

class DefinedStatement final : public Statement {
public:
    DefinedStatement(std::string sql, std::shared_ptr<const Definition> definition, Session& session,
                     Transaction& transaction)
        : Statement(std::move(sql), std::move(definition)), m_session(session), m_transaction(transaction) {
        describe({m_definition->functionCode, m_definition->parameters});
        if (isQuery() && !m_definition->results.empty()) {
            describe({m_definition->functionCode, m_definition->parameters, m_definition->results.front().columns});
        }
    }

    bool isWrite() const override {
        return m_definition->functionCode >= FunctionCode::Ddl && m_definition->functionCode <= FunctionCode::Delete;
    }

    void begin() override {
        if (isWrite()) {
            m_transaction.beginWrite();
        }
    }

    void run(ArgumentRow row, const Tables& tables, Outcome& outcome) override {
        outcome.count = m_definition->count;
        outcome.output = m_definition->output;
        outcome.printLines.insert(outcome.printLines.end(), m_definition->printLines.begin(),
                                  m_definition->printLines.end());
        for (const Result& result : m_definition->results) {
            outcome.results.emplace_back(m_definition, &result);
        }
        if (m_definition->run) {
            m_definition->run({m_session, sql(), fieldsOf(row), tables}, outcome);
        }
    }

private:
    Session& m_session;
    Transaction& m_transaction;
};

}  // namespace

void Statement::describe(Description description) {
    m_description = std::move(description);
    m_inputs.clear();
    m_tables.clear();
    std::int32_t number = 0;
    std::uint32_t columnsToCome = 0;
    for (const Parameter& parameter : m_description.parameters) {
        if (columnsToCome > 0) {
            --columnsToCome;
            m_tables[number].push_back(parameter);
            continue;
        }
        ++number;
        columnsToCome = parameter.type.code == TypeCode::Table && parameter.mode == Mode::In ? parameter.word : 0;
        if (columnsToCome == 0 && parameter.mode != Mode::Out) {
            m_inputs.push_back(parameter);
        }
    }
}

std::shared_ptr<Statement> definedStatement(std::string sql, std::shared_ptr<const Definition> definition,
                                            Session& session, Transaction& transaction) {
    return std::make_shared<DefinedStatement>(std::move(sql), std::move(definition), session, transaction);
}

}  // namespace testserver
