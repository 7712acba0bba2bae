// A statement that is prepared once and executed with bound values.
#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/lob/ParameterLOBs.hpp"
#include "Interfaces/Corvane/impl/statement/RowWriter.hpp"
#include "Interfaces/Corvane/impl/statement/Statement.hpp"

namespace Corvane {

class DataAtExecute;
class ItabReader;
class ItabWriter;
class OutputValues;
class ParameterMetaData;
class ResultSetMetaData;
class TableParameters;
struct BoundRow;

/// Parameter indexes count from 1, as `ParameterDescription` explains. Bindings and settings outlast a `prepare`.
class PreparedStatement final : public Statement {
public:
    /// The scale of a binding that has none.
    static constexpr std::int32_t NO_SCALE = 32767;

    /// Throws `zemtc::bad_alloc`.
    explicit PreparedStatement(Connection& connection);
    ~PreparedStatement() override;

    // ---- Preparing

    /// Forgets the last execution and the last text. Traces show `maskedSqlForTrace` in place of the text, unless it is
    /// null. After a failure the statement is unprepared.
    Corvane_Retcode prepare(const char* sql, long long length, Encoding encoding,
                            const char* maskedSqlForTrace = nullptr);

    /// Null unless the statement is prepared.
    ParameterMetaData* getParameterMetaData() const noexcept;
    /// Null also when it describes no columns.
    ResultSetMetaData* getResultSetMetaData() const noexcept;
    /// Returns CORVANE_NO_DATA_FOUND when there is no text.
    Corvane_Retcode getSQL(const char*& sql, Encoding& encoding) const noexcept;

    // ---- Binding. All but index and length is checked by the execution.

    /// The precision is not used.
    Corvane_Retcode bindParameter(std::uint32_t index, Corvane_HostType type, const void* data,
                                  long long* lengthIndicator, long long length, long long precision = 38,
                                  long long scale = NO_SCALE, bool terminate = true);
    /// `data` holds the addresses of the values. `isLastRowLob` becomes the binding's `defersData`.
    Corvane_Retcode bindParameterAddr(std::uint32_t index, Corvane_HostType type, const void* data,
                                      long long* lengthIndicator, long long length, bool terminate,
                                      bool isLastRowLob = false);
    /// 0 binds column-wise; any other number is the size of a row.
    Corvane_Retcode setBindingType(std::uint64_t rowSize) noexcept {
        m_bindingType = rowSize;
        return CORVANE_OK;
    }
    std::uint64_t getBindingType() const noexcept { return m_bindingType; }
    /// Returns null for a parameter that is not bound.
    const Parameter* findBinding(std::uint32_t index) const noexcept;
    /// Ends an execution that waits for data, without a word to the server, and releases the output values.
    Corvane_Retcode clearParameters(bool unbind, bool closeLOBs);

    /// Says how many rows the bindings of a table hold now. `index` is that of any of its columns.
    Corvane_Retcode setTableParameter(std::uint32_t index, long long rowCount, bool isLast, std::uint64_t rowSize);

    // ---- Executing

    using Statement::execute;
    /// Runs as many rows as the row array size says.
    Corvane_Retcode executeBatchSelector(std::uint32_t timeout);
    Corvane_Retcode executeBatch(std::uint32_t timeout) override { return executeBatchSelector(timeout); }
    bool isArrayExecution() const noexcept { return getRowArraySize() != 1 && m_executions == Executions::Any; }
    /// Runs a text that was prepared only to be routed: one row, and never again. Afterwards the description serves
    /// only what the execution has left, such as output parameters.
    Corvane_Retcode executeOnce(std::uint32_t timeout);
    /// Runs one row. With `onlyPutTableParameters` it goes on with an execution that waits for the rows of tables.
    Corvane_Retcode execute(bool onlyPutTableParameters, std::uint32_t timeout);

    // Data at execute, after CORVANE_NEED_DATA. A wrong index changes nothing; any other failure ends the execution.
    Corvane_Retcode nextParameter(std::int32_t& index, void*& address);
    Corvane_Retcode nextParameterByIndex(std::int32_t& index, void*& address);
    Corvane_Retcode putData(void* data, long long* lengthIndicator);

    void resetResults() noexcept override;

    ParameterLOBs& lobs() noexcept { return m_lobs; }
    ReadLOBHost* getGetvalHost() override { return &m_lobs; }
    WriteLOBHost* getPutvalHost() override { return &m_lobs; }

    // ---- Internal tables, in ../itab/PreparedStatementItab.cpp

    /// Replaces the writer or reader by a new one for `itab`, which may be null. Sends nothing but the end of a cursor.
    Corvane_Retcode executeItab(const CORVANE_TAVEC_ITAB* itab, bool isLocalOperation);
    // At most one of the two is not null.
    ItabWriter* getItabWriter() const noexcept { return m_itabWriter.get(); }
    ItabReader* getItabReader() const noexcept { return m_itabReader.get(); }

    // ---- Output

    /// Reads an output parameter of the last execution. After CORVANE_DATA_TRUNC the next call for the same one goes on
    /// after that piece, unless it gives a `startPosition` (from 1; 0 for none).
    Corvane_Retcode getObject(std::int32_t index, void* buffer, long long size, Corvane_HostType type,
                              long long* lengthIndicator, long long startPosition, bool terminate);
    /// Whether a bound output parameter was cut by the last execution.
    bool outputParametersTruncated() const noexcept { return m_outputTruncated; }
    bool hasWorkloadReplayOutputParameterHash() const noexcept { return !m_outputParameterHash.empty(); }
    const char* getWorkloadReplayOutputParameterHash() const noexcept { return m_outputParameterHash.c_str(); }

