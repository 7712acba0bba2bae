// A session's part in transactions that reach beyond it: those of several sessions, and those of an outside manager.
#pragma once

#include "testserver/landscape.hpp"
#include "testserver/transaction.hpp"
#include "testserver/work.hpp"

namespace testserver {

/// The operations that take a request throw `SqlError` and `Malformed`.
class Distribution {
public:
    /// A session whose transaction has to end as this one's has.
    using Follower = std::pair<std::weak_ptr<Session>, Fate>;

    Distribution(Session& session, Landscape& landscape, Transaction& transaction)
        : m_session(session), m_landscape(landscape), m_transaction(transaction) {}

    /// Returns nothing for a message type that is not one of XA.
    std::optional<Reply> serve(const Request& request);

    /// Lets others join the session's transaction, and returns the TRANSACTION ID part with the token for that.
    ReplyPart start();

    /// Joins the transaction whose token the part holds.
    void join(const RequestPart& part);

    /// Says of the joined transaction that it is committed, unless a member has gone with its writes or still awaits
    /// the data of a LOB. Returns whether the session may commit.
    bool decideToCommit();

    /// Tells the joined transaction whether the session awaits the data of a LOB.
    void noteLobs(bool awaitsLobs);

    /// Whether the session has written for a branch that is prepared.
    bool hasPreparedWork();

    /// The session's transaction has ended, and all that have joined it must follow.
    void end(Fate fate);

    /// The session goes without having ended its transaction. Returns whether that is committed all the same.
    bool leave();

    std::vector<Follower> takeFollowers() { return std::exchange(m_followers, {}); }

private:
    void join(const Bytes& token);
    void joinAsCoordinator();
    void changeBranch(const Request& request, Branch::State from, Branch::State to);
    void startBranch(const Request& request);
    void endBranch(const Request& request, std::optional<Fate> fate);
    Reply recover();

    Session& m_session;
    Landscape& m_landscape;
    Transaction& m_transaction;
    Bytes m_token;                                // empty unless its transaction is a joined one
    std::shared_ptr<JoinedTransaction> m_joined;  // the same; its lock is that of all of them
    std::vector<Follower> m_followers;
};

/// An XID as it travels, and as `Landscape::branches` knows it.
Bytes xid(std::int32_t format, ByteView globalId, ByteView qualifier);

}  // namespace testserver
