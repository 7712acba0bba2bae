#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"

namespace Corvane {

class PreparedStatement;
class WorkloadReplayContext;

/// Delivers the result of a prepared query as an internal table. Its statement owns it, and has some of its errors.
/// Only `close` sends the request that ends the cursor; the destructor doesn't.
class ItabReader : public ConnectionItem {
public:
    PreparedStatement& statement() const noexcept { return m_statement; }

    /// Puts the next chunk into the application's memory. Returns CORVANE_DATA_TRUNC when more follow, CORVANE_OK for
    /// the last one, and CORVANE_NO_DATA_FOUND when there is none. Throws nothing.
    virtual Corvane_Retcode read(std::uint32_t maxFetchSize) = 0;
    /// Closes the cursor, if it is open, and forgets the application's record. A failure is added to the statement's
    /// errors.
    virtual void close() noexcept = 0;

    /// The hashes of all replies, with commas between them; never null.
    virtual const char* getWorkloadReplayResultHash() const noexcept = 0;
    virtual bool hasWorkloadReplayResultHash() const noexcept = 0;
    virtual void clearWorkloadReplayResultHash() noexcept = 0;
    /// The sum of all replies.
    virtual WorkloadReplayContext& getWorkloadReplayContext() noexcept = 0;

protected:
    ItabReader(Connection& connection, PreparedStatement& statement) noexcept
        : ConnectionItem(&connection), m_statement(statement) {}

    PreparedStatement& m_statement;
};

}  // namespace Corvane
