// Three users with a key store each do with keys and encrypted columns what comes, beside a model that knows only who
// was given which key. Whoever has the key of a column must read all its values, and write some that the others can
// read.
//
// A failure prints the steps that led to it. The environment variable TALVO_SEED runs that seed alone.
#include <cstdlib>
#include <numeric>
#include <random>
#include <set>

#include "Interfaces/Corvane/impl/CSE/EncryptionFixture.hpp"

namespace Corvane::ClientEncryption {
namespace {

using namespace testserver;

// Users are known by their numbers.
constexpr int USERS = 3;
const std::string PAIRS[USERS] = {"ALICE", "BOB", "CAROL"};
const std::string STORES[USERS] = {"alice", "bob", "carol"};

struct Model {
    struct Table {
        std::string key;  ///< Empty for a column in clear.
        std::size_t version = 0;
        std::map<int, std::string> rows = {};
    };
    using Holders = std::set<int>;

    bool mayUse(const Table& table, int user) const {
        const std::vector<Holders>& versions = table.key.empty() ? std::vector<Holders>{{user}} : keys.at(table.key);
        return table.version < versions.size() && versions[table.version].contains(user);
    }
    Holders holdersOf(const std::string& key) const {
        Holders all;
        for (const Holders& holders : keys.at(key)) {
            all.insert(holders.begin(), holders.end());
        }
        return all;
    }

    std::map<std::string, std::vector<Holders>> keys;  ///< Who has each version. H is made without a value.
    std::map<std::string, Table> tables;
    Holders administrators;
};

class RandomKeyChanges : public testing::EncryptionFixture, public testing::WithParamInterface<unsigned> {
protected:
    /// A program of a user. Each user has two, which share nothing but the key store's file.
    struct User : Program {
        int number;
        std::string store;
        std::map<std::string, Corvane_PreparedStatement*> prepared = {};  ///< By their texts. They are kept.
    };

    void SetUp() override {
        for (int number = 0; number < USERS; ++number) {
            for (const char* const alias : {"", "./"}) {
                const std::string store = alias + STORES[number];
                m_users.push_back({{start(store)}, number, store});
            }
            must(m_users.back(),
                 "CREATE CLIENTSIDE ENCRYPTION KEYPAIR " + PAIRS[number] + " ALGORITHM 'RSA-OAEP-2048'");
        }
        must(m_users[0], "CREATE TABLE T (ID INTEGER PRIMARY KEY, V NVARCHAR(20))");
        m_model.tables["T"];
        makeKeyWithoutValue(m_users[0]);
    }

    // ---- Chance

    std::size_t below(std::size_t limit) { return m_random() % limit; }
    template <class Items>
    auto& anyOf(Items& items) {
        return *std::next(items.begin(), static_cast<std::ptrdiff_t>(below(items.size())));
    }

    // ---- Statements and what must come of them

    void note(const User& user, const std::string& step) { m_steps += user.store + ": " + step + '\n'; }
    void check(bool isRight, const std::string& result) {
        if (!isRight && !HasFailure()) {
            ADD_FAILURE() << "The last of these steps has given: " << result << '\n' << m_steps;
        }
    }
    std::string run(User& user, const std::string& sql) {
        note(user, sql);
        return user.attempt(sql);
    }
    void must(User& user, const std::string& sql) {
        const std::string errors = run(user, sql);
        check(errors.empty(), errors);
    }

    /// Another program rotates that key pair in the middle of the statement. It may fail then, but not once more.
    void mustInSpiteOfRotation(User& user, const std::string& sql, int pair) {
        User& other = m_users[2 * static_cast<std::size_t>(pair) + below(2)];
        if (&other == &user) {
            return must(user, sql);
        }
        const std::string alter = "ALTER CLIENTSIDE ENCRYPTION KEYPAIR " + PAIRS[pair];
        bool isRotated = false;
        const auto rotate = [&](Answer& answer, const Request& /*request*/) {
            if (!holdsLock(answer)) {
                isRotated = run(other, alter + " ADD NEW VERSION").empty();
            }
        };
        // The most delicate moments are after the first reply, and around the commit of the table of key ids.
        const std::size_t moments[] = {1, 1, 8, 9, 9, 10, 1 + below(12)};
        // The client doesn't wait for the answers to other requests.
        const When statement([](const Request& request) {
            return request.type == MessageType::ExecuteDirect || request.type == MessageType::Prepare ||
                   request.type == MessageType::Execute || request.type == MessageType::Commit;
        });
        server.once(statement.nth(moments[below(std::size(moments))]), rotate);
        const std::string errors = run(user, sql);
        server.clearRules();
        if (!errors.empty()) {
            m_steps += errors;
            must(user, sql);
        }
        if (isRotated) {
            must(other, alter + " DROP OLD VERSIONS");
        }
    }

