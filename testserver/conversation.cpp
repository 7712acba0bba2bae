#include "testserver/conversation.hpp"

#include <algorithm>

#include "testserver/tls_stream.hpp"
#include "testserver/websocket_stream.hpp"

namespace testserver {
namespace {

/// Without a pause the network joins the pieces again. Only the first ones get it, so that large replies stay quick.
constexpr std::chrono::microseconds kPauseBetweenPieces{200};
constexpr int kPausedPieces = 128;

std::atomic<std::uint64_t> requestsOfProcess = 0;

/// A rule's actions; none when no rule is for the request.
std::span<const Action> actionsOf(const std::shared_ptr<const std::vector<Action>>& rule) {
    return rule != nullptr ? std::span(*rule) : std::span<const Action>();
}

bool isLogon(MessageType type) {
    return type == MessageType::Authenticate || type == MessageType::Connect;
}

}  // namespace

Conversation::Conversation(Socket socket, Shared& shared)
    : m_socket(std::move(socket)),
      m_stream(std::make_unique<SocketStream>(m_socket)),
      m_shared(shared),
      m_settings(shared.settings),
      m_journal(shared.journal),
      m_number(m_journal.noteBegin(m_socket.peerPort())),
      m_findings(m_settings.checksRequests),
      m_logon(shared),
      m_line{[this] { return m_stopped || m_socket.isAbandoned(); }, [this] { stop(); }} {
    m_request.connection = m_number;
}

void Conversation::run() noexcept {
    Ending ending = Ending::Failed;
    try {
        if (m_settings.webSocket) {
            m_stream = std::make_unique<WebSocketStream>(m_socket, *m_settings.webSocket);
        }
        if (m_settings.tls) {
            m_stream = std::make_unique<TlsStream>(std::move(m_stream), *m_settings.tls, m_shared.tls,
                                                   [this](const TlsRecord& tls) { m_journal.noteTls(m_number, tls); });
        }
        for (ending = exchangeInfo(); ending == Ending::StillOpen;) {
            ending = exchangeRequest();
        }
    } catch (const std::exception& failure) {
        ending = Ending::Failed;
        m_journal.noteComplaints(m_number, m_request.number, {{0, 0, 0, "the outcome", failure.what(), "an answer"}});
    }
    noteFindings();
    endSession();
    m_socket.close();
    m_journal.noteEnd(m_number, ending);
    m_ended = true;
}

void Conversation::stop() {
    m_stopped = true;
    m_socket.interrupt();
}

Ending Conversation::exchangeInfo() {
    resizeRequest(kInfoRequest.size());
    const Ending ending = receive(0);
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
    const auto rule = m_shared.script.choose(m_request);
    for (const Action& action : actionsOf(rule)) {
        action(answer, m_request);
    }
    return deliver(answer);
}

Ending Conversation::exchangeRequest() {
    ++m_request.number;
    if (const Ending ending = receiveRequest(); ending != Ending::StillOpen) {
        return ending;
    }
    m_request.order = ++requestsOfProcess;
    checkRequest();
    m_journal.noteRequest(m_request);

    const auto rule = m_shared.script.choose(m_request);
    Plan plan;
    for (const Action& action : actionsOf(rule)) {
        action.plan(plan, m_request);
    }
    Answer answer;
    if (!answerOwn(answer, plan) && rule == nullptr) {
        m_findings.add(at::messageType, "message type", std::to_string(static_cast<int>(m_request.type)),
                       "one that the server or a rule answers");
        answer.reply = Reply::error({7, "feature not supported"});
    }
    if (!isLogon(m_request.type)) {
        answer.reply.sessionId = m_request.sessionId;
    }
    answer.reply.packetCount = m_request.packetCount;
    noteFindings();
    if (rule != nullptr) {
        answer.reply.takeInTails();
    }
    for (const Action& action : actionsOf(rule)) {
        action(answer, m_request);
    }
    exchangeHeldAnswer(answer);
    const Ending ending = deliver(answer);
    const bool disconnects = m_session != nullptr && m_request.type == MessageType::Disconnect && plan.executes;
    return ending == Ending::StillOpen && disconnects ? Ending::Disconnected : ending;
}

void Conversation::checkRequest() {
    const auto lock = m_session != nullptr ? m_session->use(m_line) : std::unique_lock<std::mutex>();
    if (m_session != nullptr) {
        m_session->identify(m_request);
    }
    if (m_session == nullptr || isLogon(m_request.type) || m_request.type == MessageType::Ping) {
        checkOutsideSession(m_request, m_findings);
    } else {
        m_session->checkAddress(m_request, m_findings);
        checkInsideSession(m_request, m_findings);
    }
    noteFindings();
}

bool Conversation::answerOwn(Answer& answer, const Plan& plan) {
    if (isLogon(m_request.type)) {
        if (plan.executes) {
            answer.reply = m_request.type == MessageType::Connect ? connect() : authenticate(plan);
        }
        return true;
    }
    if (m_request.type == MessageType::DbConnectInfo) {
        answer.reply = m_logon.locateDatabase(m_request, m_findings);
        return true;
    }
    if (m_session == nullptr) {
        return false;
    }
    answer.isSilent = m_request.type == MessageType::Ping || m_request.type == MessageType::Disconnect;
    auto lock = m_session->use(m_line);
    std::optional<Reply> reply = m_session->serve({m_request, plan, m_findings});
    lock.unlock();
    m_session->leadFollowers();
    const bool isKnown = reply.has_value();
    answer.reply = std::move(reply).value_or(Reply());
    return isKnown;
}

Reply Conversation::authenticate(const Plan& plan) {
    Reply reply = m_logon.authenticate(m_request, m_findings);
    const RequestPart* const wish = m_request.find(PartKind::SessionReattach);
    if (wish == nullptr || reply.kind == SegmentKind::Error) {
        return reply;
    }
    const Option* const id = findOption(wish->options, reattachOption::sessionId);
    const Option* const token = findOption(wish->options, reattachOption::token);
    const std::shared_ptr<Session> session = id != nullptr ? m_shared.sessions.withSessionId(id->number) : nullptr;
    const bool isEntitled = m_logon.hasShownCookie() && session != nullptr && token != nullptr &&
                            !token->text.empty() && token->text == session->record().reattachToken;
    const bool moves = isEntitled && !plan.refusesReattach && m_session == nullptr && session->attach(m_line);
    if (moves) {
        m_session = session;
    }
    reply.parts.push_back(
        ReplyPart::options(PartKind::SessionReattach, {Option::integer(reattachOption::serverStatus, moves ? 0 : 1)}));
    return reply;
}

Reply Conversation::connect() {
    Reply reply = m_logon.connect(m_request, m_findings);
    if (const std::optional<SessionRecord>& record = m_logon.session(); record && reply.kind == SegmentKind::Reply) {
        endSession();
        m_session = std::make_shared<Session>(*record, m_shared, m_line, m_number);
        m_shared.sessions.add(m_session);
    }
    return reply;
}

void Conversation::exchangeHeldAnswer(Answer& answer) {
    if (m_session == nullptr || (!answer.awaitsReattach && m_request.type != MessageType::ClientReattach)) {
        return;
    }
    const auto lock = m_session->use(m_line);
    std::optional<Answer>& held = m_session->heldAnswer();
    if (answer.awaitsReattach) {
        held = std::exchange(answer, {});
        answer.reply.sessionId = m_request.sessionId;
        askForReattach(answer.reply, Reattach::DuringRequest);
    } else if (held && answer.afterwards == Afterwards::GoOn) {
        answer = *std::exchange(held, std::nullopt);
    }
    answer.reply.packetCount = m_request.packetCount;
}

void Conversation::endSession() {
    if (const std::shared_ptr<Session> session = std::exchange(m_session, nullptr)) {
        session->detach(m_line);
    }
}

Ending Conversation::receiveRequest() {
    m_request.sent = {};
    Ending ending = Ending::StillOpen;
    do {
        resizeRequest(kPacketHeaderSize);
        ending = receive(0);
    } while (ending == Ending::TimedOut && m_request.sent.empty() && m_session != nullptr);
    if (ending != Ending::StillOpen) {
        return ending;
    }
    const auto varpartLength = load<std::uint32_t>(m_request.sent, at::varpartLength);
    if (!isSoundVarpartLength(varpartLength, at::varpartLength, m_findings)) {
        return Ending::Unreadable;
    }
    resizeRequest(kPacketHeaderSize + varpartLength);
    if (ending = receive(kPacketHeaderSize); ending != Ending::StillOpen) {
        return ending;
    }
    return readRequest(m_request, m_findings) ? Ending::StillOpen : Ending::Unreadable;
}

void Conversation::resizeRequest(std::size_t size) {
    // The memory serves again unless the journal, a rule or an unfinished execution has kept the last request.
    if (size > m_capacity || m_settings.recordsRequests || m_request.sentMemory.use_count() > 1) {
        std::shared_ptr<char[]> memory = std::make_unique_for_overwrite<char[]>(size);
        std::ranges::copy(m_request.sent, memory.get());
        m_request.sentMemory = std::move(memory);
        m_capacity = size;
    }
    m_request.sent = {m_request.sentMemory.get(), size};
}

/// Fills the request's bytes from `from` to their end.
Ending Conversation::receive(std::size_t from) {
    const std::span<char> bytes(m_request.sentMemory.get(), m_request.sent.size());
    std::size_t received = 0;
    const Ending ending = endingOf(m_stream->receive(bytes.subspan(from), received));
    // A client may give up at any moment, but not stay and wait for the answer to half a request.
    if (ending == Ending::TimedOut && from + received > 0) {
        m_findings.expect(from + received, "the number of bytes", static_cast<std::int64_t>(from + received),
                          std::ssize(bytes));
    }
    m_request.sent = m_request.sent.substr(0, from + received);
    return ending;
}

Ending Conversation::deliver(const Answer& answer) {
    Bytes made;
    const bool isReadyMade = answer.bytes != nullptr && answer.edits.empty();
    if (!isReadyMade && (answer.bytes != nullptr || !answer.isSilent)) {
        made = answer.bytes != nullptr ? *answer.bytes : answer.reply.encode();
        for (const auto& edit : answer.edits) {
            edit(made);
        }
    }
    const ByteView bytes = ByteView(isReadyMade ? *answer.bytes : made).substr(0, answer.cutOffAt.value_or(SIZE_MAX));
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
    case Afterwards::TakeLeave: m_stream->takeLeave(); break;
    case Afterwards::Close: break;
    }
    return Ending::ClosedByRule;
}

Ending Conversation::sendInPieces(ByteView bytes, const Answer& answer) {
    const std::size_t pieceSize = std::max<std::size_t>(answer.pieceSize.value_or(SIZE_MAX), 1);
    Ending ending = Ending::StillOpen;
    for (int number = 0; ending == Ending::StillOpen && !bytes.empty(); ++number) {
        const ByteView piece = bytes.substr(0, number == 0 ? answer.firstPieceSize.value_or(pieceSize) : pieceSize);
        bytes.remove_prefix(piece.size());
        ending = endingOf(m_stream->send(piece));
        if (ending == Ending::StillOpen && !bytes.empty() && number < kPausedPieces) {
            ending = pause(kPauseBetweenPieces);
        }
    }
    return ending;
}

Ending Conversation::pause(std::chrono::microseconds time) {
    const Transfer transfer = time.count() > 0 ? m_socket.awaitClose(time) : Transfer::TimedOut;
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
