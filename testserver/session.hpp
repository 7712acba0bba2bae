// What a client has on the server from its logon on. It knows nothing of sockets, and can outlive one.
#pragma once

#include "testserver/distribution.hpp"
#include "testserver/statements.hpp"

namespace testserver {

enum class Interruption { Cancel, Disconnect };

/// One thread uses a session at a time, and holds the lock of `use`. Any other may read the ids and the reattach token
/// in its record, attach a line, and interrupt it.
class Session : public std::enable_shared_from_this<Session> {
public:
    /// The session's way to a connection that serves it. There are two while it is reattached.
    struct Line {
        std::function<bool()> isAbandoned;  ///< Whether nobody waits for the running statement any more.
        std::function<void()> hangUp;       ///< For any thread.
    };

    /// `connection` is the number under which the journal keeps its record.
    Session(SessionRecord record, Shared& shared, const Line& line, std::size_t connection);

    SessionRecord& record() { return m_record; }
    Shared& shared() { return m_shared; }

    /// Returns false when the session has ended.
    bool attach(const Line& line);

    /// With its last line the session ends: it rolls back and lets go of the database, unless its work is prepared.
    void detach(const Line& line);

    /// Takes the session for a request that has come over this line.
    std::unique_lock<std::mutex> use(const Line& line);

    /// Ends the transactions of other sessions as the latest request demands. For a thread that holds no session's
    /// lock.
    void leadFollowers();

    /// The answer that waits for the client's report on a reattach.
    std::optional<Answer>& heldAnswer() { return m_heldAnswer; }

    /// Writes into a request that has just arrived which session and which SQL text it belongs to.
    void identify(Request& request);

    /// Complains about a wrong session id or packet count, and counts the request.
    void checkAddress(const Request& request, Findings& findings);

    /// Does the work, as far as the plan allows. Returns nothing for a message type that it doesn't know.
    std::optional<Reply> serve(const Work& work);

    /// Ends the running statement with error 139, or the connection.
    void interrupt(Interruption kind);

    // For statements while they run.

    /// Throws `SqlError` when it has rolled back instead.
    void commit();
    void rollback() { m_transaction.rollback(); }
    /// With `forWriting` it opens a write transaction, or throws `SqlError` when another one keeps the lock.
    Database& database(bool forWriting) {
        if (forWriting) {
            m_transaction.beginLockedWrite();
        }
        return m_database;
    }
    void setSchema(const std::string& name);

    /// Whether the request has been cancelled, or its client has gone.
    bool isInterrupted() const { return m_isCancelled || m_line->isAbandoned(); }

    /// Waits until the request is cancelled, its client has gone or the time limit is over, and throws `SqlError`.
    [[noreturn]] void block(bool heedsInterruptions = true);

private:
    std::optional<Reply> attempt(const Work& work);
    std::optional<Reply> dispatch(const Work& work);
    void takeAccompanyingParts(const Work& work);
    void finishTransaction(const Work& work, Reply& reply);
    void addSessionParts(Reply& reply);
    void follow(Fate fate);
    /// From now on the cookie opens no further session, if the options have one of the right type.
    void endCookie(const Options& options);
    void noteRecord();

    SessionRecord m_record;
    Shared& m_shared;
    const std::size_t m_connection;
    std::mutex m_useMutex;
    const Line* m_line;  // of the running request
    Database m_database;
    Transaction m_transaction;
    Statements m_statements;
    Distribution m_distribution;
    std::optional<Answer> m_heldAnswer;
    std::optional<std::int32_t> m_packetCount;  // of the latest request
    std::uint64_t m_sequence = 0;

    // Of the running request.
    std::uint64_t m_requestOrder = 0;
    bool m_mustRollBack = false;
    bool m_schemaWasSet = false;
    std::atomic<bool> m_isCancelled = false;

    std::mutex m_linesMutex;
    std::vector<const Line*> m_lines;
    std::atomic<bool> m_isDeaf = false;
};

}  // namespace testserver