    std::string execute(User& user, const std::string& sql, int id = 0, std::string text = "") {
        note(user, sql + (id != 0 ? " -- " + text : ""));
        Corvane_PreparedStatement*& statement = user.prepared[sql];
        if (statement == nullptr) {
            statement = user.connection->createPreparedStatement();
        }
        if (statement->getParameterMetaData() == nullptr) {
            if (const std::string errors = outcome(statement->prepare(sql.c_str()), statement); !errors.empty()) {
                return errors;
            }
        }
        if (id != 0) {
            statement->bindParameter(1, CORVANE_HOSTTYPE_INT4, &id, nullptr, sizeof id);
            statement->bindParameter(2, CORVANE_HOSTTYPE_ASCII, text.data(), nullptr, std::ssize(text) + 1);
        }
        return outcome(statement->execute(), statement);
    }

    // ---- Steps

    void read(User& user, const std::string& name, const Model& model) {
        const Model::Table& table = model.tables.at(name);
        const std::string sql = "SELECT ID, V FROM " + name + " ORDER BY ID";
        const std::string errors = execute(user, sql);
        const std::string rows = errors.empty() ? testing::rowsOf(user.prepared[sql]->getResultSet()) : errors;
        std::string expected;
        for (const auto& [id, text] : table.rows) {
            expected += (expected.empty() ? "" : "\n") + std::to_string(id) + '|' + text;
        }
        check(model.mayUse(table, user.number) ? rows == expected : !errors.empty() || rows.find("error") != rows.npos,
              rows);
    }

    void write(User& user, const std::string& name) {
        Model::Table& table = m_model.tables[name];
        const std::string text = "value " + std::to_string(++m_lastID);
        const std::string errors = execute(user, "INSERT INTO " + name + " (ID, V) VALUES (?, ?)", m_lastID, text);
        check(errors.empty() == m_model.mayUse(table, user.number), errors);
        if (errors.empty()) {
            table.rows[m_lastID] = text;
        }
    }

    void makeKey(User& user) {
        const std::string name = "K" + std::to_string(++m_lastID);
        mustInSpiteOfRotation(user,
                              "CREATE CLIENTSIDE ENCRYPTION COLUMN KEY S." + name +
                                  " ALGORITHM 'AES-256-CBC' ENCRYPTED WITH KEYPAIR " + PAIRS[user.number],
                              user.number);
        m_model.keys[name] = {{user.number}};
        m_model.administrators.insert(user.number);
        makeTable(user, name);
        write(user, "T" + name);
    }

    /// Each column key has one, so that a fault in any copy shows.
    void makeTable(User& user, const std::string& key) {
        must(user, "CREATE TABLE T" + key +
                       " (ID INTEGER PRIMARY KEY, V NVARCHAR(20) CLIENTSIDE ENCRYPTION ON WITH S." + key + " RANDOM)");
        m_model.tables["T" + key] = {key};
    }

    void makeKeyWithoutValue(User& user) {
        must(user, "CREATE CLIENTSIDE ENCRYPTION COLUMN KEY S.H ALGORITHM 'AES-256-CBC' HEADER ONLY");
        m_model.keys["H"] = {};
        makeTable(user, "H");
    }

    void giveValue(User& user) {
        if (m_model.keys["H"].empty()) {
            mustInSpiteOfRotation(
                user, "ALTER CLIENTSIDE ENCRYPTION COLUMN KEY S.H ENCRYPTED WITH KEYPAIR " + PAIRS[user.number],
                user.number);
            m_model.keys["H"] = {{user.number}};
            m_model.administrators.insert(user.number);
        }
    }

    void grant(User& user, std::size_t mostVersions) {
        auto& [name, versions] = anyOf(m_model.keys);
        const int receiver = static_cast<int>(below(USERS));
        if (versions.empty() || versions.size() > mostVersions) {
            return;
        }
        const std::string sql = "ALTER CLIENTSIDE ENCRYPTION COLUMN KEY S." + name +
                                " ADD KEYCOPY ENCRYPTED WITH KEYPAIR " + PAIRS[receiver];
        if (!m_model.holdersOf(name).contains(user.number)) {
            const std::string errors = run(user, sql);
            return check(errors.find("No local client keypairs have access") != errors.npos, errors);
        }
        if (user.connection->getAutoCommit()) {
            mustInSpiteOfRotation(user, sql, receiver);
        } else {
            must(user, sql);
        }
        for (Model::Holders& holders : versions) {
            if (holders.contains(user.number)) {
                holders.insert(receiver);
            }
        }
    }

    void rotateKey(User& user) {
        auto& [name, versions] = anyOf(m_model.keys);
        const Model::Holders holders = m_model.holdersOf(name);
        if (holders.contains(user.number)) {
            mustInSpiteOfRotation(user, "ALTER CLIENTSIDE ENCRYPTION COLUMN KEY S." + name + " ADD NEW VERSION",
                                  anyOf(holders));
            versions.push_back(holders);
        }
    }

    void rotatePair(User& user) {
        const std::string alter = "ALTER CLIENTSIDE ENCRYPTION KEYPAIR " + PAIRS[user.number];
        if (below(2) == 0) {
            mustInSpiteOfRotation(user, alter + " ADD NEW VERSION", user.number);
        } else {
            must(user, alter + " DROP OLD VERSIONS");
        }
    }

