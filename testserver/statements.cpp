#include "testserver/statements.hpp"

#include "testserver/commands.hpp"
#include "testserver/session.hpp"
#include "testserver/sql_statement.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

constexpr std::int32_t kNoCount = -2;
constexpr std::int32_t kFailed = -3;
constexpr std::uint8_t kEncryptionOption = 48;
/// To look whether the request has been cancelled takes as long as many rows do.
constexpr std::size_t kRowsBetweenLooks = 1024;

int dataFormatOf(const Options& connectOptions) {
    for (const std::uint8_t id : {23, 12}) {
        if (const Option* const option = findOption(connectOptions, id)) {
            return static_cast<int>(option->number);
        }
    }
    return 1;
}

bool describesEncryption(const Options& connectOptions) {
    const Option* const option = findOption(connectOptions, kEncryptionOption);
    return option != nullptr && option->number > 0;
}

ReplyPart printPart(const std::vector<std::string>& texts) {
    std::vector<Options> lines;
    for (const std::string& text : texts) {
        Bytes room;
        lines.push_back({Option::string(1, toCesu8(text, room))});
    }
    return ReplyPart::lines(PartKind::PrintOptions, lines);
}

void arrangeResults(const ReplyForms& forms, Reply& reply) {
    const auto isId = [](const ReplyPart& part) { return part.kind == PartKind::ResultSetId; };
    const auto first = std::ranges::find_if(reply.parts, isId);
    const auto count = std::ranges::count_if(reply.parts, isId);
    if (count == 1 && forms.putsRowsFirst && first + 1 != reply.parts.end() && first[1].kind == PartKind::ResultSet) {
        std::swap(first[0], first[1]);
    }
    if (count > 1 && forms.joinsResultIds) {
        for (auto next = first + 1; next != reply.parts.end(); ++next) {
            if (isId(*next)) {
                first->data += next->data;
                ++first->arguments;
            }
        }
        reply.parts.erase(std::remove_if(first + 1, reply.parts.end(), isId), reply.parts.end());
    }
}

Reply askForTables(const Execution& execution) {
    return Reply::of(FunctionCode::ParameterStreaming,
                     {ReplyPart::numbers(PartKind::IncompleteParameter, execution.unfinishedTables())});
}

}  // namespace

Statements::Statements(Session& session, Shared& shared, Database& database, Transaction& transaction)
    : m_session(session),
      m_shared(shared),
      m_database(database),
      m_transaction(transaction),
      m_dataFormat(dataFormatOf(session.record().connectOptions)),
      m_describesEncryption(describesEncryption(session.record().connectOptions)),
      m_statementIds(shared.settings),
      m_locatorIds(shared.settings),
      m_locators(m_locatorIds),
      m_cursors(shared.settings, m_dataFormat, m_locators) {}

std::optional<Reply> Statements::serve(const Work& work) {
    switch (work.request.type) {
    case MessageType::Prepare: return prepare(work);
    case MessageType::ExecuteDirect: return execute(compile(work.request), 0, work);
    case MessageType::Execute: {
        const std::uint64_t id = idIn(work.request);
        return execute(m_prepared.at(id), id, work);
    }
    case MessageType::DropStatementId: drop(idIn(work.request), 0); return Reply();
    case MessageType::FetchNext: return m_cursors.fetch(work);
    case MessageType::CloseResultSet: return m_cursors.close(work);
    case MessageType::ReadLob: return m_locators.read(work);
    case MessageType::FindLob: return m_locators.find(work);
    case MessageType::WriteLob: return writeLobs(work);
    case MessageType::InsertNextParameter: return addTableRows(work);
    case MessageType::Stream: return goOnStreaming(work);
    case MessageType::ExecuteItab: return executeItab(work);
    case MessageType::InsertNextItab: return writeItab(work);
    case MessageType::FetchNextItab: return m_cursors.fetchItab(work);
    default: return std::nullopt;
    }
}

