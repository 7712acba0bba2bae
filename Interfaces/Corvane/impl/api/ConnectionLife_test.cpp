// The lives of connections: random programs run against servers that drop, delay, refuse and roll back at random
// requests. What a program was told must agree with what the servers have:
//
// - a write that has succeeded, and whose transaction was committed with success, is there exactly once;
// - what was rolled back is gone;
// - when writes that have succeeded are lost, a call says so before a commit can succeed again;
// - no commit fails for a loss unless something was lost.
//
// TALVO_SEED=4711 runs that program alone, and TALVO_PROGRAMS=100000 so many from there on. Of a program that fails,
// the shortest form that still does is printed, with what its calls returned.
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <random>

#include "testing/api_fixture.hpp"
#include "testing/environment.hpp"

namespace {

using namespace testing;
using namespace testserver;
using Corvane::succeeded;
using Item = Corvane::Corvane_ConnectionItem;

// What the server says when it refuses a request, and when it has ended the transaction as well.
const ErrorEntry REFUSED{301, "refused"};
const ErrorEntry ROLLED_BACK{133, "rolled back"};
const ErrorEntry FATAL{139, "fatal", ErrorLevel::Fatal};

// ---- What a connection's program may expect of its writes

enum class Expected {
    Open,      ///< Its transaction has not ended.
    Doubtful,  ///< Written under auto-commit while the session could not commit: there, unless a loss is reported.
    There,
    Gone,
    Unknown,
};

class Ledger {
public:
    void expect(int write, Expected expected) { m_writes[write] = {expected, 0}; }

    bool hasOpen() const {
        return std::ranges::any_of(m_writes, [](const auto& write) { return write.second.expected == Expected::Open; });
    }

    /// With `Unknown`, either all or none of its writes are there.
    void endTransaction(Expected expected) {
        ++m_transactions;
        replace(Expected::Open, {expected, m_transactions});
    }
    void settleDoubts(Expected expected) { replace(Expected::Doubtful, {expected, 0}); }

    /// `copies` has the number of committed copies of each write. Returns what is wrong with them, or an empty text.
    std::string compare(const std::map<int, int>& copies) const {
        std::map<int, bool> isTransactionThere;
        for (const auto& [number, write] : m_writes) {
            const auto found = copies.find(number);
            const int count = found != copies.end() ? found->second : 0;
            const std::string name = "write " + std::to_string(number);
            if (count > 1) {
                return name + " is there " + std::to_string(count) + " times";
            }
            if (count == 0 && (write.expected == Expected::There || write.expected == Expected::Doubtful)) {
                return name + " is lost";
            }
            if (count == 1 && (write.expected == Expected::Gone || write.expected == Expected::Open)) {
                return name + " is there, though it was rolled back";
            }
            if (write.transaction != 0 && write.expected == Expected::Unknown &&
                isTransactionThere.emplace(write.transaction, count == 1).first->second != (count == 1)) {
                return name + " is there without the rest of its transaction, or the rest without it";
            }
        }
        return "";
    }

private:
    struct Write {
        Expected expected;
        int transaction;  ///< 0 when it stands for itself.
    };

    void replace(Expected old, Write with) {
        for (auto& [number, write] : m_writes) {
            write = write.expected == old ? with : write;
        }
    }

    std::map<int, Write> m_writes;
    int m_transactions = 0;
};

// ---- Programs

class Actor;

struct Kind {
    const char* name;
    int weight;
    int range;  ///< The step's number is 1 to this: of rows, or for a fault of the request from here on.
    void (Actor::*perform)(int number);
    bool isFault = false;
};

struct Step {
    const Kind* kind;
    int number;
    std::size_t actor;
};

struct Program {
    bool startsWithAutoCommit = false;
    bool isPooled = false;
    std::size_t actors = 1;
    std::size_t servers = 1;
    bool hasImplicitSessions = false;
    bool joinsOnPrepare = false;
    const char* primaryConnection = "ANCHOR";
    std::vector<Step> steps = {};
};

/// The servers, and what the connections share.
struct World {
    explicit World(const Program& from) : program(from), servers(program.servers, settingsFor(program)) {
        for (std::size_t index = 0; index < servers.size(); ++index) {
            servers[index].define([this, index](const std::string& sql) { return definitionOf(sql, index); });
        }
        if (servers.size() > 1) {
            for (const char* const sql : {INSERT, LOOK_UP}) {
                servers.always(When::sql(MessageType::Prepare, sql), addsPart(partitionsOver(servers.size())));
            }
        }
    }

