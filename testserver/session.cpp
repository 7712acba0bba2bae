#include "testserver/session.hpp"

#include <thread>

#include "testserver/reader.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

constexpr std::uint8_t kSequenceOption = 1;  // of STATEMENT CONTEXT
constexpr std::uint8_t kSchemaOption = 3;    // likewise
constexpr std::chrono::milliseconds kPauseWhileBlocked{2};

/// A client takes every other request with the commit flag for committed, whatever the reply says.
bool heedsCommitFlag(MessageType type) {
    return type != MessageType::Prepare && type != MessageType::CloseResultSet && type != MessageType::DropStatementId;
}

/// These have nothing to do with the transaction, and their replies tell nothing about the session.
bool isAside(MessageType type) {
    return type == MessageType::Ping || type == MessageType::ClientPing || type == MessageType::ClientReattach ||
           type == MessageType::Disconnect;
}

Bytes sequenceOf(std::uint64_t number, const std::vector<std::size_t>& sizes) {
    Bytes sequence;
    append<std::uint64_t>(sequence, number);
    sequence.resize(sizes[number % sizes.size()], '+');
    return sequence;
}

/// Whether the request's parts reach its end. Where they don't, there has been a complaint.
bool isReadToItsEnd(const Request& request) {
    const std::vector<RequestPart>& parts = request.parts;
    const std::size_t end =
        parts.empty() ? at::firstPart : parts.back().dataOffset() + padded(parts.back().data.size());
    return end >= request.plain.size();
}

}  // namespace

Session::Session(SessionRecord record, Shared& shared, const Line& line, std::size_t connection)
    : m_record(std::move(record)),
      m_shared(shared),
      m_connection(connection),
      m_line(&line),
      m_database(shared.file, shared.settings.timeLimit, [this] { return isInterrupted(); }),
      m_transaction(m_database, shared.journal,
                    [this](Fate ending) {
                        m_statements.endTransaction(ending, m_requestOrder);
                        m_distribution.end(ending);
                    }),
      m_statements(*this, shared, m_database, m_transaction),
      m_distribution(*this, *shared.landscape, m_transaction),
      m_lines{&line} {
    noteRecord();
    m_shared.journal.noteLogon();
}

bool Session::attach(const Line& line) {
    const std::lock_guard lock(m_linesMutex);
    if (m_lines.empty()) {
        return false;
    }
    m_lines.push_back(&line);
    return true;
}

void Session::detach(const Line& line) {
    {
        const std::lock_guard lock(m_linesMutex);
        std::erase(m_lines, &line);
        if (!m_lines.empty()) {
            return;
        }
    }
    m_shared.sessions.remove(shared_from_this());
    const auto lock = use(line);
    const bool isCommitted = m_distribution.leave();
    m_statements.clear();
    if (m_distribution.hasPreparedWork()) {
        m_shared.sessions.keep(shared_from_this());
    } else {
        try {
            if (isCommitted) {
                m_transaction.commit();
            }
        } catch (const SqlError&) {  // It has rolled back, and there is nobody left to hear of it.
        }
        m_database.close();
        m_transaction.rollback();
    }
    m_record.isOpen = false;
    m_record.isWriting = false;
    m_shared.journal.noteSession(m_connection, m_record);
    m_shared.journal.noteLogoff();
}

std::unique_lock<std::mutex> Session::use(const Line& line) {
    std::unique_lock lock(m_useMutex);
    m_line = &line;
    return lock;
}

void Session::leadFollowers() {
    std::unique_lock lock(m_useMutex);
    const std::vector<Distribution::Follower> followers = m_distribution.takeFollowers();
    lock.unlock();
    for (const auto& [follower, fate] : followers) {
        if (const std::shared_ptr<Session> session = follower.lock()) {
            session->follow(fate);
        }
    }
}

/// A commit that fails here can't be taken back elsewhere: what it throws becomes a complaint.
void Session::follow(Fate fate) {
    static const Line nobody{[] { return false; }, nullptr};
    const auto lock = use(nobody);
    if (!m_record.isOpen && !m_transaction.isWriting()) {
        return;
    }
    m_requestOrder = 0;
    m_mustRollBack = false;
    if (fate == Fate::Committed) {
        commit();
    } else {
        rollback();
    }
    m_transaction.takeFlags();
    noteRecord();
}

