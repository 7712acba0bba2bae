#include "testserver/journal.hpp"

#include <sstream>
#include <stdexcept>

namespace testserver {

template <class Change>
void Journal::change(std::size_t connection, Change change) {
    std::lock_guard const lock(m_mutex);
    change(m_connections.at(connection - 1));
    m_changed.notify_all();
}

template <class Condition>
std::unique_lock<std::mutex> Journal::await(std::string const& what, Condition condition) const {
    std::unique_lock lock(m_mutex);
    if (!m_changed.wait_for(lock, m_settings.timeLimit, condition)) {
        throw std::runtime_error("the test server has waited in vain for " + what);
    }
    return lock;
}

template <class... Pieces>
void Journal::log(Pieces const&... pieces) const {
    if (m_settings.log) {
        std::ostringstream line;
        (line << ... << pieces);
        m_settings.log(line.str());
    }
}

std::vector<Request> Journal::awaitRequests(std::size_t count) const {
    auto const lock = await(std::to_string(count) + " requests", [&] { return m_requestCount >= count; });
    std::vector<Request> requests;
    for (ConnectionRecord const& record : m_connections) {
        requests.insert(requests.end(), record.requests.begin(), record.requests.end());
    }
    return requests;
}

ConnectionRecord Journal::awaitEnd(std::size_t connection) const {
    auto const lock = await("the end of connection " + std::to_string(connection), [&] {
        return connection <= m_connections.size() && m_connections.at(connection - 1).ending != Ending::StillOpen;
    });
    return m_connections[connection - 1];
}

std::vector<ConnectionRecord> Journal::connections() const {
    std::lock_guard const lock(m_mutex);
    return m_connections;
}

std::vector<Complaint> Journal::takeComplaints() {
    std::lock_guard const lock(m_mutex);
    return std::exchange(m_complaints, {});
}

std::size_t Journal::noteBegin(std::uint16_t clientPort) {
    std::lock_guard const lock(m_mutex);
    m_connections.emplace_back().clientPort = clientPort;
    return m_connections.size();
}

void Journal::noteInfoRequest(std::size_t connection, ByteView bytes) {
    log("connection ", connection, ", request 0: info exchange, ", bytes.size(), " bytes");
    change(connection, [&](ConnectionRecord& record) { record.infoRequest = bytes; });
}

void Journal::noteRequest(std::size_t connection, Request const& request, std::optional<Session> const& session) {
    if (m_settings.log) {
        log("connection ", connection, ", request ", request.number, ": message type ", static_cast<int>(request.type),
            ", ", request.sent.size(), " bytes, parts ", listed(request.kinds()));
    }
    if (m_settings.recordsRequests) {
        change(connection, [&](ConnectionRecord& record) {
            record.requests.push_back(request);
            record.session = session;
            ++m_requestCount;
        });
    }
}

void Journal::noteAnswer(std::size_t connection, Request const& request, std::size_t size) const {
    log("connection ", connection, ", reply ", request.number, ": ", size, " bytes");
}

void Journal::noteComplaints(std::size_t connection, std::size_t request, std::vector<Complaint> complaints) {
    for (Complaint& complaint : complaints) {
        complaint.connection = connection;
        complaint.request = request;
        log("complaint: ", complaint);
        std::lock_guard const lock(m_mutex);
        m_complaints.push_back(std::move(complaint));
    }
}

void Journal::noteEnd(std::size_t connection, Ending ending) {
    change(connection, [&](ConnectionRecord& record) { record.ending = ending; });
}

}  // namespace testserver
