#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/connection/packets/WorkloadReplayContext.hpp"
#include "Interfaces/Corvane/impl/itab/ItabReader.hpp"
#include "Interfaces/Corvane/impl/itab/ItabRecord.hpp"
#include "Interfaces/Corvane/impl/settings/ConnectionSettings.hpp"

namespace Corvane {

struct ReplyContents;

/// The reader of version 0.0. The first chunk comes with the reply to EXECUTE ITAB, all others with those to FETCH NEXT
/// ITAB. No chunk is delivered twice, and none after one that was lost.
class VersionedItabReader final : public ItabReader {
public:
    /// `itab` is the application's, and is read at each `read`.
    VersionedItabReader(PreparedStatement& statement, bool isLocalOperation, const CORVANE_TAVEC_ITAB* itab);

    /// Returns false, with the error, unless the prepared query is one that can deliver a table.
    static bool checkStatement(PreparedStatement& statement);

    Corvane_Retcode read(std::uint32_t maxFetchSize) override;
    void close() noexcept override;

    const char* getWorkloadReplayResultHash() const noexcept override { return m_resultHash.c_str(); }
    bool hasWorkloadReplayResultHash() const noexcept override { return m_hasResultHash; }
    void clearWorkloadReplayResultHash() noexcept override;
    WorkloadReplayContext& getWorkloadReplayContext() noexcept override { return m_replayContext; }

private:
    using Part = Communication::Protocol::Part;

    enum class State : std::uint8_t {
        NotExecuted,  ///< Also after a first `read` that has failed.
        MoreChunks,
        Finished,
        ChunkLost,
    };

    /// The parts of a reply that are about its chunk.
    struct ChunkParts {
        Part chunk;
        std::uint32_t chunkCount = 0;
        Communication::Protocol::JxrReplyMetadata metadata;
    };

    Corvane_Retcode readChunk(std::uint32_t maxFetchSize);
    Corvane_Retcode internalExecute(const ItabRecord& record, std::uint32_t maxFetchSize);
    bool addExecuteParts(StatementRequest& request, const StatementID& id, const ItabRecord& record);
    Corvane_Retcode takeFirstReply(const ReplyContents& reply, const ItabRecord& record,
                                   std::uint64_t transactionCountBefore);
    Corvane_Retcode fetchNextChunk(const ItabRecord& record, std::uint32_t maxFetchSize);
    void traceFetchSize(zemtc::ostream* stream, std::uint32_t maxFetchSize) const;
    Corvane_Retcode conclude(Corvane_Retcode result);

    void takeCursor(const ReplyContents& reply);
    void closeCursor(Error& errors) noexcept;

    Corvane_Retcode parseResult(const ReplyContents& reply, const ItabRecord& record,
                                std::uint64_t transactionCountBefore);
    Corvane_Retcode handleReplySegment(const ReplyContents& reply, const ItabRecord& record);
    ChunkParts takeParts(const ReplyContents& reply);
    void takeResultSetOptions(const Part& part);
    void takeResultHashes(const Part& part);
    std::optional<bool> readLastChunkFlag(const Communication::Protocol::JxrReplyMetadata& metadata);
    bool expand(const Part& part, const ItabRecord& record, ItabChunk& chunk);
    static void traceLayout(zemtc::ostream& stream, const Part& part, const ItabRecord& record, const ItabChunk& chunk);
    Corvane_Retcode returnFromHandleReplySegment(bool isLast, bool isEmpty) noexcept;

    const CORVANE_TAVEC_ITAB* m_itab;  ///< Null after `close`.
    bool m_isLocalOperation;
    State m_state = State::NotExecuted;

    ResultSetID m_resultSetID;  ///< Null unless the server has a cursor open for this reader.
    CursorHoldability m_holdability{};
    std::uint64_t m_transactionCount = 0;  ///< When it was opened.

    bool m_hasResultHash = false;
    zemtc::string m_resultHash;
    WorkloadReplayContext m_replayContext;
};

}  // namespace Corvane