void Statements::note(const Work& work) {
    // The statement may be one that only a rule has prepared.
    const auto found = m_prepared.find(peekId(work.request, PartKind::StatementId).value_or(0));
    if (work.request.type == MessageType::Execute && found != m_prepared.end()) {
        const Execution noted(found->second, found->first, work, m_shared.journal);
    }
}

std::shared_ptr<Statement> Statements::compile(const Request& request) {
    requiredPart(request, PartKind::Command);
    std::shared_ptr<const Definition> definition = m_shared.definitions.find(request.sql);
    if (std::optional<Definition> command = definition == nullptr ? findCommand(request.sql) : std::nullopt) {
        definition = std::make_shared<const Definition>(std::move(*command));
    }
    if (definition != nullptr) {
        return definedStatement(request.sql, std::move(definition), m_session, m_transaction);
    }
    return std::make_shared<SqlStatement>(request.sql, m_dataFormat, m_database, m_transaction);
}

std::uint64_t Statements::idIn(const Request& request) const {
    const RequestPart& part = requiredPart(request, PartKind::StatementId);
    const std::uint64_t id = onlyIdIn(part);
    if (!m_prepared.contains(id)) {
        throw Malformed(part.dataOffset(), "the statement id", std::to_string(id), "that of an open statement");
    }
    return id;
}

void Statements::dropAll(const RequestPart& part) {
    for (const std::uint64_t id : idsIn(part)) {
        drop(id, part.dataOffset());
    }
}

void Statements::drop(std::uint64_t id, std::size_t offset) {
    if (m_prepared.erase(id) == 0) {
        throw Malformed(offset, "the statement id", std::to_string(id), "that of an open statement");
    }
    endLastExecution(id);
}

void Statements::endLastExecution(std::uint64_t id) {
    m_awaitingTables.erase(id);
    m_itabRows.erase(id);
    m_locators.endAllOf({Locators::Owner::Kind::Statement, id});
}

Reply Statements::prepare(const Work& work) {
    std::shared_ptr<Statement> statement = compile(work.request);
    const Statement::Description& description = statement->description();
    const std::uint64_t id = m_statementIds.next();
    Reply reply = Reply::of(description.functionCode, {ReplyPart::ids(PartKind::StatementId, {id})});
    if (!description.parameters.empty()) {
        reply.parts.push_back(parameterMetadata(description.parameters, m_describesEncryption));
    }
    if (!description.columns.empty()) {
        reply.parts.push_back(resultMetadata(description.columns, m_describesEncryption));
    }
    m_prepared.emplace(id, std::move(statement));
    return reply;
}

Reply Statements::execute(std::shared_ptr<Statement> statement, std::uint64_t id, const Work& work) {
    endLastExecution(id);
    Execution execution(std::move(statement), id, work, m_shared.journal);
    if (!execution.unfinishedTables().empty()) {
        return askForTables(m_awaitingTables.emplace(id, std::move(execution)).first->second);
    }
    if (const std::vector<StreamRound>& rounds = execution.statement().definition().streams; !rounds.empty()) {
        m_streaming.emplace(std::move(execution));
        m_streamRound = 0;
        return askForStreams(rounds.front());
    }
    execution.openLobs(m_locatorIds);
    if (!execution.unfinishedLobs().empty()) {
        return awaitLobs(std::move(execution));
    }
    return answer(execution, run(execution, work), work);
}

Reply Statements::addTableRows(const Work& work) {
    auto waiting = m_awaitingTables.extract(idIn(work.request));
    if (!waiting) {
        throw Malformed(at::messageType, "message type", "91", "EXECUTE first");
    }
    Execution& execution = waiting.mapped();
    execution.addTableRows(work.request);
    if (!execution.unfinishedTables().empty()) {
        return askForTables(m_awaitingTables.insert(std::move(waiting)).position->second);
    }
    return answer(execution, run(execution, work), work);
}

