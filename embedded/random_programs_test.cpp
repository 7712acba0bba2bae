// Random programs on the embedded database and, step by step, on plain SQLite with files of its own. Two connections
// write the same tables and change their schema, also in the middle of each other's transactions, with statements that
// were prepared and cursors that were opened before. The outcomes must agree after each step, and in the end the files:
//
// - what a program reads, how many rows it changes, and what is refused;
// - who has to wait for a lock: nobody waits here, so that this is an error too;
// - but no value is stored that doesn't fit its column's declared type. On the side of SQLite such a step is undone.
//
// TALVO_SEED=4711 runs that program alone, and TALVO_PROGRAMS=100000 so many from there on. Of a program that fails,
// the shortest form that still does is printed.
#include <sqlite3.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <map>
#include <memory>
#include <random>
#include <sstream>

#include "embedded/test_client.hpp"
#include "testing/temporary_directory.hpp"

namespace embedded::test {
namespace {

using namespace std::string_literals;

// ---- Programs

/// What a parameter may be, and the same as a literal.
const std::pair<Argument, const char*> Values[] = {
    {Null{}, "NULL"},  {std::int64_t{1}, "1"}, {std::int64_t{300}, "300"}, {1.5, "1.5"},
    {"007"s, "'007'"}, {"1.50"s, "'1.50'"},    {"abc"s, "'abc'"},
};

enum class Way {
    Once,   ///< Prepared, run to the end and freed.
    Kept,   ///< The same with a statement that stays prepared, and may have been so before.
    Open,   ///< The same, but only one row is read.
    Fetch,  ///< The next row of that statement.
};

struct Step {
    int connection;
    Way way;
    std::string sql = {};
    std::vector<std::size_t> values = {};  ///< For the parameters, as indexes of `Values`.
    /// For each parameter the column in which it is stored as it is, or else an empty text.
    std::vector<std::string> columns = {};
    std::string table = {};  ///< That of these columns.

