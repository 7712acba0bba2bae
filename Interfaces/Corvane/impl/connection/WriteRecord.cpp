#include "Interfaces/Corvane/impl/connection/WriteRecord.hpp"

#include <algorithm>
#include <utility>

namespace Corvane {

void WriteRecord::onExecutionReturned() noexcept {
    if (std::exchange(m_hasRun, false)) {
        forgetLoss();
        m_answeredFor = m_branch == Branch::None ? m_stake : m_answeredFor;
    }
}

void WriteRecord::onRolledBack(Knowledge knowledge) noexcept {
    const Stake lost = std::exchange(m_stake, Stake::Nothing);
    const Stake answeredFor = std::exchange(m_answeredFor, Stake::Nothing);
    lose(lost, knowledge == Knowledge::Told ? answeredFor : lost, knowledge, Cause::Rollback);
}

void WriteRecord::onSessionsLost(Knowledge knowledge) noexcept {
    const bool takesBranch = m_branch == Branch::Open;
    // Written to or not: what follows in a branch must not run elsewhere.
    const Stake lost = std::max(std::exchange(m_stake, Stake::Nothing), takesBranch ? Stake::Writes : Stake::Nothing);
    m_answeredFor = Stake::Nothing;
    m_branch = takesBranch ? Branch::Lost : m_branch == Branch::Ended ? Branch::GivenUp : m_branch;
    checkHolders([](std::int32_t /*session*/) { return false; });
    lose(lost, lost, knowledge, Cause::Session);
}

void WriteRecord::lose(Stake lost, Stake owed, Knowledge knowledge, Cause cause) noexcept {
    m_hasRun = false;
    if (lost == Stake::Nothing) {
        return;
    }
    ++m_losses;
    m_cause = cause;
    if (owed == Stake::Nothing) {
        return;
    }
    const bool isUntold = m_lost != Stake::Nothing && m_knowledge == Knowledge::Untold;
    m_lost = std::max(m_lost, owed);
    m_knowledge = isUntold ? Knowledge::Untold : knowledge;
}

// ---- The application

void WriteRecord::onGivenUp() noexcept {
    if (!owesReport()) {
        forgetLoss();
    }
    m_branch = m_branch == Branch::Open || m_branch == Branch::Ended ? m_branch : Branch::None;
}

void WriteRecord::onBranchStarted() noexcept {
    m_branch = Branch::Open;
    forgetLoss();  // it came before the branch
}

// ---- Large objects

const WriteRecord::Holder* WriteRecord::find(std::int32_t session) const noexcept {
    const auto holder = std::ranges::find(m_holders, session, &Holder::session);
    return holder != m_holders.end() ? &*holder : nullptr;
}

void WriteRecord::onLargeObjectsBegun(std::int32_t session) {
    if (Holder* const holder = find(session)) {
        ++holder->executions;
    } else {
        m_holders.push_back({session, 1, false, false});
    }
}

void WriteRecord::onLargeObjectsEnded(std::int32_t session, bool isStored, bool isCommitted) noexcept {
    Holder* const holder = find(session);
    if (holder == nullptr) {
        return;  // the session was lost
    }
    --holder->executions;
    if (isStored) {
        holder->hasStored = holder->executions != 0 || holder->hasAbandoned || !isCommitted;
    }
    forgetIfIdle(*holder);
}

void WriteRecord::onLargeObjectsAbandoned(std::int32_t session) noexcept {
    if (Holder* const holder = find(session)) {
        --holder->executions;
        holder->hasAbandoned = true;
    }
}

void WriteRecord::onStored(std::int32_t session) noexcept {
    find(session)->hasStored = true;
}

void WriteRecord::onCommitted(std::int32_t session) noexcept {
    Holder& holder = *find(session);
    holder.hasStored = false;
    holder.hasAbandoned = false;
    forgetIfIdle(holder);
}

void WriteRecord::onHolderLost(std::int32_t session, Cause cause) noexcept {
    Holder* const holder = find(session);
    const bool hasStored = holder->hasStored;
    m_holders.erase(m_holders.begin() + (holder - m_holders.data()));
    if (hasStored) {
        lose(Stake::Writes, Stake::Writes, Knowledge::Untold, cause);
        m_hasLostStored = true;
    }
}

void WriteRecord::forgetIfIdle(Holder& holder) noexcept {
    if (holder.executions == 0 && !holder.hasStored && !holder.hasAbandoned) {
        m_holders.erase(m_holders.begin() + (&holder - m_holders.data()));
    }
}

}  // namespace Corvane
