#include "embedded/stored_values.hpp"

#include <algorithm>

#include "embedded/value.hpp"

namespace embedded {
namespace {

/// The values in the rows of an INSERT, if each is a single token.
std::size_t countInsertedValues(const Tokens& tokens) {
    const auto rows =
        std::ranges::find_if(tokens, [](const Token& token) { return token.depth == 0 && token.is("VALUES"); });
    return std::count_if(rows, tokens.end(), [](const Token& token) { return token.depth == 1 && !token.is(","); });
}

/// Whether the columns that a statement doesn't set have values that fit.
bool othersFit(const StoredTable& table, const std::vector<std::string>& setColumns) {
    return std::ranges::all_of(table.columns, [&](const StoredTable::Column& column) {
        return column.fitsUnset || std::ranges::any_of(setColumns, [&](const std::string& name) {
                   return equalsIgnoringCase(name, column.name);
               });
    });
}

/// A value of the row that is about to change: `side` is `sqlite3_preupdate_old` or `sqlite3_preupdate_new`.
Value readSide(int (*side)(sqlite3*, int, sqlite3_value**), sqlite3* database, int column) {
    sqlite3_value* value = nullptr;
    return side(database, column, &value) == SQLITE_OK && value != nullptr ? readValue(value) : Value();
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

CheckedTables findTablesToCheck(Session& session, const Tokens& tokens, const std::vector<ColumnUse>& uses,
                                const std::vector<std::string>& columnsStoredIn) {
    CheckedTables tables;
    std::size_t assignedColumns = 0;
    std::size_t insertions = 0;
    bool allOthersFit = true;
    for (const ColumnUse& use : uses) {
        if (!use.updated) {
            continue;
        }
        const auto table = session.storedTables().find(session, use.schema, use.table);
        ++(use.column.empty() ? insertions : assignedColumns);
        allOthersFit = allOthersFit && othersFit(*table, columnsStoredIn);
        const bool demandsTypes =
            std::ranges::any_of(table->columns, [](const auto& column) { return column.type.has_value(); });
        if (demandsTypes && std::ranges::find(tables, table) == tables.end()) {
            tables.push_back(table);
        }
    }
    const std::size_t insertedValues = insertions > 0 ? countInsertedValues(tokens) : 0;
    const bool rowsAreGiven = insertions == 0 || (insertions == 1 && insertedValues > 0);
    const bool allFit = allOthersFit && rowsAreGiven && columnsStoredIn.size() == assignedColumns + insertedValues;
    return allFit ? CheckedTables() : tables;
}

void checkAddedColumn(Session& session, const Tokens& tokens) {
    const int table = tokens[3].is(".") ? 4 : 2;
    if (!tokens[0].is("ALTER") || !tokens[table + 1].is("ADD")) {
        return;
    }
    const std::string name(tokens[table + (tokens[table + 2].is("COLUMN") ? 3 : 2)].text);
    std::string query = "SELECT " + name + " FROM ";
    for (int i = 2; i <= table; ++i) {
        query += tokens[i].text;
    }
    query += " LIMIT 1";
    const char* sql = query.c_str();
    const Compiled added = session.compile(sql);
    const char* declaration = sqlite3_column_decltype(added.get(), 0);
    const auto type = declaration != nullptr ? demandedType(declaration) : std::nullopt;
    if (type && session.step(added.get())) {
        const Value value = readColumn(added.get(), 0);
        std::string scratch;
        if (!value.hasBytes() || !type->holdsBytes()) {
            checkColumn(value, *type, name, scratch);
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
