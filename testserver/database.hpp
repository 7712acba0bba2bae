// The SQLite file of a server, and one session's connection to it.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "testserver/reply.hpp"

struct sqlite3;
struct sqlite3_stmt;

namespace testserver {

/// Any thread may use it. It must outlive all connections to it.
class DatabaseFile {
public:
    /// A named file is opened or made at once, and `SqlError` thrown if it can't be. Without a name a temporary one is
    /// made at its first use, and removed in the end.
    explicit DatabaseFile(const std::string& name);
    ~DatabaseFile();

    /// In UTF-8. The file is in WAL mode by then.
    const std::string& path();

private:
    std::mutex m_mutex;
    std::string m_path;
    std::string m_temporaryFolder;
};

struct CloseSqlite {
    void operator()(sqlite3* connection) const;
    void operator()(sqlite3_stmt* statement) const;
};

using Compiled = std::unique_ptr<sqlite3_stmt, CloseSqlite>;

/// An error with one of SQLite's primary codes, for what the server itself refuses.
SqlError sqliteError(int code, std::string text, std::string sqlState = "HY000");

/// Opens the file when it is first needed. All failures are thrown as `SqlError`.
class Database {
public:
    /// `isAbandoned` is asked now and then while a client's statement runs or a lock is waited for; a yes ends both.
    Database(DatabaseFile& file, std::chrono::milliseconds timeLimit, std::function<bool()> isAbandoned);

    /// Hears of each column that a statement reads or updates while it is compiled. `through` is the view or trigger
    /// that does it, or null.
    using ColumnListener = std::function<void(const char* schema, const char* table, const char* through,
                                              const char* column, bool updated)>;

    /// The first statement of `sql`; null when it has none.
    Compiled compile(const std::string& sql, const ColumnListener& listener = {});

    /// Takes a client's statement to its next row; false at its end.
    bool step(sqlite3_stmt* statement);

    /// Runs one of the server's own statements, which is compiled once and known by its address from then on.
    sqlite3_stmt* run(const char* sql);

    /// Runs any statements. Returns their rows as lines without a last line end, with "|" between the values.
    std::string runForText(const std::string& statements);

    /// Reads the schema again if any session has changed it. Returns a number that differs after each such change.
    int refreshSchema();

    bool isInTransaction() const;

    /// Closes the connection, which rolls back. No compiled statement may be left.
    void close();

private:
    sqlite3* connection();
    void open();
    static int onBusy(void* self, int attempts);
    static int onProgress(void* self);
    static int onAccess(void* self, int action, const char* first, const char* second, const char* schema,
                        const char* through);

    DatabaseFile& m_file;
    const std::chrono::milliseconds m_timeLimit;
    const std::function<bool()> m_isAbandoned;
    std::unique_ptr<sqlite3, CloseSqlite> m_connection;
    std::map<const char*, Compiled> m_ownStatements;
    std::chrono::steady_clock::time_point m_busySince;
    const ColumnListener* m_listener = nullptr;  // only while a statement is compiled
    bool m_runsForClient = false;                // the server's own statements, a rollback above all, must not be ended
};

}  // namespace testserver
