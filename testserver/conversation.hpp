// One connection from its first byte to its end.
#pragma once

#include <atomic>

#include "testserver/journal.hpp"
#include "testserver/script.hpp"
#include "testserver/socket.hpp"

namespace testserver {

class Conversation {
public:
    Conversation(Socket socket, Settings const& settings, Script& script, Journal& journal);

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
    Ending deliver(Answer const& answer);
    Ending sendInPieces(ByteView bytes, Answer const& answer);
    Ending pause(std::chrono::microseconds time);
    Ending endingOf(Transfer transfer) const;

    /// The server's own reply; none to a message type that it doesn't know.
    std::optional<Reply> ownReply();
    void noteFindings();

    Socket m_socket;
    Settings const& m_settings;
    Script& m_script;
    Journal& m_journal;
    std::size_t const m_number;

    Request m_request;
    Findings m_findings;
    Logon m_logon;

    std::atomic<bool> m_stopped = false;
    std::atomic<bool> m_ended = false;
};

}  // namespace testserver
