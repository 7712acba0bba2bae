#pragma once

#include <cstdint>

#include "Interfaces/Corvane/impl/connection/packets/ReplyPacket.hpp"
#include "Interfaces/Corvane/impl/lob/values/WriteLOBHost.hpp"

namespace Corvane {

class Statement;
struct Parameter;
struct ReplyContents;

namespace Conversion {
class Translator;
}

/// Gets the write-LOBs of a statement to the server: first after the rows of an EXECUTE request, then in WRITELOB
/// requests to the session that has named them. None of those is ever repeated. Errors go to the statement, and an
/// operation that returns false has left one.
class LOBUpload {
public:
    using ParametersPart = Communication::Protocol::ParametersPart;
    using WriteLOB = Conversion::WriteLOB;

    LOBUpload(Statement& statement, WriteLOBHost& host) noexcept : m_statement(statement), m_host(host) {}

    // ---- The EXECUTE request

    /// Begins an attempt at the rows from `firstRow` (from 1) on, and forgets what an earlier one has made of them.
    /// `timeout` is that of the execution.
    void beginRequest(std::int64_t firstRow, std::uint32_t timeout) noexcept;
    /// The bytes that the rows of the request must leave free.
    std::uint32_t getRowReserve() const noexcept;
    /// Puts what fits of the bound data after the rows. `bytesBehind` are needed for further parts.
    bool handleLOBsForExecute(ParametersPart& part, std::uint64_t bytesBehind = 0);
    /// The same for the values before the parameter `limit`, which is about to come in pieces. They must fit.
    bool handleLOBsWithDataFromBindBuffer(ParametersPart& part, std::uint32_t limit);
    /// Gives each unfinished value of the request its locator.
    bool setWriteLOBIdsFromReply(const ReplyContents& reply);

    // ---- WRITELOB requests

    /// Sends the rest of the bound data of the last EXECUTE request.
    bool sendBoundData();
    /// Sends what is left of the current piece of a value, and with `closeAtEnd` ends and frees the value.
    bool sendPiece(WriteLOB& writeLOB, bool closeAtEnd);
    /// Sends a piece of data at execute. Returns CORVANE_NO_DATA_FOUND for an empty one.
    Corvane_Retcode putData(WriteLOB& writeLOB, const Conversion::Translator& translator, const Parameter& binding,
                            const void* data, const long long* indicator);
    /// Returns false when a transaction has ended since the values were begun.
    bool checkTransaction();

    /// The reply to the last WRITELOB request since `beginRequest`; else empty. The next request releases it.
    ReplyPacket& lastReply() noexcept { return m_reply; }

    /// Frees all write-LOBs. Under auto-commit nobody else would end a transaction that waits for one of them, so it is
    /// rolled back then. Leaves the statement's diagnostics alone.
    void giveUp() noexcept;

private:
    bool joinTransaction(std::int32_t session);
    /// The WRITELOB loop. `fill(part)` returns CORVANE_DATA_TRUNC while it wants another request.
    template <class Fill>
    Corvane_Retcode send(std::int32_t connectionID, const Fill& fill);
    template <class Fill>
    Corvane_Retcode sendForValue(WriteLOB& writeLOB, const Fill& fill);
    WriteLOBHost::WriteLOBs::iterator firstOfRequest() noexcept;
    std::uint32_t getDataReserve() const noexcept;
    void freeFinished() noexcept;
    void beginWaiting(std::int32_t session);
    void endWaiting(bool isStored) noexcept;

    Statement& m_statement;
    WriteLOBHost& m_host;
    ReplyPacket m_reply;

    // Of the last EXECUTE request.
    std::int64_t m_firstRow = 1;
    std::uint32_t m_timeout = 0;
    std::uint64_t m_transactionCount = 0;
    bool m_wasAutoCommit = false;

    std::int32_t m_waitingSession = 0;  ///< The one that waits for the rest of a value; 0 for none.
    bool m_hasRequestFailed = false;    ///< In the last run of the loop.
};

}  // namespace Corvane
