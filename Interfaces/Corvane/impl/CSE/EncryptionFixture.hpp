// What the tests of client-side encryption against the test server share.
#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "BasisClient/System/Environment.hpp"
#include "Interfaces/Corvane/impl/CSE/keys/ClientEncryptionKeyCache.hpp"
#include "Interfaces/Corvane/impl/runtime/ClientAllocator.hpp"
#include "testing/api_fixture.hpp"
#include "testing/crypto_stand_in.hpp"
#include "testing/prepared_keys.hpp"
#include "testing/temporary_directory.hpp"
#include "testserver/key_catalogue.hpp"

namespace testing {

/// Connected under auto-commit with the key store "alice", which has the key pair ALICE. That has the column key S.K.
class EncryptionFixture : public ApiFixture {
protected:
    using Values = std::vector<std::optional<std::string>>;
    static constexpr const char* STORE_PASSWORD = "StoreSecret9";

    explicit EncryptionFixture(testserver::Settings settings = quickServer())
        : ApiFixture(testserver::withEncryption(std::move(settings))) {
        SystemClient::Environment::setenv("SECUDIR", ".", true);
        useCryptoStandIn();
        testserver::addKeyCatalogue(server);
    }

    void SetUp() override {
        use("alice");
        ASSERT_EQ(attempt("CREATE CLIENTSIDE ENCRYPTION KEYPAIR ALICE ALGORITHM 'RSA-OAEP-2048'"), "");
        ASSERT_EQ(createColumnKey("K"), "");
    }

    /// Connects anew, with that key store.
    void use(const std::string& store, Properties properties = {}) {
        properties.insert({{"cseKeyStoreFileName", directory.path(store)}, {"cseKeyStorePassword", STORE_PASSWORD}});
        ASSERT_EQ(connect(properties), CORVANE_OK) << errorOf(connection);
        connection->setAutoCommit(true);
    }
    /// A program with a connection of its own.
    struct Program {
        std::string attempt(const std::string& sql) {
            return outcome(statement->execute(sql.c_str(), Corvane_StringEncodingType::UTF8), statement);
        }
        std::string query(const std::string& sql) {
            const std::string errors = attempt(sql);
            return errors.empty() ? rowsOf(statement->getResultSet()) : "error " + errors;
        }

        Corvane::Corvane_Connection* connection;
        Corvane::Corvane_Statement* statement;
    };
    /// Starts one under auto-commit. Two that write the name of the same file in different ways ("alice", "./alice")
    /// have only the file in common, as two processes do, but hear of each other's changes to the encryption.
    Program start(const std::string& store) {
        Corvane::Corvane_Connection* const own = environment.createConnection();
        EXPECT_EQ(
            connect(own, {{"cseKeyStoreFileName", directory.path(store)}, {"cseKeyStorePassword", STORE_PASSWORD}}),
            CORVANE_OK);
        own->setAutoCommit(true);
        return {own, own->createStatement()};
    }

    /// Whether the answer leaves its session with a transaction that has written, and so keeps others from writing.
    static bool holdsLock(testserver::Answer& answer) {
        const testserver::ReplyPart* const flags = answer.reply.find(testserver::PartKind::TransactionFlags);
        return flags != nullptr &&
               flags->data.find(static_cast<char>(testserver::transactionFlag::writing)) != testserver::Bytes::npos;
    }

    /// From now on the process knows only what is in the files.
    static void forgetKeys() { Corvane::ClientEncryption::ClientEncryptionKeyCache::getInstance().clearCacheKeyInfo(); }

    /// Returns the texts of all errors, a line for each; nothing after a success.
    static std::string outcome(Corvane_Retcode result, Corvane::Corvane_ConnectionItem* handle) {
        std::string texts;
        Corvane::Corvane_ErrorHndl& error = handle->error();
        for (bool more = !Corvane::succeeded(result); more; more = error.nextError() == CORVANE_OK) {
            texts += std::string(error.getErrorText()) + '\n';
        }
        return texts;
    }
    std::string attempt(const std::string& sql) { return outcome(run(sql), statement); }
    std::string createColumnKey(const std::string& name, const std::string& algorithm = "AES-256-CBC") {
        return attempt("CREATE CLIENTSIDE ENCRYPTION COLUMN KEY S." + name + " ALGORITHM '" + algorithm +
                       "' ENCRYPTED WITH KEYPAIR ALICE");
    }

    /// Prepares and executes, with texts for the parameters.
    std::string attempt(const std::string& sql, Values values) {
        Corvane_Retcode result = prepared->prepare(sql.c_str(), Corvane_StringEncodingType::UTF8);
        std::vector<long long> lengths(values.size());
        for (unsigned index = 0; index < values.size() && Corvane::succeeded(result); ++index) {
            lengths[index] = values[index] ? std::ssize(*values[index]) : std::int64_t{CORVANE_NULL_DATA};
            std::string& text = values[index] ? *values[index] : values[index].emplace();
            prepared->bindParameter(index + 1, CORVANE_HOSTTYPE_UTF8, text.data(), &lengths[index], std::ssize(text),
                                    false);
        }
        return outcome(Corvane::succeeded(result) ? prepared->execute() : result, prepared);
    }

    /// Makes T (ID, V) with a random encrypted text, and returns what `readTable` must give.
    std::string fillTable() {
        EXPECT_EQ(
            attempt("CREATE TABLE T (ID INTEGER PRIMARY KEY, V NVARCHAR(20) CLIENTSIDE ENCRYPTION ON WITH S.K RANDOM)"),
            "");
        EXPECT_EQ(attempt("INSERT INTO T (ID, V) VALUES (1, ?), (2, ?), (3, ?)", {"plain-marker", {}, "ab "}), "");
        return "1|plain-marker\n2|NULL\n3|ab ";
    }
    std::string readTable() { return query("SELECT ID, V FROM T ORDER BY ID"); }

    /// Describes values that are encrypted with the latest version of that column key.
    testserver::Encryption encryptionBy(const std::string& key, bool isRandom) {
        return {testserver::fromHex(
                    server.query("SELECT ID FROM COLUMN_KEYS WHERE NAME = '" + key + "' ORDER BY rowid DESC LIMIT 1")),
                isRandom};
    }
    std::size_t keypairsIn(const std::string& store) {
        const auto keys = Corvane::CreateKeyStore();
        keys->SetFilename(directory.path(store).c_str());
        zemtc::vector<Corvane::KeyStore::KeyID> ids(Corvane::clientlib_allocator());
        EXPECT_EQ(keys->Open(STORE_PASSWORD, false), Corvane::StoreStatus::Ok);
        keys->FindKeys(ids, nullptr, nullptr);
        return ids.size();
    }
    bool serverHasSeen(std::string_view bytes) {
        return std::ranges::any_of(server.journal().requests(), [&](const testserver::Request& request) {
            return request.plain.find(bytes) != std::string_view::npos;
        });
    }

    TemporaryDirectory directory;

private:
    PreparedKeys m_preparedKeys;
};

}  // namespace testing