    static Settings settingsFor(const Program& program) {
        Settings settings = quickServer();
        settings.users.push_back({"ANN", "Secret2", {kScramSha256}});
        settings.connectOptions = {Option::boolean(47, program.hasImplicitSessions)};
        settings.features = program.joinsOnPrepare ? feature::joinOnPrepare : 0;
        return settings;
    }

    static ReplyPart partitionsOver(std::size_t count) {
        return count == 2 ? hashPartitions({{1}}, {{{1}}, {{2}}}) : hashPartitions({{1}}, {{{1}}, {{2}}, {{3}}});
    }

    /// The statements need no table: the journal knows what has become of each execution.
    std::optional<Definition> definitionOf(const std::string& sql, std::size_t server) {
        Definition definition{.run = [this, server](const Call& call, Outcome&) {
            latestSessions[server] = call.session.record().connectionId;
        }};
        if (sql == INSERT) {
            definition.parameters = {{TypeCode::Int}};
        } else if (sql == INSERT_TEXT) {
            definition.parameters = {{TypeCode::Int}, {TypeCode::NVarChar, 30'000}};
        } else if (sql == INSERT_BLOB) {
            definition.parameters = {{TypeCode::Int}, {TypeCode::Blob}};
        } else if (sql == LOOK_UP) {
            definition.functionCode = FunctionCode::Select;
            definition.parameters = {{TypeCode::Int}};
            definition.results = {{.columns = {{"N", TypeCode::Int}}, .rows = {{1}}}};
        } else if (sql == SELECT) {
            definition.functionCode = FunctionCode::Select;
            definition.results = {{.columns = {{"N", TypeCode::Int}}, .rows = {{1}}, .repeatedTo = 400}};
        } else if (sql.starts_with("UPDATE #")) {
            definition.functionCode = FunctionCode::Update;
        } else if (!sql.starts_with("INSERT #")) {
            return std::nullopt;
        }
        return definition;
    }

    template <class... Actions>
    void arm(int request, const Actions&... actions) {
        const auto left = std::make_shared<std::atomic<int>>(request);
        const When any = When::anyRequest();
        const auto meets = [=, this](const Request& sent) {
            const bool isDue = any.accepts(sent) && left->fetch_sub(1) == 1;
            faults += isDue ? 1 : 0;
            return isDue;
        };
        servers.always(meets, actions...);
    }

    /// Returns how many copies of each write were committed.
    std::map<int, int> committed() {
        std::map<int, int> copies;
        for (std::size_t index = 0; index < servers.size(); ++index) {
            servers[index].journal().awaitOpenSessions(0);
            for (const Request& request : servers[index].journal().requests()) {
                if (const std::size_t sign = request.sql.find('#');
                    sign != std::string::npos && request.fate == Fate::Committed) {
                    ++copies[std::stoi(request.sql.substr(sign + 1))];
                }
                for (const ParameterRow& row : request.rows) {
                    if (row.fate == Fate::Committed) {
                        ++copies[load<std::int32_t>(row.fields.at(0).bytes, 0)];
                    }
                }
            }
        }
        return copies;
    }

    template <class... Pieces>
    void note(const Pieces&... pieces) {
        std::ostringstream text;
        (text << ... << pieces);
        report += text.str();
    }

    static constexpr const char* INSERT = "INSERT INTO T VALUES (?)";
    static constexpr const char* INSERT_TEXT = "INSERT INTO TEXTS VALUES (?, ?)";
    static constexpr const char* INSERT_BLOB = "INSERT INTO BLOBS VALUES (?, ?)";
    static constexpr const char* SELECT = "SELECT MANY";
    static constexpr const char* LOOK_UP = "SELECT ONE WHERE N = ?";

    const Program& program;
    std::atomic<int> faults = 0;  ///< That have struck.
    /// Of each server, the connection id of the session that ran the last statement there.
    std::array<std::atomic<std::int32_t>, 3> latestSessions = {};
    CheckedSystem servers;
    NetworkRuntime runtime;
    std::optional<Corvane::Corvane_Environment> environment{&runtime};
    int writes = 0;
    std::string report;
    std::string failure;  ///< The first that showed while the program ran.
};

// ---- A connection, and all that its program can do

class Actor {
public:
    explicit Actor(World& world) : m_world(world) {
        m_world.note("\n  connect: ");
        connect(0);
    }

    const Ledger& ledger() const { return m_ledger; }

    void insert(int) { writeText("INSERT #"); }
    void update(int) { writeText("UPDATE #"); }

    void insertBatch(int count) {
        const bool commitsAtOnce = m_connection->getAutoCommit();
        const int first = m_world.writes + 1;
        for (int row = 0; row < count; ++row) {
            m_statement->addBatch(("INSERT #" + std::to_string(newWrite())).c_str());
        }
        const bool hasSucceeded = heedExecution(m_statement->executeBatch(), m_statement);
        const std::int32_t* const statuses = m_statement->getRowStatus();
        for (int row = 0; row < count; ++row) {
            expect(first + row, hasSucceeded || (statuses != nullptr && statuses[row] > 0), commitsAtOnce);
        }
    }

    void insertAndCommit(int) {
        const int number = newWrite();
        m_statement->addBatch(("INSERT #" + std::to_string(number)).c_str());
        m_statement->addBatch("COMMIT");
        const Corvane_Retcode result = m_statement->executeBatch();
        const std::int32_t* const statuses = m_statement->getRowStatus();
        takeSessions();
        m_mustNotCommit = m_mustNotCommit && (statuses == nullptr || statuses[0] <= 0);
        heedCommit(result, m_statement);
        m_ledger.expect(number, succeeded(result) ? Expected::There : Expected::Unknown);
    }

    void insertRows(int count) {
        if (prepare(m_insert)) {
            writeRows(m_insert, count);
        }
    }

    /// Two of these rows fill a packet.
    void insertTexts(int count) {
        if (prepare(m_insertText)) {
            static const std::string text(30'000, 'x');
            std::vector<const char*> texts(count, text.c_str());
            m_insertText.statement->bindParameterAddr(2, CORVANE_HOSTTYPE_ASCII, texts.data(), nullptr,
                                                      std::ssize(text));
            writeRows(m_insertText, count);
        }
    }

    void beginPieces(int) {
        if (m_unfinished >= 0 || !prepare(m_insertBlob)) {
            return;
        }
        static std::string piece(70'000, 'x');  // more than a packet, so that the server gets to know the value
        long long length = std::ssize(piece);
        short index = 0;
        void* address = nullptr;
        const int number = bindNewWrites(m_insertBlob, 1)[0];
        m_insertBlob.statement->bindParameter(2, CORVANE_HOSTTYPE_BINARY, nullptr, &m_atExecute, 0);
        Corvane_Retcode result = m_insertBlob.statement->execute();
        result = result == CORVANE_NEED_DATA ? m_insertBlob.statement->nextParameter(index, address) : result;
        result = result == CORVANE_NEED_DATA ? m_insertBlob.statement->putData(piece.data(), &length) : result;
        m_unfinished = number;
        m_faultsWithoutLoss = -1;  // a commit that finds it incomplete may fail again
        if (!heedExecution(result, m_insertBlob.statement)) {
            m_unfinished = -1;
        }
    }
    void finishPieces(int) {
        if (m_unfinished >= 0) {
            short index = 0;
            void* address = nullptr;
            const bool commitsAtOnce = m_connection->getAutoCommit();
            const Corvane_Retcode result = m_insertBlob.statement->nextParameter(index, address);
            const int number = std::exchange(m_unfinished, -1);
            expect(number, heedExecution(result, m_insertBlob.statement), commitsAtOnce);
        }
    }
    void giveUpPieces(int) {
        if (m_unfinished >= 0) {
            const Corvane_Retcode result = m_insertBlob.statement->clearParameters();
            m_ledger.expect(std::exchange(m_unfinished, -1), Expected::Gone);
            heed(result, m_insertBlob.statement);
        }
    }

    void beginHandle(int) {
        if (m_openHandle >= 0 || !prepare(m_insertHandle)) {
            return;
        }
        const int number = bindNewWrites(m_insertHandle, 1)[0];
        m_insertHandle.statement->bindParameter(2, CORVANE_HOSTTYPE_BLOB, &m_handle, nullptr, sizeof m_handle);
        // Under auto-commit it is refused, and so no execution.
        const bool isExecution = !m_connection->getAutoCommit();
        const Corvane_Retcode result = m_insertHandle.statement->execute();
        const bool hasSucceeded =
            isExecution ? heedExecution(result, m_insertHandle.statement) : heed(result, m_insertHandle.statement);
        m_openHandle = hasSucceeded ? number : -1;
    }
    void finishHandle(int) {
        if (m_openHandle >= 0) {
            char piece[] = "piece";
            long long length = sizeof piece;
            const int number = std::exchange(m_openHandle, -1);
            const Corvane_Retcode put = m_handle.putData(piece, &length);
            if (heed(succeeded(put) ? m_handle.close() : put, m_insertHandle.statement)) {
                expect(number, true, m_connection->getAutoCommit());  // which a refused commit has left on
            }
            takeSessions();  // or the other connection's next statement would take it for its own
        }
    }

    void query(int) {
        m_rows = heedExecution(m_query->execute(World::SELECT), m_query) ? m_query->getResultSet() : nullptr;
        if (m_rows != nullptr) {
            m_rows->setFetchSize(100);
        }
    }
    void lookUp(int number) {
        if (prepare(m_lookUp)) {
            m_lookUp.writes = {number};
            m_lookUp.statement->bindParameter(1, CORVANE_HOSTTYPE_INT4, m_lookUp.writes.data(), nullptr, 4);
            heedExecution(m_lookUp.statement->execute(), m_lookUp.statement);
        }
    }
    /// Reads on, by so many tens of rows. Half-way through a chunk the client fetches the next one ahead.
    void fetch(int tens) {
        Corvane_Retcode result = CORVANE_OK;
        for (int left = 10 * tens; left > 0 && m_rows != nullptr && succeeded(result); --left) {
            result = m_rows->next();
        }
        if (m_rows != nullptr) {
            heed(result, m_rows);
        }
    }
    void closeCursor(int) {
        if (m_rows != nullptr) {
            m_rows->close();
        }
    }

    void commit(int) { heedCommit(m_connection->commit(), m_connection); }
    void commitByText(int) { heedCommit(m_statement->execute("COMMIT"), m_statement); }
    void rollback(int) { heedRollback(m_connection->rollback(), m_connection); }
    void rollbackByText(int) { heedRollback(m_statement->execute("ROLLBACK"), m_statement, /*reportsLostRows=*/false); }

    void switchAutoCommitOn(int) {
        if (!m_connection->getAutoCommit()) {
            m_connection->setAutoCommit(true);
            heedCommit(m_connection->error() ? CORVANE_NOT_OK : CORVANE_OK, m_connection);
            m_ledger.endTransaction(Expected::Unknown);  // after a refusal, the next statement commits it
        }
    }
    void switchAutoCommitOff(int) { m_connection->setAutoCommit(false); }

    void setLevel(int level) {
        m_level = heed(m_connection->setTransactionIsolation(level), m_connection) ? level : 1;
        m_snapshot = {};
    }
    void setSchema(int) { heedExecution(m_statement->execute("SET SCHEMA S"), m_statement); }
    void switchUser(int) {
        m_mustNotCommit = false;
        m_faultsWithoutLoss = -1;
        m_snapshot = {};  // the next statements open sessions for that user, which join the transaction
        m_hasSwitchedUser |=
            heed(m_connection->switchUser("ANN", "Secret2", Corvane_StringEncodingType::UTF8), m_connection);
    }

    /// All that a transaction manager does with one branch.
    void runBranch(int inserts) {
        if (m_connection->getAutoCommit() || m_ledger.hasOpen() || m_unfinished >= 0) {
            return;
        }
        const std::string name = std::to_string(++m_world.writes);
        Corvane::Corvane_Xid branch{1, static_cast<std::int32_t>(name.size()), 0, {}};
        name.copy(reinterpret_cast<char*>(branch.data), name.size());
        m_isInBranch = heed(m_connection->xaStart(&branch, Corvane::CORVANE_TMNOFLAGS), m_connection);
        if (m_isInBranch) {
            m_mustNotCommit = false;
            for (; inserts > 0; --inserts) {
                insert(0);
            }
            m_world.note(", end: ");
            if (heed(m_connection->xaEnd(&branch, Corvane::CORVANE_TMSUCCESS), m_connection)) {
                m_world.note(", commit: ");
                heedCommit(m_connection->xaCommit(&branch, true), m_connection);
                m_isInBranch = false;
            } else {
                m_world.note(", roll back: ");
                m_isInBranch = !heed(m_connection->xaRollback(&branch), m_connection);  // it may still be open
            }
        }
        m_world.note(", rollback: ");
        rollback(0);
    }

    void connect(int) {
        // A pooled connect with the same properties leaves an open connection as it is.
        const bool keepsSession = m_world.program.isPooled && m_connection->isConnected() && !m_hasSwitchedUser;
        Corvane::Corvane_ConnectProperties properties;
        properties.setBooleanProperty("autocommit", m_world.program.startsWithAutoCommit);
        properties.setBooleanProperty("_corvane_pooling", m_world.program.isPooled);
        properties.setProperty("distribution", "statement");
        properties.setProperty("primaryConnection", m_world.program.primaryConnection);
        const bool hasSucceeded = heed(m_connection->connect(m_world.servers[0].address().c_str(), "", "DEMO",
                                                             "Secret1", Corvane_StringEncodingType::UTF8, properties),
                                       m_connection);
        if (keepsSession || (!hasSucceeded && m_connection->isConnected())) {  // the old session could not be closed
            return;
        }
        if (!hasSucceeded) {
            m_ledger.settleDoubts(Expected::Unknown);  // its error is all that will be said
        }
        endTransaction(Expected::Gone);
        m_mustNotCommit = m_isInBranch = m_hasSwitchedUser = false;
        m_level = 1;
        m_unfinished = -1;
        m_rows = nullptr;
        m_statement = m_connection->createStatement();
        m_query = m_connection->createStatement();
        for (Prepared* const one : {&m_lookUp, &m_insert, &m_insertText, &m_insertBlob, &m_insertHandle}) {
            one->statement = m_connection->createPreparedStatement();
            one->statement->setPacketSize(65536);
            one->isReady = false;
        }
    }
    void close(int) {
        heedRollback(m_connection->close(), m_connection);
        if (!m_connection->isConnected()) {
            endTransaction(Expected::Gone);
        }
    }
    void commitAndClose(int) { heedCommit(m_connection->commitWorkRelease(), m_connection); }

    // Faults, at a request from here on.
    void loseRequest(int request) { m_world.arm(request, closesBefore()); }
    void loseReply(int request) { m_world.arm(request, closesAfter(0)); }
    void endSession(int request) { m_world.arm(request, takesLeave()); }
    void refuse(int request) { m_world.arm(request, failsWith(REFUSED)); }
    void rollBack(int request) { m_world.arm(request, failsWith(ROLLED_BACK), rollsBack()); }
    void failFatally(int request) { m_world.arm(request, failsWith(FATAL)); }
    void spoilReply(int request) { m_world.arm(request, withField<std::int16_t>(at::segmentCount, 0)); }
    void delay(int request) { m_world.arm(request, sendsHeartbeats(1, std::chrono::milliseconds(1))); }

private:
    struct Prepared {
        const char* sql;
        Corvane::Corvane_PreparedStatement* statement = nullptr;
        bool isReady = false;
        std::vector<std::int32_t> writes = {};  ///< That are bound.
    };

    enum class Told { Success, Failure, Nonsense, RolledBack, Lost };

    Told note(Corvane_Retcode result, Item* item) {
        if (succeeded(result) || result == CORVANE_NO_DATA_FOUND || result == CORVANE_NEED_DATA) {
            m_world.note("OK");
            return Told::Success;
        }
        const std::string text = errorOf(item);
        m_world.note(text.substr(0, text.find(" {")));
        bool isLost = false;
        bool isRolledBack = false;
        bool isNonsense = false;
        Corvane::Corvane_ErrorHndl& error = item->error();
        for (bool more = error; more; more = error.nextError() == CORVANE_OK) {  // the first needn't be the cause
            const int code = error.getErrorCode();
            isLost = isLost || code == -10807 || code == -10806;
            isNonsense = isNonsense || code == -10905;
            isRolledBack = isRolledBack || (code > 0 && std::strstr(error.getErrorText(), "rolled back") != nullptr);
        }
        if (isLost || isRolledBack) {
            m_ledger.settleDoubts(Expected::Unknown);
        }
        return isLost ? Told::Lost : isRolledBack ? Told::RolledBack : isNonsense ? Told::Nonsense : Told::Failure;
    }

    void endTransaction(Expected expected) {
        m_ledger.endTransaction(expected);
        m_snapshot = {};
        m_openHandle = -1;
    }

    /// Whether the session waits for a large object. A handle may be open under auto-commit after a refused commit.
    bool isWaiting() const { return m_unfinished >= 0 || m_openHandle >= 0; }

    /// Whether calls have returned whose writes are not committed. The row of an open handle is there already.
    bool hasWritten() const { return m_ledger.hasOpen() || m_openHandle >= 0; }

    /// After a call that would have reported a loss.
    void settleDoubts() {
        if (!isWaiting()) {
            m_ledger.settleDoubts(Expected::There);
        }
    }

    /// For a call that ends no transaction. Returns whether it has succeeded.
    bool heed(Corvane_Retcode result, Item* item) {
        const Told told = note(result, item);
        if (told == Told::Lost || told == Told::RolledBack) {
            // Commits fail then, until a new transaction begins. A branch has a commit of its own.
            m_mustNotCommit = m_mustNotCommit || (hasWritten() && (told == Told::Lost || !m_isInBranch));
            // Of two sessions, the one that has rolled back need not be the one that has written.
            const bool isCertain = told == Told::Lost || m_world.servers.size() == 1;
            endTransaction(isCertain ? Expected::Gone : Expected::Unknown);
            if (told == Told::RolledBack && !m_mustNotCommit && m_faultsWithoutLoss == m_world.faults - 1) {
                noteNothingToLose();  // all that has struck since is this, and it was told to the only one concerned
            }
        }
        return told == Told::Success;
    }

    void noteNothingToLose() { m_faultsWithoutLoss = isWaiting() || m_isInBranch ? -1 : m_world.faults.load(); }

    /// For a statement. The next one that runs after a reported loss begins a new transaction.
    bool heedExecution(Corvane_Retcode result, Item* item) {
        const std::array<std::int32_t, 3> sessions = takeSessions();
        const bool hasSucceeded = heed(result, item);
        m_mustNotCommit = m_mustNotCommit && !hasSucceeded;
        if (hasSucceeded && m_connection->getAutoCommit()) {
            settleDoubts();
        }
        for (std::size_t server = 0; server < sessions.size(); ++server) {
            if (!hasSucceeded || m_level == 1 || m_connection->getAutoCommit() || sessions[server] == 0) {
                continue;
            }
            if (m_snapshot[server] != 0 && m_snapshot[server] != sessions[server]) {
                fail("a transaction above READ COMMITTED goes on in another session");
            }
            m_snapshot[server] = sessions[server];
        }
        return hasSucceeded;
    }

    std::array<std::int32_t, 3> takeSessions() {
        std::array<std::int32_t, 3> sessions;
        std::ranges::transform(m_world.latestSessions, sessions.begin(), [](auto& one) { return one.exchange(0); });
        return sessions;
    }

    void heedCommit(Corvane_Retcode result, Item* item) {
        const bool hadWrites = hasWritten();
        switch (note(result, item)) {
        case Told::Success:
            if (m_mustNotCommit) {
                fail("a commit succeeds after its writes were lost");
            }
            settleDoubts();
            endTransaction(Expected::There);
            noteNothingToLose();
            break;
        case Told::Lost:
            // The text is a statement, which fails with any lost session.
            if (item == m_connection && !m_mustNotCommit && m_faultsWithoutLoss == m_world.faults) {
                fail("a commit fails though nothing was lost");
            }
            m_mustNotCommit = m_mustNotCommit || hadWrites;
            endTransaction(Expected::Unknown);
            break;
        case Told::RolledBack:
            m_mustNotCommit = m_mustNotCommit || hadWrites;
            endTransaction(Expected::Gone);
            break;
        case Told::Nonsense:  // the server may have committed, and the session is given up
            m_mustNotCommit = m_mustNotCommit || hadWrites;
            m_ledger.settleDoubts(Expected::Unknown);
            endTransaction(Expected::Unknown);
            break;
        case Told::Failure: break;
        }
    }

    /// Of stored rows that the rollback itself has cost, the text leaves the report to the next call.
    void heedRollback(Corvane_Retcode result, Item* item, bool reportsLostRows = true) {
        m_mustNotCommit = false;  // nobody waits for the lost writes any more
        const Told told = note(result, item);
        if (told == Told::Success && reportsLostRows) {
            settleDoubts();
            noteNothingToLose();
        }
        if (told != Told::Failure || !m_connection->isConnected()) {
            endTransaction(Expected::Gone);
        }
    }

    void fail(const char* reason) {
        if (m_world.failure.empty()) {
            m_world.failure = reason;
        }
    }

    int newWrite() {
        const int number = ++m_world.writes;
        m_world.note('#', number, ' ');
        m_ledger.expect(number, Expected::Gone);
        return number;
    }

    void expect(int write, bool hasSucceeded, bool commitsAtOnce) {
        m_mustNotCommit = m_mustNotCommit && !hasSucceeded;  // one row of an array that has run is enough
        m_ledger.expect(write, !hasSucceeded    ? (commitsAtOnce ? Expected::Unknown : Expected::Gone)
                               : !commitsAtOnce ? Expected::Open
                               : isWaiting()    ? Expected::Doubtful
                                                : Expected::There);
    }

    void writeText(const std::string& verb) {
        const int number = newWrite();
        const bool commitsAtOnce = m_connection->getAutoCommit();
        const Corvane_Retcode result = m_statement->execute((verb + std::to_string(number)).c_str());
        expect(number, heedExecution(result, m_statement), commitsAtOnce);
    }

    bool prepare(Prepared& prepared) {
        prepared.isReady = prepared.isReady || heed(prepared.statement->prepare(prepared.sql), prepared.statement);
        return prepared.isReady;
    }

    const std::vector<std::int32_t>& bindNewWrites(Prepared& prepared, int count) {
        prepared.writes.resize(count);
        std::ranges::generate(prepared.writes, [this] { return newWrite(); });
        prepared.statement->bindParameter(1, CORVANE_HOSTTYPE_INT4, prepared.writes.data(), nullptr,
                                          sizeof prepared.writes[0]);
        prepared.statement->setBatchSize(count);
        return prepared.writes;
    }

    void writeRows(Prepared& prepared, int count) {
        const std::vector<std::int32_t>& writes = bindNewWrites(prepared, count);
        const bool commitsAtOnce = m_connection->getAutoCommit();
        const bool hasSucceeded = heedExecution(prepared.statement->execute(), prepared.statement);
        const std::int32_t* const statuses = count > 1 ? prepared.statement->getRowStatus() : nullptr;
        for (int row = 0; row < count; ++row) {
            expect(writes[row], hasSucceeded || (statuses != nullptr && statuses[row] > 0), commitsAtOnce);
        }
    }

    World& m_world;
    Ledger m_ledger;
    bool m_mustNotCommit = false;
    int m_faultsWithoutLoss = -1;  ///< How many had struck when there was last nothing to lose.
    bool m_isInBranch = false;
    bool m_hasSwitchedUser = false;
    int m_level = 1;
    /// The session in which the transaction runs on each server, above READ COMMITTED.
    std::array<std::int32_t, 3> m_snapshot = {};

    Corvane::Corvane_Connection* const m_connection = m_world.environment->createConnection();
    Corvane::Corvane_Statement* m_statement = nullptr;
    Corvane::Corvane_Statement* m_query = nullptr;
    Corvane::Corvane_ResultSet* m_rows = nullptr;
    Prepared m_lookUp{World::LOOK_UP};
    Prepared m_insert{World::INSERT};
    Prepared m_insertText{World::INSERT_TEXT};
    Prepared m_insertBlob{World::INSERT_BLOB};
    Prepared m_insertHandle{World::INSERT_BLOB};
    long long m_atExecute = CORVANE_DATA_AT_EXEC;
    int m_unfinished = -1;  ///< The write whose BLOB is coming in pieces.
    Corvane::Corvane_LOB m_handle;
    int m_openHandle = -1;  ///< The write to whose BLOB it leads.
};

constexpr Kind KINDS[] = {
    {"insert", 10, 0, &Actor::insert},
    {"update", 3, 0, &Actor::update},
    {"batch of texts", 3, 3, &Actor::insertBatch},
    {"insert and COMMIT in a batch", 3, 0, &Actor::insertAndCommit},
    {"insert rows", 10, 5, &Actor::insertRows},
    {"insert texts", 3, 5, &Actor::insertTexts},
    {"begin a BLOB", 3, 0, &Actor::beginPieces},
    {"finish the BLOB", 4, 0, &Actor::finishPieces},
    {"give the BLOB up", 1, 0, &Actor::giveUpPieces},
    {"begin a handle", 2, 0, &Actor::beginHandle},
    {"finish the handle", 3, 0, &Actor::finishHandle},
    {"query", 7, 0, &Actor::query},
    {"look up", 5, 6, &Actor::lookUp},
    {"fetch tens", 10, 20, &Actor::fetch},
    {"close the cursor", 4, 0, &Actor::closeCursor},
    {"commit", 8, 0, &Actor::commit},
    {"COMMIT", 2, 0, &Actor::commitByText},
    {"rollback", 3, 0, &Actor::rollback},
    {"ROLLBACK", 1, 0, &Actor::rollbackByText},
    {"auto-commit on", 2, 0, &Actor::switchAutoCommitOn},
    {"auto-commit off", 2, 0, &Actor::switchAutoCommitOff},
    {"set isolation level", 4, 3, &Actor::setLevel},
    {"set schema", 1, 0, &Actor::setSchema},
    {"switch user", 1, 0, &Actor::switchUser},
    {"X/Open branch", 2, 2, &Actor::runBranch},
    {"connect", 2, 0, &Actor::connect},
    {"close", 1, 0, &Actor::close},
    {"commit and close", 1, 0, &Actor::commitAndClose},
    {"FAULT lose request", 5, 5, &Actor::loseRequest, true},
    {"FAULT lose the reply of request", 5, 5, &Actor::loseReply, true},
    {"FAULT end the session after request", 5, 5, &Actor::endSession, true},
    {"FAULT refuse request", 3, 5, &Actor::refuse, true},
    {"FAULT refuse and roll back request", 3, 5, &Actor::rollBack, true},
    {"FAULT fatal error for request", 2, 5, &Actor::failFatally, true},
    {"FAULT spoil the reply of request", 2, 5, &Actor::spoilReply, true},
    {"FAULT delay request", 1, 5, &Actor::delay, true},
};

Program programOf(unsigned seed) {
    std::mt19937 random(seed);
    const auto pick = [&](std::size_t count) { return random() % count; };
    Program program{.startsWithAutoCommit = pick(3) == 0,
                    .isPooled = pick(4) == 0,
                    .actors = pick(5) == 0 ? 2U : 1U,
                    .servers = pick(3) == 0 ? 2 + pick(2) : 1};
    program.hasImplicitSessions = program.servers > 1 && pick(3) != 0;
    program.joinsOnPrepare = program.hasImplicitSessions && pick(2) == 0;
    program.primaryConnection = std::array{"ANCHOR", "LASTPRIMARY", "LASTEXECUTE"}[pick(3)];
    int sum = 0;
    for (const Kind& kind : KINDS) {
        sum += kind.weight;
    }
    for (std::size_t left = 4 + pick(24); left > 0; --left) {
        const Kind* kind = KINDS;
        for (int place = static_cast<int>(pick(sum)); place >= kind->weight; ++kind) {
            place -= kind->weight;
        }
        const int number = kind->range != 0 ? 1 + static_cast<int>(pick(kind->range)) : 0;
        program.steps.push_back({kind, number, pick(program.actors)});
    }
    return program;
}

// ---- Running them, and finding the cause of a failure

struct Verdict {
    std::string failure;  ///< Empty when all is well.
    std::string report;
};

Verdict run(const Program& program) {
    World world(program);
    world.note(program.startsWithAutoCommit ? "\n  auto-commit" : "\n  no auto-commit",
               program.isPooled ? ", pooled" : "", ", servers: ", program.servers, ", ", program.primaryConnection,
               program.hasImplicitSessions ? ", implicit sessions" : "",
               program.joinsOnPrepare ? ", join on prepare" : "");
    std::vector<std::unique_ptr<Actor>> actors;
    while (actors.size() < program.actors) {
        actors.push_back(std::make_unique<Actor>(world));
    }
    for (const auto& [kind, number, actor] : program.steps) {
        world.note("\n  ", actor > 0 ? "(second connection) " : "", kind->name);
        world.note(number > 0 ? ' ' + std::to_string(number) : "", ": ");
        (actors[actor].get()->*kind->perform)(number);
    }
    for (std::size_t index = 0; index < program.servers; ++index) {
        world.servers[index].clearRules();
    }
    for (const std::unique_ptr<Actor>& actor : actors) {
        world.note("\n  close: ");
        actor->close(0);
    }
    world.environment.reset();

    const std::map<int, int> committed = world.committed();
    for (std::size_t index = 0; index < program.servers; ++index) {
        for (const Complaint& complaint : world.servers[index].journal().takeComplaints()) {
            std::ostringstream text;
            text << "the server complains: " << complaint;
            return {text.str(), world.report};
        }
    }
    for (const std::unique_ptr<Actor>& actor : actors) {
        world.failure = world.failure.empty() ? actor->ledger().compare(committed) : world.failure;
    }
    return {world.failure, world.report};
}

/// The failure, whatever the numbers of its writes.
std::string kindOf(std::string failure) {
    std::erase_if(failure, [](char letter) { return letter >= '0' && letter <= '9'; });
    return failure;
}

/// Drops steps as long as the program fails in the same way. Returns the verdict on its shortest form.
Verdict shorten(Program program, Verdict verdict) {
    const auto dropStep = [&](std::size_t index) {
        Program shorter = program;
        shorter.steps.erase(shorter.steps.begin() + static_cast<std::ptrdiff_t>(index));
        std::size_t fault = index;
        while (fault > 0 && !program.steps[fault - 1].kind->isFault) {
            --fault;
        }
        // Without the step, the fault before it may have to come some requests sooner.
        for (int sooner = 0; sooner < (fault > 0 ? 5 : 1); ++sooner) {
            if (Verdict next = run(shorter); kindOf(next.failure) == kindOf(verdict.failure)) {
                program = std::move(shorter);
                verdict = std::move(next);
                return;
            }
            if (fault > 0) {
                --shorter.steps[fault - 1].number;
            }
        }
    };
    for (std::size_t size = 0; size != program.steps.size();) {
        size = program.steps.size();
        for (std::size_t index = size; index-- > 0;) {
            dropStep(index);
        }
    }
    return verdict;
}

TEST(ConnectionLife, AgreesWithWhatItsProgramWasTold) {
    const unsigned first = numberIn("TALVO_SEED", 1);
    const unsigned count = numberIn("TALVO_PROGRAMS", std::getenv("TALVO_SEED") != nullptr ? 1 : 300);
    for (unsigned seed = first; seed < first + count; ++seed) {
        const Program program = programOf(seed);
        if (const Verdict verdict = run(program); !verdict.failure.empty()) {
            const auto [failure, report] = shorten(program, verdict);
            ADD_FAILURE() << "seed " << seed << ": " << verdict.failure << "\n" << failure << " after" << report;
        }
    }
}

}  // namespace