    // ---- For those who build EXECUTE requests. The statement is prepared.

    ParseInfo& parseInfo() const noexcept { return *m_parseInfo; }
    /// Returns a row (from 0) of the bindings, which is good until the next binding.
    BoundRow boundRow(std::uint32_t row) const noexcept;
    /// Returns the session for the partition of the first row, or else as `ParseInfo::selectPhysicalConnection` does.
    std::optional<std::int32_t> selectPhysicalConnection();
    /// Returns false, with the error, when an IN or INOUT parameter is not bound. To be called before any is read.
    bool checkInputsBound();
    /// Says how far the values of some bindings may reach. `isArray`: they are rows, one right after the other.
    void limitLengths(const ParameterDescription& parameters, std::uint32_t firstIndex, std::uint32_t count,
                      bool isArray) noexcept;
    /// Prepares the text on a further session. `connectionID` changes when that ends up on another one.
    bool reprepare(std::int32_t& connectionID, std::uint32_t timeout);
    /// Whether the last request was refused only because the descriptions are outdated. That may be said for each row.
    bool isOutdated() const noexcept;
    /// Renews the descriptions after the server has called them outdated in `reply`: from its parts, or else by a new
    /// PREPARE. The statement's errors stay as they are, unless that fails.
    bool updateParseInfo(const ReplyContents& reply, std::uint32_t timeout);

private:
    /// How often the prepared text may still be executed.
    enum class Executions : std::uint8_t { Any, One, None };

    friend class ArrayExecution;
    friend class DataAtExecute;
    friend class BatchStream;
    friend class StatementExecutionContext;
    friend class StreamDialogue;
    friend class VersionedItabReader;
    friend class VersionedItabWriter;

    bool needsSession(std::int32_t id) const noexcept override;
    bool isWaitingForData() const noexcept override;
    void unprepare() noexcept override;

    Corvane_Retcode prepareText();
    bool sendPrepare(ParseInfo& parseInfo, std::int32_t& connectionID, std::uint32_t timeout);
    Corvane_Retcode bind(std::uint32_t index, const Parameter& binding);

    bool isPrepared() const noexcept { return m_parseInfo && m_executions != Executions::None; }
    bool beginPreparedExecution(std::uint32_t rows, std::uint32_t timeout);
    /// Sees to it that no value goes out in clear, or under a key that is gone, after what this connection has done.
    bool refreshDescriptions(std::uint32_t timeout);
    Corvane_Retcode executeArray(std::uint32_t timeout);
    /// For an array, whose rows can have neither streams nor internal tables.
    bool checkKindsSupported();
    /// Whether no row binds a handle that can't be written.
    bool checkHandles(std::uint32_t rows);
    bool checkRow();
    Corvane_Retcode executeRow(std::uint32_t timeout);
    /// Large objects leave room for an internal table among the parameters, and `bytesBehind` for other parts.
    bool addRow(StatementRequest& request, std::uint32_t timeout, std::uint64_t bytesBehind = 0);
    /// Runs the beginning of an execution, and cleans up after its large objects.
    template <class Start>
    Corvane_Retcode startExecution(const Start& start);
    /// Runs a later step of an execution that waits for pieces, and ends that after a failure.
    template <class Step>
    Corvane_Retcode continueWithPieces(bool endsUnlessDataIsNeeded, const Step& step);
    bool checkWaitingForPieces();
    Corvane_Retcode takeReplyAfterLOBs(const ReplyPacket& reply, std::uint64_t transactionCountBefore);
    Corvane_Retcode continueTables(ReplyPacket& reply, std::uint64_t transactionCountBefore, std::uint32_t timeout);
    std::uint64_t sendTableRows(ReplyPacket& reply, std::uint32_t timeout);
    Corvane_Retcode putTableParameters(std::uint32_t timeout);
    Corvane_Retcode takeRowReply(const ReplyContents& reply, std::uint64_t transactionCountBefore);
    Corvane_Retcode takeOutput(const ReplyContents& reply);
    TableParameters& tables();

    bool createItabWriterOrReader(const CORVANE_TAVEC_ITAB* itab, bool isLocalOperation);
    void closeItabs() noexcept;
    /// Answers the server's requests for streams, until `reply` is the execution's own.
    void handleTavecStreams(ReplyPacket& reply, std::uint32_t timeout);
    /// Adds the parts of the input that is bound to an internal table, if there is one.
    bool addItabParameter(StatementRequest& request);
    std::uint64_t getItabParameterSize();
    bool findTavecItabParameter(std::uint32_t& index);
    bool writeItabParameter(StatementRequest& request, std::uint32_t index);

    zemtc::vector<Parameter> m_bindings;  ///< By index, from 1; the gaps are unbound.
    std::uint64_t m_bindingType = 0;
    Executions m_executions = Executions::Any;
    RowWriter m_rowWriter{*this};
    ParameterLOBs m_lobs{*this};
    zemtc::auto_ptr<DataAtExecute> m_pieces;  ///< While an execution waits for them.

    // The next two are made when they are first needed.
    zemtc::auto_ptr<TableParameters> m_tables;
    zemtc::auto_ptr<OutputValues> m_output;
    bool m_outputTruncated = false;
    zemtc::string m_outputParameterHash;

    zemtc::auto_ptr<ItabWriter> m_itabWriter;
    zemtc::auto_ptr<ItabReader> m_itabReader;
};

}  // namespace Corvane
