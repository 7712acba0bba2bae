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

    std::uint16_t port() const { return m_listener.port(); }

    /// "127.0.0.1" or "::1".
    std::string host() const;

    /// Host and port as a client is given them: "127.0.0.1:30015", "[::1]:30015".
    std::string address() const;

    /// Adds a rule behind the others. The first rule that is for a request acts on its answer.
    template <class... Actions>
    void once(When const& when, Actions... actions) {
        m_script.add(when, Script::Use::Once, {Action(std::move(actions))...});
    }

    template <class... Actions>
    void always(When const& when, Actions... actions) {
        m_script.add(when, Script::Use::Always, {Action(std::move(actions))...});
    }

    void clearRules() { m_script.clear(); }

    Journal& journal() { return m_journal; }

    /// Closes all sockets and joins all threads. The journal can still be read.
    void stop();

private:
    struct Connection {
        Connection(Socket socket, Server& server);

        Conversation conversation;
        std::jthread thread;
    };

    void acceptConnections() noexcept;

    Settings const m_settings;
    Script m_script;
    Journal m_journal;
    Listener m_listener;
    std::list<Connection> m_connections;  // the accepting thread's, until that is joined
    std::thread m_acceptor;
};

}  // namespace testserver
