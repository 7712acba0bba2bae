// Copies the rows of a row set into the bound arrays, chunk by chunk:
//
//     if (fill.begin(...)) {
//         while (fill.fillRowsWithData(chunk) && !fill.isFull() && <the next chunk has come>) {}
//     }
//     return fill.finish();
#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/errors/Error.hpp"
#include "Interfaces/Corvane/impl/resultset/ColumnBindings.hpp"
#include "Interfaces/Corvane/impl/resultset/RowStatusArray.hpp"
#include "Interfaces/Corvane/impl/resultset/ValueReader.hpp"

namespace Corvane {

class ColumnDescription;
class FetchChunk;

/// Returns the code that counts when an operation has had both outcomes. CORVANE_NOT_OK goes before CORVANE_OVERFLOW,
/// CORVANE_DATA_TRUNC, CORVANE_SUCCESS_WITH_INFO and CORVANE_OK, in this order; any other `second` is passed over.
constexpr Corvane_Retcode worseOf(Corvane_Retcode first, Corvane_Retcode second) noexcept {
    for (const Corvane_Retcode code :
         {CORVANE_NOT_OK, CORVANE_OVERFLOW, CORVANE_DATA_TRUNC, CORVANE_SUCCESS_WITH_INFO}) {
        if (first == code || second == code) {
            return code;
        }
    }
    return first;
}

/// Makes a plan for each bound column, and then runs over the rows without a look-up or an allocation. The errors of
/// values are kept aside until `finish`, so that requests can be made in between, and cost no other row.
class RowSetFill {
public:
    /// Errors and warnings go to `resultSet`, whose bindings these are.
    RowSetFill(ConnectionItem& resultSet, const ColumnBindings& bindings) noexcept;

    RowStatusArray& rowStatus() noexcept { return m_rowStatus; }
    /// Makes the last fill one that has failed without a row.
    void forget() noexcept {
        m_filledRows = 0;
        m_rowStatus.fill(0, CORVANE_NOT_OK);
    }
    /// The rows that the running or the last fill has reached, failed ones included.
    std::uint32_t getFilledRows() const noexcept { return m_filledRows; }
    bool isFull() const noexcept { return m_filledRows == m_rowSetSize; }

    /// Starts a row set of `size` rows, for which `rowStatus` has room, at the row `startRow` of the result. Returns
    /// false, with the error, when it can't be filled. `packetSize` is the statement's, for reading large objects.
    bool begin(const ColumnDescription& columns, const Conversion::ConversionOptions& options, std::int64_t startRow,
               std::uint32_t size, std::uint32_t packetSize);
    /// Goes on with the rows of `chunk` from its current one, which stays. Returns false when a failure ends the fill.
    bool fillRowsWithData(FetchChunk& chunk);
    /// Counts the outcome of a step in between, such as a FETCH.
    void noteResult(Corvane_Retcode result) noexcept { m_result = worseOf(m_result, result); }
    /// Gives the rows that were not reached their status, hands over the errors, and returns the worst outcome.
    Corvane_Retcode finish();

private:
    struct Column {
        /// What is in the way of a plain conversion.
        enum class Obstacle : std::uint8_t { None, LOB, Offset, NullBuffer, TableWithoutBuffer };

        ValueReader reader;
        Parameter binding;
        const Conversion::Translator* translator;
        long long dataStride;
        Obstacle obstacle;
    };

    static Column::Obstacle obstacleOf(const Parameter& binding, const Conversion::Translator& translator) noexcept;

    Corvane_Retcode makePlan(const ColumnDescription& columns, const Conversion::ConversionOptions& options);
    /// Returns whether the fill goes on.
    [[gnu::always_inline]] inline bool fillRow(HeapResultSetPart& rows, std::uint32_t row);
    Corvane_Retcode readLOB(const Column& column, HeapResultSetPart& rows, std::uint32_t row, long long& indicator);
    /// Returns false, with the error, when the obstacle ends the fill.
    bool passObstacle(const Column& column, std::uint32_t row);
    void noteColumnResult(const Column& column, std::uint32_t row, Corvane_Retcode result, bool isFirstFailureOfRow);
    bool mayGoOnAfterFailedRow() const noexcept;
    void traceValue(const Column& column, std::uint32_t row, long long indicator, Corvane_Retcode result) const;

    template <class... Arguments>
    bool fail(ErrorCode code, const Arguments&... arguments);

    ConnectionItem& m_resultSet;
    const ColumnBindings& m_bindings;
    RowStatusArray m_rowStatus;
    zemtc::vector<Column> m_plan;  ///< Of the running fill, without unbound columns. It keeps its memory for the next.

    std::int64_t m_startRow = 1;
    std::uint32_t m_rowSetSize = 0;
    std::uint32_t m_filledRows = 0;
    std::uint32_t m_packetSize = 0;
    Corvane_Retcode m_result = CORVANE_OK;
    bool m_reportsEveryValue = false;  ///< Otherwise only the first failure of the last failed row is reported.
    bool m_tracesValues = false;
    std::optional<Error> m_valueErrors;
};

}  // namespace Corvane
