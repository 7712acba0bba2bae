// A statement that runs SQL texts directly. README.md tells how the classes of this folder work together.
#pragma once

#include <cstdint>

#include "Interfaces/Corvane/Text/EncodedString.hpp"
#include "Interfaces/Corvane/impl/connection/WriteRecord.hpp"
#include "Interfaces/Corvane/impl/connection/item/ConnectionItem.hpp"
#include "Interfaces/Corvane/impl/runtime/Profile.hpp"
#include "Interfaces/Corvane/impl/statement/PrintLines.hpp"
#include "Interfaces/Corvane/impl/statement/Results.hpp"
#include "Interfaces/Corvane/impl/statement/RowOutcomes.hpp"
#include "Interfaces/Corvane/impl/statement/SqlText.hpp"
#include "protocol/Numbers.hpp"
#include "zemt/shared_ptr.hpp"

namespace Corvane {

class Attempts;
class ParseInfo;
class WorkloadReplayContext;

using StatementProfile = ProfileCounters;

/// Made and destroyed by its connection, and used under that one's lock. Operations that return a `Corvane_Retcode`
/// throw nothing, and report to the statement's diagnostics. Lengths are bytes or CORVANE_NTS. A `timeout` is the
/// milliseconds that each reply may take, 0 for the connection's.
class Statement : public ConnectionItem, public ProfileListLinks {
public:
    using Encoding = Corvane_StringEncodingType::Encoding;
    using FunctionCode = Communication::Protocol::FunctionCodeEnum;
    using ResultSetType = Corvane_Statement::ResultSetType;
    using ConcurrencyType = Corvane_Statement::ConcurrencyType;
    using HoldabilityType = Corvane_Statement::HoldabilityType;
    using IterationMode = Corvane_Statement::MultipleResultSetIterationMode;

    /// The application's source position, which goes with every execution.
    struct CommandInfo {
        zemtc::string text;  ///< Empty for none.
        std::int32_t number = 0;
    };

    /// Throws `zemtc::bad_alloc`.
    explicit Statement(Connection& connection);
    /// Closes the cursors.
    ~Statement() override;

    Connection& connection() const noexcept { return *m_connection; }

    // ---- Executing

    /// Runs a text. With `sendDuringReconnect` it neither reconnects nor repeats. Traces show `maskedSqlForTrace` in
    /// place of the text, unless it is null. `recycle` and the third flag have no effect.
    Corvane_Retcode execute(const char* sql, long long length, Encoding encoding, bool recycle = true,
                            bool sendDuringReconnect = false, bool /*unused*/ = false, std::uint32_t timeout = 0,
                            const char* maskedSqlForTrace = nullptr);

    /// Checks a text and keeps it for `executeTextBatch`.
    Corvane_Retcode addBatch(const char* sql, long long length, Encoding encoding);
    void clearBatch() noexcept { m_batch.clear(); }
    /// Runs the kept texts up to the first that fails, with a status for each, and forgets them in any case.
    Corvane_Retcode executeTextBatch(std::uint32_t timeout);
    /// The same; a prepared statement runs its bound rows instead.
    virtual Corvane_Retcode executeBatch(std::uint32_t timeout) { return executeTextBatch(timeout); }

    /// Closes and destroys the result sets, and forgets all else of the last execution but its statuses.
    virtual void resetResults() noexcept;

    // ---- What the last execution has left

    /// Null when there is no current one.
    ResultSet* getResultSet() const noexcept { return m_results.current(); }
    Corvane_Retcode getMoreResults(IterationMode mode, bool useColumnBindings);
    bool hasNextResult() const noexcept { return m_results.hasNext(); }

    /// Returns 0, with an error, when the session was lost since.
    std::int64_t getRowsAffected() const;
    static constexpr bool isDeferredRowsAffected() noexcept { return false; }
    /// One entry for each row or text; null before the first execution.
    const std::int32_t* getRowStatus() const noexcept { return m_outcomes.statuses(); }

