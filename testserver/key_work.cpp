#include "testserver/key_work.hpp"

#include <sqlite3.h>

#include <algorithm>

#include "embedded/sql/sql_tokens.hpp"
#include "testserver/session.hpp"
#include "testserver/text.hpp"

namespace testserver {
namespace {

namespace option = replyOption;

constexpr std::int16_t kIdSize = 16;

const Column kSchema{"SCHEMA_NAME", {TypeCode::NVarChar, 256}};
const Column kName{"NAME", {TypeCode::NVarChar, 256}};
const Column kAlgorithm{"ALGORITHM", {TypeCode::VarChar, 16}};
const Column kKeyId{"COLUMN_KEY_ID", {TypeCode::VarBinary, kIdSize}};
const Column kPairId{"KEYPAIR_ID", {TypeCode::VarBinary, kIdSize}};
const Column kWrapped{"ENCRYPTED_KEY", {TypeCode::VarBinary, 256}};
const Column kPublicKey{"PUBLIC_KEY", {TypeCode::VarChar, 5000}};
const Column kIsAdministrator{"IS_KEY_ADMIN", {TypeCode::VarChar, 5}};

const std::string kFromCopies = " FROM KEY_COPIES C JOIN COLUMN_KEYS K ON K.ID = C.KEY_ID WHERE ";

/// Throws `SqlError` unless the text is one line of whole groups.
Bytes fromBase64(std::string_view text) {
    constexpr std::string_view kDigits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    const std::string_view digits = text.substr(0, text.find_last_not_of('=') + 1);
    if (digits.empty() || text.size() % 4 != 0 || digits.find_first_not_of(kDigits) != std::string_view::npos) {
        throw SqlError({kGeneralError, "the key value is no Base64"});
    }
    Bytes bytes;
    unsigned bits = 0;
    for (std::size_t index = 0; index < digits.size(); ++index) {
        bits = bits << 6 | static_cast<unsigned>(kDigits.find(digits[index]));
        if (index % 4 != 0) {
            bytes += static_cast<char>(bits >> (6 - 2 * (index % 4)));
        }
    }
    return bytes;
}

Option idOption(std::uint8_t id, const std::string& digits) {
    return Option::binary(id, fromHex(digits));
}

}  // namespace

ReplyPart sqlReplyOptions(std::int32_t statementType, Options options) {
    options.insert(options.begin(), Option::integer(option::statementType, statementType));
    return ReplyPart::lines(PartKind::SqlReplyOptions, {options});
}

KeyWork::KeyWork(const Call& call, Texts values, Outcome& outcome, bool writes)
    : m_call(call), m_values(std::move(values)), m_outcome(outcome), m_database(call.session.database(writes)) {}

// ---- Tools

std::vector<Texts> KeyWork::query(const std::string& sql, const Texts& parameters) {
    m_database.refreshSchema();
    const Compiled compiled = m_database.compile(sql);
    int number = 0;
    for (const std::string& parameter : parameters) {
        sqlite3_bind_text64(compiled.get(), ++number, parameter.data(), parameter.size(), SQLITE_STATIC, SQLITE_UTF8);
    }
    std::vector<Texts> rows;
    while (m_database.step(compiled.get())) {
        Texts& row = rows.emplace_back();
        for (int column = 0; column < sqlite3_column_count(compiled.get()); ++column) {
            const unsigned char* const value = sqlite3_column_text(compiled.get(), column);
            row.emplace_back(value != nullptr ? reinterpret_cast<const char*>(value) : "");
        }
    }
    return rows;
}

void KeyWork::answer(ClientTask task, Options options) {
    m_outcome.parts.push_back(sqlReplyOptions(static_cast<std::int32_t>(task), std::move(options)));
}

void KeyWork::answerWith(const std::vector<Column>& columns, const std::vector<Texts>& rows) {
    std::vector<Row> cells;
    for (const Texts& row : rows) {
        Row& next = cells.emplace_back();
        for (const std::string& value : row) {
            const Type& type = columns.at(next.size()).type;
            next.push_back(type.code != TypeCode::VarBinary
                               ? Cell(value)
                               : Cell::blob(type.length == kIdSize ? fromHex(value) : fromBase64(value)));
        }
    }
    m_outcome.add({columns, cells});
}

Option KeyWork::text(std::uint8_t id, const std::string& utf8) {
    Bytes room;
    return Option::string(id, toCesu8(utf8, room));
}

void KeyWork::refuse(const std::string& text) {
    throw SqlError({kGeneralError, text});
}

KeyWork::Versions KeyWork::versions(const std::string& sql, const Texts& parameters) {
    Versions found;
    for (const Texts& row : query(sql + " ORDER BY rowid DESC", parameters)) {
        found.push_back({row[0], row[1], row[2]});
    }
    if (found.empty()) {
        refuse("there is no key " + parameters.back());
    }
    return found;
}

KeyWork::Versions KeyWork::versionsOfPair(const std::string& name) {
    return versions("SELECT ID, ALGORITHM, PUBLIC_KEY FROM KEY_PAIRS WHERE NAME = ?1", {name});
}

KeyWork::Versions KeyWork::versionsOfKey(const std::string& schema, const std::string& name) {
    return versions("SELECT ID, ALGORITHM, ADMINISTRATOR FROM COLUMN_KEYS WHERE SCHEMA_NAME = ?1 AND NAME = ?2",
                    {schema, name});
}

void KeyWork::requireVersion(const Versions& known, const std::string& id) {
    if (std::ranges::count(known, id, &Version::id) == 0) {
        refuse("the key has no version " + id);
    }
}

// ---- Key pairs

void KeyWork::askForKeyPair() {
    if (!query("SELECT 1 FROM KEY_PAIRS WHERE NAME = ?1", {m_values[0]}).empty()) {
        refuse("the key pair exists already");
    }
    answer(ClientTask::CreateKeyPair, {text(option::keyPairName, m_values[0]), text(option::algorithm, m_values[1])});
}

void KeyWork::askForKeyPairVersion() {
    const Versions known = versionsOfPair(m_values[0]);
    Options options = {text(option::keyPairName, m_values[0]), text(option::algorithm, known.front().algorithm)};
    for (const Version& version : known) {
        options.push_back(idOption(option::keyPairId, version.id));
    }
    answer(ClientTask::AddKeyPairVersion, options);
}

void KeyWork::dropOldKeyPairVersions() {
    Versions known = versionsOfPair(m_values[0]);
    const std::string withoutLatestCopy =
        "SELECT KEY_ID FROM KEY_COPIES JOIN KEY_PAIRS ON ID = PAIR_ID WHERE NAME = ?1 "
        "EXCEPT SELECT KEY_ID FROM KEY_COPIES WHERE PAIR_ID = ?2";
    if (!query(withoutLatestCopy, {m_values[0], known.front().id}).empty()) {
        refuse("the latest version lacks a copy that an old one has");
    }
    known.erase(known.begin());
    dropPairVersions(known, /*isWholePair=*/false);
}

void KeyWork::dropKeyPair() {
    dropPairVersions(versionsOfPair(m_values[0]), /*isWholePair=*/true);
}

void KeyWork::dropPairVersions(const Versions& dropped, bool isWholePair) {
    Options options = {text(option::keyPairName, m_values[0])};
    for (const Version& version : dropped) {
        query("DELETE FROM KEY_PAIRS WHERE ID = ?1", {version.id});
        options.push_back(idOption(option::keyPairId, version.id));
    }
    answer(isWholePair && dropped.size() == 1 ? ClientTask::DropKeyPair : ClientTask::DropKeyPairVersions, options);
}

void KeyWork::addKeyPair() {
    query("INSERT INTO KEY_PAIRS VALUES (?1, ?4, ?2, ?3)", m_values);
    answer(ClientTask::Nothing);
}

void KeyWork::addKeyPairVersion() {
    query("INSERT INTO KEY_PAIRS VALUES (?1, ?2, ?3, ?4)",
          {m_values[0], m_values[2], versionsOfPair(m_values[0]).front().algorithm, m_values[1]});
    answer(ClientTask::Nothing);
}

// ---- Column keys. The first two values are the schema and the name.

void KeyWork::refuseKnownKey() {
    if (!query("SELECT 1 FROM COLUMN_KEYS WHERE SCHEMA_NAME = ?1 AND NAME = ?2", {m_values[0], m_values[1]}).empty()) {
        refuse("the column key exists already");
    }
}

void KeyWork::askForColumnKey() {
    refuseKnownKey();
    answer(ClientTask::CreateColumnKey, {text(option::schema, m_values[0]), text(option::columnKeyName, m_values[1]),
                                         text(option::algorithm, m_values[2]), text(option::keyPairName, m_values[3]),
                                         idOption(option::keyPairId, versionsOfPair(m_values[3]).front().id)});
}

void KeyWork::addColumnKeyHeader() {
    refuseKnownKey();
    query("INSERT INTO COLUMN_KEYS VALUES (?1, ?2, hex(randomblob(16)), ?3, NULL)", m_values);
}

KeyWork::Version KeyWork::keyWithoutValue() {
    Version key = versionsOfKey(m_values[0], m_values[1]).front();
    if (!key.detail.empty()) {
        refuse("the column key has a value already");
    }
    return key;
}

void KeyWork::askForColumnKeyValue() {
    const Version key = keyWithoutValue();
    answer(
        ClientTask::CreateColumnKeyValue,
        {text(option::schema, m_values[0]), text(option::columnKeyName, m_values[1]),
         idOption(option::columnKeyId, key.id), text(option::algorithm, key.algorithm),
         text(option::keyPairName, m_values[2]), idOption(option::keyPairId, versionsOfPair(m_values[2]).front().id)});
}

void KeyWork::askForCopies() {
    const Versions keys = versionsOfKey(m_values[0], m_values[1]);
    const Version pair = versionsOfPair(m_values[2]).front();
    Options options = {text(option::schema, m_values[0]), text(option::columnKeyName, m_values[1]),
                       text(option::keyPairName, m_values[2]), text(option::algorithm, pair.algorithm)};
    if (keys.size() == 1) {
        options.push_back(idOption(option::columnKeyId, keys.front().id));
        options.push_back(Option::binary(option::publicKey, pair.detail));
    }
    answer(keys.size() == 1 ? ClientTask::CopyColumnKey : ClientTask::CopyColumnKeyVersions, options);
}

void KeyWork::askForColumnKeyVersion() {
    answer(ClientTask::AddColumnKeyVersion,
           {text(option::schema, m_values[0]), text(option::columnKeyName, m_values[1]),
            text(option::algorithm, versionsOfKey(m_values[0], m_values[1]).front().algorithm)});
}

void KeyWork::dropColumnKey() {
    const Versions known = versionsOfKey(m_values[0], m_values[1]);
    Options options = {text(option::columnKeyName, m_values[1])};
    for (const Version& version : known) {
        if (!query("SELECT 1 FROM sqlite_master WHERE instr(upper(sql), ?1)", {version.id}).empty()) {
            refuse("a column is encrypted with the key");
        }
        options.push_back(idOption(option::columnKeyId, version.id));
    }
    query("DELETE FROM COLUMN_KEYS WHERE SCHEMA_NAME = ?1 AND NAME = ?2", m_values);
    answer(known.size() == 1 ? ClientTask::DropColumnKey : ClientTask::DropColumnKeyVersions, options);
}

void KeyWork::addCopy(const std::string& keyId, const std::string& pairId, const std::string& wrapped) {
    query("INSERT OR IGNORE INTO KEY_COPIES VALUES (?1, ?2, ?3)", {keyId, pairId, wrapped});
    answer(ClientTask::Nothing);
}

void KeyWork::addColumnKey() {
    refuseKnownKey();
    const Version pair = versionsOfPair(m_values[3]).front();
    query("INSERT INTO COLUMN_KEYS VALUES (?1, ?2, ?6, ?3, ?4)", m_values);
    addCopy(m_values[5], pair.id, m_values[4]);
}

void KeyWork::addColumnKeyValue() {
    keyWithoutValue();  // another client may have been faster
    addCopyOfLatest();
    query("UPDATE COLUMN_KEYS SET ADMINISTRATOR = ?3 WHERE SCHEMA_NAME = ?1 AND NAME = ?2",
          {m_values[0], m_values[1], m_values[2]});
}

void KeyWork::addCopyOfLatest() {
    addCopy(versionsOfKey(m_values[0], m_values[1]).front().id, versionsOfPair(m_values[2]).front().id, m_values[3]);
}

void KeyWork::addCopyByIds() {
    requireVersion(versionsOfKey(m_values[0], m_values[1]), m_values[5]);
    requireVersion(versionsOfPair(m_values[2]), m_values[3]);
    addCopy(m_values[5], m_values[3], m_values[4]);
}

void KeyWork::addColumnKeyVersion() {
    const Version latest = versionsOfKey(m_values[0], m_values[1]).front();
    requireVersion(versionsOfPair(m_values[2]), m_values[3]);
    if (m_values[2] != latest.detail) {
        refuse("the key pair is not that of a key administrator");
    }
    query("INSERT INTO COLUMN_KEYS VALUES (?1, ?2, ?3, ?4, ?5)",
          {m_values[0], m_values[1], m_values[5], latest.algorithm, latest.detail});
    addCopy(m_values[5], m_values[3], m_values[4]);
}

// ---- Procedures

void KeyWork::listOneCopy() {
    answerWith({kAlgorithm, kWrapped},
               query("SELECT ALGORITHM, WRAPPED" + kFromCopies + "KEY_ID = ?1 AND PAIR_ID = ?2", m_values));
}

void KeyWork::listLatestPublicKey() {
    const Version pair = versionsOfPair(m_values[0]).front();
    answerWith({kPairId, kPublicKey}, {{pair.id, pair.detail}});
}

void KeyWork::listHolders() {
    answerWith({kKeyId, kName, kPairId, kAlgorithm, kPublicKey, kIsAdministrator},
               query("SELECT K.ID, P.NAME, P.ID, P.ALGORITHM, PUBLIC_KEY, iif(P.NAME = ADMINISTRATOR, 'TRUE', 'FALSE') "
                     "FROM KEY_COPIES JOIN COLUMN_KEYS K ON K.ID = KEY_ID JOIN KEY_PAIRS P ON P.ID = PAIR_ID "
                     "WHERE K.ID IN (SELECT COLUMN_ENCRYPTION_KEY_ID FROM " +
                     embedded::inQuotes(m_values[0]) + ") ORDER BY P.rowid DESC"));
}

void KeyWork::listCopiesOfKey() {
    answerWith({kSchema, kName, kKeyId, kWrapped, kPairId},
               query("SELECT SCHEMA_NAME, NAME, ID, WRAPPED, PAIR_ID" + kFromCopies + "SCHEMA_NAME = ?1 AND NAME = ?2",
                     m_values));
}

void KeyWork::listCopiesOfPairs() {
    answerWith({kSchema, kName, kKeyId, kWrapped, kPairId},
               query("SELECT SCHEMA_NAME, NAME, ID, WRAPPED, PAIR_ID" + kFromCopies +
                     "PAIR_ID IN (SELECT ENCRYPTED_WITH_KEYPAIR_ID FROM " + embedded::inQuotes(m_values[0]) +
                     ") ORDER BY C.rowid"));
}

void KeyWork::listCopiesOfKeyAndPairs() {
    answerWith({kSchema, kKeyId, kWrapped, kPairId},
               query("SELECT SCHEMA_NAME, ID, WRAPPED, PAIR_ID" + kFromCopies +
                         "SCHEMA_NAME = ?2 AND NAME = ?3 AND PAIR_ID IN (SELECT ENCRYPTED_WITH_KEYPAIR_ID FROM " +
                         embedded::inQuotes(m_values[0]) + ") ORDER BY C.rowid",
                     m_values));
}

// ---- Tables of ids. SQLite's name for one is the client's whole text.

void KeyWork::createPairIdTable() {
    query("CREATE TABLE " + embedded::inQuotes(m_values[0]) + " (ENCRYPTED_WITH_KEYPAIR_ID TEXT)");
}

void KeyWork::createKeyIdTable() {
    query("CREATE TABLE " + embedded::inQuotes(m_values[0]) + " (COLUMN_ENCRYPTION_KEY_ID TEXT)");
}

void KeyWork::insertId() {
    query("INSERT INTO " + embedded::inQuotes(m_values[0]) + " VALUES (?1)", {m_call.fields.at(0).bytes});
}

void KeyWork::dropIdTable() {
    query("DROP TABLE " + embedded::inQuotes(m_values[0]));
}

}  // namespace testserver
