#pragma once

#include "Interfaces/Corvane/impl/connection/Connection.hpp"

namespace Corvane {

/// Releases a statement through its connection when the scope ends.
class StatementScope {
public:
    StatementScope(Statement& statement, Connection& connection) noexcept
        : m_statement(statement), m_connection(connection) {}
    StatementScope(const StatementScope&) = delete;
    StatementScope& operator=(const StatementScope&) = delete;
    ~StatementScope() { m_connection.releaseStatement(&m_statement); }

private:
    Statement& m_statement;
    Connection& m_connection;
};

}  // namespace Corvane
