// The check of what a statement stores, at the one place that no value can avoid: before SQLite changes a row, it shows
// the new values.
#pragma once

#include "embedded/session.hpp"
#include "embedded/sql/sql_tokens.hpp"

namespace embedded {

using CheckedTables = std::vector<std::shared_ptr<const StoredTable>>;

/// The tables that a statement with these `uses` writes, unless they take any values.
CheckedTables findTablesToCheck(Session& session, const std::vector<ColumnUse>& uses);

/// Checks the values that a definition gives to the rows of a table: `CREATE TABLE ... AS`, `ALTER TABLE ... ADD`.
class DefinedValuesCheck {
public:
    /// Before the definition with these `tokens` runs.
    DefinedValuesCheck(Session& session, const Tokens& tokens);

    bool isNeeded() const { return !table_.empty(); }
    /// Throws if a value doesn't fit its column. The caller has to undo the definition.
    void finish() const;

private:
    Session& session_;
    const bool tableIsNew_;
    std::string table_;  ///< As SQL names it. Empty when there is nothing to check.
};

/// Checks all that the session writes into these tables as long as it exists.
class StoredValuesCheck {
public:
    /// Without `checksLengths` a text may be longer than its column says: a dump, which has no parameters, has to bring
    /// back whatever a file held.
    StoredValuesCheck(const Session& session, const CheckedTables& tables, bool checksLengths);
    ~StoredValuesCheck();
    StoredValuesCheck(const StoredValuesCheck&) = delete;
    StoredValuesCheck& operator=(const StoredValuesCheck&) = delete;

    /// Does `work`, which writes. Throws if a value didn't fit its column, even if SQLite keeps only some rows of a
    /// failed statement. The caller has to undo what was written.
    template <class Work>
    void watch(Work work) {
        try {
            work();
        } catch (const Error&) {
            reportMisfit();
            throw;
        }
        reportMisfit();
    }

private:
    void reportMisfit();
    static void onChange(void* self, sqlite3* database, int operation, const char* schema, const char* table,
                         sqlite3_int64 oldRow, sqlite3_int64 newRow);
    void checkRow(sqlite3* database, int operation, const StoredTable& table);

    sqlite3* const database_;
    const CheckedTables& tables_;
    const bool checksLengths_;
    void* outer_ = nullptr;  ///< The check of a statement that is running, when a callback runs another.
    std::optional<Error> misfit_;
    std::string scratch_;
};

}  // namespace embedded