Reply Statements::goOnStreaming(const Work& work) {
    if (!m_streaming) {
        throw Malformed(at::messageType, "message type", "4", "a request for streams first");
    }
    Execution execution = *std::move(m_streaming);
    m_streaming.reset();
    const std::vector<StreamRound>& rounds = execution.statement().definition().streams;
    checkStreamAnswer(rounds[m_streamRound], work.request, work.findings);
    if (++m_streamRound < rounds.size()) {
        m_streaming.emplace(std::move(execution));
        return askForStreams(rounds[m_streamRound]);
    }
    return answer(execution, run(execution, work), work);
}

Reply Statements::executeItab(const Work& work) {
    const std::uint64_t id = idIn(work.request);
    const std::shared_ptr<Statement>& statement = m_prepared.at(id);
    if (dynamic_cast<const SqlStatement*>(statement.get()) != nullptr ||
        (statement->isQuery() && !statement->definition().itab)) {
        throw SqlError({kGeneralError, "the statement is not defined with an internal table"});
    }
    itabVersionOf(work.request);
    if (statement->isQuery()) {
        return execute(statement, id, work);
    }
    m_itabRows.erase(id);
    return writeItab(work);
}

Reply Statements::writeItab(const Work& work) {
    const std::uint64_t id = idIn(work.request);
    Statement& statement = *m_prepared.at(id);
    const std::shared_ptr<Itab>& table = statement.definition().itab;
    ItabChunk chunk = ItabChunk::of(requiredPart(work.request, PartKind::ItabChunk), table != nullptr);
    statement.begin();
    m_transaction.include(work.request);
    m_shared.journal.amend(work.request, [](Request& request) { request.fate = Fate::Executed; });

    Reply reply = Reply::of(statement.description().functionCode);
    if (!chunk.boxesAreComplete || !chunk.stringsAreComplete) {
        m_itabRows[id] += chunk.rows;
    } else {
        // A client doesn't count the completing chunk's rows when earlier chunks had some.
        const std::uint64_t earlierRows = std::exchange(m_itabRows[id], 0);
        const std::uint64_t rows = earlierRows > 0 ? earlierRows : chunk.rows;
        if (rows > kLargestVarpart) {
            throw SqlError({kGeneralError, "no reply can hold a count for so many rows"});
        }
        reply.parts.push_back(ReplyPart::rowsAffected(std::vector(rows, statement.definition().count)));
    }
    if (table != nullptr) {
        table->add(std::move(chunk));
    }
    return reply;
}

Reply Statements::awaitLobs(Execution execution) {
    Statement& statement = execution.statement();
    if (statement.isQuery()) {
        throw SqlError({kGeneralError, "a query needs all data of its LOBs with the execution"});
    }
    statement.begin();
    m_transaction.beginWrite();
    const FunctionCode code = statement.description().functionCode;
    const std::vector<std::int32_t> counts(execution.arguments().rows(), code == FunctionCode::Insert ? 1 : kNoCount);
    Reply reply = Reply::of(
        code, {ReplyPart::rowsAffected(counts), ReplyPart::ids(PartKind::WriteLobReply, execution.unfinishedLobs())});
    m_awaitingLobs.push_back(std::move(execution));
    return reply;
}

