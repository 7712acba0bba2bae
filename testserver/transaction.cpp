#include "testserver/transaction.hpp"

namespace testserver {

void Transaction::beginLockedWrite() {
    if (!m_holdsLock) {
        m_database.run("BEGIN IMMEDIATE");
        m_holdsLock = true;
    }
    m_isWriting = true;
}

void Transaction::commit() {
    try {
        if (m_holdsLock) {
            m_database.run("COMMIT");
        }
    } catch (const SqlError&) {
        rollback();
        throw;
    }
    end(Fate::Committed);
}

void Transaction::rollback() {
    if (m_database.isInTransaction()) {
        m_database.run("ROLLBACK");
    }
    end(Fate::RolledBack);
}

void Transaction::end(Fate fate) {
    m_isWriting = false;
    m_holdsLock = false;
    m_ending = fate;
    const auto settle = [fate](Fate& one) { one = one == Fate::Executed ? fate : one; };
    for (const RequestKey key : std::exchange(m_requests, {})) {
        m_journal.amend(key, [&](Request& request) {
            settle(request.fate);
            for (ParameterRow& row : request.rows) {
                settle(row.fate);
            }
        });
    }
    m_onEnd(fate);
}

std::vector<std::uint8_t> Transaction::takeFlags() {
    std::vector<std::uint8_t> flags;
    if (const std::optional<Fate> ending = std::exchange(m_ending, std::nullopt)) {
        flags.push_back(ending == Fate::Committed ? transactionFlag::committed : transactionFlag::rolledBack);
    }
    if (m_isWriting) {
        flags.push_back(transactionFlag::writing);
    }
    return flags;
}

}  // namespace testserver