    bool startsWith(std::initializer_list<const char*> words) const {
        return std::ranges::any_of(words, [this](const char* word) { return sql.starts_with(word); });
    }
    bool changesRows() const { return startsWith({"INSERT", "REPLACE", "UPDATE", "DELETE", "WITH"}); }
    bool storesValues() const {
        return changesRows() || startsWith({"ALTER"}) || sql.find(" AS SELECT id") != sql.npos;
    }
    std::size_t rowLimit() const { return way == Way::Open ? 1 : -1; }
};

struct Kind {
    int weight;
    /// A statement, or several with ";;" between them. $T stands for a table, $D for the definition of its columns, $C
    /// for a column, $Y for a type, $V for a value and $N for the key of a row; $t and $c repeat the last one. Behind
    /// its ? a parameter has the column in which it is stored.
    const char* text;
};

// clang-format off
constexpr Kind Kinds[] = {
    {12, "SELECT * FROM $T"},
    { 4, "SELECT id, $C FROM $T WHERE $C = ?"},
    { 2, "SELECT id FROM $T WHERE $C LIKE ?"},
    { 2, "SELECT $C FROM $T UNION ALL SELECT $C FROM $T"},
    { 2, "SELECT * FROM v"},
    {10, "INSERT INTO $T ($C) VALUES (?$c)"},
    { 6, "INSERT INTO $T ($C) VALUES ($V)"},
    { 4, "INSERT INTO $T (a, b) VALUES (?a, $V), ($V, ?b)"},
    { 3, "INSERT INTO $T (id, $C) VALUES ($N, ?$c) RETURNING $C"},
    { 3, "INSERT INTO $T (a, b, c) SELECT $C, $C, ?c FROM $t WHERE id < 4"},
    { 2, "INSERT INTO $T ($C) SELECT $C FROM $T WHERE id < 4"},
    { 2, "INSERT OR IGNORE INTO $T (id, $C) VALUES ($N, $V), ($N, ?$c)"},
    { 2, "INSERT OR FAIL INTO $T (id, $C) VALUES ($N, $V), ($N, $V), ($N, $V)"},
    { 2, "INSERT OR ROLLBACK INTO $T (id, $C) VALUES ($N, $V)"},
    { 2, "REPLACE INTO $T (id, $C) VALUES (2, ?$c), (3, $V)"},
    { 2, "INSERT INTO $T (id, $C) VALUES ($N, ?$c) ON CONFLICT DO UPDATE SET $c = excluded.$c, $C = $V"},
    { 2, "WITH w AS (SELECT id, upper($V) AS x FROM $T WHERE id IN (1, 2)) INSERT INTO $T ($C) SELECT x FROM w"},
    { 6, "UPDATE $T SET $C = ?$c WHERE id <= $N"},
    { 3, "UPDATE $T SET $C = $C"},
    { 2, "UPDATE $T SET $C = w.$C FROM other.w WHERE w.id = $N"},
    { 2, "UPDATE $T SET $C = CASE WHEN id = ? THEN ? ELSE $C END"},
    { 2, "WITH w AS (SELECT id FROM $T WHERE id IN (1, 2)) UPDATE $T SET $C = $V WHERE id IN (SELECT id FROM w)"},
    { 2, "WITH w AS (SELECT id FROM $T WHERE id IN (1, 2)) DELETE FROM $T WHERE id IN (SELECT id FROM w)"},
    { 3, "DELETE FROM $T WHERE $C = ?"},
    { 1, "DELETE FROM $T WHERE \"missing\" <> ?"},
    { 1, "INSERT INTO v VALUES ($N, $V)"},
    { 2, "INSERT INTO texts VALUES (?)"},
    { 1, "INSERT INTO texts (rowid, a) VALUES (1, $V), ($N, ?)"},
    { 1, "SELECT * FROM texts"},

    { 8, "BEGIN"},
    { 2, "BEGIN IMMEDIATE"},
    { 8, "COMMIT"},
    { 4, "ROLLBACK"},
    { 3, "SAVEPOINT s"},
    { 2, "ROLLBACK TO s"},
    { 2, "RELEASE s"},
    { 2, "auto-commit off"},
    { 2, "auto-commit on"},

    { 6, "DROP TABLE $T;; CREATE TABLE $t $D"},
    { 3, "BEGIN;; DROP TABLE $T;; CREATE TABLE $t $D;; COMMIT"},
    { 2, "CREATE TABLE new $D;; INSERT INTO new (id, a, b) SELECT id, a, b FROM t;; DROP TABLE t;; ALTER TABLE new RENAME TO t"},
    { 1, "DROP TABLE $T;; CREATE TABLE $t AS SELECT id, a, b, computed AS c FROM $T"},
    { 1, "DROP TABLE $T;; CREATE TABLE $t AS SELECT id, $C AS a, b, c FROM $T UNION ALL SELECT 1, $V, $V, $V"},
    { 1, "DROP TABLE $T;; CREATE TABLE $t (id INTEGER PRIMARY KEY, a INTEGER, b TEXT, c ANY) STRICT"},
    { 2, "DROP TABLE $T;; CREATE TABLE $t (id, a, b, c)"},
    { 3, "ALTER TABLE $T RENAME a TO x;; ALTER TABLE $t RENAME b TO a;; ALTER TABLE $t RENAME x TO b"},
    { 2, "ALTER TABLE $T ADD d $Y DEFAULT $V"},
    { 2, "ALTER TABLE $T ADD computed $Y AS ($C)"},
    { 2, "ALTER TABLE $T DROP COLUMN d"},
    { 2, "CREATE TEMP TABLE $T $D"},
    { 2, "DROP TABLE temp.$T"},
    { 2, "CREATE VIEW v AS SELECT id, $C FROM $T"},
    { 1, "CREATE VIEW v AS SELECT id, $C FROM $T UNION SELECT id, $C FROM $T"},
    { 1, "CREATE VIEW v AS SELECT \"missing\" FROM $T"},
    { 1, "DROP VIEW v"},
    { 2, "CREATE TRIGGER g AFTER INSERT ON t BEGIN INSERT INTO u ($C) VALUES (new.$C); END"},
    { 1, "CREATE TRIGGER g INSTEAD OF INSERT ON v BEGIN INSERT INTO t ($C) VALUES (new.$C); END"},
    { 1, "DROP TRIGGER g"},
    { 1, "CREATE UNIQUE INDEX i ON $T ($C COLLATE NOCASE)"},
    { 1, "DROP INDEX i"},
    { 1, "CREATE VIRTUAL TABLE texts USING fts5(a)"},
    { 1, "DROP TABLE texts"},
    { 1, "VACUUM"},
};
// clang-format on

class Program {
public:
    explicit Program(unsigned seed) : random_(seed) {
        steps.push_back({0, Way::Once, "PRAGMA journal_mode = "s + oneOf<2>({"DELETE", "WAL"})});
        steps.push_back({1, Way::Once, "PRAGMA foreign_keys = "s + oneOf<2>({"OFF", "ON"})});
        for (const char* table : {"t", "u", "other.w"}) {
            steps.push_back({0, Way::Once,
                             "CREATE TABLE "s + table + " (id INTEGER PRIMARY KEY, a INTEGER, b VARCHAR, c BOOLEAN)"});
        }
        for (std::size_t count = 10 + pick(50); steps.size() < count;) {
            addSteps();
        }
    }

