// The transaction of a session: what it has written, how it ends, and what the client is told of that.
#pragma once

#include "testserver/database.hpp"
#include "testserver/journal.hpp"

namespace testserver {

class Transaction {
public:
    /// `onEnd` hears of each commit and rollback.
    Transaction(Database& database, Journal& journal, std::function<void(Fate)> onEnd)
        : m_database(database), m_journal(journal), m_onEnd(std::move(onEnd)) {}

    /// Opens a write transaction for work that SQLite doesn't see.
    void beginWrite() { m_isWriting = true; }

    /// Opens a write transaction that holds the database's lock. Throws `SqlError` when another one keeps that.
    void beginLockedWrite();

    bool isWriting() const { return m_isWriting; }

    /// What this request has executed shares the transaction's fate in the journal.
    void include(RequestKey request) { m_requests.push_back(request); }

    /// A commit that fails rolls back, and throws `SqlError`.
    void commit();
    void rollback();

    /// Whether SQLite has rolled it back after an error. It ends with the next `rollback`.
    bool isLost() const { return m_holdsLock && !m_database.isInTransaction(); }

    /// How the latest request has ended a transaction, if it has.
    std::optional<Fate> ending() const { return m_ending; }

    /// The options of TRANSACTION FLAGS that are true after the latest request. Forgets its ending.
    std::vector<std::uint8_t> takeFlags();

private:
    void end(Fate fate);

    Database& m_database;
    Journal& m_journal;
    const std::function<void(Fate)> m_onEnd;
    bool m_isWriting = false;
    bool m_holdsLock = false;
    std::optional<Fate> m_ending;
    std::vector<RequestKey> m_requests;
};

}  // namespace testserver
