#pragma once

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

namespace Corvane {

class PreparedStatement;

/// Sends an internal table as the input of a prepared write. Its statement owns it, and has most of its errors.
class ItabWriter : public ConnectionItem {
public:
    PreparedStatement& statement() const noexcept { return m_statement; }

    /// Sends the chunk that lies in the application's memory now. Throws nothing.
    virtual Corvane_Retcode write() = 0;
    /// Forgets the application's record. Sends nothing.
    virtual void close() noexcept = 0;

protected:
    ItabWriter(Connection& connection, PreparedStatement& statement) noexcept
        : ConnectionItem(&connection), m_statement(statement) {}

    PreparedStatement& m_statement;
};

}  // namespace Corvane
