// The cursor over the rows of one result of a statement. README.md shows how its pieces work together.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/connection/packets/WorkloadReplayContext.hpp"
#include "Interfaces/Corvane/impl/resultset/ColumnBindings.hpp"
#include "Interfaces/Corvane/impl/resultset/Cursor.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchInfo.hpp"
#include "Interfaces/Corvane/impl/resultset/FetchSize.hpp"
#include "Interfaces/Corvane/impl/resultset/ResultSetPrefetch.hpp"
#include "Interfaces/Corvane/impl/resultset/RowSet.hpp"
#include "Interfaces/Corvane/impl/resultset/RowSetFill.hpp"
#include "zemt/string.hpp"

namespace Corvane {

class EncodedString;
enum class CursorHoldability : std::uint32_t;

/// Made and owned by a statement, which drops it before it destroys it, and used under the lock of its connection. No
/// cursor moves backwards, whatever its type. Rows count from 1. Operations that return a code record their failures,
/// and don't throw.
class ResultSet final : public ConnectionItem {
public:
    using ResultSetType = Corvane_Statement::ResultSetType;
    using ConcurrencyType = Corvane_Statement::ConcurrencyType;

    /// What the statement and the reply to its execution say about the result.
    struct Origin {
        /// Empty for a result that has only meta columns, and no cursor on the server.
        zemtc::shared_ptr<const ColumnDescription> columns;
        ResultSetID id;
        ResultSetType type = Corvane_Statement::FORWARD_ONLY;
        ConcurrencyType concurrency = Corvane_Statement::CONCUR_READ_ONLY;
        CursorHoldability holdability{};
        std::int64_t maxRows = 0;            ///< 0 for no limit.
        std::uint64_t transactionCount = 0;  ///< The connection's, after the execution.
        std::optional<std::uint32_t> cachedViewMaximumAge;
        std::optional<std::uint64_t> cachedViewRefreshTimestamp;
    };

    // ---- ResultSet.cpp: the object, its checks and its end

    /// Stands before the first row. Unless `takeFirstRows` brings some, the first move fetches.
    ResultSet(Statement& statement, const Origin& origin);
    /// Sends nothing.
    ~ResultSet() override;

    /// Begins an operation and drops the result. One that is closed already gets an error.
    void close();
    /// Closes the cursor on the server if that is still due, and frees the rows. The bindings stay for the statement's
    /// next result. A failure is left in the diagnostics. Does nothing the second time.
    void drop();
    bool isClosed() const noexcept { return m_closed; }

    /// Fails when the result is closed, or has ended with its transaction.
    Corvane_Retcode assertNotClosed();
    /// Also fails after a FETCH has failed.
    Corvane_Retcode assertValid();
    /// Goes by the statement's mark.
    Corvane_Retcode assertNotReconnected() const override;
    /// Refuses a move that would have to go back, or to leave rows out: despite its name it checks nothing, and always
    /// fails.
    Corvane_Retcode assertNotForwardOnly();
    Corvane_Retcode assertPositionInside();

    Statement& getStatement() const noexcept { return m_statement; }
    ResultSetType getResultSetType() const noexcept { return m_resultSetType; }
    bool isUpdatable() const noexcept { return m_concurrencyType == Corvane_Statement::CONCUR_UPDATABLE; }
    /// The statement's.
    const EncodedString& getCursorName() const noexcept;

    // A result without a cursor on the server, and a closed one, has the zero id, no columns and no metadata.
    const ResultSetID& getResultSetID() const noexcept;
    std::int32_t getColumnCount() const;
    const Conversion::Translator* getColumnTranslator(std::int32_t column) const;
    /// The object lives as long as the result set. Fails as `assertNotClosed` does.
    ResultSetMetaData* getResultSetMetaData();

    /// Reads a property of the result through one of the `META_COLUMNS`. Any other number gives
    /// CORVANE_INVALID_OBJECT.
    Corvane_Retcode getMetaColumnData(std::int32_t column, Corvane_HostType hostType, void* data,
                                      long long* lengthIndicator, long long bufferLength, bool terminate);

