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
        const int index = static_cast<int>(i);
        const Value value = readSide(sqlite3_preupdate_new, database, index);
        if (!checksLengths_ && value.hasBytes() && column.type->holdsBytes()) {
            continue;
        }
        try {
            checkStored(value, *column.type, scratch_);
        } catch (Error& error) {
            // What another program has left in the file mustn't keep the row's other columns from being changed.
            if (operation != SQLITE_UPDATE || value != readSide(sqlite3_preupdate_old, database, index)) {
                error.text += " (column " + column.name + ")";
                misfit_ = std::move(error);
            }
        }
    }
}

}  // namespace embedded