void Session::noteRecord() {
    m_record.isWriting = m_transaction.isWriting();
    m_record.openStatements = m_statements.openStatements();
    m_record.openCursors = m_statements.openCursors();
    m_shared.journal.noteSession(m_connection, m_record);
}

void Session::identify(Request& request) {
    request.connectionId = m_record.connectionId;
    if (const std::string* const sql = m_statements.sqlOf(request)) {
        request.sql = *sql;
    }
    m_isCancelled = false;  // from here on a test can see the request, and cancel it
}

void Session::checkAddress(const Request& request, Findings& findings) {
    findings.expect(at::sessionId, "session id", request.sessionId, m_record.sessionId);
    const std::int64_t first = request.packetCount == 0 ? 0 : 1;
    findings.expect(at::packetCount, "packet count", request.packetCount,
                    m_packetCount ? std::int64_t{*m_packetCount} + 1 : first);
    m_packetCount = request.packetCount;
    const std::vector<std::size_t>& sizes = m_shared.settings.forms.sequenceSizes;
    const Options context = request.options(PartKind::StatementContext);
    if (const Option* const sequence = findOption(context, kSequenceOption); sequence != nullptr && !sizes.empty()) {
        const ByteView text = sequence->text;
        if (text.size() < sizeof m_sequence || text != sequenceOf(load<std::uint64_t>(text, 0), sizes)) {
            findings.add(sequence->offset, "the sequence", toHex(text), "one that a reply had");
        }
    }
    if (!m_record.has(feature::reattach) || request.type == MessageType::Disconnect) {
        findings.expect(at::packetOptions, "the reattach option", request.offersReattach ? 1 : 0, 0);
    }
}

std::optional<Reply> Session::serve(const Work& work) {
    const MessageType type = work.request.type;
    m_requestOrder = work.request.order;
    m_mustRollBack = work.plan.rollsBack;
    std::optional<Reply> reply = attempt(work);
    if (!reply) {
        return reply;
    }
    // An execution notes its own fate, when it has run.
    if (work.plan.executes && reply->kind != SegmentKind::Error && type != MessageType::Execute &&
        type != MessageType::ExecuteDirect) {
        m_shared.journal.amend(work.request, [](Request& request) { request.fate = Fate::Executed; });
    }
    if (m_isCancelled && reply->kind == SegmentKind::Error) {
        m_transaction.rollback();
        m_statements.fail(work, {139, "current operation cancelled by request and transaction rolled back"}, *reply);
    }
    if (!isAside(type)) {
        finishTransaction(work, *reply);
        addSessionParts(*reply);
        m_distribution.noteLobs(m_statements.hasUnfinishedLobs());
    }
    noteRecord();
    return reply;
}

std::optional<Reply> Session::attempt(const Work& work) {
    if (!isReadToItsEnd(work.request)) {
        return Reply::error({kGeneralError, "malformed request: a part can't be read"});
    }
    try {
        takeAccompanyingParts(work);
        if (work.plan.executes) {
            std::optional<Reply> reply = dispatch(work);
            if (reply && work.plan.startsDistribution) {
                reply->parts.push_back(m_distribution.start());
            }
            return reply;
        }
        m_statements.note(work);
        return Reply();
    } catch (const SqlError& error) {
        return Reply::error(error.entry);
    } catch (const Malformed& fault) {
        work.findings.add(fault.offset, fault.what(), fault.found, fault.expected);
        return Reply::error({kGeneralError, std::string("malformed request: ") + fault.what() + " is " + fault.found +
                                                ", expected " + fault.expected});
    }
}

