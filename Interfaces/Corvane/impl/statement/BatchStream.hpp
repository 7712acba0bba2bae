#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "Interfaces/Corvane/impl/statement/RowWriter.hpp"
#include "Interfaces/Corvane/impl/statement/StatementRequest.hpp"

namespace Corvane {

class RowOutcomes;
struct ReplyContents;

/// The share of one session in a split batch: it converts rows straight into a packet, sends that, and takes the reply
/// into the statement's `RowOutcomes`. It never repeats a request. Rows count from 0, in the whole batch.
///
/// Errors go to the statement. Any operation may throw, but only after the counts of a reply have been taken.
class BatchStream {
public:
    /// What a reply means for the batch.
    enum class Verdict : std::uint8_t {
        GoOn,     ///< Each row of the packet has its outcome.
        Stop,     ///< Likewise, and nothing more may be sent.
        Restart,  ///< No row was executed or has an outcome, and the statement has a new description.
    };

    /// The id 0 stands for a primary session that is lost. `executesLocally` tells the server not to pass rows on.
    BatchStream(PreparedStatement& statement, std::int32_t connectionID, bool executesLocally,
                std::uint32_t timeout) noexcept;

    /// Returns CORVANE_OK when the row is in the packet, and CORVANE_BUFFER_FULL when that has to be sent first, which
    /// an empty one never has. CORVANE_OVERFLOW and CORVANE_NOT_OK come with the error.
    Corvane_Retcode putRow(std::uint32_t row);
    /// Marks the packet as the stream's last.
    void finish();
    /// Sends a packet that has rows. After false the error is to go to the first of them.
    bool send();
    /// `mayRestart` allows the verdict `Restart`.
    Verdict receive(bool mayRestart);
    /// Lets go of the packet, sent or not.
    void resetPackets() noexcept;

    std::int32_t connectionID() const noexcept { return m_connectionID; }
    /// The rows of the packet, in their order.
    std::span<const std::uint32_t> rows() const noexcept { return {m_rows.data(), m_rows.size()}; }
    /// The rows of all its packets.
    std::uint64_t rowCount() const noexcept { return m_rowCount; }

private:
    bool initializeRequest();
    bool findStatementID(StatementID& id, bool& hasReprepared);
    bool checkParameters();
    ExecutionFlags flags() const noexcept;
    bool isRolledBack(const ReplyContents& reply, Corvane_Retcode result) const noexcept;
    bool isRefusedAsOutdated(const ReplyContents& reply) const noexcept;
    bool takeOutcomes(const ReplyContents& reply, Corvane_Retcode result);
    void takeRest(const ReplyContents& reply, bool hasError);

    PreparedStatement& m_statement;
    Connection& m_connection;
    std::int32_t m_connectionID;  ///< Not the session: any reply may close that.
    bool m_executesLocally;
    std::uint32_t m_timeout;
    std::uint64_t m_rowCount = 0;
    bool m_isFirstRequest = true;

    // The packet at hand.
    std::optional<StatementRequest> m_request;
    Communication::Protocol::ParametersPart m_part;  ///< A null view unless it is being filled.
    RowWriter m_writer;                              ///< With the description that belongs to its statement id.
    zemtc::vector<std::uint32_t> m_rows;
    std::uint32_t m_rowLimit = 0;
    std::uint64_t m_transactionCountBefore = 0;
};

}  // namespace Corvane
