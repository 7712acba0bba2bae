#include "embedded/stored_values.hpp"

#include <algorithm>

#include "embedded/value.hpp"

namespace embedded {
namespace {

/// A value of the row that is about to change: `side` is `sqlite3_preupdate_old` or `sqlite3_preupdate_new`.
Value readSide(int (*side)(sqlite3*, int, sqlite3_value**), sqlite3* database, int column) {
    sqlite3_value* value = nullptr;
    if (side(database, column, &value) != SQLITE_OK || value == nullptr) {
        return {};
    }
    if (sqlite3_value_type(value) == SQLITE_TEXT && sqlite3_value_encoding(value) == SQLITE_UTF8) {
        // To give it as a text, SQLite would copy it and add a NUL.
        const void* const bytes = sqlite3_value_blob(value);
        return Value::ofText({static_cast<const char*>(bytes), static_cast<std::size_t>(sqlite3_value_bytes(value))});
    }
    return readValue(value);
}

void checkColumn(const Value& value, const SqlType& type, const std::string& name, std::string& scratch) {
    try {
        checkStored(value, type, scratch);
    } catch (Error& error) {
        error.text += " (column " + name + ")";
        throw;
    }
}

}  // namespace

CheckedTables findTablesToCheck(Session& session, const std::vector<ColumnUse>& uses) {
    CheckedTables tables;
    for (const ColumnUse& use : uses) {
        if (!use.updated) {
            continue;
        }
        const auto table = session.storedTables().find(session, use.schema, use.table);
        if (table->hasTypes && std::ranges::find(tables, table) == tables.end()) {
            tables.push_back(table);
        }
    }
    return tables;
}

void checkAddedColumn(Session& session, const Tokens& tokens) {
    const int table = tokens[3].is(".") ? 4 : 2;
    if (!tokens[0].is("ALTER") || !tokens[table + 1].is("ADD")) {
        return;
    }
    std::string query = "SELECT * FROM ";
    for (int i = 2; i <= table; ++i) {
        query += tokens[i].text;
    }
    query += " LIMIT 1";
    const char* sql = query.c_str();
    const Compiled rows = session.compile(sql);
    const int last = sqlite3_column_count(rows.get()) - 1;
    const StoredTable described = describeTable(session, sqlite3_column_database_name(rows.get(), last),
                                                sqlite3_column_table_name(rows.get(), last));
    const auto added =
        std::ranges::find(described.columns, sqlite3_column_origin_name(rows.get(), last), &StoredTable::Column::name);
    if (added != described.columns.end() && added->type && session.step(rows.get())) {
        const Value value = readColumn(rows.get(), last);
        std::string scratch;
        if (!value.hasBytes() || !added->type->holdsBytes()) {
            checkColumn(value, *added->type, added->name, scratch);
        }
    }
}

StoredValuesCheck::StoredValuesCheck(const Session& session, const CheckedTables& tables, bool checksLengths)
    : database_(session.database()), tables_(tables), checksLengths_(checksLengths) {
    if (!tables_.empty()) {
        outer_ = sqlite3_preupdate_hook(database_, onChange, this);
    }
}

StoredValuesCheck::~StoredValuesCheck() {
    if (!tables_.empty()) {
        sqlite3_preupdate_hook(database_, outer_ != nullptr ? onChange : nullptr, outer_);
    }
}

void StoredValuesCheck::finish() {
    if (misfit_) {
        throw std::move(*misfit_);
    }
}

void StoredValuesCheck::onChange(void* self, sqlite3* database, int operation, const char* schema, const char* table,
                                 sqlite3_int64 /*oldRow*/, sqlite3_int64 /*newRow*/) {
    auto& check = *static_cast<StoredValuesCheck*>(self);
    if (operation == SQLITE_DELETE || check.misfit_) {
        return;
    }
    const auto found = std::ranges::find_if(
        check.tables_, [&](const auto& checked) { return checked->name == table && checked->schema == schema; });
    if (found == check.tables_.end()) {
        return;
    }
    try {
        check.checkRow(database, operation, **found);
    } catch (const std::bad_alloc&) {
        check.misfit_ = outOfMemory();
    }
}

void StoredValuesCheck::checkRow(sqlite3* database, int operation, const StoredTable& table) {
    for (std::size_t i = 0; i < table.columns.size() && !misfit_; ++i) {
        const StoredTable::Column& column = table.columns[i];
        if (!column.type) {
            continue;
        }
        const int index = operation == SQLITE_INSERT ? column.number : static_cast<int>(i);
        const Value value = readSide(sqlite3_preupdate_new, database, index);
        if (!checksLengths_ && value.hasBytes() && column.type->holdsBytes()) {
            continue;
        }
        try {
            checkColumn(value, *column.type, column.name, scratch_);
        } catch (Error& error) {
            // What another program has left in the file mustn't keep the row's other columns from being changed.
            if (operation != SQLITE_UPDATE || value != readSide(sqlite3_preupdate_old, database, column.number)) {
                misfit_ = std::move(error);
            }
        }
    }
}

}  // namespace embedded