Reply Statements::writeLobs(const Work& work) {
    const RequestPart& part = requiredPart(work.request, PartKind::WriteLobRequest);
    std::vector<std::list<Execution>::iterator> touched;
    for (const LobPiece& piece : work.request.lobPieces()) {
        m_locatorIds.expectGiven(piece.locator, part.dataOffset(), "the locator");
        const auto execution =
            std::ranges::find_if(m_awaitingLobs, [&](const Execution& one) { return one.hasLob(piece.locator); });
        if (execution == m_awaitingLobs.end()) {
            throw SqlError({kGeneralError, "the locator has ended"});
        }
        if (!execution->appendToLob(piece.locator, piece.data, (piece.options & lobOption::isLast) != 0)) {
            throw Malformed(part.dataOffset(), "the locator", std::to_string(piece.locator),
                            "that of an unfinished LOB");
        }
        if (std::ranges::count(touched, execution) == 0) {
            touched.push_back(execution);
        }
    }

    std::vector<std::uint64_t> stillOpen;
    std::list<Execution> finished;
    for (const auto& execution : touched) {
        const std::vector<std::uint64_t> locators = execution->unfinishedLobs();
        stillOpen.insert(stillOpen.end(), locators.begin(), locators.end());
        if (locators.empty()) {
            finished.splice(finished.end(), m_awaitingLobs, execution);
        }
    }
    Reply reply = Reply::of(FunctionCode::WriteLob, {ReplyPart::ids(PartKind::WriteLobReply, stillOpen)});
    for (const Execution& execution : finished) {
        Report report = run(execution, work);
        if (!report.errors.empty()) {  // the client has been told that these rows are written
            m_transaction.rollback();
            throw SqlError(report.errors.front());
        }
        addOutcome(execution, std::move(report.outcome), work, reply);
    }
    return reply;
}

Statements::Report Statements::run(const Execution& execution, const Work& work) {
    Statement& statement = execution.statement();
    const std::size_t rows = execution.arguments().rows();
    Report report;
    std::vector<bool> skipped(rows, true);
    try {
        runRows(execution, report, skipped);
    } catch (const SqlError& error) {
        // A packet whose rows can't be read any more is refused as one, and has no counts.
        const bool refusesPacket = error.entry.code == kStaleDescription;
        report = {std::vector(refusesPacket ? 0 : rows, kFailed),
                  std::vector(statement.isWrite() && !refusesPacket ? rows : 1, error.entry),
                  {}};
    }
    execution.noteRun(skipped);
    if (statement.isWrite()) {
        m_transaction.include(execution.request());
    }
    if (m_transaction.isLost() || (!report.errors.empty() && m_session.isInterrupted())) {
        m_transaction.rollback();
    }

    const bool isDdl = statement.description().functionCode == FunctionCode::Ddl;
    if (isDdl && report.errors.empty() && m_session.record().autocommitDdl.value_or(true) && !work.plan.rollsBack) {
        m_session.commit();
    }
    return report;
}

/// Throws the `SqlError` by which all rows fail.
void Statements::runRows(const Execution& execution, Report& report, std::vector<bool>& skipped) {
    Statement& statement = execution.statement();
    const Plan& plan = execution.plan();
    const std::size_t rows = execution.arguments().rows();
    if (rows > 1 && statement.isQuery() && !statement.isWrite()) {
        throw SqlError({kGeneralError, "a query takes one parameter row"});
    }
    statement.begin();
    report.counts.reserve(rows);
    for (std::size_t index = 0; index < rows && (report.errors.empty() || !plan.stopsAtFirstFailure); ++index) {
        if (index % kRowsBetweenLooks == kRowsBetweenLooks - 1 && m_session.isInterrupted()) {
            throw SqlError({kGeneralError, "the array was interrupted"});
        }
        try {
            if (const auto failing = plan.failingRows.find(index); failing != plan.failingRows.end()) {
                throw SqlError(failing->second);
            }
            report.outcome.results.clear();
            statement.run(execution.arguments().row(index), execution.tables(), report.outcome);
            report.counts.push_back(report.outcome.count);
            skipped[index] = false;
        } catch (const SqlError& error) {
            if (m_transaction.isLost() || m_session.isInterrupted()) {
                throw;
            }
            report.counts.push_back(kFailed);
            report.errors.push_back(error.entry);
        }
    }
}

