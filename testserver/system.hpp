// Several servers that form one system. Each has its own database, rules and journal.
#pragma once

#include "testserver/server.hpp"

namespace testserver {

/// `Member` is `Server` or `CheckedServer`. The server with the index n has the volume n + 1, and the first is the
/// coordinator. Each sends the topology at a logon, and takes the others' cookies and transaction tokens.
template <class Member>
class SystemOf {
public:
    SystemOf(std::size_t count, Settings settings) {
        settings.landscape = m_landscape;
        settings.databaseName = settings.databaseName.empty() ? "DEMODB" : settings.databaseName;
        for (std::size_t index = 0; index < count; ++index) {
            const Member& server = *m_servers.emplace_back(std::make_unique<Member>(settings));
            const Node node{{static_cast<std::int32_t>(index + 1)}, server.host(), server.port(), index == 0};
            editTopology([&](std::vector<Node>& nodes) { nodes.push_back(node); });
        }
    }

    Member& operator[](std::size_t index) { return *m_servers.at(index); }
    std::size_t size() const { return m_servers.size(); }

    /// Changes what later logons are told. The lines begin in the order of the servers.
    void editTopology(const std::function<void(std::vector<Node>&)>& edit) { m_landscape->nodes.use(edit); }

    /// The part as the server with this index sends it now, for `addsPart`.
    ReplyPart topologyOf(std::size_t index) { return topology(m_landscape->nodes.copy(), (*this)[index].port()); }

    /// Each does on all servers what `Server` does on one.
    void execute(const std::string& statements) {
        for (const auto& server : m_servers) {
            server->execute(statements);
        }
    }

    void define(const std::string& sql, const Definition& definition) {
        for (const auto& server : m_servers) {
            server->define(sql, definition);
        }
    }

    template <class... Actions>
    void always(const When& when, Actions... actions) {
        for (const auto& server : m_servers) {
            server->always(when, actions...);
        }
    }

    /// A session may reach into another server, so none goes before all have stopped.
    ~SystemOf() {
        for (const auto& server : m_servers) {
            server->stop();
        }
    }

private:
    std::shared_ptr<Landscape> m_landscape = std::make_shared<Landscape>();
    std::vector<std::unique_ptr<Member>> m_servers;
};

using System = SystemOf<Server>;

}  // namespace testserver