    /// Converts the next line that a procedure has printed; see `PrintLines::read`.
    Corvane_Retcode getPrintLine(Corvane_HostType type, void* buffer, long long* lengthIndicator, long long size,
                                 bool terminate);
    /// Copies the name of the table of the first column; it is empty when there is no column.
    Corvane_Retcode getTableName(char* buffer, Encoding encoding, long long size, long long* length) const;
    /// Not supported: always fails.
    Corvane_Retcode getLastInsertedKey(std::int32_t index, Corvane_HostType type, void* buffer,
                                       long long* lengthIndicator, long long size, bool terminate);

    /// That of the last successful execution, or else of the prepared text.
    FunctionCode getFunctionCode() const noexcept;
    /// Whether the last execution has given a result with columns, or the prepared text describes some.
    bool isQuery() const noexcept { return firstColumns() != nullptr; }
    static constexpr bool isInUseForSQLStatistics() noexcept { return false; }

    /// Empty unless the statement is prepared.
    zemtc::shared_ptr<ParseInfo> getParseInfo() const noexcept;
    /// The connection's.
    WorkloadReplayContext& getWorkloadReplayContext() const noexcept;

    // ---- The text

    /// That of the last `execute` or `prepare`, as traces may show it.
    const EncodedString& getTraceSQL() const noexcept { return m_text.forTrace(); }
    /// The 32 digits of its hash. Empty unless the property "statementHash" or a trace filter asks for hashes.
    const char* getStatementHashDirect() const noexcept { return m_text.hash().c_str(); }
    /// Returns CORVANE_NO_DATA_FOUND when it is empty.
    Corvane_Retcode getStatementHash(char* buffer, long long size, Encoding encoding, bool terminate,
                                     long long* length) const;

    // ---- Settings. A number that is not in its enumeration changes nothing.

    void setResultSetType(ResultSetType type) noexcept;
    ResultSetType getResultSetType() const noexcept { return m_resultSetType; }
    /// What results get: the scrollable types count only when the server has agreed to them.
    ResultSetType getEffectiveResultSetType() const noexcept;
    void setResultSetConcurrencyType(ConcurrencyType type) noexcept;
    ConcurrencyType getResultSetConcurrencyType() const noexcept { return m_concurrency; }
    void setResultSetHoldability(HoldabilityType holdability) noexcept;
    HoldabilityType getResultSetHoldability() const noexcept { return m_holdability; }

    /// 0 is no limit.
    void setMaxRows(std::uint32_t rows) noexcept { m_maxRows = rows; }
    std::uint32_t getMaxRows() const noexcept { return m_maxRows; }
    /// The rows of the bound arrays that an execution takes: 1 to 4294967295.
    Corvane_Retcode setRowArraySize(long long rows);
    std::uint32_t getRowArraySize() const noexcept { return m_rowArraySize; }

    void setQueryTimeout(std::uint32_t seconds) noexcept { m_queryTimeout = seconds; }
    /// Returns 0 when the server doesn't support it.
    std::uint32_t getEffectiveQueryTimeout() const noexcept;
    /// Less than `PacketSize::SMALLEST` counts as that.
    void setPacketSize(std::int32_t bytes) noexcept;
    /// 0 stands for the connection's.
    std::uint32_t getPacketSize() const noexcept { return m_packetSize; }

    /// A failure is left in the diagnostics.
    void setCursorName(const char* name, long long length, Encoding encoding);
    const EncodedString& getCursorName() const noexcept { return m_cursorName; }
    Corvane_Retcode getCursorName(char* buffer, Encoding encoding, long long size, long long* length) const;
    /// Returns CORVANE_NO_DATA_FOUND when there is none.
    Corvane_Retcode getCursorName(const char*& name, Encoding& encoding) const noexcept;

    /// An empty text removes the information.
    Corvane_Retcode setCommandInfo(const char* text, long long length, std::int32_t number);
    const CommandInfo& getCommandInfo() const noexcept { return m_commandInfo; }

    /// Makes it one of the client's own: it converts with the default settings, passes cache and routing by, and
    /// repeats nothing after a lost session.
    void setInternal() noexcept { m_isInternal = true; }
    bool isInternal() const noexcept { return m_isInternal; }

    // ---- For the connection, the result sets and the requests

    /// Also does `noteTransactionCount`.
    void observe(ReplyPacket& reply) override;
    /// Remembers how many transactions had ended when the statement's last request was answered.
    void noteTransactionCount() noexcept;
    std::uint64_t getTransactionCount() const noexcept { return m_transactionCount; }

