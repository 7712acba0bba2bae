#include "Interfaces/Corvane/impl/CSE/TransactionScope.hpp"

#include <algorithm>

namespace Corvane::ClientEncryption {

TransactionScope::TransactionScope(OperationState& state)
    : m_state(state),
      m_connection(state.connection),
      m_witness(state),
      m_hadAutoCommit(m_connection.settings().autocommit),
      m_hadDDLAutoCommit(m_connection.settings().ddlAutocommit),
      m_formerIsolationLevel(m_connection.settings().isolationLevel),
      m_keyIdTable(m_connection.getAllocator()) {
    state.sessionWitness = m_witness.exists() ? &m_witness.get() : nullptr;
}

bool TransactionScope::check(Corvane_Retcode result) {
    if (!succeeded(result)) {
        m_state.causes.add(m_connection.error());
    }
    return succeeded(result) && m_state.checkSession();
}

// ---- Modes and transactions

bool TransactionScope::setIsolationLevel(std::int32_t level) {
    m_hasChangedIsolationLevel = true;
    m_connection.resetDiagnostics();
    return m_state.checkSession() &&
           check(m_connection.setTransactionIsolationOnThePrimaryConnection(level, /*setProperty=*/false));
}

bool TransactionScope::disableAutoCommit() {
    if (!m_witness.exists()) {
        return false;
    }
    if (m_hadAutoCommit) {
        m_connection.setAutoCommit(false, /*setProperty=*/false);
    }
    m_ownsTransaction =
        m_hadAutoCommit ? check(m_connection.settings().autocommit ? CORVANE_NOT_OK : CORVANE_OK) : commit();
    m_hasChangedDDLMode = m_ownsTransaction && m_hadDDLAutoCommit;
    return m_hasChangedDDLMode ? check(m_connection.setDDLAutocommitOnThePrimaryConnection(false)) : m_ownsTransaction;
}

bool TransactionScope::commit() {
    return m_state.checkSession() && check(m_connection.commit());
}

bool TransactionScope::rollback() {
    return check(m_connection.rollback());
}

// ---- The table of key ids

bool TransactionScope::createKeyIdTable(std::span<const UUID> ids, KeyKind kind) {
    zemtc::allocator& allocator = m_connection.getAllocator();
    zemtc::string user(allocator);
    if (!m_state.checkSession() || !check(m_connection.getCurrentUserFromServer(user))) {
        return false;
    }
    m_keyIdTable.part(SqlBuilder(allocator).userName(user).words(".__KEYIDS_").digits(UUIDGenerator::generateUUID()));

    SqlBuilder create(allocator);
    create.words("CREATE ROW TABLE ").part(m_keyIdTable);
    if (kind == KeyKind::Keypair) {
        create.words(" (ENCRYPTED_WITH_KEYPAIR_ID varchar(32))");
    } else {
        create.words(" (COLUMN_ENCRYPTION_KEY_ID varchar(32))");
    }
    return InternalStatement(m_state).execute(create) && insertKeyIds(ids) && commit();
}

bool TransactionScope::insertKeyIds(std::span<const UUID> ids) {
    constexpr std::size_t BATCH_ROWS = 10000;
    constexpr long long DIGITS = 2 * UUID::SIZE;
    InternalStatement insert(m_state);
    if (!insert.prepare(
            SqlBuilder(m_connection.getAllocator()).words("INSERT INTO ").part(m_keyIdTable).words(" VALUES( ? )"))) {
        return false;
    }
    PreparedStatement& statement = insert.get();
    while (!ids.empty()) {
        const std::span<const UUID> batch = ids.first(std::min(ids.size(), BATCH_ROWS));
        SqlBuilder rows(m_connection.getAllocator());
        for (const UUID& id : batch) {
            rows.digits(id);
        }
        if (!insert.check(statement.setRowArraySize(std::ssize(batch)), statement) ||
            !insert.check(statement.bindParameter(1, CORVANE_HOSTTYPE_ASCII, rows.view().data(), nullptr, DIGITS, 38,
                                                  PreparedStatement::NO_SCALE, /*terminate=*/false),
                          statement) ||
            !insert.executeBatch()) {
            return false;
        }
        ids = ids.subspan(batch.size());
    }
    return true;
}

// A table that stays behind is no failure of the operation, unless the attempt has ended its transaction. The table was
// committed, so another session can drop it too.
bool TransactionScope::dropKeyIdTable() {
    if (m_keyIdTable.view().empty()) {
        return true;
    }
    const std::uint64_t endedBefore = m_connection.transaction().transactionCount();
    OperationState anySession(m_connection);
    const bool isDropped = succeeded(guarded(m_connection, anySession.causes, [&] {
        const SqlBuilder drop = SqlBuilder(m_connection.getAllocator()).words("DROP TABLE ").part(m_keyIdTable);
        return InternalStatement(anySession).execute(drop) ? CORVANE_OK : CORVANE_NOT_OK;
    }));
    if (isDropped || m_connection.transaction().transactionCount() == endedBefore) {
        return true;
    }
    m_state.causes.add(anySession.causes);
    return false;
}

// ---- The end

template <class Setting, class Change>
bool TransactionScope::restore(Setting& setting, Setting former, const Change& change) {
    const auto attempt = [&] {
        m_connection.resetDiagnostics();
        return change();
    };
    if (setting == former || succeeded(attempt())) {
        return true;
    }
    m_state.causes.add(m_connection.error());
    // A session that has just replaced a lost one has been given the changed mode.
    if (!succeeded(attempt()) && m_connection.isClosed()) {
        setting = former;
    }
    return false;
}

bool TransactionScope::restoreAutoCommit() {
    bool isRestored = true;
    if (m_ownsTransaction) {
        isRestored = m_state.checkSession();
        isRestored = dropKeyIdTable() && isRestored;
        const bool isCommitted = check(m_connection.commit());
        m_hasCommitted = isCommitted && isRestored;
        if (!isCommitted) {
            isRestored = false;
            m_connection.rollback();
        }
    }
    if (m_hadAutoCommit && !m_connection.settings().autocommit) {
        m_connection.setAutoCommitInternal(true);
    }
    return (!m_hasChangedDDLMode ||
            restore(m_connection.settings().ddlAutocommit, true,
                    [&] { return m_connection.setDDLAutocommitOnThePrimaryConnection(true); })) &&
           isRestored;
}

bool TransactionScope::restoreIsolationLevel() {
    return !m_hasChangedIsolationLevel || restore(m_connection.settings().isolationLevel, m_formerIsolationLevel, [&] {
        return m_connection.setTransactionIsolationOnThePrimaryConnection(m_formerIsolationLevel,
                                                                          /*setProperty=*/false);
    });
}

}  // namespace Corvane::ClientEncryption
