#include "testserver/key_catalogue.hpp"

#include <algorithm>

#include "embedded/sql/sql_tokens.hpp"
#include "testserver/key_work.hpp"
#include "testserver/reader.hpp"
#include "testserver/server.hpp"

namespace testserver {
namespace {

/// Takes a text between two `quote` characters, in which that character is doubled.
std::optional<std::string> takeQuoted(std::string_view& sql, char quote) {
    std::string text;
    for (std::size_t at = 1; sql.starts_with(quote) && at < sql.size(); text += sql[at++]) {
        if (sql[at] == quote && (++at == sql.size() || sql[at] != quote)) {
            sql.remove_prefix(at);
            return text;
        }
    }
    return std::nullopt;
}

std::optional<std::string> takePlainName(std::string_view& sql) {
    const auto isPlain = [](unsigned char c) {
        return std::isalnum(c) != 0 || c == '_' || c == '#' || c == '$' || c > 127;
    };
    std::string name(sql.begin(), std::ranges::find_if_not(sql, isPlain));
    sql.remove_prefix(name.size());
    std::ranges::transform(name, name.begin(), embedded::toUpper);
    return name.empty() ? std::nullopt : std::optional(name);
}

bool isId(std::string_view text) {
    return text.size() == 32 && text.find_first_not_of("0123456789ABCDEF") == std::string_view::npos;
}

/// The table's name as it is written.
std::optional<std::string> takeKeyIdTable(std::string_view& sql) {
    constexpr std::string_view kMiddle = ".__KEYIDS_";
    const std::string_view start = sql;
    if (!(sql.starts_with('"') ? takeQuoted(sql, '"') : takePlainName(sql)) || !sql.starts_with(kMiddle) ||
        !isId(sql.substr(kMiddle.size(), 32))) {
        return std::nullopt;
    }
    sql.remove_prefix(kMiddle.size() + 32);
    return std::string(start.substr(0, start.size() - sql.size()));
}

std::optional<std::string> takeValue(char kind, std::string_view& sql) {
    switch (kind) {
    case 'n': return sql.starts_with('"') ? takeQuoted(sql, '"') : takePlainName(sql);
    case 'q': return takeQuoted(sql, '"');
    case 's': return takeQuoted(sql, '\'');
    case 't': return takeKeyIdTable(sql);
    case 'i': {
        const std::optional<std::string> id = takeQuoted(sql, '\'');
        return id && isId(*id) ? id : std::nullopt;
    }
    default: return std::string(std::exchange(sql, {}));
    }
}

/// Returns the values of the pattern's placeholders: %n a name, %q a quoted name, %s a literal, %i an id in quotes, %t
/// a table of key ids, %* the rest. All else must be there byte for byte.
std::optional<Texts> match(std::string_view pattern, std::string_view sql) {
    Texts values;
    for (std::size_t at = 0; at < pattern.size(); ++at) {
        if (pattern[at] != '%') {
            if (!sql.starts_with(pattern[at])) {
                return std::nullopt;
            }
            sql.remove_prefix(1);
        } else if (const std::optional<std::string> value = takeValue(pattern[++at], sql)) {
            values.push_back(*value);
        } else {
            return std::nullopt;
        }
    }
    return sql.empty() ? std::optional(values) : std::nullopt;
}

struct Form {
    const char* pattern;
    void (KeyWork::*work)();
    FunctionCode code = FunctionCode::Ddl;
};

#define KEYPAIR " CLIENTSIDE ENCRYPTION KEYPAIR "
#define COLUMN_KEY " CLIENTSIDE ENCRYPTION COLUMN KEY "
#define PROCEDURE "CALL SYS.CLIENTSIDE_ENCRYPTION_"
constexpr FunctionCode kCall = FunctionCode::CallWithResult;

// clang-format off
constexpr Form kForms[] = {
    // What an application sends.
    {"CREATE" KEYPAIR "%n ALGORITHM %s", &KeyWork::askForKeyPair},
    {"ALTER" KEYPAIR "%n ADD NEW VERSION", &KeyWork::askForKeyPairVersion},
    {"ALTER" KEYPAIR "%n DROP OLD VERSIONS", &KeyWork::dropOldKeyPairVersions},
    {"DROP" KEYPAIR "%n", &KeyWork::dropKeyPair},
    {"CREATE" COLUMN_KEY "%n.%n ALGORITHM %s ENCRYPTED WITH KEYPAIR %n", &KeyWork::askForColumnKey},
    {"CREATE" COLUMN_KEY "%n.%n ALGORITHM %s HEADER ONLY", &KeyWork::addColumnKeyHeader},
    {"ALTER" COLUMN_KEY "%n.%n ENCRYPTED WITH KEYPAIR %n", &KeyWork::askForColumnKeyValue},
    {"ALTER" COLUMN_KEY "%n.%n ADD KEYCOPY ENCRYPTED WITH KEYPAIR %n", &KeyWork::askForCopies},
    {"ALTER" COLUMN_KEY "%n.%n ADD NEW VERSION", &KeyWork::askForColumnKeyVersion},
    {"DROP" COLUMN_KEY "%n.%n", &KeyWork::dropColumnKey},

    // What its client sends then.
    {"CREATE" KEYPAIR "%q ALGORITHM %s ENCODED PUBLIC KEYVALUE %s KEYPAIR ID %i", &KeyWork::addKeyPair},
    {"ALTER" KEYPAIR "%q ADD NEW VERSION ENCODED PUBLIC KEYVALUE %s KEYPAIR ID %i", &KeyWork::addKeyPairVersion},
    {"LOCK" KEYPAIR "%q", &KeyWork::lockKeyPair, FunctionCode::Nil},
    {"CREATE" COLUMN_KEY "%q.%q ALGORITHM %s ENCRYPTED WITH KEYPAIR %q ENCRYPTED COLUMN KEYVALUE %s COLUMN KEY ID %i",
     &KeyWork::addColumnKey},
    {"ALTER" COLUMN_KEY "%q.%q ENCRYPTED WITH KEYPAIR %q ENCRYPTED COLUMN KEYVALUE %s", &KeyWork::addColumnKeyValue},
    {"ALTER" COLUMN_KEY "%q.%q ADD KEYCOPY ENCRYPTED WITH KEYPAIR %q ENCRYPTED COLUMN KEYVALUE %s",
     &KeyWork::addCopyOfLatest},
    {"ALTER" COLUMN_KEY "%q.%q ADD KEYCOPY ENCRYPTED WITH KEYPAIR %q KEYPAIR ID %i ENCRYPTED COLUMN KEYVALUE %s "
     "COLUMN KEY ID %i", &KeyWork::addCopyByIds},
    {"ALTER" COLUMN_KEY "%q.%q ADD NEW VERSION ENCRYPTED WITH KEYPAIR %q KEYPAIR ID %i ENCRYPTED COLUMN KEYVALUE %s "
     "COLUMN KEY ID %i", &KeyWork::addColumnKeyVersion},
    {PROCEDURE "COLUMN_KEYVALUE_DEV(%i, %i, ?)", &KeyWork::listOneCopy, kCall},
    {PROCEDURE "PUBLIC_KEYVALUE_DEV('DUMMY',%s, ?)", &KeyWork::listLatestPublicKey, kCall},
    {PROCEDURE "PUBLIC_KEYVALUE_DEV( %s,'',?)", &KeyWork::listHolders, kCall},
    {PROCEDURE "COLUMN_KEYS_DEV( 'DUMMY',%s,%s,?)", &KeyWork::listCopiesOfKey, kCall},
    {PROCEDURE "COLUMN_KEYS_DEV( %s,'','',?)\n", &KeyWork::listCopiesOfPairs, kCall},
    {PROCEDURE "COLUMN_KEYS_DEV( %s,%s,%s,?)\n", &KeyWork::listCopiesOfKeyAndPairs, kCall},
    {"CREATE ROW TABLE %t (ENCRYPTED_WITH_KEYPAIR_ID varchar(32))", &KeyWork::createPairIdTable},
    {"CREATE ROW TABLE %t (COLUMN_ENCRYPTION_KEY_ID varchar(32))", &KeyWork::createKeyIdTable},
    {"INSERT INTO %t VALUES( ? )", &KeyWork::insertId, FunctionCode::Insert},
    {"DROP TABLE %t", &KeyWork::dropIdTable},
    {"LOCK TABLE %q.%q IN EXCLUSIVE MODE", &KeyWork::lockTable, FunctionCode::Nil},
    {"ALTER TABLE %q.%q FINISH CLIENTSIDE ENCRYPTION", &KeyWork::finishTransformation},
};
/// Only for texts that speak of encryption.
constexpr Form kTableForms[] = {
    {"CREATE TABLE %*", &KeyWork::createTable},
    {"ALTER TABLE %n ALTER %*", &KeyWork::beginTransformation},
};
// clang-format on

std::optional<Definition> findForm(std::span<const Form> forms, const std::string& sql) {
    for (const Form& form : forms) {
        if (const std::optional<Texts> values = match(form.pattern, sql)) {
            Definition definition{.functionCode = form.code, .count = form.code == FunctionCode::Insert ? 1 : 0};
            if (form.code == FunctionCode::Insert) {
                definition.parameters = {{{TypeCode::VarChar, 32}}};
            }
            definition.run = [&form, values](const Call& call, Outcome& outcome) {
                KeyWork work(call, *values, outcome, /*writes=*/form.code != kCall);
                (work.*form.work)();
            };
            return definition;
        }
    }
    return std::nullopt;
}

std::optional<Definition> findKeyStatement(const std::string& sql) {
    std::optional<Definition> definition = findForm(kForms, sql);
    const auto has = [&](const char* words) { return sql.find(words) != std::string::npos; };
    if (!definition && (has("CLIENTSIDE ENCRYPTION") || has("SYS.CLIENTSIDE") || has(".__KEYIDS_"))) {
        definition = findForm(kTableForms, sql);
        if (!definition) {
            throw Malformed(0, "the statement", sql, "one of the forms of client-side encryption");
        }
    }
    return definition;
}

}  // namespace

Settings withEncryption(Settings settings) {
    settings.connectOptions.push_back(Option::integer(48, 3));
    return settings;
}

void addKeyCatalogue(Server& server) {
    server.execute(
        "CREATE TABLE IF NOT EXISTS KEY_PAIRS (NAME TEXT, ID TEXT UNIQUE, ALGORITHM TEXT, PUBLIC_KEY TEXT);"
        "CREATE TABLE IF NOT EXISTS COLUMN_KEYS (SCHEMA_NAME TEXT, NAME TEXT, ID TEXT UNIQUE, ALGORITHM TEXT,"
        "  ADMINISTRATOR TEXT);"
        "CREATE TABLE IF NOT EXISTS KEY_COPIES (KEY_ID TEXT REFERENCES COLUMN_KEYS (ID) ON DELETE CASCADE,"
        "  PAIR_ID TEXT REFERENCES KEY_PAIRS (ID) ON DELETE CASCADE, WRAPPED TEXT, UNIQUE (KEY_ID, PAIR_ID))");
    server.define(findKeyStatement);
}

}  // namespace testserver
