// What all connections of one server have in common.
#pragma once

#include "testserver/database.hpp"
#include "testserver/definition.hpp"
#include "testserver/journal.hpp"
#include "testserver/landscape.hpp"
#include "testserver/tls_stream.hpp"
#include "testserver/work.hpp"

namespace testserver {

class Session;

/// The open sessions, for work that reaches from one connection into another. Any thread may use it.
class Sessions {
public:
    void add(std::shared_ptr<Session> session);
    void remove(const std::shared_ptr<Session>& session);

    /// Keeps a session that has ended, and whose transaction waits for an outside manager, as long as the server lives.
    void keep(std::shared_ptr<Session> session);

    /// Each returns null when no open session has the id.
    std::shared_ptr<Session> withSessionId(std::int64_t id) const;
    std::shared_ptr<Session> withConnectionId(std::int32_t id) const;

private:
    template <class Predicate>
    std::shared_ptr<Session> find(Predicate predicate) const;

    mutable std::mutex m_mutex;
    std::vector<std::shared_ptr<Session>> m_sessions;
    std::vector<std::shared_ptr<Session>> m_kept;
};

struct Shared {
    explicit Shared(Settings given)
        : settings(std::move(given)),
          journal(settings),
          file(settings.database),
          tls(settings.tls ? newTlsContext(*settings.tls) : nullptr),
          landscape(settings.landscape != nullptr ? settings.landscape : std::make_shared<Landscape>()) {}

    const Settings settings;
    Script script;
    Definitions definitions;
    Journal journal;
    DatabaseFile file;
    Sessions sessions;
    const TlsContext tls;  ///< None when the settings have no TLS.
    const std::shared_ptr<Landscape> landscape;
    std::uint16_t port = 0;  ///< Set before the first connection is accepted.
};

}  // namespace testserver
