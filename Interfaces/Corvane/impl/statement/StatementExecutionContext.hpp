#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/connection/packets/WorkloadReplayContext.hpp"
#include "Interfaces/Corvane/impl/statement/BatchStream.hpp"
#include "Interfaces/Corvane/impl/support/RoutingTarget.hpp"
#include "zemt/map.hpp"

namespace Corvane {

/// One execution of a batch that is split over the sessions of its partitions, with a `BatchStream` for each. The
/// streams take turns: a packet is sent when it is full, and its reply is read at once.
///
/// A row is sent at most once, unless the server has said that it was not executed, and its status and its error are
/// its own. Rows keep their order within one session only. They count from 0.
class StatementExecutionContext {
public:
    /// Returns whether the arrays of a prepared statement are executed in this way.
    static bool splits(const PreparedStatement& statement) noexcept;

    /// The statement has begun an execution of its row array size.
    StatementExecutionContext(PreparedStatement& statement, std::uint32_t timeout) noexcept;

    /// Leaves a status for each row, and an error for each that was not executed. Doesn't throw.
    Corvane_Retcode processData();

private:
    using Target = SiteTypeReplicaRoleVolumeID;
    using Verdict = BatchStream::Verdict;

    enum class Mode : std::uint8_t { SingleHost, RoundRobin, PerTarget };

    void runPasses();
    Verdict runPass();
    Verdict placeRow();
    Verdict flush(BatchStream& stream);
    void noteHolder(const BatchStream& stream) noexcept;
    void revokeLostRows() noexcept;
    bool checkParameterBinding();
    bool checkTransaction();
    Corvane_Retcode finalizeBatchErrorProcessing();

    bool initializeBatchStreams();
    void createSingleHostBatchStream();
    void createRoundRobinBatchStreams();
    BatchStream& addBatchStream(std::int32_t connectionID);
    void resetBatchStreams();

    BatchStream* getStreamForRow();
    BatchStream* getStreamForTarget();
    BatchStream* openStream(const Target& target);
    BatchStream& getStreamInTurn() noexcept;
    BatchStream& endTurn() noexcept;
    void updateChunkLength(std::size_t rowsOfPacket) noexcept;

    PreparedStatement& m_statement;
    Connection& m_connection;
    RowOutcomes& m_outcomes;
    std::uint32_t m_timeout;
    std::uint32_t m_rowArraySize;

    zemtc::vector<std::uint8_t> m_isSettled;  ///< For each row: it has its outcome, and is never placed again.
    /// Under auto-commit, for each row: the session that has run it and not committed it, since it waits for the rest
    /// of a large object; else 0.
    zemtc::vector<std::int32_t> m_holderOfRow;
    std::uint32_t m_currentRow = 0;  ///< It takes the error that stops the batch between two packets.
    bool m_mayRestart = true;
    std::uint32_t m_packetsOfPass = 0;
    /// The transaction count of the write transaction in which the batch runs, from when there is one.
    std::optional<std::uint64_t> m_writeTransaction;
    WorkloadReplayContext m_replayTotal;

    Mode m_streamMode = Mode::SingleHost;
    zemtc::vector<zemtc::auto_ptr<BatchStream>> m_streams;  ///< In the order in which they were made.
    zemtc::map<Target, BatchStream*> m_streamsByTarget;     ///< Also for the targets that have fallen back.

    // Whose turn it is, in round robin and for the rows without a route.
    std::size_t m_nextStreamIndex = 0;
    std::uint64_t m_rowsOnCurrentStream = 0;
    std::uint64_t m_rowLimitPerStream = 0;
    std::uint64_t m_chunkLength = 1;  ///< The rows of a turn, less one: the average of `m_chunkSamples` packets.
    std::uint64_t m_chunkSamples = 0;
};

}  // namespace Corvane
