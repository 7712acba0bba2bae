#include "testserver/shared.hpp"

#include <algorithm>

#include "testserver/session.hpp"

namespace testserver {

void Sessions::add(std::shared_ptr<Session> session) {
    const std::lock_guard lock(m_mutex);
    m_sessions.push_back(std::move(session));
}

void Sessions::remove(const std::shared_ptr<Session>& session) {
    const std::lock_guard lock(m_mutex);
    std::erase(m_sessions, session);
}

void Sessions::keep(std::shared_ptr<Session> session) {
    const std::lock_guard lock(m_mutex);
    m_kept.push_back(std::move(session));
}

template <class Predicate>
std::shared_ptr<Session> Sessions::find(Predicate predicate) const {
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_sessions, predicate);
    return found != m_sessions.end() ? *found : nullptr;
}

std::shared_ptr<Session> Sessions::withSessionId(std::int64_t id) const {
    return find([id](const auto& session) { return session->record().sessionId == id; });
}

std::shared_ptr<Session> Sessions::withConnectionId(std::int32_t id) const {
    return find([id](const auto& session) { return session->record().connectionId == id; });
}

}  // namespace testserver
