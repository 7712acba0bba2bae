#pragma once

#include <cstdint>
#include <optional>

#include "Interfaces/Corvane/impl/statement/StatementRequest.hpp"

namespace Corvane {

class Connection;
class ParseInfo;
class PreparedStatement;
class SqlText;

/// Gets one request of a statement to a server: chooses the session, has the request built, sends it, and tries again
/// when the failure is known to have left nothing behind. Errors go to the statement; those that a later attempt has
/// made good become warnings or are dropped.
class Attempts {
public:
    static constexpr int MAX_ATTEMPTS = 4;

    enum class Kind : std::uint8_t {
        Direct,
        Prepare,
        Row,        ///< EXECUTE of a single row.
        Packet,     ///< EXECUTE of rows of an array.
        ItabWrite,  ///< EXECUTE ITAB with the first chunk of an internal table.
        ItabRead,   ///< EXECUTE ITAB of a query.

        // These go on with an execution. They need `stayOn`, and are never repeated.
        TableRows,  ///< Further rows of table parameters.
        NextItabWrite,
        NextItabRead,
        StreamAnswer,
        StreamAbort,  ///< An answer whose errors nobody is told.
    };

    /// For a direct execution. With `sendDuringReconnect` it is never repeated.
    Attempts(Statement& statement, const SqlText& text, bool sendDuringReconnect, std::uint32_t timeout) noexcept;
    /// For the other kinds. Unless it is being prepared for the first time, `parseInfo` is the statement's.
    Attempts(Kind kind, PreparedStatement& statement, ParseInfo& parseInfo, std::uint32_t timeout) noexcept;

    /// Takes this session instead of choosing one. `Connection::PRIMARY_SESSION` undoes that.
    void stayOn(std::int32_t connectionID) noexcept { m_fixedID = connectionID; }
    /// The same for the session of an earlier request, after which the application may have ended the transaction:
    /// it joins the one that is open now. Returns false with the error. Throws as `Transaction` does.
    bool returnTo(std::int32_t connectionID);
    /// Takes this size instead of the statement's.
    void setPacketSize(std::uint32_t bytes) noexcept { m_packetSize = bytes; }
    /// For a request that goes on with what an earlier one has begun on its session.
    void forbidRepeatAfterLoss() noexcept { m_repeatsAfterLoss = false; }

    /// `build(request)` adds the caller's parts, for each attempt anew. When it returns false nothing is sent. Returns
    /// whether the last attempt was sent; `reply` is empty unless a sound one has come. The statement's errors tell how
    /// the request went.
    template <class Build>
    bool run(ReplyPacket& reply, Build&& build) {
        do {
            reply.release();
            StatementRequest request(m_statement);
            if (!choose() || !begin(request) || !build(request)) {
                return false;
            }
            send(request, reply);
        } while (prepareRepeat(reply));
        return true;
    }

    /// The two halves of a single attempt, for a request that stays open between calls of the application. The first
    /// returns false with the error.
    bool open(StatementRequest& request) { return choose() && begin(request); }
    void sendOnce(StatementRequest& request, ReplyPacket& reply) {
        send(request, reply);
        m_attempt = MAX_ATTEMPTS;
        prepareRepeat(reply);  // an outdated description is renewed all the same
    }

    // Of the current attempt, and afterwards of the last.
    std::int32_t connectionID() const noexcept { return m_connectionID; }
    /// For an EXECUTE: the statement's id on that session.
    const StatementID& statementID() const noexcept { return m_statementID; }
    /// Whether the statement had to be prepared there first.
    bool hasReprepared() const noexcept { return m_hasReprepared; }
    /// The connection's, when the request was sent.
    std::uint64_t transactionCountBefore() const noexcept { return m_transactionCountBefore; }
    /// Whether the request has failed and has taken earlier writes with it.
    bool hasLostWrites() const noexcept { return m_hasLostWrites; }
    /// Whether the request has failed in the last attempt that there may be.
    bool isExhausted() const noexcept;

private:
    bool isContinuation() const noexcept;
    bool choose();
    std::optional<std::int32_t> selectSession();
    std::optional<std::int32_t> selectByRouting();
    bool findStatementID();
    bool begin(StatementRequest& request);
    ExecutionFlags flags() const noexcept;
    void send(StatementRequest& request, ReplyPacket& reply);

    bool prepareRepeat(const ReplyPacket& reply);
    bool fallBackToPrimary();
    bool renewDescription(const ReplyPacket& reply, bool mayRepeat);
    bool reroute(const ReplyPacket& reply);

    Kind m_kind;
    Statement& m_statement;
    Connection& m_connection;
    PreparedStatement* m_prepared = nullptr;  ///< The next two are null for a direct execution.
    ParseInfo* m_parseInfo = nullptr;
    std::uint32_t m_timeout;
    std::uint32_t m_packetSize = 0;
    std::uint8_t m_forcedSite;
    bool m_isMasked;
    bool m_sendDuringReconnect = false;
    bool m_repeatsAfterLoss;

    int m_attempt = 0;
    std::int32_t m_fixedID = 0;  ///< 0 while the session is to be chosen.
    std::int32_t m_connectionID = 0;
    StatementID m_statementID;
    bool m_hasReprepared = false;
    bool m_hasLostWrites = false;
    bool m_mayBeRepeated = false;  ///< As the request says that was sent last.
    std::uint64_t m_transactionCountBefore = 0;
};

}  // namespace Corvane
