#include "embedded/stored_tables.hpp"

#include <algorithm>

#include "embedded/session.hpp"
#include "embedded/value.hpp"

namespace embedded {
namespace {

bool fits(Session& session, const std::string& expression, const SqlType& type) {
    const std::string query = "SELECT " + expression;
    const char* sql = query.c_str();
    std::string scratch;
    try {
        const Compiled compiled = session.compile(sql);
        session.step(compiled.get());
        checkStored(readColumn(compiled.get(), 0), type, scratch);
        return true;
    } catch (const Error&) {
        return false;
    }
}

bool hasRowNumbers(Session& session, const std::string& schema, const std::string& table) {
    constexpr int WithoutRowid = 4;
    const std::string query = "PRAGMA " + inQuotes(schema) + ".table_list(" + inQuotes(table) + ")";
    const char* sql = query.c_str();
    const Compiled found = session.compile(sql);
    return !session.step(found.get()) || readColumn(found.get(), WithoutRowid).integer == 0;
}

StoredTable describeTable(Session& session, const std::string& schema, const std::string& name) {
    enum { Name = 1, Type = 2, Default = 4, Hidden = 6 };
    constexpr std::int64_t ComputedWhenRead = 2;
    constexpr std::int64_t ComputedWhenStored = 3;

    StoredTable table{schema, name, {}};
    int skipped = 0;  // Columns that aren't stored: only in a table WITHOUT ROWID do they have numbers.
    const std::string query = "PRAGMA " + inQuotes(schema) + ".table_xinfo(" + inQuotes(name) + ")";
    const char* sql = query.c_str();
    const Compiled columns = session.compile(sql);
    const auto text = [&](int index) { return std::string(readColumn(columns.get(), index).bytes); };
    while (session.step(columns.get())) {
        const std::int64_t kind = readColumn(columns.get(), Hidden).integer;
        if (kind == ComputedWhenRead) {
            skipped += hasRowNumbers(session, schema, name) ? 0 : 1;
            continue;
        }
        const auto type = demandedType(text(Type));
        const std::string value = text(Default);
        const bool fitsUnset = !type || (kind != ComputedWhenStored && (value.empty() || fits(session, value, *type)));
        const int number = static_cast<int>(table.columns.size()) + skipped;
        table.columns.push_back({text(Name), number, type, fitsUnset});
    }
    return table;
}

}  // namespace

std::optional<SqlType> demandedType(std::string_view declaration) {
    const auto type = parseDeclaredType(declaration);
    const bool takesAll = !type || type->native == NATIVE_DATE || type->native == NATIVE_TIME ||
                          type->native == NATIVE_TIMESTAMP || type->native == NATIVE_LONG_BINARY ||
                          (type->data == A_STRING && type->maxSize == 0);
    return takesAll ? std::nullopt : type;
}

std::shared_ptr<const StoredTable> StoredTables::find(Session& session, const std::string& schema,
                                                      const std::string& name) {
    if (schemaChanges_ != session.schemaChanges()) {
        tables_.clear();
    }
    const auto found = std::ranges::find_if(
        tables_, [&](const auto& table) { return table->schema == schema && table->name == name; });
    if (found != tables_.end()) {
        return *found;
    }
    tables_.push_back(std::make_shared<StoredTable>(describeTable(session, schema, name)));
    schemaChanges_ = session.schemaChanges();
    return tables_.back();
}

}  // namespace embedded
