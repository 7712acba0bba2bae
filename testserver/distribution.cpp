#include "testserver/distribution.hpp"

#include <algorithm>

#include "testserver/session.hpp"

namespace testserver {
namespace {

using State = Branch::State;

// The options of XA TRANSACTION INFO.
constexpr std::uint8_t kFlags = 1;
constexpr std::uint8_t kOnePhase = 3;
constexpr std::uint8_t kXidCount = 4;
constexpr std::uint8_t kXids = 5;

constexpr std::size_t kXidHeadSize = 12;
constexpr std::size_t kXidSize = 140;
constexpr std::size_t kLongestXidHalf = 64;
constexpr std::size_t kTokenSize = 16;

[[noreturn]] void refuse(const char* text) {
    throw SqlError({kGeneralError, text});
}

std::int64_t numberIn(const Request& request, std::uint8_t id) {
    const Option* const option = findOption(requiredPart(request, PartKind::XaTransactionInfo).options, id);
    if (option == nullptr) {
        throw Malformed(at::firstPart, "XA option " + std::to_string(id), "missing", "a value");
    }
    return option->number;
}

Bytes xidIn(const Request& request) {
    const RequestPart& part = requiredPart(request, PartKind::XaTransactionInfo);
    const Option* const option = findOption(part.options, kXids);
    if (option != nullptr && option->text.size() == kXidSize && numberIn(request, kXidCount) == 1) {
        const ByteView bytes = option->text;
        const std::size_t globalSize = load<std::uint32_t>(bytes, 4);
        const std::size_t qualifierSize = load<std::uint32_t>(bytes, 8);
        if (globalSize <= kLongestXidHalf && qualifierSize <= kLongestXidHalf) {
            return xid(load<std::int32_t>(bytes, 0), bytes.substr(kXidHeadSize, globalSize),
                       bytes.substr(kXidHeadSize + globalSize, qualifierSize));
        }
    }
    throw Malformed(part.dataOffset(), "the XID", "malformed", "one of 140 bytes");
}

Branch& branchOf(std::map<Bytes, Branch>& branches, const Bytes& id) {
    const auto found = branches.find(id);
    if (found == branches.end()) {
        refuse("the XID is not known");
    }
    return found->second;
}

}  // namespace

Bytes xid(std::int32_t format, ByteView globalId, ByteView qualifier) {
    Bytes bytes;
    append<std::int32_t>(bytes, format);
    append<std::uint32_t>(bytes, globalId.size());
    append<std::uint32_t>(bytes, qualifier.size());
    bytes.append(globalId).append(qualifier).resize(kXidSize);
    return bytes;
}

std::optional<Reply> Distribution::serve(const Request& request) {
    switch (request.type) {
    case MessageType::XaStart: return Reply::of(FunctionCode::XaStart, {start()});
    case MessageType::XaJoin:
        join(requiredPart(request, PartKind::TransactionId));
        return Reply::of(FunctionCode::XaJoin);
    case MessageType::XaCommit:
        joinAsCoordinator();
        m_session.commit();
        return Reply::of(FunctionCode::Commit);
    case MessageType::XopenStart: startBranch(request); break;
    case MessageType::XopenEnd: changeBranch(request, State::Active, State::Ended); break;
    case MessageType::XopenPrepare:
        changeBranch(request, State::Ended, State::Prepared);
        return Reply::of(FunctionCode::XopenPrepare);
    case MessageType::XopenCommit: endBranch(request, Fate::Committed); break;
    case MessageType::XopenRollback: endBranch(request, Fate::RolledBack); break;
    case MessageType::XopenForget: endBranch(request, std::nullopt); break;
    case MessageType::XopenRecover: return recover();
    default: return std::nullopt;
    }
    return Reply::of(FunctionCode::XopenControl);
}

ReplyPart Distribution::start() {
    if (m_token.empty()) {
        const Bytes token = randomBytes(kTokenSize);
        m_landscape.transactions.use(
            [&](auto& transactions) { transactions[token] = std::make_shared<JoinedTransaction>(); });
        join(token);
    }
    m_transaction.beginWrite();
    ReplyPart part{PartKind::TransactionId, 1, {}};
    appendWithLength(part.data, m_token);
    return part;
}

void Distribution::join(const RequestPart& part) {
    Reader reader(part);
    const Bytes token(reader.bytesWithLength());
    reader.expectEnd();
    join(token);
}

void Distribution::join(const Bytes& token) {
    if (!m_token.empty() && m_token != token) {
        refuse("the session has joined another transaction");
    }
    m_landscape.transactions.use([&](auto& transactions) {
        if (!transactions.contains(token)) {
            refuse("no transaction has this token");
        }
        m_joined = transactions[token];
        m_joined->members[m_session.record().connectionId].session = m_session.weak_from_this();
    });
    m_token = token;
}

/// A coordinator that has written nothing knows the transaction by the primary session that its client has named.
void Distribution::joinAsCoordinator() {
    if (!m_token.empty()) {
        return;
    }
    const Option* const primary = findOption(m_session.record().sessionContext, 1);
    const Bytes token = m_landscape.transactions.use([&](auto& transactions) {
        const auto found = std::ranges::find_if(transactions, [&](const auto& one) {
            return transactions.size() == 1 ||
                   (primary != nullptr && one.second->members.contains(static_cast<std::int32_t>(primary->number)));
        });
        return found != transactions.end() ? found->first : Bytes();
    });
    if (token.empty()) {
        refuse("there is no distributed transaction to commit");
    }
    join(token);
}

bool Distribution::decideToCommit() {
    return m_landscape.transactions.use([this](auto&) {
        if (m_joined == nullptr) {
            return true;
        }
        m_joined->isCommitted =
            !m_joined->hasLostMember && std::ranges::none_of(m_joined->members, [this](const auto& one) {
                return one.second.awaitsLobs && one.first != m_session.record().connectionId;
            });
        return m_joined->isCommitted;
    });
}

void Distribution::noteLobs(bool awaitsLobs) {
    if (m_joined != nullptr) {
        m_landscape.transactions.use(
            [&](auto&) { m_joined->members[m_session.record().connectionId].awaitsLobs = awaitsLobs; });
    }
}

bool Distribution::hasPreparedWork() {
    return m_transaction.isWriting() && std::ranges::any_of(m_landscape.branches.copy(), [this](const auto& one) {
               return one.second.state == State::Prepared && one.second.session.lock().get() == &m_session;
           });
}

void Distribution::end(Fate fate) {
    if (m_token.empty()) {
        return;
    }
    auto ended = m_landscape.transactions.use([this](auto& transactions) { return transactions.extract(m_token); });
    m_token.clear();
    m_joined.reset();
    if (ended) {
        ended.mapped()->members.erase(m_session.record().connectionId);
        for (const auto& [id, member] : ended.mapped()->members) {
            m_followers.emplace_back(member.session, fate);
        }
    }
}

bool Distribution::leave() {
    m_landscape.branches.use([this](auto& branches) {
        std::erase_if(branches, [this](const auto& one) {
            return one.second.state != State::Prepared && one.second.session.lock().get() == &m_session;
        });
    });
    return m_landscape.transactions.use([this](auto& transactions) {
        const Bytes token = std::exchange(m_token, {});
        const std::shared_ptr<JoinedTransaction> joined = std::exchange(m_joined, nullptr);
        if (joined == nullptr || joined->isCommitted) {
            return joined != nullptr;
        }
        joined->hasLostMember = joined->hasLostMember || m_transaction.isWriting();
        joined->members.erase(m_session.record().connectionId);
        if (joined->members.empty()) {
            transactions.erase(token);
        }
        return false;
    });
}

void Distribution::startBranch(const Request& request) {
    const Bytes id = xidIn(request);
    if (numberIn(request, kFlags) != 0) {  // joins or resumes
        m_landscape.branches.use([&](auto& branches) { branchOf(branches, id).state = State::Active; });
    } else if (!m_landscape.branches.use([&](auto& branches) {
                   return branches.emplace(id, Branch{State::Active, m_session.weak_from_this()}).second;
               })) {
        refuse("the XID is in use");
    }
}

void Distribution::changeBranch(const Request& request, State from, State to) {
    m_landscape.branches.use([&](auto& branches) {
        Branch& branch = branchOf(branches, xidIn(request));
        if (branch.state != from) {
            refuse("the branch is in another state");
        }
        branch.state = to;
    });
}

void Distribution::endBranch(const Request& request, std::optional<Fate> fate) {
    const Bytes id = xidIn(request);
    const bool mustBePrepared = fate == Fate::Committed && numberIn(request, kOnePhase) == 0;
    const std::shared_ptr<Session> writer = m_landscape.branches.use([&](auto& branches) {
        if (const State state = branchOf(branches, id).state;
            state == State::Active || (mustBePrepared && state != State::Prepared)) {
            refuse("the branch is in another state");
        }
        return branches.extract(id).mapped().session.lock();
    });
    if (fate && writer.get() != &m_session) {
        m_followers.emplace_back(writer, *fate);
    } else if (fate == Fate::Committed) {
        m_session.commit();
    } else if (fate) {
        m_session.rollback();
    }
}

Reply Distribution::recover() {
    Bytes ids;
    for (const auto& [id, branch] : m_landscape.branches.copy()) {
        ids += branch.state == State::Prepared ? id : "";
    }
    const Option count{kXidCount, OptionType::BigInt, static_cast<std::int64_t>(ids.size() / kXidSize), {}};
    return Reply::of(FunctionCode::XopenRecover,
                     {ReplyPart::options(PartKind::XaTransactionInfo, {count, Option::binary(kXids, ids)})});
}

}  // namespace testserver
