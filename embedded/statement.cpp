#include "embedded/statement.hpp"

#include <algorithm>
#include <limits>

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

/// The statements that make a batch all or nothing.
struct Bracket {
    const char* begin;
    const char* keep;
    const char* undo;
};

constexpr Bracket OwnTransaction{"BEGIN", "COMMIT", "ROLLBACK"};
constexpr Bracket Savepoint{"SAVEPOINT dqapi_batch", "RELEASE dqapi_batch", "ROLLBACK TO dqapi_batch"};

}  // namespace

Statement::Statement(Session& session, Program program)
    : session_(session),
      sessionNumber_(session.number()),
      functionCode_(program.functionCode),
      steps_(std::move(program.steps)),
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
    session_.limitCall(timeout_);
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
    if (parameters_.areComplete(batchSize_)) {
        run();
    } else {
        cursor_.openEmpty();
    }
}

void Statement::run() {
    if (batchSize_ > 1 && sqlite3_column_count(firstStep()) > 0) {
        throw Error{NotSupported, "A statement that returns rows or values cannot run as a batch"};
    }
    begin();
    if (returnsRows()) {
        parameters_.pass(session_, firstStep(), 0, /*copy=*/true);
        cursor_.open(firstStep());
        return;
    }
    if (functionCode_ == FunctionCode::Call) {
        call();
    } else {
        const std::int64_t rows = batchSize_ > 1 ? writeBatch() : writeRow(0);
        affectedRows_ =
            static_cast<std::int32_t>(std::min<std::int64_t>(rows, std::numeric_limits<std::int32_t>::max()));
    }
    cursor_.openEmpty();
}

void Statement::call() {
    const AtScopeEnd endQuery([this] { sqlite3_reset(firstStep()); });
    parameters_.pass(session_, firstStep(), 0, /*copy=*/false);
    session_.step(firstStep());
    parameters_.takeOutputs(firstStep());
}

std::int64_t Statement::writeRow(std::size_t row) {
    parameters_.pass(session_, firstStep(), row, /*copy=*/false);
    while (session_.step(firstStep())) {
        // Some pragmas do their work in several steps although they have no columns.
    }
    // After any other statement SQLite still reports the count of the last of these.
    const bool changesRows = functionCode_ == FunctionCode::Insert || functionCode_ == FunctionCode::Update ||
                             functionCode_ == FunctionCode::Delete;
    return changesRows ? sqlite3_changes64(sqlite3_db_handle(firstStep())) : 0;
}

std::int64_t Statement::writeBatch() {
    const bool nested = session_.inTransaction();
    const Bracket& bracket = nested ? Savepoint : OwnTransaction;
    session_.run(bracket.begin);
    std::size_t row = 0;
    const auto undo = [&] {
        if (session_.inTransaction()) {  // Else SQLite has rolled back everything itself.
            session_.run(bracket.undo);
            if (nested) {
                session_.run(bracket.keep);  // Only removes the savepoint now.
            }
        }
    };
    try {
        std::int64_t affected = 0;
        for (; row < batchSize_; ++row) {
            affected += writeRow(row);
        }
        session_.run(bracket.keep);
        return affected;
    } catch (Error& error) {
        undo();
        if (row < batchSize_) {
            error.text += " (row " + std::to_string(row + 1) + " of the batch)";
        }
        throw;
    } catch (...) {
        undo();
        throw;
    }
}

bool Statement::fetch() {
    session_.limitCall(timeout_);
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
