#include "embedded/statement.hpp"

#include <algorithm>
#include <limits>
#include <optional>
#include <string_view>

namespace embedded {
namespace {

template <class Action>
class AtScopeEnd {
public:
    explicit AtScopeEnd(Action action) : action_(action) {}
    ~AtScopeEnd() { action_(); }
    AtScopeEnd(const AtScopeEnd&) = delete;
    AtScopeEnd& operator=(const AtScopeEnd&) = delete;

private:
    Action action_;
};

/// The statements that make some work all or nothing.
struct Bracket {
    const char* begin;
    const char* keep;
    const char* undo;
};

constexpr Bracket OwnTransaction{"BEGIN", "COMMIT", "ROLLBACK"};
constexpr Bracket Savepoint{"SAVEPOINT dqapi_batch", "RELEASE dqapi_batch", "ROLLBACK TO dqapi_batch"};

/// Undoes all that `work` has written when it throws, or when that can't be committed.
template <class Work>
void allOrNothing(Session& session, Work work) {
    const bool nested = session.inTransaction();
    const Bracket& bracket = nested ? Savepoint : OwnTransaction;
    session.run(bracket.begin);
    session.setTransactionIsOwn(!nested);
    const AtScopeEnd forget([&session] { session.setTransactionIsOwn(false); });
    try {
        work();
        session.run(bracket.keep);
    } catch (...) {
        if (session.inTransaction()) {  // Else SQLite has rolled back everything itself.
            session.run(bracket.undo);
            if (nested) {
                session.run(bracket.keep);  // Only removes the savepoint now.
            }
        }
        throw;
    }
}

/// Whether a constraint was violated.
bool isViolation(const Error& error) {
    return std::string_view(error.condition.sqlstate) == "23000";
}

Program compileForCurrentSchema(Session& session, const char* sql) {
    try {
        return compileProgram(session, sql);
    } catch (const Error&) {
        if (!session.refreshSchema()) {
            throw;
        }
    }
    return compileProgram(session, sql);
}

}  // namespace

std::unique_ptr<Statement> Statement::prepare(Session& session, const char* sql) {
    return std::make_unique<Statement>(session, sql, compileForCurrentSchema(session, sql));
}

Statement::Statement(Session& session, const char* sql, Program program)
    : session_(session),
      sessionNumber_(session.number()),
      sql_(sql),
      schemaChanges_(session.schemaChanges()),
      functionCode_(program.functionCode),
      steps_(std::move(program.steps)),
      checkedTables_(std::move(program.checkedTables)),
      parameters_(std::move(program.parameters)),
      cursor_(session) {
    rewind();
}

void Statement::setBatchSize(std::int32_t rows) {
    if (rows < 1) {
        throw Error{BadArgument, "A batch has at least one row"};
    }
    batchSize_ = static_cast<std::size_t>(rows);
}

void Statement::setTimeout(std::int32_t seconds) {
    if (seconds < 0) {
        throw Error{BadArgument, "A time-out cannot be negative"};
    }
    timeout_ = seconds;
    startClock();
}

void Statement::startClock() {
    deadline_ = timeout_ > 0 ? Session::Clock::now() + std::chrono::seconds(timeout_) : Session::NoDeadline;
}

void Statement::reset() {
    parameters_.reset();
    rewind();
}

void Statement::rewind() {
    currentStep_ = 0;
    cursor_.close();
    cursor_.describe(returnsRows() ? firstStep() : nullptr);
}

void Statement::begin() {
    startClock();
    session_.limitCall(deadline_);
    if (functionCode_ != FunctionCode::Transaction) {
        session_.beginIfManual();
    }
}

void Statement::execute() {
    const AtScopeEnd release([this] {
        if (!returnsRows()) {
            sqlite3_clear_bindings(firstStep());  // They point into the caller's memory.
        }
        parameters_.releaseInputs();
    });
    affectedRows_ = 0;
    parameters_.dropOutputs();
    rewind();
    if (!parameters_.areComplete(batchSize_)) {
        cursor_.openEmpty();
    } else {
        runWithCurrentTypes();
    }
}

/// SQLite compares the schema only when a statement runs. If that has changed, the parameters have been described, and
/// are converted, for columns that no longer exist.
void Statement::runWithCurrentTypes() {
    {
        const Session::SchemaGuard guard(session_, firstStep());
        try {
            run();
            hasRun_ = true;
            return;
        } catch (const SchemaChanged&) {
            session_.refreshSchema();  // Another session may have changed more than this one knows yet.
        } catch (const Error&) {
            hasRun_ = guard.hasStepped();
            if (!hasRun_) {
                session_.refreshSchema();
            }
            if (hasRun_ || isUpToDate()) {
                throw;
            }
        }
    }
    compileAgain();
    hasRun_ = true;
    run();
}

void Statement::compileAgain() {
    Program program = compileForCurrentSchema(session_, sql_.c_str());
    cursor_.close();
    cursor_.describe(nullptr);
    steps_ = std::move(program.steps);
    checkedTables_ = std::move(program.checkedTables);
    parameters_.describeAgain(std::move(program.parameters));
    schemaChanges_ = session_.schemaChanges();
    rewind();
}

bool Statement::recycle() {
    if (!hasRun_ && parameters_.count() > 0) {
        session_.distrustSchema();
    }
    const bool isCommon = functionCode_ == FunctionCode::Select || changesRows(functionCode_);
    if (!isCommon || steps_.size() > 1 || !isUpToDate()) {
        return false;
    }
    parameters_.releaseInputs();
    reset();
    sqlite3_clear_bindings(firstStep());
    cursor_.recycle();
    setBatchSize(1);
    setTimeout(0);
    affectedRows_ = 0;
    hasRun_ = false;
    return true;
}

void Statement::run() {
    if (batchSize_ > 1 && sqlite3_column_count(firstStep()) > 0) {
        throw Error{NotSupported, "A statement that returns rows or values cannot run as a batch"};
    }
    begin();
    if (returnsRows()) {
        query();
        return;
    }
    if (functionCode_ == FunctionCode::Call) {
        call();
    } else {
        // A rollback may take back what the transaction has defined.
        if (functionCode_ == FunctionCode::Definition ||
            (functionCode_ == FunctionCode::Transaction && Tokens(sql_)[0].is("ROLLBACK"))) {
            session_.noteSchemaChange();
        }
        affectedRows_ =
            static_cast<std::int32_t>(std::min<std::int64_t>(write(), std::numeric_limits<std::int32_t>::max()));
    }
    cursor_.openEmpty();
}

void Statement::query() {
    parameters_.pass(session_, firstStep(), 0, /*copy=*/true);
    if (!changesRows(functionCode_)) {
        cursor_.open(firstStep());
        return;
    }
    try {
        allOrNothing(session_, [this] {
            StoredValuesCheck check(session_, checkedTables_, parameters_.count() > 0);
            cursor_.open(firstStep());
            check.finish();
        });
    } catch (...) {
        cursor_.close();
        throw;
    }
}

void Statement::call() {
    const AtScopeEnd endQuery([this] { sqlite3_reset(firstStep()); });
    parameters_.pass(session_, firstStep(), 0, /*copy=*/false);
    session_.step(firstStep());
    parameters_.takeOutputs(firstStep());
}

std::int64_t Statement::write() {
    if (batchSize_ > 1) {
        return writeBatch();
    }
    if (functionCode_ == FunctionCode::Definition) {
        session_.changeSchema(sql_, [this] { define(); });
        return 0;
    }
    if (checkedTables_.empty()) {
        return writeRow(0);
    }
    std::int64_t affected = 0;
    std::optional<Error> violation;
    allOrNothing(session_, [&] {
        try {
            affected = writeRow(0);
        } catch (Error& error) {
            const bool hasKeptRows = isViolation(error) && sqlite3_changes64(session_.database()) > 0;
            if (!hasKeptRows || !session_.inTransaction()) {
                throw;
            }
            violation = std::move(error);  // With `OR FAIL`, the rows before it stay.
        }
    });
    if (violation) {
        throw *std::move(violation);
    }
    return affected;
}

void Statement::define() {
    const Tokens tokens(sql_);
    if (!tokens[0].is("ALTER")) {
        writeRow(0);
        return;
    }
    allOrNothing(session_, [&] {
        writeRow(0);
        checkAddedColumn(session_, tokens);
    });
}

std::int64_t Statement::writeRow(std::size_t row) {
    parameters_.pass(session_, firstStep(), row, /*copy=*/false);
    StoredValuesCheck check(session_, checkedTables_, parameters_.count() > 0);
    try {
        while (session_.step(firstStep())) {
            // Some pragmas do their work in several steps although they have no columns.
        }
    } catch (const Error&) {
        check.finish();  // What SQLite keeps of a failed statement must fit too.
        throw;
    }
    check.finish();
    // After any other statement SQLite still reports the count of the last of these.
    return changesRows(functionCode_) ? sqlite3_changes64(sqlite3_db_handle(firstStep())) : 0;
}

std::int64_t Statement::writeBatch() {
    std::int64_t affected = 0;
    allOrNothing(session_, [&] {
        for (std::size_t row = 0; row < batchSize_; ++row) {
            try {
                affected += writeRow(row);
            } catch (Error& error) {
                error.text += " (row " + std::to_string(row + 1) + " of the batch)";
                throw;
            }
        }
    });
    return affected;
}

bool Statement::fetch() {
    session_.limitCall(deadline_);
    return cursor_.fetch();
}

bool Statement::nextResult() {
    if (!cursor_.isOpen()) {
        throw Error{BadCursorState, "The statement has not been executed"};
    }
    const bool ran = cursor_.columnCount() > 0;
    cursor_.close();
    if (!ran || currentStep_ + 1 == steps_.size()) {
        cursor_.openEmpty();
        return false;
    }
    begin();
    cursor_.open(steps_[++currentStep_].get());
    return true;
}

}  // namespace embedded
