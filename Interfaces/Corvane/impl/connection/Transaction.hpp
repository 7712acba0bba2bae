// The client's record of the one transaction that a connection runs over its sessions.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

#include "Interfaces/Corvane/impl/connection/ConnectionIDSet.hpp"
#include "zemt/iosfwd.hpp"

namespace zemtc {
class exception;
}

namespace Corvane {

class Tracer;

/// The bytes by which a session joins a distributed transaction. Whatever allocates throws `zemtc::bad_alloc`.
class TransactionToken {
public:
    explicit TransactionToken(zemtc::allocator& allocator) noexcept : m_long(allocator) {}

    bool empty() const noexcept { return m_length == 0; }
    const unsigned char* data() const noexcept { return m_length <= sizeof m_short ? m_short : m_long.data(); }
    std::size_t size() const noexcept { return m_length; }

    void setData(std::span<const unsigned char> bytes);
    void clear() noexcept { m_length = 0; }

private:
    std::size_t m_length = 0;
    unsigned char m_short[16] = {};
    zemtc::vector<unsigned char> m_long;  ///< Holds a token that doesn't fit `m_short`.
};

/// What the record needs of its connection.
class TransactionOwner {
public:
    /// Makes a session the primary one of the next transaction, as the settings ask.
    virtual void choosePrimaryForNextTransaction() = 0;
    /// Returns "POSSIBLE", "REQUESTED" or null.
    virtual const char* getImplicitJoinStatusForTrace() const = 0;
    /// May return null.
    virtual Tracer* getTransactionTracer() const = 0;

protected:
    ~TransactionOwner() = default;
};

/// Who started the transaction and who takes part; all ids are those of physical connections. `WriteRecord` knows what
/// they have at stake. It sends nothing, and is used under the connection's lock. An event that breaks a rule of
/// membership throws `zemtc::exception` and changes nothing.
class Transaction {
public:
    /// Numbered like the results of `Corvane_Connection::getTransactionStatus`.
    enum class Status : std::int32_t { None = 0, Read = 1, Write = 2 };

    Transaction(TransactionOwner& owner, zemtc::allocator& allocator) noexcept;
    Transaction(const Transaction&) = delete;
    Transaction& operator=(const Transaction&) = delete;

    Status status() const noexcept { return m_status; }
    bool isOpen() const noexcept { return m_status != Status::None; }
    bool isWriteTransaction() const noexcept { return m_status == Status::Write; }

    /// The session that starts the transaction and gets its commit; 0 for none.
    std::int32_t primaryConnectionId() const noexcept { return m_primaryConnectionId; }
    void setPrimaryConnectionId(std::int32_t id) noexcept { m_primaryConnectionId = id; }

    /// The number of transactions that have ended. Any thread may read it.
    std::uint64_t transactionCount() const noexcept { return m_transactionCount.load(std::memory_order_relaxed); }

    /// Empty unless the transaction is a distributed one.
    const TransactionToken& token() const noexcept { return m_token; }
    bool isDistributed() const noexcept { return !m_token.empty(); }
    bool isCommitRedirected() const noexcept { return m_commitRedirected; }
    void setCommitRedirected() noexcept { m_commitRedirected = true; }

    // ---- Members

    bool isTransactionParticipant(std::int32_t id) const noexcept {
        return isReadTransactionParticipant(id) || isWriteTransactionParticipant(id);
    }
    bool isReadTransactionParticipant(std::int32_t id) const noexcept { return m_readers.contains(id); }
    bool isWriteTransactionParticipant(std::int32_t id) const noexcept { return m_writers.contains(id); }
    std::size_t writeParticipantCount() const noexcept { return m_writers.size(); }
    /// Whether the session will join for writing with its next execution.
    bool isWriteTransactionCandidate(std::int32_t id) const noexcept { return m_candidates.contains(id); }
    bool islastExecutedWriteTransactionMember(std::int32_t id) const noexcept { return m_lastExecuted.contains(id); }
    /// Whether the session was opened to a secondary site or a replica. Such a session never becomes a member.
    bool isHintRouted(std::int32_t id) const noexcept { return m_hintRouted.contains(id); }

    // ---- Events

    // As a reply reports them.
    void onReadTransactionStarted(std::int32_t id);
    void onWriteTransactionStarted(std::int32_t id);

    void onJoinToReadTransaction(std::int32_t id);
    void onJoinToWriteTransaction(std::int32_t id);
    void onImplicitJoinToWriteTransaction(std::int32_t id);
    /// A write goes to the primary session while a read transaction is open.
    void switchToWriteTransaction(std::int32_t id);
    void removeWriteCandidate(std::int32_t id);
    void clearWriteTransactionCandidates() noexcept { m_candidates.clear(); }
    void addToLastExecutedWriteTransaction(std::int32_t id) { m_lastExecuted.insert(id); }
    void addHintRoutedConnection(std::int32_t id) { m_hintRouted.insert(id); }
    void setToken(std::int32_t id, const unsigned char* data, std::size_t length);

    /// Forgets members and token, counts the transaction, and has the owner choose the next primary session. With
    /// `clearPrimary` there is none afterwards.
    void end(bool clearPrimary);

    // ---- The rules

    /// Whether one of them has thrown `exception`.
    static bool isBrokenRule(const zemtc::exception& exception) noexcept;

    void assertIsStarter(std::int32_t id) const;
    void assertPrimaryConnectionIsSet() const;
    void assertIsMember(std::int32_t id) const;
    void assertIsWriteTransactionMember(std::int32_t id) const;
    /// Only traces.
    void assertNotQSROrSMVRRouted(std::int32_t id) const;

    /// Writes several whole lines.
    friend zemtc::ostream& operator<<(zemtc::ostream& stream, const Transaction& transaction);

private:
    void assertStarted(int line) const;
    void assertDistributed(int line) const;
    void makeWriter(std::int32_t id);

    TransactionOwner& m_owner;
    Status m_status = Status::None;
    std::int32_t m_primaryConnectionId = 0;
    ConnectionIDSet m_candidates;
    ConnectionIDSet m_writers;
    ConnectionIDSet m_readers;       ///< Shares no id with `m_writers`.
    ConnectionIDSet m_hintRouted;    ///< Only grows: ids are never used twice.
    ConnectionIDSet m_lastExecuted;  ///< The writers from which a reply has come.
    TransactionToken m_token;
    std::atomic<std::uint64_t> m_transactionCount = 0;
    bool m_commitRedirected = false;
};

/// Writes "T[" the bytes in hexadecimal "]", or "T[NIL]".
zemtc::ostream& operator<<(zemtc::ostream& stream, const TransactionToken& token);
zemtc::ostream& operator<<(zemtc::ostream& stream, Transaction::Status status);

}  // namespace Corvane
