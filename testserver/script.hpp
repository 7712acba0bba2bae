// Rules by which a test changes what the server answers, and how.
#pragma once

#include <atomic>
#include <chrono>
#include <concepts>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "testserver/reply.hpp"
#include "testserver/request.hpp"

namespace testserver {

/// What the server does once it has sent an answer.
enum class Afterwards {
    GoOn,
    FallSilent,  ///< Neither reads nor writes until the client has gone.
    Close,
    Reset,  ///< Closes as a process does that leaves bytes unread.
};

/// The answer to one request on its way out, in the order in which its members take effect. A rule's actions get it
/// with the server's own answer in it.
struct Answer {
    Reply reply;
    std::shared_ptr<Bytes const> bytes;  ///< When set, sent in place of the reply.
    std::vector<std::function<void(Bytes&)>> edits;

    int heartbeats = 0;
    std::chrono::milliseconds pause{};  ///< Before each heartbeat and before the answer.
    std::optional<std::size_t> cutOffAt;
    std::optional<std::size_t> firstPieceSize;
    std::optional<std::size_t> pieceSize;
    Afterwards afterwards = Afterwards::GoOn;
};

/// Changes an answer; actions.hpp has the usual ones. Runs on a connection's thread, with no lock held.
using Action = std::function<void(Answer&, Request const&)>;

/// The requests that a rule is for: those of a message type, or those that a predicate accepts.
class When {
public:
    When(MessageType type) : m_accepts([type](Request const& request) { return request.type == type; }) {}

    template <std::predicate<Request const&> Predicate>
    When(Predicate predicate) : m_accepts(std::move(predicate)) {}

    static When sql(std::string text);

    /// Every request behind the info exchange.
    static When anyRequest();

    bool accepts(Request const& request) const { return m_accepts(request); }

private:
    std::function<bool(Request const&)> m_accepts;
};

/// An ordered list of rules. Any thread may use it.
class Script {
public:
    enum class Use { Once, Always };

    void add(When when, Use use, std::vector<Action> actions);
    void clear();

    /// Lets the first rule that is for this request and not used up act on the answer. False when there is none.
    bool apply(Answer& answer, Request const& request);

private:
    struct Rule {
        Rule(When when, Use use, std::vector<Action> actions)
            : when(std::move(when)), use(use), actions(std::move(actions)) {}

        When const when;
        Use const use;
        std::vector<Action> const actions;
        std::atomic<bool> used = false;
    };
    using Rules = std::vector<std::shared_ptr<Rule>>;

    std::mutex m_mutex;
    std::shared_ptr<Rules const> m_rules = std::make_shared<Rules>();  // replaced, never changed: read without the lock
};

}  // namespace testserver
