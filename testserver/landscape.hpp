// What the servers of a system have in common; a server on its own has one to itself.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "testserver/topology.hpp"

namespace testserver {

class Session;

/// A value that any thread may use, but only through `use`.
template <class Value>
class Guarded {
public:
    template <class Operation>
    auto use(Operation operation) {
        const std::lock_guard lock(m_mutex);
        return operation(m_value);
    }

    Value copy() {
        return use([](const Value& value) { return value; });
    }

private:
    std::mutex m_mutex;
    Value m_value;
};

/// A transaction in which several sessions write.
struct JoinedTransaction {
    struct Member {
        std::weak_ptr<Session> session;
        bool awaitsLobs = false;
    };

    std::map<std::int32_t, Member> members;  ///< By their connection ids.
    bool hasLostMember = false;
    bool isCommitted = false;  ///< From here on a member that goes commits, too.
};

/// A branch of an outside transaction manager. Its work is that of the transaction of the session that has started it.
struct Branch {
    enum class State { Active, Ended, Prepared };

    State state = State::Active;
    std::weak_ptr<Session> session = {};
};

struct Landscape {
    /// Without any, no topology is sent and no distribution announced.
    Guarded<std::vector<Node>> nodes;

    /// Pairs of a user and a cookie with its client's id after it.
    Guarded<std::set<std::pair<std::string, Bytes>>> cookies;

    /// By their tokens.
    Guarded<std::map<Bytes, std::shared_ptr<JoinedTransaction>>> transactions;

    /// By the 140 bytes of their XIDs, which have zeros after the branch qualifier.
    Guarded<std::map<Bytes, Branch>> branches;
};

}  // namespace testserver
