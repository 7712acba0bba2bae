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

DefinedValuesCheck::DefinedValuesCheck(Session& session, const Tokens& tokens)
    : session_(session), tableIsNew_(tokens[0].is("CREATE")) {
    const bool isTemporary = tokens[1].isOneOf("TEMP", "TEMPORARY");
    int name = isTemporary ? 3 : 2;
    if (!tokens[name - 1].is("TABLE")) {
        return;
    }
    const bool mayExist = tokens[name + 1].is("NOT");
    name += mayExist ? 3 : 0;  // IF NOT EXISTS
    const int schema = name;
    name += tokens[name + 1].is(".") ? 2 : 0;
    if (!tokens[name + 1].is(tableIsNew_ ? "AS" : "ADD")) {
        return;
    }
    table_ = tokens[name].text;
    if (schema != name) {
        table_.insert(0, std::string(tokens[schema].text) + ".");
    } else if (tableIsNew_) {
        table_.insert(0, isTemporary ? "temp." : "main.");
    }
    if (mayExist) {
        session.refreshSchema();  // Another session may have dropped it.
        if (session.tryToCompile("SELECT 1 FROM " + table_) != nullptr) {
            table_.clear();  // It stays as it is.
        }
    }
}

void DefinedValuesCheck::finish() const {
    if (!isNeeded()) {
        return;
    }
    // An added column is the last, and has the same value in all rows.
    const std::string query = "SELECT * FROM " + table_ + (tableIsNew_ ? "" : " LIMIT 1");
    const char* sql = query.c_str();
    const Compiled rows = session_.compile(sql);
    const int count = sqlite3_column_count(rows.get());
    const StoredTable table =
        describeTable(session_, sqlite3_column_database_name(rows.get(), 0), sqlite3_column_table_name(rows.get(), 0));
    std::vector<std::pair<int, const StoredTable::Column*>> demanding;
    for (int i = tableIsNew_ ? 0 : count - 1; i < count; ++i) {
        const auto column =
            std::ranges::find(table.columns, sqlite3_column_origin_name(rows.get(), i), &StoredTable::Column::name);
        if (column != table.columns.end() && column->type) {
            demanding.emplace_back(i, &*column);
        }
    }
    std::string scratch;
    while (!demanding.empty() && session_.step(rows.get())) {
        for (const auto& [index, column] : demanding) {
            const Value value = readColumn(rows.get(), index);
            if (!value.hasBytes() || !column->type->holdsBytes()) {
                checkColumn(value, *column->type, column->name, scratch);
            }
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

void StoredValuesCheck::reportMisfit() {
    if (misfit_) {
        throw Error(*std::exchange(misfit_, std::nullopt));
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
