// What other programs make of the client's keys and values.
#include <atomic>
#include <filesystem>
#include <thread>

#include "BasisClient/Synchronization/ForkedChild.hpp"
#include "Interfaces/Corvane/impl/CSE/EncryptionFixture.hpp"
#include "testing/process_end.hpp"
#include "testing/run_command.hpp"

namespace Corvane {
namespace {

using testing::HasSubstr;
using testing::runCommand;

class OtherProgramTest : public testing::EncryptionFixture {};

TEST_F(OtherProgramTest, OpensslDecryptsWhatTheServerHasAndNoTraceShowsASecret) {
    if (!runCommand("openssl version").starts_with("0\n")) {
        GTEST_SKIP() << "there is no openssl program";
    }
    forgetKeys();
    recordTrace("SQL=DEBUG,DEBUG=DEBUG,API=DEBUG,PACKET=DEBUG");
    use("alice");
    fillTable();
    readTable();
    ASSERT_EQ(attempt("ALTER CLIENTSIDE ENCRYPTION KEYPAIR ALICE ADD NEW VERSION"), "");

    const auto store = CreateKeyStore();
    store->SetFilename(directory.path("alice").c_str());
    KeyStore::KeyID id{};
    zemtc::smart_ptr<KeyStore::Key> key;
    ASSERT_EQ(store->Open(STORE_PASSWORD, false), StoreStatus::Ok);
    ASSERT_EQ(store->FindKey(id, "ALICE", nullptr), StoreStatus::Ok);
    ASSERT_EQ(store->GetKey(id, key, clientlib_allocator()), StoreStatus::Ok);
    directory.write("private.der", key->fields().privateValue);
    directory.write("copy", server.query("SELECT WRAPPED FROM KEY_COPIES ORDER BY rowid LIMIT 1"));
    const std::string inDirectory = "cd '" + directory.path() + "' && ";
    ASSERT_EQ(runCommand(inDirectory + "openssl base64 -d -A -in copy | openssl pkeyutl -decrypt -inkey private.der "
                                       "-keyform DER -pkeyopt rsa_padding_mode:oaep -out key"),
              "0\n");
    const std::string columnKey = testserver::toHex(directory.read("key"));

    const std::string value = server.query("SELECT hex(V) FROM T WHERE ID = 1");
    directory.write("value", testserver::fromHex(value.substr(32)));
    EXPECT_EQ(runCommand(inDirectory + "openssl enc -d -aes-256-cbc -in value -K " + columnKey + " -iv " +
                         value.substr(0, 32)),
              "0\n\1plain-marker");

    EXPECT_THAT(trace, HasSubstr("CSE_DMLOperationHandler::retrieveColumnEncryptionKeyAndAlgorithm"));
    for (const std::string& secret : {std::string(STORE_PASSWORD), std::string("plain-marker"),
                                      std::string("PRIVATE KEY"), columnKey, directory.read("key")}) {
        EXPECT_EQ(trace.find(secret), std::string::npos) << secret;
        EXPECT_FALSE(serverHasSeen(secret)) << secret;
    }
}

TEST_F(OtherProgramTest, ASecondProcessReadsTheValues) {
#ifdef __aarch64__
    GTEST_SKIP() << "an emulated program can't start itself";
#endif
    const std::string rows = fillTable();
    EXPECT_THAT(
        runCommand("TEST_SERVER=" + server.address() + " TEST_STORE='" + directory.path("alice") + "' '" +
                   std::filesystem::read_symlink("/proc/self/exe").string() + "' --gtest_filter=SecondProcess.*"),
        HasSubstr(rows));
}

TEST(SecondProcess, PrintsTheTable) {
    if (std::getenv("TEST_SERVER") == nullptr) {
        return;
    }
    testing::NetworkRuntime runtime;
    Corvane_Environment environment(&runtime);
    Corvane_Connection* const connection = environment.createConnection();
    Corvane_ConnectProperties properties;
    properties.setProperty("cseKeyStoreFileName", std::getenv("TEST_STORE"), Corvane_StringEncodingType::UTF8);
    properties.setProperty("cseKeyStorePassword", "StoreSecret9", Corvane_StringEncodingType::UTF8);
    connection->connect(std::getenv("TEST_SERVER"), "", "DEMO", "Secret1", Corvane_StringEncodingType::UTF8,
                        properties);
    Corvane_Statement* const statement = connection->createStatement();
    statement->execute("SELECT ID, V FROM T ORDER BY ID");
    std::puts(testing::rowsOf(statement->getResultSet()).c_str());
}

#if defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // where any fork goes well
TEST_F(OtherProgramTest, AForkedChildReadsTheValuesWhateverItsParentDoesWithTheKeys) {
    const std::string rows = fillTable();
    const char* const select = "SELECT ID, V FROM T ORDER BY ID";
    std::atomic<bool> isOver = false;
    std::jthread other([&, program = start("./alice")]() mutable {
        while (!isOver) {
            forgetKeys();
            EXPECT_EQ(program.query(select), rows);
        }
    });
    for (int round = 0; round < 30 && !HasFailure(); ++round) {
        const testing::ProcessEnd end = testing::runInChildProcess([&] {
            SynchronizationClient::noteFork();
            ::_exit(start("alice").query(select) == rows ? 0 : 1);
        });
        EXPECT_EQ(end.signal + end.exitCode, 0) << end.output;
    }
    isOver = true;
}
#endif

TEST_F(OtherProgramTest, NothingWorksWithoutSecudir) {
    fillTable();
    ::unsetenv("SECUDIR");
    EXPECT_THAT(readTable(), HasSubstr("orvikcrypto library was not initialized"));
    forgetKeys();
    EXPECT_THAT(readTable(), HasSubstr("Failed to load the crypto provider."));
}

}  // namespace
}  // namespace Corvane
