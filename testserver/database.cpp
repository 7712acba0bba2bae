#include "testserver/database.hpp"

#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <thread>

namespace testserver {
namespace {

namespace fs = std::filesystem;
using Connection = std::unique_ptr<sqlite3, CloseSqlite>;

constexpr int kFirstErrorCode = 2000;
constexpr int kStepsBetweenLooks = 200'000;
constexpr int kLongestBusyPauseMs = 20;

constexpr char kSetUp[] =
    "PRAGMA synchronous = OFF; PRAGMA foreign_keys = ON; PRAGMA temp_store = MEMORY;"
    "CREATE TEMPORARY VIEW DUMMY AS SELECT 'X' AS DUMMY";

/// What the server relies on, or what would reach other files: a client may read these, but not set them.
constexpr const char* kFixedPragmas[] = {"journal_mode", "locking_mode",         "synchronous",
                                         "foreign_keys", "writable_schema",      "busy_timeout",
                                         "temp_store",   "temp_store_directory", "data_store_directory"};

fs::path pathOf(const std::string& text) {
    return std::u8string(text.begin(), text.end());
}

std::string textOf(const fs::path& path) {
    const std::u8string text = path.u8string();
    return {text.begin(), text.end()};
}

[[noreturn]] void fail(sqlite3* connection, const char* sqlState = "HY000") {
    const int code = sqlite3_errcode(connection) & 0xFF;
    throw sqliteError(code, sqlite3_errmsg(connection), code == SQLITE_CONSTRAINT ? "23000" : sqlState);
}

Connection connectTo(const std::string& path) {
    sqlite3* opened = nullptr;
    const int result = sqlite3_open_v2(path.c_str(), &opened,
                                       SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
    Connection connection(opened);
    if (result != SQLITE_OK) {
        fail(opened);
    }
    return connection;
}

void execute(sqlite3* connection, const char* sql) {
    if (sqlite3_exec(connection, sql, nullptr, nullptr, nullptr) != SQLITE_OK) {
        fail(connection);
    }
}

/// Returns the absolute path, which SQLite can't take for a URI.
std::string setUpFile(const fs::path& path) {
    std::string absolute = textOf(fs::absolute(path));
    const Connection connection = connectTo(absolute);
    sqlite3_busy_timeout(connection.get(), 10'000);
    execute(connection.get(), "PRAGMA synchronous = OFF; PRAGMA journal_mode = WAL");
    return absolute;
}

}  // namespace

DatabaseFile::DatabaseFile(const std::string& name) : m_path(name.empty() ? "" : setUpFile(pathOf(name))) {}

DatabaseFile::~DatabaseFile() {
    if (!m_temporaryFolder.empty()) {
        std::error_code leftBehind;
        fs::remove_all(pathOf(m_temporaryFolder), leftBehind);
    }
}

const std::string& DatabaseFile::path() {
    const std::lock_guard lock(m_mutex);
    if (m_temporaryFolder.empty() && m_path.empty()) {
        const fs::path folder = fs::temp_directory_path() / ("talvo-testserver-" + toHex(randomBytes(12)));
        fs::create_directory(folder);
        m_temporaryFolder = textOf(folder);
        fs::permissions(folder, fs::perms::owner_all);
    }
    if (m_path.empty()) {
        m_path = setUpFile(pathOf(m_temporaryFolder) / "database");
    }
    return m_path;
}

void CloseSqlite::operator()(sqlite3* connection) const {
    sqlite3_close_v2(connection);
}

void CloseSqlite::operator()(sqlite3_stmt* statement) const {
    sqlite3_finalize(statement);
}

SqlError sqliteError(int code, std::string text, std::string sqlState) {
    return SqlError({kFirstErrorCode + code, std::move(text), ErrorLevel::Error, 0, std::move(sqlState)});
}

Database::Database(DatabaseFile& file, std::chrono::milliseconds timeLimit, std::function<bool()> isAbandoned)
    : m_file(file), m_timeLimit(timeLimit), m_isAbandoned(std::move(isAbandoned)) {}

sqlite3* Database::connection() {
    if (m_connection == nullptr) {
        open();
    }
    return m_connection.get();
}

void Database::open() {
    Connection opened = connectTo(m_file.path());
    sqlite3_busy_handler(opened.get(), onBusy, this);
    sqlite3_progress_handler(opened.get(), kStepsBetweenLooks, onProgress, this);
    sqlite3_db_config(opened.get(), SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
    sqlite3_db_config(opened.get(), SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
    sqlite3_db_config(opened.get(), SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr);
    execute(opened.get(), kSetUp);
    sqlite3_set_authorizer(opened.get(), onAccess, this);
    m_connection = std::move(opened);
}

Compiled Database::compile(const std::string& sql, const ColumnListener& listener) {
    sqlite3* const database = connection();
    sqlite3_stmt* statement = nullptr;
    m_listener = listener ? &listener : nullptr;
    const int result = sqlite3_prepare_v2(database, sql.c_str(), -1, &statement, nullptr);
    m_listener = nullptr;
    if (result != SQLITE_OK) {
        fail(database, "42000");
    }
    return Compiled(statement);
}

bool Database::step(sqlite3_stmt* statement) {
    m_runsForClient = true;
    const int result = sqlite3_step(statement);
    m_runsForClient = false;
    if (result != SQLITE_ROW && result != SQLITE_DONE) {
        fail(m_connection.get());
    }
    return result == SQLITE_ROW;
}

sqlite3_stmt* Database::run(const char* sql) {
    Compiled& statement = m_ownStatements[sql];
    if (statement == nullptr) {
        statement = compile(sql);
    }
    sqlite3_step(statement.get());
    if (sqlite3_reset(statement.get()) != SQLITE_OK) {  // repeats the failure of the step
        fail(m_connection.get());
    }
    return statement.get();
}

std::string Database::runForText(const std::string& statements) {
    const auto addRow = [](void* lines, int count, char** values, char** /*names*/) {
        for (int index = 0; index < count; ++index) {
            static_cast<std::string*>(lines)
                ->append(index > 0 ? "|" : "\n")
                .append(values[index] != nullptr ? values[index] : "NULL");
        }
        return 0;
    };
    std::string lines;
    if (sqlite3_exec(connection(), statements.c_str(), addRow, &lines, nullptr) != SQLITE_OK) {
        fail(m_connection.get());
    }
    return lines.erase(0, 1);
}

int Database::refreshSchema() {
    // SQLite compiles a statement again, and counts that, when it finds the schema changed as the statement starts.
    return sqlite3_stmt_status(run("SELECT 1 FROM sqlite_schema LIMIT 1"), SQLITE_STMTSTATUS_REPREPARE, 0);
}

bool Database::isInTransaction() const {
    return m_connection != nullptr && sqlite3_get_autocommit(m_connection.get()) == 0;
}

void Database::close() {
    m_ownStatements.clear();
    m_connection.reset();
}

int Database::onBusy(void* self, int attempts) {
    auto& database = *static_cast<Database*>(self);
    const auto now = std::chrono::steady_clock::now();
    if (attempts == 0) {
        database.m_busySince = now;
    }
    if (now - database.m_busySince >= database.m_timeLimit || database.m_isAbandoned()) {
        return 0;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(std::min(attempts + 1, kLongestBusyPauseMs)));
    return 1;
}

int Database::onProgress(void* self) {
    const auto& database = *static_cast<Database*>(self);
    return database.m_runsForClient && database.m_isAbandoned() ? 1 : 0;
}

int Database::onAccess(void* self, int action, const char* first, const char* second, const char* schema,
                       const char* through) {
    const auto isThisPragma = [first](const char* name) { return sqlite3_stricmp(first, name) == 0; };
    if (action == SQLITE_ATTACH ||
        (action == SQLITE_PRAGMA && second != nullptr && std::ranges::any_of(kFixedPragmas, isThisPragma))) {
        return SQLITE_DENY;
    }
    const ColumnListener* const listener = static_cast<Database*>(self)->m_listener;
    if (listener != nullptr && (action == SQLITE_READ || action == SQLITE_UPDATE) && schema != nullptr) {
        try {
            (*listener)(schema, first, through, second, action == SQLITE_UPDATE);
        } catch (const std::bad_alloc&) {
            return SQLITE_DENY;
        }
    }
    return SQLITE_OK;
}

}  // namespace testserver
