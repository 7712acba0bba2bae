#include "testserver/conversation.hpp"

namespace testserver {
namespace {

/// Without a pause the network joins the pieces again. Only the first ones get it, so that large replies stay quick.
constexpr std::chrono::microseconds kPauseBetweenPieces{200};
constexpr int kPausedPieces = 128;

}  // namespace

Conversation::Conversation(Socket socket, Settings const& settings, Script& script, Journal& journal)
    : m_socket(std::move(socket)),
      m_settings(settings),
      m_script(script),
      m_journal(journal),
      m_number(journal.noteBegin(m_socket.peerPort())),
      m_findings(settings.checksRequests),
      m_logon(settings) {}

void Conversation::run() noexcept {
    Ending ending = Ending::Failed;
    try {
        for (ending = exchangeInfo(); ending == Ending::StillOpen;) {
            ending = exchangeRequest();
        }
    } catch (std::exception const& failure) {
        ending = Ending::Failed;
        m_journal.noteComplaints(m_number, m_request.number, {{0, 0, 0, "the outcome", failure.what(), "an answer"}});
    }
    noteFindings();
    m_socket.close();
    m_journal.noteEnd(m_number, ending);
    m_ended = true;
}

void Conversation::stop() {
    m_stopped = true;
    m_socket.interrupt();
}

Ending Conversation::exchangeInfo() {
    m_request.sent.resize(kInfoRequest.size());
    Ending const ending = receive(0);
    m_journal.noteInfoRequest(m_number, m_request.sent);
    if (ending != Ending::StillOpen) {
        return ending;
    }
    if (m_request.sent != kInfoRequest) {
        m_findings.add(0, "the info request", toHex(m_request.sent), toHex(kInfoRequest));
        return Ending::Unreadable;
    }
    m_request.plain = m_request.sent;
    Answer answer;
    answer.bytes = std::make_shared<Bytes>(kInfoReply);
    m_script.apply(answer, m_request);
    return deliver(answer);
}

Ending Conversation::exchangeRequest() {
    ++m_request.number;
    if (Ending const ending = receiveRequest(); ending != Ending::StillOpen) {
        return ending;
    }
    std::optional<Reply> own = ownReply();
    bool const known = own.has_value();
    noteFindings();
    m_journal.noteRequest(m_number, m_request, m_logon.session());

    Answer answer;
    answer.reply = std::move(own).value_or(Reply());
    answer.reply.packetCount = m_request.packetCount;
    if (!m_script.apply(answer, m_request) && !known) {
        m_findings.add(at::messageType, "message type", std::to_string(static_cast<int>(m_request.type)),
                       "one that the server or a rule answers");
        noteFindings();
        answer.reply = Reply::error({7, "feature not supported"});
    }
    return deliver(answer);
}

std::optional<Reply> Conversation::ownReply() {
    switch (m_request.type) {
    case MessageType::Authenticate: return m_logon.authenticate(m_request, m_findings);
    case MessageType::Connect: return m_logon.connect(m_request, m_findings);
    default: return std::nullopt;
    }
}

Ending Conversation::receiveRequest() {
    m_request.sent.resize(kPacketHeaderSize);
    if (Ending const ending = receive(0); ending != Ending::StillOpen) {
        return ending;
    }
    auto const varpartLength = load<std::uint32_t>(m_request.sent, at::varpartLength);
    if (!isSoundVarpartLength(varpartLength, at::varpartLength, m_findings)) {
        return Ending::Unreadable;
    }
    m_request.sent.resize(kPacketHeaderSize + varpartLength);
    if (Ending const ending = receive(kPacketHeaderSize); ending != Ending::StillOpen) {
        return ending;
    }
    return readRequest(m_request, m_findings) ? Ending::StillOpen : Ending::Unreadable;
}

/// Fills the request's bytes from `from` to their end.
Ending Conversation::receive(std::size_t from) {
    Bytes& bytes = m_request.sent;
    std::size_t received = 0;
    Ending const ending = endingOf(m_socket.receive(std::span(bytes).subspan(from), received));
    // A client may give up at any moment, but not stay and wait for the answer to half a request.
    if (ending == Ending::TimedOut && from + received > 0) {
        m_findings.expect(from + received, "the number of bytes", static_cast<std::int64_t>(from + received),
                          std::ssize(bytes));
    }
    bytes.resize(from + received);
    return ending;
}

Ending Conversation::deliver(Answer const& answer) {
    Bytes made;
    bool const isReadyMade = answer.bytes != nullptr && answer.edits.empty();
    if (!isReadyMade) {
        made = answer.bytes != nullptr ? *answer.bytes : answer.reply.encode();
        for (auto const& edit : answer.edits) {
            edit(made);
        }
    }
    ByteView const bytes = ByteView(isReadyMade ? *answer.bytes : made).substr(0, answer.cutOffAt.value_or(SIZE_MAX));
    m_journal.noteAnswer(m_number, m_request, bytes.size());

    for (int round = 0; round <= answer.heartbeats; ++round) {
        Ending ending = pause(answer.pause);
        if (ending == Ending::StillOpen) {
            ending = sendInPieces(round < answer.heartbeats ? ByteView(Reply::heartbeat().encode()) : bytes, answer);
        }
        if (ending != Ending::StillOpen) {
            return ending;
        }
    }

    switch (answer.afterwards) {
    case Afterwards::GoOn: return Ending::StillOpen;
    case Afterwards::FallSilent: return endingOf(m_socket.awaitClose(m_settings.timeLimit));
    case Afterwards::Reset: m_socket.reset(); break;
    case Afterwards::Close: break;
    }
    return Ending::ClosedByRule;
}

Ending Conversation::sendInPieces(ByteView bytes, Answer const& answer) {
    std::size_t const pieceSize = std::max<std::size_t>(answer.pieceSize.value_or(SIZE_MAX), 1);
    Ending ending = Ending::StillOpen;
    for (int number = 0; ending == Ending::StillOpen && !bytes.empty(); ++number) {
        ByteView const piece = bytes.substr(0, number == 0 ? answer.firstPieceSize.value_or(pieceSize) : pieceSize);
        bytes.remove_prefix(piece.size());
        ending = endingOf(m_socket.send(piece));
        if (ending == Ending::StillOpen && !bytes.empty() && number < kPausedPieces) {
            ending = pause(kPauseBetweenPieces);
        }
    }
    return ending;
}

Ending Conversation::pause(std::chrono::microseconds time) {
    Transfer const transfer = time.count() > 0 ? m_socket.awaitClose(time) : Transfer::TimedOut;
    return transfer == Transfer::TimedOut ? Ending::StillOpen : endingOf(transfer);
}

Ending Conversation::endingOf(Transfer transfer) const {
    switch (transfer) {
    case Transfer::Done: return Ending::StillOpen;
    case Transfer::TimedOut: return Ending::TimedOut;
    case Transfer::Closed: return m_stopped ? Ending::Stopped : Ending::ClosedByClient;
    case Transfer::Reset: return m_stopped ? Ending::Stopped : Ending::ResetByClient;
    }
    return Ending::Failed;
}

void Conversation::noteFindings() {
    m_journal.noteComplaints(m_number, m_request.number, m_findings.take());
}

}  // namespace testserver
