#pragma once

#include <span>

#include "Interfaces/Corvane/impl/CSE/InternalStatement.hpp"

namespace Corvane::ClientEncryption {

/// The transactions of an operation that takes several statements. It notes the connection's modes before anything is
/// changed, and binds the operation to the present session: once that is lost, every internal statement fails.
///
/// Its owner calls the two `restore` functions on every path. What returns false has added its errors to the causes.
class TransactionScope {
public:
    static constexpr std::int32_t READ_COMMITTED = 1;
    static constexpr std::int32_t REPEATABLE_READ = 2;
    enum class KeyKind : bool { ColumnKey, Keypair };

    explicit TransactionScope(OperationState& state);
    TransactionScope(const TransactionScope&) = delete;
    TransactionScope& operator=(const TransactionScope&) = delete;
    ~TransactionScope() { m_state.sessionWitness = nullptr; }

    bool setIsolationLevel(std::int32_t level);
    /// Switches auto-commit off, also for DDL. Where it was off, it commits the application's open transaction.
    bool disableAutoCommit();
    bool commit();
    bool rollback();

    /// Makes a table of the user with these ids, and commits it, so that a procedure of the server sees them.
    bool createKeyIdTable(std::span<const UUID> ids, KeyKind kind);
    /// Its name, as it is in SQL.
    std::string_view keyIdTable() const noexcept { return m_keyIdTable.view(); }

    /// Drops that table, commits or else rolls back, and switches back on what was on.
    bool restoreAutoCommit();
    /// Whether all that was left to fail then was the way back to the former modes, and they are in force all the same.
    bool hasCommittedAndRecovered() const noexcept {
        return m_hasCommitted && m_connection.settings().ddlAutocommit == m_hadDDLAutoCommit;
    }
    bool restoreIsolationLevel();

private:
    bool check(Corvane_Retcode result);
    bool insertKeyIds(std::span<const UUID> ids);
    bool dropKeyIdTable();
    /// Changes a mode of the session back by `change()`, or else its `setting` for the next session.
    template <class Setting, class Change>
    bool restore(Setting& setting, Setting former, const Change& change);

    OperationState& m_state;
    Connection& m_connection;
    const InternalStatement m_witness;
    const bool m_hadAutoCommit;
    const bool m_hadDDLAutoCommit;
    const std::uint16_t m_formerIsolationLevel;
    bool m_ownsTransaction = false;  ///< The application has no uncommitted work any more.
    bool m_hasCommitted = false;
    bool m_hasChangedDDLMode = false;
    bool m_hasChangedIsolationLevel = false;
    SqlBuilder m_keyIdTable;  ///< Empty until the table may exist.
};

}  // namespace Corvane::ClientEncryption
