// Statements that a test defines, for all that SQLite can't do. README.md has examples.
#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "testserver/itab.hpp"
#include "testserver/request.hpp"
#include "testserver/result.hpp"

namespace testserver {

class Session;

/// What one run of a statement, with one parameter row, has to say. Results and output of an array's rows aren't sent.
struct Outcome {
    std::int32_t count = 0;
    std::vector<std::shared_ptr<const Result>> results = {};
    Row output = {};
    std::vector<std::string> printLines = {};
    std::vector<ReplyPart> parts = {};  ///< Go into the reply as they are.

    void add(Result result) { results.push_back(std::make_shared<const Result>(std::move(result))); }
};

struct Call {
    Session& session;
    const std::string& sql;
    std::vector<Field> fields;  ///< Of the input parameters.
    const Tables& tables;
};

/// What becomes of a defined statement's parameters. The last three are for benchmarks and very large values.
enum class Intake {
    Decoded,
    RowsCounted,     ///< No row is read.
    LobsCounted,     ///< Of a LOB only `Field::lobSize` is kept,
    LobsChecksummed  ///< or also `Field::lobChecksum`.
};

struct Definition {
    /// The codes 1 to 4 are writes: they open a write transaction, and have a count for each row.
    FunctionCode functionCode = FunctionCode::Insert;
    std::vector<Parameter> parameters = {};

    /// The PREPARE of a query (5 to 7) describes the first.
    std::vector<Result> results = {};
    Row output = {};  ///< A value for each OUT and INOUT parameter.
    std::vector<std::string> printLines = {};
    std::int32_t count = 1;
    Intake intake = Intake::Decoded;

    /// For EXECUTE ITAB: where a write keeps its chunks, and what a query serves. A write without it is a sink.
    std::shared_ptr<Itab> itab = {};

    /// An execution first sends these, each with a reply of its own, and runs when the last is answered.
    std::vector<StreamRound> streams = {};

    /// Runs for each row, on the connection's thread. It gets the outcome that is given above, and may change it or
    /// throw `SqlError`.
    std::function<void(const Call&, Outcome&)> run = {};
};

/// A query that waits until ALTER SYSTEM CANCEL SESSION or DISCONNECT SESSION names its connection id, or one that
/// ignores both. Either ends with an error when its client has gone or the time limit is over.
Definition blockedQuery(bool heedsInterruptions = true);

/// The defined statements of a server. Any thread may use it.
class Definitions {
public:
    /// Returns a definition for the texts that it knows. It runs on a connection's thread, at each PREPARE and
    /// EXECUTEDIRECT, and may throw `SqlError`.
    using Family = std::function<std::optional<Definition>(const std::string& sql)>;

    /// Replaces an earlier one of the text; what was prepared before keeps that.
    void add(const std::string& sql, Definition definition);
    void add(Family family);

    /// Null for a text that isn't defined.
    std::shared_ptr<const Definition> find(const std::string& sql) const;

private:
    mutable std::mutex m_mutex;
    std::map<std::string, std::shared_ptr<const Definition>> m_definitions;
    std::vector<std::shared_ptr<const Family>> m_families;
};

}  // namespace testserver
