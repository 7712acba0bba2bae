// A small database server that speaks the wire protocol, for testing, showing and measuring the native client.
// It shares no code with that client. README.md in this folder shows how a test uses it.
#pragma once

#include <list>
#include <thread>

#include "testserver/actions.hpp"
#include "testserver/conversation.hpp"

namespace testserver {

/// Listens from its construction on, and serves each connection on a thread of its own.
class Server {
public:
    explicit Server(Settings settings = {});
    ~Server() { stop(); }

    std::uint16_t port() const { return m_shared.port; }

    /// "127.0.0.1" or "::1".
    std::string host() const;

    /// Host and port as a client is given them: "127.0.0.1:30015", "[::1]:30015".
    std::string address() const;

    /// Adds a rule after the others. The first rule that is for a request acts on its answer.
    template <class... Actions>
    void once(const When& when, Actions... actions) {
        m_shared.script.add(when, Script::Use::Once, {Action(std::move(actions))...});
    }

    template <class... Actions>
    void always(const When& when, Actions... actions) {
        m_shared.script.add(when, Script::Use::Always, {Action(std::move(actions))...});
    }

    void clearRules() { m_shared.script.clear(); }

    /// From now on the server answers exactly this text as defined, or the texts that the family knows.
    void define(const std::string& sql, Definition definition) { m_shared.definitions.add(sql, std::move(definition)); }
    void define(Definitions::Family family) { m_shared.definitions.add(std::move(family)); }

    /// Runs statements on the database and commits them, unseen by rules and journal. Throws `SqlError`.
    void execute(const std::string& statements);

    /// What a query finds committed, as in "1|one\n2|NULL". Throws `SqlError`.
    std::string query(const std::string& sql);

    /// Its cookies, joined transactions and prepared branches.
    Landscape& landscape() { return *m_shared.landscape; }

    Journal& journal() { return m_shared.journal; }

    /// Closes all sockets and joins all threads. The journal can still be read.
    void stop();

    /// Listens again on its port, after `stop`. It has its database, rules, journal and cookies still.
    void start();

private:
    struct Connection {
        Connection(Socket socket, Server& server);

        Conversation conversation;
        std::jthread thread;
    };

    void acceptConnections() noexcept;

    Shared m_shared;
    std::optional<ReservedPort> m_reservedPort;  // none when the settings name a port
    std::optional<Listener> m_listener;          // none while the server is stopped
    std::list<Connection> m_connections;         // the accepting thread's, until that is joined
    std::thread m_acceptor;
};

}  // namespace testserver
