#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "zemt/map.hpp"
#include "zemt/vector.hpp"

namespace Communication::Protocol {
class RowsAffectedPart;
}

namespace Corvane {

/// What has become of each row, or text, of an execution: the status array that the application reads, the sum of the
/// counts, and the errors of the rows that failed. Rows count from 0. A row is failed until a reply says otherwise.
///
/// A request clears the diagnostics of its statement, so what is to be reported in the end is kept here until `finish`.
class RowOutcomes {
public:
    using RowsAffectedPart = Communication::Protocol::RowsAffectedPart;

    /// The outcomes of the executions of `statement`, whose diagnostics it reads and writes.
    explicit RowOutcomes(ConnectionItem& statement) noexcept;

    /// Begins an execution. Throws `zemtc::bad_alloc`, and then has no rows.
    void reset(std::uint32_t rows);
    /// Adds failed rows until there are at least so many. Throws `zemtc::bad_alloc`, and then has changed nothing.
    void extendTo(std::uint32_t rows);
    void clearRowsAffected() noexcept { m_rowsAffected = 0; }
    /// For a number that is not the sum of the statuses.
    void setRowsAffected(std::int64_t rows) noexcept { m_rowsAffected = rows; }

    /// Null without rows.
    const std::int32_t* statuses() const noexcept { return m_statuses.empty() ? nullptr : m_statuses.data(); }
    std::int64_t rowsAffected() const noexcept { return m_rowsAffected; }

    /// Takes the count that the server has sent for a row.
    void setCount(std::uint32_t row, std::int32_t count) noexcept;
    /// Takes back the count of a row that has not had its effect after all.
    void revoke(std::uint32_t row) noexcept;
    /// The same for all rows from `first` on, after their transaction was lost. The last failure tells why, so `first`
    /// gets it too unless it has one of its own.
    void revokeFrom(std::uint32_t first) noexcept;

    /// Takes the reply to a request of one row. Its errors stay with the statement, which gets one when the row has
    /// failed without. The part may be a null view.
    void takeSingle(std::uint32_t row, const RowsAffectedPart& counts, bool rolledBack);

    /// Takes the reply to a packet of `rows`, and the statement's diagnostics, which are empty afterwards. Returns
    /// whether further packets may follow. The part is a null view also when no reply has come.
    bool takePacket(std::span<const std::uint32_t> rows, const RowsAffectedPart& counts, bool rolledBack) noexcept;

    /// Moves the statement's first failure to a row, unless that was executed, and sets the rest aside.
    void failRow(std::uint32_t row) noexcept;
    /// Forgets the errors from `row` on, because these rows are converted again.
    void forgetFrom(std::uint32_t row) noexcept;
    /// Keeps all that the statement's diagnostics hold, and empties them. Failures will follow those of the rows.
    void setAside() noexcept;
    /// The same, but forgets all warnings so far.
    void dropWarnings() noexcept;

    /// Gives the statement one error for each row that was not executed, in their order, and then what was set aside.
    /// Returns the result of the execution.
    Corvane_Retcode finish() noexcept;

private:
    /// In place of an index into `m_rowErrors`: the server's count for the row means nothing, and is no error either.
    static constexpr std::size_t NO_ERROR_RECORD = ~std::size_t{0};

    template <class Step>
    void withMemory(const Step& step) noexcept;
    void keepError(std::uint32_t row, const ErrorDetails& error);
    ErrorCollection takeFailures();
    /// Keeps the failures from `first` on, which belong to no row.
    void setAside(const ErrorCollection& failures, std::size_t first);
    void matchErrors(std::span<const std::uint32_t> rows, const RowsAffectedPart& counts, bool rolledBack);
    ErrorCollection listRowErrors() const;

    ConnectionItem& m_statement;
    zemtc::vector<std::int32_t> m_statuses;
    std::int64_t m_rowsAffected = 0;

    zemtc::map<std::uint32_t, std::size_t> m_errorOfRow;  ///< Indexes into `m_rowErrors`.
    ErrorCollection m_rowErrors;
    ErrorCollection m_otherRecords;  ///< Of the error list: failures of no row, and warnings.
    ErrorCollection m_warnings;      ///< Of the warning list.
    bool m_outOfMemory = false;      ///< An error could not be kept.
};

}  // namespace Corvane
