#include "Interfaces/Corvane/impl/connection/Transaction.hpp"

#include <string_view>

#include "Interfaces/Corvane/impl/runtime/LibraryErrorCodes.hpp"
#include "Interfaces/Corvane/impl/trace/TraceLine.hpp"
#include "zemt/raise.hpp"

namespace Corvane {
namespace {

/// The places of the rules appear in the text of an error that applications see, so they don't follow this file.
constexpr zemtc::call_site rule(int line) noexcept {
    return zemtc::call_site("Interfaces/Corvane/impl/Transaction", line);
}

[[noreturn]] void raiseNoMember(std::int32_t id, int line) {
    zemtc::raise({CORVANE__ERR_CORVANE_CONNECTION_NOT_MEMBER_OF_TRANSACTION(), rule(line)},
                 zemtc::message_argument("id", id));
}

void printMembers(zemtc::ostream& stream, const char* label, const ConnectionIDSet& ids) {
    stream << label;
    const char* separator = "";
    for (const std::int32_t id : ids) {
        stream << separator << id;
        separator = ", ";
    }
    stream << ']' << zemtc::endl;
}

}  // namespace

void TransactionToken::setData(std::span<const unsigned char> bytes) {
    if (bytes.size() <= sizeof m_short) {
        std::copy(bytes.begin(), bytes.end(), m_short);
    } else {
        m_long.assign(bytes.data(), bytes.data() + bytes.size());
    }
    m_length = bytes.size();
}

Transaction::Transaction(TransactionOwner& owner, zemtc::allocator& allocator) noexcept
    : m_owner(owner),
      m_candidates(allocator),
      m_writers(allocator),
      m_readers(allocator),
      m_hintRouted(allocator),
      m_lastExecuted(allocator),
      m_token(allocator) {}

void Transaction::onReadTransactionStarted(std::int32_t id) {
    if (isOpen()) {
        if (!isWriteTransactionCandidate(id)) {
            assertIsMember(id);
        }
        return;
    }
    assertIsStarter(id);
    m_readers.insert(id);
    assertNotQSROrSMVRRouted(id);
    m_status = Status::Read;
}

void Transaction::onWriteTransactionStarted(std::int32_t id) {
    assertNotQSROrSMVRRouted(id);
    if (!isWriteTransaction()) {
        assertIsStarter(id);
        m_status = Status::Write;  // first: that there are writes must be known even when memory runs out
        makeWriter(id);
    } else if (m_writers.size() == 1) {
        assertPrimaryConnectionIsSet();
        assertIsStarter(id);
    } else {
        assertIsWriteTransactionMember(id);
    }
}

void Transaction::onJoinToReadTransaction(std::int32_t id) {
    assertStarted(131);
    assertNotQSROrSMVRRouted(id);
    m_readers.insert(id);
}

void Transaction::onJoinToWriteTransaction(std::int32_t id) {
    assertStarted(141);
    assertDistributed(145);
    assertNotQSROrSMVRRouted(id);
    makeWriter(id);
    m_candidates.erase(id);
}

void Transaction::onImplicitJoinToWriteTransaction(std::int32_t id) {
    assertStarted(157);
    assertDistributed(161);
    m_candidates.insert(id);
}

void Transaction::switchToWriteTransaction(std::int32_t id) {
    assertIsStarter(id);
    assertNotQSROrSMVRRouted(id);
    makeWriter(id);
    m_status = Status::Write;
}

void Transaction::removeWriteCandidate(std::int32_t id) {
    assertStarted(171);
    m_candidates.erase(id);
}

void Transaction::setToken(std::int32_t id, const unsigned char* data, std::size_t length) {
    assertPrimaryConnectionIsSet();
    assertIsStarter(id);
    m_token.setData({data, length});
}

void Transaction::end(bool clearPrimary) {
    m_status = Status::None;
    m_token.clear();
    m_writers.clear();
    m_candidates.clear();
    m_readers.clear();
    m_lastExecuted.clear();
    m_transactionCount.fetch_add(1, std::memory_order_relaxed);
    m_commitRedirected = false;
    m_owner.choosePrimaryForNextTransaction();
    if (clearPrimary) {
        m_primaryConnectionId = 0;
    }
}

bool Transaction::isBrokenRule(const zemtc::exception& exception) noexcept {
    return exception.file() != nullptr && std::string_view(exception.file()) == rule(0).file;
}

void Transaction::assertIsStarter(std::int32_t id) const {
    if (id != m_primaryConnectionId) {
        zemtc::raise({CORVANE__ERR_CORVANE_TRANSACTION_STARTED_ON_OTHER_CONNECTION(), rule(230)});
    }
}

void Transaction::assertPrimaryConnectionIsSet() const {
    if (m_primaryConnectionId == 0) {
        zemtc::raise({CORVANE__ERR_CORVANE_NO_PRIMARY_CONNECTION_SET(), rule(239)});
    }
}

void Transaction::assertIsMember(std::int32_t id) const {
    if (!isTransactionParticipant(id) && !isHintRouted(id)) {
        raiseNoMember(id, 248);
    }
}

void Transaction::assertIsWriteTransactionMember(std::int32_t id) const {
    if (!isWriteTransactionParticipant(id) && !isHintRouted(id)) {
        raiseNoMember(id, 258);
    }
}

void Transaction::assertNotQSROrSMVRRouted(std::int32_t id) const {
    Tracer* const tracer = m_owner.getTransactionTracer();
    const InterfacesCommon::TracedCall call(streamerOf(tracer), "Transaction::assertNotQSROrSMVRRouted", this);
    if (isHintRouted(id)) {
        TRACE_LINE(tracer, SQL_FATAL, "INTERNAL ERROR: USING A HINT ROUTED CONNECTION IN A TRANSACTION");
    }
}

void Transaction::assertStarted(int line) const {
    if (!isOpen()) {
        zemtc::raise({CORVANE__ERR_CORVANE_NO_TRANSACTION_STARTED(), rule(line)});
    }
}

void Transaction::assertDistributed(int line) const {
    if (!isDistributed()) {
        zemtc::raise({CORVANE__ERR_CORVANE_NO_XA_TRANSACTION_STARTED(), rule(line)});
    }
}

void Transaction::makeWriter(std::int32_t id) {
    m_writers.insert(id);
    m_readers.erase(id);
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const TransactionToken& token) {
    if (token.empty()) {
        return stream << "T[NIL]";
    }
    return stream << "T[" << InterfacesCommon::tracehex(token.data(), token.size()) << ']';
}

zemtc::ostream& operator<<(zemtc::ostream& stream, Transaction::Status status) {
    switch (status) {
    case Transaction::Status::None: return stream << "NO TRANSACTION";
    case Transaction::Status::Read: return stream << "READ TRANSACTION";
    case Transaction::Status::Write: return stream << "WRITE TRANSACTION";
    }
    return stream << "INVALID (" << static_cast<std::int32_t>(status) << ')';
}

zemtc::ostream& operator<<(zemtc::ostream& stream, const Transaction& transaction) {
    stream << "TRANSACTION:" << zemtc::endl
           << "  STATE: " << transaction.m_status << (transaction.isDistributed() ? " (HAVE XASTART TOKEN)" : "")
           << zemtc::endl
           << "  PRIMARY: " << transaction.m_primaryConnectionId << zemtc::endl;
    if (!transaction.isOpen()) {
        return stream;
    }
    if (const char* const joinStatus = transaction.m_owner.getImplicitJoinStatusForTrace()) {
        stream << "  IMPLICIT JOIN STATUS: " << joinStatus << zemtc::endl;
    }
    printMembers(stream, "  TRANSACTION MEMBERS (READ): [", transaction.m_readers);
    printMembers(stream, "  TRANSACTION MEMBERS (WRITE): [", transaction.m_writers);
    printMembers(stream, "  TRANSACTION MEMBERS (WRITE CANDIDATE): [", transaction.m_candidates);
    printMembers(stream, "  TRANSACTION MEMBERS (WRITE TXN AS OF LAST REPLY) : [", transaction.m_lastExecuted);
    printMembers(stream, "  HINT ROUTED CONNECTIONS: [", transaction.m_hintRouted);
    return stream;
}

}  // namespace Corvane