    std::vector<Step> steps;

private:
    std::size_t pick(std::size_t count) { return random_() % count; }

    template <std::size_t Count>
    const char* oneOf(const std::array<const char*, Count>& all) {
        return all[pick(Count)];
    }

    void addSteps() {
        const int connection = static_cast<int>(pick(2));
        if (pick(3) == 0) {  // An old text once more.
            Step step = steps[2 + pick(steps.size() - 2)];
            step.connection = connection;
            for (std::size_t& value : step.values) {
                value = pick(std::size(Values));
            }
            const std::array waysToRead{Way::Kept, Way::Open, Way::Fetch, Way::Fetch};
            step.way = step.startsWith({"SELECT"}) ? waysToRead[pick(waysToRead.size())] : Way::Kept;
            steps.push_back(step);
            return;
        }
        int sum = 0;
        for (const Kind& kind : Kinds) {
            sum += kind.weight;
        }
        const Kind* kind = Kinds;
        for (int place = static_cast<int>(pick(sum)); place >= kind->weight; ++kind) {
            place -= kind->weight;
        }
        std::string table;
        for (std::string_view left = kind->text; !left.empty();) {
            const std::size_t end = std::min(left.find(";; "), left.size());
            const std::string sql = expand(left.substr(0, end), table);
            addStep({.connection = connection,
                     .way = pick(2) == 0 ? Way::Once : Way::Kept,
                     .table = table.substr(table.find('.') + 1)},
                    sql);
            left.remove_prefix(std::min(end + 3, left.size()));
        }
    }

    std::string expand(std::string_view text, std::string& table) {
        std::string sql;
        std::string column;
        for (std::size_t i = 0; i < text.size(); ++i) {
            if (text[i] != '$') {
                sql += text[i];
                continue;
            }
            switch (text[++i]) {
            case 'T': table = oneOf<4>({"t", "t", "u", "other.w"}); [[fallthrough]];
            case 't': sql += table; break;
            case 'C': column = oneOf<3>({"a", "b", "c"}); [[fallthrough]];
            case 'c': sql += column; break;
            case 'D': sql += definition(); break;
            case 'Y': sql += type(); break;
            case 'V': sql += Values[pick(std::size(Values))].second; break;
            default: sql += static_cast<char>('1' + pick(5));
            }
        }
        return sql;
    }

    const char* type() { return oneOf<7>({"INTEGER", "TINYINT", "VARCHAR", "BOOLEAN", "DECIMAL(5,2)", "REAL", ""}); }

    std::string definition() {
        std::vector<std::string> columns{"id "s + oneOf<3>({"INTEGER", "INTEGER", "INT"}) + " PRIMARY KEY"};
        columns.push_back("a "s + type() + oneOf<4>({"", "", "", " REFERENCES u ON DELETE CASCADE"}));
        columns.push_back("b "s + type() + oneOf<4>({"", "", "", " DEFAULT 'abc'"}));
        columns.push_back("c "s + type() + oneOf<4>({"", "", "", " AS (b) STORED"}));
        std::string all;
        for (; !columns.empty(); columns.pop_back()) {
            std::swap(columns[pick(columns.size())], columns.back());
            all += (all.empty() ? "" : ", ") + columns.back();
        }
        const std::string computed = "computed "s + type() + " AS (a)";
        // In front of the row's number such a column would hide the value of another one from the library.
        const std::array definitions{"(" + all + ")", "(" + all + ", " + computed + ")",
                                     "(" + computed + ", " + all + ") WITHOUT ROWID"};
        return definitions[pick(definitions.size())];
    }