    void changeColumn(User& user) {
        auto& [tableName, table] = anyOf(m_model.tables);
        const auto& [name, versions] = anyOf(m_model.keys);
        const std::string alter = "ALTER TABLE " + tableName + " ALTER V CLIENTSIDE ENCRYPTION ";
        if (!m_model.mayUse(table, user.number)) {
            return;
        }
        if (below(4) == 0) {
            must(user, alter + "OFF");
            table.key = "";
            table.version = 0;
        } else if (!versions.empty() && versions.back().contains(user.number)) {
            must(user, alter + "ON WITH S." + name + (below(2) == 0 ? " RANDOM" : " DETERMINISTIC"));
            table.key = name;
            table.version = versions.size() - 1;
        }
    }

    void dropKey(User& user) {
        const std::string name = anyOf(m_model.keys).first;
        must(user, "DROP TABLE T" + name);
        m_model.tables.erase("T" + name);
        if (std::ranges::any_of(m_model.tables, [&](const auto& table) { return table.second.key == name; })) {
            return makeTable(user, name);
        }
        must(user, "DROP CLIENTSIDE ENCRYPTION COLUMN KEY S." + name);
        m_model.keys.erase(name);
        if (name == "H") {
            makeKeyWithoutValue(user);
        }
    }

    /// The user loses the key store's key pair, and with it all keys.
    void loseKeys(User& user) {
        if (m_model.administrators.contains(user.number)) {
            return;
        }
        must(user, "DROP CLIENTSIDE ENCRYPTION KEYPAIR " + PAIRS[user.number]);
        must(user, "CREATE CLIENTSIDE ENCRYPTION KEYPAIR " + PAIRS[user.number] + " ALGORITHM 'RSA-OAEP-2048'");
        for (auto& [name, versions] : m_model.keys) {
            for (Model::Holders& holders : versions) {
                holders.erase(user.number);
            }
        }
        forgetKeys();
        for (User& each : m_users) {
            if (each.number == user.number) {
                environment.releaseConnection(each.connection);
                each = {{start(each.store)}, each.number, each.store};
            }
        }
    }

    /// Others see nothing of the transaction before its end, and nothing at all when it is rolled back.
    void runTransaction(User& user) {
        const Model before = m_model;
        user.connection->setAutoCommit(false);
        must(user, "SET TRANSACTION AUTOCOMMIT DDL OFF");
        if (below(2) == 0) {
            giveValue(user);
            write(user, "TH");
        }
        for (std::size_t steps = 1 + below(3); steps != 0 && !HasFailure(); --steps) {
            switch (below(4)) {
            case 0: grant(user, /*mostVersions=*/1); break;
            case 1: read(user, anyOf(m_model.tables).first, m_model); break;
            case 2:
                if (User& other = anyOf(m_users); &other != &user) {
                    read(other, anyOf(m_model.tables).first, before);
                }
                break;
            default: write(user, anyOf(m_model.tables).first); break;
            }
        }
        if (below(2) == 0) {
            note(user, "COMMIT");
            check(user.connection->commit() == CORVANE_OK, "");
        } else {
            note(user, "ROLLBACK");
            check(user.connection->rollback() == CORVANE_OK, "");
            m_model = before;
        }
        must(user, "SET TRANSACTION AUTOCOMMIT DDL ON");
        user.connection->setAutoCommit(true);
    }

    void runStep() {
        User& user = anyOf(m_users);
        switch (below(16)) {
        case 0: makeKey(user); break;
        case 1:
        case 2:
        case 3: grant(user, /*mostVersions=*/99); break;
        case 4: rotateKey(user); break;
        case 5: rotatePair(user); break;
        case 6:
        case 7: changeColumn(user); break;
        case 8: dropKey(user); break;
        case 9: loseKeys(user); break;
        case 10:
            note(user, "forgets all keys");
            forgetKeys();
            break;
        case 11:
        case 12:
        case 13: runTransaction(user); break;
        case 14: write(user, anyOf(m_model.tables).first); break;
        default: read(user, anyOf(m_model.tables).first, m_model); break;
        }
    }

    std::mt19937 m_random{GetParam()};
    std::vector<User> m_users;
    Model m_model;
    std::string m_steps;
    int m_lastID = 0;
};

TEST_P(RandomKeyChanges, LeaveEveryValueReadable) {
    constexpr int STEPS = 40;
    for (int step = 0; step < STEPS && !HasFailure(); ++step) {
        runStep();
    }
    note(m_users[0], "forgets all keys");
    forgetKeys();
    for (User& user : m_users) {
        for (const auto& [name, table] : m_model.tables) {
            read(user, name, m_model);
        }
    }
}

std::vector<unsigned> seeds() {
    if (const char* const seed = std::getenv("TALVO_SEED")) {
        return {static_cast<unsigned>(std::atoi(seed))};
    }
#ifdef __aarch64__
    std::vector<unsigned> all(2);  // more would take too long under an emulator
#else
    std::vector<unsigned> all(30);
#endif
    std::iota(all.begin(), all.end(), 1);
    return all;
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomKeyChanges, testing::ValuesIn(seeds()), testing::PrintToStringParamName());

}  // namespace
}  // namespace Corvane::ClientEncryption
