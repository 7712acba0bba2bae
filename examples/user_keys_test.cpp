// Runs the example program on a store in a temporary directory.

#include <gmock/gmock.h>

#include "testing/run_command.hpp"
#include "testing/temporary_directory.hpp"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(UserKeysExample, StoresListsReadsAndDeletesAKey) {
    const testing::TemporaryDirectory store;
    const auto run = [&](const std::string& arguments) {
        return testing::runCommand("echo Secret1 | ZQB_USE_IDENT= ZQB_USE_STORE_PATH='" + store.path() +
                                   "' " TALVO_EXAMPLE_COMMAND " " + arguments);
    };
    EXPECT_THAT(run("set sales"), StartsWith("2\nuser_keys set KEY"));
    ASSERT_EQ(run("set sales db:30015 ALICE SALES"), "0\n");
    EXPECT_THAT(store.read("Plimsec_ZQB.DAT"), AllOf(HasSubstr("ALICE"), Not(HasSubstr("Secret1"))));

    EXPECT_THAT(run("list"), HasSubstr("KEY FILE        : " + store.path("Plimsec_ZQB.KEY") +
                                       "\nKEY SALES\n  ENV : db:30015\n  USER: ALICE\n  DATABASE: SALES\n"));
    EXPECT_EQ(run("get Sales"),
              "0\nenvironment: db:30015\ndatabase:    SALES\nuser:        ALICE\npassword:    (readable, not shown)\n");
    EXPECT_EQ(run("get a+b"), "1\nexception 91003: Invalid secure store key\n");

    EXPECT_EQ(run("delete sales"), "0\n");
    EXPECT_EQ(run("get sales"), "1\nThere is no such key.\n");
}

}  // namespace