    /// What the server has reported of the fetches.
    WorkloadReplayContext& getWorkloadReplayContext();
    /// The hashes of the execution and of all fetches, joined by commas.
    const char* getWorkloadReplayResultHash() const noexcept { return m_workloadReplayResultHash.c_str(); }
    bool hasWorkloadReplayResultHash() const noexcept { return m_hasWorkloadReplayResultHash; }
    /// Throws `zemtc::bad_alloc`.
    void addWorkloadReplayResultHash(std::string_view hash);
    void clearWorkloadReplayResultHash();

    // ---- ResultSetChunks.cpp: how rows come from the server

    /// Takes the rows part of the reply to the execution, before the first move.
    Corvane_Retcode takeFirstRows(const Communication::Protocol::Part& part);

    /// The rows that one FETCH asks for; 0 lets the client choose. A negative size fails without an error.
    Corvane_Retcode setFetchSize(std::int64_t rows);
    std::int64_t getFetchSize() const noexcept { return m_fetchSize.rows(); }
    /// The bytes for each row in the chunk at hand; 0 without one.
    std::int64_t getAverageRowDataSize() const noexcept { return m_cursor.chunk().getAverageRowSize(); }

    // ---- ResultSetMoves.cpp. After the last row a move returns CORVANE_NO_DATA_FOUND, without an error.

    /// Goes to the first row, or after the row set that the cursor is on. With more than one row in a row set it
    /// refuses to step over rows that are still on the server: `fetch` or `relative` must bring them.
    Corvane_Retcode next();
    /// Goes forward from the current row; before the first one, the first step leads there. It refuses a row of an
    /// earlier chunk, and does nothing for 0.
    Corvane_Retcode relative(std::int64_t rows);

    /// Converts the row set into the bound columns, fetching further chunks as needed, and sets the status of each row.
    /// A value that doesn't convert costs only its own row. A row set that has crossed chunks can't be fetched again.
    Corvane_Retcode fetch();
    /// The rows that the last `fetch` has delivered, failed ones included.
    std::uint32_t getFetchedRows() const;
    /// Makes the last `fetch` one that has failed without a row.
    void forgetFetchedRows() noexcept { m_fill.forget(); }

    /// The current row, which is the first of the row set; 0 when the cursor is on none.
    std::int64_t getRowNumber();
    /// The same without any check.
    std::int64_t getDefaultRow() const noexcept { return m_cursor.getCurrentRow(); }
    /// The number of rows: -1 until the chunk with the last row has come, and 0 when the result is not valid.
    std::int64_t getResultCount();
    /// Whether the chunk at hand holds the last row.
    bool isLastCursorPos() const noexcept { return m_cursor.chunk().isLast(); }

    // ---- ResultSetBindings.cpp: where `fetch` puts the rows

    /// Binds a column (from 1) to arrays with an element for each row of the row set. Neither the column's existence
    /// nor the host type is checked before `fetch`.
    Corvane_Retcode bindColumn(std::uint32_t column, Corvane_HostType hostType, void* data, long long* lengthIndicator,
                               long long* positionIndicator, long long bufferLength, bool terminate);
    Corvane_Retcode bindColumn(std::uint32_t column, Corvane_HostType hostType, void* data, long long* lengthIndicator,
                               long long bufferLength, bool terminate) {
        return bindColumn(column, hostType, data, lengthIndicator, nullptr, bufferLength, terminate);
    }
    Corvane_Retcode clearColumns();
    /// The bytes from one row to the next, for values and indicators; 0 for an array for each column.
    Corvane_Retcode setBindingType(std::size_t rowSize);
    /// The same for the indicators alone.
    Corvane_Retcode setIndicatorBindingType(std::size_t distance);

    Corvane_Retcode setRowSetSize(std::uint32_t rows);
    /// Returns 0 when the result is not valid.
    std::uint32_t getRowSetSize();
    /// Takes over the bindings and the row set size of `other`, which may be closed.
    Corvane_Retcode copyBindInformation(const ResultSet& other, Error& error);

    /// Null when the result is not valid, or is updatable.
    RowSet* getRowSet();
    ReadLOBHost* getGetvalHost() override { return &m_rowSet; }
    /// A `Corvane_Retcode` for each row of the row set; null without memory. The address holds until the row set grows
    /// or the result is closed.
    const std::int32_t* getRowStatus();

