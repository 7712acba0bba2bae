// One connection from its first byte to its end.
#pragma once

#include <atomic>

#include "testserver/logon.hpp"
#include "testserver/session.hpp"
#include "testserver/stream.hpp"

namespace testserver {

class Conversation {
public:
    Conversation(Socket socket, Shared& shared);

    /// Answers request after request, then closes the socket and notes how the connection ended.
    void run() noexcept;

    /// Makes `run` return soon. For another thread.
    void stop();

    bool hasEnded() const { return m_ended; }

private:
    // Each step returns `Ending::StillOpen` when the next one may follow.
    Ending exchangeInfo();
    Ending exchangeRequest();
    Ending receiveRequest();
    Ending receive(std::size_t from);
    Ending deliver(const Answer& answer);
    Ending sendInPieces(ByteView bytes, const Answer& answer);
    Ending pause(std::chrono::microseconds time);
    Ending endingOf(Transfer transfer) const;

    /// Makes room for a request of `size` bytes, and keeps those that it has.
    void resizeRequest(std::size_t size);
    void checkRequest();

    /// Does the work and makes the server's own answer. False for a message type that it doesn't know.
    bool answerOwn(Answer& answer, const Plan& plan);
    Reply connect();
    Reply authenticate(const Plan& plan);

    /// Holds an answer back for a reattach, or puts one that was held in the place of this.
    void exchangeHeldAnswer(Answer& answer);
    void endSession();
    void noteFindings();

    Socket m_socket;
    std::unique_ptr<Stream> m_stream;  // all bytes go through it; the socket itself is only watched and closed
    Shared& m_shared;
    const Settings& m_settings;
    Journal& m_journal;
    const std::size_t m_number;

    Request m_request;
    std::size_t m_capacity = 0;  // of the request's memory
    Findings m_findings;
    Logon m_logon;
    const Session::Line m_line;
    std::shared_ptr<Session> m_session;

    std::atomic<bool> m_stopped = false;
    std::atomic<bool> m_ended = false;
};

}  // namespace testserver