    void addStep(Step step, const std::string& sql) {
        for (std::size_t i = 0; i < sql.size(); ++i) {
            step.sql += sql[i];
            if (sql[i] == '?') {
                const bool isStored = i + 1 < sql.size() && sql[i + 1] >= 'a';
                step.columns.emplace_back(isStored ? 1 : 0, isStored ? sql[++i] : ' ');
                step.values.push_back(pick(std::size(Values)));
            }
        }
        steps.push_back(std::move(step));
    }

    std::mt19937 random_;
};

// ---- The embedded database

const std::string Misfit = "a value doesn't fit";

class Tried {
public:
    explicit Tried(const testing::TemporaryDirectory& files) : client_("DATABASENAME={" + files.path("main") + "}") {
        client_.run("PRAGMA busy_timeout = 0");
        client_.run("PRAGMA synchronous = OFF");
        client_.must("ATTACH '" + files.path("other") + "' AS other");
    }

    std::string perform(const Step& step) {
        if (step.startsWith({"auto-commit"})) {
            return vexel_set_autocommit(client_, step.sql.ends_with("on") ? 1 : 0) != 0 ? ""
                                                                                        : failure(errorCode(client_));
        }
        std::unique_ptr<Prepared> once;
        std::unique_ptr<Prepared>& statement = step.way == Way::Once ? once : kept_[step.sql];
        if (step.way == Way::Fetch) {
            return statement->rows(1);
        }
        try {
            if (statement == nullptr) {
                statement = std::make_unique<Prepared>(client_, step.sql);
            }
        } catch (const std::runtime_error&) {
            return failure(errorCode(client_));
        }
        std::vector<Argument> arguments;
        for (const std::size_t value : step.values) {
            arguments.push_back(Values[value].first);
        }
        if (!statement->execute(arguments)) {
            const std::int32_t code = errorCode(client_);
            return code == NotConvertible.code || code == OutOfRange.code ? Misfit : failure(code);
        }
        const std::int32_t affected = vexel_affected_rows(*statement);
        return affected > 0 ? std::to_string(affected) + " rows" : statement->rows(step.rowLimit());
    }

private:
    const Client client_;
    std::map<std::string, std::unique_ptr<Prepared>> kept_;
};

// ---- SQLite

struct Finalize {
    void operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }
};
using Compiled = std::unique_ptr<sqlite3_stmt, Finalize>;

/// Whether a column of that type can have this number, or a text if there is none.
bool fits(const std::string& type, std::optional<double> number) {
    if (type.empty() || type == "VARCHAR" || type == "TEXT" || type == "NUM" || type == "ANY") {
        return true;
    }
    if (!number || type == "REAL") {
        return number.has_value();
    }
    if (type.starts_with("DECIMAL")) {
        return std::fabs(*number) < 1000;
    }
    const double limit = type == "BOOLEAN" ? 1 : type == "TINYINT" ? 255 : 1e15;
    return *number >= 0 && *number <= limit && std::trunc(*number) == *number;
}

class Plain {
public:
    explicit Plain(const testing::TemporaryDirectory& files) {
        sqlite3* database = nullptr;
        sqlite3_open(files.path("main").c_str(), &database);
        database_.reset(database);
        sqlite3_extended_result_codes(database, 1);
        sqlite3_db_config(database, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
        sqlite3_db_config(database, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
        run("PRAGMA synchronous = OFF");
        run("ATTACH '" + files.path("other") + "' AS other");
    }

    /// Whether the transaction has refused a statement that may have been compiled for an older schema. When SQLite has
    /// noticed that decides whether this has locked the file, or even begun the transaction.
    bool isUnsure() const { return isUnsure_; }

    bool isOpen(const std::string& sql) { return kept_[sql] != nullptr && sqlite3_stmt_busy(kept_[sql].get()) != 0; }

    std::string perform(const Step& step) {
        if (step.startsWith({"auto-commit"})) {
            const bool on = step.sql.ends_with("on");
            const int result = on && !commitsAtOnce_ && isInTransaction() ? run("COMMIT") : SQLITE_OK;
            commitsAtOnce_ = result == SQLITE_OK ? on : commitsAtOnce_;
            return result == SQLITE_OK ? "" : failure(-result);
        }
        Compiled once;
        Compiled& statement = step.way == Way::Once ? once : kept_[step.sql];
        if (step.way == Way::Fetch) {
            return rows(statement.get(), 1);
        }
        if (statement == nullptr) {
            statement = compile(step.sql);
        }
        if (statement == nullptr) {
            refreshSchema();
            statement = compile(step.sql);
        }
        if (statement == nullptr) {
            return failure(-sqlite3_extended_errcode(database_.get()));
        }
        sqlite3_reset(statement.get());
        if (!commitsAtOnce_ && !isInTransaction() && !step.startsWith({"BEGIN", "COMMIT", "ROLLBACK"})) {
            run("BEGIN");
        }
        for (std::size_t i = 0; i < step.values.size(); ++i) {
            bind(statement.get(), static_cast<int>(i + 1), Values[step.values[i]].first);
        }
        const std::string outcome =
            step.storesValues() ? change(statement.get(), step) : rows(statement.get(), step.rowLimit());
        isUnsure_ = isInTransaction() && (isUnsure_ || outcome == Misfit || outcome == failure(-SQLITE_ERROR));
        return outcome;
    }

    /// All that the files hold.
    std::string content() {
        std::string content;
        for (const char* schema : {"main", "other"}) {
            const std::string tables = "SELECT type, name, sql FROM "s + schema + ".sqlite_schema ORDER BY type, name";
            content += rows(compile(tables).get(), -1);
            forEachValue(schema, [&](sqlite3_stmt* row, int column) {
                content += (column > 0 ? "," : "\n") + std::to_string(sqlite3_column_type(row, column)) + ":" +
                           show(row, column);
            });
        }
        return content + "\n" + rows(compile("SELECT * FROM texts").get(), -1);
    }

private:
    struct Close {
        void operator()(sqlite3* database) const { sqlite3_close_v2(database); }
    };

    bool isInTransaction() const { return sqlite3_get_autocommit(database_.get()) == 0; }

    int run(const std::string& sql) { return sqlite3_exec(database_.get(), sql.c_str(), nullptr, nullptr, nullptr); }

    Compiled compile(const std::string& sql) {
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(database_.get(), sql.c_str(), -1, &statement, nullptr);
        return Compiled(statement);
    }

    static void bind(sqlite3_stmt* statement, int number, const Argument& value) {
        if (const auto* integer = std::get_if<std::int64_t>(&value)) {
            sqlite3_bind_int64(statement, number, *integer);
        } else if (const auto* real = std::get_if<double>(&value)) {
            sqlite3_bind_double(statement, number, *real);
        } else if (const auto* text = std::get_if<std::string>(&value)) {
            sqlite3_bind_text(statement, number, text->data(), static_cast<int>(text->size()), SQLITE_STATIC);
        } else {
            sqlite3_bind_null(statement, number);
        }
    }

    static std::string declaredType(sqlite3_stmt* row, int column) {
        const char* type = sqlite3_column_decltype(row, column);
        return type != nullptr ? type : "";
    }

    static std::string show(sqlite3_stmt* row, int column) {
        const int type = sqlite3_column_type(row, column);
        if (type == SQLITE_NULL) {
            return "NULL";
        }
        if (type != SQLITE_INTEGER && type != SQLITE_FLOAT) {
            return reinterpret_cast<const char*>(sqlite3_column_text(row, column));
        }
        const double number = sqlite3_column_double(row, column);
        if (declaredType(row, column) == "DECIMAL(5,2)") {
            std::array<char, 32> digits{};
            std::snprintf(digits.data(), digits.size(), "%.2f", number);
            return digits.data();
        }
        return type == SQLITE_FLOAT ? ::testing::PrintToString(number)
                                    : std::to_string(sqlite3_column_int64(row, column));
    }

    /// As `Prepared::rows` does.
    static std::string rows(sqlite3_stmt* statement, std::size_t limit) {
        std::string shown;
        const char* separator = "";
        int result = SQLITE_ROW;
        for (; limit > 0 && (result = sqlite3_step(statement)) == SQLITE_ROW; separator = ";", --limit) {
            for (int i = 0; i < sqlite3_column_count(statement); ++i) {
                shown += (i > 0 ? "," : separator) + show(statement, i);
            }
        }
        if (result == SQLITE_ROW) {
            return shown;
        }
        sqlite3_reset(statement);
        return result == SQLITE_DONE ? shown : shown + separator + failure(-result);
    }

    /// Has SQLite compare the schema with that in the files. It leaves no lock.
    void refreshSchema() { compile("SELECT 1 FROM missing"); }

    std::string change(sqlite3_stmt* statement, const Step& step) {
        if (!parametersFit(step)) {
            refreshSchema();
            if (compile(step.sql) == nullptr) {
                return failure(-sqlite3_extended_errcode(database_.get()));
            }
            if (!parametersFit(step)) {
                return Misfit;
            }
        }
        const bool isNested = isInTransaction();
        run("SAVEPOINT step");
        std::string outcome = rows(statement, -1);
        const bool hasFailed = outcome.ends_with('>');
        if (hasFailed) {
            outcome.erase(0, outcome.rfind('<'));
        } else if (sqlite3_column_count(statement) == 0 && step.changesRows()) {
            const sqlite3_int64 count = sqlite3_changes64(database_.get());
            outcome = count > 0 ? std::to_string(count) + " rows" : "";
        }
        if (!isInTransaction()) {
            return outcome;  // The failure has ended the transaction.
        }
        const bool isWrongInStrictTable = outcome == failure(-SQLITE_CONSTRAINT_DATATYPE);
        const bool mayKeepRows = !hasFailed || (step.startsWith({"INSERT OR FAIL"}) && !isWrongInStrictTable);
        const bool isMisfit = mayKeepRows && !(parametersFit(step) && storedValuesFit());
        // In a transaction SQLite itself undoes a refused change, but not of the schema, and not in a STRICT table.
        const bool isUndone = isNested && step.changesRows() && !isWrongInStrictTable;
        if (isMisfit || !(mayKeepRows || isUndone)) {
            run(isNested ? "ROLLBACK TO step" : "ROLLBACK");
            outcome = isMisfit ? Misfit : outcome;
        }
        if (const int result = run("RELEASE step"); result != SQLITE_OK && isInTransaction()) {
            run("ROLLBACK");
            return failure(-result);
        }
        return outcome;
    }

    bool parametersFit(const Step& step) {
        for (std::size_t i = 0; i < step.values.size(); ++i) {
            const char* type = nullptr;
            sqlite3_table_column_metadata(database_.get(), nullptr, step.table.c_str(), step.columns[i].c_str(), &type,
                                          nullptr, nullptr, nullptr, nullptr);
            const Argument& value = Values[step.values[i]].first;
            if (type != nullptr && !std::holds_alternative<Null>(value) && !fits(type, numberIn(value))) {
                return false;
            }
        }
        return true;
    }

    static std::optional<double> numberIn(const Argument& value) {
        if (const auto* text = std::get_if<std::string>(&value)) {
            return *text == "abc" ? std::optional<double>() : std::stod(*text);
        }
        const auto* integer = std::get_if<std::int64_t>(&value);
        return integer != nullptr ? static_cast<double>(*integer) : std::get<double>(value);
    }

    bool storedValuesFit() {
        bool allFit = true;
        for (const char* schema : {"main", "temp", "other"}) {
            if (sqlite3_txn_state(database_.get(), schema) == SQLITE_TXN_WRITE) {  // The others it mustn't lock.
                forEachValue(schema, [&](sqlite3_stmt* row, int column) {
                    const int kind = sqlite3_column_type(row, column);
                    const auto number =
                        kind == SQLITE_TEXT ? std::optional<double>() : sqlite3_column_double(row, column);
                    allFit = allFit && (kind == SQLITE_NULL || fits(declaredType(row, column), number) ||
                                        sqlite3_column_name(row, column) == "computed"s);
                });
            }
        }
        return allFit;
    }

    /// But for the full-text index, which takes anything.
    template <class Action>
    void forEachValue(const std::string& schema, Action action) {
        const Compiled tables = compile("SELECT name FROM " + schema +
                                        ".sqlite_schema WHERE type = 'table' AND name NOT GLOB 'texts*' ORDER BY name");
        while (sqlite3_step(tables.get()) == SQLITE_ROW) {
            const Compiled values = compile("SELECT * FROM " + schema + "." + show(tables.get(), 0));
            while (sqlite3_step(values.get()) == SQLITE_ROW) {
                for (int i = 0; i < sqlite3_column_count(values.get()); ++i) {
                    action(values.get(), i);
                }
            }
        }
    }

    std::unique_ptr<sqlite3, Close> database_;
    bool commitsAtOnce_ = true;
    bool isUnsure_ = false;
    std::map<std::string, Compiled> kept_;
};

// ---- Running them, and finding the cause of a failure

struct Verdict {
    std::string failure;  ///< Empty when all is well.
    std::string report;
};

bool isLocked(const std::string& outcome) {
    return outcome == failure(-SQLITE_BUSY) || outcome == failure(-SQLITE_BUSY_SNAPSHOT);
}

/// Of two reasons for a refusal either may be found first, if one is a lock or a misfit.
bool agree(const std::string& one, const std::string& other) {
    const auto isRefusal = [](const std::string& outcome) { return outcome == Misfit || outcome.starts_with('<'); };
    const auto mayComeLater = [](const std::string& outcome) { return outcome == Misfit || isLocked(outcome); };
    return one == other || (isRefusal(one) && isRefusal(other) && (mayComeLater(one) || mayComeLater(other)));
}

Verdict run(const std::vector<Step>& steps) {
    const testing::TemporaryDirectory triedFiles;
    const testing::TemporaryDirectory plainFiles;
    std::ostringstream report;
    {
        std::array<Tried, 2> tried{Tried(triedFiles), Tried(triedFiles)};
        std::array<Plain, 2> plain{Plain(plainFiles), Plain(plainFiles)};
        for (const Step& step : steps) {
            if (step.way == Way::Fetch && !plain[step.connection].isOpen(step.sql)) {
                continue;
            }
            const bool isUnsure = plain[0].isUnsure() || plain[1].isUnsure();
            const std::string expected = plain[step.connection].perform(step);
            const std::string got = tried[step.connection].perform(step);
            constexpr std::array Ways{": ", " kept: ", " open: ", " fetch: "};
            report << "\n  " << step.connection + 1 << Ways[static_cast<int>(step.way)] << step.sql;
            for (const std::size_t value : step.values) {
                report << " [" << Values[value].second << "]";
            }
            report << "  ->  " << got;
            if (step.way == Way::Kept && expected == failure(-SQLITE_ERROR) && got != expected) {
                return {};  // SQLite may have compiled it anew by a schema that was out of date as well.
            }
            if (!agree(got, expected)) {
                if (isUnsure &&
                    (isLocked(got) || isLocked(expected) || step.startsWith({"BEGIN", "COMMIT", "ROLLBACK"}))) {
                    return {};
                }
                report << ", not " << expected;
                return {"one says " + expected + ", the other " + got, report.str()};
            }
        }
    }
    const std::string expected = Plain(plainFiles).content();
    const std::string got = Plain(triedFiles).content();
    return {got == expected ? "" : "The files differ", report.str() + "\n" + got + "\nnot\n" + expected};
}

/// Drops steps as long as the program fails in the same way. Returns the verdict on its shortest form.
Verdict shorten(std::vector<Step> steps, Verdict verdict) {
    for (std::size_t size = 0; size != steps.size();) {
        size = steps.size();
        for (std::size_t index = size; index-- > 0;) {
            std::vector<Step> fewer = steps;
            fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(index));
            if (Verdict next = run(fewer); next.failure == verdict.failure) {
                steps = std::move(fewer);
                verdict = std::move(next);
            }
        }
    }
    return verdict;
}

TEST(RandomPrograms, AgreeWithPlainSqlite) {
    const unsigned first = testing::numberIn("TALVO_SEED", 1);
    const unsigned count = testing::numberIn("TALVO_PROGRAMS", std::getenv("TALVO_SEED") != nullptr ? 1 : 100);
    for (unsigned seed = first; seed < first + count; ++seed) {
        const Program program(seed);
        if (const Verdict verdict = run(program.steps); !verdict.failure.empty()) {
            const auto [failure, report] = shorten(program.steps, verdict);
            ADD_FAILURE() << "seed " << seed << ": " << failure << " after" << report;
        }
    }
}

}  // namespace
}  // namespace embedded::test
