// Tables with encrypted columns, and the change of a column's encryption.
#include <algorithm>

#include "embedded/sql/sql_tokens.hpp"
#include "testserver/encrypted_columns.hpp"
#include "testserver/key_work.hpp"

namespace testserver {
namespace {

using embedded::Token;
using embedded::Tokens;

constexpr std::string_view kClause = "CLIENTSIDE ENCRYPTION ";
// The hidden columns are named after theirs.
const std::string kConverted = "$new$";
const std::string kIsConverted = "$done$";

std::string identifierOf(const Token& token) {
    std::string name = token.name();
    if (token.kind == Token::Kind::Word) {
        std::ranges::transform(name, name.begin(), embedded::toUpper);
    }
    return name;
}

}  // namespace

/// CLIENTSIDE ENCRYPTION OFF, or CLIENTSIDE ENCRYPTION ON WITH schema.key RANDOM or DETERMINISTIC.
struct KeyWork::Clause {
    Encryption encryption;
    std::size_t end = 0;  ///< Its position in the text.
};

KeyWork::Clause KeyWork::readClause(const std::string& sql, std::size_t start) {
    const Tokens tokens(std::string_view(sql).substr(start + kClause.size()));
    const auto endOf = [&](const Token& token) {
        return static_cast<std::size_t>(token.text.data() + token.text.size() - sql.data());
    };
    if (tokens[0].is("OFF")) {
        return {{}, endOf(tokens[0])};
    }
    if (!tokens[0].is("ON") || !tokens[1].is("WITH") || !tokens[3].is(".") ||
        !tokens[5].isOneOf("RANDOM", "DETERMINISTIC")) {
        refuse("the clause on encryption is malformed");
    }
    const Version key = versionsOfKey(identifierOf(tokens[2]), identifierOf(tokens[4])).front();
    return {{fromHex(key.id), tokens[5].is("RANDOM")}, endOf(tokens[5])};
}

// The clause moves from after a column's type to the front of it.
void KeyWork::createTable() {
    std::string sql = m_call.sql;
    for (std::size_t start = 0; (start = sql.find(kClause)) != std::string::npos;) {
        const Clause clause = readClause(sql, start);
        const Tokens before(std::string_view(sql).substr(0, start));
        int name = before.size() - 1;
        while (name > 0 && !(before[name - 1].is(",") && before[name - 1].depth == 1) &&
               !(before[name - 1].is("(") && before[name - 1].depth == 0)) {
            --name;
        }
        const std::size_t behindName = before[name].text.data() + before[name].text.size() - sql.data();
        sql.erase(start, clause.end - start).insert(behindName, " " + Declaration{clause.encryption, ""}.text());
    }
    query(sql);
}

std::vector<Texts> KeyWork::declarationsOf(const std::string& table) {
    std::vector<Texts> columns = query("SELECT name, type FROM pragma_table_info(?1)", {table});
    if (columns.empty()) {
        refuse("there is no table " + table);
    }
    return columns;
}

// The rest of the text is "column clause, column clause ...". A repetition finds its hidden columns, and adds none.
void KeyWork::beginTransformation() {
    const std::string& table = m_values[0];
    const std::string& changes = m_values[1];
    const std::vector<Texts> columns = declarationsOf(table);
    const auto declarationOf = [&](const std::string& name) {
        const auto found = std::ranges::find(columns, name, [](const Texts& column) { return column[0]; });
        return found != columns.end() ? (*found)[1] : "";
    };

    Options options = {text(replyOption::schema, "main"), text(replyOption::table, table)};
    Texts additions;
    ClientTask task{};
    for (std::size_t at = 0, start = 0; (start = changes.find(kClause, at)) != std::string::npos;) {
        const Tokens before(std::string_view(changes).substr(at, start - at));
        const std::string name = identifierOf(before[before.size() - 1]);
        const Clause clause = readClause(changes, start);
        const std::string present = declarationOf(name);
        const std::string wanted = Declaration{clause.encryption, Declaration::of(present).plainType}.text();
        const std::string begun = declarationOf(kConverted + name);
        if (present.empty() || (!begun.empty() && begun != wanted)) {
            refuse("the column " + name + " is missing, or in the middle of another change");
        }
        if (begun.empty()) {
            additions.push_back(embedded::inQuotes(kConverted + name).append(" ").append(wanted));
            additions.push_back(embedded::inQuotes(kIsConverted + name) + " BOOLEAN");
        }
        options.push_back(text(replyOption::column, name));
        options.push_back(text(replyOption::hiddenColumn, kConverted + name));
        options.push_back(text(replyOption::secondHiddenColumn, kIsConverted + name));
        task = !Declaration::of(present).encryption.isOn() ? ClientTask::EncryptColumns
               : clause.encryption.isOn()                  ? ClientTask::ReencryptColumns
                                                           : ClientTask::DecryptColumns;
        at = clause.end;
    }
    for (const std::string& column : additions) {
        query("ALTER TABLE " + embedded::inQuotes(table) + " ADD " + column);
    }
    for (const Texts& key : query("SELECT name FROM pragma_table_info(?1) WHERE pk > 0 ORDER BY pk", {table})) {
        options.push_back(text(replyOption::primaryKey, key[0]));
    }
    answer(task, options);
}

void KeyWork::finishTransformation() {
    const std::string table = embedded::inQuotes(m_values[1]);
    Texts names;
    for (const Texts& column : declarationsOf(m_values[1])) {
        if (column[0].starts_with(kConverted)) {
            names.push_back(column[0].substr(kConverted.size()));
            if (!query("SELECT 1 FROM " + table + " WHERE " + embedded::inQuotes(kIsConverted + names.back()) +
                       " IS NOT TRUE LIMIT 1")
                     .empty()) {
                refuse("there are rows that are not converted");
            }
        }
    }
    for (const std::string& name : names) {
        query("ALTER TABLE " + table + " DROP " + embedded::inQuotes(name));
        query("ALTER TABLE " + table + " DROP " + embedded::inQuotes(kIsConverted + name));
        query("ALTER TABLE " + table + " RENAME " + embedded::inQuotes(kConverted + name) + " TO " +
              embedded::inQuotes(name));
    }
    answer(ClientTask::Nothing);
}

}  // namespace testserver
