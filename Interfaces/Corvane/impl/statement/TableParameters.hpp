#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/statement/ParameterDescription.hpp"

namespace Corvane {

class PreparedStatement;
class RowWriter;
class StatementRequest;
struct ReplyContents;

/// The tables among the parameters of a procedure: what the application has said of their rows, and how many of those
/// have gone out. Each table has a part in every request until it is finished:
///
///     metadata index (4 bytes), rows as in PARAMETERS      LAST_PACKET comes with the table's last row
///
/// The server answers with the list of the unfinished ones, and runs the procedure when there is none. An operation
/// that returns false has left its error on the statement.
class TableParameters {
public:
    explicit TableParameters(PreparedStatement& statement) noexcept;

    /// Takes a portion of the table that the parameter `index` is a column of. Throws `zemtc::bad_alloc`.
    bool set(const ParameterDescription& description, std::uint32_t index, long long rowCount, bool isLast,
             std::uint64_t rowSize);
    /// Forgets all portions, and ends an execution.
    void clear() noexcept;

    /// Whether the statement, whose inputs are bound, can be executed with `rows` rows of plain parameters.
    bool check(const ParameterDescription& description, std::uint32_t rows);
    /// Begins an attempt for the statement `id`: nothing has gone out.
    void begin(const ParameterDescription::Ptr& description, const StatementID& id) noexcept;
    const StatementID& statementID() const noexcept { return m_statementID; }

    /// For a later portion, before which the application may have bound anew.
    bool checkColumnsBound();
    /// Adds the parts, with as many rows as fit, and with one at least unless none is at hand.
    bool addParts(StatementRequest& request, RowWriter& writer);
    bool isFinished() const noexcept { return countUnfinished() == 0; }
    /// Whether a further request would bring the server a row, or the end of a table.
    bool hasNews() const noexcept;
    /// Whether `reply` asks for exactly the unfinished tables.
    bool isAskedForBy(const ReplyContents& reply) const noexcept;

    /// Whether the application has been asked for the next portion.
    bool isWaiting() const noexcept { return m_isWaiting; }
    void setWaiting(bool waiting) noexcept { m_isWaiting = waiting; }

private:
    struct Table {
        // The portion in the bindings.
        bool isSet = false;
        bool isLast = false;
        long long rowCount = 0;
        std::uint64_t rowSize = 0;
        long long sentRows = 0;

        bool isUnfinished = false;  ///< The running execution has yet to send its last row.
    };

    bool checkColumns(const ParameterDescription& description, std::uint32_t metadataIndex);
    bool checkPlainParameter(const ParameterDescription& description, std::uint32_t metadataIndex);
    std::uint32_t countUnfinished() const noexcept;

    PreparedStatement& m_statement;
    zemtc::vector<Table> m_tables;  ///< By metadata index, from 1, up to the last that was set.

    // The running execution.
    ParameterDescription::Ptr m_description;
    StatementID m_statementID;
    bool m_isWaiting = false;
};

}  // namespace Corvane
