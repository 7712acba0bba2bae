// All that the server has seen, for tests to wait for and to look at.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <vector>

#include "testserver/logon.hpp"

namespace testserver {

enum class Ending {
    StillOpen,
    ClosedByClient,
    ResetByClient,
    TimedOut,
    ClosedByRule,
    Unreadable,  ///< The client sent something behind which no further request can be found.
    Stopped,
    Failed,  ///< The server itself, or a test's rule, has thrown; a complaint says what.
};

struct ConnectionRecord {
    std::uint16_t clientPort = 0;
    Bytes infoRequest;  ///< As far as it came.
    std::vector<Request> requests;
    std::optional<Session> session;
    Ending ending = Ending::StillOpen;
};

/// Connections are numbered from 1 in the order in which they were accepted. Any thread may use a journal.
class Journal {
public:
    explicit Journal(Settings const& settings) : m_settings(settings) {}

    // For tests. A wait that outlasts the time limit throws.

    /// The requests of all connections, as soon as there are `count` or more.
    std::vector<Request> awaitRequests(std::size_t count) const;
    ConnectionRecord awaitEnd(std::size_t connection) const;
    std::vector<ConnectionRecord> connections() const;

    /// Hands out the complaints so far, and forgets them.
    std::vector<Complaint> takeComplaints();

    // For the server.

    std::size_t noteBegin(std::uint16_t clientPort);
    void noteInfoRequest(std::size_t connection, ByteView bytes);
    void noteRequest(std::size_t connection, Request const& request, std::optional<Session> const& session);
    void noteAnswer(std::size_t connection, Request const& request, std::size_t size) const;
    void noteComplaints(std::size_t connection, std::size_t request, std::vector<Complaint> complaints);
    void noteEnd(std::size_t connection, Ending ending);

private:
    template <class Change>
    void change(std::size_t connection, Change change);

    template <class Condition>
    std::unique_lock<std::mutex> await(std::string const& what, Condition condition) const;

    template <class... Pieces>
    void log(Pieces const&... pieces) const;

    Settings const& m_settings;
    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    std::vector<ConnectionRecord> m_connections;
    std::size_t m_requestCount = 0;
    std::vector<Complaint> m_complaints;
};

}  // namespace testserver
