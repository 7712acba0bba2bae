#include "testserver/journal.hpp"

#include <algorithm>
#include <sstream>
#include <stdexcept>

namespace testserver {

template <class Change>
void Journal::change(std::size_t connection, Change change) {
    const std::lock_guard lock(m_mutex);
    change(m_connections.at(connection - 1));
    m_changed.notify_all();
}

template <class Condition>
std::unique_lock<std::mutex> Journal::await(const std::string& what, Condition condition) const {
    std::unique_lock lock(m_mutex);
    if (!m_changed.wait_for(lock, m_settings.timeLimit, condition)) {
        throw std::runtime_error("the test server has waited in vain for " + what);
    }
    return lock;
}

template <class... Pieces>
void Journal::log(const Pieces&... pieces) const {
    if (m_settings.log) {
        std::ostringstream line;
        (line << ... << pieces);
        m_settings.log(line.str());
    }
}

std::vector<Request> Journal::awaitRequests(std::size_t count) const {
    const auto lock = await(std::to_string(count) + " requests", [&] { return m_requestCount >= count; });
    std::vector<Request> requests;
    for (const ConnectionRecord& record : m_connections) {
        requests.insert(requests.end(), record.requests.begin(), record.requests.end());
    }
    return requests;
}

ConnectionRecord Journal::awaitEnd(std::size_t connection) const {
    const auto lock = await("the end of connection " + std::to_string(connection), [&] {
        return connection <= m_connections.size() && m_connections.at(connection - 1).ending != Ending::StillOpen;
    });
    return m_connections[connection - 1];
}

std::vector<ConnectionRecord> Journal::connections() const {
    const std::lock_guard lock(m_mutex);
    return m_connections;
}

std::vector<Request> Journal::select(std::optional<MessageType> type) const {
    std::vector<Request> requests;
    for (const ConnectionRecord& record : m_connections) {
        std::ranges::copy_if(record.requests, std::back_inserter(requests),
                             [type](const Request& request) { return !type || request.type == type; });
    }
    std::ranges::sort(requests, {}, &Request::order);
    return requests;
}

std::vector<Request> Journal::requests() const {
    const std::lock_guard lock(m_mutex);
    return select(std::nullopt);
}

std::vector<Request> Journal::requests(MessageType type) const {
    return awaitRequests(type, 0);
}

std::vector<Request> Journal::awaitRequests(MessageType type, std::size_t count) const {
    const auto lock = await(std::to_string(count) + " requests of type " + std::to_string(static_cast<int>(type)),
                            [&] { return select(type).size() >= count; });
    return select(type);
}

std::vector<SessionRecord> Journal::sessions() const {
    const std::lock_guard lock(m_mutex);
    std::vector<SessionRecord> sessions;
    for (const ConnectionRecord& record : m_connections) {
        if (record.session) {
            sessions.push_back(*record.session);
        }
    }
    return sessions;
}

std::size_t Journal::logons() const {
    const std::lock_guard lock(m_mutex);
    return m_logons;
}

std::size_t Journal::openSessions() const {
    const std::lock_guard lock(m_mutex);
    return m_openSessions;
}

void Journal::awaitOpenSessions(std::size_t count) const {
    await(std::to_string(count) + " open sessions", [&] { return m_openSessions == count; });
}

bool Journal::hasReceived(ByteView bytes) const {
    return std::ranges::any_of(requests(), [bytes](const Request& request) {
        return request.sent.find(bytes) != ByteView::npos || request.plain.find(bytes) != ByteView::npos;
    });
}

std::vector<Complaint> Journal::takeComplaints() {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_complaints, {});
}

std::size_t Journal::noteBegin(std::uint16_t clientPort) {
    const std::lock_guard lock(m_mutex);
    m_connections.emplace_back().clientPort = clientPort;
    return m_connections.size();
}

void Journal::noteTls(std::size_t connection, const TlsRecord& tls) {
    change(connection, [&](ConnectionRecord& record) { record.tls = tls; });
}

void Journal::noteInfoRequest(std::size_t connection, ByteView bytes) {
    log("connection ", connection, ", request 0: info exchange, ", bytes.size(), " bytes");
    change(connection, [&](ConnectionRecord& record) { record.infoRequest = bytes; });
}

void Journal::noteRequest(const Request& request) {
    if (m_settings.log) {
        log("connection ", request.connection, ", request ", request.number, ": message type ",
            static_cast<int>(request.type), ", ", request.sent.size(), " bytes, parts ", listed(request.kinds()));
    }
    if (m_settings.recordsRequests) {
        change(request.connection, [&](ConnectionRecord& record) {
            record.requests.push_back(request);
            ++m_requestCount;
        });
    }
}

void Journal::noteSession(std::size_t connection, const SessionRecord& session) {
    if (m_settings.recordsRequests) {
        change(connection, [&](ConnectionRecord& record) { record.session = session; });
    }
}

void Journal::noteSecret(std::size_t connection, const Bytes& secret) {
    change(connection, [&](ConnectionRecord& record) { record.secrets.push_back(secret); });
}

void Journal::noteLogon() {
    const std::lock_guard lock(m_mutex);
    ++m_logons;
    ++m_openSessions;
    m_changed.notify_all();
}

void Journal::noteLogoff() {
    const std::lock_guard lock(m_mutex);
    --m_openSessions;
    m_changed.notify_all();
}

void Journal::amend(RequestKey request, const std::function<void(Request&)>& amendment) {
    if (m_settings.recordsRequests) {
        change(request.connection,
               [&](ConnectionRecord& record) { amendment(record.requests.at(request.number - 1)); });
    }
}

void Journal::noteAnswer(std::size_t connection, const Request& request, std::size_t size) const {
    log("connection ", connection, ", reply ", request.number, ": ", size, " bytes");
}

void Journal::noteComplaints(std::size_t connection, std::size_t request, std::vector<Complaint> complaints) {
    for (Complaint& complaint : complaints) {
        complaint.connection = connection;
        complaint.request = request;
        log("complaint: ", complaint);
        const std::lock_guard lock(m_mutex);
        m_complaints.push_back(std::move(complaint));
    }
}

void Journal::noteEnd(std::size_t connection, Ending ending) {
    change(connection, [&](ConnectionRecord& record) { record.ending = ending; });
}

}  // namespace testserver
