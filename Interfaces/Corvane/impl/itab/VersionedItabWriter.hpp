#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ServerObjectID.hpp"
#include "Interfaces/Corvane/impl/itab/ItabRecord.hpp"
#include "Interfaces/Corvane/impl/itab/ItabWriter.hpp"

namespace Corvane {

struct ReplyContents;

/// The writer of version 0.0. The first chunk goes with EXECUTE ITAB and the description of the table, all others with
/// INSERT NEXT ITAB to the same session. A failure before anything is sent changes nothing.
class VersionedItabWriter final : public ItabWriter {
public:
    /// `itab` is the application's, and is read at each `write`.
    VersionedItabWriter(PreparedStatement& statement, bool isLocalOperation, const CORVANE_TAVEC_ITAB* itab) noexcept;

    /// Returns false, with the error, unless the statement is prepared, and is one that can take a table.
    static bool checkStatement(PreparedStatement& statement);

    Corvane_Retcode write() override;
    void close() noexcept override { m_itab = nullptr; }

private:
    /// What a chunk does to the counts.
    struct Rows {
        std::uint32_t expected = 0;     ///< The counts that its reply must have.
        std::uint32_t accumulated = 0;  ///< The sum once it is sent.
    };

    Corvane_Retcode writeChunk();
    void traceWrite() const;
    bool checkSession();
    std::optional<Rows> prepareRequest(const ItabChunk& chunk);
    bool send(const ItabRecord& record, const ItabChunk& chunk, ReplyPacket& reply);
    bool createChunkMetadataPart(StatementRequest& request, const ItabRecord& record, const ItabChunk& chunk);
    bool takeRowCounts(const ReplyContents& reply, std::uint32_t expected);

    const CORVANE_TAVEC_ITAB* m_itab;  ///< Null after `close`.
    bool m_isLocalOperation;
    bool m_isFirstRequest = true;
    std::uint32_t m_accumulatedRows = 0;  ///< Of the chunks that were sent since a table was last completed.
    StatementID m_statementID;            ///< That of the first request, with its session.
};

}  // namespace Corvane