Reply Statements::answer(const Execution& execution, Report report, const Work& work) {
    Reply reply = Reply::of(execution.statement().description().functionCode);
    if (!report.errors.empty()) {
        reply.kind = SegmentKind::Error;
        reply.parts.push_back(ReplyPart::errors(report.errors));
    }
    const bool isArray = execution.arguments().rows() > 1;
    const bool countsRows = execution.statement().isWrite() || (isArray && !execution.statement().isQuery());
    if (countsRows && !report.counts.empty()) {
        reply.parts.push_back(ReplyPart::rowsAffected(report.counts));
    }
    const bool readsItab = execution.request().type == MessageType::ExecuteItab;
    if (isArray || readsItab || !report.errors.empty()) {
        report.outcome.results.clear();
        report.outcome.output.clear();
    }
    if (readsItab && report.errors.empty()) {
        m_cursors.open(*execution.statement().definition().itab, execution.statement().sql(), work, reply);
    }
    addOutcome(execution, std::move(report.outcome), work, reply);
    return reply;
}

void Statements::addOutcome(const Execution& execution, Outcome outcome, const Work& work, Reply& reply) {
    const Statement::Description& description = execution.statement().description();
    const bool isPrepared = execution.request().type == MessageType::Execute;
    if (!outcome.output.empty()) {
        const auto cells = std::make_shared<const Row>(std::move(outcome.output));
        const Locators::Source source{cells, {Locators::Owner::Kind::Statement, execution.statementId()}};
        ReplyPart& part = reply.parts.emplace_back(ReplyPart{PartKind::OutputParameters, 1, {}});
        auto cell = cells->begin();
        for (const Parameter& parameter : description.parameters) {
            if (parameter.mode != Mode::In && cell != cells->end()) {
                m_cursors.appendValue(part.data, (cell++)->view(), parameter.type, parameter.encryption, source, work);
            }
        }
    }
    for (const std::shared_ptr<const Result>& result : outcome.results) {
        if (!isPrepared || outcome.results.size() > 1 || result->columns != description.columns) {
            reply.parts.push_back(resultMetadata(result->columns, m_describesEncryption));
        }
        m_cursors.open(result, execution.statement().sql(), work, reply);
    }
    arrangeResults(m_shared.settings.forms, reply);
    if (!outcome.printLines.empty()) {
        reply.parts.push_back(printPart(outcome.printLines));
    }
    reply.parts.insert(reply.parts.end(), outcome.parts.begin(), outcome.parts.end());
}

const std::string* Statements::sqlOf(const Request& request) const {
    if (request.type == MessageType::FetchNext || request.type == MessageType::FetchNextItab) {
        return m_cursors.sqlOf(request);
    }
    const auto found = m_prepared.find(peekId(request, PartKind::StatementId).value_or(0));
    return request.type != MessageType::DropStatementId && found != m_prepared.end() ? &found->second->sql() : nullptr;
}

bool Statements::hasUnfinishedLobs() const {
    return !m_awaitingLobs.empty();
}

void Statements::endTransaction(Fate ending, std::uint64_t request) {
    m_cursors.endWith(ending, request);
    m_locators.endAllOf({});
    m_awaitingLobs.clear();
}

void Statements::fail(const Work& work, const ErrorEntry& error, Reply& reply) {
    m_cursors.endOpenedBy(work.request.order);
    const ReplyPart* const counts = reply.find(PartKind::RowsAffected);
    const std::size_t rows = counts != nullptr ? counts->arguments : 0;
    reply.kind = SegmentKind::Error;
    reply.parts = {ReplyPart::errors(std::vector(std::max<std::size_t>(rows, 1), error))};
    if (rows > 0) {
        reply.parts.push_back(ReplyPart::rowsAffected(std::vector(rows, kFailed)));
    }
}

void Statements::clear() {
    m_streaming.reset();
    m_awaitingLobs.clear();
    m_awaitingTables.clear();
    m_prepared.clear();
}

}  // namespace testserver