    /// Whether the session still has a cursor or an unfinished execution of the statement.
    virtual bool needsSession(std::int32_t id) const noexcept { return m_results.needSession(id); }
    /// Does nothing: cursors learn of a rollback from the transaction count, or from the server.
    static void onRollback() noexcept {}
    /// Has a prepared statement forget where its tables lie.
    void clearLocation() noexcept;

    /// The last check before an execution. Returns false, with the error, when the application has to hear of lost work
    /// first.
    bool checkForLostWrites();
    /// The note that it has taken.
    const WriteRecord::Note& writeNote() const noexcept { return m_writeNote; }

    StatementProfile& profile() noexcept { return m_profile; }
    /// Moves the statement's counts into `sums`. From any thread.
    void submitCounters(ProfileCounters& sums) noexcept { m_profile.submitTo(sums); }

protected:
    /// Whether an execution has answered CORVANE_NEED_DATA, and goes on with the next data.
    virtual bool isWaitingForData() const noexcept { return false; }
    /// Lets go of the prepared text, if there is one.
    virtual void unprepare() noexcept;

    /// Forgets the last execution, and gives each row the status "failed". Returns false, with the error, while an
    /// execution is waiting for data, and leaves that one as it is.
    bool beginExecution(std::uint32_t rows);
    /// Returns false, with the error, when the statement's settings or the transaction forbid executing.
    bool checkMayExecute();
    /// Takes back what the rows from `firstRow` on have reported, if their transaction was lost since
    /// `checkMayExecute`.
    void revokeLostRows(std::uint32_t firstRow = 0) noexcept;
    /// Replaces `m_text`, as `SqlText::set` does.
    bool setText(const char* sql, long long length, Encoding encoding, const char* masked);
    void calculateStatementHash();

    /// Takes the function code and the routing of a reply without an error. `transactionCountBefore` is the
    /// connection's when the request was sent.
    void takeSuccess(const ReplyContents& reply, std::uint64_t transactionCountBefore);
    /// Takes all but the output parameters of the reply to a request of one row, whose errors the statement has.
    /// Returns whether the request has succeeded.
    bool takeSingleReply(const ReplyContents& reply, std::uint32_t row, std::uint64_t transactionCountBefore);
    /// Does the work on keys that a reply without an error leaves to the client, if any. Returns false, with the error,
    /// when that fails: the statement has then not had its effect.
    bool handleSQLReplyOptions(const ReplyContents& reply);
    /// Returns the result of an execution, from its diagnostics and from the worst `result` of its other steps.
    Corvane_Retcode concludeExecution(Corvane_Retcode result);

    void traceCommand(const char* title) const;
    void traceOutcome() const;

    SqlText m_text;
    zemtc::shared_ptr<ParseInfo> m_parseInfo;  ///< Only a `PreparedStatement` ever has one.
    RowOutcomes m_outcomes{*this};
    Results m_results{*this};
    PrintLines m_printLines;

private:
    /// Sends `m_text`. The reply is empty when none has come.
    void sendText(Attempts& attempts, ReplyPacket& reply);
    bool runBatchText(const SqlText& text, std::uint32_t row, std::uint32_t& firstOfTransaction, std::uint32_t timeout);
    const ColumnDescription* firstColumns() const noexcept;

    ResultSetType m_resultSetType = Corvane_Statement::FORWARD_ONLY;
    ConcurrencyType m_concurrency = Corvane_Statement::CONCUR_READ_ONLY;
    HoldabilityType m_holdability;
    std::uint32_t m_maxRows = 0;
    std::uint32_t m_rowArraySize = 1;
    std::uint32_t m_queryTimeout = 0;
    std::uint32_t m_packetSize = 0;
    bool m_isInternal = false;
    WriteRecord::Note m_writeNote;
    EncodedString m_cursorName;
    CommandInfo m_commandInfo;

    zemtc::vector<SqlText> m_batch;
    FunctionCode m_functionCode = FunctionCode::NIL;
    std::uint64_t m_transactionCount = 0;
    StatementProfile m_profile;
};

}  // namespace Corvane