    /// How floating decimals become text: with a limited length, and with a normalized exponent.
    void setDecFloatStrStyle(bool limited, bool normalized) noexcept {
        m_conversion.decFloatStrLimited = limited;
        m_conversion.decFloatStrNormalized = normalized;
    }

private:
    friend class RowSet;

    // ResultSet.cpp
    /// Records the error and returns CORVANE_NOT_OK.
    template <class... Arguments>
    [[gnu::cold]] Corvane_Retcode fail(ErrorCode code, const Arguments&... arguments) {
        m_diag.errors.setRuntimeError(*this, code, arguments...);
        return CORVANE_NOT_OK;
    }
    bool hasServerCursor() const noexcept { return m_fetchInfo && !m_closed; }
    bool isCloseDue() const;
    void traceClose() const;

    // ResultSetChunks.cpp
    /// Replaces the chunk by the next one, or by the first. Returns CORVANE_NO_DATA_FOUND when there is none.
    Corvane_Retcode fetchNextChunk();
    Corvane_Retcode takeFetchReply(ReplyPacket& reply, bool isFirst);
    void setCurrentFetchChunk(const Communication::Protocol::Part& part, std::int32_t connectionID);
    /// Sends the FETCH for the next chunk if that is due for a row set of `rowSetSize` rows.
    Corvane_Retcode initiatePrefetch(std::uint32_t rowSetSize);
    Corvane_Retcode assertMayFetch();
    std::int64_t rowsToFetch() const noexcept;
    std::int64_t fetchSizeSetting() const noexcept;
    FetchSize::Inputs fetchSizeInputs() const;

    // ResultSetMoves.cpp
    /// Goes forward by `rows`, at least 1, unless that would lead back or leave rows out that it mustn't. A refused
    /// move changes nothing.
    Corvane_Retcode moveOn(std::int64_t rows, bool mayLeaveRowsOut);
    /// Fetches up to the chunk of `row`, and starts the row set there.
    Corvane_Retcode advanceTo(std::int64_t row);
    Corvane_Retcode noteEndForTrace(Corvane_Retcode result);
    void fillRowSet();

    // ResultSetBindings.cpp
    Corvane_Retcode setRowSetSizeInternal(std::uint32_t rows, Error& error);
    /// Returns false, with the error, when memory runs out.
    bool growRowStatus();

    Statement& m_statement;
    const ResultSetType m_resultSetType;
    const ConcurrencyType m_concurrencyType;
    const CursorHoldability m_holdability;
    const std::uint64_t m_transactionCount;
    const std::int64_t m_maxRows;
    const std::optional<std::uint32_t> m_cachedViewMaximumAge;
    const std::optional<std::uint64_t> m_cachedViewRefreshTimestamp;

    /// For all values. The connection forgets its settings with its session, and the rows at hand can still be read.
    Conversion::ConversionOptions m_conversion;
    std::optional<FetchInfo> m_fetchInfo;         ///< Stays when the result is closed: the application may point to it.
    std::optional<ResultSetPrefetch> m_prefetch;  ///< There with the fetch context.
    FetchSize m_fetchSize;
    Cursor m_cursor;
    bool m_closed = false;
    bool m_serverCursorClosed = false;   ///< By the execution already, or there never was one.
    bool m_previousFetchFailed = false;  ///< Rows may have been lost, so no more are fetched.

    ColumnBindings m_bindings;
    std::uint32_t m_rowSetSize = 1;
    std::uint32_t m_previousRowSetSize = 1;  ///< Of the row set that the cursor is on, which `next` steps over.
    RowSetFill m_fill;
    RowSet m_rowSet;

    WorkloadReplayContext m_workloadReplayContext;
    zemtc::string m_workloadReplayResultHash;
    bool m_hasWorkloadReplayResultHash = false;
};

/// Prints the name of a result set's cursor, its id and its address.
struct TraceResultSet {
    const ResultSet& resultSet;
};

zemtc::ostream& operator<<(zemtc::ostream& stream, TraceResultSet name);

}  // namespace Corvane
