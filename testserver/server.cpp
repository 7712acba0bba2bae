#include "testserver/server.hpp"

namespace testserver {

Server::Connection::Connection(Socket socket, Server& server)
    : conversation(std::move(socket), server.m_shared), thread([this] { conversation.run(); }) {}

Server::Server(Settings settings) : m_shared(std::move(settings)) {
    m_shared.port = m_shared.settings.port;
    if (m_shared.port == 0) {
        m_shared.port = m_reservedPort.emplace(m_shared.settings.loopback).number();
    }
    start();
}

void Server::start() {
    stop();
    const Settings& settings = m_shared.settings;
    m_listener.emplace(settings.loopback, m_shared.port, settings.acceptsConnections, settings.timeLimit);
    if (settings.acceptsConnections) {
        m_acceptor = std::thread([this] { acceptConnections(); });
    }
}

std::string Server::host() const {
    return m_shared.settings.loopback == Loopback::IPv4 ? "127.0.0.1" : "::1";
}

std::string Server::address() const {
    return (m_shared.settings.loopback == Loopback::IPv4 ? "127.0.0.1:" : "[::1]:") + std::to_string(port());
}

void Server::execute(const std::string& statements) {
    Database(m_shared.file, m_shared.settings.timeLimit, [] { return false; }).runForText(statements);
}

std::string Server::query(const std::string& sql) {
    return Database(m_shared.file, m_shared.settings.timeLimit, [] { return false; }).runForText(sql);
}

void Server::stop() {
    if (!m_listener) {
        return;
    }
    m_listener->interrupt();
    if (m_acceptor.joinable()) {
        m_acceptor.join();
    }
    m_listener.reset();
    for (Connection& connection : m_connections) {
        connection.conversation.stop();
    }
    m_connections.clear();
}

void Server::acceptConnections() noexcept {
    try {
        while (std::optional<Socket> socket = m_listener->accept()) {
            m_connections.remove_if([](const Connection& connection) { return connection.conversation.hasEnded(); });
            m_connections.emplace_back(std::move(*socket), *this);
        }
    } catch (const std::exception& failure) {
        m_shared.journal.noteComplaints(0, 0, {{0, 0, 0, "the outcome", failure.what(), "a new connection"}});
        m_listener->interrupt();  // so that clients are refused, not kept waiting
    }
}

}  // namespace testserver
