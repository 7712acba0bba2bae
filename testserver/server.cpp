#include "testserver/server.hpp"

namespace testserver {

Server::Connection::Connection(Socket socket, Server& server)
    : conversation(std::move(socket), server.m_settings, server.m_script, server.m_journal),
      thread([this] { conversation.run(); }) {}

Server::Server(Settings settings)
    : m_settings(std::move(settings)),
      m_journal(m_settings),
      m_listener(m_settings.loopback, m_settings.port, m_settings.acceptsConnections, m_settings.timeLimit) {
    if (m_settings.acceptsConnections) {
        m_acceptor = std::thread([this] { acceptConnections(); });
    }
}

std::string Server::host() const {
    return m_settings.loopback == Loopback::IPv4 ? "127.0.0.1" : "::1";
}

std::string Server::address() const {
    return (m_settings.loopback == Loopback::IPv4 ? "127.0.0.1:" : "[::1]:") + std::to_string(port());
}

void Server::stop() {
    m_listener.interrupt();
    if (m_acceptor.joinable()) {
        m_acceptor.join();
    }
    m_listener.close();
    for (Connection& connection : m_connections) {
        connection.conversation.stop();
    }
    m_connections.clear();
}

void Server::acceptConnections() noexcept {
    try {
        while (std::optional<Socket> socket = m_listener.accept()) {
            m_connections.remove_if([](Connection const& connection) { return connection.conversation.hasEnded(); });
            m_connections.emplace_back(std::move(*socket), *this);
        }
    } catch (std::exception const& failure) {
        m_journal.noteComplaints(0, 0, {{0, 0, 0, "the outcome", failure.what(), "a new connection"}});
        m_listener.interrupt();  // so that clients are refused, not kept waiting
    }
}

}  // namespace testserver
