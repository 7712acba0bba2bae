// Runs the example program on a store in a temporary directory.

#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "Interfaces/SecureStore/impl/CallPlimsec.hpp"
#include "Interfaces/SecureStore/impl/SecureStore.hpp"
#include "testing/environment.hpp"
#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using namespace std::string_literals;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

std::string run(const std::string& arguments) {
    return testing::runCommand("echo Secret1| " TALVO_EXAMPLE_COMMAND " " + arguments);
}

TEST(UserKeysExample, StoresListsReadsAndDeletesAKey) {
    const testing::TemporaryDirectory store;
    testing::setVariable("ZQB_USE_IDENT", nullptr);
    testing::setVariable("ZQB_USE_STORE_PATH", store.path().c_str());
    EXPECT_THAT(run("set sales"), StartsWith("2\nuser_keys set KEY"));
    ASSERT_EQ(run("set sales db:30015 ALICE SALES"), "0\n");
    EXPECT_THAT(store.read("Plimsec_ZQB.DAT"), AllOf(HasSubstr("ALICE"), Not(HasSubstr("Secret1"))));

    EXPECT_THAT(run("list"), HasSubstr("KEY FILE        : " + store.path("Plimsec_ZQB.KEY") +
                                       "\nKEY SALES\n  ENV : db:30015\n  USER: ALICE\n  DATABASE: SALES\n"));
    EXPECT_EQ(run("get Sales"),
              "0\nenvironment: db:30015\ndatabase:    SALES\nuser:        ALICE\npassword:    (readable, not shown)\n");
    // In the place of the lock file, a folder stands for a store that may only be read.
    std::filesystem::remove(store.path("Plimsec_ZQB.LOC"));
    std::filesystem::create_directory(store.path("Plimsec_ZQB.LOC"));
    EXPECT_THAT(run("list"), AllOf(StartsWith("0\n"), HasSubstr("\nKEY SALES\n"), Not(HasSubstr("ERROR"))));
    std::filesystem::remove(store.path("Plimsec_ZQB.LOC"));

    ASSERT_EQ(run("set north db:30015 J\u00D6RG"), "0\n");
    EXPECT_THAT(run("get north"), HasSubstr("\nuser:        J\u00D6RG\n"));
    EXPECT_EQ(run("get a+b"), "1\nexception 91003: Invalid secure store key\n");

    EXPECT_EQ(run("delete sales"), "0\n");
    EXPECT_EQ(run("get sales"), "1\nThere is no such key.\n");
}

TEST(UserKeysExample, TheFirstUserKeyOfAStoreGetsAKeyFile) {
    using namespace SecureStore;
    for (const bool hasUserKey : {false, true}) {
        const testing::TemporaryDirectory store;
        testing::setVariable("ZQB_USE_STORE_PATH", store.path().c_str());
        setConfig(nullptr, false, true);
        EXPECT_EQ(CallPlimsecPut("ZQB/SETTINGS", "of the trace", true).rc(), QSEC_PLIMSEC_RC_OK);
        if (hasUserKey) {
            setKeyInformation("FIRST", "db:30015", "ALICE", "Secret1", nullptr);
        }
        EXPECT_THAT(run("set sales db:30015 ALICE"),
                    MatchesRegex(hasUserKey ? "0\nThe store has no key file.*\n" : "0\n"));
        EXPECT_EQ(isKeyFileExists(), !hasUserKey);
        EXPECT_THAT(run("get sales"), HasSubstr("(readable, not shown)"));
    }
}

TEST(UserKeysExample, EightProcessesAtOnceLoseNoKey) {
    const testing::TemporaryDirectory store;
    testing::setVariable("ZQB_USE_STORE_PATH", store.path().c_str());
    const std::string names = "ABCDEFGH";
    std::vector<std::jthread> writers;
    for (const char name : names) {
        writers.emplace_back([name] { EXPECT_EQ(run("set "s + name + " db:30015 USER" + name), "0\n"); });
    }
    writers.clear();

    const std::string list = run("list");
    for (const char name : names) {
        EXPECT_THAT(list, HasSubstr("KEY "s + name + "\n  ENV : db:30015\n  USER: USER" + name));
        EXPECT_THAT(run("get "s + name), HasSubstr("(readable, not shown)"));
    }
}

}  // namespace
