// Rules by which a test changes what the server answers, and how.
#pragma once

#include <atomic>
#include <chrono>
#include <concepts>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "testserver/reattach.hpp"
#include "testserver/reply.hpp"
#include "testserver/request.hpp"
#include "testserver/result.hpp"

namespace testserver {

/// What the server does once it has sent an answer.
enum class Afterwards {
    GoOn,
    FallSilent,  ///< Neither reads nor writes until the client has gone.
    Close,
    TakeLeave,  ///< Closes after the alert of TLS and the frame of a WebSocket that announce it.
    Reset,      ///< Closes as a process does that leaves bytes unread.
};

/// The answer to one request on its way out, in the order in which its members take effect. A rule's actions get it
/// with the server's own answer in it.
struct Answer {
    Reply reply;
    bool isSilent = false;               ///< The request is one that gets no reply.
    std::shared_ptr<const Bytes> bytes;  ///< When set, sent in place of the reply.
    std::vector<std::function<void(Bytes&)>> edits;

    int heartbeats = 0;
    std::chrono::milliseconds pause{};  ///< Before each heartbeat and before the answer.
    std::optional<std::size_t> cutOffAt;
    std::optional<std::size_t> firstPieceSize;
    std::optional<std::size_t> pieceSize;
    Afterwards afterwards = Afterwards::GoOn;

    /// All of the above is held back, and the client is first asked to reattach.
    bool awaitsReattach = false;
};

/// What a rule asks of the work on a request, before any of it is done.
struct Plan {
    bool executes = true;
    bool rollsBack = false;                         ///< At the request's end, and in place of any commit.
    std::map<std::size_t, ErrorEntry> failingRows;  ///< By their index in the request.
    bool stopsAtFirstFailure = false;
    bool refusesReattach = false;
    bool startsDistribution = false;
    std::optional<Chunk> chunk;
    std::optional<std::size_t> lobChunkSize;  ///< The most bytes of a LOB's data in one descriptor or READLOB reply.
};

/// One thing that a rule does; actions.hpp has the usual ones. Runs on a connection's thread, with no lock held.
class Action {
public:
    using Before = std::function<void(Plan&, const Request&)>;
    using After = std::function<void(Answer&, const Request&)>;

    Action() = default;
    Action(Before before, After after) : m_before(std::move(before)), m_after(std::move(after)) {}

    /// An action that lets the server do its work, and then changes the answer.
    template <class Change>
    requires(!std::same_as<Change, Action> && std::invocable<Change, Answer&, const Request&>) Action(Change change)
        : m_after(std::move(change)) {}

    void plan(Plan& plan, const Request& request) const {
        if (m_before) {
            m_before(plan, request);
        }
    }

    void operator()(Answer& answer, const Request& request) const {
        if (m_after) {
            m_after(answer, request);
        }
    }

private:
    Before m_before;
    After m_after;
};

/// The requests that a rule is for: those of a message type, or those that a predicate accepts.
class When {
public:
    When(MessageType type) : m_accepts([type](const Request& request) { return request.type == type; }) {}

    template <std::predicate<const Request&> Predicate>
    When(Predicate predicate) : m_accepts(std::move(predicate)) {}

    /// The EXECUTEDIRECT or PREPARE of exactly this text, and its EXECUTE and FETCHNEXT; or only one type of these.
    static When sql(std::string text);
    static When sql(MessageType type, std::string text);

    /// Every request after the info exchange, but for a session's idle PING, which comes when it likes.
    static When anyRequest();

    /// The same requests from the n-th on, counted from 1 since the rule was added.
    When nth(std::size_t number) const {
        When later = *this;
        later.m_first = number;
        return later;
    }

    bool accepts(const Request& request) const { return m_accepts(request); }
    std::size_t first() const { return m_first; }

private:
    std::function<bool(const Request&)> m_accepts;
    std::size_t m_first = 1;
};

/// An ordered list of rules. Any thread may use it.
class Script {
public:
    enum class Use { Once, Always };

    void add(When when, Use use, std::vector<Action> actions);
    void clear();

    /// The actions of the first rule that is for this request and not used up; null when there is none.
    std::shared_ptr<const std::vector<Action>> choose(const Request& request);

private:
    struct Rule {
        Rule(When when, Use use, std::vector<Action> actions)
            : when(std::move(when)), use(use), actions(std::move(actions)) {}

        const When when;
        const Use use;
        const std::vector<Action> actions;
        std::atomic<std::size_t> matches = 0;
        std::atomic<bool> used = false;
    };
    using Rules = std::vector<std::shared_ptr<Rule>>;

    std::mutex m_mutex;
    std::shared_ptr<const Rules> m_rules = std::make_shared<Rules>();  // replaced, never changed: read without the lock
};

}  // namespace testserver
