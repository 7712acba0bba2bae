// All that the server has seen, for tests to wait for and to look at.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <vector>

#include "testserver/request.hpp"
#include "testserver/session_record.hpp"
#include "testserver/settings.hpp"

namespace testserver {

enum class Ending {
    StillOpen,
    ClosedByClient,
    ResetByClient,
    TimedOut,
    ClosedByRule,
    Disconnected,  ///< The client has sent DISCONNECT.
    Unreadable,    ///< The client sent something after which no further request can be found.
    Stopped,
    Failed,  ///< The server itself, or a test's rule, has thrown; a complaint says what.
};

struct ConnectionRecord {
    std::uint16_t clientPort = 0;
    Bytes infoRequest;  ///< As far as it came.
    std::vector<Request> requests;
    std::optional<SessionRecord> session;  ///< As it stood before its latest reply went out.
    TlsRecord tls;
    std::vector<Bytes> secrets;  ///< Every password and token that the server could read in a logon.
    Ending ending = Ending::StillOpen;
};

/// Where a request is in the journal.
struct RequestKey {
    RequestKey(const Request& request) : connection(request.connection), number(request.number) {}

    std::size_t connection;
    std::size_t number;
};

/// Connections are numbered from 1 in the order in which they were accepted. Any thread may use a journal.
class Journal {
public:
    explicit Journal(const Settings& settings) : m_settings(settings) {}

    // For tests. A wait that outlasts the time limit throws.

    /// The requests of all connections, as soon as there are `count` or more.
    std::vector<Request> awaitRequests(std::size_t count) const;
    ConnectionRecord awaitEnd(std::size_t connection) const;
    std::vector<ConnectionRecord> connections() const;

    /// The requests of all connections so far, in the order of their arrival; or only those of one type.
    std::vector<Request> requests() const;
    std::vector<Request> requests(MessageType type) const;

    /// The requests of this type, as soon as there are `count` or more.
    std::vector<Request> awaitRequests(MessageType type, std::size_t count) const;

    /// The sessions so far, in the order of their connections.
    std::vector<SessionRecord> sessions() const;

    std::size_t logons() const;
    std::size_t openSessions() const;

    /// Returns when exactly so many are open. A client that closes gets no reply, and so doesn't wait for the server.
    void awaitOpenSessions(std::size_t count) const;

    /// Whether these bytes occur in any recorded request, as it travelled or decompressed.
    bool hasReceived(ByteView bytes) const;

    /// Hands out the complaints so far, and forgets them.
    std::vector<Complaint> takeComplaints();

    // For the server.

    std::size_t noteBegin(std::uint16_t clientPort);
    void noteTls(std::size_t connection, const TlsRecord& tls);
    void noteInfoRequest(std::size_t connection, ByteView bytes);
    void noteRequest(const Request& request);
    void noteSession(std::size_t connection, const SessionRecord& session);
    void noteSecret(std::size_t connection, const Bytes& secret);
    void noteLogon();
    void noteLogoff();

    /// Changes the record of a request, unless no records are kept.
    void amend(RequestKey request, const std::function<void(Request&)>& amendment);

    void noteAnswer(std::size_t connection, const Request& request, std::size_t size) const;
    void noteComplaints(std::size_t connection, std::size_t request, std::vector<Complaint> complaints);
    void noteEnd(std::size_t connection, Ending ending);

private:
    template <class Change>
    void change(std::size_t connection, Change change);

    template <class Condition>
    std::unique_lock<std::mutex> await(const std::string& what, Condition condition) const;

    /// For a caller that holds the lock.
    std::vector<Request> select(std::optional<MessageType> type) const;

    template <class... Pieces>
    void log(const Pieces&... pieces) const;

    const Settings& m_settings;
    mutable std::mutex m_mutex;
    mutable std::condition_variable m_changed;
    std::vector<ConnectionRecord> m_connections;
    std::size_t m_requestCount = 0;
    std::size_t m_logons = 0;
    std::size_t m_openSessions = 0;
    std::vector<Complaint> m_complaints;
};

}  // namespace testserver