void Session::takeAccompanyingParts(const Work& work) {
    if (const RequestPart* const dropped = work.request.find(PartKind::DropStatementId)) {
        m_statements.dropAll(*dropped);
    }
    if (const RequestPart* const context = work.request.find(PartKind::SessionContext)) {
        m_record.sessionContext = context->options;
    }
    if (const RequestPart* const token = work.request.find(PartKind::TransactionId);
        token != nullptr && work.request.type != MessageType::XaJoin) {
        m_distribution.join(*token);
    }
    for (auto& [name, value] : work.request.clientInfo()) {
        m_record.clientInfo[name] = std::move(value);
    }
}

std::optional<Reply> Session::dispatch(const Work& work) {
    switch (work.request.type) {
    case MessageType::Ping: return Reply();
    case MessageType::Disconnect: endCookie(work.request.options(PartKind::SessionCookie)); return Reply();
    case MessageType::ClientPing: return Reply{{{PartKind::ClientPing, 0, {}}}};
    case MessageType::Commit: commit(); return Reply::of(FunctionCode::Commit);
    case MessageType::Rollback: rollback(); return Reply::of(FunctionCode::Rollback);
    case MessageType::ClientReattach: requiredPart(work.request, PartKind::SessionReattach); return Reply();
    default: break;
    }
    std::optional<Reply> reply = m_statements.serve(work);
    return reply ? std::move(reply) : m_distribution.serve(work.request);
}

void Session::commit() {
    if (m_statements.hasUnfinishedLobs()) {
        m_transaction.rollback();
        throw SqlError({kGeneralError, "a LOB is incomplete, and the transaction is rolled back"});
    }
    if (m_mustRollBack) {
        return;
    }
    if (!m_distribution.decideToCommit()) {
        m_transaction.rollback();
        throw SqlError({kGeneralError, "a session of the transaction has gone or awaits a LOB, and it is rolled back"});
    }
    m_transaction.commit();
}

void Session::endCookie(const Options& options) {
    const Option* const cookie = findOption(options, 1);
    if (cookie != nullptr && cookie->type == OptionType::String) {
        m_shared.landscape->cookies.use([&](auto& cookies) {
            cookies.erase({m_record.user, cookie->text + m_record.clientId});
        });
    }
}

void Session::setSchema(const std::string& name) {
    m_record.schema = name;
    m_schemaWasSet = true;
}

void Session::block(bool heedsInterruptions) {
    m_isDeaf = !heedsInterruptions;
    const auto end = std::chrono::steady_clock::now() + m_shared.settings.timeLimit;
    while (!(heedsInterruptions ? isInterrupted() : m_line->isAbandoned()) && std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(kPauseWhileBlocked);
    }
    m_isDeaf = false;
    throw SqlError({kGeneralError, "the statement was blocked"});
}

void Session::interrupt(Interruption kind) {
    if (kind == Interruption::Cancel) {
        m_isCancelled = true;
    } else if (!m_isDeaf) {
        const std::lock_guard lock(m_linesMutex);
        for (const Line* const line : m_lines) {
            line->hangUp();
        }
    }
}

void Session::finishTransaction(const Work& work, Reply& reply) {
    if (work.plan.rollsBack) {
        m_transaction.rollback();
    }
    const bool commits = work.request.commits && heedsCommitFlag(work.request.type);
    if (commits && work.plan.executes && !m_transaction.ending() && !m_statements.hasUnfinishedLobs()) {
        try {
            commit();
        } catch (const SqlError& error) {
            m_statements.fail(work, error.entry, reply);
        }
    }
}

void Session::addSessionParts(Reply& reply) {
    if (const std::vector<std::uint8_t> flags = m_transaction.takeFlags(); !flags.empty()) {
        reply.parts.push_back(ReplyPart::transactionFlags(flags));
    }
    Options context;
    if (const std::vector<std::size_t>& sizes = m_shared.settings.forms.sequenceSizes; !sizes.empty()) {
        context.push_back(Option::binary(kSequenceOption, sequenceOf(++m_sequence, sizes)));
    }
    if (std::exchange(m_schemaWasSet, false)) {
        Bytes room;
        context.push_back(Option::string(kSchemaOption, toCesu8(m_record.schema, room)));
    }
    if (!context.empty()) {
        reply.parts.push_back(ReplyPart::options(PartKind::StatementContext, context));
    }
}

}  // namespace testserver
